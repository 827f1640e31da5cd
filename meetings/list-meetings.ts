import { coalesceCalls } from '../core/serial-queue';
import type { FinishMeeting } from './finish-meeting';
import { markInterrupted } from './meeting-finish-pending';
import { readState } from './meeting-processing-state';
import type { MeetingRecords } from './meeting-records';

type Outside = {
  records: Pick<MeetingRecords, 'listMeetings'>;
  finishing: Pick<FinishMeeting, 'goOnWaiting' | 'isAtWork'>;
};

/**
 * Lists the meetings. If one is marked as being processed but no work on it is going on here, it is marked as
 * interrupted.
 */
export const createListMeetings = ({ records, finishing }: Outside) =>
  coalesceCalls(async () => {
    finishing.goOnWaiting();
    const meetings = await records.listMeetings();
    // A meeting can have become ready while the others were being listed.
    const isProcessing = (folder: string) => readState(folder)?.status === 'processing';
    const abandoned = meetings.filter(
      ({ id, processing_status: status, folder_path: folder }) =>
        status === 'processing' && !finishing.isAtWork(id) && isProcessing(folder),
    );
    if (abandoned.length === 0) return meetings;
    for (const { folder_path: folder } of abandoned) markInterrupted(folder);
    return records.listMeetings();
  });
