/**
 * Writes the three sections of the notes from larger models. They are created from the model's record, or sorted out
 * from its own markdown.
 */

import { upperFirst } from '../../core/upper-first';
import { setSimilarity, sharedWords } from '../text-similarity';
import { type NotesRecord, ownerOf, taskOf, tidyItem } from './notes-record';

type Sections = { summary: string; decisions: string[]; actions: string[] };

const NONE_NOTED = '- None noted.';
const HEADINGS = { summary: '## Summary', decisions: '## Decisions', actions: '## Action items' };

const listOr = (bullets: string[]) => bullets.join('\n') || NONE_NOTED;

const written = ({ summary, decisions, actions }: Sections) =>
  `${[HEADINGS.summary, summary, HEADINGS.decisions, listOr(decisions), HEADINGS.actions, listOr(actions)].join('\n\n')}\n`;

const lowerFirst = (text: string) => text.charAt(0).toLowerCase() + text.slice(1);
const noBlankLines = (text: string) => text.replace(/\n{3,}/g, '\n\n');

// --- From the record ---

const AGREEMENT = /^(?:decided?|agreed?|agreement)\b/i;
const AGREEMENT_WORDS = /^(?:decided?|agreed?|agreement)\s+(?:(?:that|to|on)\s+)?/i;
const ESTIMATE = /\b(?:estimate|roughly|approximately|about \d)/i;

/**
 * Whether the owner of a task took part in the meeting or was mentioned. Models fill in an owner even if nobody was.
 */
function isKnownOwner(owner: string, source: string, attendees: readonly string[]): boolean {
  const name = owner.toLowerCase();
  if (source.toLowerCase().includes(name)) return true;
  const people = attendees.map((attendee) => attendee.trim().toLowerCase()).filter(Boolean);
  return people.some((person) => {
    const [firstName = ''] = person.split(/\s/);
    return person === name || person.startsWith(`${name} `) || name.startsWith(firstName);
  });
}

function owned(owner: string, task: string): string {
  const withoutName = task.toLowerCase().startsWith(`${owner.toLowerCase()} `) ? task.slice(owner.length + 1) : task;
  return `${owner} will ${lowerFirst(withoutName.replace(/^will\s+/i, ''))}`;
}

export function renderNotes(notes: NotesRecord, source = '', attendees: readonly string[] = []): string {
  // Drop items that are too short for a summary, such as a stray time.
  const summary = notes.summary.map(tidyItem).filter((item) => (item.match(/\p{L}{2,}/gu) ?? []).length >= 4);
  const decisions = (notes.decisions ?? []).map(tidyItem).filter(Boolean);
  const actions: string[] = [];
  for (const action of notes.actions ?? []) {
    const task = taskOf(action);
    if (!task) continue;
    const named = ownerOf(action);
    const owner = named && isKnownOwner(named, source, attendees) ? named : '';
    if (AGREEMENT.test(task)) decisions.push(upperFirst(task.replace(AGREEMENT_WORDS, '')));
    else if (ESTIMATE.test(task) && !/\bwill\b/i.test(task)) summary.push(owner ? `${owner}: ${task}` : task);
    else actions.push(owner ? owned(owner, task) : upperFirst(task));
  }
  const bullets = (items: string[]) => items.map((item) => `- ${item.replace(/[.\s]+$/, '')}.`);
  return written({ summary: listOr(bullets(summary)), decisions: bullets(decisions), actions: bullets(actions) });
}

// --- From markdown ---

const BULLET = /^\s*(?:[-*]|\d+[.)])\s+/;
const EMPTY_BULLET = /^\s*[-*]\s+none noted\.?\s*$/i;
const BOLD_BULLET = /^\s*[-*]\s+\*\*/;
const BOLD_LABEL = /^(\s*(?:[-*]|\d+[.)])\s+)\*\*[^*]+\*\*:?\s*/;
const NAME = "[A-Z][\\w'’-]*";
const OWNED_TASK = new RegExp(
  String.raw`^\s*(?:[-*]|\d+[.)])\s+(?:\*\*[^*]+\*\*:?\s*)?(?:${NAME}(?:\s+${NAME})?|The team)\s+(?:will|is going to|needs to|to)\s+\S`,
);
const HEADING = /^(?:#{1,6}|\s*\*\*)\s*([a-z][a-z ]{2,30}?)\s*(?::\s*(?:\*\*)?|\*\*\s*:?)?\s*$/i;

const SECTION_NAMES: Record<keyof Sections, string> = {
  decisions: 'decision,decisions',
  actions: 'action item,action items,actions,next steps,tasks',
  summary: 'summary,notes,key points,overview,highlights,discussion',
};

function sectionOpenedBy(line: string): keyof Sections | undefined {
  const name = HEADING.exec(line)?.[1]?.toLowerCase();
  const sections = Object.keys(SECTION_NAMES) as (keyof Sections)[];
  return sections.find((section) => name && SECTION_NAMES[section].split(',').includes(name));
}

/** Sorts the lines of the model's own markdown into the three sections. */
export function fixSections(markdown: string): string {
  const lines: Record<keyof Sections, string[]> = { summary: [], decisions: [], actions: [] };
  let section: keyof Sections = 'summary';
  for (const line of markdown.split('\n')) {
    const opened = sectionOpenedBy(line);
    if (opened) section = opened;
    else if (!/^#{1,6}\s/.test(line)) lines[section].push(line);
  }
  const bulletsOf = (part: string[]) =>
    part.filter((line) => BULLET.test(line) && !EMPTY_BULLET.test(line)).map((line) => line.trimEnd());
  const isMisplaced = (line: string) => OWNED_TASK.test(line) && !BOLD_BULLET.test(line);

  const decisions = bulletsOf(lines.decisions);
  const summary = lines.summary.filter((line) => !isMisplaced(line)).join('\n');
  return written({
    summary: noBlankLines(summary).trim() || NONE_NOTED,
    decisions: decisions.filter((line) => !OWNED_TASK.test(line)),
    actions: [
      ...bulletsOf(lines.actions),
      ...decisions.filter((line) => OWNED_TASK.test(line)).map((line) => line.replace(BOLD_LABEL, '$1')),
      ...lines.summary.filter(isMisplaced).map((line) => line.trimEnd()),
    ],
  });
}

// --- Repeats ---

const KIND_TAG = /^(\s*(?:[-*]|\d+[.)])\s+)(?:decision|action|action item)\s*:\s*/i;
/** Models sometimes repeat these from their prompt. */
const TEMPLATE_ECHOES = ['', 'owner task', 'who will do what'];
const SMALL_WORDS = new Set(['a', 'an', 'the', 'to', 'of']);

const normalised = (bullet: string) =>
  bullet
    .toLowerCase()
    .replace(/^[-*\d.)\s]+/, '')
    .replace(/['"`‘’“”]/g, '')
    .replace(/[^\p{L}\p{N}\s]/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim();

type Kept = { text: string; words: Set<string>; line: number };

function isSimilar(a: Kept, b: Kept): boolean {
  if (a.text === b.text || setSimilarity(a.words, b.words) >= 0.8) return true;
  const smaller = Math.min(a.words.size, b.words.size);
  return smaller >= 5 && sharedWords(a.words, b.words) / smaller >= 0.85;
}

/** Removes repeated items, also across sections. The fuller wording stays, in the earlier place. */
export function dedupeSections(markdown: string): string {
  const lines: string[] = [];
  const items: Kept[] = [];
  for (const given of markdown.split('\n')) {
    const line = given.replace(KIND_TAG, '$1');
    const text = BULLET.test(line) ? normalised(line) : null;
    if (text === null || text === 'none noted') {
      lines.push(line);
      continue;
    }
    if (TEMPLATE_ECHOES.includes(text)) continue;
    const words = new Set(text.split(' ').filter((word) => !SMALL_WORDS.has(word)));
    const item = { text, words, line: lines.length };
    const twin = items.find((other) => isSimilar(other, item));
    if (!twin) {
      items.push(item);
      lines.push(line);
    } else if (text.length > twin.text.length) {
      lines[twin.line] = line;
      Object.assign(twin, { text, words });
    }
  }
  return noBlankLines(lines.join('\n'));
}
