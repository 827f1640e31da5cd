/*
 * Keeps the services' whole state in memory as one object and mirrors it to a single JSON file.
 * Opening reads the file once, and from then on lookups search the arrays in memory. Methods that
 * add or remove something end in save, directly or through addOrganisation or sendMail. Code that
 * changes a person or an organisation it got from here has to call save itself, or the change is
 * lost at the next start. Opening alone writes nothing, so a new secret only lasts beyond the
 * process after the first save.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { preserveUnreadable, writeStateFileSync } from '../../core/state-file';
import type { CalendarAccount } from './calendar-accounts';
import { digest, hashPassword, randomToken } from './credentials';
import { Refusal } from './http';
import { type SlackWorkspace, sampleWorkspace } from './slack-workspace';

export type Person = {
  id: string;
  /**
   * Trimmed and in lower case, as addPerson stores it. personByEmail relies on this.
   */
  email: string;
  fullName: string;
  /** Null for people who have only ever signed in with Google. */
  password: string | null;
  createdAt: string;
  birthMonth: number | null;
  birthYear: number | null;
  avatar: string;
  completedCaptures: number;
  secondFactor: { id: string; secret: string; confirmed: boolean } | null;
  referralCode: string;
  referredBy: string | null;
  milestones: { type: string; at: string }[];
  usesHostedAi: boolean;
  /** The use of on-device AI, by the ids of the events. */
  localAiUse?: Record<string, { units: number; at: string }>;
  /** The use of the hosted AI, by the keys of the requests. */
  hostedAiUse?: Record<string, { units: number; at: string }>;
  connector: {
    enabled: boolean;
    scope: 'cloud' | 'device';
    clients: { id: string; name: string; token: string }[];
    audit: { at: string; action: string }[];
  };
  connectionLinks: unknown[];
  recovery: { material: Record<string, unknown>; challengeSecret: string; createdAt: string } | null;
  phoneLibrary: PhoneItem[];
};

type PhoneItem = { recordingId: string; receivedAt: string; objectKey: string; [field: string]: unknown };
export type Connection = { provider: string; status: string; config: Record<string, string>; secretSet: boolean };

export type Organisation = {
  id: string;
  name: string;
  type: 'team' | 'personal';
  members: { personId: string; role: 'owner' | 'admin' | 'member' }[];
  /**
   * At most one per address: a new invite replaces the earlier one.
   */
  invites: { token: string; email: string; role: 'admin' | 'member'; invitedBy: string }[];
  connections: Connection[];
};

/** A sign-in on one device. Each refresh token works only once. If a used one appears again, the sign-in ends. */
export type Login = {
  id: string;
  personId: string;
  kind: 'own' | 'hosted' | 'console';
  /**
   * The digest of the token. The token itself is only handed out by startLogin and can't be
   * recovered from the file.
   */
  token: string;
  spent: string[];
  /**
   * Milliseconds since 1970, compared with LOGIN_LIFETIME_MS at each save.
   */
  usedAt: number;
};

type Share = {
  id: string;
  personId: string;
  title: string;
  kind: string;
  videoKey: string | null;
  transcriptKey: string | null;
  access: string;
  viewerEmails: string[];
  storageSource: string;
  createdAt: string;
  expiresAt: string;
};

export type Mail = { id: string; to: string; subject: string; text: string; link?: string; code?: string; at: string };

type Content = {
  secret: string;
  people: Person[];
  organisations: Organisation[];
  logins: Login[];
  shares: Share[];
  mails: Mail[];
  platformConnections: Connection[];
  calendarAccounts: CalendarAccount[];
  slack: SlackWorkspace;
};

const LOGIN_LIFETIME_MS = 180 * 24 * 60 * 60 * 1000;

/** Opens the file that contains everything the services remember. It is rewritten completely after each change. */
export function openRecords(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = join(folder, 'services.json');
  // Also supplies the defaults for fields that an existing file lacks.
  const empty: Content = {
    secret: randomToken(48),
    people: [],
    organisations: [],
    logins: [],
    shares: [],
    mails: [],
    platformConnections: [],
    calendarAccounts: [],
    slack: sampleWorkspace(),
  };
  // Sets a damaged file aside, so that the services start with empty records.
  if (existsSync(file)) preserveUnreadable(file);
  // Looks for the file again, because the step above may have moved it away.
  const content: Content = existsSync(file) ? { ...empty, ...JSON.parse(readFileSync(file, 'utf8')) } : empty;

  // The fields are copied from content once. Afterwards only records is current: save and endLogin
  // assign new arrays to it, which content never sees. The methods refer to records instead of
  // this, so they also work when they are passed around on their own.
  const records = {
    ...content,
    // Drops expired logins and old mails, then writes the fields by name, which keeps the methods
    // out. A new field of Content has to be added here too.
    save() {
      const { secret, people, organisations, shares, platformConnections, calendarAccounts, slack } = records;
      records.logins = records.logins.filter(({ usedAt }) => Date.now() - usedAt < LOGIN_LIFETIME_MS);
      records.mails = records.mails.slice(-200);
      // Read only now, because the two lines above have replaced these arrays. Taken together with
      // the others at the top, they would still be the unfiltered ones.
      const { logins, mails } = records;
      const now: Content = {
        secret,
        people,
        organisations,
        logins,
        shares,
        mails,
        platformConnections,
        calendarAccounts,
        slack,
      };
      writeStateFileSync(file, JSON.stringify(now, null, 1));
    },

    // Only the given address is normalised, since the stored ones already are.
    personByEmail: (email: string) => records.people.find((person) => person.email === email.trim().toLowerCase()),
    personById: (id: string) => records.people.find((person) => person.id === id),

    // Checks the input, hashes the password, and then adds the person together with a personal
    // workspace. Without a password, null is stored. An empty password is refused as too short,
    // not treated as missing.
    async addPerson(given: {
      email: string;
      fullName?: string;
      password?: string;
      birthMonth?: number | null;
      birthYear?: number | null;
      referral?: string;
    }): Promise<Person> {
      const email = given.email.trim().toLowerCase();
      if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) throw new Refusal(422, 'Enter a valid e-mail address.');
      if (given.password !== undefined && given.password.length < 8) {
        throw new Refusal(422, 'Choose a password of at least 8 characters.');
      }
      const password = given.password === undefined ? null : await hashPassword(given.password);
      // Only checked after the hashing. Otherwise, two sign-ups with the same address could both pass.
      if (records.personByEmail(email)) {
        throw new Refusal(409, 'There is already an account with this e-mail address. Sign in instead.');
      }
      // Nothing from the check above to the push below may await, or another sign-up with the same
      // address could come in between. An unknown or missing referral code matches nobody and
      // leaves referredBy null.
      const person: Person = {
        id: randomUUID(),
        email,
        fullName: given.fullName?.trim() ?? '',
        password,
        createdAt: new Date().toISOString(),
        birthMonth: given.birthMonth ?? null,
        birthYear: given.birthYear ?? null,
        avatar: '',
        completedCaptures: 0,
        secondFactor: null,
        referralCode: randomToken(6).replace(/[-_]/g, 'x').toLowerCase(),
        referredBy: records.people.find(({ referralCode }) => referralCode === given.referral)?.id ?? null,
        milestones: [],
        usesHostedAi: true,
        connector: { enabled: false, scope: 'cloud', clients: [], audit: [] },
        connectionLinks: [],
        recovery: null,
        phoneLibrary: [],
      };
      records.people.push(person);
      // This call also saves, so the person has to be in the list before it.
      records.addOrganisation('Personal', 'personal', person);
      return person;
    },

    addOrganisation(name: string, type: Organisation['type'], owner: Person): Organisation {
      const organisation: Organisation = {
        id: randomUUID(),
        name,
        type,
        members: [{ personId: owner.id, role: 'owner' }],
        invites: [],
        connections: [],
      };
      records.organisations.push(organisation);
      records.save();
      return organisation;
    },

    organisationsOf: (person: Person) =>
      records.organisations.filter(({ members }) => members.some(({ personId }) => personId === person.id)),

    /** Returns the organisation if the person is a member. For everybody else, it does not exist. */
    organisationFor(person: Person, id: string): Organisation {
      // Searches only the person's own organisations, so an unknown id and somebody else's id give
      // the same answer.
      const found = records.organisationsOf(person).find((organisation) => organisation.id === id);
      if (!found) throw new Refusal(404, 'This workspace does not exist, or you are not a member of it.');
      return found;
    },

    // Replaces an open invite to the same address and mails the link with the new token. Roles
    // other than admin become member, so nobody can be invited as an owner.
    invite(organisation: Organisation, from: Person, email: string, role: string, consoleAddress: string) {
      const address = email.trim().toLowerCase();
      if (organisation.type !== 'team') {
        throw new Refusal(409, 'A personal workspace has no other members. Create a team workspace first.');
      }
      if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) throw new Refusal(422, 'Enter a valid e-mail address.');
      const known = records.personByEmail(address);
      // If the address has no account, known is undefined and equals no member's id, so the invite
      // goes ahead.
      if (organisation.members.some(({ personId }) => personId === known?.id)) {
        throw new Refusal(409, 'This person is a member already.');
      }
      const invite = {
        token: randomToken(),
        email: address,
        role: role === 'admin' ? ('admin' as const) : ('member' as const),
        invitedBy: from.id,
      };
      organisation.invites = [...organisation.invites.filter((open) => open.email !== address), invite];
      // Sending the mail also saves the records, and with them the invite. It therefore has to
      // come after the change to the organisation.
      records.sendMail({
        to: address,
        subject: `${from.fullName || from.email} invites you to ${organisation.name}`,
        text: `Join the workspace “${organisation.name}” on Tavlo.`,
        link: `${consoleAddress}/invite/${invite.token}`,
      });
      return invite;
    },

    sendMail(mail: Omit<Mail, 'id' | 'at'>) {
      records.mails.push({ id: randomUUID(), at: new Date().toISOString(), ...mail });
      records.save();
    },

    // Returns the token in plain text next to the stored login, which holds only its digest. The
    // prefix of the kind own is part of what is digested, so a lookup has to digest the token with
    // it.
    startLogin(person: Person, kind: Login['kind']): { login: Login; token: string } {
      const token = (kind === 'own' ? 'tvr_' : '') + randomToken();
      const login = {
        id: randomUUID(),
        personId: person.id,
        kind,
        token: digest(token),
        spent: [],
        usedAt: Date.now(),
      };
      records.logins.push(login);
      records.save();
      return { login, token };
    },

    // An unknown id removes nothing and isn't an error.
    endLogin(id: string) {
      records.logins = records.logins.filter((login) => login.id !== id);
      records.save();
    },
  };
  return records;
}

export type Records = ReturnType<typeof openRecords>;
