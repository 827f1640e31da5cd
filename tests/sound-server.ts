import { spawn } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

/** The folder into which `npm test` unpacks sound servers that the system hasn't installed. */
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

/** Starts a separate sound server for the test, with these devices only. `environment` determines where it listens. */
export function startSoundServer(modules: string[], environment: NodeJS.ProcessEnv = process.env) {
  const server = pulseAudio();
  const loaded = [...modules, 'module-native-protocol-unix'].flatMap((module) => ['--load', module]);
  return spawn(server.program, [...server.values, '-n', '--daemonize=no', '--exit-idle-time=-1', ...loaded], {
    // The server would end if there was another one on its bus.
    env: { ...environment, ...server.environment, DBUS_SESSION_BUS_ADDRESS: 'disabled:' },
    stdio: 'ignore',
  });
}

/**
 * Returns the `LANGUAGE` of desktops in this language. glibc looks for it below `/usr/share/locale`. The relative path
 * leads from there to the translations of `pactl` that may have been unpacked here.
 */
export const languageSetting = (language: string) =>
  `${language}:../../..${join(unpacked, 'pulseaudio', 'usr', 'share', 'locale', language)}`;

/** Returns the configuration with which PipeWire behaves like PulseAudio. */
export function pipeWirePulse(): string {
  const settings = join('usr', 'share', 'pipewire', 'pipewire-pulse.conf');
  const beside = join(unpacked, 'pipewire-pulse', settings);
  return existsSync(beside) ? beside : join('/', settings);
}
