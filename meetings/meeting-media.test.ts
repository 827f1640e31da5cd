import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { meetingMediaOf } from './meeting-media';

test('shows every picture of a meeting once, however it was taken', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-meeting-'));
  const write = (name: string, text = 'picture') => {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  };
  write('shots/00001.jpg');
  write('shots.json', JSON.stringify({ shots: [{ file: 'shots/00001.jpg', elapsedMs: 0, created_at: '' }] }));
  write('board.png');
  write('note-shots/first/note-001.jpg');
  write('note-shots/second/note-001.jpg');
  write('notes.md');

  const { shots, poster } = meetingMediaOf(folder, () => true);
  expect(shots.map(({ name }) => name)).toEqual([
    'shots/00001.jpg',
    'board.png',
    'note-shots/first/note-001.jpg',
    'note-shots/second/note-001.jpg',
  ]);
  expect(poster).toBe(shots[0]?.url);
  rmSync(folder, { recursive: true });
});
