type Outside<Value, Answer> = {
  save: (value: Value) => Promise<Answer>;
  /** Gets every new value at once, and the last saved one when a save has failed. */
  show: (value: Value) => void;
  done?: (answer: Answer) => void;
  failed?: (error: unknown) => void;
};

/**
 * Keeps a value that is always saved as a whole. Changes show at once and build on each other; saves go out one after
 * another, each with the newest value, so that none can undo a later one.
 */
export function createLatestSaver<Value, Answer>(
  start: Value,
  { save, show, done = () => {}, failed = () => {} }: Outside<Value, Answer>,
) {
  let saved = start;
  let current = start;
  let saving = false;
  let waiting = false;

  const showNow = (value: Value) => {
    current = value;
    show(value);
  };

  async function send() {
    saving = true;
    do {
      waiting = false;
      const sent = current;
      try {
        const answer = await save(sent);
        saved = sent;
        done(answer);
      } catch (error) {
        if (!waiting) showNow(saved);
        failed(error);
      }
    } while (waiting);
    saving = false;
  }

  return {
    current: () => current,
    saved: () => saved,
    change(value: Value) {
      showNow(value);
      waiting = saving;
      if (!saving) void send();
    },
    /** A value from elsewhere counts unless an own one is on its way. */
    arrive(value: Value) {
      if (current !== saved || value === current) return;
      saved = value;
      showNow(value);
    },
  };
}
