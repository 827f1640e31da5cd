import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runProgram } from '../../core/run-program';
import { createModelMemory } from '../../speech/model-memory';
import { createTranscriber } from '../../speech/transcribe';
import { makeMedia, type SpokenLine } from '../../tests/media';
import { speechToolsIn } from '../../tests/speech-tools';
import { type Extent, type Figure, measureAlternately, timed } from './measure';
import { memoryMb } from './processor-time';

const SENTENCES = [
  ...['The budget is approved.', 'Dana will send the report on Friday.', 'We will ship the beta next week.'],
  ...['Omar can test it on Monday.', 'The deadline is in September.', 'We need more people in the office.'],
  ...['Please check the summary.', 'Alice will review the contract.', 'The meeting is on Thursday.'],
  'Bob will call the customer tomorrow.',
];

/** Varies the order of the sentences, because speech recognition takes repetitions for its own mistakes. */
export const conversation = (minutes: number): SpokenLine[] =>
  Array.from({ length: minutes * 24 }, (_, i) => ({
    text: SENTENCES[(i * 7 + Math.floor(i / 10)) % SENTENCES.length] ?? '',
    voice: i % 2 ? 'rms' : 'slt',
  }));

/** Compares the program with the bare transcriber, with the same model and the same number of threads. */
export async function measureSpeech({ brief }: Extent): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-speech-'));
  const minutes = brief ? 2 : 10;
  const tools = speechToolsIn(join(folder, 'data'));
  const { whisper, runtime } = tools;
  const wav = makeMedia(join(folder, 'talk.wav'), { picture: false, spoken: conversation(minutes) });
  // Turns off the speaker tool, because the one for tests says nothing about the speed of the real one.
  const transcriber = createTranscriber({
    whisper,
    runtime,
    diarizer: { ...tools.diarizer, status: () => ({ ...tools.diarizer.status(), ready: false }) },
    memory: createModelMemory({ speechRuntime: runtime }),
  });
  const { program } = whisper.agentFor(whisper.cliPath());
  try {
    const before = memoryMb(process.pid);
    const times = await measureAlternately(
      brief ? 1 : 3,
      () => timed(() => transcriber.transcribeSegments(wav, join(folder, 'work'))),
      () =>
        timed(() =>
          runProgram(program, whisper.cliArgs(whisper.modelPath(), wav, join(folder, 'bare')), { limitMs: 1e6 }),
        ),
    );
    return [
      { name: `Transcribe ${minutes} minutes (whisper-cli)`, ...times, unit: 'ms', aim: '≤ 1.05' },
      { name: '  memory that is still used afterwards', ours: Math.max(0, memoryMb(process.pid) - before), unit: 'MB' },
    ];
  } finally {
    await runtime.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}
