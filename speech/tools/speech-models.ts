import { type Machine, runtimeBudget } from './runtime-budget';

export type SpeechModel = {
  file: string;
  /** The only name that users see. */
  label: string;
  /** Size and checksum of the published file, if they are known. */
  bytes?: number;
  sha256?: string;
};

export const MODELS = {
  'tiny.en': {
    file: 'ggml-tiny.en.bin',
    label: 'Tavlo AI',
    bytes: 77_704_715,
    sha256: '921e4cf8686fdd993dcd081a5da5b6c365bfde1162e72b08d75ac75289920b1f',
  },
  'base.en': {
    file: 'ggml-base.en.bin',
    label: 'Tavlo AI',
    bytes: 147_964_211,
    sha256: 'a03779c86df3323075f5e796cb2ce5029f00ec8869eee3fdfb897afe36c6d002',
  },
  small: { file: 'ggml-small.en.bin', label: 'Tavlo AI' },
  'medium-q5': { file: 'ggml-medium.en-q5_0.bin', label: 'Tavlo AI' },
} satisfies Record<string, SpeechModel>;

export type SpeechModelId = keyof typeof MODELS;

/** A small model for tests. It understands a few hundred words of synthetic speech, and replaces all other models. */
export const TEST_MODEL: SpeechModel = {
  file: 'ggml-test.en.bin',
  label: 'Tavlo AI (test model)',
  bytes: 10_013_296,
  sha256: '7788e2bbbb29e85bdf20b842b41ff70b99739c3190b6a125d4d0ce0dcfa5fe01',
};

export const isSpeechModelId = (id: string): id is SpeechModelId => Object.hasOwn(MODELS, id);

/** Settings and the environment may name a model that doesn't exist, or no longer exists. */
export const knownModelId = (id: string): SpeechModelId => (isSpeechModelId(id) ? id : 'medium-q5');

type LiveChoice = {
  /** The model that the environment asks for; empty for none. */
  forced: string;
  lite: boolean;
  selected: SpeechModelId;
  machine: Machine;
  isOnDisk: (id: SpeechModelId) => boolean;
};

/** Chooses the model for live captions, which must keep up with the speaker. The model may not be installed yet. */
export function pickLiveStreamModel({ forced, lite, selected, machine, isOnDisk }: LiveChoice): SpeechModelId {
  const candidates: SpeechModelId[] = ['small', 'tiny.en', 'medium-q5'];
  const onDisk = candidates.filter(isOnDisk);
  const wanted = onDisk.find((id) => id === forced);
  if (wanted) return wanted;
  if (preferTinyLiveModel(machine) && onDisk.includes('tiny.en')) return 'tiny.en';
  if (lite) return onDisk[0] ?? 'tiny.en';
  return onDisk.includes('small') ? 'small' : selected;
}

function preferTinyLiveModel(machine: Machine) {
  const { pressure, threads } = runtimeBudget(machine);
  return pressure !== 'ok' || threads <= 2 || machine.cpuCount <= 2;
}
