import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Account, createAccount } from '../account/account';
import { environmentFor, type LocalServices, startLocalServices } from '../tools/services';
import { createAiGate } from './ai-gate';
import { createLocalAiUsage } from './local-ai-usage';
import { enrichTranscript } from './service-notes';
import { createTavloAi } from './tavlo-ai';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-ai-'));
let services: LocalServices;
let account: Account;
let isOnline = true;
let workOffline = false;
let accountId = 'ann';
/** Signed in while the library of another user is still in use. */
let unboundUser = '';

beforeAll(async () => {
  const ports = { accountApi: 0, webConsole: 0, hostedAi: 0, hostedAuth: 0, modelHub: 0 };
  services = await startLocalServices({ folder: join(folder, 'services'), ports });
  await services.addPerson({ email: 'ann@tavlo.test', password: 'correct horse' });
  const environment = environmentFor(services);
  account = createAccount({ environment, nameFromUser: () => 'Ann', resolveMemberDisplayName: (name) => name });
  account.configure({ config: {}, loadSession: () => null, saveSession: () => ({ ok: true }) });
  await account.signInWithPassword('ann@tavlo.test', 'correct horse');
});
beforeEach(() => {
  services.calls.length = 0;
  isOnline = true;
  workOffline = false;
});
afterAll(async () => {
  await services.close();
  rmSync(folder, { recursive: true });
});

function open({ taskLimitMs, tavloAiOn = true }: { taskLimitMs?: number; tavloAiOn?: boolean } = {}) {
  let choices = { tavloAiOn, tavloAiOffToTell: false };
  const save = (given: object) => {
    choices = { ...choices, ...given };
    return choices as never;
  };
  const gate = createAiGate({ settings: () => ({ workOffline }), isOnline: () => isOnline });
  const usage = createLocalAiUsage({
    file: join(folder, 'local-ai-usage.json'),
    accountId: () => accountId,
    isOnline: () => isOnline,
    report: (events) => tavloAi.reportLocal(events),
  });
  const tavloAi = createTavloAi({
    gate,
    settings: () => choices,
    forAccount: () => ({ save, supply: save }),
    account,
    usage,
    isBound: (userId) => userId !== unboundUser,
    isPrivate: async () => false,
    taskLimitMs,
    environment: environmentFor(services),
  });
  return { ...tavloAi, ledger: usage };
}

const accessCalls = () => services.calls.filter(({ path }) => path.endsWith('/access')).map(({ service }) => service);

test("asks once a minute whether the service is on, and asks the account service if it can't be reached", async () => {
  const { access, setOptIn } = open();
  const recover = services.disturb({ service: 'hostedAi', path: '/v1/access', status: 503 });
  expect(await access()).toMatchObject({ enabled: true });
  await access();
  expect(accessCalls()).toEqual(['hostedAi', 'accountApi']);
  expect(await setOptIn(false)).toMatchObject({ enabled: false, reason: 'off' });
  recover();
  expect(await access({ fresh: true })).toMatchObject({ enabled: false });
});

test("doesn't switch anything on again if the service can't be asked", async () => {
  const { aiCall, readAccess, setOptIn } = open();
  await setOptIn(false);
  const recover = services.disturb({ path: '/v1/access', status: 400, answer: { error: 'Not now.' } });
  expect(await readAccess()).toBeNull();
  const off = { tavlo: null, tavloAccess: { enabled: false } };
  expect(await aiCall({ meetings: [] })).toMatchObject(off);
  // After a start nothing has been read yet, but the user's last choice is known.
  expect(await open({ tavloAiOn: false }).aiCall({ meetings: [] })).toMatchObject(off);
  expect((await open().aiCall({ meetings: [] })).tavlo).not.toBeNull();
  recover();
  await setOptIn(true);
});

test('a sign-in that the service no longer knows is renewed once', async () => {
  const { access, setOptIn } = open();
  const refused = { path: '/v1/access', status: 401, answer: { error: 'invalid session' } };
  services.disturb({ ...refused, times: 1 });
  expect(await access()).toMatchObject({ storesSummaries: false, enabled: true });
  expect(accessCalls()).toEqual(['hostedAi', 'hostedAi']);
  const recover = services.disturb(refused);
  await expect(setOptIn(true)).rejects.toThrow('Sign in again to use Tavlo AI.');
  recover();
});

test("switches the service off even if it doesn't answer, and tells it later", async () => {
  const recover = services.disturb({ path: '*', method: 'PATCH', status: 503 });
  const { aiCall, access, setOptIn } = open();
  expect(await setOptIn(false)).toMatchObject({ enabled: false });
  expect(await aiCall({ meetings: [] })).toMatchObject({ tavlo: null, tavloAccess: { enabled: false } });
  recover();
  expect(await open().access()).toMatchObject({ enabled: true });
  expect(await access({ fresh: true })).toMatchObject({ enabled: false });
  await vi.waitFor(async () => expect(await open().access()).toMatchObject({ enabled: false }));
  await setOptIn(true);
});

test('stays off if the service has answered an earlier question late', async () => {
  const { aiCall, readAccess, setOptIn } = open();
  const recover = services.disturb({ path: '/v1/access', method: 'GET', delayMs: 500 });
  const late = readAccess();
  await vi.waitFor(() => expect(accessCalls()).toHaveLength(1));
  await setOptIn(false);
  expect(await late).toMatchObject({ enabled: false });
  expect(await aiCall({ meetings: [] })).toMatchObject({ tavlo: null });
  recover();
  await setOptIn(true);
});

test('reports the work of on-device AI once there is a connection, separately for each account', async () => {
  const { ledger, usage } = open();
  const summary = { title: 'Budget', tags: ['budget'] };
  isOnline = false;
  ledger.recordLocalPath(summary, 'capture_summary', { durationMs: 45 * 60_000 });
  accountId = 'bob';
  ledger.record('summary_update', { durationMs: 45 * 60_000, chars: 1801 });
  // This work was begun before Bob signed in.
  ledger.record('title', { chars: 900, accountId: 'ann' });
  expect(ledger.pendingUnits()).toBe(3);
  accountId = 'ann';
  expect([ledger.pendingUnits(), await ledger.flush()]).toEqual([135 + 45 + 45 + 1, 0]);
  isOnline = true;
  expect(await usage()).toMatchObject({ used: 226, localPending: 226, remaining: 774 });
  expect([await ledger.flush(), await ledger.flush()]).toEqual([4, 0]);
  expect(await usage()).toMatchObject({ used: 226, localPending: 0, remaining: 774 });
  // What the service knows need not be kept here.
  const { events } = JSON.parse(readFileSync(join(folder, 'local-ai-usage.json'), 'utf8'));
  expect(events).toEqual([expect.objectContaining({ accountId: 'bob' })]);

  // After months of working offline, there are more events than the service accepts at once.
  const many = Array.from({ length: 6000 }, (_, id) => ({ ...events[0], id: `${events[0].id}-${id}`, accountId }));
  writeFileSync(join(folder, 'local-ai-usage.json'), JSON.stringify({ events: many }));
  expect([await ledger.flush(), ledger.pendingUnits()]).toEqual([6000, 0]);
});

const tasksAsked = () => services.calls.flatMap(({ path }) => path.match(/(?<=\/tasks\/).+/) ?? []);

test('waits only once for a silent service in a piece of work, and asks it again for the next', async () => {
  const { aiCall } = open({ taskLimitMs: 2_000 });
  const recover = services.disturb({ path: '/v1/tasks/*', silent: true });
  const { tavlo } = await aiCall({ meetings: [] });
  await expect(tavlo?.('capture_transcript', {})).rejects.toThrow('could not be reached');
  recover();
  await expect(tavlo?.('capture_summary', {})).rejects.toThrow('could not be reached');
  expect(tasksAsked()).toEqual(['capture_transcript']);
  expect(await (await aiCall({ meetings: [] })).tavlo?.('title', { transcript: 'The budget is approved.' })).toMatch(
    /budget/i,
  );
});

test('tidies a transcript only if that leaves time for the notes', async () => {
  const { tavlo } = await open().aiCall({ meetings: [] });
  const said = '[0:00] Ann: The budget is approved.\n\n';
  for (const times of [1, 4000]) {
    await enrichTranscript({ tavlo, task: 'capture_transcript', transcript: said.repeat(times), meta: {} });
  }
  expect(tasksAsked()).toEqual(['capture_transcript']);
});

test('stops waiting for a silent service if the user works offline or switches it off', async () => {
  const { aiCall, setOptIn } = open();
  const recover = services.disturb({ path: '/v1/tasks/*', silent: true });
  async function refusedAfter(decide: () => unknown) {
    services.calls.length = 0;
    const { tavlo } = await aiCall({ meetings: [] });
    const refusal = tavlo?.('title', {}).catch(({ code }) => code);
    await vi.waitFor(() => expect(tasksAsked()).toHaveLength(1));
    await decide();
    return refusal;
  }
  expect(await refusedAfter(() => setOptIn(false))).toBe('TAVLO_AI_OFF');
  await setOptIn(true);
  const goOffline = () => {
    workOffline = true;
  };
  expect(await refusedAfter(goOffline)).toBe('EXTERNAL_AI_BLOCKED');
  recover();
});

test('sends nothing more of a piece of work after the service was switched off elsewhere', async () => {
  const { tavlo } = await open().aiCall({ meetings: [] });
  const off = { status: 403, answer: { error: 'Tavlo AI is off.', code: 'tavlo_ai_off' } };
  services.disturb({ path: '/v1/tasks/capture_transcript', ...off, times: 1 });
  for (const task of ['capture_transcript', 'capture_summary', 'tags']) {
    await expect(tavlo?.(task, {})).rejects.toMatchObject({ code: 'TAVLO_AI_OFF', wasAsked: true });
  }
  expect(tasksAsked()).toEqual(['capture_transcript']);
});

test.each([
  ['capture_summary', 'notes', true],
  ['capture_summary', 'loop '.repeat(3_000), false],
  ['meeting_transcript', 'said '.repeat(30_000), true],
  ['meeting_summary', 'loop '.repeat(30_000), false],
  ['title', 'loop '.repeat(1_000), false],
])('as the answer to %s, "%.5s…" is accepted: %s', async (task, text, isTaken) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { tavlo } = await open().aiCall({ meetings: [] });
  services.disturb({ path: `/v1/tasks/${task}`, status: 200, answer: { text }, times: 1 });
  const transcript = task.startsWith('meeting') ? 'said '.repeat(30_000) : 'A few words.';
  const answer = await tavlo?.(task, { transcript }).catch(({ code }) => code);
  expect(answer).toBe(isTaken ? text.trim() : 'ANSWER_REFUSED');
});

test("doesn't send what one user has said in another user's name", async () => {
  await services.addPerson({ email: 'bob@tavlo.test', password: 'another horse' });
  const { tavlo } = await open().aiCall({ meetings: [] });
  await account.signInWithPassword('bob@tavlo.test', 'another horse');
  await expect(tavlo?.('capture_summary', {})).rejects.toMatchObject({ code: 'ACCOUNT_CHANGED' });
  expect(tasksAsked()).toEqual([]);
  unboundUser = account.signedInUserId();
  expect(await open().aiCall({ meetings: [] })).toEqual({ tavlo: null });
  expect(await open().reportLocal([])).toEqual({ signedIn: false, accepted: [] });
  await account.signInWithPassword('ann@tavlo.test', 'correct horse');
});

test("doesn't apply a user's choice about the service to another who has signed in meanwhile", async () => {
  await services.addPerson({ email: 'cleo@tavlo.test', password: 'third horse' });
  const { setOptIn, access } = open();
  const signIn = (name: string, password: string) => account.signInWithPassword(`${name}@tavlo.test`, password);
  await signIn('cleo', 'third horse');
  await setOptIn(false);
  await signIn('ann', 'correct horse');
  let answer = () => {};
  const until = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const recover = services.disturb({ service: 'accountApi', path: '/auth/refresh', until, times: 1 });
  services.calls.length = 0;
  const decided = setOptIn(true).catch(({ code }) => code);
  await vi.waitFor(() => expect(services.calls).toHaveLength(1));
  await signIn('cleo', 'third horse');
  answer();
  expect(await decided).toBe('ACCOUNT_CHANGED');
  recover();
  expect(await access({ fresh: true })).toMatchObject({ enabled: false });
  await signIn('ann', 'correct horse');
});
