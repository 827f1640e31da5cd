import {
  type KeyboardEvent,
  type MouseEvent,
  memo,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { isGenericLabel } from '../../speech/transcript-labels';
import { classNames } from '../kit';
import { EditableTitle } from '../kit/editable-title';
import { useLocale } from '../locale';
import { NameHighlighter } from '../people/name-highlighter';
import { replaceSelfSpeaker, selfLabelToName } from '../people/person-names';
import {
  collectSpeakerNames,
  paragraphBegins,
  paragraphsHeardAt,
  parseTranscriptParagraphs,
  type TranscriptParagraph,
} from '../transcript/transcript-display';
import type { CapturePlayerState } from './player';
import { usePlayerMoment } from './player-clock';

/** So many voices have a colour of their own. */
const VOICE_COLOURS = 4;

type TranscriptProps = {
  text: string;
  /** What the user is called; empty when nobody knows. */
  selfName: string;
  player: Pick<CapturePlayerState, 'clock' | 'playFrom'>;
  /** Gives a speaker another name. Without it the names stay. */
  onRename?: (speaker: string, name: string) => void;
};

/** Who said what and when. A click plays a paragraph, and the one that is heard is marked and stays in sight. */
export function Transcript({ text, selfName, player, onRename }: TranscriptProps) {
  const paragraphs = useMemo(() => parseTranscriptParagraphs(replaceSelfSpeaker(text, selfName)), [text, selfName]);
  const speakers = useMemo(() => [...new Set(paragraphs.flatMap(({ speaker }) => speaker ?? []))], [paragraphs]);
  const pages = useMemo(() => pagesOf(paragraphs, speakers, selfName), [paragraphs, speakers, selfName]);
  const names = useMemo(() => {
    const people = speakers.filter((speaker) => !isGenericLabel(speaker));
    return collectSpeakerNames(people, selfName, []);
  }, [speakers, selfName]);
  const heard = usePlayerMoment(player.clock, (time) => paragraphsHeardAt(paragraphs, time).join());
  const marked = heard ? heard.split(',').map(Number) : [];
  const openPage = Math.floor((marked[0] ?? 0) / PAGE_LENGTH);
  const drawn = useMorePages(pages.length);
  const list = useRef<HTMLDivElement>(null);
  useFollowing(list, heard);

  const click = ({ target }: MouseEvent) => {
    // Whoever selects words wants to have them, not to hear them.
    if (!getSelection()?.isCollapsed) return;
    const begins = (target as HTMLElement).closest<HTMLElement>('[data-begins]')?.dataset.begins;
    if (begins !== undefined) player.playFrom(Number(begins));
  };

  return (
    <>
      {speakers.length > 0 && <Speakers speakers={speakers} selfName={selfName} onRename={onRename} />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: each paragraph has its time as a button */}
      <div
        ref={list}
        className="panel-body transcript"
        style={{ ['--stamp' as string]: `${Math.max(0, ...paragraphs.map(({ start }) => start?.length ?? 0))}ch` }}
        onClick={click}
        onKeyDown={toNextStamp}
      >
        {pages.map((lines, i) => (
          <Page
            // biome-ignore lint/suspicious/noArrayIndexKey: a paragraph has nothing but its place
            key={i}
            lines={i < drawn || Math.abs(i - openPage) < 2 ? lines : NO_LINES}
            names={names}
            marked={marked.filter((place) => Math.floor(place / PAGE_LENGTH) === i).join()}
          />
        ))}
      </div>
    </>
  );
}

/** Thousands of paragraphs are drawn page by page, and only the pages in sight are laid out. */
const PAGE_LENGTH = 40;

type Line = TranscriptParagraph & {
  place: number;
  voice: number;
  /** The same person has spoken before. */
  goesOn: boolean;
};

function pagesOf(paragraphs: readonly TranscriptParagraph[], speakers: readonly string[], selfName: string): Line[][] {
  const lines = paragraphs.map((paragraph, place) => ({
    ...paragraph,
    place,
    speaker: paragraph.speaker && selfLabelToName(paragraph.speaker, selfName),
    voice: speakers.indexOf(paragraph.speaker ?? '') % VOICE_COLOURS,
    goesOn: paragraph.speaker !== null && paragraph.speaker === paragraphs[place - 1]?.speaker,
  }));
  return Array.from({ length: Math.ceil(lines.length / PAGE_LENGTH) }, (_, i) =>
    lines.slice(i * PAGE_LENGTH, (i + 1) * PAGE_LENGTH),
  );
}

const NO_LINES: readonly Line[] = [];

/** How many pages are drawn by now. All of them at once would hold the window up. */
function useMorePages(count: number) {
  const [drawn, setDrawn] = useState(1);
  useEffect(() => {
    if (drawn >= count) return;
    const timer = setTimeout(() => setDrawn(drawn + 1));
    return () => clearTimeout(timer);
  }, [drawn, count]);
  return drawn;
}

type PageProps = { lines: readonly Line[]; names: readonly string[]; marked: string };

const Page = memo(function Page({ lines, names, marked }: PageProps) {
  const current = marked.split(',');
  return (
    <div className="transcript-page">
      {lines.map((line) => (
        <Paragraph key={line.place} line={line} names={names} isCurrent={current.includes(String(line.place))} />
      ))}
    </div>
  );
});

type ParagraphProps = { line: Line; names: readonly string[]; isCurrent: boolean };

const Paragraph = memo(function Paragraph({ line, names, isCurrent }: ParagraphProps) {
  const { place, start, speaker, voice, goesOn, text } = line;
  return (
    <p
      className={classNames(isCurrent && 'current', goesOn && 'goes-on')}
      data-begins={start === null ? undefined : paragraphBegins(line)}
    >
      {start && (
        <button type="button" className="stamp" tabIndex={isCurrent || place === 0 ? 0 : -1}>
          {start}
        </button>
      )}
      {speaker && (
        <b className={goesOn ? 'only-read-aloud' : 'speaker'} data-voice={voice}>
          {speaker}
          <span>: </span>
        </b>
      )}
      <span className="own-direction">
        <NameHighlighter text={text} names={names} />
      </span>
    </p>
  );
});

/** There may be thousands of times: Tab would never get past them, so arrow keys lead from one to the next. */
function toNextStamp(event: KeyboardEvent<HTMLElement>) {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const stamps = step ? [...event.currentTarget.querySelectorAll<HTMLElement>('.stamp')] : [];
  const place = stamps.indexOf(event.target as HTMLElement);
  if (!step || place < 0) return;
  event.preventDefault();
  stamps[place + step]?.focus();
}

/** Brings what is heard into sight, unless the reader has scrolled away from what was heard before. */
function useFollowing(list: RefObject<HTMLElement | null>, heard: string) {
  const last = useRef<Element | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with every step of the marks
  useLayoutEffect(() => {
    const now = list.current?.querySelector('.current');
    if (!list.current || !now) return;
    const view = list.current.getBoundingClientRect();
    const before = last.current?.getBoundingClientRect();
    const { top, bottom } = now.getBoundingClientRect();
    last.current = now;
    const isLeft = before && (before.bottom < view.top || before.top > view.bottom);
    if (isLeft || (top >= view.top && bottom <= view.bottom)) return;
    const way = top - view.top - view.height / 4;
    list.current.scrollBy({ top: way, behavior: Math.abs(way) < view.height ? 'auto' : 'instant' });
  }, [heard]);
}

// --- Who speaks -----------------------------------------------------------------------------------------------------

type SpeakersProps = Pick<TranscriptProps, 'selfName' | 'onRename'> & { speakers: readonly string[] };

/** The people in their colours. Whoever is known by now gets a name here. */
function Speakers({ speakers, selfName, onRename }: SpeakersProps) {
  const { t } = useLocale();
  return (
    <ul className="speakers">
      {speakers.map((speaker, i) => {
        const name = selfLabelToName(speaker, selfName);
        return (
          <li key={speaker} className="speaker" data-voice={i % VOICE_COLOURS}>
            <EditableTitle
              value={name}
              fallback={name}
              label={t('participantNameThis', { name })}
              readOnly={!onRename}
              onCommit={(typed) => onRename?.(speaker, typed)}
            />
          </li>
        );
      })}
    </ul>
  );
}
