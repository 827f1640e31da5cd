import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { createOwnServer, FORBIDDEN } from '../platform/own-connection';
import type { Whisper } from '../speech/tools/whisper';
import type { CreateCaptionEngine } from './caption-engine';

const PATH = '/transcribe';
const READY = JSON.stringify({ type: 'ready', model: 'tavlo-transcribe', contexts: 1 });

type Outside = { whisper: Pick<Whisper, 'budget' | 'modelPath'>; createCaptionEngine: CreateCaptionEngine };

/**
 * Serves captions to other programs of this user, which send 16 kHz audio. Only one program is served at a time, and a
 * new connection replaces the previous one. Web pages are refused. Nothing starts this server yet.
 */
export async function startTavloStreamWs({ whisper, createCaptionEngine }: Outside) {
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false });
  let endCurrent = () => {};

  function serve(socket: WebSocket) {
    endCurrent();
    const session = createCaptionEngine({
      budget: whisper.budget(),
      modelPath: whisper.modelPath(),
      preferNative: true,
      onEvent(event) {
        if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(event));
      },
    });
    let isOpen = true;
    const end = () => {
      if (isOpen) session.close();
      isOpen = false;
    };
    endCurrent = end;
    socket.on('message', (audio: Buffer, isBytes) => {
      if (isBytes && isOpen) session.push(audio, 0);
    });
    // A `close` event follows every error.
    socket.on('error', () => {});
    socket.on('close', end);
    socket.send(READY);
  }

  const server = createOwnServer(
    (_request, response) => void response.writeHead(404).end(),
    (request, socket, head) => {
      const isProgram = request.url === PATH && request.headers.origin === undefined;
      if (isProgram) sockets.handleUpgrade(request, socket, head, serve);
      else socket.end(FORBIDDEN);
    },
  );
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = (server.address() ?? {}) as Partial<AddressInfo>;
  if (!port) throw new Error('Tavlo stream WebSocket did not bind');
  return {
    port,
    close() {
      endCurrent();
      for (const socket of sockets.clients) socket.terminate();
      sockets.close();
      server.close();
    },
  };
}
