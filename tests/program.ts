import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TestAnswer, TestQuestion } from '../app/test-control';
import type { Rectangle } from '../platform';
import type { LocaleCode } from '../ui/languages';
import type { TestUser } from './desktop';
import { inLanguage } from './in-language';
import { PATIENCE_MS } from './patience';
import { languageSetting } from './sound-server';

const root = dirname(__dirname);
const preload = (name: string) => ['--import', join(__dirname, name)];

/**
 * The computer on which a program runs. Only what differs from the usual test computer needs to be set. All other
 * properties are environment variables.
 */
export type Computer = {
  disk?: 'slow';
  /** The language of the system. Tests name all texts in English, and the helpers look up the translations. */
  language?: LocaleCode;
  [variable: Uppercase<string>]: string;
};

/** Returns the environment variables that a login in this language sets. */
function variablesFor(language: LocaleCode) {
  const { region } = new Intl.Locale(language).maximize();
  return { LC_ALL: undefined, LANG: `${language}_${region}.UTF-8`, LANGUAGE: languageSetting(language) };
}

/** Runs the built program with its own data, and lets tests control it and look at its windows. */
export function programIn(
  { disk, language = 'en', ...environment }: Computer,
  folder = mkdtempSync(join(tmpdir(), 'tavlo-program-')),
  user: TestUser = {},
) {
  let child: ChildProcess | null = null;
  let lastId = 0;
  let waiting = new Map<number, (answer: Omit<TestAnswer, 'id'>) => void>();
  let output = '';

  function ask(view: string, question: Pick<TestQuestion, 'ask' | 'expression'>): Promise<unknown> {
    const id = ++lastId;
    // Created here, so that its stack trace leads to the test.
    const failure = new Error();
    return new Promise((resolve, reject) => {
      if (!child?.connected) return reject(new Error(`The program is not running.\n${output}`));
      waiting.set(id, ({ value, error }) =>
        error === undefined ? resolve(value) : reject(Object.assign(failure, { message: error })),
      );
      // A program that is just ending accepts no more messages.
      child.send({ id, view, ...question }, (error) => error && reject(error));
    });
  }

  /** Returns an expression that finds the first control whose text or label begins like this. */
  async function control(text: string) {
    const texts = await inLanguage(language, text);
    // Otherwise, a window that is always in English would pass the test.
    if (!texts.length) throw new Error(`"${text}" stands in no table, so no window can say it in "${language}".`);
    return `[...document.querySelectorAll('button, a, [role=button], [role=menuitem], label')]
      .find((item) => !item.disabled && ${JSON.stringify(texts)}
        .some((text) => (item.getAttribute('aria-label') ?? item.textContent).trim().startsWith(text)))`;
  }

  const program = {
    folder,
    output: () => output,
    pid: () => child?.pid,

    start(...parameters: string[]) {
      const late = [process.env.LATE ? preload('late-line.mjs') : [], disk ? preload('slow-disk.mjs') : []].flat();
      const entry = join(root, 'build', 'main', 'app', 'entry.js');
      const started = spawn(process.execPath, ['--enable-source-maps', ...late, entry, ...parameters], {
        ...user,
        cwd: folder,
        env: {
          ...process.env,
          TAVLO_USER_DATA: join(folder, 'data'),
          HOME: folder,
          TAVLO_E2E: '1',
          // The real models would have to be downloaded.
          TAVLO_TEST_MODELS: '1',
          ...(language !== 'en' && variablesFor(language)),
          ...environment,
        },
        stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      });
      child = started;
      const asked: typeof waiting = new Map();
      waiting = asked;
      for (const stream of [started.stdout, started.stderr]) {
        stream?.on('data', (text) => {
          output += text;
        });
      }
      started.on('message', (answer: TestAnswer) => {
        asked.get(answer.id)?.(answer);
        asked.delete(answer.id);
      });
      // The program no longer answers requests that were sent just before.
      started.on('disconnect', () => {
        for (const answer of asked.values()) answer({ error: 'The program has ended.' });
      });
      return new Promise<number | null>((resolve) => started.on('exit', (code) => resolve(code)));
    },

    /** Stops reading the program's output, as when its terminal is closed. */
    stopReading() {
      for (const stream of [child?.stdout, child?.stderr]) stream?.destroy();
    },

    /** Starts the program once more with the same data, like a second click on its icon. */
    startSecondCopy: () => programIn({ language, ...environment }, folder, user).start(),

    evaluate: <Value>(expression: string, view = 'main') =>
      ask(view, { ask: 'evaluate', expression }) as Promise<Value>,
    isVisible: (view = 'main') => ask(view, { ask: 'visible' }) as Promise<boolean>,
    closeWindow: (view = 'main') => ask(view, { ask: 'close' }),
    async photograph(path: string, view = 'main') {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, Buffer.from((await ask(view, { ask: 'picture' })) as string, 'base64'));
    },

    /**
     * Repeats `look` until it returns a truthy value. If it never does, throws its last error, or tells what the window
     * shows.
     */
    async until<Value>(look: () => Promise<Value>, limitMs = 0, wanted = String(look)): Promise<Value> {
      const end = Date.now() + Math.max(limitMs, PATIENCE_MS);
      for (;;) {
        const value = await look().catch((error) => (Date.now() < end ? null : Promise.reject(error)));
        if (value) return value;
        if (Date.now() > end) {
          const shown = await program.evaluate('document.body.innerText').catch(String);
          throw new Error(`This never came: ${wanted}\nIn the window:\n${shown}\n\n${output}`);
        }
        await new Promise((later) => setTimeout(later, 50));
      }
    },

    /** Clicks the first control whose text or label begins like this, as soon as it is enabled. */
    async click(text: string, view = 'main') {
      const click = `(() => { const item = ${await control(text)}; item?.click(); return !!item; })()`;
      await program.until(
        () => program.evaluate(click, view),
        undefined,
        `a control "${text}" in the window "${view}"`,
      );
    },

    /** Returns where on the screen this control should be, in pixels. */
    async placeOf(text: string, view = 'main') {
      const place = `(() => {
        const item = ${await control(text)};
        if (!item) return null;
        const { x, y, width, height } = item.getBoundingClientRect();
        const numbers = { x: screenX + x, y: screenY + y, width, height };
        for (const name in numbers) numbers[name] = Math.round(numbers[name] * devicePixelRatio);
        return numbers;
      })()`;
      return program.evaluate<Rectangle | null>(place, view);
    },

    async shows(text: string, view = 'main') {
      const texts = await inLanguage(language, text);
      const isThere = `${JSON.stringify(texts.length ? texts : [text])}.some((text) => document.body.innerText.includes(text))`;
      return program.until(() => program.evaluate(isThere, view), undefined, `"${text}" in the window "${view}"`);
    },

    kill: (signal: NodeJS.Signals = 'SIGKILL') => child?.kill(signal),
    remove() {
      child?.kill('SIGKILL');
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
  return program;
}
