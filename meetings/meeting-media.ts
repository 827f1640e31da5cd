import { basename, extname, join, resolve } from 'node:path';
import { shotsForFolder } from '../capture/saving/meeting-shots';
import { namesIn } from '../library/folders';
import { mediaUrl } from '../library/media/media-url';
import { meetingMediaIn } from '../library/meeting-folders';

/** The recording and the pictures of a meeting, as addresses. */
export type MeetingMedia = {
  media: { url: string; kind: 'video' | 'audio' } | null;
  shots: { url: string; name: string }[];
  /** The first picture. */
  poster: string | null;
};

const PICTURES = ['.png', '.jpg', '.jpeg', '.webp'];
/** Pictures in the notes, in a folder for each recording. Notes that consist of only a picture show it here. */
const NOTE_SHOTS = 'note-shots';

/** `mediaAllowed` tells whether a window may load a file. */
export function meetingMediaOf(folder: string, mediaAllowed: (path: string) => boolean): MeetingMedia {
  const shown = (name: string) => ({ name, path: resolve(folder, name) });
  const saved = shotsForFolder(folder).map(({ file }) => shown(file));
  const taken = namesIn(join(folder, NOTE_SHOTS)).map((recording) => join(NOTE_SHOTS, recording));
  const others = ['', ...taken]
    .flatMap((place) =>
      namesIn(join(folder, place))
        .sort()
        .map((name) => join(place, name)),
    )
    .filter((name) => PICTURES.includes(extname(name).toLowerCase()))
    .map(shown)
    .filter(({ name }) => !saved.some((shot) => shot.name === name));
  const shots = [...saved, ...others]
    .filter(({ path }) => mediaAllowed(path))
    .map(({ name, path }) => ({ name, url: mediaUrl(path) }));

  const media = meetingMediaIn(folder);
  const kind = /^audio\.|\.(m4a|wav|ogg)$/i.test(basename(media)) ? 'audio' : 'video';
  return {
    media: media && mediaAllowed(media) ? { url: mediaUrl(media), kind } : null,
    shots,
    poster: shots[0]?.url ?? null,
  };
}
