import { readJsonRecord, writeStateFileSync } from '../core/state-file';
import type { Job } from './run-work';

/** Keeps what a kind of work still has to do in one file, by its ids. */
export function createNotedJobs<J extends Job>(file: string) {
  const all = () => (readJsonRecord(file) ?? {}) as Record<string, J>;
  return {
    load: () => Object.values(all()),
    save: (job: J) => writeStateFileSync(file, JSON.stringify({ ...all(), [job.id]: job })),
    drop(id: string) {
      const { [id]: known, ...others } = all();
      if (known) writeStateFileSync(file, JSON.stringify(others));
    },
  };
}
