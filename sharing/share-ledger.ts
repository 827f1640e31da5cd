import { randomUUID } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type LibraryContext, stillBound } from '../account/library-context';
import { createTurns } from '../core/one-after-another';
import { writeStateFile } from '../core/state-file';
import { userError } from '../core/user-error';
import { byRecording } from '../library/by-recording';
import type { Catalogue, CatalogueRow } from '../library/catalogue/catalogue';
import { createCatalogueWrite } from '../library/catalogue/catalogue-write';
import type { RecordingView, SharedWithEntry } from '../library/recording-view';
import type { Recordings } from '../library/recordings';
import { insertLink, linkBeside, linkOfShare, linksOf, readLink } from './link-rows';

/** With whom each recording was shared. The list lies in the catalogue and beside the media file, and travels with it. */

const CHANNELS = ['slack', 'teams', 'email', 'link', 'whatsapp', 'bucket'] as const;
const SIDECAR_ENDING = '.shares.json';

type Channel = (typeof CHANNELS)[number];

/** What is noted of a share when it has worked. */
type Share = {
  channel: Channel;
  name: string;
  email?: string;
  recipientId?: string;
  url?: string;
  sharedAt?: string;
};

type ShareEntry = {
  id: string;
  recording_id: string;
  channel: Channel;
  recipient_name: string;
  recipient_id: string | null;
  recipient_email: string | null;
  share_url: string | null;
  shared_at: string;
  shared_by: string | null;
};

const COLUMNS = [
  'id',
  'recording_id',
  'channel',
  'recipient_name',
  'recipient_id',
  'recipient_email',
  'share_url',
  'shared_at',
  'shared_by',
] as const;

/** Reads what a side file or an older table holds, in either way of writing the names; null for what is no entry. */
function normalizeShare(raw: unknown): ShareEntry | null {
  if (typeof raw !== 'object' || raw === null) return null;
  const fields = raw as Record<string, unknown>;
  const text = (...names: string[]) =>
    names.map((name) => String(fields[name] ?? '').trim()).find((value) => value !== '') ?? '';
  const channel = CHANNELS.find((known) => known === text('channel').toLowerCase());
  if (!channel) return null;
  return {
    id: text('id') || randomUUID(),
    recording_id: text('recording_id', 'recordingId'),
    channel,
    recipient_name: text('recipient_name', 'recipientName', 'name'),
    recipient_id: text('recipient_id', 'recipientId') || null,
    recipient_email: text('recipient_email', 'recipientEmail', 'email') || null,
    share_url: text('share_url', 'shareUrl', 'url') || null,
    shared_at: text('shared_at', 'sharedAt') || new Date().toISOString(),
    shared_by: text('shared_by', 'sharedBy') || null,
  };
}

const sameShare = ({ channel, recipient_id, recipient_email, recipient_name, share_url }: ShareEntry) =>
  [channel, recipient_id, recipient_email, recipient_name, share_url]
    .map((part) => part ?? '')
    .join('|')
    .toLowerCase();

const viewOf = (entry: ShareEntry): SharedWithEntry => ({
  name: entry.recipient_name || entry.recipient_email || entry.channel,
  email: entry.recipient_email ?? '',
  via: entry.channel,
  sharedAt: entry.shared_at,
  url: entry.share_url ?? '',
});

async function readSidecar(media: string): Promise<{ shares: unknown[]; links: unknown[] | null }> {
  try {
    const content: unknown = JSON.parse(await readFile(media + SIDECAR_ENDING, 'utf8'));
    const { shares = content, links } = content as { shares?: unknown; links?: unknown };
    return { shares: Array.isArray(shares) ? shares : [], links: Array.isArray(links) ? links : null };
  } catch {
    return { shares: [], links: null };
  }
}

/** A recording has one link at most, which is the last that was made. */
const linksAmong = (shares: unknown[]) =>
  shares
    .map(normalizeShare)
    .filter((entry) => entry?.channel === 'link' && entry.share_url)
    .slice(-1)
    .map((entry) => entry && linkOfShare(entry));

type Outside = {
  catalogue: Pick<Catalogue, 'all' | 'get' | 'run' | 'transaction' | 'generation'>;
  /** Whose library is in use. */
  libraryContext: () => LibraryContext;
  recordings: Pick<Recordings, 'recordingRowById'>;
};

type Listed = Pick<RecordingView, 'id' | 'video_path'>[];

export type ShareLedger = ReturnType<typeof createShareLedger>;

export function createShareLedger({ catalogue, libraryContext, recordings }: Outside) {
  const write = createCatalogueWrite({ catalogue, libraryContext });
  const inTurn = createTurns();
  /** The catalogue that has taken over what was noted before there was a ledger, and what lies beside the media. */
  let completed = { generation: -1, done: Promise.resolve() };

  const entriesOf = (recordingId: string) =>
    catalogue.all<ShareEntry>('SELECT * FROM recording_shares WHERE recording_id = ? ORDER BY shared_at', [
      recordingId,
    ]);

  /** Sharing the same with the same person again keeps the first entry. */
  async function add(context: LibraryContext, entry: ShareEntry): Promise<ShareEntry> {
    const earlier = (await entriesOf(entry.recording_id)).find((known) => sameShare(known) === sameShare(entry));
    if (earlier) return earlier;
    // A copied side file names the entries of the recording that it was copied from.
    const isTaken = await catalogue.get('SELECT id FROM recording_shares WHERE id = ?', [entry.id]);
    const added = isTaken ? { ...entry, id: randomUUID() } : entry;
    await write(context, [
      `INSERT INTO recording_shares (${COLUMNS}) VALUES (${COLUMNS.map(() => '?')})`,
      COLUMNS.map((column) => added[column] || null),
    ]);
    return added;
  }

  /** Empty for a meeting. */
  async function mediaOf(recordingId: string): Promise<string> {
    const row = await recordings.recordingRowById(recordingId).catch(() => null);
    return row?.video_path ?? '';
  }

  async function writeSidecar(context: LibraryContext, recordingId: string, media: string) {
    const links = await linksOf(catalogue, recordingId);
    const content = { shares: await entriesOf(recordingId), links: links.map(linkBeside) };
    if (!stillBound(libraryContext, context)) return;
    // The lists in the catalogue count; a drive that is full or away costs only the copy.
    await writeStateFile(media + SIDECAR_ENDING, JSON.stringify(content, null, 2)).catch(() => {});
  }

  // --- What was noted elsewhere -------------------------------------------------------------------------------------

  /** In the recording's turn. Once the catalogue has an entry it counts alone. */
  async function importInto(context: LibraryContext, recordingId: string, found: readonly unknown[]) {
    if ((await entriesOf(recordingId)).length) return;
    for (const raw of found) {
      const entry = normalizeShare(raw);
      if (entry) await add(context, { ...entry, recording_id: recordingId }).catch(() => {});
    }
  }

  /** In the recording's turn, from its side file. */
  async function importBeside(context: LibraryContext, recordingId: string, media: string) {
    const { shares, links } = await readSidecar(media);
    const isNew = (await entriesOf(recordingId)).length === 0;
    await importInto(context, recordingId, shares);
    for (const link of links ?? (isNew ? linksAmong(shares) : [])) {
      await importLink(context, recordingId, link).catch(() => {});
    }
  }

  /** Without its row, nobody would take the link back when the recording is deleted. */
  async function importLink(context: LibraryContext, recordingId: string, given: unknown) {
    const link = readLink(given, context.accountId);
    const known = 'SELECT id FROM share_links WHERE id = ? OR admin_share_id = ?';
    if (!link || (await catalogue.get(known, [link.id, link.admin_share_id]))) return;
    // A copied side file names the link of the recording that it was copied from.
    const isOfAnother =
      link.recording_id !== recordingId && (await recordings.recordingRowById(link.recording_id ?? ''));
    if (!isOfAnother) await write(context, insertLink({ ...link, recording_id: recordingId }));
  }

  /** From the tables that were there before; a missing one is none. */
  async function olderTables(wanted?: string) {
    const rowsOf = (table: string) =>
      catalogue
        .all<CatalogueRow & { recording_id: string }>(
          `SELECT * FROM ${table}${wanted ? ' WHERE recording_id = ?' : ''}`,
          wanted ? [wanted] : [],
        )
        .catch(() => []);
    const older = [
      ...(await rowsOf('slack_shares')).map((row) => ({ ...row, channel: 'slack', recipient_id: row.slack_user_id })),
      ...(await rowsOf('teams_shares')).map((row) => ({ ...row, channel: 'teams', recipient_id: row.aad_user_id })),
      ...(await rowsOf('share_links')).map((row) => ({
        id: `link-${row.id}`,
        recording_id: row.recording_id,
        channel: 'link',
        name: 'Online link',
        url: row.watch_url,
        shared_at: row.created_at,
      })),
    ];
    return byRecording(older);
  }

  /** Once for each catalogue: most recordings were never shared, and need not be looked at one by one. */
  function complete(recordings: Listed): Promise<void> {
    const context = libraryContext();
    const { generation } = context;
    // Two listings may come at once, and both want the whole.
    if (completed.generation !== generation) {
      const done = importAll(context, recordings).catch((error) => console.warn('tavlo: earlier shares', error));
      completed = { generation, done };
    }
    return completed.done;
  }

  async function importAll(context: LibraryContext, recordings: Listed) {
    const owners = new Map(recordings.map(({ id, video_path }) => [video_path, id]));
    for (const folder of new Set(recordings.map(({ video_path }) => video_path && dirname(video_path)))) {
      const names = folder ? await readdir(folder).catch(() => []) : [];
      for (const name of names.filter((name) => name.endsWith(SIDECAR_ENDING))) {
        const media = join(folder, name.slice(0, -SIDECAR_ENDING.length));
        const id = owners.get(media);
        if (id) await inTurn(id, () => importBeside(context, id, media));
      }
    }
    for (const [id, rows] of await olderTables()) await inTurn(id, () => importInto(context, id, rows));
  }

  return {
    /** Notes a share after it has worked. */
    rememberRecordingShare: (context: LibraryContext, recordingId: string, given: Share): Promise<ShareEntry> =>
      inTurn(recordingId, async () => {
        const entry = normalizeShare({ ...given, recording_id: recordingId });
        if (!entry?.recording_id) throw userError('NO_RECORDING_ID', 'Share needs a recording id.');
        const media = await mediaOf(recordingId);
        if (media) await importBeside(context, recordingId, media);
        const added = await add(context, entry);
        if (media) await writeSidecar(context, recordingId, media);
        return added;
      }),

    /** After the recording's links have changed. */
    writeBeside: (context: LibraryContext, recordingId: string) =>
      inTurn(recordingId, async () => {
        const media = await mediaOf(recordingId);
        if (media) await writeSidecar(context, recordingId, media);
      }),

    async sharedWithFor(recordingId: string): Promise<SharedWithEntry[]> {
      const context = libraryContext();
      if ((await entriesOf(recordingId)).length === 0) {
        await inTurn(recordingId, async () => {
          const media = await mediaOf(recordingId);
          if (media) await importBeside(context, recordingId, media);
          for (const [, rows] of await olderTables(recordingId)) await importInto(context, recordingId, rows);
        });
      }
      return (await entriesOf(recordingId)).map(viewOf);
    },

    /** The same for a whole listing. */
    async sharedWithForAll(recordings: Listed): Promise<Map<string, SharedWithEntry[]>> {
      await complete(recordings);
      const entries = await catalogue.all<ShareEntry>('SELECT * FROM recording_shares ORDER BY shared_at');
      return new Map([...byRecording(entries)].map(([id, shares]) => [id, shares.map(viewOf)]));
    },
  };
}
