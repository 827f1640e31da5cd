import { userError } from '../core/user-error';
import { statesNone } from '../summarise/says-nothing';
import { normKey, sharedWords, wordSet } from '../summarise/text-similarity';
import { terms } from './ask/ask-meeting';
import { hasSections, sectionOfHeading } from './notes-document';

export const summaryUnchanged = () =>
  userError('SUMMARY_UNCHANGED', 'The note is saved, but AI could not update the summary with it.');

/** The text above the first heading has no name. */
type Section = { name: string; text: string };

const sectionsOf = (summary: string): Section[] =>
  summary
    .split(/\n(?=##\s)/)
    .map((text) => text.trim())
    .filter(Boolean)
    .map((text) => {
      const [heading = ''] = text.split('\n', 1);
      return { name: /^##\s/.test(heading) ? (sectionOfHeading(heading) ?? normKey(heading)) : '', text };
    });

const named = (sections: Section[]) => sections.filter(({ name }) => name);

/** Whether AI has only answered the sections that change, and not left out the others at the user's wish. */
function isPart(answer: Section[], summary: Section[]): boolean {
  const [answered, sections] = [named(answer), named(summary)];
  const [opening, openingBefore] = [answered[0], sections[0]];
  if (!opening || !openingBefore || answered.length >= sections.length) return false;
  const isCutDown = opening.name === openingBefore.name && opening.text.length < openingBefore.text.length / 2;
  if (isCutDown) return false;
  const before = new Map(sections.map(({ name, text }) => [name, text]));
  const isKnown = answered.length === 1 || answered.every(({ name }) => before.has(name));
  return isKnown && answered.some(({ name, text }) => normKey(text) !== normKey(before.get(name) ?? ''));
}

/** "(unchanged)" below a heading stands for the former text of that section. */
const SAME_AS_BEFORE =
  /^##.*\n\P{L}*(?:(?:remains? |stays? )?(?:unchanged|(?:the )?same)(?: as before)?|no changes?(?: made| needed)?)\P{L}*$/iu;

/** A summary below this share of its former length has lost something, unless it says the same in fewer words. */
const LEAST_SHARE_LEFT = 1 / 3;

const longWords = (text: string) =>
  new Set([...wordSet(text.replace(/^#.*$/gm, ''))].filter((word) => word.length > 3));

/** Whether the answer is a shorter form of the summary. One that only repeats the user's note isn't. */
function saysTheSame(answer: string, summary: string, note: string): boolean {
  const said = longWords(answer);
  const isMostlyIn = (text: string) => sharedWords(said, longWords(text)) > said.size / 2;
  return isMostlyIn(summary) && !isMostlyIn(note);
}

/**
 * Returns the summary after AI has changed it for a note of the user, or null if the answer isn't a summary. Answers
 * such as "Done." or "I can't help with that." must not replace the user's summary.
 */
export function revisedSummary(summary: string, answer: string, note: string): string | null {
  if (!answer || (hasSections(summary) && !hasSections(answer))) return null;
  const sections = sectionsOf(summary);
  const sameIn = (others: Section[], { name }: Section) => others.find((other) => other.name === name);
  const answered = sectionsOf(answer).map((section) =>
    SAME_AS_BEFORE.test(section.text) ? (sameIn(sections, section) ?? section) : section,
  );
  const merged = [
    ...sections.map((section) => sameIn(answered, section) ?? section),
    ...answered.filter((section) => !sameIn(sections, section)),
  ];
  const revised = (isPart(answered, sections) ? merged : answered).map(({ text }) => text).join('\n\n');
  const isWhole = revised.length >= summary.length * LEAST_SHARE_LEFT || saysTheSame(revised, summary, note);
  return isWhole ? revised : null;
}

const linesOf = (text: string) => text.split('\n').filter((line) => line.trim() && !line.startsWith('#'));
const termsOf = (text: string) => new Set(terms(linesOf(text).join('\n')));
const shareIn = (words: ReadonlySet<string>, others: ReadonlySet<string>) => sharedWords(words, others) / words.size;

/**
 * Puts back lines of a summary that AI has left out although the user's note only adds something else. A note such as
 * "Make it shorter" is meant for all lines: AI follows it, and doesn't write it into the summary.
 */
export function withLostLines(revised: string, summary: string, note: string): string {
  const [noted, before, now] = [termsOf(note), termsOf(summary), termsOf(revised)];
  const isAddition = shareIn(noted, now) >= 0.5 && [...noted].some((word) => now.has(word) && !before.has(word));
  if (!isAddition) return revised;
  const answered = linesOf(revised).map(termsOf);
  function isLost(line: string): boolean {
    const words = termsOf(line);
    if (words.size === 0 || sharedWords(words, noted) > 0 || statesNone(line)) return false;
    // AI may have put it into other words, or split it into several lines.
    return shareIn(words, now) < 0.8 && answered.every((others) => shareIn(words, others) < 0.5);
  }
  const sections = sectionsOf(revised);
  for (const { name, text } of sectionsOf(summary)) {
    const place = sections.find((section) => section.name === name);
    const [lines, linesNow] = [linesOf(text), linesOf(place?.text ?? '')];
    // A note can correct a line without using a word of it. The new line then stands between the same two others. At
    // the end of a section, it may also have been added.
    const isReplaced = (i: number) => {
      const next = linesNow.indexOf(lines[i + 1] ?? '');
      return (
        next > 0 && linesNow[next - 2] === lines[i - 1] && sharedWords(termsOf(linesNow[next - 1] ?? ''), noted) > 0
      );
    };
    const lost = lines.filter((line, i) => isLost(line) && !isReplaced(i));
    if (!lost.length) continue;
    if (place) place.text = [place.text, ...lost].join('\n');
    else if (name) sections.push({ name, text: [text.split('\n', 1)[0], '', ...lost].join('\n') });
    else sections.unshift({ name, text: lost.join('\n') });
  }
  return sections.map(({ text }) => text).join('\n\n');
}
