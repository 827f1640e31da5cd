/** The size of the window that asks whether to record a meeting, in points of the screen. */
export const PROMPT_SIZE = { width: 520, height: 168 };
