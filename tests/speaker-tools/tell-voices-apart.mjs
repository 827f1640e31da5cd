// Distinguishes synthetic voices by their pitch. It takes the place of both real speaker tools, and accepts and prints
// the same as the one that is called.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { parseArgs } from 'node:util';

/** High enough for the pitch of a voice, and low enough to process an hour of audio quickly. */
const RATE = 4000;
const FRAME = RATE / 25;
const FRAME_SECONDS = FRAME / RATE;
const HIGHEST_HZ = 330;
const LOWEST_HZ = 70;
/**
 * Speech is only split at pauses longer than the first value. If the same voice continues within the second value, it
 * is still the same turn.
 */
const PAUSE_SECONDS = 0.2;
const SAME_TURN_SECONDS = 0.5;
/** At the highest threshold, voices count as the same if their pitch differs by less than this many octaves. */
const SAME_VOICE_OCTAVES = 0.18;

function samplesOf(path) {
  const wav = readFileSync(path);
  const start = wav.indexOf('data') + 8;
  if (wav.toString('latin1', 0, 4) !== 'RIFF' || wav.readUInt32LE(24) !== 4 * RATE || start < 8) {
    throw new Error(`Failed to read ${path}: expected mono 16-bit audio at 16 kHz`);
  }
  const samples = new Float32Array((wav.length - start) >> 3);
  for (let i = 0; i < samples.length; i += 1) {
    for (let part = 0; part < 4; part += 1) samples[i] += wav.readInt16LE(start + 8 * i + 2 * part) / 4;
  }
  return samples;
}

/** Returns how loud each frame is, and its pitch in octaves if it has one. */
function framesOf(samples) {
  const shortest = Math.floor(RATE / HIGHEST_HZ);
  const longest = Math.ceil(RATE / LOWEST_HZ);
  const frames = [];
  for (let at = 0; at + FRAME + longest <= samples.length; at += FRAME) {
    let energy = 0;
    for (let i = at; i < at + FRAME; i += 1) energy += samples[i] ** 2;
    let [likeness, period] = [0.8, 0];
    for (let lag = shortest; energy > 0 && lag <= longest; lag += 1) {
      let [product, shifted] = [0, 0];
      for (let i = at; i < at + FRAME; i += 1) {
        product += samples[i] * samples[i + lag];
        shifted += samples[i + lag] ** 2;
      }
      const found = product / Math.sqrt(energy * shifted + 1);
      if (found > likeness) [likeness, period] = [found, lag];
    }
    frames.push({ level: Math.sqrt(energy / FRAME), octave: period ? Math.log2(RATE / period) : null });
  }
  return frames;
}

const middle = (values) => values.toSorted((a, b) => a - b)[values.length >> 1];

/** Splits the audio at pauses. Returns each stretch of speech with the pitch of its voice. */
function stretchesOf(frames) {
  const levels = frames.map(({ level }) => level).sort((a, b) => a - b);
  const speechLevel = Math.max(60, 0.1 * (levels[Math.floor(levels.length * 0.95)] ?? 0));
  const stretches = [];
  frames.forEach(({ level, octave }, index) => {
    if (level < speechLevel) return;
    const start = index * FRAME_SECONDS;
    let last = stretches.at(-1);
    if (!last || start - last.end > PAUSE_SECONDS) {
      last = { start, end: start, octaves: [] };
      stretches.push(last);
    }
    last.end = start + FRAME_SECONDS;
    if (octave !== null) last.octaves.push(octave);
  });
  return stretches
    .filter(({ octaves }) => octaves.length > 2)
    .map(({ octaves, ...stretch }) => ({ ...stretch, octave: middle(octaves) }));
}

/** Joins the most similar voices until `count` of them are left, or until all that remain sound different. */
function voicesOf(stretches, count, threshold) {
  const voices = stretches
    .map((stretch) => ({ octave: stretch.octave, seconds: stretch.end - stretch.start, stretches: [stretch] }))
    .sort((a, b) => a.octave - b.octave);
  while (voices.length > Math.max(1, count)) {
    let [least, place] = [Number.POSITIVE_INFINITY, -1];
    for (let i = 1; i < voices.length; i += 1) {
      const [a, b] = [voices[i - 1], voices[i]];
      const apart = b.octave - a.octave;
      // Short stretches are joined first, because a few odd sounds are not a separate voice.
      const cost = (apart ** 2 * a.seconds * b.seconds) / (a.seconds + b.seconds);
      if ((count || apart <= SAME_VOICE_OCTAVES * threshold) && cost < least) [least, place] = [cost, i];
    }
    if (place < 0) break;
    const [a, b] = voices.splice(place - 1, 2);
    const seconds = a.seconds + b.seconds;
    const octave = (a.octave * a.seconds + b.octave * b.seconds) / seconds;
    voices.splice(place - 1, 0, { octave, seconds, stretches: [...a.stretches, ...b.stretches] });
  }
  return voices;
}

/**
 * The tool that accepts the number of speakers analyses this much audio at once. It ignores the number for shorter
 * audio.
 */
const WINDOW_SECONDS = 10;

function turnsIn(wav, { count = 0, threshold }) {
  const samples = samplesOf(wav);
  const isOneWindow = samples.length <= WINDOW_SECONDS * RATE;
  const voices = voicesOf(stretchesOf(framesOf(samples)), isOneWindow ? 0 : count, isOneWindow ? 1 : threshold);
  const heard = voices.flatMap((voice) => voice.stretches.map((stretch) => ({ ...stretch, voice })));
  const turns = [];
  const inOrder = [];
  for (const { start, end, voice } of heard.sort((a, b) => a.start - b.start)) {
    if (!inOrder.includes(voice)) inOrder.push(voice);
    const speaker = inOrder.indexOf(voice);
    const last = turns.at(-1);
    if (last?.speaker === speaker && start - last.end < SAME_TURN_SECONDS) last.end = end;
    else turns.push({ start, end, speaker });
  }
  return turns;
}

const text = { type: 'string' };

function needFiles(...paths) {
  for (const path of paths) if (!path || !existsSync(path)) throw new Error(`File not found: ${path}`);
}

/** Behaves like `nemo-speech diarize <wav> …`, which writes a file in the RTTM format. */
function likeNemotron(given) {
  const options = { model: text, format: text, output: text, device: text };
  const { values, positionals } = parseArgs({ args: given, options, allowPositionals: true });
  needFiles(positionals[0], values.model);
  const lines = turnsIn(positionals[0], { threshold: 1 }).map(({ start, end, speaker }) => {
    const times = `${start.toFixed(3)} ${(end - start).toFixed(3)}`;
    return `SPEAKER audio 1 ${times} <NA> <NA> speaker_${speaker} <NA> <NA>\n`;
  });
  writeFileSync(values.output, lines.join(''));
}

const SHORTEST_TURN_SECONDS = 0.3;

/**
 * Behaves like the other tool, which prints its settings, its progress, and a line for each turn that isn't too short.
 */
function likeSherpa(given) {
  const names = [
    ...['pyannote-model', 'num-threads', 'provider', 'pyannote-window-shift-ratio'].map(
      (name) => `segmentation.${name}`,
    ),
    ...['model', 'num-threads', 'provider'].map((name) => `embedding.${name}`),
    ...['cluster-threshold', 'num-clusters'].map((name) => `clustering.${name}`),
  ];
  const options = Object.fromEntries(names.map((name) => [name, text]));
  const { values, positionals } = parseArgs({ args: given, options, allowPositionals: true });
  needFiles(positionals[0], values['segmentation.pyannote-model'], values['embedding.model']);
  console.log('OfflineSpeakerDiarizationConfig()\nStarted');
  console.error('progress 50.00%');
  const turns = turnsIn(positionals[0], {
    count: Number(values['clustering.num-clusters'] ?? 0),
    threshold: Number(values['clustering.cluster-threshold'] ?? 0.5),
  });
  console.error('progress 100.00%');
  for (const { start, end, speaker } of turns.filter((turn) => turn.end - turn.start > SHORTEST_TURN_SECONDS)) {
    console.log(`${start.toFixed(3)} -- ${end.toFixed(3)} speaker_${String(speaker).padStart(2, '0')}`);
  }
}

const [command, ...rest] = process.argv.slice(2);
try {
  if (command === 'diarize') likeNemotron(rest);
  else likeSherpa(process.argv.slice(2));
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
