import { useEffect, useRef, useState } from 'react';
import { promiseWithTimeout } from '../../core/time-limit';
import type { NarrationSection, NarrationTimes } from '../../library/narration';
import { bridge } from '../bridge';
import { DeleteDialog } from '../delete-dialog';
import { errorMessageOr } from '../error-text';
import { formatClock } from '../format';
import { Button, Icon, IconButton, showSnack } from '../kit';
import { useLocale } from '../locale';
import { stopTracks } from '../recorder/media-tracks';
import { holdUnsaved } from '../unsaved';
import { whenTypingEnds } from '../when-typing-ends';
import type { CapturePlayerState } from './player';
import { playNarration } from './player-sync';

/** While somebody speaks. */
type Speaking = {
  recorder: MediaRecorder;
  microphone: MediaStream;
  startMs: number;
  startedAt: number;
  pieces: Blob[];
  /** Gives the film its speed back. */
  goOn: () => void;
};

type Spoken = { times: NarrationTimes; clip: Blob };

/** Some headsets need a second. */
const LONGEST_OPENING_MS = 10_000;

/** By recording. A full disk or a drive that is away is no reason to say it all again, also on a later visit. */
const leftUnsaved = new Map<string, Spoken[]>();

const atMs = (video: HTMLVideoElement) => Math.round(video.currentTime * 1000);
const byStart = (sections: NarrationSection[]) => sections.toSorted((a, b) => a.startMs - b.startMs);

/** At another speed, each word would belong to a place that the film has left by then. */
function atNormalSpeed(video: HTMLVideoElement) {
  const { playbackRate } = video;
  const slow = () => {
    video.playbackRate = 1;
  };
  slow();
  video.addEventListener('ratechange', slow);
  return () => {
    video.removeEventListener('ratechange', slow);
    video.playbackRate = playbackRate;
  };
}

/** How long a clip is, in milliseconds. Clips of a media recorder often don't say. */
async function probeAudioDuration(clip: Blob, fallbackMs: number): Promise<number> {
  const audio = new Audio();
  audio.preload = 'metadata';
  audio.src = URL.createObjectURL(clip);
  const duration = await new Promise<number>((resolve) => {
    audio.addEventListener('loadedmetadata', () => resolve(audio.duration), { once: true });
    audio.addEventListener('error', () => resolve(Number.NaN), { once: true });
  });
  URL.revokeObjectURL(audio.src);
  return Math.max(0, Number.isFinite(duration) ? Math.round(duration * 1000) : fallbackMs);
}

/** Settles with the first sound: what is said before is lost. */
const isHeard = (recorder: MediaRecorder) =>
  new Promise((resolve, reject) => {
    recorder.addEventListener('start', resolve, { once: true });
    recorder.addEventListener('error', reject, { once: true });
  });

function finishedClip({ recorder, pieces }: Speaking): Promise<Blob> {
  const clip = () => new Blob(pieces, { type: recorder.mimeType || 'audio/webm' });
  if (recorder.state === 'inactive') return Promise.resolve(clip());
  return new Promise((resolve) => {
    recorder.addEventListener('stop', () => resolve(clip()), { once: true });
    recorder.stop();
  });
}

type Outside = { recordingId: string; player: CapturePlayerState; onStatus: (status: string) => void };

/** The user's voice over a finished capture, in sections that each belong to a place in the video. */
export function useNarration({ recordingId, player: { video, seek, isExport, showCapture }, onStatus }: Outside) {
  const { t } = useLocale();
  const [sections, setSections] = useState<NarrationSection[]>([]);
  const [narrating, setNarrating] = useState(false);
  const [unsaved, setUnsaved] = useState(() => leftUnsaved.get(recordingId) ?? []);
  const hasLeft = useRef(false);
  const [voice, setVoice] = useState<HTMLAudioElement | null>(null);
  const speaking = useRef<Speaking | 'opening' | null>(null);
  const heard = useRef<NarrationSection[]>([]);
  // An export has them in its own sound.
  heard.current = isExport ? [] : sections;

  useEffect(() => {
    bridge()
      .listNarration(recordingId)
      .then(
        (list) => setSections(byStart(list)),
        () => {},
      );
  }, [recordingId]);
  useEffect(() => {
    if (video && voice) return playNarration(video, voice, () => (speaking.current ? null : heard.current));
  }, [video, voice]);
  const end = useRef(async () => {});
  useEffect(() => {
    const forget = [whenTypingEnds(() => end.current()), bridge().onOutOfSight(() => void end.current())];
    return () => {
      for (const one of forget) one();
      hasLeft.current = true;
      void end.current();
    };
  }, []);
  useEffect(() => {
    if (!video) return void end.current();
    // One that ends before the microphone is open begins anew.
    const ended = () => speaking.current !== 'opening' && void end.current();
    video.addEventListener('ended', ended);
    return () => video.removeEventListener('ended', ended);
  }, [video]);

  async function start() {
    if (!video || speaking.current) return;
    speaking.current = 'opening';
    voice?.pause();
    let microphone: MediaStream | undefined;
    const goOn = atNormalSpeed(video);
    const giveUp = () => {
      goOn();
      stopTracks(microphone);
    };
    try {
      microphone = await navigator.mediaDevices.getUserMedia({ audio: true });
      // Somebody who has left meanwhile doesn't expect to be heard.
      if (!speaking.current) return giveUp();
      const recorder = new MediaRecorder(microphone);
      const pieces: Blob[] = [];
      recorder.addEventListener('dataavailable', ({ data }) => data.size && pieces.push(data));
      const heard = isHeard(recorder);
      recorder.start();
      await promiseWithTimeout(heard, LONGEST_OPENING_MS, t('couldNotUseMic'));
      // The film may take a moment as well. What is said belongs to what is seen then.
      recorder.pause();
      // A video that has ended is played from its beginning.
      if (video.ended) seek(0);
      if (speaking.current && video.paused) await video.play().catch(() => {});
      if (!speaking.current) return giveUp();
      recorder.resume();
      const startedAt = performance.now();
      speaking.current = { recorder, microphone, startMs: atMs(video), startedAt, pieces, goOn };
    } catch (error) {
      speaking.current = null;
      giveUp();
      // What the browser itself says of a missing or forbidden device is not for the user.
      onStatus(error instanceof DOMException ? t('couldNotUseMic') : errorMessageOr(error, t('couldNotUseMic')));
      return;
    }
    setNarrating(true);
    onStatus(t('recordingNarration'));
  }

  async function stop() {
    const ended = speaking.current;
    if (!ended || ended === 'opening') return;
    speaking.current = null;
    video?.pause();
    ended.goOn();
    // Also what was said while the film stood still.
    const spokenMs = Math.round(performance.now() - ended.startedAt);
    const clip = await finishedClip(ended);
    stopTracks(ended.microphone);
    setNarrating(false);
    if (!clip.size) return onStatus(t('noNarrationCaptured'));
    const durationMs = await probeAudioDuration(clip, spokenMs);
    await save({ times: { id: crypto.randomUUID(), startMs: ended.startMs, durationMs }, clip });
  }

  async function save(spoken: Spoken) {
    try {
      const saved = await bridge().saveNarrationSection(recordingId, spoken.times, spoken.clip);
      setSections((list) => byStart([...list.filter(({ id }) => id !== saved.id), saved]));
      showCapture();
      onStatus('');
    } catch (error) {
      keepUnsaved([...(leftUnsaved.get(recordingId) ?? []), spoken]);
      const sentence = errorMessageOr(error, t('couldNotSaveNarration'));
      if (hasLeft.current) showSnack(sentence);
      else onStatus(sentence);
    }
  }
  function keepUnsaved(list: Spoken[]) {
    leftUnsaved.set(recordingId, list);
    holdUnsaved(`narration of ${recordingId}`, list.length ? saveAgain : undefined);
    setUnsaved(list);
  }
  async function saveAgain() {
    const list = leftUnsaved.get(recordingId) ?? [];
    keepUnsaved([]);
    for (const spoken of list) await save(spoken);
  }

  // Nobody is heard who can't see the film, or hasn't got one any more. What was said until then is kept.
  end.current = () => {
    if (speaking.current === 'opening') speaking.current = null;
    return stop();
  };

  async function remove(section: NarrationSection) {
    await bridge().deleteNarrationSection(recordingId, section.id);
    showCapture();
    setSections((list) => list.filter(({ id }) => id !== section.id));
  }

  return { sections, narrating, unsaved, setVoice, start, stop, saveAgain, remove };
}

type NarrationState = ReturnType<typeof useNarration>;

export function NarrationPanel({ narration, player }: { narration: NarrationState; player: CapturePlayerState }) {
  const { t } = useLocale();
  const { sections, narrating, unsaved, start, stop, saveAgain, remove } = narration;
  const [unwanted, setUnwanted] = useState<NarrationSection | null>(null);
  return (
    <div className="panel-body stack">
      <p className="quiet own-direction">
        Record from the playhead, then stop. Move along the video and record another part. Headphones keep the mic from
        picking up the video.
      </p>
      <div className="row">
        {narrating ? (
          <Button onClick={stop}>
            <Icon name="stop" />
            Stop
          </Button>
        ) : (
          <Button disabled={player.url === ''} onClick={start}>
            <Icon name="mic" />
            Record
          </Button>
        )}
        {unsaved.length > 0 && (
          <Button variant="ghost" onClick={saveAgain}>
            {t('tryAgain')}
          </Button>
        )}
      </div>
      {!sections.length && !narrating && <p className="quiet">{t('noNarration')}</p>}
      {sections.length > 0 && (
        <ul className="narration">
          {sections.map((section) => (
            <li key={section.id}>
              <button type="button" className="stamp" onClick={() => player.seek(section.startMs / 1000)}>
                {formatClock(section.startMs)}
              </button>
              <span className="time">{formatClock(section.durationMs)}</span>
              <IconButton
                variant="bare"
                className="small"
                name="trash"
                label="Remove narration"
                disabled={narrating}
                onClick={() => setUnwanted(section)}
              />
            </li>
          ))}
        </ul>
      )}
      {unwanted && (
        <DeleteDialog
          question={t('deleteNarration')}
          remove={() => remove(unwanted).then(() => setUnwanted(null))}
          otherwise={t('couldNotRemoveNarration')}
          onCancel={() => setUnwanted(null)}
        />
      )}
    </div>
  );
}
