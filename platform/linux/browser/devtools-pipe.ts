import type { Readable, Writable } from 'node:stream';

type Message = {
  id?: number;
  method?: string;
  params?: never;
  sessionId?: string;
  result?: never;
  error?: { message: string };
};
type Asked = {
  method: string;
  session: string | undefined;
  resolve: (value: never) => void;
  reject: (error: Error) => void;
};

export type DevToolsEvent = { method: string; params: never; session: string | undefined };

export type DevToolsPipe = {
  /** Sends a command. Without a session, it is for the browser itself. */
  send<Reply = unknown>(method: string, params?: object, session?: string): Promise<Reply>;
  /** Rejects all open commands, because nobody will answer them any more. */
  end(reason: string): void;
};

/** The DevTools protocol over a pair of pipes, which no other program can reach. */
export function createDevToolsPipe(
  commands: Writable,
  answers: Readable,
  onEvent: (event: DevToolsEvent) => void,
): DevToolsPipe {
  const waiting = new Map<number, Asked>();
  let lastId = 0;
  let ended = '';
  for (const pipe of [commands, answers]) pipe.on('error', () => {});

  function giveUp(reason: string, concerned: (asked: Asked) => boolean) {
    for (const [id, asked] of waiting) {
      if (!concerned(asked)) continue;
      waiting.delete(id);
      asked.reject(new Error(`${asked.method}: ${reason}`));
    }
  }

  readMessages(answers, ({ id, method = '', params, sessionId, result, error }) => {
    if (id === undefined) {
      if (method === 'Target.detachedFromTarget') {
        const { sessionId: gone } = params as unknown as { sessionId: string };
        giveUp('The page has ended.', ({ session }) => session === gone);
      }
      return onEvent({ method, params: params as never, session: sessionId });
    }
    const asked = waiting.get(id);
    waiting.delete(id);
    if (error) asked?.reject(new Error(`${asked.method}: ${error.message}`));
    else asked?.resolve(result as never);
  });

  return {
    send: (method, params = {}, session) =>
      new Promise((resolve, reject) => {
        if (ended) return reject(new Error(`${method}: ${ended}`));
        lastId += 1;
        waiting.set(lastId, { method, session, resolve, reject });
        commands.write(`${JSON.stringify({ id: lastId, method, params, sessionId: session })}\0`);
      }),
    end(reason) {
      ended = reason;
      giveUp(reason, () => true);
    },
  };
}

/** Splits the data into messages. Each one ends with a zero byte, but the pipe can deliver it in several parts. */
function readMessages(pipe: Readable, take: (message: Message) => void) {
  let parts: Buffer[] = [];
  pipe.on('data', (data: Buffer) => {
    let from = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, from)) {
      const message = Buffer.concat([...parts, data.subarray(from, end)]).toString();
      parts = [];
      from = end + 1;
      take(JSON.parse(message) as Message);
    }
    if (from < data.length) parts.push(data.subarray(from));
  });
}
