import { type KeyboardEvent, type MouseEvent, type RefObject, useLayoutEffect, useMemo, useRef } from 'react';
import { isGenericLabel } from '../../core/person-names';
import { EditableTitle } from '../kit/editable-title';
import { useLocale } from '../locale';
import { replaceSelfSpeaker, selfLabelToName } from '../people/person-names';
import { OnlyEnglish } from '../transcript/only-english';
import {
  collectSpeakerNames,
  paragraphBegins,
  paragraphsHeardAt,
  parseTranscriptParagraphs,
  type TranscriptParagraph,
} from '../transcript/transcript-display';
import { stampWidth, type TranscriptLine, TranscriptLines, VOICE_COLOURS } from '../transcript/transcript-lines';
import type { CapturePlayerState } from './player';
import { usePlayerMoment } from './player-clock';

type TranscriptProps = {
  text: string;
  /** The user's name. Empty if it isn't known. */
  selfName: string;
  player: Pick<CapturePlayerState, 'clock' | 'playFrom'>;
  /** Renames a speaker. Without it, names can't be changed. */
  onRename?: (speaker: string, name: string) => Promise<void>;
};

/** Shows who said what and when. A click plays a paragraph. The one that is being played is marked and kept in view. */
export function Transcript({ text, selfName, player, onRename }: TranscriptProps) {
  const paragraphs = useMemo(() => parseTranscriptParagraphs(replaceSelfSpeaker(text, selfName)), [text, selfName]);
  const speakers = useMemo(() => [...new Set(paragraphs.flatMap(({ speaker }) => speaker ?? []))], [paragraphs]);
  const lines = useMemo(() => linesOf(paragraphs, speakers, selfName), [paragraphs, speakers, selfName]);
  const names = useMemo(() => {
    const people = speakers.filter((speaker) => !isGenericLabel(speaker));
    return collectSpeakerNames(people, selfName, []);
  }, [speakers, selfName]);
  const heard = usePlayerMoment(player.clock, (time) => paragraphsHeardAt(paragraphs, time).join());
  const list = useRef<HTMLDivElement>(null);
  useFollowing(list, heard);

  const click = ({ target }: MouseEvent) => {
    // The user is selecting words, and doesn't want to play them.
    if (!getSelection()?.isCollapsed) return;
    const begins = (target as HTMLElement).closest<HTMLElement>('[data-begins]')?.dataset.begins;
    if (begins !== undefined) player.playFrom(Number(begins));
  };

  return (
    <>
      {speakers.length > 0 && <Speakers speakers={speakers} selfName={selfName} onRename={onRename} />}
      <OnlyEnglish />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: each paragraph has its time as a button */}
      <div
        ref={list}
        className="panel-body transcript"
        style={stampWidth(lines)}
        onClick={click}
        onKeyDown={toNextStamp}
      >
        <TranscriptLines lines={lines} names={names} heard={heard ? heard.split(',').map(Number) : []} />
      </div>
    </>
  );
}

const linesOf = (paragraphs: readonly TranscriptParagraph[], speakers: readonly string[], selfName: string) =>
  paragraphs.map((paragraph): TranscriptLine => {
    const { start, speaker, text } = paragraph;
    return {
      stamp: start,
      speaker: speaker && selfLabelToName(speaker, selfName),
      voice: speakers.indexOf(speaker ?? '') % VOICE_COLOURS,
      text,
      begins: start === null ? undefined : paragraphBegins(paragraph),
    };
  });

/** Moves between the times with the arrow keys. There may be thousands of them, too many for the Tab key. */
function toNextStamp(event: KeyboardEvent<HTMLElement>) {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const stamps = step ? [...event.currentTarget.querySelectorAll<HTMLElement>('.stamp')] : [];
  const place = stamps.indexOf(event.target as HTMLElement);
  if (!step || place < 0) return;
  event.preventDefault();
  stamps[place + step]?.focus();
}

/** Scrolls to the paragraph that is being played, unless the user has scrolled away from the previous one. */
function useFollowing(list: RefObject<HTMLElement | null>, heard: string) {
  const last = useRef<Element | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever other paragraphs are marked
  useLayoutEffect(() => {
    const now = list.current?.querySelector('.current');
    if (!list.current || !now) return;
    const view = list.current.getBoundingClientRect();
    const before = last.current?.getBoundingClientRect();
    const { top, bottom } = now.getBoundingClientRect();
    last.current = now;
    const hasScrolledAway = before && (before.bottom < view.top || before.top > view.bottom);
    if (hasScrolledAway || (top >= view.top && bottom <= view.bottom)) return;
    const distance = top - view.top - view.height / 4;
    list.current.scrollBy({ top: distance, behavior: Math.abs(distance) < view.height ? 'auto' : 'instant' });
  }, [heard]);
}

// --- Speakers -------------------------------------------------------------------------------------------------------

type SpeakersProps = Pick<TranscriptProps, 'selfName' | 'onRename'> & { speakers: readonly string[] };

/** Lists the speakers in their colours. The user can name them here. */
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
              failure={t('couldNotSaveName')}
              onCommit={(typed) => onRename?.(speaker, typed)}
            />
          </li>
        );
      })}
    </ul>
  );
}
