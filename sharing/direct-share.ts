import { isAccountUnchanged, type LibraryContext } from '../account/library-context';
import type { Settings } from '../core/settings-values';
import { type UserError, userError } from '../core/user-error';
import type { Recordings } from '../library/recordings';
import { statOf } from '../library/storage';
import { fileNameFor } from './file-names';
import { findShared, type PlainCopy, sharedPart, withPlainCopy } from './recording-copy';

type Outside = {
  recordings: Pick<Recordings, 'rowToShare'>;
  settings: () => Settings;
  libraryContext: () => LibraryContext;
  notConnected: () => UserError;
};

/** A recording on its way to a chat. */
export type OutgoingVideo = {
  file: PlainCopy;
  fileName: string;
  title: string;
  signal: AbortSignal;
  /** Must be called right before sending. Throws if the user has cancelled, or if another account is in use. */
  beforeSending: () => void;
};

type Share<Sent> = {
  recordingId: string;
  signal: AbortSignal;
  /**
   * Throws if the chat doesn't accept files of this size. Called before the recording is copied, which takes minutes
   * for the largest files.
   */
  requireFits?: (bytes: number) => void;
  send: (video: OutgoingVideo) => Promise<Sent>;
  /** Keeps in the user's library with whom the recording was shared. */
  remember: (sent: Sent, began: LibraryContext) => Promise<void>;
};

/** For a message that got no answer. It may have arrived, and simply trying again could send it twice. */
export const deliveryUnknownError = (service: string, cause: unknown) =>
  userError(
    'MAYBE_SENT',
    `${service} did not say whether your message arrived. Check in ${service} before you send it again.`,
    cause,
  );

/** Sends a recording from the user to another person, as long as the account that asked for it is in use. */
export function createDirectShare({ recordings, settings, libraryContext, notConnected }: Outside) {
  return async function share<Sent>({ recordingId, signal, requireFits, send, remember }: Share<Sent>): Promise<Sent> {
    const began = libraryContext();
    const place = { ...settings() };
    const row = await recordings.rowToShare(recordingId);
    if (requireFits) {
      const { path } = await findShared(place, row, sharedPart(place, row));
      requireFits(statOf(path)?.size ?? 0);
    }

    const beforeSending = () => {
      signal.throwIfAborted();
      if (!isAccountUnchanged(libraryContext, began)) throw notConnected();
    };

    return withPlainCopy(place, row, signal, async (file) => {
      // Copying takes time, and another account with other people in the chat may be in use by now.
      beforeSending();
      const title = row.title ?? '';
      const fileName = fileNameFor(title, file.extension);
      const sent = await send({ file, fileName, title, signal, beforeSending });
      // The message has been sent, but another account must not remember it.
      if (isAccountUnchanged(libraryContext, began)) {
        // This can fail, for example on a full disk. An error would make the user send the recording again.
        await remember(sent, began).catch((error) => console.warn('tavlo: who got a recording is not stored', error));
      }
      return sent;
    });
  };
}
