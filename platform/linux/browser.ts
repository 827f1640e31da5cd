import { type ChildProcess, spawn } from 'node:child_process';
import { accessSync, constants, existsSync, mkdirSync, readFileSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { userError } from '../../core/user-error';
import { ORIGIN_HOST } from '../origin';

const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
/** Debian's start script costs time at every window; the program itself lies here. */
const DIRECT = '/usr/lib/chromium/chromium';
const STARTS_WITHIN_MS = 30_000;
const ENDS_WITHIN_MS = 1_500;
const ENOUGH_SHARED_MEMORY = 512 * 1024 * 1024;

type Message = { id?: number; method?: string; params?: never; sessionId?: string; result?: unknown; error?: Failure };
type Failure = { message: string };
type Asked = {
  method: string;
  session: string | undefined;
  resolve: (value: never) => void;
  reject: (error: Error) => void;
};

export type DevToolsEvent = { method: string; params: never; session: string | undefined };

export type Browser = {
  /** Settles when it answers. What is sent to it before waits for that as well. */
  started: Promise<void>;
  /** One command of the DevTools protocol. */
  send<Reply = unknown>(method: string, params?: object, session?: string): Promise<Reply>;
  /** Opens one more program window on an address. */
  open(address: string): void;
  running(): boolean;
  /** Ends the browser; settles when its processes are gone. */
  end(): Promise<void>;
  /** The same for exits that cannot wait: it returns when they are gone. */
  stop(): void;
};

export type BrowserOptions = {
  profileFolder: string;
  /** Of the window that it opens as it starts, which takes much less time than one more afterwards. */
  firstAddress: string;
  /** Where the local origin listens; the browser reaches it under its fixed name. */
  port: number;
  scale: number;
  languages: string;
  softwareDrawing?: boolean;
  flags?: string[];
  onEvent(event: DevToolsEvent): void;
  /** The browser was there, and has ended without being told to. */
  onCrash(): void;
  log?: (text: string) => void;
};

export function findBrowser(path = process.env.PATH ?? ''): string | null {
  const folders = path.split(delimiter).filter(Boolean);
  const found = PROGRAMS.flatMap((name) => folders.map((folder) => join(folder, name))).find(canRun);
  return found?.endsWith('/chromium') && canRun(DIRECT) ? DIRECT : (found ?? null);
}

function canRun(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** One browser process, driven over a pipe that nobody else can reach. It ends by itself with its last window. */
export function startBrowser(options: BrowserOptions): Browser {
  const program = findBrowser();
  if (!program) throw userError('NO_BROWSER', 'Tavlo needs the Chromium browser, which is not installed.');
  prepareProfile(options.profileFolder);
  const flags = flagsFor(options);
  const child = spawn(program, [...flags, '--remote-debugging-pipe', `--app=${options.firstAddress}`], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // A group of its own, so that its end takes all its processes along.
    detached: true,
  });
  const commands = child.stdio[3] as Writable;
  const answers = child.stdio[4] as Readable;
  const waiting = new Map<number, Asked>();
  const messengers = new Set<ChildProcess>();
  let lastId = 0;
  let started = false;
  let ending = false;
  let ended = false;

  const end = () => {
    if (ended) return;
    ended = true;
    for (const messenger of messengers) killGroup(messenger);
    giveUp(() => true);
    if (started && !ending) options.onCrash();
  };
  function giveUp(which: (asked: Asked) => boolean) {
    for (const [id, asked] of waiting) {
      if (!which(asked)) continue;
      waiting.delete(id);
      asked.reject(new Error(`The page ended during ${asked.method}.`));
    }
  }
  child.on('error', end);
  child.on('exit', end);
  commands.on('error', () => {});
  answers.on('error', () => {});
  readMessages(answers, (message) => {
    if (message.id === undefined) {
      if (message.method === 'Target.detachedFromTarget') {
        // Nobody answers for a page that is gone.
        const { sessionId } = message.params as unknown as { sessionId: string };
        giveUp(({ session }) => session === sessionId);
      }
      options.onEvent({ method: message.method ?? '', params: message.params as never, session: message.sessionId });
      return;
    }
    const asked = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) asked?.reject(new Error(`${asked.method}: ${message.error.message}`));
    else asked?.resolve(message.result as never);
  });

  /** Asked to end, it still writes down what pages have stored. */
  function askToEnd() {
    ending = true;
    for (const messenger of messengers) killGroup(messenger);
    commands.write(`${JSON.stringify({ id: 0, method: 'Browser.close' })}\0`);
  }

  async function untilStarted() {
    const slow = setTimeout(() => killGroup(child), STARTS_WITHIN_MS);
    try {
      await browser.send('Browser.getVersion');
      started = true;
    } catch (error) {
      throw userError('BROWSER_FAILED', 'The browser that draws the windows of Tavlo did not start.', error);
    } finally {
      clearTimeout(slow);
    }
  }

  const browser: Omit<Browser, 'started'> = {
    send: (method, params = {}, session) =>
      new Promise((resolve, reject) => {
        if (ended) return reject(new Error(`The browser ended before ${method}.`));
        lastId += 1;
        waiting.set(lastId, { method, session, resolve, reject });
        commands.write(`${JSON.stringify({ id: lastId, method, params, sessionId: session })}\0`);
      }),
    open(address) {
      if (ending || ended) return;
      // The second start finds the first one by its profile, hands the address over and ends. When the first one has
      // just gone, the second takes its place instead; so it hangs on a pipe of ours as well, and ends with us.
      const messenger = spawn(program, [...flags, '--remote-debugging-pipe', `--app=${address}`], {
        stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
        detached: true,
      });
      for (const pipe of messenger.stdio) pipe?.on('error', () => {});
      messenger.on('error', (error) => options.log?.(`tavlo: browser window: ${error.message}`));
      messenger.on('exit', () => messengers.delete(messenger));
      messengers.add(messenger);
    },
    running: () => !ended,
    async end() {
      if (ended) return;
      askToEnd();
      const exited = new Promise((resolve) => child.once('exit', resolve));
      const slow = setTimeout(() => killGroup(child), ENDS_WITHIN_MS);
      await exited;
      clearTimeout(slow);
    },
    stop() {
      if (ended || child.pid === undefined) return;
      askToEnd();
      waitForEnd(child, ENDS_WITHIN_MS);
      end();
    },
  };

  return { ...browser, started: untilStarted() };
}

function flagsFor({ profileFolder, port, scale, languages, softwareDrawing, flags = [] }: BrowserOptions): string[] {
  return [
    `--user-data-dir=${profileFolder}`,
    `--host-resolver-rules=MAP ${ORIGIN_HOST}:80 127.0.0.1:${port}`,
    '--ozone-platform=x11',
    '--class=Tavlo',
    `--force-device-scale-factor=${scale}`,
    `--accept-lang=${languages}`,
    '--window-position=-10000,-10000',
    '--window-size=400,300',
    '--autoplay-policy=no-user-gesture-required',
    // Recorder windows go on working while nobody sees them.
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--disable-background-timer-throttling',
    '--disable-features=Translate,MediaRouter,HardwareMediaKeyHandling,GlobalMediaControls,AutofillServerCommunication',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-extensions',
    '--disable-sync',
    '--hide-crash-restore-bubble',
    '--no-default-browser-check',
    '--no-first-run',
    '--noerrdialogs',
    '--password-store=basic',
    // Without this one, a warning about the others lies across every window.
    '--test-type',
    // The sandbox does not work for root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(softwareDrawing ? ['--disable-gpu', '--disable-gpu-compositing'] : []),
    ...(sharedMemoryIsSmall() ? ['--disable-dev-shm-usage'] : []),
    ...flags,
  ];
}

/** Containers often have too little of it for a browser. */
function sharedMemoryIsSmall(): boolean {
  try {
    const { bavail, bsize } = statfsSync('/dev/shm');
    return bavail * bsize < ENOUGH_SHARED_MEMORY;
  } catch {
    return true;
  }
}

/** What has no flag is a setting of the profile, written before its first use. */
function prepareProfile(folder: string) {
  // Left by a crash, they can keep the browser from starting. Only one copy of the program gets here.
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie'])
    rmSync(join(folder, name), { force: true });
  const file = join(folder, 'Default', 'Preferences');
  if (existsSync(file)) return;
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  const settings = {
    // Otherwise the browser draws a title bar with its own menu into some desktops' windows.
    browser: { custom_chrome_frame: false },
    credentials_enable_service: false,
    autofill: { credit_card_enabled: false, profile_enabled: false },
    translate: { enabled: false },
  };
  writeFileSync(file, JSON.stringify(settings), { mode: 0o600 });
}

function readMessages(pipe: Readable, take: (message: Message) => void) {
  let parts: Buffer[] = [];
  pipe.on('data', (data: Buffer) => {
    let from = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, from)) {
      const message = Buffer.concat([...parts, data.subarray(from, end)]).toString();
      parts = [];
      from = end + 1;
      take(JSON.parse(message) as Message);
    }
    if (from < data.length) parts.push(data.subarray(from));
  });
}

/** Blocks until the browser is gone: this also runs on exits that cannot wait for anything. */
function waitForEnd(child: ChildProcess, limitMs: number) {
  const pause = new Int32Array(new SharedArrayBuffer(4));
  const deadline = Date.now() + limitMs;
  while (Date.now() < deadline && isAlive(child.pid)) Atomics.wait(pause, 0, 0, 10);
  killGroup(child);
}

/** An ended child stays in the table of processes until our event loop turns again. */
function isAlive(pid: number | undefined): boolean {
  try {
    const state = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').pop()?.[0];
    return state !== 'Z' && state !== 'X';
  } catch {
    return false;
  }
}

function killGroup({ pid }: ChildProcess) {
  if (pid === undefined) return;
  try {
    process.kill(-pid, 'SIGKILL');
  } catch {
    // Already gone.
  }
}
