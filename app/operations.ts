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
 * Every operation of the bridge, typed once: the windows' `murri` object and the main process's handlers both
 * derive from this table, so a misspelt or forgotten operation does not compile.
 *
 * Those "from outside" have no place on a screen. They are for whoever drives a window by its `murri`, as the tests of the
 * whole program and the benchmark do.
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
  /** Pixels to a point of the screen. */
  readonly displayScale: number;
};
