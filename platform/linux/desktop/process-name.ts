import { type Bus, variant } from './bus';
import { DESKTOP_NAME } from './desktop-entry';

/** A recording waits for this. */
const ANSWERS_WITHIN_MS = 1_000;

/**
 * Desktops name whoever asks for the screen after the scope in which systemd has the program, and remember that while it
 * runs. The browser has put itself into one of its own name as it started. Ours ends with the process. Without systemd,
 * or when the process is in there already, the call fails and that is all.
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
