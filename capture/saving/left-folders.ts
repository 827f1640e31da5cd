import { existsSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isAccountUnchanged, type LibraryContext } from '../../account/library-context';
import { mayRecover } from '../running/capture-fate';
import type { CaptureSession } from '../running/running-capture';
import type { RunningCaptures } from '../running/running-captures';
import type { TimingCheckpoint } from '../running/screen-staging';
import { belongsToOthers, type Staging, wasStagedInPrivate } from '../running/staging-folder';

type Outside = {
  staging: Pick<Staging, 'roots'>;
  running: Pick<RunningCaptures, 'sessions'>;
  /** Returns the account and library in use. */
  libraryContext: () => LibraryContext;
  isPrivateMode: () => boolean;
};

/** `session` is missing if the capture is no longer in memory, as after a restart or a failed recovery. */
export type Left = { context: LibraryContext; session: CaptureSession | undefined; isPrivate: boolean };

/** Yields the staging folders of the current account whose captures have ended. */
export async function* findEndedStagingFolders<
  Entry extends { id: string; dir: string; timing: Partial<TimingCheckpoint> | null },
>(
  { staging, running, libraryContext, isPrivateMode }: Outside,
  list: (root: string) => Entry[],
): AsyncGenerator<Entry & Left> {
  const context = libraryContext();
  for (const entry of staging.roots().flatMap(list)) {
    // Another user may have signed in meanwhile. The remaining folders are left for the next recovery.
    await nextTurn();
    if (!isAccountUnchanged(libraryContext, context)) return;
    if (!existsSync(entry.dir) || belongsToOthers(entry.dir, context.accountId)) continue;
    const session = running.sessions.get(entry.id);
    if (!mayRecover(session)) continue;
    // Earlier versions didn't note this. The current setting counts then, because the capture may be only minutes old.
    const isPrivate = session?.isPrivate ?? wasStagedInPrivate(entry.dir) ?? isPrivateMode();
    // The session knows the times of a capture better than the files in its folder.
    yield { ...entry, timing: session?.timing ?? entry.timing, context, session, isPrivate };
  }
}
