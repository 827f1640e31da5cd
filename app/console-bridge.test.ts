import { request } from 'node:http';
import { expect, test } from 'vitest';
import { startConsoleBridge } from './console-bridge';

const OWN = 'https://console.test:8443';

test('lets only the web console and programs on this computer see Tavlo and bring it to the front', async () => {
  let opened = 0;
  let fails = false;
  const bridge = await startConsoleBridge({
    port: 0,
    consoleAddress: () => `${OWN}/app/`,
    onOpen: () => {
      if (fails) throw new Error('no window');
      opened += 1;
    },
  });
  const ask = (method: string, path: string, origin?: string) =>
    new Promise<[number | undefined, string | undefined, string]>((resolve, reject) => {
      const headers = { ...(origin ? { origin } : {}), 'Content-Length': method === 'POST' ? 4 : 0 };
      const asking = request({ port: bridge.port, host: '127.0.0.1', method, path, headers }, (answer) => {
        let body = '';
        answer.on('data', (piece) => {
          body += piece;
        });
        answer.on('end', () => resolve([answer.statusCode, answer.headers['access-control-allow-origin'], body]));
      });
      asking.on('error', reject);
      asking.end(method === 'POST' ? 'body' : undefined);
    });
  try {
    expect(await ask('GET', '/status?x', OWN)).toEqual([200, OWN, '{"ok":true}']);
    expect(await ask('GET', '/status')).toEqual([200, undefined, '{"ok":true}']);
    expect(await ask('OPTIONS', '/any', OWN)).toEqual([204, OWN, '']);
    expect(await ask('GET', '/status', 'https://console.test')).toEqual([403, undefined, '']);
    expect(await ask('POST', '/open', 'null')).toEqual([403, undefined, '']);
    expect((await ask('GET', '/open', OWN))[0]).toBe(404);
    expect((await ask('GET', '//'))[0]).toBe(400);
    expect(opened).toBe(0);
    expect(await ask('POST', '/open', OWN)).toEqual([204, OWN, '']);
    expect(opened).toBe(1);
    fails = true;
    expect((await ask('POST', '/open'))[0]).toBe(500);
    const second = startConsoleBridge({ port: bridge.port, onOpen: () => {} });
    await expect(second).rejects.toMatchObject({ code: 'PORT_IN_USE', cause: { code: 'EADDRINUSE' } });
    expect((await ask('GET', '/status'))[0]).toBe(200);
  } finally {
    await bridge.close();
  }
});
