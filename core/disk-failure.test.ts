import { expect, test } from 'vitest';
import { explainedDiskFailure } from './disk-failure';
import { userError } from './user-error';

const full = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC', errno: -28 });
const database = Object.assign(new Error('database or disk is full'), { name: 'SqliteError', code: 'SQLITE_FULL' });
const ours = userError('ENOSPC', 'There is no room for this film.', full);

test.each([
  ['the words of the system', full, /^There is not enough disk space/],
  ['those of the database', database, /^There is not enough disk space/],
  ['a sentence that quotes them', new Error(`Not stored: ${full.message}`, { cause: full }), /^There is not enough/],
  ['a sentence of ours', ours, /^There is no room for this film\.$/],
  ['anything else', new Error('ENOENT: gone'), /^ENOENT: gone$/],
])('of a failure, the user reads what to do: %s', (_name, error, message) => {
  expect(explainedDiskFailure(error)).toMatchObject({ message: expect.stringMatching(message) });
});
