/**
 * Separates live speakers in a thread of its own, so that looking for the tool and parsing its output blocks nothing
 * else.
 */

import { parentPort, workerData } from 'node:worker_threads';
import { createDiarize } from './diarize';
import type { FromThread, ToThread } from './live-diarize-thread';

if (parentPort) {
  const port = parentPort;
  const { diarizeWav } = createDiarize(workerData);
  const ending = new AbortController();
  const answer = (message: FromThread) => port.postMessage(message);
  port.on('message', (message: ToThread) => {
    if (message === 'end') {
      ending.abort();
      // The thread ends by itself when the tool has ended.
      return port.close();
    }
    const { id, wav } = message;
    diarizeWav(wav, () => {}, { signal: ending.signal }).then(
      (turns) => answer({ id, turns }),
      (error: Error) => answer({ id, error: error.message }),
    );
  });
}
