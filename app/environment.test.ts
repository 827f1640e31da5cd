import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { resolveUserDataPath } from '../core/user-data';
import { folderForOthers, videosFolder } from '../platform/system-folders';
import { applyBakedPublicConfig, loadEnvFile, loadPlainEnvFile } from './environment';

let folder: string;
let envFile: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavlo-env-'));
  envFile = join(folder, '.env');
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test('a .env file fills what is unset or empty, and nothing else', () => {
  writeFileSync(
    envFile,
    ['# A=1', 'no value', '=x', ' A = "a=b" # c', `B='b'`, `C='c"`, 'D="', 'SET=file', 'EMPTY="file"'].join('\r\n'),
  );
  const env = { SET: 'process', EMPTY: '' };
  loadEnvFile(envFile, env);
  loadEnvFile(join(folder, 'missing'), env);
  expect(env).toEqual({ A: '"a=b" # c', B: 'b', C: `'c"`, D: '', SET: 'process', EMPTY: 'file' });
  const plain = {};
  loadPlainEnvFile(envFile, plain);
  expect(plain).toMatchObject({ B: `'b'`, EMPTY: '"file"' });
});

test('uses the built-in addresses of the console only in an installed build', () => {
  const file = join(folder, 'public-config.json');
  writeFileSync(file, '{"supabaseUrl":" https://a.test ","adminUrl":"https://b.test","siteUrl":" ","velmoApiUrl":0}');
  const checkout = { SUPABASE_URL: '' };
  expect(applyBakedPublicConfig(checkout, { packaged: false, file })).toBe(true);
  expect(checkout).toEqual({ SUPABASE_URL: 'https://a.test' });
  const installed = { SUPABASE_URL: 'https://mine.test' };
  expect(applyBakedPublicConfig(installed, { packaged: true, file })).toBe(true);
  expect(installed).toEqual({ SUPABASE_URL: 'https://mine.test', ADMIN_URL: 'https://b.test' });
  writeFileSync(file, 'null');
  expect(applyBakedPublicConfig({}, { packaged: true, file })).toBe(false);
});

test("doesn't look for the services on this computer in an installed build without addresses", async () => {
  vi.doMock('../core/folders', async (original) => ({ ...(await original<object>()), isPackaged: true }));
  const { adminApiBase, adminWebUrl, requestJson, tavloAiBase } = await import('../account/account-service');
  for (const addressOf of [adminApiBase, adminWebUrl, tavloAiBase]) expect(addressOf({})).toBe('');
  await expect(requestJson(`${tavloAiBase({})}/v1/access`)).rejects.toThrow('could not be reached');
});

test.each([
  [true, {}, '/data/Tavlo'],
  [false, {}, '/data/Tavlo Dev'],
  [false, { TAVLO_SHARE_USER_DATA: 'YES ' }, '/data/Tavlo'],
  [false, { TAVLO_USER_DATA: '  ' }, '/data/Tavlo Dev'],
  [true, { TAVLO_USER_DATA: 'profiles/x' }, '/data/profiles/x'],
  [true, { TAVLO_USER_DATA: '/elsewhere' }, '/elsewhere'],
])('packaged %s with %j keeps its data in %s', (packaged, env, path) => {
  expect(resolveUserDataPath(packaged, '/data', env)).toBe(path);
});

test('the Videos folder is the one that the desktop names', () => {
  const given = { platform: 'linux', env: { XDG_CONFIG_HOME: folder }, home: '/home/ann' };
  expect(videosFolder(given)).toBe('/home/ann/Videos');
  writeFileSync(join(folder, 'user-dirs.dirs'), '# comment\nXDG_MUSIC_DIR="$HOME/M"\nXDG_VIDEOS_DIR="$HOME/Vidéos"\n');
  expect(videosFolder(given)).toBe('/home/ann/Vidéos');
  expect(folderForOthers('/data', given)).toBe('/home/ann/Downloads');
  writeFileSync(join(folder, 'user-dirs.dirs'), 'XDG_VIDEOS_DIR="$HOME/"\n');
  expect(videosFolder(given)).toBe('/home/ann/Videos');
});
