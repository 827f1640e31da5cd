import type { Call, Route } from './http';
import type { Person, Records } from './records';
import type { Sessions } from './sessions';

export function describeAiAccess({ usesHostedAi }: Person) {
  return { enabled: usesHostedAi, reason: usesHostedAi ? 'opt_in' : 'off', storesSummaries: false };
}

export async function changeAiAccess(call: Call, person: Person, records: Records) {
  person.usesHostedAi = (await call.json()).optIn === true;
  records.save();
  return { json: describeAiAccess(person) };
}

const MONTHLY_UNITS = 1000;

function describeUsage({ localAiUse = {} }: Person) {
  const month = new Date().toISOString().slice(0, 7);
  const events = Object.values(localAiUse).filter(({ at }) => at.startsWith(month));
  const localUsed = events.reduce((sum, { units }) => sum + units, 0);
  return { allowance: MONTHLY_UNITS, used: localUsed, localUsed };
}

type UsageEvent = { id: string; billedUnits: number; createdAt: string };

async function noteLocalUse(call: Call, person: Person, records: Records) {
  const events = ((await call.json()).events ?? []) as UsageEvent[];
  const noted = events.map(({ id, billedUnits, createdAt }) => [id, { units: billedUnits, at: createdAt }]);
  person.localAiUse = { ...person.localAiUse, ...Object.fromEntries(noted) };
  records.save();
  return { json: { accepted: events.map(({ id }) => id) } };
}

/** The hosted AI service. Whether the user has it on and how much of it is used; it does no work yet. */
export function hostedAiRoutes({ records, sessions }: { records: Records; sessions: Sessions }): Route[] {
  return [
    ['GET', '/v1/access', (call) => ({ json: describeAiAccess(sessions.bearer(call).person) })],
    ['PATCH', '/v1/access', (call) => changeAiAccess(call, sessions.bearer(call).person, records)],
    ['GET', '/v1/usage', (call) => ({ json: describeUsage(sessions.bearer(call).person) })],
    ['POST', '/v1/usage/local', (call) => noteLocalUse(call, sessions.bearer(call).person, records)],
  ];
}
