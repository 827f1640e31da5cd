import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

// Tests start their own displays, buses and sound servers, so that they never use the desktop of the user who runs
// them.
const OF_A_DESKTOP =
  /^(XDG|KDE|GNOME|MATE|GTK|GDK|QT)_|^(WAYLAND_)?DISPLAY$|^XAUTHORITY$|^(DESKTOP_SESSION|SESSION_MANAGER)$/;
for (const name of Object.keys(process.env)) if (OF_A_DESKTOP.test(name)) delete process.env[name];
// If this address is missing, some programs start a bus by themselves, along with all services that are installed.
process.env.DBUS_SESSION_BUS_ADDRESS = 'disabled:';
// Without UTF-8, as in containers, browsers silently reject files with names like “é.png”.
process.env.LC_ALL = 'C.UTF-8';
process.env.LANGUAGE = '';
process.env.PULSE_SERVER = 'unix:/nowhere';
// Without a sound server, browsers would look for microphones through ALSA.
process.env.ALSA_CONFIG_PATH = '/dev/null';

const common = {
  testTimeout: 120_000,
  hookTimeout: 120_000,
  setupFiles: 'tests/patient-vitest.ts',
  // Otherwise, a line that is logged just as a test file ends would fail the whole run.
  disableConsoleIntercept: true,
};
/**
 * Recordings run in real time, and transcription becomes very slow when other tests use the cores. These tests
 * therefore run after all others, with about three cores each. Each has its own display, sound server and ports.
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
          // Many tests start browsers, encoders and databases, which need cores as well.
          maxWorkers: Math.max(1, Math.ceil(availableParallelism() * 0.75)),
          sequence: { groupOrder: 0 },
        },
      },
      {
        test: {
          ...common,
          // Only for tests that hang. Whatever these tests wait for has its own limit and error message.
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
