import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chownSync, existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { BUS_DAEMON, type Bus, createBus, variant } from '../platform/linux/desktop/bus';
import { startServer } from './display';
import { PATIENCE_MS } from './patience';
import { startSoundServer } from './sound-server';

const runFile = promisify(execFile);

/**
 * Repeats `ask` until it returns a truthy value or the time is up. A wrong last value is returned for the test to
 * judge.
 */
export async function eventually<Value>(ask: () => Value | Promise<Value>, limitMs = 0): Promise<Value> {
  for (const end = Date.now() + Math.max(limitMs, PATIENCE_MS); ; await wait(25)) {
    const value = await ask();
    if (value || Date.now() > end) return value;
  }
}

/** Removes a folder. Retries, because programs that have just ended may still use it for a moment. */
export const removeFolder = (folder: string) =>
  eventually(() => {
    try {
      rmSync(folder, { recursive: true, force: true });
      return true;
    } catch {
      return false;
    }
  }, 20_000);

/** Whether a server accepts connections on the socket. Its file exists slightly earlier. */
function answers(socket: string): Promise<boolean> {
  return new Promise((resolve) => {
    const caller = connect(socket, () => {
      caller.destroy();
      resolve(true);
    });
    caller.on('error', () => resolve(false));
  });
}

/** Waits until a keyring that was started has registered its name on the bus. Before that, nobody can find it. */
async function keyringIsThere(socket: string) {
  const caller = createBus(socket);
  const hasOwner = { ...BUS_DAEMON, member: 'NameHasOwner', signature: 's', body: ['org.freedesktop.secrets'] };
  await eventually(async () => (await caller.call(hasOwner))[0]);
  caller.close();
}

async function end(program: ChildProcess, signal: NodeJS.Signals = 'SIGTERM') {
  if (program.exitCode !== null || program.signalCode !== null) return;
  const gone = new Promise((resolve) => program.once('exit', resolve));
  program.kill(signal);
  await gone;
}

/** Starts a separate X server for the test, without a window manager. */
export async function startDisplay() {
  const { server, name: display } = await startServer('1280x800');
  return {
    display,
    /** Runs a program on this display and returns its output. */
    run: async (program: string, ...values: string[]) => {
      const { stdout } = await runFile(program, values, {
        env: { ...process.env, DISPLAY: display },
        timeout: 10_000,
      });
      return stdout;
    },
    stop: () => end(server),
  };
}

export const LOGIN_KEYRING = '/org/freedesktop/secrets/collection/login';

/** The user who runs a program. Empty for the user who runs the tests. */
export type TestUser = { uid?: number; gid?: number };

export function giveTo({ uid, gid }: TestUser, path: string) {
  if (uid !== undefined && gid !== undefined) chownSync(path, uid, gid);
}

/** Gives the test access to another user's bus. The long limits are for busy machines. */
const BUS_RULES = `
  <type>session</type>
  <policy context="default">
    <allow user="*"/><allow own="*"/>
    <allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/>
  </policy>
  <limit name="auth_timeout">240000</limit>
  <limit name="service_start_timeout">120000</limit>`;

/**
 * Starts a separate D-Bus bus for the test, on which desktop services can be started or simulated. By itself it only
 * starts the given `services`, whatever else is installed.
 */
export async function startBus(user: TestUser = {}, services: string[] = []) {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-bus-'));
  const socket = join(folder, 'bus');
  const rules = join(folder, 'bus.conf');
  const offered = join(folder, 'services');
  const places = `<listen>unix:path=${socket}</listen><servicedir>${offered}</servicedir>`;
  writeFileSync(rules, `<busconfig>${BUS_RULES}${places}</busconfig>`);
  mkdirSync(offered);
  for (const file of services.map((name) => `${name}.service`)) {
    symlinkSync(join('/usr/share/dbus-1/services', file), join(offered, file));
  }
  giveTo(user, folder);
  const environment = {
    ...process.env,
    HOME: folder,
    XDG_DATA_HOME: folder,
    XDG_RUNTIME_DIR: folder,
    DBUS_SESSION_BUS_ADDRESS: `unix:path=${socket}`,
    DISPLAY: '',
  };
  let daemon: ChildProcess;
  let keyring: ChildProcess | null = null;
  /** The password with which `unlockKeyring` creates the keyring. */
  const password = '\n';
  const bus = {
    folder,
    socket,
    environment,
    async start() {
      daemon = spawn('dbus-daemon', [`--config-file=${rules}`, '--nofork'], {
        ...user,
        env: environment,
        stdio: 'ignore',
      });
      await eventually(() => answers(socket));
    },
    /** Starts the real keyring, unlocked. It runs in the background until the bus ends. */
    async unlockKeyring() {
      const unlocking = spawn('gnome-keyring-daemon', ['--replace', '--unlock', '--components=secrets'], {
        ...user,
        env: environment,
        stdio: ['pipe', 'ignore', 'ignore'],
      });
      unlocking.stdin.end(password);
      await once(unlocking, 'exit');
      await keyringIsThere(socket);
    },
    /** Simulates the next login, without a password: the keyring runs, but is locked until `openKeyring`. */
    async loginWithoutPassword() {
      if (keyring) await end(keyring);
      await bus.kill();
      await bus.start();
      keyring = spawn('gnome-keyring-daemon', ['--foreground', '--components=secrets'], {
        env: environment,
        stdio: 'ignore',
      });
      await keyringIsThere(socket);
    },
    /** Unlocks the keyring, as if another program had asked the user to. */
    async openKeyring() {
      const caller = createBus(socket);
      const ask = (name: string, member: string, signature: string, body: unknown[]) => {
        const to = { to: 'org.freedesktop.secrets', path: '/org/freedesktop/secrets' };
        return caller.call({ ...to, interface: name, member, signature, body }).catch(() => null);
      };
      const open = () => ask('org.freedesktop.Secret.Service', 'OpenSession', 'sv', ['plain', variant('s', '')]);
      const [, session] = (await eventually(open)) ?? [];
      const secret = [session, Buffer.alloc(0), Buffer.from(password), 'text/plain'];
      const internal = 'org.gnome.keyring.InternalUnsupportedGuiltRiddenInterface';
      await ask(internal, 'UnlockWithMasterPassword', 'o(oayays)', [LOGIN_KEYRING, secret]);
      caller.close();
    },
    /** Ends the bus at once. `start` brings it back. */
    async kill() {
      await end(daemon, 'SIGKILL');
      rmSync(socket, { force: true });
    },
    async stop() {
      if (keyring) await end(keyring);
      await end(daemon);
      // The desktop portal may still have its documents mounted in the folder.
      await removeFolder(folder);
    },
  };
  await bus.start();
  return bus;
}

const WATCHER = 'org.kde.StatusNotifierWatcher';

/** Simulates a panel that reads tray icons from the bus. Returns the names of the icons that were registered. */
export async function startPanel(bus: Bus) {
  const items: string[] = [];
  bus.serve('/StatusNotifierWatcher', {
    [WATCHER]: {
      properties: { IsStatusNotifierHostRegistered: { type: 'b', read: () => true } },
      methods: { RegisterStatusNotifierItem: { takes: 's', run: (name: string) => void items.push(name) } },
    },
  });
  const body = [WATCHER, 0];
  const names = { to: 'org.freedesktop.DBus', path: '/', interface: 'org.freedesktop.DBus' };
  await bus.call({ ...names, member: 'RequestName', signature: 'su', body });
  return items;
}

const LOGIN = 'org.freedesktop.login1';

/**
 * Simulates the login service, which tells all programs when the computer goes to sleep and wakes up. The test's bus
 * replaces the system bus.
 */
export async function startLoginService() {
  const daemon = await startBus();
  const bus = createBus(daemon.socket);
  const service = bus.serve('/org/freedesktop/login1', { [`${LOGIN}.Manager`]: { signals: { PrepareForSleep: 'b' } } });
  const names = { to: 'org.freedesktop.DBus', path: '/', interface: 'org.freedesktop.DBus' };
  await bus.call({ ...names, member: 'RequestName', signature: 'su', body: [LOGIN, 0] });
  return {
    environment: { DBUS_SYSTEM_BUS_ADDRESS: `unix:path=${daemon.socket}` },
    tell: (asleep: boolean) => service.emit(`${LOGIN}.Manager`, 'PrepareForSleep', asleep),
    async stop() {
      bus.close();
      await daemon.stop();
    },
  };
}

const NOTIFICATIONS = 'org.freedesktop.Notifications';

/** Simulates the desktop's notifications. Collects those that are shown or closed, and can press their buttons. */
export async function startNotifications(bus: Bus) {
  const shown: { title: string; body: string; actions: string[] }[] = [];
  const closed: number[] = [];
  const service = bus.serve('/org/freedesktop/Notifications', {
    [NOTIFICATIONS]: {
      methods: {
        GetCapabilities: { gives: 'as', run: () => [['actions']] },
        Notify: {
          takes: 'susssasa{sv}i',
          gives: 'u',
          run: (_program: string, _replaces: number, _icon: string, title: string, body: string, actions: string[]) => [
            shown.push({ title, body, actions }),
          ],
        },
        CloseNotification: { takes: 'u', run: (id: number) => void closed.push(id) },
      },
      signals: { ActionInvoked: 'us', NotificationClosed: 'uu' },
    },
  });
  const names = { to: 'org.freedesktop.DBus', path: '/', interface: 'org.freedesktop.DBus' };
  await bus.call({ ...names, member: 'RequestName', signature: 'su', body: [NOTIFICATIONS, 0] });
  return {
    shown,
    closed,
    /** Presses a button of the latest notification. */
    press(label: string) {
      const { actions = [] } = shown.at(-1) ?? {};
      service.emit(NOTIFICATIONS, 'ActionInvoked', shown.length, actions[actions.indexOf(label) - 1]);
    },
  };
}

/** Starts a separate sound server for the test, with silent speakers. */
export async function startSpeakers() {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-speakers-'));
  const socket = join(folder, 'native');
  const server = startSoundServer(['module-null-sink'], { ...process.env, HOME: folder, PULSE_RUNTIME_PATH: folder });
  await eventually(() => existsSync(socket));
  return {
    environment: { PULSE_RUNTIME_PATH: folder, PULSE_SERVER: `unix:${socket}` },
    async stop() {
      await end(server);
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
