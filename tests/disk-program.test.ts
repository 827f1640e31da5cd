import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ListedMeeting, MeetingView } from '../library/meeting-view';
import type { RecordingView } from '../library/recording-view';
import { openComputerWithSound } from './computer-with-sound';
import { removeFolder } from './desktop';
import { makeMedia } from './media';
import { findReadableTraces, type Traces } from './readable-traces';

/** Traces of a screen recording: a spoken word, one from its title, one from a note, and the colour on the screen. */
const FILM = { words: ['kitchen', 'quokka', 'wombat'], colours: { pink: [255, 0, 255] } } satisfies Traces;
/** The same for a meeting, and a word from a question that was asked about meetings. */
const MEETING = {
  words: ['contract', 'platypus', 'numbat', 'echidna'],
  colours: { green: [0, 255, 0] },
} satisfies Traces;

/**
 * What anybody can read who has the disk or a backup of it, in the same order as "Your data" in the README. If the test
 * finds more, fix the cause. If the file has to be readable, also add it to the README.
 */
const READABLE: [place: RegExp, why: string][] = [
  [/\/Videos\/tavlo\/.+\.json: (kitchen|quokka|contract|platypus)$/, 'titles and tags stand beside the recordings'],
  [/\/Videos\/[^/]+\.mp4: pink$/, 'the user has saved a plain copy'],
  [/\/Downloads\/Tavlo to share\//, 'another program is to fetch it'],
  [/\/data\/accounts\/[^/]+\/murri\.sqlite: (?!echidna)/, 'the catalogue holds notes, tags and transcripts'],
];

/** What remains of a deleted film: the user's own copy, and its tags, in the list of changes for a shared catalogue. */
const STAYS = /\/Videos\/[^/]+\.mp4: pink$|\/murri\.sqlite: kitchen$/;

let disk: string;
let here: Awaited<ReturnType<typeof openComputerWithSound>>;
let pc: typeof here.pc;
let screen: ChildProcess | undefined;

beforeAll(async () => {
  disk = mkdtempSync(join(tmpdir(), 'tavlo-disk-'));
  // Also searches the temporary files that the program writes.
  vi.stubEnv('TMPDIR', disk);
  here = await openComputerWithSound();
  pc = here.pc;
}, 240_000);

afterAll(async () => {
  screen?.kill();
  await here?.close();
  await removeFolder(disk);
}, 60_000);

function show(colour: string) {
  screen?.kill();
  // A screen of a single colour would count as a refused capture. Tavlo's bar may or may not be on it in time, so a
  // black area is drawn as well.
  const scene = `color=${colour}:size=1280x800,drawbox=w=iw/4:color=black:t=fill`;
  screen = spawn('ffplay', ['-v', 'quiet', '-fs', '-f', 'lavfi', scene], { stdio: 'ignore' });
}

async function say(text: string) {
  const talk = makeMedia(join(here.folder, 'talk.wav'), { picture: false, spoken: [{ text, pauseSeconds: 1 }] });
  await promisify(execFile)('ffplay', ['-v', 'quiet', '-nodisp', '-autoexit', talk]);
}

async function tap(control: string) {
  await pc.until(() => pc.evaluate(`!!document.querySelector('${control}')`));
  await pc.evaluate(`document.querySelector('${control}').click()`);
}

async function type(field: string, text: string) {
  await pc.until(() => pc.evaluate(`!!document.querySelector('${field}')`));
  await pc.evaluate(`(() => {
    const field = document.querySelector('${field}');
    field.focus();
    field.select?.();
    document.execCommand('insertText', false, '${text}');
    field.blur();
  })()`);
}

async function recordFilm(): Promise<RecordingView> {
  show('0xff00ff');
  await pc.startRecording();
  await pc.click('Expand', 'overlay');
  await pc.click('Snapshot', 'overlay');
  await say('The kitchen is closed.');
  await pc.click('Stop recording', 'overlay');
  await pc.click('Save as a file');
  // When its dialog closes, it gives the focus back, and the title's field would lose it.
  await pc.until(() => pc.evaluate(`!document.querySelector('.modal-back')`));
  await tap('button.editable-title');
  await type('input.editable-title', 'Quokka plans');
  await type('.composer [contenteditable=true]', 'Wombat remark');
  return pc.until(async () => {
    const [film] = await pc.evaluate<RecordingView[]>('murri.listRecordings()');
    const isWritten = film?.has_transcript && film.has_ai_notes && !film.summary_pending && !film.transcribe_pending;
    return isWritten && film.title === 'Quokka plans' ? film : null;
  }, 120_000) as Promise<RecordingView>;
}

async function recordMeeting(): Promise<MeetingView> {
  const bar = 'meeting-toolbar';
  show('0x00ff00');
  const [source] = await pc.evaluate<{ id: string }[]>('murri.getSources().then(({ sources }) => sources)');
  const what = { sourceId: source?.id, meeting: true, title: 'Weekly', systemAudio: true };
  await pc.evaluate(`murri.openRecorder(${JSON.stringify(what)})`);
  await pc.until(() => pc.evaluate(`!!document.querySelector('[aria-label="Stop"]')`, bar), 60_000);
  await say('The contract is ready.');
  await pc.click('Expand', bar);
  await pc.click('Screenshot', bar);
  const staged = () => readdirSync(join(pc.home, 'data', 'staging'), { recursive: true }).map(String);
  await pc.until(async () => staged().some((name) => name.endsWith('.jpg')));
  await pc.click('Stop', bar);
  return pc.until(async () => {
    const [{ id } = { id: '' }] = await pc.evaluate<ListedMeeting[]>('murri.listMeetings()');
    const meeting = id ? await pc.evaluate<MeetingView>(`murri.getMeeting('${id}')`) : null;
    return meeting?.processing_status === 'ready' ? meeting : null;
  }, 120_000) as Promise<MeetingView>;
}

test('with a keyring, leaves only what the README lists readable on disk, and nothing of a deleted film', async () => {
  const closed = pc.start();
  await here.signInAnn();
  await pc.evaluate(`localStorage.setItem('tavlo.onboarding.ann@tavlo.test', '1')`);
  await here.speechToolsReady();

  const film = await recordFilm();
  const { id, folder_path: folderPath, screenshots } = await recordMeeting();
  expect(screenshots).toHaveLength(1);
  await pc.evaluate(`murri.updateMeeting('${id}', { title: 'Platypus round', notes: 'Numbat remark' })`);
  await pc.click('Meetings');
  await tap('.ask-launcher button');
  await type('.ask-popover textarea', 'Where is the echidna?');
  await pc.evaluate(`murri.whatsappShare({ recordingId: '${film.id}' })`);
  await pc.evaluate(`murri.sendToAiPrepareScreenshots(${JSON.stringify({ kind: 'meeting', id, folderPath })})`);

  const all = { words: [...FILM.words, ...MEETING.words], colours: { ...FILM.colours, ...MEETING.colours } };
  const found = await findReadableTraces(disk, all);
  expect(found.filter((one) => !READABLE.some(([place]) => place.test(one)))).toEqual([]);
  // Every entry must still be found. Otherwise it can be removed, also from the README.
  expect(READABLE.filter(([place]) => !found.some((one) => place.test(one)))).toEqual([]);

  await pc.evaluate(`murri.deleteRecording('${film.id}')`);
  const left = await findReadableTraces(disk, FILM);
  expect(left.filter((one) => !STAYS.test(one))).toEqual([]);
  pc.evaluate('murri.quit(true)').catch(() => {});
  await closed;
  expect(await findReadableTraces(disk, { words: ['echidna'], colours: {} })).toEqual([]);
  expect(pc.output().toLowerCase()).not.toMatch(new RegExp(all.words.join('|')));
}, 400_000);
