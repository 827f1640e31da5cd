import type { MurriBridge } from '../../app/operations';
import { createRecordQueues } from '../../core/serial-queue';
import type { RecordingView } from '../../library/recording-view';
import { useKeptRecord } from '../kept-record';
import { createRecordKeeper, type RecordKeeper } from '../record-keeper';

/** A recording with its texts. Each of them is null until it has been read. */
export type OpenRecording = RecordingView & {
  transcript: string | null;
  notes: string | null;
  /** Once this is true, a text that is still null could not be read. */
  textsWereRead: boolean;
};

const inTurn = createRecordQueues();

/** Views don't have these fields while nothing is pending. Here they are `undefined` then, to replace earlier values. */
const pendingOf = ({ transcribe_pending, transcribe_error, summary_pending }: RecordingView) => ({
  transcribe_pending,
  transcribe_error,
  summary_pending,
});

type Outside = { murri: MurriBridge; onChange: (view: RecordingView) => void };

/** Holds the open recording for its page, and saves the user's changes. */
function keepRecording(first: RecordingView, { murri, onChange }: Outside) {
  const { id } = first;
  /** The view that was last passed to `onChange`. The window passes it back to the page, where it isn't news. */
  let told = first;
  /** The last update from outside the page. */
  let arrived = first;

  /** Throws an error without a message, so that the screen uses its own words for what could not be saved. */
  const viewOf = async (saving: Promise<RecordingView | null>) => {
    const view = await saving;
    if (!view) throw new Error();
    return view;
  };
  const keeper: RecordKeeper<OpenRecording> = createRecordKeeper<OpenRecording>(
    {
      ...first,
      transcript: first.has_transcript ? null : '',
      notes: first.has_ai_notes ? null : '',
      textsWereRead: false,
    },
    {
      parts: {
        title: { save: (title) => viewOf(murri.updateRecording(id, { title })) },
        tags: { save: (tags) => viewOf(murri.updateRecording(id, { tags })) },
        annotations: {
          read: async () => (await murri.getRecording(id)).annotations,
          async save(annotations) {
            await murri.saveAnnotations(id, annotations ?? []);
            return {};
          },
        },
        transcript: {
          read: () => murri.loadTranscript(id),
          save: (transcript) => viewOf(murri.saveTranscript(id, transcript ?? '')),
        },
        notes: {
          read: () => murri.loadAiNotes(id),
          save: (notes) => viewOf(murri.saveAiNotes(id, notes ?? '')),
        },
      },
      async readAll() {
        const view: Partial<RecordingView> = await murri.getRecording(id).catch(() => ({}));
        const arrivedBefore = arrived;
        const { has_transcript, has_ai_notes } = { ...keeper.shown(), ...view };
        const [transcript, notes] = await Promise.allSettled([
          has_transcript ? murri.loadTranscript(id) : '',
          has_ai_notes ? murri.loadAiNotes(id) : '',
        ]);
        return {
          ...view,
          // An update that has arrived while the texts were being read is newer than this view.
          ...(arrived !== arrivedBefore && pendingOf(arrived)),
          // A text that could not be read keeps its last known value.
          ...(transcript.status === 'fulfilled' && { transcript: transcript.value }),
          ...(notes.status === 'fulfilled' && { notes: notes.value }),
          textsWereRead: true,
        };
      },
      inTurn: (work) => inTurn(id, work),
      onStored({ transcript, notes, textsWereRead, ...view }) {
        told = view;
        onChange(view);
      },
    },
  );

  return {
    ...keeper,
    /** Applies a change from outside the page. */
    arrive(view: RecordingView) {
      if (view === told) return;
      arrived = view;
      const annotations = view.annotations ?? keeper.shown().annotations;
      void keeper.arrive({ ...view, ...pendingOf(view), annotations });
    },
  };
}

export type RecordingKeeper = ReturnType<typeof keepRecording>;

export const useOpenRecording = (recording: RecordingView, onChange: (view: RecordingView) => void) =>
  useKeptRecord(recording, onChange, keepRecording);
