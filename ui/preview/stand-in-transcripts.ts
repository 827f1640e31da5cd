import type { RecordingView } from '../../library/recording-view';
import type { standInBridge } from './stand-in-bridge';

const PEOPLE = ['Amira Haddad', 'Tomasz Zieliński', 'Other 1'];
const SAID = [
  'Let us begin with the release. Everything that Tomasz has fixed last week is in the build, and the tests are green.',
  'Good.',
  'There is one thing left. When the window is very narrow, the chart covers the legend, and on the smallest screens it can no longer be read at all. I would rather ship two days later than with that.',
  'How long would it take?',
  'A day for the chart, and half a day to look at it on real devices. Amira, could you ask the customers in Gdańsk which screens they have?',
  'I will write to them today.',
  'Then we decide on Thursday. If they all have the large screens, it can wait for the next release, and we spend the time on the invoices.',
];

/** Returns a conversation with this many paragraphs of a few seconds each. */
function sampleTranscript(paragraphs: number) {
  let seconds = 1;
  return Array.from({ length: paragraphs }, (_, i) => {
    const text = SAID[i % SAID.length] ?? '';
    const stamp = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
    seconds += 2 + Math.round(text.length / 18);
    return `[${stamp}] ${PEOPLE[[0, 1, 0, 2, 1, 0, 0][i % 7] ?? 0]}: ${text}`;
  }).join('\n\n');
}

/** Adds transcripts to the simulated main process, and a transcription that takes a few seconds. */
export function transcribeRecordings({ answers, push }: ReturnType<typeof standInBridge>, paragraphs: number) {
  const texts = new Map<string, string>();
  const viewOf = (id: string) =>
    (answers.listRecordings as () => RecordingView[])().find((recording) => recording.id === id) as RecordingView;
  Object.assign(answers, {
    getRecording: viewOf,
    loadTranscript: (id: string) => texts.get(id) ?? sampleTranscript(paragraphs),
    saveTranscript(id: string, transcript: string) {
      texts.set(id, transcript);
      return viewOf(id);
    },
    async transcribe(id: string) {
      for (let percent = 0; percent <= 100; percent += 4) {
        push('onTranscribeProgress', percent, id);
        await new Promise((later) => setTimeout(later, 160));
      }
      push('onTranscribeProgress', null, id);
      Object.assign(viewOf(id), { has_transcript: true });
      return viewOf(id);
    },
  });
}
