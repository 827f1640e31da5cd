/** A slice must have left this window before the take is finished, and reading it takes no longer than this. */
const READING_LIMIT_MS = 3000;
const ANSWER_LIMIT_MS = 250;

export type EncodedSlices = ReturnType<typeof createEncodedSlices>;

const atMost = (work: Promise<unknown>, limitMs: number) =>
  Promise.race([work, new Promise((resolve) => setTimeout(resolve, limitMs))]);

/** Sends what an encoder delivers, in its order, and knows how much of it has arrived. */
export function createEncodedSlices(send: (bytes: Uint8Array) => Promise<unknown>) {
  const pending: Promise<unknown>[] = [];
  let reading: Promise<unknown> = Promise.resolve();

  return {
    /** To be called at once with each slice: what is not known here is not waited for at the end. */
    add(slice: Blob) {
      if (slice.size === 0) return;
      const bytes = slice.arrayBuffer();
      // Sends follow each other as the reads do, without waiting for answers.
      const read = reading.then(() => bytes);
      const sent = read.then((buffer) => ({ answer: send(new Uint8Array(buffer)) }));
      reading = sent.catch((error) => console.error('tavlo: a piece of the recording could not be read', error));
      pending.push(sent.then(({ answer }) => answer).catch(() => {}));
    },
    /** Other things that have to arrive before the end. */
    alsoWaitFor(write: Promise<unknown>) {
      pending.push(write.catch(() => {}));
    },
    async drain() {
      await atMost(reading, READING_LIMIT_MS);
      if (pending.length > 0) await atMost(Promise.all(pending), ANSWER_LIMIT_MS);
    },
  };
}

const STOP_LIMIT_MS = 3000;

/** Ends the encoder once it has delivered its last slice; a short take is in that one alone. */
export async function stopEncoder(recorder: MediaRecorder) {
  if (recorder.state === 'inactive') return;
  const stopped = new Promise((resolve) => recorder.addEventListener('stop', resolve, { once: true }));
  if (recorder.state === 'paused') recorder.resume();
  recorder.stop();
  await atMost(stopped, STOP_LIMIT_MS);
}
