import { join } from 'node:path';
import type { MeetingFacts } from '../capture/running/running-capture';
import {
  fileSizeBytes,
  metaPath,
  readJson,
  type TimingCheckpoint,
  timingPath,
  writeJson,
} from '../capture/running/screen-staging';
import { stagingId } from '../capture/running/staging-folder';
import { createRecordQueues } from '../core/serial-queue';
import { namesIn } from '../library/folders';

/** What the staging folder says about a meeting, in case only the folder is left. */
export type MeetingStagingMeta = MeetingFacts & {
  video: boolean;
  mime: string;
  /** The file with the recording. */
  media: string;
  /** This meeting's entry in the list of meetings. */
  listed?: { id: string; folder: string };
  /** The same, once that folder contains the recording. In the session, this is `inLibrary`. */
  stash?: { id: string; folder: string };
};

const inTurn = createRecordQueues();

export function saveMeetingStaging({ dir }: { dir: string }, fields: Partial<MeetingStagingMeta>): Promise<void> {
  const path = metaPath(dir);
  return inTurn(path, () => writeJson(path, { ...readJson<MeetingStagingMeta>(path), ...fields }));
}

export type StagedMeeting = {
  id: string;
  dir: string;
  meta: Partial<MeetingStagingMeta>;
  timing: Partial<TimingCheckpoint> | null;
  /** The path of the recording; empty if there is none. */
  media: string;
};

const MEDIA = ['video.webm', 'video.mp4', 'audio.webm'];

export function listMeetingStagingDirs(root: string): StagedMeeting[] {
  return namesIn(root).flatMap((name) => {
    const id = stagingId('meeting', name);
    if (!id) return [];
    const dir = join(root, name);
    const media = MEDIA.map((file) => join(dir, file)).find((path) => fileSizeBytes(path) > 0) ?? '';
    const [meta, timing] = [readJson<MeetingStagingMeta>(metaPath(dir)), readJson<TimingCheckpoint>(timingPath(dir))];
    return [{ id, dir, meta: meta ?? {}, timing, media }];
  });
}
