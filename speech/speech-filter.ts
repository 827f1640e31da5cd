/**
 * Removes text that isn't speech. The recogniser also writes tags for noise and sound effects, and in silence, phrases
 * that it has learned from online videos.
 */

import { pcmLevel } from './pcm';
import { normalizeSpoken } from './spoken-text';

const SPEECH_LEVEL = 40;

const oneBlank = (text: string) => text.replace(/\s+/g, ' ').trim();

// --- Tags -----------------------------------------------------------------------------------------------------------

const TAG = String.raw`(?:\[[^\]]{0,40}\]|\([^)]{0,40}\)|\*[^*]{0,40}\*)`;
const ONLY_TAGS = new RegExp(String.raw`^${TAG}(?:\s+${TAG})*$`);
const ONLY_OPEN_BRACKETS = /^(?:\[\s*)+$/;

/** Whether the text consists only of tags like "[Music]", "(upbeat music)" or "*laughs*". */
export function isNonSpeech(text: string): boolean {
  const whole = text.trim();
  return !whole || ONLY_OPEN_BRACKETS.test(whole) || ONLY_TAGS.test(whole);
}

/** Whether the text has letters or digits, not just dots or music symbols. */
export const hasWords = (text: string) => /[\p{L}\p{N}]/u.test(text);

const MOOD = 'gentle|dramatic|upbeat|sad|soft|ambient';
const SOUND =
  'music|whoosh(?:ing)?|sfx|sound effects?|applause|laugh(?:ing|ter)?|screams?|beep(?:ing)?|sighs?|inaudible';
const PAREN_SFX = new RegExp(String.raw`\(\s*(?:${MOOD})?\s*(?:${SOUND})\s*\)`, 'gi');

const stripInlineSfx = (text: string) => oneBlank(text.replace(PAREN_SFX, ' '));

const BRACKET_TOKEN =
  /\[(?:\s*blank[_\s-]*audio\s*|inaudible|silence|(?:music|cheering|laugh|applause|noise)[^\]]*)\]/gi;

const MUSIC_SIGNS = /[♩♪♫♬]+/g;

const collapseBracketNoise = (text: string) =>
  oneBlank(
    stripInlineSfx(text)
      .replace(BRACKET_TOKEN, ' ')
      .replace(MUSIC_SIGNS, ' ')
      .replace(/^(?:\[\s*){2,}/, '')
      .replace(/(?:\s*\]){2,}$/, '')
      .replace(/\[\s*\]/g, ' '),
  );

// --- Invented phrases -----------------------------------------------------------------------------------------------

const LIVE_HALLUCINATION = new RegExp(
  [
    String.raw`subscribed?\b.*\b(?:channel|video)`,
    String.raw`like\s+and\s+subscribe|hit\s+the\s+like|smash\s+that\s+like`,
    String.raw`thanks?\s+for\s+watching|thank\s+you\s+for\s+watching`,
    String.raw`see\s+you\s+in\s+the\s+next|see\s+you\s+next\s+time`,
    String.raw`stay(?:ing)?\s+tuned\b.*\b(?:video|stream|upload|channel|content)`,
    String.raw`new\s+videos?\b.*\b(?:coming|soon|stay|tuned|upload)`,
    String.raw`hit\s+the\s+bell|turn\s+on\s+(?:the\s+)?notifications?`,
    String.raw`(?:pause|unpause|stop|play)\s+the\s+video`,
    String.raw`questions?\s+for\s+a\s+second`,
    String.raw`(?:muffled|indistinct)\s+speaking`,
    String.raw`google\s+analytics`,
    'next video|coming to you live|have a great (?:week|day|weekend)|make a comment|tied to your',
  ]
    .map((phrase) => String.raw`\b(?:${phrase})\b`)
    .join('|'),
  'i',
);

/** Pairs that only indicate an invented phrase together, in any order. Each alone may be real speech. */
const HALLUCINATED_TOGETHER: [RegExp, RegExp][] = [
  [/subscribe/, /channel|like/],
  [/\bstay tuned\b/, /\b(?:video|stream|channel|upload|content)\b/],
  [/\bstreamers?\b/, /\b(?:stay tuned|new video|subscribe|upload)\b/],
  [/\bnew videos?\b/, /\b(?:stay tuned|coming soon|don't forget)\b/],
  [/thank you for watching/, /\b(?:great|week|day|watching)\b/],
  [/\bgoogle\b/, /\b(?:analytics|ads|adwords|youtube)\b/],
];

function isLikelyLiveHallucination(text: string): boolean {
  if (LIVE_HALLUCINATION.test(text)) return true;
  const flat = oneBlank(text).toLowerCase();
  return (
    /^subscribe\.?$/.test(flat) || HALLUCINATED_TOGETHER.some(([one, other]) => one.test(flat) && other.test(flat))
  );
}

const GOODBYES = new Set([
  'bye',
  'goodbye',
  'good bye',
  'thank',
  'thanks',
  'thank you',
  'thank you for joining',
  'thank you for watching',
  'please speak',
]);
/** May also be real answers, so only captions leave them out. */
const AGREEMENTS = new Set(['very well', 'mm hmm', 'mmhmm', 'mm mm', 'mmmm', 'uh huh', 'uhhuh']);
const BREATH = /^\(?(?:sighs?|exhales?)\)?\.?$/i;

/** Whether the text is a goodbye, thanks or a breath, which the recogniser often writes for noise. */
const isGoodbye = (text: string) => GOODBYES.has(normalizeSpoken(text)) || BREATH.test(text.trim());

const isLikelyLiveFiller = (text: string) => isGoodbye(text) || AGREEMENTS.has(normalizeSpoken(text));

function isDigitOnlyLine(text: string): boolean {
  return !text.trim() || (/[0-9]/.test(text) && !/\p{L}/u.test(text));
}

// --- The filter -----------------------------------------------------------------------------------------------------

const isBracketLitter = (text: string) =>
  (text.match(/[[\](){}]/g)?.length ?? 0) >= 6 && (text.match(/\p{L}/gu)?.length ?? 0) < 12;

function speechIn(text: string, isNone: readonly ((text: string) => boolean)[]): string {
  const cleaned = collapseBracketNoise(text);
  return isNone.some((test) => test(cleaned)) ? '' : cleaned;
}

/** For captions: returns the text without tags, or an empty string if none of it is speech. */
export const filterLiveTranscriptText = (text: string) =>
  speechIn(text, [isNonSpeech, isLikelyLiveFiller, isBracketLitter, isLikelyLiveHallucination, isDigitOnlyLine]);

// --- Stored transcripts ---------------------------------------------------------------------------------------------

/** Whole sentences that models invent, in the form that `normalizeSpoken` returns. */
const INVENTED_SENTENCE = new RegExp(
  `^(?:${[
    String.raw`thank(?:s| you)(?: (?:so|very) much)? for watching(?: \w+){0,3}`,
    '(?:(?:and|please|like and|don t forget to|make sure to) )*subscribe(?: to (?:my|our|the|this) channel)?',
    '(?:hit|smash) (?:the|that) (?:like|bell)(?: button)?',
    '(?:(?:and|i ll|we ll) )*see you (?:next time|in the next (?:video|one))',
    'have a great (?:day|week|weekend)',
    'subtitles by the amara org community',
  ].join('|')})$`,
);
/**
 * Whether the text is just "you", which many models write for silence, noise and music. A real answer has a full stop.
 */
export const isLoneYou = (text: string) => /^you(?: you)*$/i.test(text);

const SENTENCE = /\S.*?(?:[.!?]+(?=\s|$)|$)/gs;

const isInvented = (text: string) =>
  isLoneYou(text) ||
  !hasWords(text) ||
  (text.match(SENTENCE) ?? []).every(
    (sentence) => isGoodbye(sentence) || INVENTED_SENTENCE.test(normalizeSpoken(sentence)),
  );

/** Whether a sentence continues from one segment to the next. */
const goesOnIn = (text: string, next = '') => !/[.!?…]["'”’)]*\s*$/.test(text) && /^[^\p{L}\p{N}]*\p{Ll}/u.test(next);

/**
 * Returns the segments with only the speech in their texts, which may be nothing. The filter for captions is stricter
 * and may drop a sentence because of a single phrase. Here only whole sentences that models invent for noise are
 * dropped. Text that was invented in silence is recognised by the loudness of the audio instead. Segments may begin or
 * end within a sentence, and such parts are kept.
 */
export function removeNonSpeechText<Segment extends { text: string }>(segments: readonly Segment[]): Segment[] {
  return segments.map((segment, i) => {
    const { text } = segment;
    const isPart = goesOnIn(segments[i - 1]?.text ?? '.', text) || goesOnIn(text, segments[i + 1]?.text);
    return { ...segment, text: speechIn(text, [isNonSpeech, isBracketLitter, ...(isPart ? [] : [isInvented])]) };
  });
}

/** Whether the audio is loud enough for speech. */
export const pcmHasSpeech = (pcm: Uint8Array, threshold = SPEECH_LEVEL) => pcm.length > 1 && pcmLevel(pcm) >= threshold;
