import { expect, test } from 'vitest';
import type { MeetingSignal } from './meeting-signals';
import { cleanMeetingName, promptTexts } from './prompt-texts';

test.each([
  ['Meet - Standup - Google Chrome', 'Standup'],
  ['Google Meet - Meet – Standup', 'Standup'],
  ['Google Meet - Meet: "abc-defg-hij" 🔊', ''],
  ['Weekly sync | Microsoft Teams', 'Weekly sync'],
  ['Weekly sync | Microsoft Teams - Google Chrome', 'Weekly sync'],
  ['Standup - Google Meet - Personal - Microsoft\u200B Edge', 'Standup'],
  ['Meet – Plans - Q3 – Camera and microphone recording - Google Chrome - Ann', 'Plans - Q3'],
  ['Standup | Webex', 'Standup'],
  ['Microsoft Teams-Besprechung | Microsoft Teams', ''],
  ['Standup - Zoom Workplace', 'Standup - Zoom Workplace'],
  ['🔴 Q&A: budget https://zoom.us/j/1?pwd=x', 'Q&A: budget'],
  ['Review meet.google.com/abc-defg-hij', 'Review'],
  ['Zoom Meeting', ''],
  ['abc-defg-hij', ''],
  ['https://meet.google.com/abc-defg-hij', ''],
  ['WhatsApp call', ''],
])('the meeting in the window %j is called %j', (title, name) => {
  expect(cleanMeetingName(title)).toBe(name);
});

const signal = (given: Partial<MeetingSignal>) =>
  ({ title: 'Budget $& plan', joinUrl: '', joinKind: '', app: '', ...given }) as MeetingSignal;
const TEAMS = 'https://teams.microsoft.com/l/x';

test.each([
  ['en-GB', { app: 'zoom', joinUrl: TEAMS }, 'Microsoft Teams detected', 'Start recording Budget $& plan?'],
  ['fr_FR', { app: 'whatsapp', title: 'Voice call' }, 'Appel WhatsApp détecté', 'Démarrer l’enregistrement ?'],
  ['en', { source: 'calendar', app: 'zoom' }, 'On your calendar now', 'Start recording Budget $& plan?'],
  ['de', { app: 'webex' }, 'Meeting detected', 'Start recording Budget $& plan?'],
] as const)('asks about a meeting in the language %s', (locale, given, title, body) => {
  expect(promptTexts(signal(given), [locale])).toEqual({ title, body });
});

test.each([
  ['en', 'Standup | Microsoft Teams', 'Standup is still being recorded. End it and record Budget $& plan?'],
  ['en', 'Zoom Meeting', 'A meeting is still being recorded. End it and record Budget $& plan?'],
  [
    'fr',
    'Quarterly planning with all of the northern offices',
    'Quarterly planning with all of… est toujours en cours d’enregistrement. Terminer et enregistrer Budget $& plan ?',
  ],
])('asks in the language %s whether to end the recording of %j for another meeting', (locale, title, body) => {
  expect(promptTexts(signal({ app: 'meet' }), [locale], { title }).body).toBe(body);
});

test('leaves out the browser if the next call has no name', () => {
  const next = signal({ app: 'meet', title: 'Meet - abc-defg-hij - Google Chrome' });
  expect(promptTexts(next, ['en'], { title: 'Standup' }).body).toBe(
    'Standup is still being recorded. End it and record Meet - abc-defg-hij?',
  );
});
