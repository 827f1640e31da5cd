/** Exports what other folders may use of `lite-notes/`, which writes notes with the small model. */

export type { LightRunner } from './lite-notes/light-run';
export * from './lite-notes/summarise-light';
