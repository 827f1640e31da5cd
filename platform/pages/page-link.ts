import {
  type MainFrame,
  type PageFrame,
  type PageStart,
  POST_PATH,
  SOCKET_PATH,
  TOKEN_HEADER,
  type WaitingFrame,
  type WindowWish,
} from './page-frames';
import { decode, encode, filesIn } from './wire';

const RETRY_MS = 250;

type Waiting = {
  resolve: (value: unknown) => void;
  reject: (error: Error) => void;
  prefix: string;
  /** The parts of a long list that have arrived so far. */
  parts: unknown[][];
};
type Listener = (...values: unknown[]) => void;

/** The page's end of its socket, which keeps requests, messages and events in order. */
export function createPageLink({ token }: Pick<PageStart, 'token'>) {
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, Set<{ listener: Listener }>>();
  // If the page is loaded again, it must not take the answers to earlier requests for its own.
  let lastId = Math.floor(Math.random() * 2 ** 50);
  let socket: WebSocket;
  // Frames from before the socket was open. They are sent first, in the same order.
  let early: { frame: PageFrame; encoded: string | Uint8Array<ArrayBuffer> }[] = [];

  function connect() {
    socket = new WebSocket(`ws://${location.host}${SOCKET_PATH}?window=${token}`);
    socket.binaryType = 'arraybuffer';
    socket.onopen = () => {
      const unsent = early;
      early = [];
      // After a lost connection, as when the computer was asleep, the answers to earlier requests still come, but
      // requests may also have been lost on their way.
      const unsentIds = new Set(unsent.map(({ frame }) => 'id' in frame && frame.id));
      const ids = [...waiting.keys()].filter((id) => !unsentIds.has(id));
      if (ids.length > 0) socket.send(encode({ kind: 'waiting', ids } satisfies WaitingFrame));
      for (const { encoded } of unsent) socket.send(encoded);
    };
    socket.onmessage = ({ data }) =>
      receive(decode(typeof data === 'string' ? data : new Uint8Array(data)) as MainFrame);
    socket.onclose = () => {
      setTimeout(connect, RETRY_MS);
    };
  }

  function receive(frame: MainFrame) {
    if (frame.kind === 'event') {
      for (const { listener } of [...(listeners.get(frame.channel) ?? [])]) {
        try {
          listener(...frame.values);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const asked = waiting.get(frame.id);
    if (frame.kind === 'part') {
      asked?.parts.push(frame.items);
      return;
    }
    waiting.delete(frame.id);
    if (frame.kind === 'reply')
      asked?.resolve(asked.parts.length > 0 ? [...asked.parts, frame.value].flat() : frame.value);
    else asked?.reject(new Error(asked.prefix + frame.message));
  }

  function send(frame: PageFrame, files?: Map<Blob, string>) {
    const encoded = encode(frame, files);
    if (socket.readyState === WebSocket.OPEN) socket.send(encoded);
    else early.push({ frame, encoded });
  }

  function ask(frame: PageFrame & { id: number }, prefix: string, files?: Map<Blob, string>): Promise<unknown> {
    return new Promise((resolve, reject) => {
      waiting.set(frame.id, { resolve, reject, prefix, parts: [] });
      send(frame, files);
    });
  }

  /** Sends files before the request that they belong to. The main process writes them straight to disk. */
  async function post(files: Blob[]): Promise<Map<Blob, string>> {
    const ids = new Map<Blob, string>();
    for (const file of files) {
      const posted = fetch(POST_PATH, { method: 'POST', headers: { [TOKEN_HEADER]: token }, body: file });
      // On a full disk, the connection may break before the answer.
      const answer = await posted.catch(() => null);
      if (!answer?.ok) throw new Error('There may not be enough disk space for this. Make some room and try again.');
      ids.set(file, await answer.text());
    }
    return ids;
  }

  connect();
  return {
    async request(channel: string, values: unknown[]): Promise<unknown> {
      lastId += 1;
      const frame = { kind: 'request', id: lastId, channel, values } as const;
      const prefix = `Error invoking remote method '${channel}': `;
      const files = filesIn(values);
      // Without files, the request is sent at once, so that requests arrive in the order of the calls.
      return ask(frame, prefix, files.length > 0 ? await post(files) : undefined);
    },
    message(channel: string, values: unknown[]) {
      send({ kind: 'message', channel, values });
    },
    wish(wish: WindowWish): Promise<unknown> {
      lastId += 1;
      return ask({ kind: 'wish', id: lastId, wish }, '');
    },
    listen(channel: string, listener: Listener): () => void {
      const entry = { listener };
      const heard = listeners.get(channel) ?? new Set();
      listeners.set(channel, heard.add(entry));
      return () => {
        heard.delete(entry);
      };
    },
  };
}

export type PageLink = ReturnType<typeof createPageLink>;
