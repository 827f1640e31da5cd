import { createHash } from 'node:crypto';
import type { Account } from '../account/account';
import { type Environment, requestJson, tavloAiBase, words } from '../account/account-service';
import { accountChangedError } from '../account/library-context';
import { inBackground } from '../core/in-background';
import { createSerialQueue } from '../core/serial-queue';
import type { Settings, SettingsStore } from '../core/settings-values';
import { withTimeout } from '../core/time-limit';
import { codeOf, type UserError, userError } from '../core/user-error';
import type { RunHostedAiTask } from '../library/tags';
import type { AiCallHandle, AiGate, AiSubject, BlockReason } from './ai-gate';
import { flagsFromTavloAi } from './ai-privacy';
import { checkedAnswer } from './checked-answer';
import type { LocalAiUsage, UsageFigures } from './local-ai-usage';
import type { TavloAiAccess } from './tavlo-ai-sync';

const ACCESS_TTL_MS = 60_000;
const REQUEST_LIMIT_MS = 15_000;
/** How long the user waits until the service knows that it is off. On this computer, it is off at once. */
const TOLD_LIMIT_MS = 3_000;
/**
 * The service sends nothing until its answer is complete, and needs a minute for ten thousand characters of transcript.
 * So the limit depends on the length: with a short transcript, nobody should wait as long as with that of an hour.
 */
const SHORT_TASK_LIMIT_MS = 120_000;
const LIMIT_PER_CHARACTER_MS = 6;
const TASK_LIMIT_MS = 600_000;
/** How long notes may take without progress, including on-device AI that steps in for a silent service. */
export const NOTES_SILENCE_LIMIT_MS = TASK_LIMIT_MS + 60_000;
/** How often to check whether the user still wants a request. */
const LOOK_EVERY_MS = 500;

const ACCESS_ON: TavloAiAccess = { enabled: true, reason: 'opt_in', storesSummaries: false };
const ACCESS_OFF: TavloAiAccess = { enabled: false, reason: 'off', storesSummaries: false };

export type TavloAiUsage = UsageFigures & { signedIn: boolean; offline?: BlockReason };

/** Creates an error whose message may appear in the user's notes. */
const userFacingError = (message: string, status?: number): UserError & { userFacing: true } =>
  Object.assign(userError('TAVLO_AI_FAILED', message), { userFacing: true as const, ...(status && { status }) });

const switchedOff = (failure: UserError) => Object.assign(failure, { code: 'TAVLO_AI_OFF' });
const signedOut = () => userFacingError('Sign in to use Tavlo AI.');
const isRejectedSignIn = (error: Error) =>
  /session_id claim|invalid session|sign in required|does not exist/i.test(error.message);
/** After one of these errors, nothing more may be sent. */
const REFUSALS = ['EXTERNAL_AI_BLOCKED', 'TAVLO_AI_OFF', 'ACCOUNT_CHANGED'];
const isSilence = ({ cause }: Error) => (cause as Error | undefined)?.name === 'TimeoutError';
/** Whether it is worth asking another address. */
const isUnreachable = ({ status }: { status?: number }) => status === undefined || status === 502 || status === 503;

const AWAY = {
  'work-offline': 'Work offline is on. Turn it off in Settings, and try again.',
  'no-connection': 'There is no internet connection, so Tavlo AI is not available. Try again later.',
};

/** Whether the user has AI switched on. Also true offline and signed out, when only on-device AI can write. */
export const productEnabled = ({ tavloAccess }: AiCallHandle) => tavloAccess?.enabled ?? true;

type Outside = {
  gate: Pick<AiGate, 'blockedReason' | 'assertExternalAllowed'>;
  settings: () => Pick<Settings, 'tavloAiOn' | 'tavloAiOffToTell'>;
  forAccount: SettingsStore['forAccount'];
  account: Pick<
    Account,
    'accessToken' | 'refreshAccessToken' | 'adminApiBase' | 'signedInUserId' | 'statusWithoutWaiting'
  >;
  usage: Pick<LocalAiUsage, 'withPending'>;
  /** Whether this user's library is the one in use. */
  isBound: (userId: string) => boolean;
  /** Whether this is private, so that it may only be sent if the user clicks on that. */
  isPrivate: (about: AiSubject) => Promise<boolean>;
  environment?: Environment;
  taskLimitMs?: number;
};

/** The client of the hosted AI service. */
export function createTavloAi({
  gate,
  settings,
  forAccount,
  account,
  usage,
  isBound,
  isPrivate,
  environment = process.env,
  taskLimitMs,
}: Outside) {
  /** The last known state, and when it was found out, by a clock that can't be set. `wasRead` is false for a guess. */
  let known = { userId: '', access: ACCESS_ON, wasRead: false, at: Number.NEGATIVE_INFINITY };
  /** How often the user has switched the service on or off. */
  let choices = 0;

  const apiBase = () => tavloAiBase(environment);
  const bearer = (token: string) => ({ Authorization: `Bearer ${token}` });

  async function askForAccess(
    userId: string,
    method: 'GET' | 'PATCH',
    body?: unknown,
  ): Promise<Record<string, unknown>> {
    async function send(token: string) {
      const addresses = [`${apiBase()}/v1/access`, `${account.adminApiBase()}/me/tavlo-ai/access`];
      let failure: UserError | undefined;
      for (const address of addresses) {
        const sent = { method, body, headers: bearer(token), timeoutMs: REQUEST_LIMIT_MS };
        const reply = await requestJson(address, sent).catch((error: UserError) => error);
        if (reply instanceof Error) {
          failure = reply;
        } else {
          if (reply.ok) return reply.answer;
          const reason = words(reply.answer, 'error', 'message', 'msg', 'error_description');
          failure = userFacingError(reason || 'Tavlo AI settings are unavailable.', reply.status);
        }
        if (!isUnreachable(failure)) break;
      }
      throw failure;
    }

    let mayRenew = method === 'GET';
    if (!mayRenew) await account.refreshAccessToken(userId);
    for (;;) {
      const token = await account.accessToken(userId);
      if (!token) throw signedOut();
      try {
        return await send(token);
      } catch (error) {
        if (!isRejectedSignIn(error as Error)) throw error;
        if (!mayRenew || !(await account.refreshAccessToken(userId))) {
          throw userFacingError('Sign in again to use Tavlo AI.');
        }
        mayRenew = false;
      }
    }
  }

  /** Sends the user's choices one after another, so that the latest one also arrives last. */
  const inAccessTurn = createSerialQueue();

  /** Tells the service that it is off. Until that succeeds, only the user's choice counts here. */
  async function tellOff(userId: string) {
    const choice = forAccount();
    await inAccessTurn(async () => {
      if (!settings().tavloAiOffToTell || account.signedInUserId() !== userId) return;
      await askForAccess(userId, 'PATCH', { optIn: false });
      choice.save({ tavloAiOffToTell: false });
    });
  }

  function remember(access: TavloAiAccess, wasRead: boolean, userId: string) {
    known = { userId, access, wasRead, at: performance.now() };
    return known;
  }

  /** The user's last choice about the service. It is stored in the settings, because on-device AI depends on it. */
  const lastChoice = () => (settings().tavloAiOn === false ? ACCESS_OFF : ACCESS_ON);

  /** Asks the service whether it is on. If it doesn't answer, the user's last choice counts. */
  async function findOut({ fresh = false } = {}) {
    const userId = account.signedInUserId();
    const last = known.userId === userId ? known : undefined;
    if (settings().tavloAiOffToTell && isBound(userId)) {
      if (last && !fresh && !last.access.enabled && performance.now() - last.at < ACCESS_TTL_MS) return last;
      inBackground('tavlo: Tavlo AI does not know yet that it is off', () => tellOff(userId), console.info);
      return remember(ACCESS_OFF, true, userId);
    }
    if (last && !fresh && performance.now() - last.at < ACCESS_TTL_MS) return last;
    const before = last?.wasRead ? last.access : lastChoice();
    const choicesBefore = choices;
    /** Whether the user has switched it on or off while the answer was on its way. */
    const isOutdated = () => choices !== choicesBefore && known.userId === userId;
    try {
      if (!(await account.accessToken(userId))) return remember({ ...ACCESS_ON, signedIn: false }, false, userId);
      const answer = await askForAccess(userId, 'GET');
      if (isOutdated()) return known;
      return remember({ ...ACCESS_ON, ...answer, enabled: answer.enabled === true }, true, userId);
    } catch {
      if (isOutdated()) return known;
      return { ...remember(before, last?.wasRead ?? false, userId), wasRead: false };
    }
  }

  function withBlock(access: TavloAiAccess): TavloAiAccess {
    const offline = gate.blockedReason();
    return offline ? { ...access, offline } : access;
  }

  /** Throws if the user has decided against the work since it began. A lost connection is no such decision. */
  function requireWanted(task: string, userId: string) {
    if (gate.blockedReason() === 'work-offline') gate.assertExternalAllowed(task);
    // What belongs to one user is never sent in the name of another.
    if (account.signedInUserId() !== userId) throw accountChangedError();
    if (known.userId === userId && !known.access.enabled) throw switchedOff(userFacingError('Tavlo AI is off.'));
  }

  async function complete(
    task: string,
    { idempotencyKey: _, ...body }: Record<string, unknown>,
    userId: string,
    onSending: () => void,
  ): Promise<string> {
    gate.assertExternalAllowed(task);
    const token = await account.accessToken(userId);
    if (!token) throw signedOut();
    const requireStillWanted = () => requireWanted(task, userId);
    requireStillWanted();
    onSending();
    const { ok, status, answer } = await whileWanted(taskLimitMs ?? taskLimitFor(body), requireStillWanted, (signal) =>
      requestJson(`${apiBase()}/v1/tasks/${task}`, {
        method: 'POST',
        headers: { ...bearer(token), 'Idempotency-Key': idempotencyKey(task, body) },
        body,
        signal,
      }),
    );
    if (ok) return checkedAnswer(task, body, answer.text);
    const failure = userFacingError(words(answer, 'error') || 'Tavlo AI could not complete that request.', status);
    if (answer.code !== 'tavlo_ai_off') throw failure;
    known.at = Number.NEGATIVE_INFINITY;
    throw switchedOff(failure);
  }

  /** Returns the access for one piece of work of one user. After a refusal or a timeout, it fails at once. */
  function callFor(userId: string): RunHostedAiTask {
    let refusal: UserError | null = null;
    let wasAsked = false;
    return async (task, body) => {
      if (refusal) throw refusal;
      try {
        return await complete(task, body, userId, () => {
          wasAsked = true;
        });
      } catch (error) {
        const failure = Object.assign(error as UserError, { wasAsked });
        if (isSilence(failure) || REFUSALS.includes(codeOf(failure) ?? '')) refusal = failure;
        throw failure;
      }
    };
  }

  async function askAboutUsage(token: string, path: string, sent: { method?: string; body?: unknown } = {}) {
    const request = { ...sent, headers: bearer(token), timeoutMs: REQUEST_LIMIT_MS };
    const { ok, status, answer } = await requestJson(`${apiBase()}${path}`, request);
    if (!ok) throw userFacingError(words(answer, 'error') || 'Tavlo AI usage is unavailable.', status);
    return answer;
  }

  return {
    /** Whether the user has the service on. This belongs to the account, so it is also read while working offline. */
    access: async (options?: { fresh?: boolean }) => withBlock((await findOut(options)).access),

    /** Asks the service itself; null if it could not be read. */
    async readAccess(): Promise<TavloAiAccess | null> {
      const { access, wasRead } = await findOut({ fresh: true });
      return wasRead ? access : null;
    },

    async setOptIn(optIn: boolean): Promise<TavloAiAccess> {
      const userId = account.signedInUserId();
      const choice = forAccount();
      choices += 1;
      choice.save({ tavloAiOffToTell: !optIn, ...(!optIn && flagsFromTavloAi(false)) });
      if (!optIn) {
        remember(ACCESS_OFF, true, userId);
        const told = tellOff(userId).catch((error) => console.warn('tavlo: Tavlo AI is off here alone', error));
        await withTimeout(told, TOLD_LIMIT_MS);
        return ACCESS_OFF;
      }
      const answer = await inAccessTurn(() => askForAccess(userId, 'PATCH', { optIn }));
      return remember({ ...ACCESS_OFF, ...answer, enabled: answer.enabled === true }, true, userId).access;
    },

    /**
     * Returns the only access to the service. There is none offline, signed out or with the service switched off, and
     * never for what was recorded in private. So the caller has to say what the work is about.
     */
    async aiCall(about: AiSubject): Promise<AiCallHandle> {
      const blocked = gate.blockedReason();
      if (blocked) return { tavlo: null, blocked };
      if (!(await account.statusWithoutWaiting()).signedIn) return { tavlo: null };
      const userId = account.signedInUserId();
      const { access } = await findOut();
      const isSecret = await isPrivate(about);
      // Another user has signed in while a recording of the former one is still being stored.
      if (!isBound(userId)) return { tavlo: null };
      if (isSecret) return { tavlo: null, tavloAccess: access, isPrivate: true };
      return { tavlo: access.enabled ? callFor(userId) : null, tavloAccess: access };
    },

    /** Throws an error for the user if the service can't be asked now. */
    async requireService(): Promise<void> {
      const { enabled, offline } = withBlock((await findOut()).access);
      if (offline) throw userError('TAVLO_AI_AWAY', AWAY[offline]);
      if (!enabled) throw userError('TAVLO_AI_OFF', 'Tavlo AI is off. Turn it on in Settings, and try again.');
    },

    async usage(): Promise<TavloAiUsage> {
      const offline = gate.blockedReason();
      if (offline) return usage.withPending({ signedIn: true, offline, allowance: 0, used: 0, localUsed: 0 });
      const token = await account.accessToken();
      return usage.withPending(
        token ? { signedIn: true, ...(await askAboutUsage(token, '/v1/usage')) } : { signedIn: false },
      );
    },

    /** Reports to the service what on-device AI has done. */
    async reportLocal(events: unknown[]): Promise<Record<string, unknown>> {
      const offline = gate.blockedReason();
      if (offline) return { offline, signedIn: true, accepted: [] };
      const token = await account.accessToken();
      // The library of another user may still be in use, and its work must not be billed to this one.
      if (!token || !isBound(account.signedInUserId())) return { signedIn: false, accepted: [] };
      const answer = await askAboutUsage(token, '/v1/usage/local', { method: 'POST', body: { events } });
      return { signedIn: true, ok: true, ...answer };
    },
  };
}

const taskLimitFor = ({ transcript }: Record<string, unknown>) =>
  Math.min(TASK_LIMIT_MS, SHORT_TASK_LIMIT_MS + String(transcript ?? '').length * LIMIT_PER_CHARACTER_MS);

/** Sends a request, and aborts it if the service takes too long or the user no longer wants it. */
async function whileWanted<Answer>(
  limitMs: number,
  requireWanted: () => void,
  request: (signal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  const ending = new AbortController();
  const limit = setTimeout(() => ending.abort(new DOMException('Tavlo AI is silent.', 'TimeoutError')), limitMs);
  const watch = setInterval(() => {
    try {
      requireWanted();
    } catch (refusal) {
      ending.abort(refusal);
    }
  }, LOOK_EVERY_MS);
  try {
    return await request(ending.signal);
  } catch (error) {
    requireWanted();
    throw error;
  } finally {
    clearTimeout(limit);
    clearInterval(watch);
  }
}

/** The same work has the same key, so the service treats a repeated request as one. */
function idempotencyKey(task: string, { transcript, summary, title, instruction }: Record<string, unknown>): string {
  const parts = [task, transcript, summary, title, instruction].map((part) => part ?? '');
  return createHash('sha256').update(parts.join('\n')).digest('hex');
}
