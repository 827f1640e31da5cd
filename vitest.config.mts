import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

// Tests have displays, buses and sound of their own: they neither touch nor hear the desktop of whoever runs them.
const OF_A_DESKTOP =
  /^(XDG|KDE|GNOME|MATE|GTK|GDK|QT)_|^(WAYLAND_)?DISPLAY$|^XAUTHORITY$|^(DESKTOP_SESSION|SESSION_MANAGER)$/;
for (const name of Object.keys(process.env)) if (OF_A_DESKTOP.test(name)) delete process.env[name];
// Without an address, some programs start a bus by themselves, and with it whatever is installed.
process.env.DBUS_SESSION_BUS_ADDRESS = 'disabled:';
// Without UTF-8, as in containers, a browser takes no file called “é.png”, and never says so.
process.env.LC_ALL = 'C.UTF-8';
process.env.LANGUAGE = '';
process.env.PULSE_SERVER = 'unix:/nowhere';
// Without a server, browsers look for microphones by themselves.
process.env.ALSA_CONFIG_PATH = '/dev/null';

const common = {
  testTimeout: 120_000,
  hookTimeout: 120_000,
  setupFiles: 'tests/patient-vitest.ts',
  // Otherwise a line that is written just as a test file ends fails the whole run.
  disableConsoleIntercept: true,
};
/**
 * Recordings run in real time, and the transcriber crawls where others want its cores: these have the machine to
 * themselves, with about three cores for each. Each brings its own display, sound server and ports.
 */
const alone = [
  'tests/*program.test.ts',
  'capture/captures.test.ts',
  'capture/transcribing/transcripts.test.ts',
  'ui/recorder/*-recorder.test.ts',
];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...common,
          name: 'parts',
          include: ['**/*.test.{ts,tsx}'],
          exclude: ['node_modules', 'build', 'vendor', ...alone],
          // Many tests drive browsers, encoders and databases, which want cores of their own.
          maxWorkers: Math.max(1, Math.ceil(availableParallelism() * 0.75)),
          sequence: { groupOrder: 0 },
        },
      },
      {
        test: {
          ...common,
          // Only for one that hangs: what these wait for says itself when it never comes.
          testTimeout: 600_000,
          hookTimeout: 600_000,
          name: 'alone',
          globalSetup: ['tests/build-program.mjs', 'tests/busy-cores.ts'],
          include: alone,
          maxWorkers: Math.max(1, Math.round(availableParallelism() / 3)),
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
