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

/** An entry of the list that is never stored. It waits for the user to press keys. */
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

/** Returns why the action's new hotkey can't be saved, or null if it can. */
export function hotkeyRefusal(stored: StoredHotkeys, action: HotkeyAction, platform: PlatformName): TextKey | null {
  const mode = stored[action];
  // The user can always go back to the default, even if another action has taken its keys.
  if (mode === DEFAULT_MODE || mode === OFF) return null;
  const check = validateAccelerator(mode, platform);
  if (!check.ok) return refusedChord(check);
  return tavloDuplicates(resolveAll(stored, platform))[action] ? 'hotkeyClashTavlo' : null;
}

/** Returns what is wrong with a saved hotkey, or null. */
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

/** Returns the choices for an action: its default, suggested keys, the user's own, an entry for new ones, and "Off". */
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
