import { type ChatMessage, NO_MODEL_MENTION, TEXT_ONLY_RULE, withInstructions, withRequest } from '../prompt-rules';
import { distinctNames, type SummaryMeta } from '../summary-meta';

const JSON_RULES = `Reply with a JSON object with these fields. actions: every task a person said they will do, one item each; owner is that person's name from the people list or transcript (empty if nobody owns it); task starts with a verb. Use each named person where the transcript supports it; do not assign every action to one person. Unlabeled speech may be from another person on the list. decisions: each thing the people agreed or decided. summary: 2 to 5 short sentences on what was discussed, including facts and estimates. title: 3 to 8 words naming the topic. tags: 3 to 5 topic tags, each a noun or short noun phrase (1 to 3 words) naming what the meeting was about, such as a product, project, customer or subject; no verbs, adjectives or filler such as think, cool or meeting; lower case except names and acronyms; reuse existing tags when they fit. Estimates, facts and opinions are not actions. Only include what the transcript states; use empty lists when there are none. Use UK English. ${NO_MODEL_MENTION}`;

const MINI_SUMMARIES =
  'Below are mini summaries of consecutive, slightly overlapping parts of one meeting. Combine them into';
const MOST_KNOWN_TAGS = 40;
const SUMMARY_CHARACTERS = 6000;

const labelled = (label: string, names: string[]) => (names.length ? `${label}: ${names.join(', ')}\n\n` : '');
const tagsLine = ({ knownTags }: SummaryMeta) =>
  labelled('Existing tags (reuse these when they fit)', distinctNames(knownTags).slice(0, MOST_KNOWN_TAGS));

function messages(rules: string, meta: SummaryMeta, text: string): ChatMessage[] {
  const people = labelled('People in this meeting', distinctNames(meta.attendees));
  return [
    { role: 'system', content: withInstructions(`${withRequest(rules, meta)} ${TEXT_ONLY_RULE}`, meta) },
    { role: 'user', content: `Title: ${meta.title || 'Recording'}\n\n${people}${tagsLine(meta)}${text}` },
  ];
}

export function chunkPrompt(chunk: string, part: number, parts: number, meta: SummaryMeta): ChatMessage[] {
  const task =
    parts === 1
      ? 'You write concise notes for a meeting or recording.'
      : `You write a short mini summary of part ${part} of ${parts} of a meeting or recording. Keep each list short (at most 4 items).`;
  return messages(`${task} ${JSON_RULES}`, meta, `Transcript part:\n${chunk}`);
}

export function mergePrompt(texts: readonly string[], meta: SummaryMeta, { isFinal }: { isFinal: boolean }) {
  const rules = isFinal
    ? `${MINI_SUMMARIES} one set of notes for the whole meeting. Each decision and action item must appear once only: merge repeats and near repeats. Do not comment on the notes, give feedback or make suggestions; output only the combined notes. ${JSON_RULES}`
    : `${MINI_SUMMARIES} at most 10 bullets, keeping "Decision:" and "Action:" prefixes. Each item once only. No headings, no commentary. ${NO_MODEL_MENTION}`;
  return messages(rules, meta, texts.map((text, i) => `Part ${i + 1}:\n${text}`).join('\n\n'));
}

export function titleTagsPrompt(summary: string, meta: SummaryMeta): ChatMessage[] {
  const template =
    '{"title": "3 to 8 word title", "tags": ["3 to 5 topic tags: nouns or short noun phrases naming the subject, no verbs, adjectives or filler, reusing existing tags when they fit"]}';
  return [
    { role: 'system', content: `Reply with JSON only: ${template}. Use UK English. ${TEXT_ONLY_RULE}` },
    { role: 'user', content: `${tagsLine(meta)}${summary.slice(0, SUMMARY_CHARACTERS)}` },
  ];
}
