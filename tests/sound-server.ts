import { spawn } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

/** Where `npm test` has unpacked what the system hasn't installed. */
const unpacked = join(process.cwd(), 'vendor', 'sound-servers');

function pulseAudio(): { program: string; values: string[]; environment: NodeJS.ProcessEnv } {
  const folder = join(unpacked, 'pulseaudio', 'usr');
  if (!existsSync(folder)) return { program: 'pulseaudio', values: [], environment: {} };
  const libraries = join(folder, 'lib');
  const named = (part: string) => join(libraries, readdirSync(libraries).find((name) => name.includes(part)) ?? '');
  const modules = join(named('pulse-'), 'modules');
  return {
    program: join(folder, 'bin', 'pulseaudio'),
    values: [`--dl-search-path=${modules}`],
    environment: { LD_LIBRARY_PATH: `${join(named('-linux-'), 'pulseaudio')}:${modules}` },
  };
}

/** A sound server of the test's own, with these devices and no others, where the environment says that it is. */
export function startSoundServer(modules: string[], environment: NodeJS.ProcessEnv = process.env) {
  const server = pulseAudio();
  const loaded = [...modules, 'module-native-protocol-unix'].flatMap((module) => ['--load', module]);
  return spawn(server.program, [...server.values, '-n', '--daemonize=no', '--exit-idle-time=-1', ...loaded], {
    // On a bus on which there is another server it would end.
    env: { ...environment, ...server.environment, DBUS_SESSION_BUS_ADDRESS: 'disabled:' },
    stdio: 'ignore',
  });
}

/**
 * What desktops in this language have in `LANGUAGE`, for which glibc looks below `/usr/share/locale`. What `pactl` says in
 * it can have been unpacked here.
 */
export const languageSetting = (language: string) =>
  `${language}:../../..${join(unpacked, 'pulseaudio', 'usr', 'share', 'locale', language)}`;

/** What PipeWire is started with to answer as PulseAudio does. */
export function pipeWirePulse(): string {
  const settings = join('usr', 'share', 'pipewire', 'pipewire-pulse.conf');
  const beside = join(unpacked, 'pipewire-pulse', settings);
  return existsSync(beside) ? beside : join('/', settings);
}
