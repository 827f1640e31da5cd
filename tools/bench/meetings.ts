import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { meetingsFolder } from '../../library/folders';
import { startSpeakers } from '../../tests/desktop';
import { makeMedia } from '../../tests/media';
import { openMeetings } from '../../tests/meetings';
import { type Extent, type Figure, inTurn, longestBlockMs, timed } from './measure';
import { processorTimeMs } from './processor-time';
import { openProgram } from './running-program';

/** The page of all meetings, of a user who has had many. */
async function measureAgenda({ brief }: Extent): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-agenda-'));
  const count = brief ? 500 : 2_000;
  const library = join(folder, 'library');
  mkdirSync(library);
  const { records, catalogue, settings } = await openMeetings({ folder, library });
  try {
    const transcript = 'We talked about the weather and then about the plan for next week. '.repeat(200);
    for (let index = 0; index < count; index += 1) {
      const created_at = new Date(1_700_000_000_000 + index * 3_600_000).toISOString();
      const title = `Weekly ${index}`;
      const folder_path = join(meetingsFolder(settings()), title);
      await records.createMeeting(records.libraryContext(), {
        id: `meeting-${index}`,
        title,
        created_at,
        folder_path,
        transcript,
        duration_ms: 60_000,
      });
    }
    const query = () => catalogue.all('SELECT id, title, created_at FROM meetings ORDER BY created_at DESC');
    const times = await inTurn(
      brief ? 3 : 9,
      () => timed(records.listMeetings),
      () => timed(query),
    );
    return [
      { name: `List ${count.toLocaleString('en-GB')} meetings (query)`, ...times, unit: 'ms' },
      { name: '  longest block meanwhile', ours: await longestBlockMs(records.listMeetings), unit: 'ms' },
    ];
  } finally {
    await catalogue.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** A call out of the speakers. Where nobody talks there is nothing for the captions to do. */
async function meet({ talking, seconds }: { talking: boolean; seconds: number }) {
  const speakers = await startSpeakers();
  const running = await openProgram({ environment: speakers.environment });
  const { program, folder } = running;
  const processorMs = () => processorTimeMs(program.pid() ?? 0);
  try {
    const talk = makeMedia(join(folder, 'talk.wav'), {
      picture: false,
      spoken: [
        { text: 'The budget is approved.' },
        { text: 'Dana will send the report on Friday.', voice: 'rms', pauseSeconds: 2 },
      ],
    });
    await running.startMeeting();

    const end = Date.now() + seconds * 1000;
    const before = processorMs();
    while (talking && Date.now() < end) {
      await once(spawn('paplay', [talk], { env: { ...process.env, ...speakers.environment } }), 'exit');
    }
    await wait(end - Date.now());
    const processorPercent = (processorMs() - before) / seconds / 10;

    const draftMs = await timed(async () => {
      await program.evaluate("murri.sendRecorderControl('stop')");
      const hasTranscript = 'murri.listMeetings().then(([meeting]) => meeting?.has_transcript)';
      if (talking) await program.until(() => program.evaluate(hasTranscript), 60_000);
    });
    return { processorPercent, draftMs };
  } finally {
    await running.close();
    await speakers.stop();
  }
}

async function measureCaptions({ brief, hour }: Extent): Promise<Figure[]> {
  const seconds = hour ? 3600 : brief ? 20 : 120;
  const talk = await meet({ talking: true, seconds });
  const silence = await meet({ talking: false, seconds });
  return [
    {
      name: 'Processor time of a meeting with captions (a silent one)',
      ours: talk.processorPercent,
      reference: silence.processorPercent,
      unit: '%',
    },
    { name: 'Stop to a readable draft of the meeting', ours: talk.draftMs, unit: 'ms' },
  ];
}

export const measureMeetings = async (extent: Extent): Promise<Figure[]> => [
  ...(await measureAgenda(extent)),
  ...(await measureCaptions(extent)),
];
