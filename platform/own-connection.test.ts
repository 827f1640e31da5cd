import { spawn } from 'node:child_process';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { expect, test } from 'vitest';
import { isOwnConnection } from './own-connection';

const NOBODY = 65_534;

/** Only root can play somebody else. */
test.runIf(process.getuid?.() === 0)('connections of other users of the computer are told from our own', async () => {
  const server = createServer();
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { port } = server.address() as AddressInfo;
  const script = `require('node:net').connect(${port}, '127.0.0.1')`;
  for (const [uid, own] of [
    [0, true],
    [NOBODY, false],
  ] as const) {
    const visitor = spawn(process.execPath, ['-e', script], { uid, cwd: '/', stdio: 'ignore' });
    const socket = await new Promise<Socket>((connected) => server.once('connection', connected));
    socket.on('error', () => {});
    expect(isOwnConnection(socket)).toBe(own);
    visitor.kill();
  }
  server.close();
});
