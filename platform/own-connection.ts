import { readFileSync } from 'node:fs';
import type { Socket } from 'node:net';

/**
 * Whether a connection from this computer comes from the user who runs the program: every user of a computer can reach
 * the ports on its loopback interface. Where the system doesn't tell, it counts as theirs.
 */
export function isOwnConnection({ localPort, remotePort }: Pick<Socket, 'localPort' | 'remotePort'>): boolean {
  const own = process.getuid?.();
  if (process.platform !== 'linux' || own === undefined) return true;
  const uid = ownerOfConnection(remotePort, localPort);
  return uid === null || uid === own || uid === 0;
}

/** The system lists every connection with its user, from the side of the one who made it. */
function ownerOfConnection(from = 0, to = 0): number | null {
  const hex = (port: number) => port.toString(16).toUpperCase().padStart(4, '0');
  const row = new RegExp(`^ *\\d+: \\w+:${hex(from)} \\w+:${hex(to)} \\S+ \\S+ \\S+ \\S+ +(\\d+)`, 'm');
  for (const table of ['tcp', 'tcp6']) {
    try {
      const uid = row.exec(readFileSync(`/proc/self/net/${table}`, 'utf8'))?.[1];
      if (uid !== undefined) return Number(uid);
    } catch {
      // No such table here.
    }
  }
  return null;
}
