import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createAccount } from '../account/account';
import { createAdTopics } from '../ads/ad-topics';
import { type Ai, createAi } from '../ai/ai';
import { createAiGate } from '../ai/ai-gate';
import { NO_ENGINE_NOTE } from '../ai/ai-privacy';
import { quickSummary } from '../ai/quick-summary';
import { createSearchModelFiles } from '../ai/search-model-files';
import { OFFLINE_AI_NOT_READY } from '../ai/user-facing-error';
import type { Settings } from '../core/settings-values';
import type { LocalRunner } from '../summarise/runner/local-runner';
import { environmentFor, type LocalServices, startLocalServices } from '../tools/services';
import { makeMedia } from './media';
import { startMeetings } from './meetings';
import { startPostgres } from './postgres';

/** Every sentence of a private recording contains one of these words. */
const SECRET = /budget|Dana/i;
const TALK = '[0:00] Speaker 1: The budget is approved.\n\n[0:05] Speaker 2: Dana will send the report on Friday.';

const IN_THE_OPEN = { workOffline: false, tavloAiOn: true };
const OFFLINE = { ...IN_THE_OPEN, workOffline: true };
const AI_OFF = { ...IN_THE_OPEN, tavloAiOn: false };

const samples = mkdtempSync(join(tmpdir(), 'tavlo-private-'));
let services: LocalServices;
let account: ReturnType<typeof createAccount>;
let film: Buffer;
let talk: Buffer;
/** Everything that was sent to any address. */
let sent: string[];
let settings: typeof IN_THE_OPEN;
let folder: string;
let here: Awaited<ReturnType<typeof start>>;

beforeAll(async () => {
  services = await startLocalServices({ folder: join(samples, 'services') });
  await services.addPerson({ email: 'ann@tavlo.test', password: 'correct horse' });
  for (const [name, value] of Object.entries(environmentFor(services))) vi.stubEnv(name, value);
  account = createAccount({ nameFromUser: ({ email }) => email, resolveMemberDisplayName: (name) => name });
  account.configure({ config: {}, loadSession: () => null, saveSession: () => ({ ok: true }) });
  await account.signInWithPassword('ann@tavlo.test', 'correct horse');
  film = readFileSync(makeMedia(join(samples, 'film.webm'), { streamed: true }));
  const spoken = [{ text: 'The budget is approved. Dana will send the report on Friday.' }];
  talk = readFileSync(makeMedia(join(samples, 'talk.webm'), { picture: false, streamed: true, spoken }));
});
afterAll(async () => {
  await services.close();
  vi.unstubAllEnvs();
  rmSync(samples, { recursive: true });
});
beforeEach(async () => {
  for (const tell of ['log', 'info', 'warn'] as const) vi.spyOn(console, tell).mockReturnValue();
  const { fetch } = globalThis;
  sent = [];
  vi.spyOn(globalThis, 'fetch').mockImplementation((address, request) => {
    sent.push(`${address} ${request?.body ?? ''}`);
    return fetch(address, request);
  });
  settings = IN_THE_OPEN;
  folder = mkdtempSync(join(tmpdir(), 'tavlo-private-'));
  mkdirSync(join(folder, 'library'));
  here = await start();
});
afterEach(async () => {
  await here.close();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** Connects captures, meetings and AI like the program does, but without a model on this computer. */
async function start(postgresUrl = '') {
  let ai: Ai;
  const places = {
    folder,
    library: join(folder, 'library'),
    postgresUrl,
    tavloAi: async (id: string) => (await ai.aiCall({ recording: id })).tavlo,
  };
  const started = await startMeetings(places, {
    settings: () => settings,
    aiCall: (about) => ai.aiCall(about),
    writeNotes: (request) => ai.writeNotes(request),
    reviseNotes: (request) => ai.reviseNotes(request),
    requireService: () => ai.requireService(),
    writer: (isPrivate) => ai.writer(isPrivate),
    mayWrite: () => ai.mayWrite(),
  });
  const { catalogue, recordings, meetings, libraryContext } = started;
  const current = () => ({ ...settings, activeWorkspaceOrgId: null }) as Settings;
  ai = createAi({
    userData: folder,
    settings: current,
    forAccount: () => ({ save: current, supply: current }) as never,
    gate: createAiGate({ settings: current, isOnline: () => true }),
    account,
    library: { catalogue, recordings, libraryContext, isBound: () => true },
    textModels: {
      runner: { availableRunner: async () => null, pickModel: () => null } as unknown as LocalRunner,
      ensureDefaultModel: () => {},
    },
    searchModelFiles: createSearchModelFiles({ userData: folder, testModels: '' }),
    threads: () => 1,
    listAskableMeetings: meetings.listAskableMeetings,
    isPrivateMeeting: meetings.isPrivate,
    captureWatch: { isCapturing: () => false, whenNoCapture: async () => {} },
    localName: async () => 'Ann',
    followAccess: (asked) => asked,
    mainWindow: () => null,
    push: () => {},
    showRecording: () => {},
    recordingSummarised: () => {},
  });
  const topics = createAdTopics({ ...recordings, ...ai, libraryContext, getRunner: async () => null });
  return { ...started, ai, topics };
}
type Program = Awaited<ReturnType<typeof start>>;

const settled = () => vi.waitFor(() => expect(here.recordings.work.news().size).toBe(0), 30_000);

/** Changes the privacy settings like the settings page does. */
function choose(choice: typeof settings) {
  settings = choice;
  here.store.running.followPrivacy();
}

// --- How something becomes private -----------------------------------------------------------------------------------

const beginFilm = async ({ store, asking }: Program) => {
  const { id } = await store.running.beginRecording(asking());
  await store.running.appendChunk(id, film);
  return id;
};
const endFilm = (id: string) => here.store.finishRecording({ id, durationMs: 1_000, title: 'Recording' });

async function filmWhile(choice: typeof settings) {
  choose(choice);
  await endFilm(await beginFilm(here));
}

async function forAi() {
  choose(OFFLINE);
  const { id } = await here.store.aiCaptures.createAiCaptureSession(here.asking());
  await here.store.running.appendChunk(id, talk);
  await here.store.finishAiRecording({ id, durationMs: 1_000 });
}

async function meeting(duringIt: () => void, about = {}) {
  const { id } = await here.ask.beginMeetingRecording(about);
  await here.store.running.appendChunk(id, talk);
  duringIt();
  await here.ask.finishMeetingRecording({ id, durationMs: 4_000 });
  choose(IN_THE_OPEN);
  await here.meetings.whenProcessed();
}

/**
 * Creates a meeting whose processing was interrupted by an update. The earlier version hasn't saved that the meeting is
 * private. The current version continues the processing, and the user leaves private mode meanwhile.
 */
async function cutOffByUpdate() {
  choose(OFFLINE);
  // A meeting this short could be ready before the program ends, so its notes are never finished.
  vi.spyOn(here.ai, 'writeNotes').mockReturnValue(new Promise(() => {}));
  const { id } = await here.ask.beginMeetingRecording({});
  await here.store.running.appendChunk(id, talk);
  const { folder_path } = (await here.ask.finishMeetingRecording({ id, durationMs: 4_000 })) ?? {};
  await restart();
  await here.catalogue.run('UPDATE meetings SET is_private = NULL', []);
  const beside = join(String(folder_path), 'meeting.json');
  const { private: _, ...described } = JSON.parse(readFileSync(beside, 'utf8'));
  writeFileSync(beside, JSON.stringify(described));
  const takenUp = vi.spyOn(here.store.running.sessions, 'set');
  here.recordings.work.resume();
  await vi.waitFor(() => expect(takenUp).toHaveBeenCalledWith(id, expect.anything()), { interval: 1 });
  choose(IN_THE_OPEN);
  await here.meetings.whenProcessed();
}

/** Adds a meeting. If it has a transcript, its summary begins with the quick summary. */
function addMeeting(id: string, is_private: number | null, transcript: string, summary = '') {
  const { meetings, libraryContext } = here;
  const about = { created_at: '2026-04-01T10:00:00Z', folder_path: join(folder, 'library', 'Meetings', id) };
  const quick = transcript && quickSummary('meeting', { transcript, segments: [], meta: {} });
  const texts = { transcript, summary: `${quick}\n${summary}` };
  return meetings.createMeeting(libraryContext(), { id, title: id, ...about, is_private, ...texts });
}

/** Creates a film whose row and side file look as if an earlier version had written them. */
async function earlier(summary: string) {
  await endFilm(await beginFilm(here));
  const [row] = await here.catalogue.all<{ id: string; video_path: string }>('SELECT id, video_path FROM recordings');
  const beside = `${row?.video_path.slice(0, -'.webm'.length)}.json`;
  const { private: _, ...described } = JSON.parse(readFileSync(beside, 'utf8'));
  writeFileSync(beside, JSON.stringify(described));
  const change = `UPDATE recordings SET is_private = NULL, transcript = ?, ai_notes = ?, tags = '["local"]'`;
  await here.catalogue.run(change, [TALK, summary]);
  await here.recordings.noteEarlierPrivacy();
}

const QUICK = quickSummary('capture', { transcript: TALK, segments: [{ text: 'The budget.' }] as never, meta: {} });

const ORIGINS: [how: string, record: () => Promise<unknown>][] = [
  ['a screen recording, made while working offline', () => filmWhile(OFFLINE)],
  ['a screen recording, made with Tavlo AI off', () => filmWhile(AI_OFF)],
  [
    'a screen recording that was private for a moment',
    async () => {
      const id = await beginFilm(here);
      choose(OFFLINE);
      choose(IN_THE_OPEN);
      await endFilm(id);
    },
  ],
  [
    'a screen recording that was cut off by a crash after leaving private mode',
    async () => {
      const id = await beginFilm(here);
      choose(AI_OFF);
      choose(IN_THE_OPEN);
      await vi.waitFor(() => expect(existsSync(join(folder, 'staging', `rec-${id}`, 'private'))).toBe(true));
      await here.close();
      here = await start();
      await here.store.ends.recoverLeftovers();
    },
  ],
  ['a capture for AI', forAi],
  [
    'a recording of an earlier version that waits for on-device AI',
    () => earlier(`${QUICK}\n\n_${OFFLINE_AI_NOT_READY}_`),
  ],
  ['a recording of an earlier version, made with Tavlo AI off', () => earlier(`${QUICK}\n\n${NO_ENGINE_NOTE}`)],
  ['a recording of an earlier version with on-device notes', () => earlier('## Summary\n\n- The budget is approved.')],
  [
    'a meeting of an earlier version whose on-device summary failed',
    () => addMeeting('earlier', null, TALK, '_On-device AI stopped unexpectedly. Try again in a moment._'),
  ],
  [
    'a meeting',
    async () => {
      choose(OFFLINE);
      await meeting(() => {});
    },
  ],
  ['a meeting whose last moment was private', () => meeting(() => choose(AI_OFF))],
  ['a meeting of an earlier version that was cut off by the update', cutOffByUpdate],
];

// --- What happens to it afterwards -----------------------------------------------------------------------------------

async function restart() {
  await here.close();
  here = await start();
}

async function newComputer() {
  await here.close();
  const before = folder;
  folder = mkdtempSync(join(tmpdir(), 'tavlo-private-'));
  renameSync(join(before, 'library'), join(folder, 'library'));
  rmSync(before, { recursive: true });
  here = await start();
}

const SINCE: [what: string, happen: () => Promise<unknown>][] = [
  ['after leaving private mode', async () => choose(IN_THE_OPEN)],
  ['after a restart', restart],
  [
    'after somebody else has used the computer',
    async () => {
      here.useAccount('bob');
      here.useAccount('ann');
    },
  ],
  ['on a new computer, without the catalogue', newComputer],
];

// --- All requests to the hosted AI -----------------------------------------------------------------------------------

async function askForRecording(id: string) {
  const { recordings, ai, topics, libraryContext } = here;
  // Adds the transcript, or restores it if it was lost.
  await recordings.changeRecording(libraryContext(), id, () => ({ transcript: TALK }));
  ai.summariseRecording(id);
  await settled();
  await recordings.suggestRecordingTags(id);
  await ai.requests.reviseCaptureSummary(id, 'Omar will call.');
  const row = await recordings.storedRow(id);
  if (row) await topics.classifyAndStore(row, { withModel: true });
  // Tags that the user has set would be sent along with requests about other recordings.
  await recordings.updateRecording(id, { tags: ['Budget'] });
}

async function askForMeeting(id: string) {
  const { requests } = here.meetings;
  for (const hint of [{}, { byUser: true }, { attendees: ['Omar'] }]) await requests.generateMeetingSummary(id, hint);
  await requests.reviseMeetingSummary(id, 'Omar will call.');
  await requests.updateMeeting(id, { tags: ['Budget'] });
}

/** Also uses a recording that isn't private, to check that requests do reach the service. */
async function askForAnother() {
  const { recordings, ai, libraryContext } = here;
  const id = `fence-${sent.length}`;
  await recordings.addRecording(libraryContext(), { id, is_private: 0, transcript: 'Omar: I will paint the fence.' });
  ai.summariseRecording(id);
  await settled();
  await recordings.suggestRecordingTags(id);
}

test.each(ORIGINS)('sends nothing by itself of %s', async (_how, record) => {
  await record();
  for (const [what, happen] of SINCE) {
    await happen();
    here.recordings.work.resume();
    const [recorded, meetings] = [await here.recordings.listRecordings(), await here.ask.listMeetings()];
    const mine = recorded.filter(({ id }) => !id.startsWith('fence'));
    expect(mine.length + meetings.length, what).toBe(1);
    for (const { id } of mine) await askForRecording(id);
    for (const { id } of meetings) await askForMeeting(id);
    await here.ai.requests.meetingAsk('What happens on Friday?');
    await askForAnother();
    await settled();
    expect(
      sent.filter((text) => SECRET.test(text)),
      what,
    ).toEqual([]);
    expect(
      sent.some((text) => text.includes('fence')),
      what,
    ).toBe(true);
  }
});

test.each([
  ['', ''],
  [', even after editing the quick summary', 'I was there. '],
])('sends a private recording when the user clicks%s, and treats it like any other from then on', async (_, added) => {
  await filmWhile(OFFLINE);
  const [{ id = '' } = {}] = await here.recordings.listRecordings();
  await askForRecording(id);
  const quick = await here.recordings.loadAiNotes(id);
  await here.recordings.saveAiNotes(id, quick.replace('The budget', `${added}The budget`));
  const { summariseWithTavloAi } = here.ai.requests;
  await expect(summariseWithTavloAi(id)).rejects.toThrow('Work offline is on.');
  expect(await here.recordings.getRecording(id)).toMatchObject({ is_private: true });

  choose(IN_THE_OPEN);
  expect(await summariseWithTavloAi(id)).toMatchObject({ is_private: false, summary_pending: true });
  await settled();
  expect(await here.recordings.loadAiNotes(id)).toContain('- Send the report — Dana');
  await newComputer();
  sent = [];
  await here.recordings.changeRecording(here.libraryContext(), id, () => ({ transcript: TALK }));
  await here.recordings.suggestRecordingTags(id);
  expect(sent.join()).toMatch(SECRET);
});

test.each([
  ['whose page was only opened in private mode', OFFLINE, null, false],
  ['whose notes were opened in private mode, but written after leaving it', OFFLINE, IN_THE_OPEN, false],
  ['whose notes were written in private mode', IN_THE_OPEN, OFFLINE, true],
])('decides by the notes whether a meeting is private: one %s', async (_how, opened, written, isPrivate) => {
  const event = { calendarEventId: 'weekly' };
  choose(opened);
  const { id } = await here.ask.createMeetingNotes(event);
  if (written) {
    choose(written);
    await here.ask.updateMeeting(id, { notes: 'Cut the budget.' });
  }
  choose(IN_THE_OPEN);
  await meeting(() => {}, event);
  expect(await here.ask.listMeetings()).toMatchObject([{ id, has_transcript: true }]);
  expect(await here.ask.getMeeting(id)).toMatchObject({ is_private: isPrivate });
  expect(SECRET.test(sent.join())).toBe(!isPrivate);
});

test('leaves private meetings out of questions and says so, until the user has them sent', async () => {
  const { meetings, ai } = here;
  await addMeeting('open', 0, 'Omar: I will paint the fence on Friday.');
  await addMeeting('secret', 1, TALK);
  const question = 'What happens on Friday?';
  const { answer, sources, leftOut } = await ai.requests.meetingAsk(question, 'secret');
  expect([sources.map(({ id }) => id), leftOut]).toEqual([['open'], true]);
  expect(answer).toContain('fence');
  expect(sent.join()).not.toMatch(SECRET);

  const { generateMeetingSummary } = meetings.requests;
  expect(await generateMeetingSummary('secret', { byUser: true })).toMatchObject({ is_private: true });
  expect(sent.join()).not.toMatch(SECRET);
  const given = await generateMeetingSummary('secret', { byUser: true, withTavloAi: true });
  expect(given).toMatchObject({
    is_private: false,
    summary: expect.stringContaining('- Send the report on Friday — Dana'),
  });
  expect((await ai.requests.meetingAsk(question)).leftOut).toBeUndefined();
});

test('never sends the tasks of a private meeting with a question, even if its notes had no more room', async () => {
  const notes = (text: string, task: string) => `## Summary\n\n${text.repeat(120)}\n\n## Action items\n\n- ${task}`;
  for (const id of 'abcdefg') await addMeeting(id, 0, '', notes('The fence, Friday. ', 'Omar: Paint'));
  await addMeeting('secret', 1, '', notes('Friday. And so on, and so on. ', 'Dana: Cut the budget'));
  const { leftOut } = await here.ai.requests.meetingAsk('What happens on Friday?');
  expect(sent.join()).toContain('fence');
  expect(sent.join()).not.toMatch(SECRET);
  expect(leftOut).toBe(true);
});

test('keeps recordings private on other computers with the same catalogue', async () => {
  const server = await startPostgres();
  onTestFinished(server.remove);
  const address = await server.newDatabase('shared');
  await here.close();
  here = await start(address);
  await filmWhile(AI_OFF);
  const [{ id = '' } = {}] = await here.recordings.listRecordings();
  await here.recordings.changeRecording(here.libraryContext(), id, () => ({ transcript: TALK }));
  await addMeeting('secret', 1, TALK);
  await addMeeting('prepared', 1, TALK);
  choose(IN_THE_OPEN);
  await here.close();
  rmSync(folder, { recursive: true });
  // Before the meeting, the user has written notes for it on this computer, and not in private.
  const notes = join(folder, 'library', 'Meetings', 'prepared');
  mkdirSync(notes, { recursive: true });
  writeFileSync(join(notes, 'meeting.json'), '{"id":"prepared","notes_only":true,"private":false}');
  here = await start(address);
  await askForRecording(id);
  const clicked = here.meetings.requests.generateMeetingSummary('secret', { byUser: true, withTavloAi: true });
  await expect(clicked).rejects.toThrow('This meeting is on another computer.');
  await askForMeeting('prepared');
  await here.ai.requests.meetingAsk('What happens on Friday?');
  await askForAnother();
  expect(sent.join()).toContain('fence');
  expect(sent.join()).not.toMatch(SECRET);
});
