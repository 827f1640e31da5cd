import type { CaptureSession, FoundSession, SessionMap } from './running-capture';

/** Finds sessions by what they are. Where several fit, the oldest counts. */

type Kind = 'screen' | 'ai' | 'meeting';

function kindOf({ ai, meeting }: CaptureSession): Kind {
  if (ai) return 'ai';
  return meeting ? 'meeting' : 'screen';
}

function claim(sessions: SessionMap, id: string | null | undefined, kind: Kind): FoundSession | null {
  const session = id ? sessions.get(id) : undefined;
  return id && session && kindOf(session) === kind ? { id, session } : null;
}

export const resolveScreenSession = (sessions: SessionMap, id: string | null | undefined) =>
  claim(sessions, id, 'screen');
export const resolveMeetingSession = (sessions: SessionMap, id: string | null | undefined) =>
  claim(sessions, id, 'meeting');

export function liveAiEntries(sessions: SessionMap): FoundSession[] {
  return [...sessions].filter(([, session]) => session.ai).map(([id, session]) => ({ id, session }));
}

/** The only capture for AI there is; of several none, for a guess could mix two. */
function onlyAiSession(sessions: SessionMap): FoundSession | null {
  const [first = null, ...others] = liveAiEntries(sessions);
  return others.length === 0 ? first : null;
}

/** The one to save. An id that names none is a mistake, and then no other is saved in its place. */
export const resolveAiSessionForFinish = (sessions: SessionMap, id: string | null | undefined) =>
  id ? claim(sessions, id, 'ai') : onlyAiSession(sessions);

/** The one that something recorded belongs to, even when its sender has an outdated id. */
export const adoptAiSession = (sessions: SessionMap, id: string | null | undefined) =>
  claim(sessions, id, 'ai') ?? onlyAiSession(sessions);

/** There is one capture for AI at a time: a second begin lands in the first one's. */
export function reuseOrCreateAiSession(
  sessions: SessionMap,
  create: () => Partial<FoundSession> | null,
): (FoundSession & { created: boolean }) | null {
  const [open] = liveAiEntries(sessions);
  if (open) return { ...open, created: false };
  const { id, session } = create() ?? {};
  if (!id || !session) return null;
  sessions.set(id, session);
  return { id, session, created: true };
}

/** The capture that the user's notes and files go to. */
export function findLiveSession(sessions: SessionMap): FoundSession | null {
  const isLive = ({ closing, meeting, ai, staging }: CaptureSession) => !closing && (meeting || (!ai && staging));
  const [id, session] = [...sessions].find(([, candidate]) => isLive(candidate)) ?? [];
  return id && session ? { id, session } : null;
}
