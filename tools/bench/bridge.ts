import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type WebSocket, WebSocketServer } from 'ws';
import { createBridge } from '../../app/bridge';
import { openTestDisplay } from '../../tests/display';
import { startTestPlatform } from '../../tests/platform';
import { openBareWindow } from './bare-window';
import { type Extent, type Figure, measureAlternately } from './measure';

/** Runs in both pages. Returns the milliseconds per answer. */
const MEASURE = `async (ask, value, times) => {
  const start = performance.now();
  for (let time = 0; time < times; time += 1) await ask(value);
  return (performance.now() - start) / times;
}`;

const BARE_PAGE = `<!doctype html><title>Page</title><script>
  const measure = ${MEASURE};
  const open = (path) => Object.assign(new WebSocket('ws://' + location.host + path), { binaryType: 'arraybuffer' });
  const echo = open('/echo');
  const ask = (value) => new Promise((answered) => { echo.onmessage = answered; echo.send(value); });
  echo.onopen = () => {
    const orders = open('/orders');
    orders.onmessage = async ({ data }) => {
      const [bytes, times] = JSON.parse(data);
      orders.send(String(await measure(ask, bytes ? new Uint8Array(bytes) : '["get-version"]', times)));
    };
  };
</script>`;

/** Opens a page that has only a socket, and a server that sends back what it receives. */
async function openBareEcho() {
  const profile = mkdtempSync(join(tmpdir(), 'tavlo-echo-'));
  const http = createServer((_request, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end(BARE_PAGE),
  );
  const sockets = new WebSocketServer({ server: http });
  const ordered = new Promise<WebSocket>((resolve) => {
    sockets.on('connection', (socket, { url }) => {
      if (url === '/orders') resolve(socket);
      else socket.on('message', (data, binary) => socket.send(data, { binary }));
    });
  });
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve));
  const window = openBareWindow(`http://127.0.0.1:${(http.address() as AddressInfo).port}/`, profile);
  const orders = await ordered;
  return {
    measure: (bytes: number, times: number) =>
      new Promise<number>((resolve) => {
        orders.once('message', (answer) => resolve(Number(answer)));
        orders.send(JSON.stringify([bytes, times]));
      }),
    async close() {
      await window.close();
      sockets.close();
      http.closeAllConnections();
      http.close();
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

export async function measureBridge({ brief }: Extent): Promise<Figure[]> {
  const display = await openTestDisplay();
  const bridge = createBridge();
  bridge.handle({ getVersion: () => '1.0.0' });
  bridge.handleChannel('append-chunk', (_id, bytes) => bytes);
  const app = await startTestPlatform({ traffic: bridge.traffic });
  const bare = await openBareEcho();
  const rounds = brief ? 3 : 15;
  try {
    const window = app.platform.windows.open({
      page: '/?view=main',
      title: 'Tavlo',
      size: { width: 1180, height: 760 },
      bridge: 'murri',
      visible: true,
    });
    const request = await measureAlternately(
      rounds,
      () => window.evaluate<number>(`(${MEASURE})(murri.getVersion, undefined, 500)`),
      () => bare.measure(0, 500),
    );
    const megabyte = await measureAlternately(
      rounds,
      () =>
        window.evaluate<number>(
          `(${MEASURE})((bytes) => murri.appendChunk('', bytes), new Uint8Array(${1024 * 1024}), 20)`,
        ),
      () => bare.measure(1024 * 1024, 20),
    );
    return [
      { name: 'Round trip of a request', ...request, unit: 'ms' },
      { name: 'Round trip of 1 MB', ...megabyte, unit: 'ms' },
    ];
  } finally {
    await bare.close();
    app.stop();
    display.close();
  }
}
