import { Fragment, type ReactNode, useState } from 'react';
import { mediaSource } from '../../library/media/media-url';
import { Icon } from '../kit';
import { useLocale } from '../locale';
import { NameHighlighter } from '../people/name-highlighter';
import { foreignHost, LINE_BREAK, type NoteToken, noteBlocks, noteTokens, readNoteBlock } from './note-text';

type Names = readonly string[];
const NOBODY: Names = [];

/** Shows a note or summary for reading. */
export function NoteMarkdown({ text, participantNames = NOBODY }: { text: string; participantNames?: Names }) {
  return noteBlocks(text).map((block, i) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a block has nothing but its place
    <NoteMarkdownBlock key={i} text={block} participantNames={participantNames} />
  ));
}

function NoteMarkdownBlock({ text, participantNames = NOBODY }: { text: string; participantNames?: Names }) {
  const block = readNoteBlock(text);
  const inline = (line: string) => <NoteLines text={line} participantNames={participantNames} />;
  const items = (lines: string[], numbers: number[] = []) =>
    lines.map((line, i) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a line has nothing but its place
      <li key={i} value={numbers[i]}>
        {inline(line)}
      </li>
    ));
  switch (block.kind) {
    case 'image':
      return <NoteImage {...block} />;
    case 'heading':
      return <Heading level={block.level}>{inline(block.text)}</Heading>;
    case 'bullets':
      return <ul>{items(block.lines)}</ul>;
    case 'numbers':
      return <ol>{items(block.lines, block.numbers)}</ol>;
    case 'paragraph':
      return <p>{inline(block.lines.join(LINE_BREAK))}</p>;
  }
}

function Heading({ level, children }: { level: 1 | 2 | 3; children: ReactNode }) {
  const Level = `h${level}` as const;
  return <Level>{children}</Level>;
}

/** Shows a paragraph or list item. */
export function NoteLines({ text, participantNames = NOBODY }: { text: string; participantNames?: Names }) {
  return text.split(LINE_BREAK).map((line, i) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a line has nothing but its place
    <Fragment key={i}>
      {i > 0 && <br />}
      {noteTokens(line).map((token, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a piece has nothing but its place
        <Piece key={at} token={token} names={participantNames} />
      ))}
    </Fragment>
  ));
}

const Piece = ({ token, names }: { token: NoteToken; names: Names }) =>
  token.kind === 'text' ? <NameHighlighter text={token.text} names={names} /> : renderNoteToken(token);

function renderNoteToken({ kind, text, target }: NoteToken) {
  switch (kind) {
    case 'image':
      return <NoteImage text={text} target={target} />;
    case 'code':
      return <code>{text}</code>;
    case 'bold':
      return <strong>{text}</strong>;
    case 'italic':
      return <em>{text}</em>;
    case 'link':
      // The window itself never follows a link. The main process opens the address in the right program.
      return (
        <a href={mediaSource(target)} target="_blank" rel="noopener noreferrer">
          {text}
        </a>
      );
    default:
      return text;
  }
}

/**
 * Loads a picture from the web only if the user wants to see it. Its address may contain words from the notes, and its
 * server would learn who reads them.
 */
function NoteImage({ text, target }: { text: string; target: string }) {
  const { t } = useLocale();
  const [wanted, setWanted] = useState(false);
  const host = foreignHost(target, location.href);
  if (wanted || !host) return <img src={mediaSource(target)} alt={text} loading="lazy" />;
  return (
    <button type="button" className="web-picture" title={target} onClick={() => setWanted(true)}>
      <Icon name="view" size={16} />
      {t('showPictureFrom', { host })}
    </button>
  );
}
