import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { meetingsFolder } from '../../library/folders';
import { startSpeakers } from '../../tests/desktop';
import { makeMedia } from '../../tests/media';
import { openMeetings } from '../../tests/meetings';
import { type Extent, type Figure, longestBlockMs, measureAlternately, timed } from './measure';
import { processorTimeMs } from './processor-time';
import { openProgram } from './running-program';
import { conversation } from './speech';

/** Measures the list of all meetings, for a user who has had many. */
async function measureAgenda({ brief }: Extent): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-agenda-'));
  const count = brief ? 500 : 2_000;
  const library = join(folder, 'library');
  mkdirSync(library);
  const { records, catalogue, settings } = await openMeetings({ folder, library });
  try {
    for (let index = 0; index < count; index += 1) {
      const created_at = new Date(1_700_000_000_000 + index * 3_600_000).toISOString();
      const title = `Weekly ${index}`;
      const folder_path = join(meetingsFolder(settings()), title);
      await records.createMeeting(records.libraryContext(), {
        id: `meeting-${index}`,
        title,
        created_at,
        folder_path,
        duration_ms: 60_000,
      });
    }
    const transcript = 'We talked about the weather and then about the plan for next week. '.repeat(200);
    await catalogue.run('UPDATE meetings SET transcript = ?', [transcript]);
    settle(meetingsFolder(settings()));
    const query = () =>
      timed(() => catalogue.all('SELECT id, title, created_at FROM meetings ORDER BY created_at DESC'));
    const change = () => catalogue.run("UPDATE meetings SET title = 'Renamed' WHERE id = 'meeting-0'");
    const list = () => timed(records.listMeetings);
    const rounds = brief ? 3 : 9;
    const changed = await measureAlternately(rounds, () => change().then(list), query);
    const unchanged = await measureAlternately(rounds, list, query);
    await change();
    return [
      { name: `List ${count.toLocaleString('en-GB')} meetings (query)`, ...changed, unit: 'ms' },
      { name: '  again, without changes', ...unchanged, unit: 'ms' },
      { name: '  longest block of the event loop', ours: await longestBlockMs(records.listMeetings), unit: 'ms' },
    ];
  } finally {
    await catalogue.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Makes the files of the meetings old, because the program checks files more often if they have just changed. */
function settle(folder: string) {
  for (const name of ['.', ...readdirSync(folder, { encoding: 'utf8', recursive: true })]) {
    utimesSync(join(folder, name), 1_700_000_000, 1_700_000_000);
  }
}

/** Measures a call that is played by the speakers, because the captions have nothing to do while nobody speaks. */
async function measureCaptions({ hour }: Extent): Promise<Figure[]> {
  const seconds = hour ? 3600 : 7;
  const speakers = await startSpeakers();
  const running = await openProgram({ environment: speakers.environment });
  const { program, folder } = running;
  async function processorPercent(work: () => Promise<unknown>) {
    const processorMs = () => processorTimeMs(program.pid() ?? 0);
    const before = processorMs();
    const tookMs = await timed(work);
    return ((processorMs() - before) / tookMs) * 100;
  }
  try {
    const talk = makeMedia(join(folder, 'talk.wav'), {
      picture: false,
      spoken: [
        { text: 'The budget is approved.' },
        { text: 'Dana will send the report on Friday.', voice: 'rms', pauseSeconds: 2 },
      ],
    });
    const say = () => once(spawn('paplay', [talk], { env: { ...process.env, ...speakers.environment } }), 'exit');
    await running.startMeeting();

    const silent = await processorPercent(() => wait(seconds * 1000));
    // The first words take longer than any later ones, because they wake the speech model.
    await say();
    const talking = await processorPercent(async () => {
      for (const end = Date.now() + seconds * 1000; Date.now() < end; ) await say();
    });
    const draftMs = await timed(async () => {
      await program.evaluate("murri.sendRecorderControl('stop')");
      const hasTranscript = 'murri.listMeetings().then(([meeting]) => meeting?.has_transcript)';
      await program.until(() => program.evaluate(hasTranscript), 60_000);
    });
    return [
      {
        name: 'Processor time of a meeting with captions (in silence)',
        ours: talking,
        reference: silent,
        unit: '%',
      },
      { name: 'From Stop to a readable draft of the transcript', ours: draftMs, unit: 'ms' },
    ];
  } finally {
    await running.close();
    await speakers.stop();
  }
}

/** Measures how soon a finished meeting has its transcript, if the next one is recorded meanwhile. */
async function measureNextMeeting({ brief }: Extent): Promise<Figure[]> {
  const minutes = brief ? 2 : 10;
  const speakers = await startSpeakers();
  const running = await openProgram({ environment: speakers.environment });
  const { program, folder } = running;
  try {
    const spoken = conversation(minutes);
    const sound = readFileSync(makeMedia(join(folder, 'talk.webm'), { picture: false, streamed: true, spoken }));
    await program.evaluate(
      `void (window.talk = Uint8Array.from(atob('${sound.toString('base64')}'), (letter) => letter.charCodeAt(0)))`,
    );
    async function untilTranscript() {
      const id = await program.evaluate<string>(
        `murri.beginMeetingRecording({ title: 'Budget' }).then(async ({ id }) => {
          await murri.appendChunk(id, talk);
          return id;
        })`,
      );
      return timed(async () => {
        await program.evaluate(`murri.finishMeetingRecording({ id: '${id}', durationMs: ${minutes * 60_000} })`);
        const isFinal = `murri.getMeeting('${id}').then((found) => found.transcript !== '' && !found.transcript_draft)`;
        await program.until(() => program.evaluate(isFinal), 20 * 60_000);
      });
    }
    const alone = await untilTranscript();
    await running.startMeeting();
    return [
      {
        name: `Transcript of ${minutes} minutes beside the next meeting (after it)`,
        ours: await untilTranscript(),
        reference: alone,
        unit: 'ms',
      },
    ];
  } finally {
    await running.close();
    await speakers.stop();
  }
}

export const measureMeetings = async (extent: Extent): Promise<Figure[]> => [
  ...(await measureAgenda(extent)),
  ...(await measureCaptions(extent)),
  ...(await measureNextMeeting(extent)),
];
