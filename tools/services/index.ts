import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { resolve } from 'node:path';
import { json } from 'node:stream/consumers';
import { sameUserRequestOptions } from '../../platform/own-connection';
import { accountApiRoutes, createHandoffs } from './account-api';
import { adServiceRoutes, LOCAL_AD_KEY } from './ad-service';
import type { CalendarAccount } from './calendar-accounts';
import { calendarHostRoutes, LOCAL_CLIENTS } from './calendar-hosts';
import { calendarPageRoutes } from './calendar-page';
import { digest } from './credentials';
import { hostedAiRoutes } from './hosted-ai';
import { hostedAuthRoutes, LOCAL_PUBLIC_KEY } from './hosted-auth';
import { createTraffic, type Disturbance, Refusal, type Route, type Service, type ServiceName, serve } from './http';
import { modelHubRoutes } from './model-hub';
import { createObjectStorage } from './object-storage';
import { openRecords } from './records';
import { createSessions } from './sessions';
import { LOCAL_SLACK_CLIENT, slackRoutes } from './slack-host';
import type { SlackMember } from './slack-workspace';
import { webConsoleRoutes } from './web-console';

export type { Disturbance } from './http';

/** The usual ports of the services. Callers can choose others; 0 takes any free one. */
const PORTS: Record<ServiceName, number> = {
  accountApi: 8787,
  webConsole: 5174,
  hostedAi: 8790,
  hostedAuth: 8788,
  modelHub: 8791,
  calendarHosts: 8792,
  adService: 8793,
  slack: 8794,
};

export type LocalServicesOptions = {
  /** Contains everything that the services remember. */
  folder: string;
  ports?: Partial<Record<ServiceName, number>>;
  /** Delays and failures for certain requests. `disturb` adds more while the services run. */
  delays?: Disturbance[];
  accessTokenSeconds?: number;
};

const IDENTITY_PATH = '/local-services';

/** Finds services that another run of the program has started with the same folder. That run also closes them. */
export async function findLocalServices(folder: string, port = PORTS.accountApi) {
  try {
    const signal = AbortSignal.timeout(1000);
    const asking = request({ ...sameUserRequestOptions(port), path: IDENTITY_PATH, signal }).end();
    const [answer] = (await once(asking, 'response')) as [IncomingMessage];
    const found = (await json(answer)) as { folder?: string; addresses: Record<ServiceName, string> };
    return found.folder === digest(resolve(folder)) ? { addresses: found.addresses, close: async () => {} } : null;
  } catch {
    return null;
  }
}

/**
 * Starts small but real servers in place of Tavlo's online services, so that a checkout can be used and tested without
 * those. They provide accounts, workspaces, sign-in pages, share links and key recovery.
 */
export async function startLocalServices({ folder, ports, delays, accessTokenSeconds = 3600 }: LocalServicesOptions) {
  const addresses = Object.fromEntries(Object.keys(PORTS).map((name) => [name, ''])) as Record<ServiceName, string>;
  const traffic = createTraffic(delays);
  const records = openRecords(folder);
  const sessions = createSessions({
    records,
    accessTokenSeconds,
    hostedIssuer: () => `${addresses.hostedAuth}/auth/v1`,
  });
  const storage = createObjectStorage(folder, records.secret, () => addresses.accountApi);
  const handoffs = createHandoffs();
  const outside = { records, sessions, storage, handoffs };

  const identity: Route = ['GET', IDENTITY_PATH, () => ({ json: { folder: digest(resolve(folder)), addresses } })];
  const routes = {
    accountApi: [identity, ...accountApiRoutes({ ...outside, consoleAddress: () => addresses.webConsole })],
    webConsole: webConsoleRoutes({ ...outside, address: () => addresses.webConsole }),
    hostedAi: hostedAiRoutes(outside),
    hostedAuth: hostedAuthRoutes(outside),
    modelHub: modelHubRoutes(),
    calendarHosts: [
      ...calendarHostRoutes({ records, folder, address: () => addresses.calendarHosts, accessTokenSeconds }),
      ...calendarPageRoutes(records),
    ],
    adService: adServiceRoutes(() => addresses.adService),
    slack: slackRoutes({ records, folder, address: () => addresses.slack }),
  };
  const running: Service[] = [];
  const close = async () => {
    await Promise.all(running.map((service) => service.close()));
  };
  try {
    for (const name of Object.keys(routes) as ServiceName[]) {
      const service = await serve(name, ports?.[name] ?? PORTS[name], routes[name], traffic).catch((error) => {
        // The program gets the addresses from here, so the services can move if another program uses their usual port.
        if (ports?.[name] === undefined && error.code === 'EADDRINUSE') return serve(name, 0, routes[name], traffic);
        throw error;
      });
      running.push(service);
      addresses[name] = service.address;
    }
  } catch (error) {
    await close();
    throw error;
  }

  return {
    addresses,
    close,
    /** Makes requests fail. The returned function ends this. */
    disturb: traffic.disturb,
    /** The requests so far, oldest first. */
    calls: traffic.calls,
    /** The messages on the inbox page. */
    mails: () => records.mails,

    /** Creates an account without the browser. */
    async addPerson(given: { email: string; password: string; fullName?: string }) {
      return (await records.addPerson(given)).id;
    },

    /** Adds an account at Google or Microsoft. Later changes to the returned object take effect at once. */
    addCalendarAccount(given: Omit<CalendarAccount, 'grants'>): CalendarAccount {
      const account = { ...given, grants: [] };
      records.calendarAccounts.push(account);
      return account;
    },

    /** Adds people to the Slack workspace. */
    addSlackMembers: (members: SlackMember[]) => void records.slack.members.push(...members),
    /** The messages that were sent in Slack, oldest first. */
    slackMessages: () => records.slack.messages,
    /** Revokes the access of all programs to Slack. */
    revokeSlackTokens: () => void records.slack.grants.splice(0),

    /** Adds a recording to somebody's cloud library, like the phone app does. */
    addPhoneRecording(email: string, item: { recordingId: string; [field: string]: unknown }, media: Uint8Array) {
      const person = records.personByEmail(email);
      if (!person) throw new Refusal(404, 'There is no such account.');
      const objectKey = `users/${person.id}/phone/${item.recordingId}.${String(item.contentType).split('/')[1] ?? 'bin'}`;
      storage.write(objectKey, media);
      person.phoneLibrary.push({ ...item, receivedAt: '', objectKey });
      records.save();
    },
  };
}

export type LocalServices = Awaited<ReturnType<typeof startLocalServices>>;

/** Returns the environment variables that make the program use these services. */
export function environmentFor({ addresses }: Pick<LocalServices, 'addresses'>): Record<string, string> {
  return {
    ADMIN_API_URL: addresses.accountApi,
    ADMIN_URL: addresses.webConsole,
    SITE_URL: addresses.webConsole,
    TAVLO_AI_URL: addresses.hostedAi,
    SUPABASE_URL: addresses.hostedAuth,
    SUPABASE_ANON_KEY: LOCAL_PUBLIC_KEY,
    TAVLO_GOOGLE_URL: addresses.calendarHosts,
    TAVLO_MICROSOFT_URL: addresses.calendarHosts,
    GOOGLE_CLIENT_ID: LOCAL_CLIENTS.google.id,
    GOOGLE_CLIENT_SECRET: LOCAL_CLIENTS.google.secret,
    OUTLOOK_CLIENT_ID: LOCAL_CLIENTS.microsoft.id,
    TAVLO_SLACK_URL: addresses.slack,
    SLACK_CLIENT_ID: LOCAL_SLACK_CLIENT,
    VELMO_API_URL: addresses.adService,
    VELMO_APP_API_KEY: LOCAL_AD_KEY,
    // Only has an effect together with `TAVLO_TEST_MODELS`.
    TAVLO_TEST_MODEL_HUB: addresses.modelHub,
    // Otherwise, the program would ask an online service for pictures of unknown people. This one has none.
    TAVLO_AVATAR_URL: addresses.accountApi,
  };
}
