import { appendFileSync, closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { join } from 'node:path';

/** A stretch of audio in the file, in bytes. */
export type SpilledAudio = { from: number; length: number };

export type SpillFile = ReturnType<typeof createSpillFile>;

/**
 * Keeps live audio that waits for the recogniser on disk instead of in memory. The file is created with the first
 * piece, and deleted with its folder.
 */
export function createSpillFile(workDir: string) {
  let file: number | undefined;

  function open(): number {
    file ??= openSync(join(workDir, 'live-finals.spill'), 'a+', 0o600);
    return file;
  }

  return {
    write(pcm: Uint8Array): SpilledAudio {
      // Reads the size every time, because a full disk may have taken only a part of the last piece.
      const from = fstatSync(open()).size;
      appendFileSync(open(), pcm);
      return { from, length: pcm.length };
    },
    /** Audio that is missing in the file is returned as silence. */
    read({ from, length }: SpilledAudio): Uint8Array {
      const pcm = new Uint8Array(length);
      readSync(open(), pcm, 0, length, from);
      return pcm;
    },
    close() {
      if (file !== undefined) closeSync(file);
      file = undefined;
    },
  };
}
