/** Typing pauses this long before it is saved. */
const SAVE_DELAY_MS = 350;

/**
 * Puts what the main process added to the notes (a screenshot line, say) under what the user has typed meanwhile.
 * `known` are the texts that the main process may have built on, the latest first.
 */
function withNewNotes(typed: string, known: readonly string[], arrived: string) {
  const base = known.find((text) => arrived.startsWith(text));
  if (base !== undefined) return typed + arrived.slice(base.length);
  const last = known.at(-1) ?? '';
  let shared = 0;
  while (shared < last.length && last[shared] === arrived[shared]) shared += 1;
  return typed + arrived.slice(shared);
}

type Outside = {
  save: (notes: string) => Promise<unknown>;
  show: (notes: string) => void;
  /** Once a capture is being saved there is no time to wait for the next key. */
  inHurry: () => boolean;
};

/** The user's notes on a running capture, written here and kept by the main process. */
export function createLiveNotes({ save, show, inHurry }: Outside) {
  let typed = '';
  let sent = '';
  let saved = '';
  let timer: ReturnType<typeof setTimeout> | undefined;

  const send = () => {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    const notes = typed;
    sent = notes;
    save(notes).then(
      () => {
        if (sent === notes) saved = notes;
      },
      () => {},
    );
  };

  const type = (notes: string) => {
    typed = notes;
    show(notes);
    clearTimeout(timer);
    timer = setTimeout(send, SAVE_DELAY_MS);
    if (inHurry()) send();
  };

  return {
    type,
    send,
    arrive(notes: string) {
      const unsaved = timer !== undefined || typed !== saved;
      const merged = unsaved ? withNewNotes(typed, [sent, saved], notes) : notes;
      sent = notes;
      saved = notes;
      if (merged !== notes) return type(merged);
      typed = notes;
      show(notes);
    },
    /** The capture is over; the next one starts with an empty page. */
    end() {
      send();
      typed = '';
      sent = '';
      saved = '';
    },
  };
}
