/** Notes as the hosted AI answers them, brought into the form that was agreed: a title, then sections. */

import { isTitleLine, tidyTitle } from '../core/titles';
import { stripChatter } from '../summarise/lite-notes/model-chatter';
import { hasSections, sectionOpenedBy } from './notes-document';

const HEADING = /^\s*(?:(#+)\s+(.{1,80})|\*\*([^*]{1,80})\*\*:?|(\p{L}[\p{L} ]{1,40}):)\s*$/u;

/**
 * "### **Decisions:**", "**Decisions**" and "Decisions:" as "## Decisions". Where no heading is of that size, the others
 * count.
 */
function withAgreedHeadings(text: string): string {
  const isSmaller = !hasSections(text);
  const agreed = (line: string) => {
    const [, signs = '', titled, bold, plain = ''] = line.match(HEADING) ?? [];
    const name = (titled ?? bold ?? plain).replace(/^[^\p{L}]+|[^\p{L}\p{N})]+$/gu, '');
    return sectionOpenedBy(`## ${name}`) || (isSmaller && signs.length > 2) ? `## ${name}` : line;
  };
  return text.split('\n').map(agreed).join('\n');
}

const OWNER = /\b(?:owner|who|person|assignee|assigned|responsible|name)\b/i;

/** The rows of a table as the items of a list, whoever does it first. No page draws tables. */
const withoutTables = (text: string) =>
  text.replace(/^\|.*\n\|[-:| ]+$(?:\n\|.*$)*/gm, (table) => {
    const [head = [], , ...rows] = table.split('\n').map((line) => line.split('|').map((cell) => cell.trim()));
    const owner = head.findIndex((cell) => OWNER.test(cell));
    return rows
      .map((cells) => {
        const [first, ...others] = [cells[owner], ...cells.filter((_, i) => i !== owner)].filter((cell) =>
          /[\p{L}\p{N}]/u.test(cell ?? ''),
        );
        return `- ${[first, others.join(' – ')].filter(Boolean).join(': ')}`;
      })
      .join('\n');
  });

/** A line with the name of somebody, whose tasks follow. */
const NAME = String.raw`\*{0,2}([^\n:*]+)[:*]*[^\S\n]*\n+`;
const TASKS_BY_PERSON = [
  // "- **Dana**" with a list within the list
  new RegExp(String.raw`^[-*] +${NAME}((?:[^\S\n]+[-*] .*(?:\n|$))+)`, 'gm'),
  // "### Dana" or "**Dana:**" above a list
  new RegExp(String.raw`^(?:#{3,} +|(?=\*\*))${NAME}((?:[-*] .*(?:\n|$))+)`, 'gm'),
];

/** What models call these sections although they were told their names. */
const OTHER_NAMES = [
  ['Summary', 'overview|meeting summary'],
  ['Decisions', 'key decisions|decisions made'],
  ['Action items', 'next steps|follow-ups|action points|to-?dos'],
].map(([name, others]) => ({
  heading: `## ${name}`,
  other: new RegExp(`^(?:## |\\*\\*)[^\\p{L}\\n]*(?:${others})[^\\p{L}\\n]*$`, 'gimu'),
}));

/**
 * With the headings that pages know, and the owner in front of each task instead of above all of theirs. Only for new
 * notes: in those that somebody has changed, headings and lists may be their own.
 */
export const asNewNotes = (text: string) =>
  OTHER_NAMES.reduce((notes, { heading, other }) => notes.replace(other, heading), text)
    .split(/^(?=## )/m)
    .map((part) => {
      if (sectionOpenedBy(part.split('\n', 1)[0] ?? '') !== 'actions') return part;
      const named = (_: string, owner: string, tasks: string) =>
        tasks.replace(/^\s*[-*]\s+(?:\[.\]\s+)?/gm, `- ${owner}: `);
      return TASKS_BY_PERSON.reduce((tasks, ofPerson) => tasks.replace(ofPerson, named), part);
    })
    .join('');

/** "Let me know if you would like any changes!" */
function withoutOffer(text: string): string {
  const start = text.lastIndexOf('\n\n');
  const last = text.slice(start).trim();
  return start > 0 && !/^(?:[-*#]|\d+\.) /.test(last) && !stripChatter(last) ? text.slice(0, start).trim() : text;
}

/** What stands above the title only announces it. */
export function splitTitleLine(text: string): { title: string | null; body: string } {
  const lines = text.replaceAll('\r\n', '\n').split('\n');
  const [first = -1, second = -1] = lines.flatMap((line, i) => (line.trim() ? [i] : []));
  const isAnnounced = /[.:!]\s*$/.test(lines[first] ?? '');
  const isTitle = (i: number) =>
    isTitleLine(lines[i]) || ((i === first || isAnnounced) && /^\s*#\s/.test(lines[i] ?? ''));
  const at = [first, second].find(isTitle) ?? -1;
  if (at < 0 || at === lines.length - 1) return { title: null, body: text };
  return {
    title: tidyTitle(lines[at]),
    body: lines
      .slice(at + 1)
      .join('\n')
      .replace(/^\n+/, ''),
  };
}

/** Lines between the parts, which no page draws. */
const withoutRules = (text: string) => text.replace(/^(?:-{3,}|\*{3,})[^\S\n]*(?:\n+|$)/gm, '').trim();

export function readAnsweredNotes(answer: string): { title: string | null; body: string } {
  const { title, body } = splitTitleLine(withAgreedHeadings(withoutRules(answer.replaceAll('\r\n', '\n'))));
  const announced = body.replace(/^[^\n#]+:\s*\n\s*(?=## )/, '');
  return { title, body: withoutOffer(withoutTables(announced).trim()) };
}
