/** Tells whether a line of the model's reply says anything. */

import { stripInlineMarkdown } from './inline-markdown';
import type { ActionItem, ChunkPartial } from './light-notes';

const KIND_HEADINGS = 'decisions?|actions?|(?:open )?questions?|blockers?|highlights?|points?|notes?|next steps';
const AND_MORE = String.raw`(?:\s*(?:&|\band\b)\s*(?:next steps|actions?|context|blockers))?`;

/** "Decisions" or "Key actions and next steps". */
export const KIND_HEADING = new RegExp(String.raw`^(?:key\s+)?(${KIND_HEADINGS})${AND_MORE}$`, 'i');
const BARE_HEADING = new RegExp(
  String.raw`^(?:key\s+)?(?:${KIND_HEADINGS}|tl;?dr|(?:executive )?summary)(?:\s+(?:items|points))?${AND_MORE}$`,
  'i',
);

const EDGES = /^["'“”‘’\s.!,;:*_—–-]+|["'“”‘’\s.!,;:*_—–-]+$/g;
const UNASSIGNED_AT_END = /\s*[—–-]\s*unassigned$/i;

/** What stands between quotes and marks, without the owner that nobody is. */
const coreOf = (text: string) =>
  stripInlineMarkdown(text).replace(EDGES, '').replace(UNASSIGNED_AT_END, '').replace(EDGES, '');

const SAYS_NOTHING =
  /^(?:no|no decision|yes|yeah|yep|nope|none|nil|n\/a|na|unknown|tbd|not sure|nothing|ok|okay|(?:the )?team|we|everyone|\d+(?:[.,]\d+)?|[\p{P}\p{S}\s]*)$/iu;
const PLACEHOLDER =
  /^(?:no date(?: set| given)?|no decisions?)$|\bno decisions? ha(?:s|ve) been made\b|\bnot (?:explicitly )?stated\b|\bthe decision is not\b|^(?:unclear|unknown|tbd|not sure|none recorded|nothing recorded)\b/i;

export const isHeadingOnlyRow = (text: string) => {
  const heading = coreOf(text);
  return !heading || BARE_HEADING.test(heading);
};

/** "No decision has been made." fills a place in which nothing belongs. */
export const isPlaceholderRow = (text: string) => isHeadingOnlyRow(text) || PLACEHOLDER.test(coreOf(text));

export const isNonSubstantiveExtract = (text: string) => SAYS_NOTHING.test(coreOf(text)) || isPlaceholderRow(text);

const DESCRIBING = '(?:discussing|considering|exploring|comparing|reviewing';
const NARRATIVE = [
  /^(?:the\s+)?speakers?\s+are\b/i,
  /^(?:the\s+)?conversation\s+(?:revolves|centres|centers|is\s+about|is\s+around|includes|focuses)\b/i,
  /^(?:there['’]?s|there\s+is|this\s+is)\s+(?:a\s+)?discussion\b/i,
  new RegExp(String.raw`^(?:they|the\s+team)\s+are\s+${DESCRIBING}|talking)\b`, 'i'),
  new RegExp(
    String.raw`^(?:(?:the\s+)?speakers?|they)\b.*\b(?:is|are|was|were)\s+${DESCRIBING}|talking\s+about)\b`,
    'is',
  ),
];

/** "They are discussing pricing" tells about the talk, not what came out of it. */
export function isNarrativeDescription(text: string): boolean {
  const row = stripInlineMarkdown(text);
  return NARRATIVE.some((pattern) => pattern.test(row));
}

/** Tasks begin with these. */
const IMPERATIVE_VERBS =
  `ask send book check price provide schedule share follow call email prepare draft review confirm
  choose go add get give set update create write forward arrange organise organize discuss design install include offer
  tell let leave explore agree commit collect measure quote contact chase remind circulate issue upload publish order buy
  pay sign return`.split(/\s+/);
/** Many of these are nouns as well: "Test results are good." They tell a task only where somebody is to do it. */
const VERBS_OF_SOMEBODY =
  `build change clean complete correct deliver deploy document edit file fill find finish fix gather handle hire
  implement improve inform install investigate invite join launch look make manage meet merge move negotiate notify open
  plan present print produce put record reduce release remove repair replace reply report request research reserve resolve
  respond revise ring run select sell ship show solve speak start stop submit summarise summarize switch take talk test
  track train transfer translate try turn verify visit work`.split(/\s+/);

const opensWith = (verbs: readonly string[]) => new RegExp(String.raw`^(?:${verbs.join('|')})\b`, 'i');
const OPENS_WITH_VERB = opensWith(IMPERATIVE_VERBS);
const OPENS_WITH_ANY_VERB = opensWith([...IMPERATIVE_VERBS, ...VERBS_OF_SOMEBODY]);

export const opensWithVerb = (text: string) => OPENS_WITH_VERB.test(text);

const saysWhatToDo = (text: string) => !isNarrativeDescription(text) && !isPlaceholderRow(text);

export const isImperativeTask = (text: string) => opensWithVerb(stripInlineMarkdown(text)) && saysWhatToDo(text);

/** The same for what a certain person is to do. */
export const isTaskOfSomebody = (text: string) =>
  OPENS_WITH_ANY_VERB.test(stripInlineMarkdown(text)) && saysWhatToDo(text);

const saysSomething = (text: string) => !isNonSubstantiveExtract(text);

export const filterExtractJunk = ({ decisions, actions, highlights, openQuestions }: ChunkPartial): ChunkPartial => ({
  decisions: decisions.filter(saysSomething),
  actions: actions.filter(({ what }: ActionItem) => saysSomething(what)),
  highlights: highlights.filter(saysSomething),
  openQuestions: openQuestions.filter(saysSomething),
});
