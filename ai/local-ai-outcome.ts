import { type LocalAiFailedNotice, localFailedNotice, withLocalFailedNote } from './ai-privacy';

type Outside = {
  /** Starts the download of a model where there is none. */
  ensureDefaultModel: () => unknown;
  tellWindow: (notice: LocalAiFailedNotice) => void;
};

export type LocalAiOutcome = ReturnType<typeof createLocalAiOutcome>;

/** What follows when on-device AI was wanted and gave no summary. Answers the text to store in its place. */
export function createLocalAiOutcome({ ensureDefaultModel, tellWindow }: Outside) {
  return function applyLocalAiOutcome(
    summary: string,
    about: Pick<LocalAiFailedNotice, 'recordingId' | 'kind' | 'reason'>,
  ): string {
    if (about.reason === 'unready') {
      // The next summary will have one. Nothing has gone wrong.
      ensureDefaultModel();
      return summary;
    }
    console.warn('tavlo: local AI failed', about);
    tellWindow(localFailedNotice(about));
    return withLocalFailedNote(summary, about.reason);
  };
}
