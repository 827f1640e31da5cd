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
  ['en', 'Budget $& plan', 'A meeting is still being recorded. End it and record Budget $& plan?'],
  [
    'fr',
    'Quarterly planning with all of the northern offices',
    'Une réunion est toujours en cours d’enregistrement. Terminer et enregistrer Quarterly planning with all of… ?',
  ],
  // The next call has no name.
  [
    'en',
    'Meet - abc-defg-hij - Google Chrome',
    'A meeting is still being recorded. End it and record Meet - abc-defg-hij?',
  ],
])('asks in the language %s whether to end a recording for %j', (locale, title, body) => {
  expect(promptTexts(signal({ app: 'meet', title }), [locale], true).body).toBe(body);
});
