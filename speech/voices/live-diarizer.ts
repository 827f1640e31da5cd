import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isProfilingLive } from '../../core/live-profiling';
import { BYTES_PER_SAMPLE, pcmDurationMs, pcmToWav, SAMPLE_RATE } from '../pcm';
import { pcmHasSpeech } from '../speech-filter';
import type { SpeakerTurn } from '../transcript-segment';
import type { DiarizeThread } from './live-diarize-thread';
import { createSpeakerRegistry, pcmTurnFingerprint } from './speaker-registry';
import { mapSpeakerStable } from './stable-speakers';

const DEFAULT_INTERVAL_MS = 5000;
/** Each pass repeats this much of the audio before it, so that speakers can be recognised. */
const OVERLAP_MS = 5000;
/** A pass with less audio than this isn't worth it. */
const LEAST_AUDIO_MS = 1000;
/** The same once a speaker is known. The repeated audio counts as well. */
const LEAST_LATER_AUDIO_MS = 1800;
const SLOW_PASS_MS = 1000;
const LONGEST_REST_MS = 30_000;
const SKIP_LOGGED_EVERY_MS = 10_000;

type LiveAudio = {
  /** 16 kHz mono 16-bit. */
  pcm: Uint8Array;
  /** Where the audio begins within the capture. */
  startMs: number;
};

type Outside = {
  /** The folder for the audio of each pass. It must exist, and is deleted with the capture. */
  workDir: string;
  intervalMs?: number;
  /** Returns the newest audio. */
  audio: () => LiveAudio;
  thread: DiarizeThread;
  /** Whether the speaker tools are installed. */
  isReady: () => boolean;
  mayRun: () => boolean;
  /** Whether captions are being transcribed. They need the processor more. */
  isTranscribing?: () => boolean;
  /** Called after each pass with the recent turns. */
  applyLabels: (turns: SpeakerTurn[]) => void;
};

export type LiveDiarizer = ReturnType<typeof createLiveDiarizer>;

/** Separates the speakers of a running capture at regular intervals, and recognises them from one pass to the next. */
export function createLiveDiarizer({ thread, applyLabels, isTranscribing = () => false, ...given }: Outside) {
  const registry = createSpeakerRegistry();
  let turns: SpeakerTurn[] = [];
  let isStopped = false;
  let isRunning = false;
  /** Set if another pass is requested while one is running. */
  let isOwed = false;
  let heardUntilMs = 0;
  let restsUntil = 0;
  let skipLoggedAt = Number.NEGATIVE_INFINITY;
  let timer: NodeJS.Timeout | undefined;

  function skip(reason: string) {
    if (performance.now() - skipLoggedAt < SKIP_LOGGED_EVERY_MS) return;
    skipLoggedAt = performance.now();
    console.info('tavlo: live diarize skipped', { reason });
  }

  /**
   * Returns a copy of the new audio, with some of the audio before it. Null if there is too little of it, or no speech.
   */
  function nextAudio(): LiveAudio | null {
    const { pcm, startMs } = given.audio();
    const fromMs = Math.max(0, heardUntilMs - OVERLAP_MS - startMs);
    const next = extractPcmWindow(pcm, fromMs, pcmDurationMs(pcm));
    const leastMs = registry.speakerCount() > 0 ? LEAST_LATER_AUDIO_MS : LEAST_AUDIO_MS;
    if (pcmDurationMs(next) < leastMs || !pcmHasSpeech(next)) return null;
    return { pcm: next.slice(), startMs: startMs + fromMs };
  }

  async function listen({ pcm }: LiveAudio): Promise<SpeakerTurn[]> {
    const folder = await mkdtemp(join(given.workDir, 'live-diarize-'));
    try {
      const wav = join(folder, 'delta.wav');
      await writeFile(wav, pcmToWav(pcm), { flag: 'wx', mode: 0o600 });
      return isStopped ? [] : await thread.diarizeWav(wav);
    } finally {
      await rm(folder, { recursive: true, force: true }).catch(() => {});
    }
  }

  async function pass(audio: LiveAudio) {
    const startedAt = performance.now();
    const heard = await listen(audio);
    if (isStopped) return;
    const distances: unknown[] = [];
    const fresh = heard.map(({ startMs, endMs }) => {
      const said = extractPcmWindow(audio.pcm, Math.max(0, startMs), Math.min(endMs, pcmDurationMs(audio.pcm)));
      const voice = registry.registerFingerprint(pcmTurnFingerprint(said), pcmDurationMs(said));
      distances.push(voice);
      return { startMs: startMs + audio.startMs, endMs: endMs + audio.startMs, speaker: voice.id };
    });
    const forgottenMs = given.audio().startMs - OVERLAP_MS;
    turns = [...turns, ...mapSpeakerStable(fresh, turns)]
      .filter(({ endMs }) => endMs >= forgottenMs)
      .sort((a, b) => a.startMs - b.startMs);
    const deltaMs = pcmDurationMs(audio.pcm);
    heardUntilMs = audio.startMs + deltaMs;
    applyLabels(turns);

    const tickMs = performance.now() - startedAt;
    if (tickMs > SLOW_PASS_MS) restsUntil = performance.now() + Math.min(LONGEST_REST_MS, 4 * tickMs);
    const speakers = registry.speakerCount();
    if (isProfilingLive()) {
      console.info('tavlo: live diarize tick', { deltaMs, tickMs, turns: turns.length, speakers, distances });
    }
  }

  async function runDiarization(): Promise<void> {
    if (isStopped) return;
    if (isRunning) {
      isOwed = true;
      return skip('previous_tick_running');
    }
    if (performance.now() < restsUntil) return skip('backing_off');
    if (!given.mayRun()) return skip('should_run_false');
    if (isTranscribing()) return skip('transcribe_busy');
    const audio = given.isReady() ? nextAudio() : null;
    if (!audio) return;
    isRunning = true;
    try {
      await pass(audio);
    } catch (error) {
      console.warn('Live diarization failed:', error instanceof Error ? error.message : error);
    }
    isRunning = false;
    const goesOn = isOwed && performance.now() >= restsUntil;
    isOwed = false;
    if (goesOn) await runDiarization();
  }

  return {
    start() {
      if (timer || isStopped) return;
      timer = setInterval(runDiarization, given.intervalMs ?? DEFAULT_INTERVAL_MS);
      void runDiarization();
    },
    /** Stops for good. The turns that were found stay available. */
    stop() {
      clearInterval(timer);
      isStopped = true;
      thread.end();
    },
    runDiarization,
    /** Returns who spoke recently. Speakers are numbered from 0. */
    turns: () => turns,
  };
}

function extractPcmWindow(pcm: Uint8Array, startMs: number, endMs: number): Uint8Array {
  const byteAt = (sample: number) => sample * BYTES_PER_SAMPLE;
  const first = Math.floor((startMs / 1000) * SAMPLE_RATE);
  return pcm.subarray(byteAt(first), byteAt(Math.ceil((endMs / 1000) * SAMPLE_RATE)));
}
