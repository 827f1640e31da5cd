import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { preserveUnreadable, stateFilesWritten, writeStateFile, writeStateFileSync } from './state-file';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavlo-state-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('keeps the content of the last call, even if a synchronous write overtakes asynchronous ones', async () => {
  const file = join(folder, 'state.json');
  const writes = ['1', '2', '3'].map((text) => writeStateFile(file, text));
  await writes[0];
  writeStateFileSync(file, 'now');
  await Promise.all(writes);
  expect(readFileSync(file, 'utf8')).toBe('now');
  await Promise.all([writeStateFile(file, 'later'), writeStateFile(file, 'last')]);
  expect(readFileSync(file, 'utf8')).toBe('last');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readdirSync(folder)).toEqual(['state.json']);
});

test('rejects if a write fails, and still does the next one', async () => {
  const gone = join(folder, 'gone', 'state.json');
  await expect(writeStateFile(gone, '{}')).rejects.toThrow('ENOENT');
  expect(() => writeStateFileSync(gone, '{}')).toThrow('ENOENT');
  await writeStateFile(join(folder, 'state.json'), '{}');
});

test('lets the end of the program wait for writes that nobody else waits for', async () => {
  const files = ['first.json', 'second.json'].map((name) => join(folder, name));
  for (const file of files) for (const text of ['1', '2']) void writeStateFile(file, text);
  writeStateFile(join(folder, 'gone', 'state.json'), '{}').catch(() => {});
  await stateFilesWritten();
  expect(files.map((file) => readFileSync(file, 'utf8'))).toEqual(['2', '2']);
});

test.each([
  ['{"id":1}', false],
  ['{"id":', true],
  ['[]', true],
  ['', true],
])('sets aside a file with the content %j: %s', (content, aside) => {
  const file = join(folder, 'meeting.json');
  writeFileSync(`${file}.preserved`, 'older');
  writeFileSync(file, content);
  expect(preserveUnreadable(file)).toBe(aside);
  expect(readFileSync(`${file}.preserved`, 'utf8')).toBe(aside ? content : 'older');
});
