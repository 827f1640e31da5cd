import { once } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { runtimeBudget } from '../speech/tools/runtime-budget';
import type { EngineEvent } from './caption-engine';
import { startTavloStreamWs } from './tavlo-stream-ws';

/** Starts a server whose engine reports how many bytes it has received. */
async function openFront() {
  const closed: number[] = [];
  let sessions = 0;
  const front = await startTavloStreamWs({
    whisper: { budget: () => runtimeBudget({ totalBytes: 16e9, cpuCount: 4 }), modelPath: () => '/model' },
    createCaptionEngine({ onEvent }: { onEvent: (event: EngineEvent) => void }) {
      const id = ++sessions;
      const push = ({ length }: Uint8Array, offsetMs: number) =>
        onEvent({ type: 'final', text: `${length}`, offsetMs });
      return { push, close: () => void closed.push(id) } as never;
    },
  });
  onTestFinished(front.close);
  return { closed, address: `ws://127.0.0.1:${front.port}/transcribe` };
}

async function connect(address: string) {
  const socket = new WebSocket(address);
  const heard: unknown[] = [];
  socket.on('message', (text) => heard.push(JSON.parse(String(text))));
  await once(socket, 'open');
  await vi.waitFor(() => expect(heard).toEqual([{ type: 'ready', model: 'tavlo-transcribe', contexts: 1 }]));
  return { socket, heard };
}

test('serves captions to a program that sends audio, until another program connects', async () => {
  const { address, closed } = await openFront();
  const first = await connect(address);
  first.socket.send('text is no sound');
  first.socket.send(new Uint8Array(3200));
  await vi.waitFor(() => expect(first.heard.slice(1)).toEqual([{ type: 'final', text: '3200', offsetMs: 0 }]));
  const second = await connect(address);
  expect(closed).toEqual([1]);
  first.socket.close();
  await once(first.socket, 'close');
  second.socket.send(new Uint8Array(2));
  await vi.waitFor(() => expect(second.heard).toHaveLength(2));
  second.socket.close();
  await vi.waitFor(() => expect(closed).toEqual([1, 2]));
});

test('refuses web pages', async () => {
  const { address } = await openFront();
  const page = new WebSocket(address, { origin: 'https://example.com' });
  expect(String((await once(page, 'error'))[0])).toContain('403');
});
