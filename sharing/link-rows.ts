import type { Catalogue, CatalogueRow, CatalogueStatement } from '../library/catalogue/catalogue';
import { isShareId, SHARE_RETENTION_DAYS, shareExpiresAt, shareKeyOwnedBy } from './share-options';

/** What the catalogue and the film's side file store about an online link. */
export type LinkRow = Record<
  'id' | 'recording_id' | 'created_at' | 'expires_at' | 'video_key' | 'transcript_key',
  string | null
> &
  Record<'admin_share_id' | 'watch_url' | 'access' | 'viewer_emails' | 'storage_source', string | null> & {
    retention_days: number | null;
    /** The address of a file in the user's own bucket. It is signed on this computer, and valid for a week at most. */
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

/** Returns the links of a recording, the newest first. */
export const linksOf = (catalogue: Pick<Catalogue, 'all'>, recordingId: string) =>
  catalogue.all<LinkRow & CatalogueRow>('SELECT * FROM share_links WHERE recording_id = ? ORDER BY created_at DESC', [
    recordingId,
  ]);

export const insertLink = (link: LinkRow): CatalogueStatement => [
  `INSERT INTO share_links (${COLUMNS}) VALUES (${COLUMNS.map(() => '?')})`,
  COLUMNS.map((column) => link[column]),
];

/**
 * Returns the part of a link for the side file. Other programs can read that file, and anybody with the film's address
 * could get the film.
 */
export const toSidecarLink = ({ file_url: _, ...link }: LinkRow) => link;

/**
 * Reads a link from a side file. Any program could have written it, and the files that it names online are deleted with
 * the film, so they have to be in the user's own folder.
 */
export function readLink(given: unknown, userId: string): LinkRow | null {
  if (typeof given !== 'object' || given === null) return null;
  const fields = given as Partial<Record<string, unknown>>;
  const isValue = (value: unknown) => typeof value === 'string' || typeof value === 'number';
  const told = COLUMNS.map((name) => [name, isValue(fields[name]) ? fields[name] : null]);
  const link: LinkRow = { ...Object.fromEntries(told), file_url: null };
  const ownKey = (key: string | null) => (key && isShareId(userId) && shareKeyOwnedBy(userId, key) ? key : null);
  return { ...link, video_key: ownKey(link.video_key), transcript_key: ownKey(link.transcript_key) };
}

/**
 * Rebuilds a link from a share, because earlier versions stored nothing else. The address ends with the id of the page.
 */
export const linkOfShare = (share: {
  id: string;
  recording_id: string;
  share_url: string | null;
  shared_at: string;
}) => ({
  id: share.id,
  recording_id: share.recording_id,
  created_at: share.shared_at,
  // It may be online for the longest time that can be chosen.
  expires_at: shareExpiresAt(Math.max(...SHARE_RETENTION_DAYS), Date.parse(share.shared_at) || 0),
  admin_share_id: share.share_url?.split('/').at(-1),
  watch_url: share.share_url,
});
