import type { AiSession, CaptureSession, FoundSession, SessionMap, SessionOf } from './running-capture';

/** Functions that find sessions by kind and id. Where several sessions match, the oldest counts. */

type Kind = CaptureSession['kind'];
type Id = string | null | undefined;

export const isOfKind = <Wanted extends Kind>(
  session: CaptureSession | undefined,
  kind: Wanted,
): session is SessionOf<Wanted> => session?.kind === kind;

function claim<Wanted extends Kind>(
  sessions: SessionMap,
  id: Id,
  kind: Wanted,
): FoundSession<SessionOf<Wanted>> | null {
  const session = id ? sessions.get(id) : undefined;
  return id && isOfKind(session, kind) ? { id, session } : null;
}

export const resolveScreenSession = (sessions: SessionMap, id: Id) => claim(sessions, id, 'screen');
export const resolveMeetingSession = (sessions: SessionMap, id: Id) => claim(sessions, id, 'meeting');

const aiSessions = (sessions: SessionMap): FoundSession<AiSession>[] =>
  [...sessions].flatMap(([id, session]) => (isOfKind(session, 'ai') ? [{ id, session }] : []));

/**
 * Returns the captures for AI that still take data. One that is being saved or discarded only does so if its id is
 * given.
 */
export const liveAiEntries = (sessions: SessionMap): FoundSession<AiSession>[] =>
  aiSessions(sessions).filter(({ session }) => !session.closing && !session.ending);

/** Returns the running capture for AI. If there are several, returns null, because a guess could mix them up. */
function onlyAiSession(sessions: SessionMap): FoundSession<AiSession> | null {
  const [first = null, ...others] = liveAiEntries(sessions);
  return others.length === 0 ? first : null;
}

/** Returns the capture for AI to save. For an unknown id it returns null, so that no other capture is saved instead. */
export const resolveAiSessionForFinish = (sessions: SessionMap, id: Id) =>
  id ? claim(sessions, id, 'ai') : onlyAiSession(sessions);

/** Returns the capture for AI that recorded data belongs to, even if the sender has an outdated id. */
export const adoptAiSession = (sessions: SessionMap, id: Id) => claim(sessions, id, 'ai') ?? onlyAiSession(sessions);

/** Returns the capture for AI that is being saved. It still takes notes, which are read last. */
export const savingAiSession = (sessions: SessionMap): FoundSession<AiSession> | null =>
  aiSessions(sessions).find(({ session }) => session.ending === 'finish') ?? null;

/** Returns the capture that the user's notes and files go to. */
export function findLiveSession(sessions: SessionMap): FoundSession | null {
  const [id, session] = [...sessions].find(([, { kind, closing }]) => kind !== 'ai' && !closing) ?? [];
  return id && session ? { id, session } : null;
}
