import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { derivePairKey, sealPacked } from '../sharing/phone/phone-wire';

type Sent = {
  port: number;
  desktopId: string;
  film: Buffer;
  code?: string;
  /** The code with which the phone was paired earlier, if it isn't being paired now. */
  keyFrom?: string;
  deviceId?: string;
  id?: string;
  title?: string;
  change?: (body: Buffer) => Buffer;
  /** Delays the rest of the data until the promise resolves. */
  meanwhile?: () => Promise<void>;
};

/** Sends a film like a phone does. Returns the answer, or an empty text if the connection was closed. */
export async function sendFromPhone({ port, desktopId, film, code, keyFrom = code ?? '', ...given }: Sent) {
  const { deviceId = 'pixel', id = 'take_1', title = 'Walk', change = (body) => body, meanwhile } = given;
  const body = sealPacked(derivePairKey(keyFrom, desktopId), film);
  const facts = { id, fileName: 'film.MP4', contentType: 'video/mp4', title, bytes: body.length };
  const socket = connect(port, '127.0.0.1');
  const heard = text(socket).catch(() => '');
  socket.on('error', () => {});
  socket.write(`${JSON.stringify({ deviceId, code, ...facts })}\n`);
  await meanwhile?.();
  socket.end(change(body));
  return heard;
}
