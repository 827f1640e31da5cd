import { readdirSync, readFileSync } from 'node:fs';

const AUDIO_PROCESS = '--utility-sub-type=audio.mojom.AudioService';

function read(pid: number, file: 'cmdline' | 'stat'): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8');
  } catch {
    return ''; // it has just ended
  }
}

const parentOf = (pid: number) => Number(read(pid, 'stat').split(') ').pop()?.split(' ')[1]);

function isOurs(pid: number): boolean {
  for (let one = pid; one > 1; one = parentOf(one)) if (one === process.pid) return true;
  return false;
}

/** Whether this is the process with which one of our browsers plays and records. */
export const isOwnAudioProcess = (pid: number) => read(pid, 'cmdline').includes(AUDIO_PROCESS) && isOurs(pid);

/**
 * Ends the audio processes of our browsers. A browser starts a new one by itself, and only a new one connects to a
 * sound server that was restarted.
 */
export function endAudioProcesses(): void {
  const all = readdirSync('/proc').map(Number).filter(Boolean);
  for (const pid of all.filter(isOwnAudioProcess)) {
    try {
      process.kill(pid);
    } catch {
      // It has ended by itself.
    }
  }
}
