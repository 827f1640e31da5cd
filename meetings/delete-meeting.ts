import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { userError } from '../core/user-error';
import type { LibraryPlace } from '../library/folders';
import { createNotedJobs } from '../library/noted-jobs';
import type { Job, Work } from '../library/run-work';
import { requireReach } from '../library/storage';
import type { FinishMeeting } from './finish-meeting';
import type { MeetingRecords } from './meeting-records';

type Outside = {
  userData: string;
  library: () => LibraryPlace;
  work: Pick<Work, 'whileDeleting' | 'add'>;
  records: MeetingRecords;
  finishing: Pick<FinishMeeting, 'forget'>;
  revokeShareLinksFor: (meetingId: string) => Promise<unknown>;
};

/** Answers whether there was such a meeting. */
export function createDeleteMeeting({ records, finishing, ...parts }: Outside) {
  /** One on a drive that is away, in a library of earlier days, goes when that is back. */
  const deletions = parts.work.add<Job & { folder: string }, string>('deletion of a meeting', {
    ...createNotedJobs(join(parts.userData, 'deleted-meetings.json')),
    find: async ({ folder }) => folder,
    async run({ id, folder }) {
      if (isOutOfReach(folder)) throw userError('LIBRARY_AWAY', 'The drive of a deleted meeting is still away.');
      await records.removeFolder(id, folder);
    },
  });
  const isOutOfReach = (folder: string) => folder !== '' && !existsSync(dirname(folder));

  return async function deleteMeeting(id: string): Promise<boolean> {
    const context = records.libraryContext();
    const meeting = await records.findMeeting(id);
    if (meeting?.id !== id) return false;
    requireReach(parts.library(), meeting.folder_path);
    // The rows of links that could not be revoked stay, so that they can be revoked later.
    await parts
      .revokeShareLinksFor(id)
      .catch((error) => console.warn('tavlo: the links of a deleted meeting could not be revoked', error));
    await parts.work.whileDeleting(id, async () => {
      await finishing.forget(id);
      await records.removeMeeting(context, id, meeting.folder_path);
    });
    if (isOutOfReach(meeting.folder_path)) void deletions.start({ id, folder: meeting.folder_path });
    return true;
  };
}
