import { runProgram } from '../../core/run-program';
import type { PlatformName } from '../index';
import { compiledHelper, compileWith } from './compiled-helper';

const READ_LIMIT_MS = 30_000;

/** One line of text in a picture. */
type ReadLine = { text: string };

export type TextRecognition = {
  /** Prepares the recognition, so that the first picture doesn't wait for it. */
  prepare(): void;
  /** Resolves to an empty list if the picture can't be read. */
  read(pngPath: string): Promise<ReadLine[]>;
};

/** Reads the text in pictures with the system's own text recognition; null if the system has none. */
export function createTextRecognition(platform: PlatformName, userDataFolder: string): TextRecognition | null {
  if (platform !== 'darwin') return null;
  let program: Promise<string> | null = null;
  const ready = () => {
    program ??= compiledHelper({
      name: 'ocr-mac',
      extension: 'swift',
      userDataFolder,
      compile: (source, built) =>
        compileWith('swiftc -O -o "$2" "$1" -framework Vision -framework AppKit', source, built),
    }).catch(() => '');
    return program;
  };
  return {
    prepare: () => void ready(),
    async read(pngPath) {
      const reader = await ready();
      if (!reader) return [];
      const { status, stdout } = await runProgram(reader, [pngPath], { limitMs: READ_LIMIT_MS, expected: 'any' });
      try {
        return status === 0 ? JSON.parse(stdout) : [];
      } catch {
        return [];
      }
    },
  };
}
