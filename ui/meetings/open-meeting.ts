import type { MurriBridge } from '../../app/operations';
import { createRecordQueues } from '../../core/serial-queue';
import type { ListedMeeting, MeetingView } from '../../library/meeting-view';
import type { MeetingPatch } from '../../meetings/meeting-edits';
import { useKeptRecord } from '../kept-record';
import { mergeNameLists } from '../people/people-directory';
import { createRecordKeeper, type RecordKeeper } from '../record-keeper';

type MeetingTexts = Pick<MeetingView, 'transcript' | 'transcript_original' | 'notes' | 'summary'>;

/** A meeting with its texts. Each of them is null until it has been read, because lists don't contain them. */
export type OpenMeeting = ListedMeeting & { [Text in keyof MeetingTexts]: string | null } & Partial<
    Pick<MeetingView, 'is_private'>
  >;

const NOT_READ: Record<keyof MeetingTexts, null> = {
  transcript: null,
  transcript_original: null,
  notes: null,
  summary: null,
};

const inTurn = createRecordQueues();

type Outside = { murri: MurriBridge; onChange: (meeting: ListedMeeting) => void };

/** Holds the open meeting for its page, and saves the user's changes. */
function keepMeeting(first: ListedMeeting, { murri, onChange }: Outside) {
  const { id, folder_path } = first;
  let told = first;
  /**
   * People who may only be known from the calendar. They are added to those in the meeting's own record once, so that
   * the user can remove them.
   */
  let invited = first.attendees;

  const read = async () => {
    const meeting = await murri.getMeeting(id);
    const attendees = mergeNameLists(meeting.attendees, invited);
    invited = [];
    return { ...meeting, attendees };
  };
  const saved = (patch: MeetingPatch) => murri.updateMeeting(id, { ...patch, folder_path });
  const keeper: RecordKeeper<OpenMeeting> = createRecordKeeper<OpenMeeting>(
    { ...NOT_READ, ...first },
    {
      parts: {
        title: { save: (title) => saved({ title }) },
        tags: { save: (tags) => saved({ tags }) },
        notes: { read: async () => (await murri.getMeeting(id)).notes, save: (notes) => saved({ notes }) },
        summary: { read: async () => (await murri.getMeeting(id)).summary, save: (summary) => saved({ summary }) },
      },
      readAll: read,
      inTurn: (work) => inTurn(id, work),
      onStored(meeting) {
        told = meeting as MeetingView;
        onChange(told);
      },
    },
  );

  return {
    ...keeper,
    /** Applies a change from outside the page. */
    arrive(meeting: ListedMeeting) {
      if (meeting !== told) void keeper.arrive(meeting);
    },
  };
}

export type MeetingKeeper = ReturnType<typeof keepMeeting>;

export const useOpenMeeting = (meeting: ListedMeeting, onChange: (meeting: ListedMeeting) => void) =>
  useKeptRecord(meeting, onChange, keepMeeting);
