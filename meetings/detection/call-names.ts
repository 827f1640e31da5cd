import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { SessionMap } from '../../capture/running/running-capture';
import { listDesktopSources } from '../../capture/sources/capture-sources';
import { inBackground } from '../../core/in-background';
import { likelyPerson, mergeNames } from '../../core/person-names';
import type { CaptureSourcePreview, Platform } from '../../platform';
import type { TextRecognition } from '../../platform/macos/text-recognition';
import { openMeeting } from '../meeting-session';
import { saveMeetingStaging } from '../meeting-staging';
import { matchMeetingWindow } from './call-windows';

/** By then, most people have joined. */
const LOOK_AFTER_MS = 60_000;
const PICTURE = { width: 960, height: 540 };

const PAGE_TEXTS = new Set(
  `in the meeting, contributors, meeting host, co-host, presenting, you, people, chat, tasks, controls, host controls,
  add people, raised hand, raised hands, more options, turn on captions, leave call, google meet, chrome, meet, info,
  activities, hand, mute, camera, present now, search for people, your presentation, others, participant, participants,
  call with, more, pin, hide, stop, free, upgrade, rejoin, grow, scale, basic, personal, login, apply now, get started,
  you are, you left the meeting, your meeting is safe, returning to home screen`.split(/\s*,\s*/),
);
const NO_PERSON =
  /\b(?:google|chrome|meet|zoom|teams|webex|safari|edge|github|quickbooks|freeagent|revolut|starling|xero|monzo|screen|presenting|payment|cookies?|upgrade|started|apply now|account|accounting|notification|rejoin|captions|marketplace|invoice)\b/i;
const NAME = /^[\p{Lu}\p{Lt}][\p{L}'’.-]*(?:\s+[\p{Lu}\p{Lt}][\p{L}'’.-]*){0,3}$/u;
const SHORTEST = 4;
const SHORTEST_SINGLE = 5;
const LONGEST = 40;

/** Whether a line of text in a call's window can be a name. */
function looksLikeName(line: string): boolean {
  const text = line.trim();
  const isSingle = !/\s/.test(text);
  if (text.length < (isSingle ? SHORTEST_SINGLE : SHORTEST) || text.length > LONGEST) return false;
  return !PAGE_TEXTS.has(text.toLowerCase()) && !NO_PERSON.test(text) && NAME.test(text);
}

const SELF = /\(\s*you\s*\)/gi;
const ROLES = /\b(?:meeting host|co-host|presenting|host)\b/gi;

/** Returns the names in the text of a call's window, without additions like "(You)". */
export function parseMeetNames(lines: string[]): string[] {
  const names = lines.map((line) => line.replace(SELF, ' ').replace(ROLES, ' ').replace(/\s+/g, ' ').trim());
  return [...new Set(names.filter(looksLikeName))];
}

const widthOf = ({ thumbnail }: CaptureSourcePreview) => (thumbnail && !thumbnail.empty ? thumbnail.size.width : 0);

/** Returns the window of the call. If there are several, this is the widest one. */
function findMeetSource(sources: CaptureSourcePreview[]): CaptureSourcePreview | null {
  const calls = sources.filter(({ title }) => matchMeetingWindow({ name: title })?.app === 'meet');
  return calls.reduce<CaptureSourcePreview | null>(
    (widest, source) => (widest && widthOf(widest) > widthOf(source) ? widest : source),
    null,
  );
}

type Outside = {
  platform: Pick<Platform, 'name' | 'capture'>;
  sessions: () => SessionMap;
  /** Null if the system can't read text in pictures. No picture is taken then. */
  recognition: TextRecognition | null;
};

/** Reads who is in a meeting from the call's window, once for each meeting. The meeting never waits for this. */
export function createCallNames({ platform, sessions, recognition }: Outside) {
  let watchedId = '';
  let timer: NodeJS.Timeout | undefined;

  async function look(id: string, { read }: TextRecognition) {
    const sources = await listDesktopSources(platform.capture.sources, platform.name, {
      types: ['window'],
      thumbnailSize: PICTURE,
    });
    const session = openMeeting(sessions(), id);
    const picture = findMeetSource(sources)?.thumbnail;
    if (!session || watchedId !== id || !picture || picture.empty) return;
    const path = join(session.dir, 'meet-ui.png');
    await writeFile(path, await picture.png(), { mode: 0o600 });
    const names = parseMeetNames((await read(path)).map(({ text }) => text)).filter(likelyPerson);
    if (names.length === 0 || watchedId !== id) return;
    session.attendees = mergeNames(session.attendees, names);
    await saveMeetingStaging(session, { attendees: session.attendees });
  }

  const callNames = {
    startMeetUiWatch(id: string) {
      callNames.stopMeetUiWatch();
      if (!recognition) return;
      watchedId = id;
      recognition.prepare();
      timer = setTimeout(
        () => inBackground('tavlo: names in the call window', () => look(id, recognition)),
        LOOK_AFTER_MS,
      );
    },
    stopMeetUiWatch(id = watchedId) {
      if (id !== watchedId) return;
      clearTimeout(timer);
      watchedId = '';
    },
  };
  return callNames;
}
