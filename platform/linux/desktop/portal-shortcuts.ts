import { randomBytes } from 'node:crypto';
import type { Shortcuts } from '../../index';
import { type Bus, variant } from './bus';
import { askPortal, PORTAL, readPortal } from './portal';
import { ALT, CONTROL, readChord, SHIFT, SUPER } from './shortcuts';

const GLOBAL_SHORTCUTS = 'org.freedesktop.portal.GlobalShortcuts';
const SESSION = 'org.freedesktop.portal.Session';
const MODIFIERS = [
  [CONTROL, 'CTRL'],
  [ALT, 'ALT'],
  [SHIFT, 'SHIFT'],
  [SUPER, 'LOGO'],
] as const;
/** Where the desktop's name for a key is not ours. */
const KEYS: Record<string, string> = {
  ...{ escape: 'Escape', enter: 'Return', up: 'Up', down: 'Down', left: 'Left', right: 'Right', tab: 'Tab' },
  ...{ backspace: 'BackSpace', delete: 'Delete', insert: 'Insert', home: 'Home', end: 'End', printscreen: 'Print' },
  ...{ pageup: 'Page_Up', pagedown: 'Page_Down', ',': 'comma', '.': 'period', '/': 'slash', ';': 'semicolon' },
  ...{ "'": 'apostrophe', '[': 'bracketleft', ']': 'bracketright', '\\': 'backslash', '-': 'minus', '=': 'equal' },
};

/** A chord as the desktop's portal writes it: `CTRL+SHIFT+h`. */
function portalTrigger(chord: string): string {
  const { modifiers = 0, key = '' } = readChord(chord) ?? {};
  const held = MODIFIERS.flatMap(([bit, name]) => (modifiers & bit ? [name] : []));
  return [...held, KEYS[key] ?? (/^f\d/.test(key) ? key.toUpperCase() : key)].join('+');
}

/**
 * In a Wayland session the X server hears only the keys that are meant for X programs. There the desktop listens for the
 * shortcuts that have been announced to it; the user confirms them once, and may choose other keys.
 */
export function createPortalShortcuts(bus: Bus, grabs: Shortcuts, inWayland: () => boolean): Shortcuts {
  const pressed = new Map<string, () => void>();
  let announced: Parameters<Shortcuts['announce']>[0] = [];
  let session: unknown;
  /** The list that the desktop has been told, as text. */
  let told = '';
  const nameOf = (chord: string) => announced.find((one) => one.chord === chord)?.name;

  const end = (path: unknown) =>
    bus.call({ ...PORTAL, path: String(path), interface: SESSION, member: 'Close' }).catch(() => {});

  /** The user may take long to answer, so nobody waits for this. */
  function tell(all: typeof announced) {
    announced = all;
    told = JSON.stringify(all);
    bind(all).catch((error) => {
      console.warn('tavlo: shortcuts of the desktop', error);
      // The next announcement tries again.
      if (all === announced) told = '';
    });
  }

  /** Each session of the portal takes shortcuts only once. */
  async function bind(wanted: typeof announced) {
    const before = session;
    session = undefined;
    if (before) await end(before);
    const token = () => variant('s', `tavlo_${randomBytes(8).toString('hex')}`);
    const tokens = { session_handle_token: token(), handle_token: token() };
    const create = { interface: GLOBAL_SHORTCUTS, member: 'CreateSession', signature: 'a{sv}', body: [tokens] };
    const { session_handle: opened } = (await askPortal(bus, create)) ?? {};
    if (!opened) return;
    if (wanted !== announced) return end(opened);
    session = opened;
    const shortcuts = wanted.map(({ name, chord }) => [
      name,
      { description: variant('s', name), preferred_trigger: variant('s', portalTrigger(chord)) },
    ]);
    const body = [opened, shortcuts, '', {}];
    await askPortal(bus, { interface: GLOBAL_SHORTCUTS, member: 'BindShortcuts', signature: 'oa(sa{sv})sa{sv}', body });
  }

  let isListening = false;
  function listen() {
    if (isListening) return;
    isListening = true;
    bus.on({ interface: GLOBAL_SHORTCUTS, member: 'Activated' }, ({ body: [from, name] }) => {
      if (from === session) pressed.get(String(name))?.();
    });
    // One that was started anew, as after an update, knows nothing of what the one before was told.
    let known: string | null | undefined;
    bus.watchName(PORTAL.to, (owner) => {
      if (owner && known !== undefined && owner !== known) tell([...announced]);
      known = owner;
    });
  }

  return {
    async announce(all) {
      if (!inWayland()) return grabs.announce(all);
      if (!(await readPortal(bus, { of: GLOBAL_SHORTCUTS, name: 'version' }))) return false;
      listen();
      if (JSON.stringify(all) !== told) tell(all);
      return true;
    },
    async register(chord, press) {
      const name = nameOf(chord);
      if (name === undefined) return grabs.register(chord, press);
      if (pressed.has(name)) return false;
      pressed.set(name, press);
      return true;
    },
    isRegistered: (chord) => pressed.has(nameOf(chord) ?? '') || grabs.isRegistered(chord),
    unregister(chord) {
      if (!pressed.delete(nameOf(chord) ?? '')) grabs.unregister(chord);
    },
    unregisterAll() {
      pressed.clear();
      grabs.unregisterAll();
    },
  };
}
