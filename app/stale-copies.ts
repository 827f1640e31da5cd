import { readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { workingFolder } from '../core/working-folder';

const STALE_AFTER_MS = 60 * 60 * 1000;
/** Copies of library files in plain form, made for one piece of work. Captures in progress have other names. */
const COPIES = /^(share|phone-plain|whisper|live-diarize|posted)-/;
const PHONE_COPIES = /^tavlo-(phone|cloud)-/;

async function removeOld(folder: string, names: RegExp, now: number) {
  for (const name of await readdir(folder).catch(() => [])) {
    if (!names.test(name)) continue;
    const path = join(folder, name);
    const found = await stat(path).catch(() => null);
    if (found && now - found.mtimeMs > STALE_AFTER_MS) await rm(path, { recursive: true, force: true }).catch(() => {});
  }
}

/** After a crash, decrypted copies of recordings would lie in the temporary folder for good. */
export async function removeStaleCopies({ now = Date.now(), working = workingFolder(), temporary = tmpdir() } = {}) {
  await removeOld(working, new RegExp(`${COPIES.source}|${PHONE_COPIES.source}`), now);
  await removeOld(temporary, PHONE_COPIES, now);
}
