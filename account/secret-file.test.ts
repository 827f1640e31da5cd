import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { standInStorage } from '../tests/secure-storage';
import { createSecretFiles, isLegacyPlaintextSecret } from './secret-file';

let userData: string;
let warnings: string[];
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'tavlo-secrets-'));
  warnings = [];
});
afterEach(() => rmSync(userData, { recursive: true, force: true }));

const open = (keyring: string | null) =>
  createSecretFiles({
    storage: standInStorage(keyring),
    userData,
    accountHome: () => join(userData, 'signed-out'),
    warn: (text) => warnings.push(text),
  });
const raw = (name: string) => readFileSync(join(userData, name), 'utf8');

test('encrypts a secret on disk, reads it again, and removes the file of an empty one', () => {
  const secrets = open('a');
  expect(secrets.writeSecret('slack-token.bin', 'xoxb-1')).toEqual({ ok: true });
  expect(raw('signed-out/slack-token.bin')).not.toContain('xoxb');
  expect(secrets.readSecret('slack-token.bin')).toBe('xoxb-1');
  // Also on a computer that cannot encrypt any more.
  expect(open(null).writeSecret('slack-token.bin', '')).toEqual({ ok: true });
  expect(existsSync(join(userData, 'signed-out/slack-token.bin'))).toBe(false);
});

test("without a keyring, refuses connection secrets, doesn't store sessions and writes nothing secret to disk", () => {
  const secrets = open(null);
  expect(() => secrets.writeSecret('s3-secret.bin', 'secret')).toThrow(
    'This computer cannot encrypt connection secrets. The secret was not saved.',
  );
  writeFileSync(join(userData, 'murri-account.bin'), '{"access_token":"old"}');
  expect(secrets.writeJsonSecret('murri-account.bin', { a: 1 })).toMatchObject({
    ok: false,
    code: 'secret_storage_unavailable',
  });
  expect(existsSync(join(userData, 'murri-account.bin'))).toBe(false);
  expect(existsSync(join(userData, 's3-secret.bin'))).toBe(false);
});

test('a plain secret of an older version is encrypted as soon as it is read', () => {
  writeFileSync(join(userData, 'murri-account.bin'), '{"access_token":"old"}');
  expect(open(null).readJsonSecret('murri-account.bin')).toEqual({ access_token: 'old' });
  expect(raw('murri-account.bin')).toContain('old');
  expect(open('a').readJsonSecret('murri-account.bin')).toEqual({ access_token: 'old' });
  expect(raw('murri-account.bin')).not.toContain('old');
});

test("another build's file is never damaged, and set aside once before a new secret takes its place", () => {
  open('other build').writeSecret('murri-account.bin', 'theirs');
  const theirs = raw('murri-account.bin');
  const secrets = open('a');
  expect(secrets.readSecret('murri-account.bin')).toBe('');
  expect(raw('murri-account.bin')).toBe(theirs);
  secrets.writeSecret('murri-account.bin', 'ours');
  expect(raw('murri-account.bin.preserved')).toBe(theirs);

  open('third build').writeSecret('murri-account.bin', 'third');
  expect(open('third build').readSecret('murri-account.bin')).toBe('third');
  expect(raw('murri-account.bin.preserved')).toBe(theirs);
  expect(warnings[1]).toMatch(/^Could not decrypt murri-account.bin with this build's key; kept the existing file/);
});

test.each([
  ['token', true],
  ['v10abc', false],
  ['v11abc', false],
  ['\xff', false],
  ['\x01\x00\x00\x00\xd0\x8c\x9d\xdfrest', false],
  ['', false],
])('bytes %j are a plain secret: %s', (text, plain) => {
  expect(isLegacyPlaintextSecret(Buffer.from(text, 'latin1'))).toBe(plain);
});
