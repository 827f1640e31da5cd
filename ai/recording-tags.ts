/** Reads the tags that the hosted AI suggests, and puts them in order. */

import { withoutBullet } from '../core/without-bullet';
import { distinctTags, type TagSuggester } from '../library/tags';
import { NO_SPEECH } from '../speech/format-transcript';
import { normalizeTag, topicTags } from '../summarise/tag-quality';
import { plainWords, splitCaptureNotes } from './notes-document';
import { captureSummaryWriter } from './replace-summary';

function tagsIn(json: string): string[] | null {
  try {
    const value = JSON.parse(json);
    const tags = Array.isArray(value) ? value : value?.tags;
    return Array.isArray(tags)
      ? tags.map((tag) => normalizeTag(String(tag?.name ?? tag?.tag ?? tag))).filter(Boolean)
      : null;
  } catch {
    return null;
  }
}

/** Finds the name of a tag in "Here are the tags: Pricing", "- **Pricing** – what the pilot costs" or "and Pricing". */
const nameIn = (piece: string) =>
  withoutBullet(piece)
    .replace(/^[^:]*\btags\b[^:]*:/i, '')
    .replace(/(?::\s|\s[-–—(]).*$/, '')
    .replace(/^\s*and\s/, '')
    .replaceAll('**', '');

/** Returns the tags in an answer, which can be a list in JSON or in words. */
export function parseSuggestedTags(answer: string): string[] {
  const text = answer
    .trim()
    .replace(/^```(?:json)?/i, '')
    .replace(/```$/, '')
    .trim();
  const between = (open: string, close: string) => text.slice(text.indexOf(open), text.lastIndexOf(close) + 1);
  const asWords = () =>
    text
      .split(/[\r\n,;|•]+|(?<=\S)\s(?=[#`])/)
      .map((piece) => normalizeTag(nameIn(piece)))
      .filter((tag) => tag && tag.toLowerCase() !== 'json');
  return tagsIn(between('[', ']')) ?? tagsIn(between('{', '}')) ?? asWords();
}

/** Puts tags that the library knows first, in its order, and the others after them in alphabetical order. */
export function rankSuggestions(names: string[], known: string[] = [], applied: string[] = []): string[] {
  const order = known.map((name) => name.toLowerCase());
  const taken = applied.map((name) => name.toLowerCase());
  const place = (name: string) => {
    const index = order.indexOf(name.toLowerCase());
    return index < 0 ? order.length : index;
  };
  return distinctTags(names.map(normalizeTag))
    .filter((name) => !taken.includes(name.toLowerCase()))
    .sort((a, b) => place(a) - place(b) || a.localeCompare(b));
}

/** Spells words in tags as in the text, where only names are always capitalised: "Leeds depot". */
export function spelledAsSaid(tags: string[], text: string): string[] {
  const said = new Map<string, string>();
  for (const [word] of text.matchAll(/[\p{L}\p{N}]+/gu)) {
    const key = word.toLowerCase();
    if (word === key || !said.has(key)) said.set(key, word);
  }
  return tags.map((tag) =>
    tag.replace(/[\p{L}\p{N}]+/gu, (word) => (word === word.toLowerCase() && said.get(word)) || word),
  );
}

export const tagSuggester: TagSuggester = {
  rankSuggestions,
  typedWords: (row) =>
    plainWords(captureSummaryWriter(row) === 'user' ? row.ai_notes : splitCaptureNotes(row.ai_notes).tail),
  async suggestTags({ title, transcript, knownTags, appliedTags }, tavlo) {
    const text = transcript.trim();
    if (!text || text === NO_SPEECH.trim()) return [];
    try {
      const answer = await tavlo('tags', { title, transcript: text, knownTags });
      const names = rankSuggestions(parseSuggestedTags(answer), knownTags, appliedTags);
      return spelledAsSaid(topicTags(names, knownTags), `${title}\n${text}`);
    } catch (error) {
      console.warn('tavlo: no tags from Tavlo AI', error);
      return [];
    }
  },
};
