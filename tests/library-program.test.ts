import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isEncryptedFile } from '../library/encryption/encrypted-container';
import { openComputers } from './computers';
import { makeMedia } from './media';

let computers: Awaited<ReturnType<typeof openComputers>>;
beforeAll(async () => {
  computers = await openComputers();
}, 180_000);
afterAll(() => computers?.close(), 60_000);

test('shows, names, finds, plays and deletes videos that were dropped into the library, and encrypts them despite a crash', async () => {
  const person = { email: 'ann@tavlo.test', password: 'correct horse' };
  await computers.services.addPerson(person);
  const computer = await computers.add('desk');
  const { click, evaluate, until } = computer;
  const folder = join(computer.videos, 'tavlo');
  const film = makeMedia(join(folder, '100% “fun” #1.mp4'), { seconds: 3 });
  // The side file marks this film as a recording by Tavlo. Only such films are encrypted; the user's own ones stay as
  // they are.
  writeFileSync(join(folder, '100% “fun” #1.json'), '{"id":"fun","video_key":"100% “fun” #1.mp4"}');
  makeMedia(join(folder, 'videos', '日本 %d.webm'), { seconds: 2, streamed: true });
  writeFileSync(join(folder, 'broken.mp4'), 'no video');
  /** Replaces the text in the field that has the focus. */
  const type = (text: string) =>
    until(() =>
      evaluate(`document.activeElement.matches('input') && (document.activeElement.select() ??
        document.execCommand('insertText', false, ${JSON.stringify(text)}))`),
    );
  const pick = (selector: string) => until(() => evaluate(`document.querySelector('${selector}').click() ?? true`));
  const press = (key: string) =>
    evaluate(`document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { key: '${key}', bubbles: true }))`);
  const cards = () =>
    evaluate<string[]>(`[...document.querySelectorAll('.recording-card')].map((card) =>
    card.innerText.split('\\n')[0] + (card.querySelector('img')?.naturalWidth ? ' with picture' : ''))`);
  const showsCards = (...expected: string[]) =>
    until(async () => JSON.stringify((await cards()).sort()) === JSON.stringify(expected.sort()));

  const profile = join(computer.home, 'data', 'browser');
  /** Returns the files in which the browser has cached media. */
  const keptMedia = () =>
    readdirSync(profile, { withFileTypes: true, recursive: true })
      .filter((one) => one.isFile() && readFileSync(join(one.parentPath, one.name)).includes('/media?'))
      .map(({ name }) => name);
  const earlierCache = join(profile, 'Default', 'Cache', 'Cache_Data');
  mkdirSync(earlierCache, { recursive: true });
  writeFileSync(join(earlierCache, 'of an earlier version'), 'http://tavlo.localhost/media?path=film.jpg');

  const ended = computer.start();
  await click('Sign in');
  // The dialog with the first steps would take the focus out of the fields behind it.
  await evaluate(`localStorage.setItem('tavlo.onboarding.${person.email}', '1')`);
  await computer.signIn(person.email, person.password);
  await showsCards('100% “fun” #1 with picture', 'broken', '日本 %d with picture');

  await click('100% “fun” #1');
  await click('Add a tag');
  await type('Sea');
  await press('Enter');
  await type('Travel');
  await click('Done');
  await pick('.page-head .editable-title');
  await type('Holiday');
  await press('Enter');
  await click('Back');
  // Types again if necessary, because the field may be redrawn while the library loads.
  await until(async () => {
    await evaluate(`{
      const field = document.querySelector('[type=search]');
      field.focus();
      field.select();
      document.execCommand('insertText', false, 'travel');
    }`);
    return JSON.stringify(await cards()) === JSON.stringify(['Holiday with picture']);
  });

  void evaluate('murri.encryptedStorageStartMigration()').catch(() => {});
  await until(async () => existsSync(`${film}.tmp`) || isEncryptedFile(film));
  computer.kill();
  await ended;
  const endedAgain = computer.start();
  await showsCards('Holiday with picture', 'broken', '日本 %d with picture');
  // The encryption continues without another request.
  await until(async () => isEncryptedFile(film));

  await click('Holiday');
  await until(() => evaluate(`document.querySelector('video')?.readyState > 1`));
  await evaluate(`document.querySelector('video').currentTime = 2`);
  await until(() =>
    evaluate(`(({ seeking, currentTime }) => !seeking && currentTime === 2)(document.querySelector('video'))`),
  );
  await click('Back');
  await pick('.recording-card:has([title="Holiday"]) .danger');
  await computer.shows('Delete Holiday, ');
  await pick('.modal .primary');
  await computer.shows('Deleted Holiday from this device.');
  await showsCards('broken', '日本 %d with picture');
  expect(existsSync(film)).toBe(false);

  void evaluate('murri.quit()').catch(() => {});
  await endedAgain;
  expect(keptMedia()).toEqual([]);
}, 300_000);
