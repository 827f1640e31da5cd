import { namePattern } from '../../speech/person-names';
import { normalizePersonName } from './person-names';

type NameSegment = { kind: 'text' | 'name'; value: string };

export const firstWord = (name: string) => name.split(' ', 1)[0] ?? '';

function withoutRepeats(names: readonly string[]) {
  const kept = new Map<string, string>();
  for (const name of names) if (!kept.has(name.toLowerCase())) kept.set(name.toLowerCase(), name);
  return [...kept.values()];
}

/** The names to look for in a text, longest first; also a first name alone as long as only one person has it. */
export function highlightableNames(names: readonly string[]): string[] {
  const whole = withoutRepeats(names.map((name) => name.replace(/\s+/g, ' ').trim()).filter((name) => name.length > 1));
  const bearers = (first: string) => whole.filter((name) => firstWord(name).toLowerCase() === first.toLowerCase());
  const alone = whole.filter((name) => name.includes(' ') && bearers(firstWord(name)).length === 1).map(firstWord);
  return withoutRepeats([...whole, ...alone]).sort((a, b) => b.length - a.length);
}

/** Cuts a text into names and what stands between them. A name inside a longer word is none. */
export function segmentParticipantNames(text: string, names: readonly string[]): NameSegment[] {
  const wanted = highlightableNames(names);
  if (!text || !wanted.length) return [{ kind: 'text', value: text }];
  const written = new Map(wanted.map((name) => [normalizePersonName(name), name]));
  const anyName = wanted.map(namePattern).join('|');
  const segments: NameSegment[] = [];
  let end = 0;
  for (const { 0: found, index } of text.matchAll(
    new RegExp(`(?<![\\p{L}\\p{N}])(?:${anyName})(?![\\p{L}\\p{N}])`, 'giu'),
  )) {
    if (index > end) segments.push({ kind: 'text', value: text.slice(end, index) });
    segments.push({ kind: 'name', value: written.get(normalizePersonName(found)) ?? found });
    end = index + found.length;
  }
  if (end < text.length) segments.push({ kind: 'text', value: text.slice(end) });
  return segments;
}
