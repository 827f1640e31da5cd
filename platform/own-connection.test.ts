import { once } from 'node:events';
import { request } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { isRoot, NOBODY, runAs } from '../tests/other-user';
import { createOwnServer, sameUserRequestOptions } from './own-connection';

test.runIf(isRoot)('our servers refuse other users of the computer, even if they hang up at once', async () => {
  const heard: (string | undefined)[] = [];
  const server = createOwnServer(
    ({ url }, response) => {
      heard.push(url);
      response.end();
    },
    ({ url }, socket) => {
      heard.push(url);
      socket.end('HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n');
    },
  );
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { port } = server.address() as AddressInfo;
  const ask = (path: string) => `fetch('http://127.0.0.1:${port}${path}').then(({ status }) => console.log(status))`;
  const upgrade = (path: string) => `require('http').get({
      port: ${port}, host: '127.0.0.1', path: '${path}', headers: { Connection: 'Upgrade', Upgrade: 'websocket' },
    }, ({ statusCode }) => console.log(statusCode))`;
  // Makes 200 connections one after another, each closed as soon as its request is written. The
  // server then often looks for the owner of a connection that is already gone, which must not
  // count as ours.
  const hangUp = `let left = 200;
    const next = () => left-- ? require('net').connect(${port}, '127.0.0.1', function () {
      this.end('GET /gone HTTP/1.1\\r\\nHost: x\\r\\n\\r\\n');
      this.destroySoon();
      this.on('close', next).on('error', () => {});
    }) : console.log('done');
    next();`;
  try {
    expect(await runAs(0, ask('/ours'))).toBe('200\n');
    expect(await runAs(NOBODY, ask('/theirs'))).toBe('403\n');
    expect(await runAs(0, upgrade('/our-socket'))).toBe('200\n');
    expect(await runAs(NOBODY, upgrade('/their-socket'))).toBe('403\n');
    expect(await runAs(NOBODY, hangUp)).toBe('done\n');
    // Simultaneous requests share one reading of the system's list.
    await Promise.all(Array.from({ length: 300 }, () => fetch(`http://127.0.0.1:${port}/many`)));
    // A set, because `/many` arrives 300 times. That `/theirs`, `/their-socket` and `/gone` are
    // absent shows that the handlers never ran for them.
    expect(new Set(heard)).toEqual(new Set(['/ours', '/our-socket', '/many']));
  } finally {
    server.close();
  }
});

test.runIf(isRoot)('sends nothing to a program of another user that has taken the port', async () => {
  // Answers with everything it has received so far, over all connections, so a later request
  // reveals what an earlier one sent.
  const listen = `let heard = '';
    require('net').createServer((socket) => socket.on('data', (data) => {
      socket.end('HTTP/1.1 200 OK\\r\\n\\r\\n' + (heard += data));
    }).on('error', () => {})).listen(0, '127.0.0.1', function () { console.log(this.address().port) })`;
  const ask = async (port: number) => {
    const asking = request({ ...sameUserRequestOptions(port), path: '/secret' }).end();
    // `once` rejects if the request emits `error` first, which is how a refusal reaches the test.
    const [answer] = await once(asking, 'response');
    return text(answer);
  };
  const theirs = Number(await runAs(NOBODY, listen));
  await expect(ask(theirs)).rejects.toThrow('does not belong to a program of this user');
  expect(await (await fetch(`http://127.0.0.1:${theirs}/`)).text()).not.toContain('secret');
  // The counterpart: a listener of our own user does get the request, so the refusal above isn't
  // due to the setup.
  expect(await ask(Number(await runAs(0, listen)))).toContain('GET /secret');
});

test('reports an error if the other program hangs up before we know whose it is', async () => {
  const server = createServer((socket) => socket.end()).listen(0, '127.0.0.1');
  await once(server, 'listening');
  try {
    const { port } = server.address() as AddressInfo;
    const ask = async () => {
      const asking = request(sameUserRequestOptions(port)).end();
      // The time limit turns a request that never settles into a failure.
      return once(asking, 'error', { signal: AbortSignal.timeout(10_000) });
    };
    // Whether the hang-up comes before or during the check varies, so 50 attempts run together.
    await Promise.all(Array.from({ length: 50 }, ask));
  } finally {
    server.close();
  }
}, 20_000);
