import { readdir, rm, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isAccountUnchanged, type LibraryContext, requireUnchangedAccount } from '../../account/library-context';
import { inBackground } from '../../core/in-background';
import type { RequestHandlers } from '../../core/operation';
import type { PlatformName } from '../../core/platform-name';
import { createSerialQueue } from '../../core/serial-queue';
import type { Settings } from '../../core/settings-values';
import { userError } from '../../core/user-error';
import { exchangeFolder, removeExchangeFiles } from '../../core/working-folder';
import type { RowToShare } from '../../library/current-export';
import { earlierParts, ensureMp4PartsForWhatsapp } from '../../library/media/share-size';
import type { Recordings } from '../../library/recordings';
import { safeFileId } from '../../library/safe-file-id';
import { statOf } from '../../library/storage';
import { baseNameFor } from '../file-names';
import type { sharingOperations } from '../operations';
import { asSoundAlone, findShared, sharedPart } from '../recording-copy';
import type { ShareLedger } from '../share-ledger';
import type { SharesUnderWay } from '../shares-under-way';
import { formatChatId, pasteHint, type WhatsAppApp, type WhatsAppKind } from './whatsapp-app';

/** How long to wait until the app has opened and has the focus. What is copied before that could be lost. */
const APP_OPENS_MS = 400;
const LARGEST_DOCUMENT = 2 * 1024 ** 3;

export type WhatsAppShare = { recordingId: string; as?: WhatsAppKind; note?: string; phone?: string };
export type WhatsAppShareResult = {
  mode: 'clipboard';
  as: WhatsAppKind;
  /** Digits only. */
  phone?: string;
  /** How many parts there are. Only the first one is on the clipboard. */
  partCount: number;
  usesWeb: boolean;
  hint: string;
};
export type WhatsAppStatus = { installed: boolean; platform: PlatformName; usesWeb: boolean };

type WhatsAppParts = {
  platform: PlatformName;
  app: WhatsAppApp;
  copyFiles: (paths: string[]) => Promise<void>;
  settings: () => Settings;
  libraryContext: () => LibraryContext;
  recordings: Pick<Recordings, 'rowToShare'>;
  ledger: Pick<ShareLedger, 'rememberRecordingShare'>;
  underWay: SharesUnderWay;
};

/**
 * WhatsApp accepts files only from a person. So the recording is copied to the clipboard, in files that are small
 * enough, and the user pastes them.
 */
export function createWhatsApp(parts: WhatsAppParts) {
  const { platform, app, copyFiles, settings, libraryContext, recordings, ledger, underWay } = parts;
  const inTurn = createSerialQueue();
  /** The files of the last share, which the user can paste one after another. */
  let handedOver: string[] = [];

  /** Finds the file that others should get. */
  async function findSource(place: Settings, row: RowToShare, as: WhatsAppKind) {
    const part = sharedPart(place, row);
    const shared = await findShared(place, row, part);
    if (as === 'document' && (statOf(shared.path)?.size ?? 0) > LARGEST_DOCUMENT) {
      const sentence = 'WhatsApp takes files up to 2 GB, and this recording is larger. Share a link instead.';
      throw userError('TOO_LARGE', sentence);
    }
    return { part, ...shared };
  }

  /** Deletes files that were made from an older version of the film, or under an earlier title. */
  async function removeOutdated(manifest: string, libraryFile: string) {
    const [made, film] = await Promise.all([manifest, libraryFile].map((path) => stat(path).catch(() => null)));
    // An earlier version that has replaced the film keeps its `mtimeMs`.
    const isOutdated = !made || (film?.ctimeMs ?? 0) > made.mtimeMs;
    if (!isOutdated) return;
    const folder = dirname(manifest);
    await Promise.all((await readdir(folder)).map((name) => rm(join(folder, name), { force: true })));
  }

  /**
   * Makes the files to paste, named after the recording. They stay afterwards, because the clipboard only has their
   * paths.
   */
  async function prepare(
    began: LibraryContext,
    place: Settings,
    row: RowToShare,
    as: WhatsAppKind,
    signal: AbortSignal,
  ) {
    const names = [safeFileId(row.id), `whatsapp-${as}`] as const;
    const folder = exchangeFolder(...names);
    const baseName = baseNameFor(row);
    try {
      const source = await findSource(place, row, as);
      const cacheKey = [
        source.part,
        row[`${source.part}_key`] ?? '',
        row.export_key ?? '',
        // All exports of a recording have the same name.
        row.export_made_of ?? '',
        row.created_at ?? '',
        as === 'document' ? 'doc' : 'video',
      ].join(':');
      await removeOutdated(join(folder, `${baseName}.manifest.json`), source.path);
      const options = { cacheKey, split: as === 'video', signal };
      const copy = join(folder, baseName + (source.extension || '.webm'));
      const make = async () => {
        await source.copyTo(copy, signal);
        const made = await ensureMp4PartsForWhatsapp(copy, folder, baseName, options);
        if (!made.paths.some((path) => resolve(path) === resolve(copy))) await rm(copy, { force: true });
        return made;
      };
      // Looked up before the copy is made, because that can encode the whole film.
      const made = earlierParts(folder, baseName, options) ?? (await make());
      requireUnchangedAccount(libraryContext, began);
      signal.throwIfAborted();
      return { ...made, paths: await Promise.all(made.paths.map(asSoundAlone)) };
    } catch (error) {
      removeExchangeFiles(...names);
      signal.throwIfAborted();
      throw error;
    }
  }

  async function copyPart(part: number): Promise<true> {
    const path = handedOver[part - 1] ?? '';
    if (!statOf(path)) throw userError('NOT_PREPARED', 'This part is no longer there. Share the recording again.');
    await copyFiles([path]).catch((error) => {
      throw userError('NOT_COPIED', 'Could not copy the video to the clipboard.', error);
    });
    return true;
  }

  async function whatsappShare(request: WhatsAppShare, signal: AbortSignal): Promise<WhatsAppShareResult> {
    const { recordingId, note = '', phone: given = '' } = request;
    const began = libraryContext();
    const place = { ...settings() };
    const as: WhatsAppKind = request.as === 'document' ? 'document' : 'video';
    const row = await recordings.rowToShare(recordingId);
    const { paths, losslessRemux } = await prepare(began, place, row, as, signal);

    const phone = formatChatId(given);
    const caption = [note.trim(), row.title ? `Tavlo: ${row.title}` : 'Shared from Tavlo'].filter(Boolean).join('\n\n');
    const installed = await app.isInstalled();
    inBackground('tavlo: opening WhatsApp', () => app.openWhatsAppChat(phone, caption, installed));
    await wait(APP_OPENS_MS);
    handedOver = paths;
    await copyPart(1);

    if (isAccountUnchanged(libraryContext, began)) {
      const entry = { channel: 'whatsapp' as const, name: `WhatsApp ${as}`, sharedAt: new Date().toISOString() };
      await ledger.rememberRecordingShare(began, recordingId, entry).catch(() => {});
    }
    const done = { platform, as, fileCount: paths.length, lossless: losslessRemux, installed };
    return {
      mode: 'clipboard',
      as,
      ...(phone && { phone }),
      partCount: paths.length,
      usesWeb: !installed,
      hint: pasteHint({ ...done, hasPhone: phone !== '' }),
    };
  }

  return {
    requests: {
      async whatsappStatus(): Promise<WhatsAppStatus> {
        const installed = await app.isInstalled();
        return { installed, platform, usesWeb: !installed };
      },
      whatsappCopyPart: copyPart,
      whatsappShare: (request) =>
        underWay.run(request.recordingId, (signal) => inTurn(() => whatsappShare(request, signal))),
    } satisfies Partial<RequestHandlers<typeof sharingOperations>>,
  };
}
