/** Tags that the hosted AI suggests, put in order. */

import { withoutBullet } from '../core/without-bullet';
import { distinctTags, type TagIdeas } from '../library/tags';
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

/** "Here are the tags: Pricing", "- **Pricing** – what the pilot costs" and "and Pricing" all name one. */
const nameIn = (piece: string) =>
  withoutBullet(piece)
    .replace(/^[^:]*\btags\b[^:]*:/i, '')
    .replace(/(?::\s|\s[-–—(]).*$/, '')
    .replace(/^\s*and\s/, '')
    .replaceAll('**', '');

/** The names in an answer, be it a list as JSON or as words. */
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

/** Those that the library knows come first, in its order, then the others by the alphabet. */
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

/** Only names have their capitals wherever they stand: "leeds depot" as "Leeds depot". */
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

export const tagIdeas: TagIdeas = {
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
