import type { AskSource } from '../../ai/ask/ask-meeting';
import { createWatchers } from '../watchers';

export type Turn = {
  id: string;
  question: string;
  answer?: string;
  sources?: AskSource[];
  leftOut?: true;
  error?: string;
};

/** The user's questions and their answers. Any click on the page closes the panel that shows them. */
let turns: readonly Turn[] = [];
const { watch, tell } = createWatchers();

export const conversation = {
  watch,
  turns: () => turns,
  change(next: (turns: readonly Turn[]) => Turn[]) {
    turns = next(turns);
    tell();
  },
  /** Called when the user closes the conversation, or goes to another workspace or account, or deletes a meeting. */
  end: () => conversation.change(() => []),
};
