import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isEncryptedFile } from '../library/encryption/encrypted-container';
import { openComputers } from './computers';
import { freePort } from './free-port';
import { makeMedia } from './media';
import { sendFromPhone } from './phone-sender';

let computers: Awaited<ReturnType<typeof openComputers>>;
beforeAll(async () => {
  computers = await openComputers();
}, 180_000);
afterAll(() => computers?.close(), 60_000);

/** Allows the connection on Slack's page, which the program has opened. */
async function allowSlack({ addressOpened }: Pick<Awaited<ReturnType<typeof computers.add>>, 'addressOpened'>) {
  const { page } = computers;
  await page.goto(await addressOpened());
  await page.getByLabel('Email').fill('ann@northwind.example');
  await page.getByLabel('Your name').fill('Ann Lee');
  await page.getByRole('button', { name: 'Allow' }).click();
  await page.getByRole('heading', { name: "You're connected" }).waitFor();
}

test('connects Slack in the settings, sends a recording to somebody there, and shows with whom it was shared', async () => {
  const person = { email: 'ann@tavlo.test', password: 'correct horse' };
  const { services } = computers;
  await services.addPerson(person);
  const computer = await computers.add('desk', { TAVLO_SLACK_PORT: String(await freePort()) });
  const { click, evaluate, shows, until } = computer;
  const film = makeMedia(join(computer.videos, 'tavlo', 'demo.mp4'), { seconds: 2 });
  writeFileSync(join(computer.videos, 'tavlo', 'demo.json'), '{"id":"demo","video_key":"demo.mp4"}');
  const plain = readFileSync(film);

  const restarted = computer.start();
  await click('Sign in');
  await computer.signIn(person.email, person.password);
  await shows('demo');
  await evaluate(`murri.updateRecording('demo', { title: 'Demo' })`);
  await evaluate('murri.encryptedStorageStartMigration()');
  await until(async () => isEncryptedFile(film));

  async function addToSlack() {
    await click('Add to Slack');
    await allowSlack(computer);
  }
  await click('Settings');
  await addToSlack();
  expect(await restarted).toBe(0);

  computer.start();
  await click('Settings');
  await shows('Connected as ann');
  await computer.photograph('build/photos/slack-connected.png');
  // A user who adds Slack while sharing a recording can then continue sharing it.
  await evaluate('murri.slackDisconnect()');
  await click('Captures');
  await click('Share');
  await click('Share to Slack');
  await addToSlack();
  await until(() => evaluate(`!!document.querySelector('.people-field input')`));
  await evaluate(`{
    document.querySelector('.people-field input').focus();
    document.execCommand('insertText', false, 'noa');
  }`);
  await until(() =>
    evaluate(
      `(() => { const found = document.querySelector('.contact-list button'); found?.click(); return !!found; })()`,
    ),
  );
  await click('Send');
  await shows('Sent to Noa in Slack');

  const [message] = services.slackMessages();
  expect(message).toMatchObject({ to: 'U0NOA', text: 'Tavlo: Demo', file: { name: 'Demo.mp4' } });
  const arrived = await fetch(`${services.addresses.slack}/files/${message?.file.id}`);
  expect(Buffer.from(await arrived.arrayBuffer()).equals(plain)).toBe(true);
  await click('Share');
  await shows('Noa · Slack · noa.adler@northwind.example');
  await computer.photograph('build/photos/shared-with.png');
  await click('Share in WhatsApp');
  await shows('Lossless MP4 copied. In WhatsApp Web attach as Document');
  expect(await computer.addressOpened()).toBe('https://web.whatsapp.com/');

  async function saveAsFile() {
    await click('Share');
    await click('Save as a file');
    await until(() => evaluate(`!document.querySelector('.share-dialog')`));
    return readdirSync(computer.videos).filter((name) => name.startsWith('Demo'));
  }
  const [name = ''] = await saveAsFile();
  expect(readFileSync(join(computer.videos, name)).equals(plain)).toBe(true);
  expect(await saveAsFile()).toEqual([name]);
  // If another file has this name, it must not be replaced.
  writeFileSync(join(computer.videos, name), 'mine');
  expect(await saveAsFile()).toHaveLength(2);
  expect(readFileSync(join(computer.videos, name), 'utf8')).toBe('mine');

  const stored = readdirSync(computer.home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.(?:bin|json|log|sqlite)$/.test(entry.name))
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'));
  expect([...stored, computer.output()].filter((text) => text.includes('xoxp-'))).toEqual([]);

  // The copy for WhatsApp is in a visible folder, because some browsers can't read hidden ones.
  const downloads = join(computer.home, 'Downloads');
  const copies = () => readdirSync(downloads, { recursive: true }).filter((name) => /\.mp4$/.test(String(name)));
  expect(copies()).toHaveLength(1);
  await evaluate('murri.accountSignOut()');
  await until(async () => copies().length === 0);
}, 300_000);

test('ends the introduction with a first recording, shares it by a link until it is deleted, and receives a film from a phone', async () => {
  const { page, services } = computers;
  await services.addPerson({ email: 'bo@tavlo.test', password: 'correct horse' });
  const computer = await computers.add('laptop', { language: 'ar', TAVLO_SLACK_PORT: String(await freePort()) });
  const { click, evaluate, shows, until } = computer;
  const ended = computer.start();
  await click('Sign in');
  await computer.signIn('bo@tavlo.test', 'correct horse');
  await click('Show me');
  await shows('Allow recording');
  await click('Continue');
  await shows('Connect your tools');
  // Slack is the first tool on the page.
  await click('Connect');
  await allowSlack(computer);
  await shows('Connected');
  await click('Continue');
  await shows('Screen recordings land here.');
  await click('Continue');
  await shows('Recorded meetings show up here.');
  await click('Continue');
  await shows('Click Capture to make your first video.');
  await computer.photograph('build/photos/first-capture.png');
  await computer.startRecording();
  await click('Stop recording', 'overlay');

  await click('Create online link');
  await click('Create link');
  await shows('Kept online for 7 days, then the watch page expires.');
  const address = await evaluate<string>(`document.querySelector('.share-address').textContent`);
  await page.goto(address);
  await page.waitForFunction(() => (document.querySelector('video')?.readyState ?? 0) > 0);
  await page.screenshot({ path: 'build/photos/watch-page.png' });
  await click('Close');

  await click('Settings');
  await click('General');
  await click('Receive from phone');
  const code = await until(() => evaluate<string>(`document.querySelector('.digits')?.textContent`));
  await evaluate(`document.querySelector('.digits').scrollIntoView({ block: 'center' })`);
  await computer.photograph('build/photos/phone-card.png');
  const { port, id } = await evaluate<{ port: number; id: string }>('murri.phoneSyncStatus()');
  const film = readFileSync(makeMedia(join(computer.home, 'film.mp4'), { seconds: 1 }));
  expect(await sendFromPhone({ port, desktopId: id, film, code })).toBe('{"ok":true}\n');
  await click('Captures');
  await shows('Walk');
  await shows('From phone');

  const [own] = await evaluate<{ id: string; title: string }[]>(
    `murri.listRecordings().then((list) => list.filter(({ id }) => id !== 'take_1'))`,
  );
  const remove = () => evaluate(`murri.deleteRecording('${own?.id}').then(() => 'deleted', ({ message }) => message)`);
  // What is still being sent of a deleted recording must not arrive.
  const slackIsFast = services.disturb({ path: '/upload/v1/*', delayMs: 3_000 });
  const [calls, messages] = [services.calls.length, services.slackMessages().length];
  const share = `{ recordingId: '${own?.id}', userId: 'U0NOA', userName: 'Noa', userEmail: '', note: '' }`;
  await evaluate(`void (sent = murri.slackShare(${share}).then(() => 'sent', ({ message }) => message))`);
  await until(async () => services.calls.slice(calls).some(({ path }) => path.startsWith('/upload/v1')));
  const serviceBack = services.disturb({ service: 'accountApi', path: '/shares/*', status: 503, answer: {} });
  expect(await remove()).toContain('Nothing was deleted. Retry to try again.');
  serviceBack();
  expect(await remove()).toBe('deleted');
  expect(await evaluate('sent')).toContain('Sharing was cancelled.');
  expect(services.slackMessages()).toHaveLength(messages);
  slackIsFast();
  expect((await page.goto(address))?.ok()).toBe(false);
  computer.kill('SIGTERM');
  await ended;
  // Unencrypted copies of recordings must be deleted when the program ends.
  expect(readdirSync(join(computer.home, 'data', 'work'))).toEqual([]);
}, 300_000);
