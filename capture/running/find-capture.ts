import type { AiSession, CaptureSession, FoundSession, SessionMap, SessionOf } from './running-capture';

/** Finds sessions by what they are. Where several fit, the oldest counts. */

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

/** One that is being saved or thrown away takes nothing in any more, unless it is asked for by its id. */
export const liveAiEntries = (sessions: SessionMap): FoundSession<AiSession>[] =>
  aiSessions(sessions).filter(({ session }) => !session.closing && !session.ending);

/** The only capture for AI there is; of several none, for a guess could mix two. */
function onlyAiSession(sessions: SessionMap): FoundSession<AiSession> | null {
  const [first = null, ...others] = liveAiEntries(sessions);
  return others.length === 0 ? first : null;
}

/** The one to save. An id that names none is a mistake, and then no other is saved in its place. */
export const resolveAiSessionForFinish = (sessions: SessionMap, id: Id) =>
  id ? claim(sessions, id, 'ai') : onlyAiSession(sessions);

/** The one that something recorded belongs to, even when its sender has an outdated id. */
export const adoptAiSession = (sessions: SessionMap, id: Id) => claim(sessions, id, 'ai') ?? onlyAiSession(sessions);

/** Its notes are read last of all. */
export const savingAiSession = (sessions: SessionMap): FoundSession<AiSession> | null =>
  aiSessions(sessions).find(({ session }) => session.ending === 'finish') ?? null;

/** The capture that the user's notes and files go to. */
export function findLiveSession(sessions: SessionMap): FoundSession | null {
  const [id, session] = [...sessions].find(([, { kind, closing }]) => kind !== 'ai' && !closing) ?? [];
  return id && session ? { id, session } : null;
}
