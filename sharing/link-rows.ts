import type { Catalogue, CatalogueRow, CatalogueStatement } from '../library/catalogue/catalogue';
import { isShareId, SHARE_RETENTION_DAYS, shareExpiresAt, shareKeyOwnedBy } from './share-options';

/** What the catalogue keeps of an online link, and the side file of its film. */
export type LinkRow = Record<
  'id' | 'recording_id' | 'created_at' | 'expires_at' | 'video_key' | 'transcript_key',
  string | null
> &
  Record<'admin_share_id' | 'watch_url' | 'access' | 'viewer_emails' | 'storage_source', string | null> & {
    retention_days: number | null;
    /** Of a file in the user's own bucket: signed here, and good for a week at most. */
    file_url: string | null;
  };

const COLUMNS = [
  'id',
  'recording_id',
  'created_at',
  'expires_at',
  'video_key',
  'transcript_key',
  'admin_share_id',
  'watch_url',
  'access',
  'retention_days',
  'viewer_emails',
  'storage_source',
  'file_url',
] as const;

/** The newest first. */
export const linksOf = (catalogue: Pick<Catalogue, 'all'>, recordingId: string) =>
  catalogue.all<LinkRow & CatalogueRow>('SELECT * FROM share_links WHERE recording_id = ? ORDER BY created_at DESC', [
    recordingId,
  ]);

export const insertLink = (link: LinkRow): CatalogueStatement => [
  `INSERT INTO share_links (${COLUMNS}) VALUES (${COLUMNS.map(() => '?')})`,
  COLUMNS.map((column) => link[column]),
];

/** For the side file, which other programs read as well: whoever has the address of a file gets that file. */
export const linkBeside = ({ file_url: _, ...link }: LinkRow) => link;

/** From a side file, which anybody can have written: what it names online is deleted with the film. */
export function readLink(given: unknown, userId: string): LinkRow | null {
  if (typeof given !== 'object' || given === null) return null;
  const fields = given as Partial<Record<string, unknown>>;
  const isValue = (value: unknown) => typeof value === 'string' || typeof value === 'number';
  const told = COLUMNS.map((name) => [name, isValue(fields[name]) ? fields[name] : null]);
  const link: LinkRow = { ...Object.fromEntries(told), file_url: null };
  const ownKey = (key: string | null) => (key && isShareId(userId) && shareKeyOwnedBy(userId, key) ? key : null);
  return { ...link, video_key: ownKey(link.video_key), transcript_key: ownKey(link.transcript_key) };
}

/** Earlier versions noted no more than this of a link. The address ends in the id of the page. */
export const linkOfShare = (share: {
  id: string;
  recording_id: string;
  share_url: string | null;
  shared_at: string;
}) => ({
  id: share.id,
  recording_id: share.recording_id,
  created_at: share.shared_at,
  // It may be online for that long.
  expires_at: shareExpiresAt(Math.max(...SHARE_RETENTION_DAYS), Date.parse(share.shared_at) || 0),
  admin_share_id: share.share_url?.split('/').at(-1),
  watch_url: share.share_url,
});
