import { join } from 'node:path';
import { writeStateFile } from '../core/state-file';
import { createLineDeduper, nonEmptyLines, stabilizeLiveDisplayPublish } from './caption-lines';
import type { LiveCapture } from './live-capture';
import { liveDraftLogEnabled } from './live-pipeline-trace';
import { linesTextLength, linesToText } from './live-screen';

/** After a crash, a second of missing captions does not matter. */
const SAVED_EVERY_MS = 1000;
/** A text does not replace the pinned one if it is shorter than this share of it. */
const KEPT_SHARE = 0.5;
const KEPT_SHARE_WHILE_FINISHING = 0.85;

type Outside = {
  capture: LiveCapture;
  lines: () => readonly string[];
  /** Whether lines may repeat words that were said once. Otherwise, a sentence that appears twice was said twice. */
  mayRepeat: () => boolean;
  /** A temporary status shown below the text; usually empty. */
  statusLine: () => string;
  /** Why captions are missing or late; empty when they are not. */
  notice: () => string;
  isFinishing: () => boolean;
  /** Shows lines in the main window. */
  show: (lines: readonly string[]) => void;
  /** Shows the notice in the main window. An empty one means that the problem is over. */
  tellDegraded: (notice: string) => void;
};

/**
 * Shows the live text of a capture on the screen, and saves a meeting's text in its folder. A much shorter text never
 * replaces what was shown.
 */
export function createLivePublisher({ capture, show, ...lane }: Outside) {
  const dedupe = createLineDeduper();
  let published: readonly string[] = [];
  let pinned: readonly string[] = [];
  let toldNotice = '';
  let saved = { text: '', at: Number.NEGATIVE_INFINITY };
  let hasEnded = false;

  /** Whether to save the text in the capture's folder. That of a stored meeting has the text already, encrypted. */
  const isOwnFolder = () => capture.kind === 'meeting' && capture.dir !== capture.inLibrary?.folder;

  async function save(lines: readonly string[]): Promise<void> {
    const text = linesToText(lines);
    if (hasEnded || !text || text === saved.text || !isOwnFolder()) return;
    saved = { text, at: performance.now() };
    await writeStateFile(join(capture.dir, 'live-transcript.txt'), text).catch(() => {});
  }

  function withoutCollapse(lines: readonly string[]): readonly string[] {
    const [length, pinnedLength] = [linesTextLength(lines), linesTextLength(pinned)];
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
    // A single result without words must not empty the screen.
    const hasJustVanished = before.length > 0 && published.length === 0;
    if (status) show([...published, status]);
    else if (!hasJustVanished) show(published);

    const notice = lane.notice().trim();
    if (notice !== toldNotice) lane.tellDegraded(notice);
    toldNotice = notice;
  }

  return {
    publish,
    /** Publishes everything again, for a window that has just loaded. */
    publishAnew() {
      toldNotice = '';
      publish();
    },
    /** Keeps the current text, or the draft if that is longer, on the screen. Much shorter texts can't replace it. */
    pin(draft = '') {
      if (hasEnded) return;
      const shown = published.length ? published : lane.lines();
      pinned = draft.trim().length > linesTextLength(shown) ? nonEmptyLines(draft) : shown;
      published = pinned;
      if (pinned.length) show(pinned);
    },

    text: () => linesToText(published.length ? published : lane.lines()),
    /** Saves everything so far, without waiting for the interval. */
    saveNow: () => save(lane.lines()),
    /** Called when the capture is discarded or over. Nothing more of it is shown or written to disk. */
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
