import { createWatchers } from '../watchers';

type Attempt = { isRunning: boolean; error: string };

const NONE: Attempt = { isRunning: false, error: '' };
/** By the id of the meeting. */
const attempts = new Map<string, Attempt>();
const { watch, tell } = createWatchers();

function note(id: string, attempt: Attempt) {
  attempts.set(id, attempt);
  tell();
}

/** The summaries that the user has asked for. Writing one takes minutes, in which the user may look at other pages. */
export const newSummaries = {
  watch,
  attemptAt: (id: string) => attempts.get(id) ?? NONE,
  /** `work` returns the error for the user, or an empty text. */
  async write(id: string, work: () => Promise<string>) {
    note(id, { isRunning: true, error: '' });
    note(id, { isRunning: false, error: await work() });
  },
  forgetError: (id: string) => {
    if (newSummaries.attemptAt(id).error) note(id, NONE);
  },
};
