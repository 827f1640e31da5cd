import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { matroskaHead, matroskaPieces, SOUND } from './matroska';

test('keeps the times of blocks that span more than half a minute', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-matroska-'));
  const file = join(folder, 'late.webm');
  const opusHead = Buffer.from('OpusHead\x01\x02\0\0\x80\xbb\0\0\0\0\0', 'latin1');
  const times = [0, 29_980, 32_740, 59_000, 61_000, 99_000];
  const blocks = times.map((atMs) => ({ track: SOUND, atMs, isKey: true, data: Uint8Array.of(0xfc) }) as const);
  writeFileSync(file, Buffer.concat([matroskaHead(null, opusHead), ...matroskaPieces(blocks)]));
  const shown = execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'packet=pts', '-of', 'csv=p=0', file]);
  expect(shown.toString().trim().split('\n').map(Number)).toEqual(times);
  rmSync(folder, { recursive: true });
});
