/** Finds titles: from the hosted AI, from the on-device model, or from the first words that were said. */

import { isGenericTitle, removeForbiddenCharacters, shortened, tidyTitle } from '../core/titles';
import { readLines } from '../core/transcript-line';
import type { RunHostedAiTask } from '../library/tags';
import type { AvailableRunner } from '../summarise/runner/local-runner';
import type { Patience } from '../summarise/runner/model-runner';
import { fitTokens } from './fit-tokens';
import type { LocalAiUsage } from './local-ai-usage';

const LONGEST_OPENING = 72;

/** Marks at the beginning of captions, and tags like "[BLANK_AUDIO]". */
const MARKERS = /^>>|\[[A-Z_ ]+\]/g;

/** The first sentence that somebody says. */
export function fallbackTitle(transcript: string): string | null {
  const texts = readLines(transcript.split(/\r?\n/)).map(({ text }) =>
    text.replace(MARKERS, ' ').replace(/\s+/g, ' ').trim(),
  );
  const [sentence = ''] = texts.find((text) => /[\p{L}\p{N}]/u.test(text))?.split(/(?<=[.!?])\s/) ?? [];
  const opening = removeForbiddenCharacters(sentence.replace(/[.!?]+$/, '')).trim();
  return shortened(opening, LONGEST_OPENING) || null;
}

/** Reads the title from an answer in JSON, even if the model has stopped in the middle or made mistakes. */
function titleIn(answer: string): string {
  const [, quoted] = answer.match(/"title"\s*:\s*"((?:[^"\\\n]|\\.)*)/) ?? [];
  return quoted?.replace(/\\(.)/g, '$1') ?? (answer.includes('{') ? '' : answer);
}

/** Turns a model's answer into a title. */
export const polishTitle = (answer: string) => tidyTitle(titleIn(answer));

const TITLE_PROMPT =
  'Reply with JSON only: {"title":"3 to 8 words naming the meeting"}. No quotes in the title. Never mention AI models.';
const TITLE_TOKENS = 80;

export type TitleSources = {
  /** The hosted AI; null if it may not be asked. */
  tavlo: RunHostedAiTask | null;
  /** The on-device model; null if there is none. */
  getRunner: (patience?: Patience) => Promise<AvailableRunner | null>;
  usage: Pick<LocalAiUsage, 'record'>;
};

async function titleFromLocal(prose: string, { getRunner, usage }: TitleSources): Promise<string | null> {
  try {
    const run = (await getRunner())?.run;
    if (!run) return null;
    const room = run.info.contextTokens - (await run.countTokens(TITLE_PROMPT)) - TITLE_TOKENS;
    const content = await fitTokens(prose, room, run.countTokens);
    const messages = [
      { role: 'system' as const, content: TITLE_PROMPT },
      { role: 'user' as const, content },
    ];
    const title = polishTitle(await run(messages, { maxTokens: TITLE_TOKENS }));
    if (title) usage.record('title', { chars: prose.length });
    return title;
  } catch (error) {
    console.warn('tavlo: no title from on-device AI', error);
    return null;
  }
}

/** Returns the best available title; null if nothing that was said makes a good one. */
export async function suggestTitle(
  { transcript, durationMs = 0 }: { transcript: string; durationMs?: number },
  sources: TitleSources,
): Promise<string | null> {
  const prose = transcript.trim();
  if (!prose) return null;
  const answer = await sources.tavlo?.('title', { transcript: prose, title: '', durationMs }).catch(() => '');
  const title = polishTitle(answer ?? '') ?? (await titleFromLocal(prose, sources));
  if (title) return title;
  const opening = fallbackTitle(prose);
  return isGenericTitle(opening) ? null : opening;
}
