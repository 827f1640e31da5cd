import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMeetingDetection } from './detect-meetings';
import { buildSignals } from './meeting-signals';
import type { PromptAnswers } from './prompt-panel';
import { createPutAside } from './put-aside';

const SECOND = 1_000;
const settings = { meetingDetect: true, meetingAutoRecord: 'off' as 'off' | 'audio' | 'video' };
const MEETING = { meeting: true };
const asked = vi.fn<(title: string) => void>();
const record = vi.fn(async () => false);
let answers: PromptAnswers;
let windows: string[];
let windowsKnown: boolean;
let recorderIsUp: boolean;
let recordsMeeting: boolean;
let home: string;
let account: string;
let unlocked: boolean;

beforeEach(() => {
  vi.useFakeTimers();
  Object.assign(settings, { meetingDetect: true, meetingAutoRecord: 'off' });
  [windows, windowsKnown, recorderIsUp, recordsMeeting, unlocked] = [[], true, false, false, true];
  account = 'first';
  home = mkdtempSync(join(tmpdir(), 'tavlo-detection-'));
  asked.mockReset();
  record.mockReset();
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(home, { recursive: true });
});

function startDetection() {
  const detection = createMeetingDetection({
    settings: () => settings,
    recorderIsUp: () => recorderIsUp,
    capturedNow: () => (recordsMeeting ? MEETING : null),
    endCapture: async () => {},
    mayAsk: () => true,
    isUnlocked: () => unlocked,
    refreshUnlock: async () => {},
    async findSignals() {
      const found = windows.map((name) => ({ name }));
      // As long as it takes, so much can happen.
      await new Promise((resolve) => setTimeout(resolve, 500));
      return { signals: buildSignals([], windowsKnown ? found : [], Date.now()), windowsKnown };
    },
    ask(signal, given) {
      asked(signal.title);
      answers = given;
      return { close: () => given.dismiss() };
    },
    record,
    putAside: createPutAside({ accountHome: () => join(home, account), now: Date.now }),
    now: Date.now,
  });
  detection.start();
  return detection;
}
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * SECOND);
const titles = () => asked.mock.calls.map(([title]) => title);

test('meetings are asked about one after the other, and none again that was put aside', async () => {
  windows = ['Zoom Meeting', 'Weekly | Microsoft Teams'];
  startDetection();
  await pass(60);
  expect(titles()).toEqual(['Zoom Meeting']);
  answers.dismiss();
  await pass(16);
  expect(titles()).toEqual(['Zoom Meeting', 'Weekly | Microsoft Teams']);
  answers.disable();
  await pass(59 * 60);
  expect(titles()).toHaveLength(2);
  await pass(2 * 60);
  expect(titles()).toEqual(['Zoom Meeting', 'Weekly | Microsoft Teams', 'Zoom Meeting']);
  expect(record).not.toHaveBeenCalled();
});

test.each([
  ['the switch is off', () => Object.assign(settings, { meetingDetect: false }), 0],
  [
    'it is off, but meetings are to be recorded',
    () => Object.assign(settings, { meetingDetect: false, meetingAutoRecord: 'audio' }),
    1,
  ],
  [
    'the program is locked',
    () => {
      unlocked = false;
    },
    0,
  ],
  [
    'a recorder is open',
    () => {
      recorderIsUp = true;
    },
    0,
  ],
  [
    'a recorder opens while we look',
    () =>
      setTimeout(() => {
        recorderIsUp = true;
      }, 100),
    0,
  ],
])('when %s', async (_when, arrange, questions) => {
  windows = ['Zoom Meeting'];
  arrange();
  startDetection();
  await pass(60);
  expect(asked).toHaveBeenCalledTimes(questions);
  expect(record).not.toHaveBeenCalled();
});

test('the question goes with its call, but not because the system tells nothing', async () => {
  windows = ['Zoom Meeting'];
  startDetection();
  await pass(1);
  windowsKnown = false;
  await pass(120);
  const dismissed = vi.spyOn(answers, 'dismiss');
  windowsKnown = true;
  await pass(30);
  expect(dismissed).not.toHaveBeenCalled();
  windows = [];
  await pass(5);
  expect(dismissed).not.toHaveBeenCalled();
  await pass(8);
  expect(dismissed).toHaveBeenCalledOnce();
  // The call was only out of sight: that counts as "Not now", and not as a word about all calls to come.
  windows = ['Zoom Meeting'];
  await pass(59 * 60);
  expect(asked).toHaveBeenCalledOnce();
  await pass(2 * 60);
  expect(asked).toHaveBeenCalledTimes(2);
});

test('the question is out of the picture when somebody records without having answered it', async () => {
  windows = ['Zoom Meeting'];
  startDetection();
  await pass(1);
  const dismissed = vi.spyOn(answers, 'dismiss');
  recorderIsUp = true;
  await pass(3);
  expect(dismissed).toHaveBeenCalledOnce();
  recorderIsUp = false;
  await pass(60);
  expect(asked).toHaveBeenCalledOnce();
});

test('only a press on the button records, and meanwhile nothing else is asked', async () => {
  windows = ['Zoom Meeting', 'Weekly | Microsoft Teams'];
  startDetection();
  await pass(1);
  record.mockImplementationOnce(() => new Promise((resolve) => setTimeout(() => resolve(false), 40 * SECOND)));
  answers.start();
  expect(record).toHaveBeenCalledOnce();
  await pass(30);
  expect(asked).toHaveBeenCalledOnce();
  await pass(30);
  expect(asked).toHaveBeenCalledTimes(2);
});

/** Records a call in Zoom for one and a half hours, as the question offers it. */
async function recordCall(call: string) {
  windows = [call];
  startDetection();
  await pass(1);
  record.mockImplementationOnce(async () => {
    recorderIsUp = true;
    return true;
  });
  answers.start();
  await pass(90 * 60);
  recorderIsUp = false;
}

test('nobody is asked about the meeting that they have just recorded', async () => {
  await recordCall('Zoom Meeting');
  await pass(59 * 60);
  expect(asked).toHaveBeenCalledOnce();
  await pass(2 * 60);
  expect(asked).toHaveBeenCalledTimes(2);
});

test.each([
  ['Zoom Meeting', 0.5],
  ['Zoom Meeting - Google Chrome', 6],
])('once the recorded call is over, the next one like %j is another meeting', async (call, minutes) => {
  await recordCall(call);
  windows = [];
  // It was only behind another tab, or on its way into another room.
  await pass((minutes * 60) / 2);
  windows = [call];
  await pass(60);
  expect(asked).toHaveBeenCalledOnce();
  windows = [];
  await pass(minutes * 60);
  windows = [call];
  await pass(20);
  expect(asked).toHaveBeenCalledTimes(2);
});

test('each account is asked about its own calls, whoever has recorded or declined one in that program', async () => {
  windows = ['Weekly | Microsoft Teams'];
  startDetection();
  await pass(1);
  answers.dismiss();
  windows.push('Zoom Meeting');
  [recorderIsUp, recordsMeeting] = [true, true];
  await pass(60);
  // The account changes as soon as the recording is stored.
  [recorderIsUp, recordsMeeting, account] = [false, false, 'second'];
  await pass(60);
  expect(titles().slice(1)).toEqual(['Weekly | Microsoft Teams']);
  answers.dismiss();
  await pass(20);
  expect(titles().slice(2)).toEqual(['Zoom Meeting']);
  // The question goes when another account comes, and that is an answer of the one that was asked.
  account = 'first';
  answers.dismiss();
  account = 'second';
  await pass(60);
  expect(titles()).toHaveLength(3);
});

async function restart() {
  // That sets the clock back.
  const now = Date.now();
  vi.clearAllTimers();
  vi.setSystemTime(now);
  startDetection();
  await pass(60);
}

test('who ends the program in the middle of a recorded meeting is asked about the rest of it', async () => {
  windows = ['Meet - abc-defg-hij - Google Chrome'];
  [recorderIsUp, recordsMeeting] = [true, true];
  const { closeMeetingPrompt } = startDetection();
  await pass(60);
  closeMeetingPrompt();
  [recorderIsUp, recordsMeeting] = [false, false];
  await restart();
  expect(titles()).toEqual(windows);
});

test('the next start does not ask about a meeting that was recorded or declined, and on the next day it does', async () => {
  windows = ['Meet - abc-defg-hij - Google Chrome'];
  // By the user's own button, without a question.
  [recorderIsUp, recordsMeeting] = [true, true];
  const { closeMeetingPrompt } = startDetection();
  await pass(60);
  [recorderIsUp, recordsMeeting] = [false, false];
  closeMeetingPrompt();
  await restart();
  expect(asked).not.toHaveBeenCalled();

  windows = ['Meet - xyz-wxyz-xyz - Google Chrome'];
  await restart();
  expect(asked).toHaveBeenCalledOnce();
  answers.disable();
  await restart();
  expect(asked).toHaveBeenCalledOnce();
  await pass(24 * 60 * 60);
  expect(asked).toHaveBeenCalledTimes(2);
});
