import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Meeting } from '../library/meeting-row';
import { discardUnkeptParts, keepFlagsOf } from './keep-choices';

test("deletes what the user doesn't keep of a meeting, and leaves everything else in its folder", () => {
  const folder = mkdtempSync(join(tmpdir(), 'keep-'));
  for (const name of ['shots', 'attachments']) mkdirSync(join(folder, name));
  for (const name of ['audio.webm', 'video.mp4', 'notes.md', 'summary.md', 'shots/1.jpg', 'speech.mp4']) {
    writeFileSync(join(folder, name), '');
  }
  const flags = keepFlagsOf({ keep_audio: 0, keepAudio: true, keepNotes: false });
  expect(flags).toEqual({ keep_audio: false, keep_transcript: true, keep_notes: false, keep_summary: true });
  discardUnkeptParts({ ...flags, folder_path: folder, summary_by: 'ai' } as unknown as Meeting, true);
  expect(readdirSync(folder)).toEqual(['speech.mp4', 'summary.md']);
  rmSync(folder, { recursive: true });
});
