import { delayExitUntilSaved } from '../save-before-exit';

/**
 * Puts what the main process has added to the notes, such as a line for a screenshot, below what the user has added
 * meanwhile. The main process may have added it to the notes that were sent last, or to the ones before.
 */
function withNewNotes(written: string, sent: string, saved: string, arrived: string) {
  const [base] = [sent, saved].filter((text) => arrived.startsWith(text)).sort((a, b) => b.length - a.length);
  if (base !== undefined) return written + arrived.slice(base.length);
  let shared = 0;
  while (shared < saved.length && saved[shared] === arrived[shared]) shared += 1;
  return written + arrived.slice(shared);
}

type Outside = {
  /** Returns whether a running capture has taken the notes. */
  save: (notes: string) => Promise<boolean>;
  show: (notes: string) => void;
};

/** The user's notes on a running capture. They are written here, and stored by the main process. */
export function createLiveNotes({ save, show }: Outside) {
  let written = '';
  let sent = '';
  let saved = '';

  /** Returns whether the notes were saved. */
  async function write(notes: string): Promise<boolean> {
    const before = written;
    written = notes;
    sent = notes;
    show(notes);
    const isKept = await delayExitUntilSaved(save(notes)).catch(() => false);
    if (isKept && sent === notes) saved = notes;
    if (!isKept && written === notes) {
      written = before;
      show(before);
    }
    return isKept;
  }

  return {
    write,
    arrive(notes: string) {
      const merged = written === saved ? notes : withNewNotes(written, sent, saved, notes);
      sent = notes;
      saved = notes;
      if (merged !== notes) return void write(merged);
      written = notes;
      show(notes);
    },
    /** Starts with empty notes for another capture. */
    begin() {
      written = '';
      sent = '';
      saved = '';
    },
  };
}
