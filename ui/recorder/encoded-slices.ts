/** A slice must have left this window before the take is finished, and reading it takes no longer than this. */
const READING_LIMIT_MS = 3000;
const ANSWER_LIMIT_MS = 250;

const atMost = (work: Promise<unknown>, limitMs: number) =>
  Promise.race([work, new Promise((resolve) => setTimeout(resolve, limitMs))]);

/** Sends what an encoder delivers, in its order, and knows how much of it has arrived. */
export function createEncodedSlices(send: (bytes: Uint8Array) => Promise<unknown>) {
  const pending: Promise<unknown>[] = [];
  let reading: Promise<unknown> = Promise.resolve();
  let bytes = 0;

  return {
    writtenBytes: () => bytes,
    /** To be called at once with each slice: what is not known here is not waited for at the end. */
    add(slice: Blob) {
      if (slice.size === 0) return;
      bytes += slice.size;
      const content = slice.arrayBuffer();
      // Sends follow each other as the reads do, without waiting for answers.
      const read = reading.then(() => content);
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
