import { type Bus, variant } from './bus';
import { DESKTOP_NAME } from './desktop-entry';

/** Short, because a recording waits for this. */
const ANSWERS_WITHIN_MS = 1_000;

/**
 * Makes the desktop show this process as Tavlo. When a program asks for the screen, desktops show the name of its
 * systemd scope, and remember that name while the program is running. The browser has put itself into a scope with its
 * own name at its start, so this moves it to one with ours, which ends with the process. Without systemd, or if the
 * process is already in that scope, the call fails and nothing else happens.
 */
export async function nameProcess(bus: Bus, pid: number): Promise<void> {
  const call = {
    to: 'org.freedesktop.systemd1',
    path: '/org/freedesktop/systemd1',
    interface: 'org.freedesktop.systemd1.Manager',
    member: 'StartTransientUnit',
    signature: 'ssa(sv)a(sa(sv))',
    body: [`app-${DESKTOP_NAME}-${pid}.scope`, 'fail', [['PIDs', variant('au', [pid])]], []],
  };
  await bus.call({ ...call, timeoutMs: ANSWERS_WITHIN_MS }).catch(() => {});
}
