import type { Editor, JSONContent } from '@tiptap/core';
import type { Node, Slice } from '@tiptap/pm/model';
import { type NoteToken, noteTokens } from './note-text';

/**
 * Converts Markdown for the rich-text field, and back. The result reads the same in a note: each piece of text has at
 * most one format, and characters without a meaning stay as they were typed.
 */

// --- Reading --------------------------------------------------------------------------------------------------------

const ITEM = /^(\s*)(?:[-*+]|(\d{1,9})[.)])(?:\s+(.*))?$/;
const HEADING = /^\s*(#{1,6})\s+(.+)$/;

type OpenList = { indent: number; list: JSONContent };

const MARK_OF: Partial<Record<NoteToken['kind'], string>> = {
  code: 'code',
  bold: 'bold',
  italic: 'italic',
  link: 'link',
};

function inlineContent(line: string): JSONContent[] {
  return noteTokens(line).map(({ kind, text, target }) => {
    const type = MARK_OF[kind];
    if (kind === 'image') return { type: 'text', text: `![${text}](${target})` };
    if (!type) return { type: 'text', text };
    return { type: 'text', text, marks: [kind === 'link' ? { type, attrs: { href: target } } : { type }] };
  });
}

const paragraph = (line: string): JSONContent => ({ type: 'paragraph', content: inlineContent(line) });

export function contentFromMarkdown(markdown: string): JSONContent {
  const blocks: JSONContent[] = [];
  const lists: OpenList[] = [];
  /** The paragraph that takes further lines, until a blank line or another block. */
  let open: JSONContent | null = null;

  const lastItem = () => lists.at(-1)?.list.content?.at(-1);

  function addItem(indent: number, number: string | undefined, text: string) {
    const type = number === undefined ? 'bulletList' : 'orderedList';
    while (lists.length && indent < (lists.at(-1) as OpenList).indent) lists.pop();
    const around = lists.at(-1);
    const isDeeper = around !== undefined && indent > around.indent + 1;
    const { attrs, content = [] } = around?.list ?? {};
    // A list counts by itself. "15. März" and "20. April" only keep their numbers in two lists.
    const isNext = number === undefined || Number(number) === Number(attrs?.start) + content.length;
    const goesOn = !isDeeper && around?.list.type === type && isNext;
    if (around && !isDeeper && !goesOn) lists.pop();
    if (!goesOn) {
      const list: JSONContent = { type, content: [], ...(number && { attrs: { start: Number(number) } }) };
      (lastItem()?.content ?? blocks).push(list);
      lists.push({ indent, list });
    }
    open = paragraph(text.trim());
    lists.at(-1)?.list.content?.push({ type: 'listItem', content: [open] });
  }

  for (const line of markdown.replaceAll('\r\n', '\n').split('\n')) {
    const [isItem, space = '', number, text = ''] = line.match(ITEM) ?? [];
    const [isHeading, signs = '', title = ''] = line.match(HEADING) ?? [];
    if (!line.trim()) {
      open = null;
    } else if (isItem !== undefined) {
      addItem(space.replaceAll('\t', '    ').length, number, text);
    } else if (isHeading) {
      lists.length = 0;
      open = null;
      blocks.push({
        type: 'heading',
        attrs: { level: Math.min(3, signs.length) },
        content: inlineContent(title.trim()),
      });
    } else if (open) {
      const taken: JSONContent = open;
      taken.content = [...(taken.content ?? []), { type: 'hardBreak' }, ...inlineContent(line.trim())];
    } else {
      open = paragraph(line.trim());
      const item = /^\s{2}/.test(line) ? lastItem() : undefined;
      if (!item) lists.length = 0;
      (item?.content ?? blocks).push(open);
    }
  }
  return { type: 'doc', content: blocks.length ? blocks : [{ type: 'paragraph' }] };
}

// --- Writing --------------------------------------------------------------------------------------------------------

type Run = { mark: string; href: string; text: string };

const READABLE_LINK = /^(?:https?:\/\/|mailto:|murri:\/\/)/;

/**
 * Puts the signs of a format around a piece of text. Leaves them out where notes would not read them: if the text itself
 * contains the sign that ends the format, and for italics within a word.
 */
function writeRun({ mark, href, text }: Run, at: number, runs: Run[]): string {
  const [, before = '', words = '', after = ''] = text.match(/^(\s*)(.*?)(\s*)$/s) ?? [];
  const within = (signs: string) => `${before}${signs}${words}${signs}${after}`;
  if (!words || words.includes('\n')) return text;
  if (mark === 'code' && !words.includes('`')) return within('`');
  if (mark === 'bold' && !words.includes('*')) return within('**');
  if (mark === 'bold' && !words.includes('_')) return within('__');
  const isInWord = /\w$/.test((runs[at - 1]?.text ?? '') + before) || /^\w/.test(after + (runs[at + 1]?.text ?? ''));
  if (mark === 'italic' && !words.includes('*') && !isInWord) return within('*');
  if (mark === 'link' && !words.includes(']') && READABLE_LINK.test(href)) {
    const target = href.replace(/[\s()]/g, (sign) => `%${sign.charCodeAt(0).toString(16).padStart(2, '0')}`);
    return `${before}[${words}](${target})${after}`;
  }
  return text;
}

function inlineMarkdown(block: Node): string {
  const runs: Run[] = [];
  block.forEach((node) => {
    const marks = node.marks.map(({ type }) => type.name);
    const mark = ['code', 'link', 'bold', 'italic'].find((name) => marks.includes(name)) ?? '';
    const href = String(node.marks.find(({ type }) => type.name === mark)?.attrs.href ?? '');
    const text = node.isText ? (node.text ?? '') : '\n';
    const before = runs.at(-1);
    if (before && node.isText && before.mark === mark && before.href === href) before.text += text;
    else runs.push({ mark, href, text });
  });
  return runs.map(writeRun).join('').trim();
}

/** Writes a line break within a list item as Markdown does: two blanks before it, and an indented line after it. */
function itemMarkdown(marker: string, texts: string[]): string {
  const lines = texts.flatMap((text) => text.split('\n')).map((line) => line.trim());
  const [first = '', ...others] = lines.filter(Boolean);
  const indent = ' '.repeat(marker.length);
  // On a line of its own, "- 5" or "# 5" would be read as another item or a heading.
  const added = others.map((line) => (ITEM.test(line) || HEADING.test(line) ? ` ${line}` : `  \n${indent}${line}`));
  return marker + first + added.join('');
}

function listMarkdown(list: Node): string {
  const items: string[] = [];
  list.forEach((item, _, i) => {
    const marker = list.type.name === 'orderedList' ? `${Number(list.attrs.start ?? 1) + i}. ` : '- ';
    const texts: string[] = [];
    const inner: string[] = [];
    item.forEach((child) => {
      if (child.isTextblock) texts.push(inlineMarkdown(child));
      else inner.push(blockMarkdown(child).replace(/^/gm, ' '.repeat(marker.length)));
    });
    items.push([itemMarkdown(marker, texts), ...inner.filter((text) => text.trim())].join('\n'));
  });
  // A list without a single word is left out.
  return items.every((item) => /^(?:-|\d+\.)\s*$/.test(item)) ? '' : items.join('\n');
}

function blockMarkdown(block: Node): string {
  if (block.type.name === 'bulletList' || block.type.name === 'orderedList') return listMarkdown(block);
  const text = inlineMarkdown(block);
  if (block.type.name !== 'heading' || !text) return text;
  return `${'#'.repeat(Number(block.attrs.level))} ${text.replaceAll('\n', ' ')}`;
}

function blocksMarkdown(blocks: readonly Node[]): string {
  return blocks.map(blockMarkdown).filter(Boolean).join('\n\n');
}

export const getEditorMarkdown = (editor: Editor) => blocksMarkdown(editor.state.doc.content.content);

/** Returns the Markdown of a selection. Words from within a list item or heading are copied without its sign. */
export function sliceMarkdown({ content, openStart }: Slice): string {
  let nodes = content.content;
  for (let depth = openStart; depth > 0 && nodes.length === 1; depth -= 1) {
    const only = nodes[0] as Node;
    if (only.isTextblock) return inlineMarkdown(only);
    nodes = only.content.content;
  }
  return blocksMarkdown(nodes);
}
