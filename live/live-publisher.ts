import { join } from 'node:path';
import { writeStateFile } from '../core/state-file';
import { createLineDeduper, linesOf, stabilizeLiveDisplayPublish } from './caption-lines';
import type { LiveCapture } from './live-capture';
import { liveDraftLogEnabled } from './live-pipeline-trace';
import { asText, lengthOf } from './live-screen';

/** After a crash a second of captions more or less does not matter. */
const SAVED_EVERY_MS = 1000;
/** A text that has lost more than this of the pinned one is not shown in its place. */
const KEPT_SHARE = 0.5;
const KEPT_SHARE_WHILE_FINISHING = 0.85;

type Outside = {
  capture: LiveCapture;
  lines: () => readonly string[];
  /** The lines can say the same again. Else a sentence that is shown twice was said twice. */
  mayRepeat: () => boolean;
  /** What is shown below the text for now; mostly nothing. */
  statusLine: () => string;
  /** Why captions are missing or late; empty when they are not. */
  notice: () => string;
  isFinishing: () => boolean;
  /** Brings lines to the main window. */
  show: (lines: readonly string[]) => void;
  /** Tells the recorder's windows and the main window; also that it is over, with an empty notice. */
  tellDegraded: (notice: string) => void;
};

/** Brings the live text of a capture to the screen, and a meeting's also into its folder. What was shown never collapses. */
export function createLivePublisher({ capture, show, ...lane }: Outside) {
  const dedupe = createLineDeduper();
  let published: readonly string[] = [];
  let pinned: readonly string[] = [];
  let toldNotice = '';
  let saved = { text: '', at: Number.NEGATIVE_INFINITY };
  let hasEnded = false;

  /** The folder of a stored meeting has the text already, encrypted. */
  const isOwnFolder = () => capture.kind === 'meeting' && capture.dir !== capture.inLibrary?.folder;

  async function save(lines: readonly string[]): Promise<void> {
    const text = asText(lines);
    if (hasEnded || !text || text === saved.text || !isOwnFolder()) return;
    saved = { text, at: performance.now() };
    await writeStateFile(join(capture.dir, 'live-transcript.txt'), text).catch(() => {});
  }

  function withoutCollapse(lines: readonly string[]): readonly string[] {
    const [length, pinnedLength] = [lengthOf(lines), lengthOf(pinned)];
    if (lane.isFinishing()) return length < KEPT_SHARE_WHILE_FINISHING * pinnedLength ? pinned : lines;
    return length > 0 && length < KEPT_SHARE * pinnedLength ? pinned : lines;
  }

  function publish() {
    if (hasEnded) return;
    const lines = lane.lines();
    if (performance.now() - saved.at >= SAVED_EVERY_MS) void save(lines);
    const before = published;
    published = withoutCollapse(lane.mayRepeat() ? stabilizeLiveDisplayPublish(before, lines, dedupe) : lines);
    if (capture.kind === 'meeting' && liveDraftLogEnabled()) logDraft(before, published);
    const status = lane.statusLine();
    if (published.length || status || !before.length) show(status ? [...published, status] : published);

    const notice = lane.notice().trim();
    if (notice !== toldNotice) lane.tellDegraded(notice);
    toldNotice = notice;
  }

  return {
    publish,
    /** For a window that knows nothing yet. */
    publishAnew() {
      toldNotice = '';
      publish();
    },
    /** From now on this text, or that draft when it holds more, stays on the screen until a fuller one comes. */
    pin(draft = '') {
      if (hasEnded) return;
      const shown = published.length ? published : lane.lines();
      pinned = draft.trim().length > lengthOf(shown) ? linesOf(draft) : shown;
      published = pinned;
      if (pinned.length) show(pinned);
    },

    text: () => asText(published.length ? published : lane.lines()),
    /** Everything up to now, whatever the time. */
    saveNow: () => save(lane.lines()),
    /** The capture is thrown away, or over: nothing of it reaches a window or the disk any more. */
    end() {
      hasEnded = true;
    },
  };
}

function logDraft(before: readonly string[], lines: readonly string[]) {
  for (const line of lines.slice(before.length)) console.log('tavlo: live draft', line);
  if (lines.length === before.length && lines.at(-1) !== before.at(-1)) {
    console.log('tavlo: live draft', lines.at(-1), '(refining)');
  }
}
