import { expect, test } from 'vitest';
import { listMeetingWindows } from './browser-tabs';

const MEET = 'https://meet.google.com/abc-defg-hij';

test('finds calls in what macOS scripts return, even if one fails or writes a line badly', async () => {
  const answers = [
    () => Promise.resolve('Meet - abc-defg-hij\r\nInbox\n\nZoom Meeting\n'),
    // A tab with a title, one without, and one whose title is glued to its address.
    () => Promise.resolve(`${MEET}\tStandup\n${MEET}\t\n${MEET}tabStandup\nhttps://northwind.example\tHome`),
    () => Promise.reject(new Error('Safari hangs.')),
    () => Promise.resolve('WhatsApp\tAlice Lee\nWhatsApp\tSettings'),
  ];
  const scripts: string[] = [];
  const run = (script: string) => answers[scripts.push(script) - 1]?.() ?? Promise.reject();
  expect((await listMeetingWindows('darwin', run)).map(({ app, name, url }) => [app, name, url])).toEqual([
    ['meet', 'Meet - abc-defg-hij', ''],
    ['zoom', 'Zoom Meeting', ''],
    ['meet', 'Standup', MEET],
    ['meet', MEET, MEET],
    ['whatsapp', 'Alice Lee', ''],
  ]);
  expect(await listMeetingWindows('linux', run)).toEqual([]);
  expect(scripts).toHaveLength(4);
});
