/** Starts crash reports like the program does, puts a secret word wherever one could be, and crashes. */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { reportError, startCrashReports } from '../app/crash-reports';

// Reports quote the source code, so the word must not be part of it.
const [secret = ''] = process.argv.slice(2);

async function crash() {
  await startCrashReports({ release: '1.2.3' });
  console.info(`signed in as ${secret}@private.test from 10.1.2.3`, { token: secret, title: secret });
  const server = createServer((_request, response) => {
    reportError(new Error(`Could not read /home/${secret}/a.mp4`), { tags: { tavlo_area: 'meeting-finish' } });
    response.end();
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { port } = server.address() as AddressInfo;
  const headers = { Authorization: `Bearer ${secret}`, Cookie: `a=${secret}` };
  const address = `http://localhost:${port}/auth/callback?code=${secret}#${secret}`;
  await fetch(address, { method: 'POST', headers, body: JSON.stringify({ password: secret }) });
  throw Object.assign(new Error(`Upload of ${secret}@private.test failed with xoxb-0123456-${secret}`), {
    path: `/home/${secret}`,
  });
}

crash().catch((error) => {
  // Throws outside of all promises, where nothing catches the error.
  setTimeout(() => {
    throw error;
  });
});
