import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test, vi } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import type { PageFrame, WaitingFrame } from './page-frames';
import { createPageLink } from './page-link';
import { decode, encode } from './wire';

test('answers a request even if the connection broke while it was being opened', async () => {
  const server = createServer();
  const sockets = new WebSocketServer({ noServer: true });
  const heard: string[] = [];
  server.once('upgrade', (_request, first) => {
    first.destroy();
    server.on('upgrade', (request, socket, head) =>
      sockets.handleUpgrade(request, socket, head, (line) =>
        line.on('message', (data) => {
          const frame = decode(data.toString()) as WaitingFrame | (PageFrame & { id: number; channel: string });
          if (frame.kind === 'waiting') {
            for (const id of frame.ids) line.send(encode({ kind: 'failure', id, message: 'Error: It was lost.' }));
            return;
          }
          heard.push(frame.channel);
          // The connection breaks after the second request was sent.
          if (heard.length === 1) line.send(encode({ kind: 'reply', id: frame.id, value: 'here' }));
          else line.terminate();
        }),
      ),
    );
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  class QuietSocket extends WebSocket {
    constructor(address: string) {
      super(address);
      this.on('error', () => {});
    }
  }
  // These are not restored, because a link keeps reconnecting after its test.
  vi.stubGlobal('WebSocket', QuietSocket);
  vi.stubGlobal('location', { host: `127.0.0.1:${(server.address() as AddressInfo).port}` });

  const link = createPageLink({ token: 'page' });
  expect(await link.request('get-recorder-config', [])).toBe('here');
  await expect(link.request('begin-recording', [])).rejects.toThrow('It was lost.');
  expect(heard).toEqual(['get-recorder-config', 'begin-recording']);
  server.close();
});
