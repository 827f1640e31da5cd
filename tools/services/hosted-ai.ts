/*
 * Answers requests about a person's AI setting, text tasks and usage for the month. Each route
 * turns the bearer token into a person through the sessions. The handlers then read or change that
 * person's record in place and save the records after a change. Uses are kept on the person in two
 * maps, one for hosted tasks and one for local use, and are added up only when the usage is
 * requested.
 */
import { type Call, Refusal, type Route } from './http';
import type { Person, Records } from './records';
import type { Sessions } from './sessions';
import { TASKS } from './written-by-rules';

export function describeAiAccess({ usesHostedAi }: Person) {
  return { enabled: usesHostedAi, reason: usesHostedAi ? 'opt_in' : 'off', storesSummaries: false };
}

export async function changeAiAccess(call: Call, person: Person, records: Records) {
  // Only a literal `true` turns the setting on. A missing field or the text "true" turns it off.
  person.usesHostedAi = (await call.json()).optIn === true;
  records.save();
  return { json: describeAiAccess(person) };
}

const MONTHLY_UNITS = 1000;

function describeUsage({ localAiUse = {}, hostedAiUse = {} }: Person) {
  const month = new Date().toISOString().slice(0, 7);
  // ISO times start with the year and month, so comparing the beginning selects this month's uses,
  // counted in UTC.
  const unitsIn = (use: typeof localAiUse) =>
    Object.values(use).reduce((sum, { units, at }) => (at.startsWith(month) ? sum + units : sum), 0);
  const localUsed = unitsIn(localAiUse);
  // `used` includes the local share: 3 hosted and 2 local units give `used` 5 and `localUsed` 2.
  return { allowance: MONTHLY_UNITS, used: unitsIn(hostedAiUse) + localUsed, localUsed };
}

/** Runs a task. If the same request is sent again, it gets an answer again, but only counts once. */
async function runTask(call: Call, person: Person, records: Records) {
  const task = TASKS[call.params.task ?? ''];
  if (!task) throw new Refusal(404, 'There is no such task.');
  if (!person.usesHostedAi) {
    const error = 'Tavlo AI is off. Turn it on in Settings.';
    throw new Refusal(403, error, { error, code: 'tavlo_ai_off' });
  }
  // The task runs before its use is noted, so an unreadable body or a failing task costs no units.
  const text = task(await call.json());
  const use = { units: 1, at: new Date().toISOString() };
  person.hostedAiUse = { ...person.hostedAiUse, [call.header('idempotency-key')]: use };
  records.save();
  return { json: { text } };
}

type UsageEvent = { id: string; billedUnits: number; createdAt: string };

async function noteLocalUse(call: Call, person: Person, records: Records) {
  const events = ((await call.json()).events ?? []) as UsageEvent[];
  // Keyed by event ID, so an event that is reported twice replaces its earlier entry instead of
  // adding to the sum.
  const noted = events.map(({ id, billedUnits, createdAt }) => [id, { units: billedUnits, at: createdAt }]);
  person.localAiUse = { ...person.localAiUse, ...Object.fromEntries(noted) };
  records.save();
  return { json: { accepted: events.map(({ id }) => id) } };
}

/** The hosted AI service. */
export function hostedAiRoutes({ records, sessions }: { records: Records; sessions: Sessions }): Route[] {
  return [
    ['GET', '/v1/access', (call) => ({ json: describeAiAccess(sessions.bearer(call).person) })],
    ['PATCH', '/v1/access', (call) => changeAiAccess(call, sessions.bearer(call).person, records)],
    ['POST', '/v1/tasks/:task', (call) => runTask(call, sessions.bearer(call).person, records)],
    ['GET', '/v1/usage', (call) => ({ json: describeUsage(sessions.bearer(call).person) })],
    ['POST', '/v1/usage/local', (call) => noteLocalUse(call, sessions.bearer(call).person, records)],
  ];
}
