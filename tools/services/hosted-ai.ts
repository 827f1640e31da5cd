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

/** The hosted AI service. Only whether the user has it on, for now. */
export function hostedAiRoutes({ records, sessions }: { records: Records; sessions: Sessions }): Route[] {
  return [
    ['GET', '/v1/access', (call) => ({ json: describeAiAccess(sessions.bearer(call).person) })],
    ['PATCH', '/v1/access', (call) => changeAiAccess(call, sessions.bearer(call).person, records)],
  ];
}
