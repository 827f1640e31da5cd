import { accountOperations } from '../account/operations';
import { adsOperations } from '../ads/operations';
import { aiOperations } from '../ai/operations';
import { captureOperations } from '../capture/operations';
import type { WindowSide } from '../core/operation';
import { libraryOperations } from '../library/operations';
import { liveOperations } from '../live/operations';
import { meetingsOperations } from '../meetings/operations';
import { sharingOperations } from '../sharing/operations';
import { speechOperations } from '../speech/operations';
import { summariseOperations } from '../summarise/operations';
import { appOperations } from './app-operations';

/**
 * All operations between windows and the main process, typed once. Both the windows' `murri` object and the handlers
 * derive from this table, so a misspelt operation doesn't compile. If a request has no handler, Tavlo doesn't start.
 *
 * No screen uses the operations marked "From outside". They are for programs that control a window through its `murri`
 * object, such as the tests of the whole program and the benchmark.
 */
export const operations = {
  ...appOperations,
  ...accountOperations,
  ...libraryOperations,
  ...captureOperations,
  ...speechOperations,
  ...liveOperations,
  ...summariseOperations,
  ...aiOperations,
  ...meetingsOperations,
  ...sharingOperations,
  ...adsOperations,
};

export type Operations = typeof operations;

/** The object `window.murri`, a window's only way into the main process. */
export type MurriBridge = WindowSide<Operations> & {
  readonly platform: 'darwin' | 'win32' | 'linux';
  readonly e2eRecording: boolean;
  /** How many pixels a point of the screen has. */
  readonly displayScale: number;
};
