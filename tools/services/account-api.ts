/*
 * Answers the account requests of the program, from sign-in and profiles to shares, recovery and
 * phone recordings. `accountApiRoutes` groups the routes by subject and joins them into one list,
 * followed by the routes of the storage. Most handlers are wrapped in `signedIn`, which finds the
 * person behind the bearer token, runs the handler and sends its result as JSON, or `{ ok: true }`
 * if it returns nothing. Handlers change the shared objects in `records` directly, so such a
 * change has to be followed by `records.save()`. Handoff codes and recovery codes are only held in
 * memory and are gone after a restart. Failures are thrown as a `Refusal`.
 */
import { randomUUID } from 'node:crypto';
import { digest, passwordMatches, randomToken, sixDigits } from './credentials';
import { changeAiAccess, describeAiAccess } from './hosted-ai';
import { type Answer, type Call, Refusal, type Route } from './http';
import type { ObjectStorage } from './object-storage';
import type { Organisation, Person, Records } from './records';
import type { Sessions } from './sessions';

const HANDOFF_LIFETIME_MS = 5 * 60_000;
/**
 * The mail with the recovery code promises 15 minutes in its text, so both have to change
 * together.
 */
const RECOVERY_LIFETIME_MS = 15 * 60_000;
/** The program repeats a refused request once with a new token, so each wrong code counts twice. */
const RECOVERY_ATTEMPTS = 10;
const DAY_MS = 24 * 60 * 60 * 1000;

/** Creates the codes with which the browser hands a completed sign-in to the program. Each works only once. */
export function createHandoffs() {
  // The codes belong to this one object, so `issue` and `redeem` have to be called on the same
  // result of `createHandoffs`.
  const codes = new Map<string, { personId: string; until: number }>();
  return {
    issue(person: Person): string {
      const code = randomToken();
      codes.set(code, { personId: person.id, until: Date.now() + HANDOFF_LIFETIME_MS });
      return code;
    },
    redeem(code: string): string | null {
      const found = codes.get(code);
      // The code is removed before its age is checked, so even an attempt that comes too late uses
      // it up.
      codes.delete(code);
      return found && found.until > Date.now() ? found.personId : null;
    },
  };
}

export type Handoffs = ReturnType<typeof createHandoffs>;

/**
 * A missing month or year gives "unknown" and never counts as a minor. Somebody born in May 2007
 * is still a minor throughout May 2025: 5 > 5 is false, so the result is 2025 - 2007 - 1 = 17.
 * From June on, 6 > 5 holds and the result is 18.
 */
export function ageStatusOf({ birthMonth, birthYear }: Person): 'unknown' | 'adult' | 'minor' {
  if (!birthMonth || !birthYear) return 'unknown';
  const today = new Date();
  // The day of the birthday isn't known, so people only turn a year older when the month is over.
  const years = today.getFullYear() - birthYear - (today.getMonth() + 1 > birthMonth ? 0 : 1);
  return years >= 18 ? 'adult' : 'minor';
}

/** Reads the birth month and year from a form or a request. Both are null if they make no sense. */
export function readBirth(month: unknown, year: unknown): { birthMonth: number | null; birthYear: number | null } {
  // Forms send strings and programs send numbers, and `Number` accepts both. A missing value
  // becomes NaN and fails the integer check, while null or an empty field becomes 0 and fails the
  // range check.
  const [birthMonth, birthYear] = [Number(month), Number(year)];
  const sensible =
    Number.isInteger(birthMonth) &&
    birthMonth >= 1 &&
    birthMonth <= 12 &&
    Number.isInteger(birthYear) &&
    birthYear > 1900;
  // The month and the year are kept or dropped together, so callers never get half a date. A year
  // in the future counts as senseless too.
  return sensible && birthYear <= new Date().getFullYear()
    ? { birthMonth, birthYear }
    : { birthMonth: null, birthYear: null };
}

/**
 * The address of the console is a function because it is only asked for when a request needs a
 * link, not when the routes are created.
 */
type Outside = {
  records: Records;
  sessions: Sessions;
  storage: ObjectStorage;
  handoffs: Handoffs;
  consoleAddress: () => string;
};

export function accountApiRoutes({ records, sessions, storage, handoffs, consoleAddress }: Outside): Route[] {
  /** Creates an answer that depends on who is signed in. */
  const signedIn =
    (answer: (person: Person, call: Call) => unknown | Promise<unknown>) =>
    async (call: Call): Promise<Answer> => ({
      json: (await answer(sessions.bearer(call).person, call)) ?? { ok: true },
    });

  // Turns everything that isn't a string into an empty one, so that missing fields and fields of
  // the wrong type take the same path as empty ones.
  const text = (value: unknown) => (typeof value === 'string' ? value : '');

  const signInRoutes: Route[] = [
    [
      'POST',
      '/auth/login',
      async (call) => {
        const { email, password } = await call.json();
        const person = records.personByEmail(text(email));
        // The password check also runs if no account was found, with null in place of the stored
        // password. An unknown address and a wrong password get the same answer, so the reply
        // doesn't tell which addresses have an account.
        if (!(await passwordMatches(text(password), person?.password ?? null)) || !person) {
          throw new Refusal(401, 'The e-mail address or the password is not right.');
        }
        // If the account has a second factor, this sign-in still lacks it. Checking that is up to the hosted service.
        return { json: sessions.start(person, person.secondFactor?.confirmed ? 'hosted' : 'own') };
      },
    ],
    [
      'POST',
      '/auth/signup',
      async (call) => {
        const { email, password, fullName, birthMonth, birthYear } = await call.json();
        // A senseless date doesn't stop the sign-up. It is passed on as two nulls, which
        // `ageStatusOf` later reports as "unknown".
        const birth = readBirth(birthMonth, birthYear);
        const given = { email: text(email), password: text(password), fullName: text(fullName), ...birth };
        return { json: sessions.start(await records.addPerson(given), 'own') };
      },
    ],
    [
      'POST',
      '/auth/refresh',
      async (call) => {
        const renewed = sessions.renew(text((await call.json()).refresh_token), 'own');
        // `renew` can fail in two ways, with nothing or with "reused". Both end in the same
        // refusal, and the person has to sign in again.
        if (!renewed || renewed === 'reused') throw new Refusal(401, 'Your sign-in has ended. Sign in again.');
        return { json: renewed };
      },
    ],
    [
      'GET',
      '/auth/oauth/google/start',
      (call) => {
        // The address to return to is itself an address, so `URLSearchParams` has to encode it.
        // Otherwise an `&` in it would start a new parameter of the console page.
        const next = new URLSearchParams({ app_redirect: call.url.searchParams.get('next') ?? '' });
        return { status: 303, headers: { Location: `${consoleAddress()}/google?${next}` } };
      },
    ],
    [
      'POST',
      '/auth/oauth/handoff',
      async (call) => {
        // The code only leads to an id, and the person is looked up afresh. An account that has
        // disappeared in the meantime is therefore refused just like a code that has run out.
        const person = records.personById(handoffs.redeem(text((await call.json()).code)) ?? '');
        if (!person) throw new Refusal(400, 'This sign-in link was used already or has run out. Start again in Tavlo.');
        return { json: sessions.start(person, 'own') };
      },
    ],
  ];

  // Takes the person first, so that the result can be handed to `map`. The role is the one this
  // person has in each organisation, not that of its owner.
  const describeOrganisation = (person: Person) => (organisation: Organisation) => ({
    id: organisation.id,
    name: organisation.name,
    type: organisation.type,
    role: organisation.members.find(({ personId }) => personId === person.id)?.role,
    memberStatus: 'active',
    status: 'active',
  });

  const profileRoutes: Route[] = [
    [
      'GET',
      '/me',
      signedIn((person) => ({
        id: person.id,
        email: person.email,
        fullName: person.fullName,
        avatar: person.avatar,
        completedCaptures: person.completedCaptures,
        birthMonth: person.birthMonth,
        birthYear: person.birthYear,
        ageStatus: ageStatusOf(person),
        organizations: records.organisationsOf(person).map(describeOrganisation(person)),
        canCreateTeamWorkspace: true,
      })),
    ],
    [
      'PATCH',
      '/me',
      signedIn(async (person, call) => {
        const { completedCaptures, avatar } = await call.json();
        // Both fields are optional, and values that don't fit are skipped without an error. Only
        // real numbers pass `isSafeInteger`, so the string "3" leaves the count as it was.
        if (Number.isSafeInteger(completedCaptures) && Number(completedCaptures) >= 0) {
          person.completedCaptures = Number(completedCaptures);
        }
        // Any other value, an empty one included, leaves the current picture in place.
        if (text(avatar).startsWith('https://')) person.avatar = text(avatar);
        records.save();
      }),
    ],
    ['GET', '/me/tavlo-ai/access', signedIn(describeAiAccess)],
    ['PATCH', '/me/tavlo-ai/access', (call) => changeAiAccess(call, sessions.bearer(call).person, records)],
  ];

  const connectionRoutes: Route[] = [
    [
      'GET',
      '/me/connections/bootstrap',
      signedIn((person, call) => {
        const own = records.organisationsOf(person);
        const wanted = call.url.searchParams.get('orgId');
        // The requested organisation wins, then the first team, then whatever comes first. An
        // `orgId` the person doesn't belong to isn't refused but falls through to the next choice.
        // Without any organisation, `chosen` is undefined and the answer contains an empty list
        // and nulls.
        const chosen = own.find(({ id }) => id === wanted) ?? own.find(({ type }) => type === 'team') ?? own[0];
        return {
          platform: records.platformConnections,
          org: chosen?.connections ?? [],
          orgId: chosen?.id ?? null,
          orgName: chosen?.name ?? null,
        };
      }),
    ],
    [
      'GET',
      '/orgs/:orgId/connections/bootstrap',
      signedIn((person, call) => ({
        connections: records.organisationFor(person, call.params.orgId ?? '').connections,
      })),
    ],
    ['GET', '/public/platform-connections', () => ({ json: { connections: records.platformConnections } })],
    [
      'PUT',
      '/me/connection-links',
      signedIn(async (person, call) => {
        const { links } = await call.json();
        // The new list replaces the old one as a whole. Anything that isn't a list empties it.
        person.connectionLinks = Array.isArray(links) ? links : [];
        records.save();
        return { links: person.connectionLinks };
      }),
    ],
    [
      'POST',
      '/public/desktop-slack-oauth',
      () => {
        throw new Refusal(
          501,
          'The local account service has no Slack app. Add your own Slack client in the settings.',
        );
      },
    ],
    ['GET', '/config', () => ({ json: {} })],
  ];

  const organisationRoutes: Route[] = [
    [
      'GET',
      '/orgs/:orgId/members',
      signedIn((person, call) => ({
        members: records.organisationFor(person, call.params.orgId ?? '').members.flatMap(({ personId, role }) => {
          const member = records.personById(personId);
          // A member whose person can't be found is left out: `flatMap` drops the empty list,
          // where `map` would leave a gap.
          return member ? [{ email: member.email, fullName: member.fullName, avatar: member.avatar, role }] : [];
        }),
      })),
    ],
    [
      'POST',
      '/orgs/:orgId/invites',
      signedIn(async (person, call) => {
        const organisation = records.organisationFor(person, call.params.orgId ?? '');
        const { email, role } = await call.json();
        // The token is taken out here so that it doesn't reach the person who sends the
        // invitation. Only the remaining fields are returned.
        const { token, ...invite } = records.invite(organisation, person, text(email), text(role), consoleAddress());
        return { invite };
      }),
    ],
    [
      'POST',
      '/orgs/:orgId/storage/presign',
      signedIn(async (person, call) => {
        const organisation = records.organisationFor(person, call.params.orgId ?? '');
        const { action, key } = await call.json();
        // The slash at the end matters: without it, the folder of person "12" would also match the
        // keys of person "123".
        const folder = `orgs/${organisation.id}/u/${person.id}/`;
        // The start of the key alone isn't enough, because a key such as `<own
        // folder>../other/file` begins correctly and still points elsewhere.
        if (!text(key).startsWith(folder) || text(key).includes('..')) {
          throw new Refusal(422, 'Files must stay in your own folder of the workspace.');
        }
        return { url: storage.sign(action === 'put' ? 'put' : 'get', text(key)), bucket: 'tavlo-local' };
      }),
    ],
  ];

  // Tells whether a key lies in the person's own folder for shares. Null and other values that
  // aren't strings give false, so callers can pass keys without checking them first.
  const isOwnShareKey = (person: Person, key: unknown) =>
    text(key).startsWith(`users/${person.id}/shares/`) && !text(key).includes('..');

  const shareRoutes: Route[] = [
    [
      'POST',
      '/shares/upload',
      signedIn(async (person, call) => {
        const { videoExt, includeTranscript } = await call.json();
        const folder = `users/${person.id}/shares/${randomUUID()}`;
        // Builds the two fields for one file: `slot('video', 'video.mp4')` gives `videoKey` and
        // `videoUploadUrl`. Nothing is recorded yet. The program sends the keys back to register
        // the share or to abort the upload.
        const slot = (name: 'video' | 'transcript', file: string) => ({
          [`${name}Key`]: `${folder}/${file}`,
          [`${name}UploadUrl`]: storage.sign('put', `${folder}/${file}`),
        });
        // The extension from the request only selects between two fixed names, so its text never
        // becomes part of a key. Everything but "webm" is stored as mp4.
        return {
          ...(videoExt ? slot('video', `video.${videoExt === 'webm' ? 'webm' : 'mp4'}`) : {}),
          ...(includeTranscript ? slot('transcript', 'transcript.txt') : {}),
        };
      }),
    ],
    [
      'POST',
      '/shares/upload/abort',
      signedIn(async (person, call) => {
        const { keys } = await call.json();
        // Keys outside the person's own folder are passed over silently, and the answer is the
        // same.
        for (const key of Array.isArray(keys) ? keys : []) if (isOwnShareKey(person, key)) storage.remove(key);
      }),
    ],
    [
      'POST',
      '/shares/register',
      signedIn(async (person, call) => {
        const given = await call.json();
        const keys = [given.videoKey, given.transcriptKey].filter(Boolean);
        const isInOurStorage = given.storageSource === 'global';
        if (!keys.length) throw new Refusal(422, 'There is nothing to share.');
        // Only files in this storage can be checked. They have to be the person's own and must
        // have arrived, because the links below are signed for them.
        if (isInOurStorage && !keys.every((key) => isOwnShareKey(person, key) && storage.has(text(key)))) {
          throw new Refusal(422, 'The shared files did not arrive. Try again.');
        }
        // Only the exact numbers on offer count: 30 gives 30 days, while 45 or the string "30"
        // gives 7.
        const days = [1, 7, 30, 90].find((offered) => offered === given.retentionDays) ?? 7;
        const share = {
          id: randomUUID(),
          personId: person.id,
          title: text(given.title) || 'Shared recording',
          kind: text(given.kind),
          videoKey: text(given.videoKey) || null,
          transcriptKey: text(given.transcriptKey) || null,
          access: given.access === 'users' ? 'users' : 'view',
          viewerEmails: Array.isArray(given.viewerEmails) ? given.viewerEmails.map(text) : [],
          storageSource: text(given.storageSource),
          createdAt: new Date().toISOString(),
          expiresAt: new Date(Date.now() + days * DAY_MS).toISOString(),
        };
        records.shares.push(share);
        records.save();
        // The links last as long as the share itself: 7 days are 7 × 86,400,000 = 604,800,000 ms.
        // For files stored elsewhere the result is undefined, and JSON leaves the field out.
        const read = (key: string | null) =>
          isInOurStorage && key ? storage.sign('get', key, days * DAY_MS) : undefined;
        return {
          share: { id: share.id, expiresAt: share.expiresAt },
          watchUrl: `${consoleAddress()}/watch/${share.id}`,
          videoUrl: read(share.videoKey),
          transcriptUrl: read(share.transcriptKey),
        };
      }),
    ],
    [
      'POST',
      '/shares/:shareId/revoke',
      signedIn((person, call) => {
        // The owner is part of the search, so somebody else's share looks the same as one that
        // doesn't exist.
        const share = records.shares.find(({ id, personId }) => id === call.params.shareId && personId === person.id);
        if (!share) throw new Refusal(404, 'This share no longer exists.');
        // The keys are checked again because `register` only does so for files in this storage. A
        // share without a video or transcript has null here, which fails the check and is skipped.
        for (const key of [share.videoKey, share.transcriptKey])
          if (isOwnShareKey(person, key)) storage.remove(text(key));
        records.shares = records.shares.filter((other) => other !== share);
        records.save();
      }),
    ],
  ];

  const growthRoutes: Route[] = [
    [
      'GET',
      '/growth/referral',
      signedIn((person) => ({
        code: person.referralCode,
        link: `${consoleAddress()}/r/${person.referralCode}`,
        friendsJoined: records.people.filter(({ referredBy }) => referredBy === person.id).length,
        friendsPaid: 0,
      })),
    ],
    [
      'POST',
      '/growth/events',
      signedIn(async (person, call) => {
        const type = text((await call.json()).type);
        if (!['first_recording', 'share', 'export'].includes(type)) throw new Refusal(422, 'This event is not known.');
        person.milestones.push({ type, at: new Date().toISOString() });
        records.save();
      }),
    ],
    ['GET', '/growth/flags', () => ({ json: { flags: { referrals: true } } })],
  ];

  // Reduces the clients to id and name, so that the digests of their tokens don't get into an
  // answer. Each route that returns the connector has to go through this.
  const describeConnector = ({ connector }: Person) => ({
    ...connector,
    clients: connector.clients.map(({ id, name }) => ({ id, name })),
  });

  const connectorRoutes: Route[] = [
    ['GET', '/me/mcp', signedIn(describeConnector)],
    [
      'PATCH',
      '/me/mcp',
      signedIn(async (person, call) => {
        const { enabled, scope, deviceLinked } = await call.json();
        if (typeof enabled === 'boolean') person.connector.enabled = enabled;
        // The scope "device" needs `deviceLinked` in the same request. Otherwise the scope stays
        // as it was.
        if (scope === 'cloud' || (scope === 'device' && deviceLinked === true)) person.connector.scope = scope;
        records.save();
        return describeConnector(person);
      }),
    ],
    [
      'POST',
      '/me/mcp/tokens',
      signedIn(async (person, call) => {
        if (!person.connector.enabled) return { error: 'Turn on “Connect to AI assistants” first.' };
        // This answer is the only place where the token appears in full, as the records just keep
        // its digest. The digest covers the prefix too, so a check has to hash the whole token.
        const token = `tvm_${randomToken()}`;
        const name = text((await call.json()).name).slice(0, 80) || 'Assistant';
        person.connector.clients.push({ id: randomUUID(), name, token: digest(token) });
        person.connector.audit.unshift({ at: new Date().toISOString(), action: `${name} was approved` });
        records.save();
        return { token };
      }),
    ],
    [
      'POST',
      '/me/mcp/tokens/revoke',
      signedIn(async (person, call) => {
        const { id } = await call.json();
        // Without an id, all assistants are removed at once.
        person.connector.clients = id ? person.connector.clients.filter((client) => client.id !== id) : [];
        person.connector.audit.unshift({ at: new Date().toISOString(), action: 'An assistant was removed' });
        records.save();
      }),
    ],
  ];

  // Links the id that the program receives to the code that goes out by mail. `verify` needs both.
  const verifications = new Map<string, { personId: string; code: string; until: number; attempts: number }>();

  const recoveryRoutes: Route[] = [
    [
      'POST',
      '/encryption/recovery/setup',
      signedIn(async (person, call) => {
        const { challengeSecret, ...material } = await call.json();
        // The material names the account it was made for, which has to be the one signed in.
        // Setting up recovery again replaces the earlier material.
        if (material.accountId !== person.id || !text(challengeSecret)) {
          throw new Refusal(422, 'The recovery material is not complete.');
        }
        person.recovery = { material, challengeSecret: text(challengeSecret), createdAt: new Date().toISOString() };
        records.save();
      }),
    ],
    [
      'GET',
      '/encryption/recovery/status',
      signedIn((person) => ({ available: Boolean(person.recovery), createdAt: person.recovery?.createdAt ?? null })),
    ],
    [
      'POST',
      '/encryption/recovery/initiate',
      signedIn((person) => {
        if (!person.recovery) throw new Refusal(404, 'There is no recovery key for this account.');
        const verificationId = randomUUID();
        const code = sixDigits();
        verifications.set(verificationId, {
          personId: person.id,
          code,
          until: Date.now() + RECOVERY_LIFETIME_MS,
          attempts: 0,
        });
        records.sendMail({
          to: person.email,
          subject: 'Your Tavlo recovery code',
          text: 'Enter this code in Tavlo to open your encrypted recordings on this computer. It works for 15 minutes.',
          code,
        });
        // The code is left out on purpose: the person has to read it in the mail.
        return { verificationRequired: true, verificationMethod: 'email', verificationId };
      }),
    ],
    [
      'POST',
      '/encryption/recovery/verify',
      signedIn(async (person, call) => {
        const { verificationId, code } = await call.json();
        const started = verifications.get(text(verificationId));
        // The recovery material is checked again because it may have been deleted since the code
        // was sent.
        if (!started || started.personId !== person.id || started.until < Date.now() || !person.recovery) {
          throw new Refusal(403, 'This code has run out. Ask for a new one.');
        }
        if (started.attempts >= RECOVERY_ATTEMPTS) throw new Refusal(429, 'Too many attempts. Ask for a new code.');
        // Counted before the comparison, so that wrong codes count as well. The first ten requests
        // get through, and the eleventh is refused even with the right code.
        started.attempts += 1;
        if (text(code).trim() !== started.code) throw new Refusal(403, 'This code is not right.');
        // Removed only after success: a mistyped code can be corrected, but the right one works
        // once.
        verifications.delete(text(verificationId));
        return { challengeSecret: person.recovery.challengeSecret, serverMaterial: person.recovery.material };
      }),
    ],
    // Earlier versions of the program delete the key after a recovery.
    [
      'DELETE',
      '/encryption/recovery/cleanup',
      signedIn((person) => {
        person.recovery = null;
        records.save();
      }),
    ],
  ];

  // Searches only the library of the person signed in, so ids from other libraries are refused. It
  // returns the stored item itself, which lets the route for received recordings change it in
  // place.
  const phoneItem = (person: Person, call: Call) => {
    const item = person.phoneLibrary.find(({ recordingId }) => recordingId === call.params.recordingId);
    if (!item) throw new Refusal(404, 'This recording no longer exists.');
    return item;
  };

  const phoneRoutes: Route[] = [
    ['GET', '/me/mobile/library', signedIn((person) => ({ items: person.phoneLibrary }))],
    [
      'GET',
      '/me/mobile/library/:recordingId/download',
      signedIn((person, call) => ({ getUrl: storage.sign('get', phoneItem(person, call).objectKey) })),
    ],
    [
      'POST',
      '/me/mobile/library/:recordingId/received',
      signedIn((person, call) => {
        phoneItem(person, call).receivedAt = new Date().toISOString();
        records.save();
      }),
    ],
  ];

  return [
    ...signInRoutes,
    ...profileRoutes,
    ...connectionRoutes,
    ...organisationRoutes,
    ...shareRoutes,
    ...growthRoutes,
    ...connectorRoutes,
    ...recoveryRoutes,
    ...phoneRoutes,
    ...storage.routes,
  ];
}
