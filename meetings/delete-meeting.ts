import { join } from 'node:path';
import { requireUnchangedAccount } from '../account/library-context';
import { removeExchangeFiles } from '../core/working-folder';
import type { LibraryPlace } from '../library/folders';
import { createLateDeletion } from '../library/late-deletion';
import type { Job, Work } from '../library/run-work';
import { safeFileId } from '../library/safe-file-id';
import { requireConnectedDrive } from '../library/storage';
import type { Tags } from '../library/tags';
import type { FinishMeeting } from './finish-meeting';
import type { MeetingRecords } from './meeting-records';

type Outside = {
  userData: string;
  library: () => LibraryPlace;
  work: Pick<Work, 'whileDeleting' | 'add'>;
  tags: Pick<Tags, 'forgetUnused'>;
  records: MeetingRecords;
  finishing: Pick<FinishMeeting, 'forget'>;
  revokeShareLinksFor: (meetingId: string) => Promise<unknown>;
};

/** Deletes a meeting with its files and shared links. Returns whether there was such a meeting. */
export function createDeleteMeeting({ records, finishing, ...parts }: Outside) {
  const deleteWhenBack = createLateDeletion<Job & { folder: string }>({
    work: parts.work,
    file: join(parts.userData, 'deleted-meetings.json'),
    library: parts.library,
    placeOf: ({ folder }) => folder,
    remove: ({ id, folder }) => records.removeFolder(id, folder),
  });

  return async function deleteMeeting(id: string): Promise<boolean> {
    const context = records.libraryContext();
    const meeting = await records.findMeeting(id);
    if (meeting?.id !== id) return false;
    requireConnectedDrive(parts.library(), meeting.folder_path);
    requireUnchangedAccount(records.libraryContext, context);
    // The rows of links that could not be revoked stay, so that they can be revoked later.
    await parts
      .revokeShareLinksFor(id)
      .catch((error) => console.warn('tavlo: the links of a deleted meeting could not be revoked', error));
    await parts.work.whileDeleting(id, async () => {
      await finishing.forget(id);
      await records.removeMeeting(context, id, meeting.folder_path);
      removeExchangeFiles(safeFileId(id));
    });
    deleteWhenBack({ id, accountId: context.accountId, folder: meeting.folder_path });
    await parts.tags.forgetUnused(context, meeting.tags);
    return true;
  };
}
