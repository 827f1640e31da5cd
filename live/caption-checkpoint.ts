/** Saves the live captions of a capture in its work folder, so that they survive a crash. */

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonRecord, writeStateFile } from '../core/state-file';
import type { EngineState } from './caption-engine';
import type { LiveTranscriptState } from './live-transcript-state';

const checkpointPath = (workDir: string) => join(workDir, 'caption-state.json');

export function loadCheckpoint(workDir: string): Partial<LiveTranscriptState> | null {
  const stored = readJsonRecord(checkpointPath(workDir));
  if (!Array.isArray(stored?.segments) || !Array.isArray(stored.partial)) return null;
  return { ...stored, committedProse: typeof stored.committedProse === 'string' ? stored.committedProse : '' };
}

/** Creates a missing folder synchronously, so that the write can't recreate a folder that is deleted meanwhile. */
export async function saveCheckpoint(state: LiveTranscriptState): Promise<void> {
  const { workDir, segments, partial, caption, committedProse, failedWindows, failedOffsets, lastError } = state;
  if (!workDir) return;
  mkdirSync(workDir, { recursive: true, mode: 0o700 });
  const stored = { segments, partial, caption, committedProse, failedWindows, failedOffsets, lastError };
  await writeStateFile(checkpointPath(workDir), JSON.stringify(stored));
}

/**
 * Writes the same file for captions that change several times a second. Settled text is serialised only once, so a save
 * takes the main process no longer in the third hour than in the first. While the disk is slow, only the newest state
 * waits to be written.
 */
export function createCheckpointWriter(workDir: string) {
  const segments = createGrowingText();
  const lines = createGrowingText();
  let counted = { segments: 0, lines: 0 };
  let writing: Promise<void> | null = null;
  let waiting: EngineState | null = null;

  /** Returns the content of the file, and keeps the settled text in it for the next call. */
  function contentOf(captions: EngineState): Buffer[] {
    const { partial, caption, committedLines } = captions;
    for (const segment of captions.segments.slice(counted.segments)) {
      segments.add(`${segments.isEmpty() ? '' : ','}${JSON.stringify(segment)}`);
    }
    // The last line may still change.
    for (const line of committedLines.slice(counted.lines, -1)) lines.add(inJson(`${line}\n`));
    counted = { segments: captions.segments.length, lines: Math.max(0, committedLines.length - 1) };
    const between = `],"partial":${JSON.stringify(partial)},"caption":${JSON.stringify(caption)},"committedProse":"`;
    const end = `${inJson(committedLines.at(-1) ?? '')}","failedWindows":0,"failedOffsets":[]}`;
    return [Buffer.from('{"segments":['), segments.bytes(), Buffer.from(between), lines.bytes(), Buffer.from(end)];
  }

  async function write() {
    while (waiting) {
      const captions = waiting;
      waiting = null;
      // The next save tries again.
      await writeStateFile(checkpointPath(workDir), contentOf(captions)).catch(() => {});
    }
    writing = null;
  }

  return {
    save(captions: EngineState) {
      waiting = captions;
      writing ??= write();
    },
    /** Drops the state that waits to be written. A write that has already started still completes. */
    end() {
      waiting = null;
    },
    settled: async () => writing,
  };
}

const inJson = (text: string) => JSON.stringify(text).slice(1, -1);

function createGrowingText() {
  let room = Buffer.alloc(0);
  let used = 0;
  return {
    add(text: string) {
      const needed = used + Buffer.byteLength(text);
      if (needed > room.length) room = Buffer.concat([room.subarray(0, used)], 2 * needed);
      used += room.write(text, used);
    },
    isEmpty: () => used === 0,
    bytes: () => room.subarray(0, used),
  };
}
