import {
  type ChordCheck,
  type ChordsByAction,
  DEFAULT_MODE,
  defaultAccelerators,
  displayAccelerator,
  type HotkeyAction,
  type HotkeyStatus,
  normalizeAccelerator,
  OFF,
  presetsFor,
  resolveAll,
  tavloDuplicates,
  validateAccelerator,
} from '../../core/hotkeys';
import type { StoredHotkeys } from '../../core/settings-values';
import type { PlatformName } from '../../platform';
import type { TextKey, Translate } from '../locale';

/** The entry of the list that isn't stored: it waits for a key press. */
export const RECORD = 'record';

export const HOTKEY_LABELS: Record<HotkeyAction, TextKey> = {
  quickCapture: 'hotkeyQuickCapture',
  showBar: 'hotkeyShowBar',
  pauseResume: 'hotkeyPauseResume',
  meetingScreenshot: 'hotkeyMeetingScreenshot',
  openTavlo: 'hotkeyOpenTavlo',
};

const refusedChord = ({ reason }: Extract<ChordCheck, { ok: false }>): TextKey =>
  reason === 'reserved' ? 'hotkeyClashReserved' : 'hotkeyNeedsModifier';

/** What speaks against these hotkeys because of the action just changed; nothing when they can be saved. */
export function hotkeyRefusal(stored: StoredHotkeys, action: HotkeyAction, platform: PlatformName): TextKey | null {
  const mode = stored[action];
  // The way back to the default is never barred, even when another action has taken its keys.
  if (mode === DEFAULT_MODE || mode === OFF) return null;
  const check = validateAccelerator(mode, platform);
  if (!check.ok) return refusedChord(check);
  return tavloDuplicates(resolveAll(stored, platform))[action] ? 'hotkeyClashTavlo' : null;
}

/** What is wrong with a hotkey as it is saved. */
export function hotkeyProblem(
  action: HotkeyAction,
  clashes: ChordsByAction,
  status: HotkeyStatus | null,
): TextKey | null {
  if (clashes[action]) return 'hotkeyClashTavlo';
  switch (status?.failed[action]?.reason) {
    case 'in-use':
      return 'hotkeyClashInUse';
    case 'reserved':
      return 'hotkeyClashReserved';
    default:
      return null;
  }
}

/** The list behind one action: its default, the offered keys, the user's own, and none. */
export function hotkeyChoices(stored: StoredHotkeys, action: HotkeyAction, platform: PlatformName, t: Translate) {
  const shown = (chord: string) => displayAccelerator(chord, platform);
  const usual = defaultAccelerators(platform)[action];
  const chords = presetsFor(action, platform).map(normalizeAccelerator);
  const mode = stored[action];
  if (![DEFAULT_MODE, OFF, ...chords].includes(mode)) chords.push(mode);
  return [
    { value: DEFAULT_MODE, label: `${t('hotkeyDefault')} (${usual ? shown(usual) : t('hotkeyOff')})` },
    ...chords.map((chord) => ({ value: chord, label: shown(chord) })),
    { value: RECORD, label: t('hotkeyRecordNew') },
    { value: OFF, label: t('hotkeyOff') },
  ];
}
