import { randomUUID } from 'node:crypto';
import type { AccountTokens } from '../../account/account-state';
import type { LibraryContext } from '../../account/library-context';
import type { SecretFiles } from '../../account/secret-file';
import { inBackground } from '../../core/in-background';
import type { RequestHandlers } from '../../core/operation';
import type { Settings } from '../../core/settings-values';
import type { Catalogue } from '../../library/catalogue/catalogue';
import { createCatalogueWrite } from '../../library/catalogue/catalogue-write';
import type { Recordings } from '../../library/recordings';
import { externalLinkAllowed } from '../../platform/links';
import { createDirectShare } from '../direct-share';
import type { sharingOperations } from '../operations';
import type { DirectShare, ShareContact } from '../share-contact';
import type { ShareLedger } from '../share-ledger';
import type { SharesUnderWay } from '../shares-under-way';
import { createGraph } from './graph';
import { createSendVideo, type TeamsShareResult } from './send-video';
import { createTeamsConnection, notConnected } from './teams-connection';

const MOST_FOUND = 20;

export type TeamsParts = {
  settings: () => Settings;
  tokens: Pick<AccountTokens, 'teamsTokens'>;
  secrets: Pick<SecretFiles, 'writeJsonSecret'>;
  libraryContext: () => LibraryContext;
  catalogue: Pick<Catalogue, 'run' | 'transaction'>;
  recordings: Pick<Recordings, 'rowToShare'>;
  ledger: Pick<ShareLedger, 'rememberRecordingShare'>;
  underWay: SharesUnderWay;
  openInBrowser: (address: string) => unknown;
  environment?: Record<string, string | undefined>;
  /** Where the browser comes back to; Microsoft knows the usual one. */
  port?: number;
};

type Person = {
  id?: string;
  displayName?: string;
  jobTitle?: string;
  email?: string;
  userPrincipalName?: string;
  scoredEmailAddresses?: { address?: string }[];
  personType?: { class?: string; subclass?: string };
};

/** Sends recordings to colleagues in Microsoft Teams, in the chats that the user has with them. */
export function createTeams(parts: TeamsParts) {
  const { environment = process.env, ledger } = parts;
  const write = createCatalogueWrite(parts);
  const microsoft = createGraph(environment);
  const connection = createTeamsConnection({ ...parts, environment, graph: microsoft.graph });
  const shareVideo = createSendVideo(microsoft);
  const share = createDirectShare({ ...parts, notConnected });

  async function teamsContacts(given: unknown): Promise<ShareContact[]> {
    const query = String(given ?? '').trim();
    const { value } = await microsoft.graph<{ value: Person[] }>('/me/people', {
      token: await connection.ensureTeams(),
      query: {
        $top: MOST_FOUND,
        $select: 'id,displayName,scoredEmailAddresses,userPrincipalName,personType,jobTitle',
        $search: query && `"${query.replaceAll('"', '')}"`,
      },
      headers: {
        // Otherwise only people with whom the user has to do are found.
        'X-PeopleQuery-QuerySources': 'Mailbox,Directory',
        ...(query && { ConsistencyLevel: 'eventual' }),
      },
    });
    return (value ?? []).filter(isColleague).map(contactOf);
  }

  async function teamsShare(request: DirectShare, signal: AbortSignal): Promise<TeamsShareResult> {
    const { recordingId, userId = '', userName = '', userEmail = '', note = '' } = request;
    return share({
      recordingId,
      signal,
      async send(video) {
        const token = await connection.ensureTeams();
        const self = await connection.identity(token, signal);
        const sent = await shareVideo({ ...video, token, freshToken: connection.ensureTeams, self, userId, note });
        // The user lands in the chat; without a browser the message is there all the same.
        if (externalLinkAllowed(sent.webUrl)) inBackground('tavlo: teams chat', () => parts.openInBrowser(sent.webUrl));
        return sent;
      },
      async remember(sent, began) {
        const sharedAt = new Date().toISOString();
        await write(began, [
          `INSERT INTO teams_shares
           (id, recording_id, aad_user_id, recipient_name, recipient_email, chat_id, file_id, shared_at, note)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
          [randomUUID(), recordingId, userId, userName, userEmail, sent.chatId, sent.fileId, sharedAt, note],
        ]);
        const entry = { channel: 'teams' as const, name: userName, email: userEmail, recipientId: userId, sharedAt };
        await ledger.rememberRecordingShare(began, recordingId, entry);
      },
    });
  }

  return {
    cancelSignIn: connection.cancelSignIn,
    requests: {
      teamsStatus: connection.teamsStatus,
      teamsConnect: connection.teamsConnect,
      teamsDisconnect: connection.teamsDisconnect,
      teamsContacts,
      teamsShare: (request) => parts.underWay.run((signal) => teamsShare(request, signal)),
    } satisfies Partial<RequestHandlers<typeof sharingOperations>>,
  };
}

const addressOf = ({ scoredEmailAddresses = [], userPrincipalName, email }: Person) =>
  scoredEmailAddresses[0]?.address || userPrincipalName || email || '';

/** Not a room, a group or somebody outside. */
function isColleague(person: Person): boolean {
  const { class: kind = 'Person', subclass = 'OrganizationUser' } = person.personType ?? {};
  return kind === 'Person' && subclass === 'OrganizationUser' && Boolean(person.id || addressOf(person));
}

function contactOf(person: Person): ShareContact {
  const email = addressOf(person);
  const name = person.displayName || email || 'Unknown';
  const { id = '', jobTitle = '' } = person;
  return { id: id || email, realName: name, displayName: name, email, title: jobTitle || '', avatar: '' };
}
