import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { vi } from 'vitest';
import { openComputers } from './computers';
import { startSpeakers } from './desktop';
import type { ScreenOptions } from './display';
import { makeMedia, type SpokenLine } from './media';
import type { Computer } from './program';

const ANN = { email: 'ann@tavlo.test', password: 'correct horse' };

/** Opens a computer that can record the sound played on it. Its user, Ann, has an account. */
export async function openComputerWithSound({ desktop, scale, screens, ...computer }: ScreenOptions & Computer = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-sound-'));
  const closing: (() => unknown)[] = [
    () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }),
    () => vi.unstubAllEnvs(),
  ];
  async function close() {
    for (const closeOne of closing.reverse()) await closeOne();
  }

  try {
    const speakers = await startSpeakers();
    closing.push(speakers.stop);
    for (const [name, value] of Object.entries(speakers.environment)) vi.stubEnv(name, value);
    const computers = await openComputers({ desktop, scale, screens });
    closing.push(() => computers.close());
    await computers.services.addPerson(ANN);
    const pc = await computers.add('pc', computer);

    return {
      pc,
      services: computers.services,
      colourAt: computers.colourAt,
      /** A folder for the files of the test. */
      folder,
      close,

      /** Call this after the program was started. */
      async signInAnn() {
        await pc.until(() => pc.evaluate('!!window.murri'));
        await pc.evaluate(`murri.accountSignIn('${ANN.email}', '${ANN.password}')`);
      },
      async speechToolsReady() {
        await pc.until(async () => (await pc.evaluate<{ ready: boolean }>('murri.whisperStatus()')).ready, 60_000);
      },
      /** Records the screen while these lines are spoken. */
      async recordTalk(spoken: SpokenLine[]) {
        const talk = makeMedia(join(folder, 'talk.wav'), {
          picture: false,
          spoken: spoken.map((said) => ({ ...said, pauseSeconds: 1 })),
        });
        await pc.startRecording();
        await promisify(execFile)('ffplay', ['-v', 'quiet', '-nodisp', '-autoexit', talk]);
        await pc.click('Stop recording', 'overlay');
      },
      /** Records a call without headphones: the microphone hears the user, and also the others from the speakers. */
      async recordCall(spoken: (SpokenLine & { isUser?: boolean })[]) {
        const run = promisify(execFile);
        const load = (module: string, ...values: string[]) => run('pactl', ['load-module', module, ...values]);
        const speakers = (await run('pactl', ['get-default-sink'])).stdout.trim();
        await load('module-null-sink', 'sink_name=room');
        await load('module-remap-source', 'source_name=desk', 'master=room.monitor');
        await load('module-loopback', `source=${speakers}.monitor`, 'sink=room', 'latency_msec=50');
        await pc.startRecording();
        for (const { isUser, ...said } of spoken) {
          const line = makeMedia(join(folder, 'line.wav'), { picture: false, spoken: [{ ...said, pauseSeconds: 1 }] });
          await run('paplay', [`--device=${isUser ? 'room' : speakers}`, line]);
        }
        await pc.click('Stop recording', 'overlay');
      },
    };
  } catch (error) {
    await close();
    throw error;
  }
}
