import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { XScreenSaver } from 'x11';
import type { Power, Unsubscribe } from '../../index';
import { reply, type XLink } from '../x11/x-link';
import type { Bus } from './bus';

type PowerEvent = Parameters<Power['on']>[0];

const LOGIN = { to: 'org.freedesktop.login1', path: '/org/freedesktop/login1' };
const LOGIN_MANAGER = 'org.freedesktop.login1.Manager';
const LOGIN_SESSION = 'org.freedesktop.login1.Session';

/** Every desktop reports under its own name when its lock screen appears or disappears. */
const LOCK_SCREENS = ['org.freedesktop', 'org.gnome', 'org.cinnamon', 'org.mate', 'org.xfce'];

const SCREEN_SAVER = {
  to: 'org.freedesktop.ScreenSaver',
  path: '/org/freedesktop/ScreenSaver',
  interface: 'org.freedesktop.ScreenSaver',
  end: 'UnInhibit',
};
/** The service that keeps a computer with KDE or Xfce awake. */
const POWER_MANAGEMENT = {
  to: 'org.freedesktop.PowerManagement',
  path: '/org/freedesktop/PowerManagement/Inhibit',
  interface: 'org.freedesktop.PowerManagement.Inhibit',
  end: 'UnInhibit',
};
/** The same for GNOME, Cinnamon and MATE, which also have to be told what to prevent. */
const SESSIONS = ['gnome', 'mate'].map((desktop) => ({
  to: `org.${desktop}.SessionManager`,
  path: `/org/${desktop}/SessionManager`,
  interface: `org.${desktop}.SessionManager`,
  end: 'Uninhibit',
}));
/** The flag for preventing suspension. */
const SUSPENSION = 4;

export function createPower({
  sessionBus,
  systemBus,
  x,
  suppliesFolder = '/sys/class/power_supply',
}: {
  sessionBus: Bus;
  systemBus: Bus;
  x: XLink;
  suppliesFolder?: string;
}): Power & { start(): Promise<void>; close(): void } {
  const listeners = new Set<{ event: PowerEvent; listener: () => void }>();
  let subscriptions: Unsubscribe[] = [];
  let locked = false;

  const tell = (event: PowerEvent) => {
    for (const one of [...listeners]) if (one.event === event) one.listener();
  };

  /** Asks a service to prevent something. If the desktop doesn't have this service, nothing happens. */
  function inhibit({ end, ...service }: typeof SCREEN_SAVER, signature: string, body: unknown[]) {
    const inhibited = sessionBus.call({ ...service, member: 'Inhibit', signature, body }).catch(() => null);
    return async () => {
      const cookie = await inhibited;
      if (cookie) await sessionBus.call({ ...service, member: end, signature: 'u', body: cookie }).catch(() => {});
    };
  }

  /** The lock screen and the login session often report the same change. */
  const tellLocked = (now: boolean) => {
    if (now === locked) return;
    locked = now;
    tell(now ? 'lock' : 'unlock');
  };

  return {
    async start() {
      subscriptions = [
        systemBus.on({ from: LOGIN.to, interface: LOGIN_MANAGER, member: 'PrepareForSleep' }, ({ body }) =>
          tell(body[0] ? 'suspend' : 'resume'),
        ),
        ...LOCK_SCREENS.map((desktop) =>
          sessionBus.on({ interface: `${desktop}.ScreenSaver`, member: 'ActiveChanged' }, ({ body }) =>
            tellLocked(body[0] === true),
          ),
        ),
      ];
      // Desktops start programs outside the login session, so the session is looked up by name rather than by process.
      const session = await systemBus
        .call({
          ...LOGIN,
          interface: LOGIN_MANAGER,
          member: 'GetSession',
          signature: 's',
          body: [process.env.XDG_SESSION_ID ?? 'auto'],
        })
        .catch(() => null);
      if (!session) return;
      subscriptions.push(
        systemBus.on(
          {
            from: LOGIN.to,
            path: session[0] as string,
            interface: 'org.freedesktop.DBus.Properties',
            member: 'PropertiesChanged',
            first: LOGIN_SESSION,
          },
          ({ body }) => {
            const { LockedHint: hint } = body[1] as { LockedHint?: boolean };
            if (hint !== undefined) tellLocked(hint);
          },
        ),
      );
    },

    on(event, listener) {
      const one = { event, listener };
      listeners.add(one);
      return () => {
        listeners.delete(one);
      };
    },

    keepDisplayAwake(reason) {
      // The desktop and the X server each have their own timer for turning off the display.
      const release = inhibit(SCREEN_SAVER, 'ss', ['Tavlo', reason]);
      const suspended = x
        .open()
        .then(
          (display) => display && reply<XScreenSaver>((answered) => display.client.require('screen-saver', answered)),
        )
        .then((saver) => {
          saver?.Suspend(true);
          return saver;
        })
        .catch(() => null);
      let held = true;
      return () => {
        if (!held) return;
        held = false;
        void suspended.then((saver) => saver?.Suspend(false));
        void release();
      };
    },

    keepAwake(reason) {
      const releases = [
        inhibit(POWER_MANAGEMENT, 'ss', ['Tavlo', reason]),
        ...SESSIONS.map((session) => inhibit(session, 'susu', ['Tavlo', 0, reason, SUSPENSION])),
      ];
      return () => {
        for (const release of releases.splice(0)) void release();
      };
    },

    batteryFraction() {
      const read = (supply: string, file: string) => {
        try {
          return readFileSync(join(suppliesFolder, supply, file), 'utf8').trim();
        } catch {
          return '';
        }
      };
      let supplies: string[] = [];
      try {
        supplies = readdirSync(suppliesFolder);
      } catch {
        return null;
      }
      // Mice and headsets have batteries too, but with the scope "Device".
      const battery = supplies.find(
        (supply) =>
          read(supply, 'type') === 'Battery' &&
          read(supply, 'scope') !== 'Device' &&
          read(supply, 'status') === 'Discharging',
      );
      const percent = battery && read(battery, 'capacity');
      return percent ? Number(percent) / 100 : null;
    },

    close() {
      for (const unsubscribe of subscriptions) unsubscribe();
    },
  };
}
