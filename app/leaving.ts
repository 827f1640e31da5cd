import { spawn } from 'node:child_process';
import { isatty } from 'node:tty';
import type { Platform } from '../platform';
import * as forceQuit from '../platform/force-quit';
import { HIDDEN_LAUNCH_ARG } from '../platform/login-item';
import type { AppState } from './app-state';

type Parts = {
  state: AppState;
  packaged: boolean;
  environmentAtStart: NodeJS.ProcessEnv;
  userData: string;
  platform: Pick<Platform, 'name' | 'shortcuts' | 'releaseInstanceLock' | 'stop' | 'dialogs'>;
  /** Ends our child processes and saves what is still in memory, without waiting for anything. */
  saveAtOnce: () => void;
  /** Finishes the program's work, whatever the reason for leaving. After a time limit, the program ends anyway. */
  finishWork: () => Promise<unknown>;
  /** What to tell the user about a start that failed. */
  startupFailureText: (error: unknown) => string;
};

/**
 * What to tell the supervisor of a run from the checkout (`tools/start.mjs`). For a restart, it starts the new copy and
 * keeps the local services for it. After a quit, it exits with 0, although the program exits with 1.
 */
type Wish = 'quit' | 'restart';

const FINISHING_LIMIT_MS = 5_000;

/** All ways out of the program. Each of them ends the processes that we started. */
export function createLeaving({ state, packaged, platform, ...parts }: Parts) {
  let leaving = false;
  let forceQuitChord: forceQuit.ForceQuitHandle | null = null;

  async function exitNow(code: number, wish?: Wish): Promise<never> {
    try {
      parts.saveAtOnce();
    } catch (error) {
      console.error('tavlo: saving while leaving', error);
    }
    platform.stop();
    const isSupervised = !packaged && process.connected;
    if (isSupervised) {
      if (wish) process.send?.(wish);
      // The supervisor ends the local services once this channel is closed. The lock is released only after that: the
      // next copy would otherwise take them for the services of a copy that keeps running.
      const isClosed = new Promise<void>((closed) => process.once('disconnect', closed));
      process.disconnect();
      // The channel closes a moment later. Without waiting for that, it would only close when the process ends.
      await isClosed;
    }
    // Removes the socket of the lock from the user's data folder. Otherwise, it would be in a copy of that folder too,
    // and could replace the socket of a running program.
    platform.releaseInstanceLock();
    if (wish === 'restart' && !isSupervised) startAgain();
    process.exit(code);
  }

  function startAgain() {
    // A user who restarts the program wants to see it, even if it was started hidden before.
    const values = process.argv.slice(1).filter((value) => value !== HIDDEN_LAUNCH_ARG);
    const options = { detached: true, stdio: 'ignore', env: parts.environmentAtStart } as const;
    spawn(process.execPath, [...process.execArgv, ...values], options).unref();
  }

  async function leave(code: number, wish?: Wish) {
    if (leaving) return;
    leaving = true;
    state.quitting = true;
    if (forceQuitChord) forceQuit.stop(forceQuitChord);
    const limit = new Promise((late) => setTimeout(late, FINISHING_LIMIT_MS));
    await Promise.race([parts.finishWork(), limit]).catch((error) => console.error('tavlo: leaving', error));
    await exitNow(code, wish);
  }
  /** For the end of the desktop and for signals. The user's own Quit is `quitTavlo`. */
  const quitWithoutAsking = () => leave(0);

  return {
    quitWithoutAsking,

    /** Quits when a signal says so: the user presses Ctrl+C, logs out, or shuts the computer down. */
    quitWhenTold() {
      for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => void quitWithoutAsking());
      // The terminal was closed. With `nohup`, the program has no terminal left and is meant to keep running.
      const hasTerminal = [0, 1, 2].some(isatty);
      process.on('SIGHUP', () => hasTerminal && void quitWithoutAsking());
    },

    /**
     * Registers the last resort: a shortcut that kills the program with all its processes, unless the settings page is
     * waiting for a shortcut.
     */
    armForceQuit(isRecorded: (chord: string) => boolean) {
      forceQuitChord = forceQuit.arm({
        platform: platform.name,
        userDataFolder: parts.userData,
        pid: process.pid,
        shortcuts: platform.shortcuts,
        fire: () => isRecorded(forceQuit.accelerator(platform.name)) || forceQuit.killTree(process.pid),
      });
    },

    /** Called when the user quits, after `leave-question.ts` has asked about work that would be lost. */
    quitTavlo: () => void leave(packaged ? 0 : 1, 'quit'),

    /** Ends this copy first, because the new one needs the lock, the catalogue and the browser's profile. */
    relaunchTavlo: () => void leave(0, 'restart'),

    async failStartup(error: unknown) {
      console.error('tavlo: startup failed', error);
      await platform.dialogs.error('Tavlo could not start', parts.startupFailureText(error)).catch(() => {});
      await exitNow(1);
    },
  };
}
