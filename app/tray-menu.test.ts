import { expect, test } from 'vitest';
import { type TraySituation, trayMenu } from './tray-menu';

const idle: TraySituation = {
  platform: 'linux',
  mayRecord: true,
  recordingEntries: [],
  chordFor: (action) => (action === 'quickCapture' ? 'Control+Shift+H' : null),
};

const live = {
  mayRecord: false,
  recordingEntries: [
    { label: 'Show recording bar', action: 'show-bar' },
    { label: 'Resume', action: 'pause' },
    { label: 'Stop recording', action: 'stop' },
  ],
} satisfies Partial<TraySituation>;

test.each<[string, Partial<TraySituation>, string[]]>([
  ['signed in and idle', {}, ['Open Tavlo', 'Record   Ctrl+Shift+H']],
  ['signed out, or a recorder is opening', { mayRecord: false }, ['Open Tavlo']],
  ['paused with the bar hidden', live, ['Open Tavlo', 'Show recording bar', 'Resume', 'Stop recording   Ctrl+Shift+H']],
  [
    'a meeting is being saved',
    { mayRecord: false, recordingEntries: [{ label: 'Saving meeting…', enabled: false }] },
    ['Open Tavlo', 'Saving meeting…'],
  ],
])('the tray menu when %s', (_name, change, expected) => {
  const items = trayMenu({ ...idle, ...change }, () => {});
  const end = items.findIndex((item) => item.kind === 'separator');
  expect(items.slice(0, end).map((item) => 'label' in item && item.label)).toEqual(expected);
  expect(items.slice(end + 1).map((item) => 'label' in item && item.label)).toEqual([
    'Quit',
    'Force Quit   Ctrl+Alt+Shift+Q',
  ]);
});
