/** Notes by the small model: all that others need of `lite-notes/`. */

export type { LightRunner } from './lite-notes/light-run';
export * from './lite-notes/summarise-light';
