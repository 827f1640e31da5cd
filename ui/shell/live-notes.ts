import { untilSaved } from '../when-typing-ends';

/**
 * Puts what the main process added to the notes (a screenshot line, say) under what the user has added meanwhile.
 * It may have built on what it was sent last, or on what it had before.
 */
function withNewNotes(written: string, sent: string, saved: string, arrived: string) {
  const [base] = [sent, saved].filter((text) => arrived.startsWith(text)).sort((a, b) => b.length - a.length);
  if (base !== undefined) return written + arrived.slice(base.length);
  let shared = 0;
  while (shared < saved.length && saved[shared] === arrived[shared]) shared += 1;
  return written + arrived.slice(shared);
}

type Outside = {
  /** Answers whether there is a capture that takes them. */
  save: (notes: string) => Promise<boolean>;
  show: (notes: string) => void;
};

/** The user's notes on a running capture, written here and kept by the main process. */
export function createLiveNotes({ save, show }: Outside) {
  let written = '';
  let sent = '';
  let saved = '';

  /** Answers whether they are kept. */
  async function write(notes: string): Promise<boolean> {
    const before = written;
    written = notes;
    sent = notes;
    show(notes);
    const isKept = await untilSaved(save(notes)).catch(() => false);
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
    /** Another capture starts with an empty page. */
    begin() {
      written = '';
      sent = '';
      saved = '';
    },
  };
}
