import { memo, useEffect, useMemo, useRef, useState } from 'react';
import { mediaPathOf, mediaSource, mediaUrl } from '../../library/media/media-url';
import type { RecordingView } from '../../library/recording-view';
import type { RecordingShot } from '../../library/recordings';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';
import { Button, ChoiceRow, classNames, Icon, IconButton, showSnack } from '../kit';
import { EditableTitle } from '../kit/editable-title';
import { LocationBadge } from '../library/location-badge';
import { isAiFolder } from '../library/recording-texts';
import { useLocale } from '../locale';
import { NextNote, NoteThread } from '../notes/note-thread';
import { replaceSelfSpeaker, selfDisplayName, selfLabelToName } from '../people/person-names';
import { type ScreenProps, screens } from '../shell/screens';
import { hasTag, withoutTag } from '../tags/tag-picking';
import { TagChips, TagModal, TagSuggestions } from '../tags/tags';
import { parseTranscriptParagraphs, type TranscriptParagraph } from '../transcript/transcript-display';
import { AnnotationBar, DrawLayer, useCaptureAnnotations } from './annotations';
import { useCaptureExport } from './export';
import { NarrationPanel, useNarration } from './narration';
import { type OpenRecording, type RecordingKeeper, useOpenRecording } from './open-recording';
import { CapturePlayer, type CapturePlayerState, useCapturePlayer } from './player';
import { usePlayerMoment } from './player-clock';
import { useCaptureTexts } from './texts';

type CaptureEditorProps = ScreenProps['editor'] & {
  /** Gets the operation that starts an export. */
  exportRef?: { current: (() => void) | null };
};

/** The page of one recording. Another recording starts afresh. */
export const CaptureEditor = (props: CaptureEditorProps) => <OneCapture key={props.recording.id} {...props} />;

type Panel = 'notes' | 'prose' | 'narration';

function OneCapture({ recording: given, onChange, onBack, exportRef }: CaptureEditorProps) {
  const { t } = useLocale();
  const [recording, keeper] = useOpenRecording(given, onChange);
  const [panel, setPanel] = useState<Panel>('notes');
  const [status, setStatus] = useState('');
  const [sharing, setSharing] = useState(false);

  const exporting = useCaptureExport(recording.id);
  useEffect(() => setStatus(exporting.status), [exporting.status]);
  const player = useCapturePlayer(recording);
  const annotations = useCaptureAnnotations(recording, keeper);
  const narration = useNarration({ recordingId: recording.id, player, onStatus: setStatus });
  const texts = useCaptureTexts(recording, keeper);
  const shots = useShots(recording.id);
  const openText = { notes: recording.notes, prose: recording.transcript, narration: '' }[panel];
  const isUnreadable = openText === null && recording.textsWereRead;

  const startExport = () => void exporting.start({ recording, t, onSaved: onChange });
  useEffect(() => {
    if (!exportRef) return;
    exportRef.current = startExport;
    return () => {
      exportRef.current = null;
    };
  });

  const closeShare = () => {
    setSharing(false);
    void keeper.refresh();
  };

  return (
    <div className="page">
      <header className="page-head">
        <IconButton variant="bare" name="back" iconSize={20} label={t('back')} onClick={onBack} />
        <Title recording={recording} keeper={keeper} />
        <Tags recording={recording} keeper={keeper} />
        <span className="spacer" />
        {!isAiFolder(recording) && (
          <Button variant="ghost" disabled={!player.hasPicture || exporting.running} onClick={startExport}>
            <Icon name="export" />
            Export
          </Button>
        )}
        {screens.share && (
          <Button variant="ghost" title={t('share')} onClick={() => setSharing(true)}>
            <Icon name="share" />
            {t('share')}
          </Button>
        )}
      </header>
      <div className="editor">
        <div>
          <CapturePlayer
            recording={recording}
            player={player}
            poster={isAiFolder(recording) ? shots[0]?.url : undefined}
          >
            {player.hasPicture && <DrawLayer player={player} annotations={annotations} />}
          </CapturePlayer>
          {/* biome-ignore lint/a11y/useMediaCaption: the user's own voice, just spoken */}
          <audio ref={narration.setVoice} preload="auto" />
          {player.hasPicture && <AnnotationBar annotations={annotations} />}
        </div>
        <aside className="editor-side">
          <Screenshots shots={shots} isExpected={isAiFolder(recording)} />
          <section className="card editor-panel">
            <div className="row">
              <ChoiceRow
                value={panel}
                onChange={setPanel}
                options={[
                  { value: 'notes', label: 'Notes' },
                  { value: 'prose', label: 'Transcription' },
                ]}
              />
              <ChoiceRow value={panel} onChange={setPanel} options={[{ value: 'narration', label: 'Narrate' }]} />
            </div>
            {panel === 'notes' && recording.notes !== null && (
              <NoteThread
                summary={texts.summary ?? ''}
                showSummary={texts.summary !== null}
                summaryWhen={recording.created_at}
                notes={texts.notes}
                busy={texts.busy}
                showComposer={false}
                onCommitSummary={texts.commitSummary}
                onTogglePin={texts.togglePin}
              />
            )}
            {panel === 'prose' && recording.transcript !== null && (
              <Transcript text={texts.transcript} player={player} />
            )}
            {isUnreadable && <p className="panel-body quiet">{t('couldNotLoadText')}</p>}
            {panel === 'narration' && <NarrationPanel narration={narration} player={player} />}
            {status && (
              <p className="quiet" role="status">
                {status}
              </p>
            )}
            {/* What is typed stays there while another tab is open. */}
            <div hidden={panel === 'narration'}>
              <NextNote
                busy={texts.busy}
                error={texts.error}
                hint={t('addNotePlaceholder')}
                onAddNote={texts.addNote}
              />
            </div>
          </section>
        </aside>
      </div>
      {sharing && screens.share && <screens.share recording={recording} onClose={closeShare} />}
    </div>
  );
}

// --- Title and tags -------------------------------------------------------------------------------------------------

type HeadProps = { recording: OpenRecording; keeper: RecordingKeeper };

function Title({ recording: { title }, keeper }: HeadProps) {
  const { t } = useLocale();
  const rename = (typed: string) =>
    keeper.change('title', () => typed).catch((error) => showSnack(errorMessageOr(error, t('couldNotSaveTitle'))));
  return (
    <h1>
      <EditableTitle value={title} fallback={title || undefined} onCommit={rename} />
    </h1>
  );
}

function Tags({ recording, keeper }: HeadProps) {
  const { t } = useLocale();
  const { tags } = recording;
  const [known, setKnown] = useState<string[]>([]);
  const [picking, setPicking] = useState(false);
  const suggestions = useSuggestedTags(recording);

  const change = (make: (tags: string[]) => string[]) =>
    void keeper.change('tags', make).catch((error) => showSnack(errorMessageOr(error, t('couldNotSaveTags'))));
  // biome-ignore lint/correctness/useExhaustiveDependencies: another list may have brought a new tag into the library
  useEffect(() => {
    bridge()
      .listTags()
      .then(setKnown, () => setKnown([]));
  }, [tags]);

  const accept = (tag: string) => {
    const name = tag.trim();
    if (name) change((list) => (hasTag(list, name) ? list : [...list, name]));
    suggestions.drop(tag);
  };
  return (
    <>
      <TagChips
        leading={<LocationBadge label={recording.location_label} />}
        tags={tags}
        onRemove={(tag) => change((list) => withoutTag(list, tag))}
        onAddClick={() => setPicking(true)}
      />
      <TagSuggestions tags={suggestions.tags.filter((tag) => !hasTag(tags, tag))} onAccept={accept} />
      {picking && (
        <TagModal tags={tags} known={known} onClose={() => setPicking(false)} onChange={(list) => change(() => list)} />
      )}
    </>
  );
}

/** Asked once, as soon as there is a text to take tags from. */
function useSuggestedTags({ id, has_transcript, has_ai_notes }: RecordingView) {
  const [tags, setTags] = useState<string[]>([]);
  const hasText = has_transcript || has_ai_notes;
  useEffect(() => {
    if (!hasText) return;
    bridge()
      .suggestRecordingTags(id)
      .then(setTags, () => {});
  }, [id, hasText]);
  return { tags, drop: (tag: string) => setTags((list) => withoutTag(list, tag)) };
}

// --- Beside the picture ---------------------------------------------------------------------------------------------

/** The width of a small picture, on a display with two pixels for one. */
const SHOT_PX = 480;

function useShots(id: string) {
  const [shots, setShots] = useState<RecordingShot[]>([]);
  useEffect(() => {
    bridge()
      .recordingShots(id)
      .then(setShots, () => {});
  }, [id]);
  return shots;
}

function Screenshots({ shots, isExpected }: { shots: RecordingShot[]; isExpected: boolean }) {
  const { t } = useLocale();
  if (!shots.length) return isExpected ? <p className="quiet">{t('noScreenshots')}</p> : null;
  return (
    <section className="stack">
      <h3>{t('screenshots')}</h3>
      <div className="shots">
        {shots.map(({ url, name }) => (
          <img key={url} src={mediaSource(mediaUrl(mediaPathOf(url), SHOT_PX))} alt={name} loading="lazy" />
        ))}
      </div>
    </section>
  );
}

/** A paragraph is heard until the next words, which may begin a little later. */
const AFTER_END_S = 0.4;

function Transcript({ text, player }: { text: string; player: CapturePlayerState }) {
  const { t } = useLocale();
  const selfName = useSelfName();
  const paragraphs = useMemo(() => parseTranscriptParagraphs(replaceSelfSpeaker(text, selfName)), [text, selfName]);
  const current = usePlayerMoment(player.clock, (time) =>
    paragraphs
      .flatMap(({ start, startSec, endSec }, i) =>
        start !== null && startSec <= time && time <= endSec + AFTER_END_S ? [i] : [],
      )
      .join(),
  ).split(',');
  const seek = useRef(player.seek);
  seek.current = player.seek;
  const [seekTo] = useState(() => (seconds: number) => seek.current(seconds));

  if (!text) return <p className="panel-body quiet">{t('noTranscription')}</p>;
  return (
    <div className="panel-body transcript">
      {paragraphs.map((paragraph, i) => (
        <Paragraph
          // biome-ignore lint/suspicious/noArrayIndexKey: a paragraph has nothing but its place
          key={i}
          paragraph={paragraph}
          speaker={paragraph.speaker && selfLabelToName(paragraph.speaker, selfName)}
          isCurrent={current.includes(String(i))}
          onSeek={seekTo}
        />
      ))}
    </div>
  );
}

type ParagraphProps = {
  paragraph: TranscriptParagraph;
  speaker: string | null;
  isCurrent: boolean;
  onSeek: (seconds: number) => void;
};

const Paragraph = memo(function Paragraph({ paragraph, speaker, isCurrent, onSeek }: ParagraphProps) {
  const { start, startSec, text } = paragraph;
  return (
    <p className={classNames(isCurrent && 'current')} dir="auto">
      {start && (
        <button type="button" className="stamp" onClick={() => onSeek(startSec)}>
          {start}
        </button>
      )}
      {speaker && <b>{speaker}: </b>}
      {text}
    </p>
  );
});

function useSelfName() {
  const [name, setName] = useState('');
  useEffect(() => {
    bridge()
      .accountStatus()
      .then(
        (account) => setName(selfDisplayName(account)),
        () => {},
      );
  }, []);
  return name;
}
