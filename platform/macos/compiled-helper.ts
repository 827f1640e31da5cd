import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { moduleFolder } from '../../core/folders';
import { runProgram } from '../../core/run-program';

const COMPILE_LIMIT_MS = 120_000;

type HelperSource = {
  /** Name of the program, and of its source without the extension. */
  name: string;
  extension: 'c' | 'swift';
  userDataFolder: string;
  readSource?: () => Promise<string>;
  /** Resolves to the exit code. */
  compile: (source: string, program: string) => Promise<number | null>;
};

/**
 * Returns the path of a small program that is compiled on the user's Mac, from source that comes with Tavlo, once for
 * each version. Empty if the Mac has no compiler.
 */
export async function compiledHelper(helper: HelperSource): Promise<string> {
  const { name, extension, userDataFolder, compile } = helper;
  const { readSource = () => readFile(join(moduleFolder, `${name}.${extension}`), 'utf8') } = helper;
  const program = join(userDataFolder, name);
  const stamp = `${program}.stamp`;
  const source = await readSource();
  if (existsSync(program) && (await readFile(stamp, 'utf8').catch(() => null)) === source) return program;

  await mkdir(userDataFolder, { recursive: true, mode: 0o700 });
  await writeFile(`${program}.${extension}`, source);
  if ((await compile(`${program}.${extension}`, program)) !== 0 || !existsSync(program)) return '';
  await writeFile(stamp, source);
  return program;
}

/** In `compiler`, `$1` stands for the source and `$2` for the program. */
export async function compileWith(compiler: string, source: string, program: string): Promise<number | null> {
  // Without the developer tools, calling a compiler would open a window that asks the user to install them.
  const script = `xcode-select -p && exec ${compiler}`;
  const run = await runProgram('sh', ['-c', script, 'sh', source, program], {
    limitMs: COMPILE_LIMIT_MS,
    expected: 'any',
  });
  return run.status;
}
