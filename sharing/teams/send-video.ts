import { sendToAddress, type UploadBody } from '../../account/put-to-address';
import { codeOf, userError } from '../../core/user-error';
import { escapeHtml } from '../../platform/loopback-pages';
import type { OutgoingVideo } from '../direct-share';
import { type Graph, readGraphAnswer } from './graph';
import type { TeamsIdentity } from './teams-connection';

/** Larger files go up in pieces. */
const SIMPLE_UPLOAD_BYTES = 4 * 1024 * 1024;
/** Microsoft wants a multiple of 327,680. */
const PIECE_BYTES = 10 * 327_680;
const REJECTED = 'Teams rejected the video upload.';

const TYPES: Record<string, string> = {
  '.webm': 'video/webm',
  '.mp4': 'video/mp4',
  '.m4a': 'audio/mp4',
  '.mov': 'video/quicktime',
};

type Item = {
  id: string;
  name: string;
  eTag: string;
  webUrl: string;
  '@microsoft.graph.downloadUrl': string;
};

export type TeamsShareResult = { chatId: string; fileId: string; webUrl: string };

type Video = OutgoingVideo & {
  token: string;
  /** After a long upload the first one can have run out. */
  freshToken: () => Promise<string>;
  /** Who sends it. */
  self: TeamsIdentity;
  userId: string;
  note: string;
};

/** Sends a file to a colleague in the chat that the user has with them. */
export function createSendVideo({ graph, addressOf }: Graph) {
  async function openChat({ token, self, userId, signal }: Video) {
    const members = [self.userId, userId].map((id) => ({
      '@odata.type': '#microsoft.graph.aadUserConversationMember',
      roles: ['owner'],
      'user@odata.bind': `${addressOf('/users')}('${id.replaceAll("'", "''")}')`,
    }));
    const json = { chatType: 'oneOnOne', members };
    const chat = await graph<{ id: string; webUrl: string }>('/chats', { token, signal, method: 'POST', json });
    if (!chat.id) throw userError('NO_CHAT', 'Could not open a Teams chat with that person.');
    return { id: chat.id, webUrl: chat.webUrl ?? '', path: `/chats/${encodeURIComponent(chat.id)}` };
  }

  // --- The file -----------------------------------------------------------------------------------------------------

  /** The files of all chats lie in one folder, where an older one of the same name must stay as it is. */
  async function upload(video: Video, driveId: string, folderId: string): Promise<Partial<Item>> {
    const { token, file, fileName, signal } = video;
    const place = `/drives/${driveId}/items/${folderId}:/${encodeURIComponent(fileName)}:`;
    if (file.size > SIMPLE_UPLOAD_BYTES) return uploadInPieces(video, place);
    const address = addressOf(`${place}/content`);
    address.searchParams.set('@microsoft.graph.conflictBehavior', 'rename');
    const type = TYPES[file.extension.toLowerCase()] ?? 'application/octet-stream';
    return put(address.href, file, { Authorization: `Bearer ${token}`, 'Content-Type': type }, signal);
  }

  async function put(address: string, body: UploadBody, headers: Record<string, string>, signal: AbortSignal) {
    const { status, answer } = await sendToAddress(address, body, { method: 'PUT', headers, signal });
    return { status, ...readGraphAnswer<Item>(status, answer, REJECTED) };
  }

  async function uploadInPieces({ token, file, fileName, signal }: Video, place: string): Promise<Partial<Item>> {
    const item = { '@microsoft.graph.conflictBehavior': 'rename', name: fileName };
    const session = { token, signal, method: 'POST', json: { item } } as const;
    const { uploadUrl } = await graph<{ uploadUrl: string }>(`${place}/createUploadSession`, session);
    if (!uploadUrl) throw userError('UPLOAD_REFUSED', REJECTED);
    try {
      for (let start = 0; ; start += PIECE_BYTES) {
        const size = Math.min(PIECE_BYTES, file.size - start);
        const range = { 'Content-Range': `bytes ${start}-${start + size - 1}/${file.size}` };
        const received = await put(uploadUrl, { path: file.path, start, size }, range, signal);
        if (start + size < file.size) continue;
        if (received.id) return received;
        throw userError('UPLOAD_REFUSED', REJECTED);
      }
    } catch (error) {
      // The address is enough to have what has arrived thrown away.
      await fetch(uploadUrl, { method: 'DELETE', signal: AbortSignal.timeout(5_000) }).catch(() => {});
      throw error;
    }
  }

  // --- The message --------------------------------------------------------------------------------------------------

  function messageWith(item: Partial<Item>, { fileName, title, note }: Video) {
    const id = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/i.exec(item.eTag ?? '')?.[0] ?? item.id ?? '';
    const name = fileName || item.name || 'recording';
    const text = escapeHtml(note || `Tavlo: ${title || name}`);
    const contentUrl = item.webUrl || item['@microsoft.graph.downloadUrl'] || '';
    return {
      body: { contentType: 'html', content: `${text} <attachment id="${id}"></attachment>` },
      attachments: [{ id, contentType: 'reference', contentUrl, name }],
    };
  }

  return async function shareVideo(video: Video): Promise<TeamsShareResult> {
    const { token, self, userId, signal } = video;
    const wanted = userId.trim().toLowerCase();
    if (wanted && [self.userId, self.email].some((own) => own.trim().toLowerCase() === wanted)) {
      throw userError('cannot_dm_self', 'cannot_dm_self');
    }
    if (!wanted) throw userError('NOBODY_CHOSEN', 'Pick a coworker to send to.');
    const chat = await openChat(video);
    type Folder = { id: string; parentReference: { driveId?: string } };
    const folder = await graph<Folder>(`${chat.path}/filesFolder`, { token, signal });
    const driveId = folder.parentReference?.driveId;
    if (!driveId || !folder.id) throw userError('NO_CHAT_FOLDER', 'Could not open the Teams chat files folder.');

    const item = await upload(video, driveId, folder.id);
    let access = token;
    try {
      const fresh = await video.freshToken();
      // If another account has come into use, it is that one's.
      video.beforeSending();
      access = fresh;
      await graph(`${chat.path}/messages`, { token: access, method: 'POST', json: messageWith(item, video) });
    } catch (error) {
      // Without its message nobody would know what the file is there for. An answer that never came says nothing.
      const isUnsent = codeOf(error) !== 'TEAMS_UNREACHABLE';
      if (isUnsent && item.id) {
        await graph(`/drives/${driveId}/items/${item.id}`, { token: access, method: 'DELETE' }).catch(() => {});
      }
      throw error;
    }
    return { chatId: chat.id, fileId: item.id ?? '', webUrl: chat.webUrl || item.webUrl || '' };
  };
}
