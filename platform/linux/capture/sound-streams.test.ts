import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/desktop';
import { startSoundServer } from '../../../tests/sound-server';
import { runDesktopTool } from '../desktop/desktop-tool';
import { listSoundStreams } from './sound-streams';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-streams-'));
let server: ChildProcess;

beforeAll(async () => {
  vi.stubEnv('HOME', folder);
  vi.stubEnv('PULSE_RUNTIME_PATH', folder);
  vi.stubEnv('PULSE_SERVER', `unix:${join(folder, 'native')}`);
  const outputs = ['speakers', 'headset', 'game', 'chat', 'voices'];
  server = startSoundServer([
    'module-null-source source_name=microphone',
    'module-null-source source_name=headset_microphone description=Jabra',
    ...outputs.map((name) => `module-null-sink sink_name=${name}`),
    'module-loopback source=game.monitor sink=headset',
    'module-loopback source=chat.monitor sink=headset',
    'module-loopback source=voices.monitor sink=speakers',
    // As with PipeWire.
    'module-null-sink sink_name=effects sink_properties=factory.name=support.null-audio-sink',
    'module-combine-sink sink_name=everywhere slaves=speakers,headset',
  ]);
  await eventually(() => listSoundStreams(runDesktopTool));
});
afterAll(async () => {
  server.kill();
  await once(server, 'exit');
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

test.each([
  ['speakers', 'speakers', ['speakers']],
  ['speakers', 'headset', ['headset', 'speakers']],
  // These outputs pass their sound on to others.
  ['speakers', 'voices', ['speakers']],
  ['speakers', 'chat', ['headset', 'speakers']],
  ['game', 'chat', ['headset']],
  ['everywhere', 'headset', ['headset']],
  ['speakers', 'effects', ['effects']],
  // Such as a call in one tab of a browser, and music in another one.
  ['speakers', 'speakers and effects', ['effects', 'speakers']],
])('records nothing twice if the desktop plays on "%s" and a call on "%s"', async (desktop, call, recorded) => {
  const name = `${desktop} and ${call}`;
  const caller = ['--property=application.process.id=4194302', `--stream-name=${name}`];
  const played = call.split(' and ').map((output) => ['pacat', `--device=${output}`, ...caller, '/dev/zero']);
  const programs = [...played, ['parec', '--device=microphone', ...caller]].map(([program = '', ...values]) =>
    spawn(program, values, { stdio: 'ignore' }),
  );
  const pactl = (...values: string[]) => execFileSync('pactl', values, { encoding: 'utf8' });
  pactl('set-default-sink', desktop);
  const streamsOf = (kind: string) => pactl('list', kind).split(`media.name = "${name}"`).length - 1;
  await eventually(() => streamsOf('sink-inputs') === played.length && streamsOf('source-outputs') === 1);
  const streams = await listSoundStreams(runDesktopTool);
  expect(streams?.outputsToRecord(new Set(streams.callers))).toEqual(recorded);
  for (const program of programs) {
    program.kill();
    await once(program, 'exit');
  }
});

test("doesn't take the level meters in the sound settings of KDE Plasma for a call", async () => {
  const meter = ['--device=microphone', '--property=resample.peaks=true', '--stream-name=meter'];
  const settings = spawn('parec', meter, { stdio: 'ignore' });
  await eventually(() => execFileSync('pactl', ['list', 'source-outputs'], { encoding: 'utf8' }).includes('"meter"'));
  expect((await listSoundStreams(runDesktopTool))?.callers).toEqual([]);
  settings.kill();
  await once(settings, 'exit');
});

test('stays with the microphone of a call while another program uses a microphone', async () => {
  const programs: ChildProcess[] = [];
  function use(microphone: string, pid: number) {
    const program = `--property=application.process.id=${pid}`;
    programs.push(spawn('pacat', [program, '/dev/zero'], { stdio: 'ignore' }));
    programs.push(spawn('parec', [`--device=${microphone}`, program], { stdio: 'ignore' }));
  }
  const used = async (before: string) => (await listSoundStreams(runDesktopTool))?.microphoneOfCall(before);
  execFileSync('pactl', ['set-default-source', 'microphone']);
  expect(await used('')).toBe(undefined);
  use('headset_microphone', 4194301);
  expect(await eventually(() => used(''))).toBe('Jabra');
  use('microphone', 4194302);
  expect(await eventually(async () => (await used('')) === '')).toBe(true);
  expect(await used('Jabra')).toBe('Jabra');
  for (const program of programs) {
    program.kill();
    await once(program, 'exit');
  }
});
