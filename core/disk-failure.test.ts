import { expect, test } from 'vitest';
import { explainedDiskFailure } from './disk-failure';
import { userError } from './user-error';

const full = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC', errno: -28 });
const database = Object.assign(new Error('database or disk is full'), { name: 'SqliteError', code: 'SQLITE_FULL' });
const ours = userError('ENOSPC', 'There is no room for this film.', full);

test.each([
  ['an error from the system', full, /^There is not enough disk space/],
  ['an error from the database', database, /^There is not enough disk space/],
  [
    'an error that quotes the system',
    new Error(`Not stored: ${full.message}`, { cause: full }),
    /^There is not enough/,
  ],
  ['an error that already explains itself', ours, /^There is no room for this film\.$/],
  ['another error', new Error('ENOENT: gone'), /^ENOENT: gone$/],
])('tells the user what to do about a full disk, and leaves other errors as they are: %s', (_name, error, message) => {
  expect(explainedDiskFailure(error)).toMatchObject({ message: expect.stringMatching(message) });
});
