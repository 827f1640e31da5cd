import type { RecordingTrayEntry } from '../capture/recorder/meeting-toolbar';
import { type HotkeyAction, trayLabel } from '../core/hotkeys';
import type { MenuItem, PlatformName } from '../platform';
import { menuLabel as forceQuitLabel } from '../platform/force-quit';

export type TrayAction = 'open' | 'show-bar' | 'pause' | 'stop' | 'record' | 'quit' | 'force-quit';

export type TraySituation = {
  platform: PlatformName;
  mayRecord: boolean;
  recordingEntries: RecordingTrayEntry[];
  /** The chord that triggers the same action, if any. */
  chordFor: (action: HotkeyAction) => string | null;
};

const CHORD_OF = { 'show-bar': 'showBar', pause: 'pauseResume', stop: 'quickCapture' } as const;

export function trayMenu(situation: TraySituation, choose: (action: TrayAction) => void): MenuItem[] {
  const { platform } = situation;
  const labelled = (label: string, action: HotkeyAction) => trayLabel(label, situation.chordFor(action), platform);
  const item = (label: string, action: TrayAction, enabled = true): MenuItem => ({
    label,
    enabled,
    choose: () => choose(action),
  });

  const recording = situation.recordingEntries.map(
    ({ label, action, enabled = true }): MenuItem =>
      action && action in CHORD_OF ? item(labelled(label, CHORD_OF[action]), action, enabled) : { label, enabled },
  );

  return [
    item(labelled('Open Tavlo', 'openTavlo'), 'open'),
    ...recording,
    ...(situation.mayRecord ? [item(labelled('Record', 'quickCapture'), 'record')] : []),
    { kind: 'separator' },
    item('Quit', 'quit'),
    item(forceQuitLabel(platform), 'force-quit'),
  ];
}
