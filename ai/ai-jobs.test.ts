import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { RecordingRow } from '../library/recording-view';
import { createWork } from '../library/run-work';
import { createSummaryJobs } from './ai-jobs';

const folder = mkdtempSync(join(tmpdir(), 'ai-jobs-'));
const file = join(folder, 'ai-jobs.json');
const storedJobs = () => JSON.parse(readFileSync(file, 'utf8')).jobs;

let accountId = '';

type Given = Partial<Parameters<typeof createSummaryJobs>[0]>;

/** Starts the program's jobs. `ended` waits until the summaries of these recordings are written or given up. */
function start(write: NonNullable<Given['write']>, given: Given = {}) {
  const libraryContext = () => ({ accountId, folder, generation: 1 });
  const work = createWork({ libraryContext, connection: { isFallbackOpen: () => false } });
  const over: string[] = [];
  const jobs = createSummaryJobs({
    file,
    recordings: { work, storedRow: async (id) => ({ id }) as RecordingRow },
    captureWatch: { isCapturing: () => false, whenNoCapture: async () => {} },
    idsWithQuickSummary: async () => [],
    write,
    fallBack: async () => {},
    ended: async (id) => over.push(id),
    silenceMs: 60_000,
    ...given,
  });
  return { ...jobs, work, ended: (ids: string[]) => vi.waitFor(() => expect(over).toEqual(ids), 5_000) };
}

vi.spyOn(console, 'warn').mockReturnValue();
beforeEach(() => {
  rmSync(file, { force: true });
  accountId = 'ann';
});
afterAll(() => rmSync(folder, { recursive: true }));

test('continues an interrupted summary from its checkpoint after the next start', async () => {
  await new Promise<void>((reached) => {
    const killed = start(async (_id, { checkpoint }) => {
      checkpoint.set('first', 'half of it');
      reached();
      await new Promise(() => {});
    });
    killed.summariseRecording('talk');
  });
  expect([storedJobs()[0], statSync(file).mode & 0o777]).toEqual([
    expect.objectContaining({ kind: 'summary', recordingId: 'talk', attempts: 1, payload: { accountId: 'ann' } }),
    0o600,
  ]);

  const seen: unknown[] = [];
  const { work, ended } = start(async (_id, { checkpoint }) => seen.push(checkpoint.get('first')));
  work.resume();
  await ended(['talk']);
  expect([seen, storedJobs()]).toEqual([['half of it'], []]);
});

test('uses the fallback after three failed attempts, and gives up if that fails as well', async () => {
  const attempts: string[] = [];
  const fellBack: string[] = [];
  const { summariseRecording, ended } = start(
    async (id) => {
      attempts.push(id);
      if (id === 'silent') await new Promise(() => {});
      throw new Error('The service is away.');
    },
    {
      silenceMs: 20,
      async fallBack(id) {
        fellBack.push(id);
        if (id === 'hopeless') throw new Error('The disk is full.');
      },
    },
  );
  const ids = ['silent', 'failing', 'hopeless'];
  for (const id of ids) summariseRecording(id);
  await ended(ids);
  expect([attempts, fellBack]).toEqual([ids.flatMap((id) => [id, id, id]), ids]);
  await vi.waitFor(() => expect(storedJobs()).toEqual([]));
});

test("doesn't limit the time of a summary while it makes progress or waits for a recording", async () => {
  let attempts = 0;
  let isRecording = false;
  const { summariseRecording, ended } = start(
    async (_id, { resetTimeLimit }) => {
      attempts += 1;
      for (let i = 0; i < 6; i += 1) await new Promise((later) => setTimeout(later, 50)).then(resetTimeLimit);
      isRecording = true;
      await new Promise((later) => setTimeout(later, 450));
      isRecording = false;
    },
    { silenceMs: 200, captureWatch: { isCapturing: () => isRecording, whenNoCapture: async () => {} } },
  );
  summariseRecording('long');
  await ended(['long']);
  expect(attempts).toBe(1);
});

test.each(['is deleted', 'belongs to the previous account'])(
  'stops the summary of a recording that %s, and goes on with the next one',
  async (why) => {
    const begun: string[] = [];
    let signal: AbortSignal | undefined;
    const { summariseRecording, work, ended } = start(async (id, job) => {
      begun.push(id);
      if (id !== 'unwanted') return;
      signal = job.signal;
      await new Promise(() => {});
    });
    summariseRecording('unwanted');
    await vi.waitFor(() => expect(begun).toHaveLength(1));
    if (why === 'is deleted') await work.whileDeleting('unwanted', async () => {});
    else {
      accountId = 'bob';
      work.resume();
    }
    summariseRecording('next');
    await ended(['next']);
    expect(signal?.aborted).toBe(true);
    const left = why === 'is deleted' ? [] : [expect.objectContaining({ recordingId: 'unwanted', attempts: 0 })];
    await vi.waitFor(() => expect(storedJobs()).toEqual(left));
  },
);

test("writes a summary even if the job can't be stored", async () => {
  const written: string[] = [];
  const { summariseRecording, ended } = start(
    async (id, { checkpoint }) => {
      checkpoint.set('first', 'half of it');
      written.push(id);
    },
    { file: join(folder, 'away', 'ai-jobs.json') },
  );
  summariseRecording('talk');
  await ended(['talk']);
  expect(written).toEqual(['talk']);
});

test('summarises a transcript again that has changed meanwhile, and waits for the end of a recording', async () => {
  const transcripts = new Map([['talk', 'old']]);
  const worked: unknown[] = [];
  let isOver = () => {};
  let recording = Promise.resolve();
  const { summariseRecording, ended } = start(
    async (id) => {
      worked.push(transcripts.get(id));
      if (worked.length > 1) return;
      transcripts.set('talk', 'new').set('other', 'other');
      summariseRecording('talk');
      summariseRecording('other');
      recording = new Promise((over) => {
        isOver = over;
      });
    },
    { captureWatch: { isCapturing: () => false, whenNoCapture: () => recording } },
  );
  summariseRecording('talk');
  summariseRecording('talk');
  await vi.waitFor(() => expect(storedJobs()).toHaveLength(2));
  expect(worked).toEqual(['old']);
  isOver();
  await ended(['talk', 'other']);
  expect(worked).toEqual(['old', 'new', 'other']);
});

test.each(['{"jobs": [{"id"', '{"jobs":[null, 3, {"kind":"summary"}, {"kind":"summary","status":"pending"}]}'])(
  'works with a damaged job file: %s',
  async (content) => {
    writeFileSync(file, content);
    const { summariseRecording, work, ended } = start(async () => {});
    work.resume();
    summariseRecording('talk');
    await ended(['talk']);
    await vi.waitFor(() => expect(storedJobs()).toEqual([]));
  },
);
