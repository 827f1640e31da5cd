import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Account, createAccount } from '../../account/account';
import { workingFolder } from '../../core/working-folder';
import { isEncryptedFile } from '../../library/encryption/encrypted-container';
import type { Library } from '../../library/library';
import { meetingMediaIn } from '../../library/meeting-folders';
import type { RecordingView } from '../../library/recording-view';
import { localFileId } from '../../library/scanned-names';
import { readSidecar, writeSidecar } from '../../library/sidecar';
import type { StorageSettings } from '../../library/storage';
import { encryptLibrary } from '../../tests/encrypted-library';
import { makeMedia } from '../../tests/media';
import { startMeetings } from '../../tests/meetings';
import { sendFromPhone } from '../../tests/phone-sender';
import { environmentFor, type LocalServices, startLocalServices } from '../../tools/services';
import { createPhone } from './phone';
import { captureTitleAndStart, fileMetaFromHeader, labeledTranscript } from './phone-items';
import { parseFramed } from './phone-wire';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-phone-test-'));
const home = join(folder, 'library');
let services: LocalServices;
let account: Account;
let here: Awaited<ReturnType<typeof startMeetings>>;
let film: Buffer;
let accountId = 'ann';
let signedIn = 'ann';
let keyringIsOpen = true;
const shown: RecordingView[] = [];
const secrets = new Map<string, unknown>();

/** `userData` is the data folder of the computer. */
const openPhone = (userData = folder) =>
  createPhone({
    userData,
    secrets: {
      secretStorageReady: () => keyringIsOpen,
      readJsonSecret: (name) => (keyringIsOpen ? secrets.get(name) : undefined),
      writeJsonSecret: (name, value) => ({ ok: Boolean(secrets.set(name, value)) }),
    },
    account,
    accountHome: () => userData,
    settings: () => ({ localBucket: home }) as StorageSettings,
    libraryContext: () => ({ accountId, folder: home, generation: here.catalogue.generation() }),
    isBound: () => signedIn === accountId,
    catalogue: here.catalogue,
    library: { recordings: here.recordings } as Library,
    meetings: here.meetings,
    ownedFiles: encryptLibrary({ folder: userData, library: home }),
    isPrivateMode: () => inPrivate,
    showRecording: (view) => shown.push(view),
    onStatus: () => {},
  });
let inPrivate = false;
let phone: ReturnType<typeof openPhone>;

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  services = await startLocalServices({ folder: join(folder, 'services') });
  await services.addPerson({ email: 'ann@tavlo.test', password: 'correct horse' });
  for (const [name, value] of Object.entries(environmentFor(services))) vi.stubEnv(name, value);
  account = createAccount({ nameFromUser: ({ email }) => email, resolveMemberDisplayName: (name) => name });
  account.configure({ config: {}, loadSession: () => null, saveSession: () => ({ ok: true }) });
  await account.signInWithPassword('ann@tavlo.test', 'correct horse');
  mkdirSync(join(home, 'videos'), { recursive: true });
  here = await startMeetings({ folder, library: home });
  film = readFileSync(makeMedia(join(folder, 'film.mp4'), { seconds: 1 }));
  phone = openPhone();
  await phone.applyPhoneReceiver(true);
});
afterAll(async () => {
  await phone.applyPhoneReceiver(false);
  await here.close();
  await services.close();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

function send(sent: Omit<Parameters<typeof sendFromPhone>[0], 'port' | 'desktopId' | 'film'>) {
  const { port, id: desktopId } = phone.status();
  return sendFromPhone({ port, desktopId, film, ...sent });
}
const WAIT = { timeout: 20_000 };
const arriving = () => readdirSync(workingFolder()).filter((name) => name.startsWith('tavlo-phone-'));
const OK = '{"ok":true}\n';
const BAD_CODE = '{"ok":false,"error":"bad code"}\n';

test('pairs a phone only once, and stores what it sends only once', async () => {
  const { code } = phone.status();
  expect(await send({ code: code === '000000' ? '000001' : '000000' })).toBe(BAD_CODE);
  expect(await send({ keyFrom: code })).toBe(BAD_CODE);
  expect(await send({ code })).toBe(OK);
  expect(shown).toMatchObject([{ id: 'take_1', title: 'Walk', tags: ['From phone'], duration_ms: expect.any(Number) }]);
  expect(readdirSync(join(home, 'videos'))).toEqual(['take_1.json', 'take_1.mp4']);
  expect(readSidecar(join(home, 'videos', 'take_1.mp4'))).toMatchObject({ id: 'take_1', title: 'Walk' });

  // The program has been restarted since, and shows another code. The keyring opens late.
  await phone.applyPhoneReceiver(false);
  phone = openPhone();
  await phone.applyPhoneReceiver(true);
  keyringIsOpen = false;
  expect(await send({ keyFrom: code })).toBe(BAD_CODE);
  keyringIsOpen = true;
  expect(await send({ keyFrom: code })).toBe(OK);
  inPrivate = true;
  expect(await send({ keyFrom: code, id: '../../evil' })).toBe(OK);
  inPrivate = false;
  // Without a mark, it's decided when the recording is transcribed.
  const marks = await here.catalogue.all('SELECT is_private FROM recordings ORDER BY is_private');
  expect(marks).toEqual([{ is_private: null }, { is_private: 1 }]);
  expect(readdirSync(join(home, 'videos'))).toHaveLength(4);

  // Another account is in use, so the phone has to keep its recordings.
  accountId = 'bob';
  expect(await send({ keyFrom: code, id: 'take_2' })).toBe(BAD_CODE);
  accountId = 'ann';
});

test('stores a recording once and encrypts it, even if the program ended during an earlier attempt', async () => {
  const videos = join(home, 'videos');
  // What the earlier run has left, and what the library has noted about it. The phone got no answer, so it sends the
  // film again.
  writeFileSync(join(videos, 'ended.mp4'), film);
  writeSidecar(join(videos, 'ended.mp4'), { id: localFileId('videos/ended.mp4'), video_key: 'videos/ended.mp4' });
  // This one belongs to the user.
  writeFileSync(join(videos, 'own.mp4'), 'film');
  const { code } = phone.status();
  expect([await send({ code, id: 'ended' }), await send({ code, id: 'own' })]).toEqual([OK, OK]);
  const names = readdirSync(videos).filter((name) => /^(ended|own)/.test(name));
  expect(names).toEqual(['ended.json', 'ended.mp4', 'own-2.json', 'own-2.mp4', 'own.mp4']);
  expect(await here.recordings.getRecording('ended')).toMatchObject({ title: 'Walk', tags: ['From phone'] });

  // The phone sends a meeting, and the program ends before it has stored more than the sound.
  const meeting = { id: 'mtg_ended', title: 'Walk with Dana' };
  const storing = vi.spyOn(here.meetings, 'createMeeting').mockReturnValueOnce(new Promise(() => {}));
  void send({ code, ...meeting });
  await vi.waitFor(() => expect(storing).toHaveBeenCalled(), WAIT);
  for (const name of arriving()) rmSync(join(workingFolder(), name));
  await phone.applyPhoneReceiver(false);
  phone = openPhone();
  await phone.applyPhoneReceiver(true);
  expect(await send({ keyFrom: code, ...meeting })).toBe(OK);
  const isStored = ({ id, title }: { id: string; title: string }) => id === meeting.id || /Walk.with/.test(title);
  expect((await here.ask.listMeetings()).filter(isStored)).toMatchObject([{ ...meeting, tags: ['From phone'] }]);

  // It ended again before the recording was encrypted.
  const stored = join(videos, 'ended.mp4');
  writeFileSync(stored, film);
  expect(await send({ keyFrom: code, id: 'ended' })).toBe(OK);
  expect(isEncryptedFile(stored)).toBe(true);
});

test("keeps nothing that was changed or cut off on its way, and doesn't confirm it to the phone", async () => {
  const { code } = phone.status();
  const before = readdirSync(join(home, 'videos'));
  const changed = (body: Buffer) => Buffer.concat([body.subarray(0, -1), Buffer.from([(body.at(-1) ?? 0) ^ 1])]);
  expect(await send({ code, id: 'changed', change: changed })).toBe('');
  expect(await send({ code, id: 'cut', change: (body) => body.subarray(0, 900) })).toContain('truncated');
  expect(await send({ code, id: 'short', change: () => Buffer.alloc(0) })).toContain('truncated');
  expect(readdirSync(join(home, 'videos'))).toEqual(before);
  await expect.poll(arriving, WAIT).toEqual([]);
});

test('stores a recording for the account to which the phone has sent it, or leaves it on the phone', async () => {
  const { code } = phone.status();
  const before = readdirSync(join(home, 'videos'));
  const becomeBob = async () => {
    await expect.poll(arriving, WAIT).toHaveLength(1);
    accountId = 'bob';
  };
  expect(await send({ code, id: 'for_ann', meanwhile: becomeBob })).toBe('');
  // If nobody is signed in, the phone must not be told to pair again.
  accountId = '';
  expect(await send({ keyFrom: code, id: 'for_ann' })).toBe('');
  expect(readdirSync(join(home, 'videos'))).toEqual(before);
  accountId = 'ann';
  expect(await send({ keyFrom: code, id: 'for_ann' })).toBe(OK);
});

test("makes no folder for a meeting in another account's library", async () => {
  const { findView } = here.meetings;
  // Another account comes into use while the length of the sound is being measured.
  const looking = vi.spyOn(here.meetings, 'findView').mockImplementation(async (...meeting) => {
    const found = await findView(...meeting);
    setImmediate(() => {
      accountId = 'bob';
    });
    return found;
  });
  const making = vi.spyOn(here.meetings, 'newFolder');
  expect(await send({ code: phone.status().code, id: 'mtg_for_ann' })).toBe('');
  expect(making).not.toHaveBeenCalled();
  looking.mockRestore();
  accountId = 'ann';
});

test('meetings that arrive at the same moment keep their own sound', async () => {
  const { code } = phone.status();
  const ids = ['mtg_1', 'mtg_2', 'mtg_3', 'mtg_4', 'mtg_5'];
  expect(await Promise.all(ids.map((id) => send({ code, id })))).toEqual(ids.map(() => OK));
  const views = await Promise.all(ids.map((id) => here.meetings.findView(id)));
  expect(new Set(views.map((view) => meetingMediaIn(view?.folder_path ?? ''))).size).toBe(5);
});

test('restores a lost file if the phone sends it again, and keeps what the user has made of it', async () => {
  const { code } = phone.status();
  const again = async (id: string, lost: () => Promise<string>) => {
    expect(await send({ code, id })).toBe(OK);
    rmSync(await lost(), { recursive: true });
    expect(await send({ code, id })).toBe(OK);
  };
  await again('lost', async () => {
    const view = await here.recordings.updateRecording('lost', { title: 'Harbour' });
    return view?.video_path ?? '';
  });
  expect(await here.recordings.getRecording('lost')).toMatchObject({
    title: 'Harbour',
    video_key: 'videos/lost.mp4',
    size_bytes: expect.toSatisfy((bytes: number) => bytes >= film.length),
  });
  const folderOf = async () => (await here.meetings.findView('mtg_lost'))?.folder_path ?? '';
  await again('mtg_lost', async () => {
    await here.ask.updateMeeting('mtg_lost', { notes: 'Ask Omar.' });
    return meetingMediaIn(await folderOf());
  });
  expect(meetingMediaIn(await folderOf())).toMatch(/video.mp4$/);
  await again('mtg_lost', folderOf);
  expect(meetingMediaIn(await folderOf())).toMatch(/video.mp4$/);
  expect(await here.meetings.findView('mtg_lost')).toMatchObject({ title: 'Walk', notes: 'Ask Omar.' });
});

test.each([
  ['{"bytes":3}', null],
  ['{"bytes":3}\nab', { header: { bytes: 3 }, body: 'ab', missing: 1 }],
  ['{"bytes":3}\nabcde', { header: { bytes: 3 }, body: 'abc', missing: 0 }],
  ['{"bytes":-1}\n', { error: 'bad header' }],
  ['[3]\nabc', { error: 'bad header' }],
  ['GET / HTTP/1.1\r\n', { error: 'bad header' }],
])('parses what has arrived of a transfer: %j', (received, expected) => {
  const framed = parseFramed(Buffer.from(received));
  const read = framed && 'body' in framed ? { ...framed, body: framed.body.toString() } : framed;
  if (expected) expect(read).toMatchObject(expected);
  else expect(read).toBeNull();
});

test("only searches a long header for the values that it needs, and doesn't parse it for strangers", () => {
  const headerFacts = (line: string) => {
    const framed = parseFramed(Buffer.from(`${line}\n`));
    return framed && 'header' in framed ? framed.header : null;
  };
  const facts = { deviceId: 'pixel', code: '012345', bytes: 1200, id: 'a"b', fileName: 'Café.mp4' };
  const transcript = 'He said "bytes": 7 and "code": "999999". '.repeat(4000);
  expect(headerFacts(JSON.stringify({ transcript, ...facts, notes: '' }))).toEqual(facts);
  expect(headerFacts(`{"bytes":5,"x":[${'{},'.repeat(30_000)}`)).toEqual({ bytes: 5 });
  expect(headerFacts(JSON.stringify({ transcript }))).toBeNull();
});

test("idle connections don't keep phones away", async () => {
  const { port, code } = phone.status();
  const idle = Array.from({ length: 12 }, () => connect(port, '127.0.0.1').on('error', () => {}));
  await Promise.all(idle.map((socket) => once(socket, 'connect')));
  expect(await send({ code })).toBe(OK);
  for (const socket of idle) socket.destroy();
});

const add = (recordingId: string, more = {}) =>
  services.addPhoneRecording('ann@tavlo.test', { recordingId, contentType: 'video/mp4', ...more }, film);

test('gets recordings from the account only once, even deleted ones, and continues after a failure', async () => {
  await send({ code: phone.status().code, id: 'both_ways' });
  await here.recordings.deleteRecording('both_ways');
  add('both_ways');
  add('cloud_1', { title: 'Harbour' });
  add('mtg_7', {
    kind: 'capture',
    title: 'Standup',
    speakers: [{ speaker: 'Omar', text: 'Done.' }, { text: 'Good.' }],
  });
  const end = services.disturb({ path: '/me/mobile/library/cloud_1/download', status: 500, answer: {} });
  const pulled = async (id: string) => here.catalogue.get('SELECT id FROM recordings WHERE id = ?', [id]);
  const pull = async () => {
    const looks = services.calls.length;
    openPhone().libraryOpened();
    await expect.poll(() => services.calls.length, WAIT).toBeGreaterThan(looks + 1);
  };
  await pull();
  expect(await pulled('cloud_1')).toBeNull();
  end();
  await pull();
  await expect.poll(() => pulled('cloud_1'), WAIT).toMatchObject({ id: 'cloud_1' });
  await expect
    .poll(() => here.meetings.findView('mtg_7'), WAIT)
    .toMatchObject({ title: 'Standup', transcript: 'Omar: Done.\n\nGood.' });

  await here.recordings.deleteRecording('cloud_1');
  await pull();
  // Another user has signed in, but the library of the previous one is still in use.
  add('of_bob');
  signedIn = 'bob';
  openPhone().libraryOpened();
  await new Promise((later) => setTimeout(later, 300));
  signedIn = 'ann';
  for (const id of ['cloud_1', 'both_ways', 'of_bob']) expect(await pulled(id)).toBeNull();
});

test('on another computer, downloads nothing that the library already has or that was deleted from it', async () => {
  const films = () => readdirSync(join(home, 'videos')).filter((name) => name.endsWith('.mp4'));
  const before = films();
  add('take_1');
  add('new');
  await here.close();
  const computer = join(folder, 'other');
  mkdirSync(computer);
  here = await startMeetings({ folder: computer, library: home });
  openPhone(computer).libraryOpened();
  await expect.poll(films, WAIT).toContain('new.mp4');
  expect(films().filter((name) => !before.includes(name))).toEqual(['new.mp4', 'of_bob.mp4']);
});

test('downloads nothing from the account while the drive of the library is away', async () => {
  add('for_later');
  const away = join(folder, 'away');
  renameSync(home, away);
  const before = services.calls.length;
  const calls = () => services.calls.slice(before).map(({ path }) => path);
  openPhone().libraryOpened();
  await expect.poll(calls, WAIT).not.toEqual([]);
  await new Promise((later) => setTimeout(later, 1000));
  renameSync(away, home);
  expect(calls().filter((path) => path.startsWith('/objects/'))).toEqual([]);
  openPhone().libraryOpened();
  await expect.poll(() => readdirSync(join(home, 'videos')), WAIT).toContain('for_later.mp4');
});

test.each([
  ['Capture 2026-03-12 10:30', 20 * 60_000, 'Capture 2026-03-12 10:25'],
  ['Capture 2026-03-12 10:30', 30_000, 'Capture 2026-03-12 10:30'],
  ['Harbour', 20 * 60_000, 'Harbour'],
  ['', 0, 'From phone'],
])('"%s", which took %i ms and ended at 10:45, is called "%s"', (title, durationMs, expected) => {
  const recordedAt = new Date('2026-03-12T10:45:00').toISOString();
  const meta = fileMetaFromHeader({ title, durationMs, recordedAt }, '/film.mp4');
  expect(captureTitleAndStart(meta).title).toBe(expected);
  expect(labeledTranscript(meta)).toBe('');
});
