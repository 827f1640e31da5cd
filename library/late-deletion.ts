import { readJsonRecord, writeStateFileSync } from '../core/state-file';
import { userError } from '../core/user-error';
import type { Job, Work } from './run-work';

type Outside<Left extends Job> = {
  work: Pick<Work, 'add'>;
  /** Keeps what is still to go. */
  file: string;
  isAway: (left: Omit<Left, 'accountId'>) => boolean;
  remove: (left: Left) => Promise<unknown>;
};

/** Deletes what lies on a drive that is away, in a library of earlier days, when that is back. */
export function createLateDeletion<Left extends Job>({ work, file, isAway, remove }: Outside<Left>) {
  const noted = () => (readJsonRecord(file) ?? {}) as Record<string, Left>;
  const deletions = work.add<Left, Left>('deletion', {
    load: () => Object.values(noted()),
    save: (left) => writeStateFileSync(file, JSON.stringify({ ...noted(), [left.id]: left })),
    drop(id) {
      const { [id]: known, ...others } = noted();
      if (known) writeStateFileSync(file, JSON.stringify(others));
    },
    find: async (left) => left,
    async run(left) {
      if (isAway(left)) throw userError('LIBRARY_AWAY', 'The drive of something deleted is still away.');
      await remove(left);
    },
  });
  return (left: Omit<Left, 'accountId'>) => {
    if (isAway(left)) void deletions.start(left);
  };
}
