import { isMereWord, nameKey, namePattern, withoutRepeats } from '../../core/person-names';

type NameSegment = { kind: 'text' | 'name'; value: string };

export const firstWord = (name: string) => name.split(' ', 1)[0] ?? '';

/** Returns the names to look for in a text, longest first. They include first names that only one person has. */
export function highlightableNames(names: readonly string[]): string[] {
  const whole = withoutRepeats(names.map((name) => name.replace(/\s+/g, ' ').trim()).filter((name) => name.length > 1));
  const bearers = new Map<string, number>();
  for (const first of whole.map((name) => firstWord(name).toLowerCase())) {
    bearers.set(first, (bearers.get(first) ?? 0) + 1);
  }
  const alone = whole.map(firstWord).filter((first) => bearers.get(first.toLowerCase()) === 1);
  return withoutRepeats([...whole, ...alone]).sort((a, b) => b.length - a.length);
}

type NameSearch = { written: Map<string, string>; pattern: RegExp };

/**
 * The searches that are ready to use. A transcript has thousands of lines and a workspace thousands of people, so each
 * list of names is only prepared once.
 */
const searches = new WeakMap<readonly string[], NameSearch>();

function searchFor(names: readonly string[]): NameSearch {
  const ready = searches.get(names);
  if (ready) return ready;
  const wanted = highlightableNames(names);
  const anyName = wanted.map(namePattern).join('|') || '(?!)';
  const search = {
    written: new Map(wanted.map((name) => [nameKey(name), name])),
    pattern: new RegExp(`(?<![\\p{L}\\p{N}])(?:${anyName})(?![\\p{L}\\p{N}])`, 'giu'),
  };
  searches.set(names, search);
  return search;
}

/** Splits a text into names and the text between them. A name inside a longer word doesn't count. */
export function segmentParticipantNames(text: string, names: readonly string[]): NameSegment[] {
  const { written, pattern } = searchFor(names);
  const segments: NameSegment[] = [];
  let end = 0;
  for (const { 0: found, index } of text.matchAll(pattern)) {
    if (isMereWord(found)) continue;
    if (index > end) segments.push({ kind: 'text', value: text.slice(end, index) });
    segments.push({ kind: 'name', value: written.get(nameKey(found)) ?? found });
    end = index + found.length;
  }
  if (end < text.length || !segments.length) segments.push({ kind: 'text', value: text.slice(end) });
  return segments;
}
