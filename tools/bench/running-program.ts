import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createBus } from '../../platform/linux/desktop/bus';
import { startBus, startPanel } from '../../tests/desktop';
import { openTestDisplay } from '../../tests/display';
import { programIn } from '../../tests/program';
import { environmentFor, startLocalServices } from '../services';

const PERSON = { email: 'ann@tavlo.test', password: 'correct horse', fullName: 'Ann Example' };

/** Starts the built program on a separate screen, and signs somebody in. */
export async function openProgram({
  size = '1280x800',
  keyring = false,
  panel = false,
  environment = {},
}: {
  size?: string;
  /** With a keyring, the sign-in outlasts the run, and recordings are encrypted. */
  keyring?: boolean;
  /** With a panel, there is a tray, and a closed window is hidden in it. */
  panel?: boolean;
  environment?: Record<string, string>;
} = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-bench-'));
  const display = await openTestDisplay({ size });
  const bus = await startBus();
  if (keyring) await bus.unlockKeyring();
  const panelBus = createBus(bus.socket);
  if (panel) await startPanel(panelBus);
  const services = await startLocalServices({
    folder: join(folder, 'services'),
    ports: { accountApi: 0, webConsole: 0, hostedAi: 0, hostedAuth: 0 },
  });
  const { DBUS_SESSION_BUS_ADDRESS } = bus.environment;
  const program = programIn(
    { ...environmentFor(services), DISPLAY: display.name, DBUS_SESSION_BUS_ADDRESS, ...environment },
    folder,
  );
  let ended: Promise<unknown> = Promise.resolve();

  const running = {
    program,
    display,
    folder,
    start() {
      ended = program.start();
    },
    /**
     * Starts a meeting that records the sound of this computer, and waits until captions have been running for a
     * moment.
     */
    async startMeeting() {
      const speech = () => program.evaluate<{ ready: boolean }>('murri.whisperStatus()');
      await program.until(async () => (await speech()).ready, 60_000);
      const sources = 'murri.getSources().then(({ sources }) => sources)';
      const [screen] = await program.until(() => program.evaluate<{ id: string }[]>(sources));
      await program.evaluate(
        `murri.openRecorder({ sourceId: '${screen?.id}', meeting: true, title: 'Weekly', systemAudio: true })`,
      );
      await program.shows('Listening…');
      await wait(5_000);
    },
    async quit() {
      program.kill('SIGTERM');
      await ended;
    },
    async close() {
      await running.quit();
      await services.close();
      panelBus.close();
      await bus.stop();
      display.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };

  await services.addPerson(PERSON);
  running.start();
  await program.until(() => program.evaluate('Boolean(window.murri)'), 60_000);
  // Skips the introduction, which isn't part of the measurements.
  await program.evaluate(`localStorage.setItem('tavlo.onboarding.${PERSON.email}', '1')`);
  await program.evaluate(`murri.accountSignIn(${JSON.stringify(PERSON.email)}, ${JSON.stringify(PERSON.password)})`);
  return running;
}
