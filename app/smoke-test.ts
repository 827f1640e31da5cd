import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { pathToFileURL } from 'node:url';
import { moduleFolder } from '../core/folders';

/**
 * A build can check itself instead of starting: every module of the main process and every package that they need is
 * loaded once. That finds what is missing without a window, the network or anybody's data.
 */

const READY_LIMIT_MS = 60_000;

/** Loading these would start the program, or they run in pages and on threads of their own. */
const NOT_LOADED = /^(entry|browser-first|main|smoke-test|window-bridge|.*-worker)\.js$/i;
/** Pages, tools and data beside the subsystem folders. */
const OTHER_FOLDERS = ['ui', 'tools', 'resources'];

export type Shell = {
  /** What runs the program, and its version. */
  name: string;
  version: string;
  platform: string;
  ready: () => Promise<unknown>;
  exit: (code: number) => unknown;
};

type Load = (path: string) => Promise<unknown>;
type Loaded = { loaded: number; failures: { file: string; error: string }[] };

export function isSmokeTest(values: string[] = process.argv, environment = process.env): boolean {
  return values.includes('--smoke-test') || environment.TAVLO_SMOKE_TEST === '1';
}

/** The modules of one folder that can be loaded on their own, by name. */
function mainProcessModules(folder: string): string[] {
  const files = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isFile());
  return files
    .map(({ name }) => name)
    .filter((name) => name.endsWith('.js') && !NOT_LOADED.test(name))
    .sort();
}

async function loadAll(folder: string, load: Load): Promise<Loaded> {
  const files = mainProcessModules(folder);
  const failures = await failuresOf(files, (file) => load(join(folder, file)));
  return { loaded: files.length - failures.length, failures };
}

async function failuresOf(names: string[], load: Load): Promise<Loaded['failures']> {
  const failures: Loaded['failures'] = [];
  for (const file of names) {
    try {
      await load(file);
    } catch (error) {
      failures.push({ file, error: (error instanceof Error && error.stack) || String(error) });
    }
  }
  return failures;
}

/** Many packages are only loaded when they are needed, so loading the modules doesn't show that they are missing. */
function neededPackages(folder: string): string[] {
  const file = join(folder, 'package.json');
  return existsSync(file) ? Object.keys(JSON.parse(readFileSync(file, 'utf8')).dependencies ?? {}) : [];
}

async function loadPackage(name: string, folder: string) {
  // A build inside a checkout would find the packages that it lacks there.
  const own = join(folder, '..', 'node_modules');
  if (existsSync(own) && !existsSync(join(own, name))) throw new Error('This package is not in the build.');
  // Intel Macs have no search by meaning.
  if (name === 'onnxruntime-node' && process.platform === 'darwin' && process.arch === 'x64') return;
  const content = await import(name);
  // The compiled parts of these packages are only loaded with the first database or model. They may not fit this
  // machine.
  if (name === 'better-sqlite3') new content.default(':memory:').close();
  if (name === 'node-llama-cpp') await content.getLlama({ gpu: false, dryRun: true });
}

/** Settles once the text is out: the program exits right after it. */
async function report(text: string, environment = process.env): Promise<void> {
  const file = environment.TAVLO_SMOKE_TEST_OUT;
  try {
    if (file) writeFileSync(file, `${text}\n`);
  } catch {
    // The report still goes to the standard output.
  }
  await new Promise((written) => process.stdout.write(`${text}\n`, written));
}

function foldersBelow(root: string): string[] {
  const entries = readdirSync(root, { withFileTypes: true, recursive: true });
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ parentPath, name }) => join(parentPath, name));
  const isOther = (path: string) => OTHER_FOLDERS.some((other) => path === other || path.startsWith(other + sep));
  return [root, ...folders.filter((folder) => !isOther(relative(root, folder)))];
}

const loadModule: Load = (path) => import(pathToFileURL(path).href);

export async function run(shell: Shell, { folder = moduleFolder, load = loadModule } = {}): Promise<void> {
  const end = async (code: number, text: string) => {
    await report(text);
    shell.exit(code);
  };
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<string>((resolve) => {
    timer = setTimeout(resolve, READY_LIMIT_MS, 'timeout waiting for app ready');
  });
  const problem = await Promise.race([shell.ready().then(() => '', String), late]);
  clearTimeout(timer);
  if (problem) return end(1, `TAVLO_SMOKE_FAIL ${problem}`);

  let loaded = 0;
  const failures: Loaded['failures'] = [];
  for (const path of foldersBelow(folder)) {
    const result = await loadAll(path, load);
    loaded += result.loaded;
    failures.push(...result.failures);
  }
  failures.push(...(await failuresOf(neededPackages(folder), (name) => loadPackage(name, folder))));
  if (failures.length === 0) {
    const { name, version, platform } = shell;
    return end(0, `TAVLO_SMOKE_OK ${loaded} modules ${name}=${version} platform=${platform}`);
  }
  failures.sort((a, b) => (a.file < b.file ? -1 : 1));
  const lines = failures.map(({ file, error }) => `${file}: ${error}`);
  return end(1, [`TAVLO_SMOKE_FAIL ${failures.length} module(s)`, ...lines].join('\n'));
}
