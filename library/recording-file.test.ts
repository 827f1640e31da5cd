import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { fileOf, filesOf, isInLibrary, mediaOf, type StoredParts } from './recording-file';
import { localFileId } from './scanned-names';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-files-'));
const library = { localBucket: join(folder, 'library') };
afterAll(() => rmSync(folder, { recursive: true }));

function write(path: string, content: string | object = 'x') {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), typeof content === 'string' ? content : JSON.stringify(content));
}

write('library/videos/own.mp4');
write('library/videos/own.json', { id: 'own', video_key: 'videos/own.mp4' });
write('library/videos/clip.mp4');
write('library/videos/clip.json', { id: 'somebody', video_key: 'videos/clip.mp4' });
write('library/AI/take/video.mp4');
write('library/AI/take/timeline.json');
write('earlier/videos/old.mp4');
write('earlier/videos/old.json', { id: 'old', video_key: 'videos/old.mp4' });
write('earlier/exports/old.mp4');
write('library/accounts/bob/videos/his.mp4');
write('library/accounts/bob/videos/his.json', { id: 'his', video_key: 'videos/his.mp4' });
write('disk/long.mp4');
write('home/id_rsa');
write('home/wedding.mp4');
symlinkSync(join(folder, 'disk/long.mp4'), join(folder, 'library/videos/long.mp4'));
symlinkSync(join(folder, 'home/id_rsa'), join(folder, 'library/videos/Holiday.mp4'));
symlinkSync(join(folder, 'home/id_rsa'), join(folder, 'library/AI/take/audio.webm'));

const film = (id: string, name: string, root = 'library'): StoredParts => ({
  id,
  video_key: `videos/${name}`,
  video_path: join(folder, root, 'videos', name),
});

test.each<[string, StoredParts, taken: string, deleted?: string]>([
  ['is where its row says', film('own', 'own.mp4'), 'library/videos/own.mp4'],
  ['is found after its library has moved', film('own', 'own.mp4', 'moved'), 'library/videos/own.mp4'],
  ['is found in an earlier library', film('old', 'old.mp4', 'earlier'), 'earlier/videos/old.mp4'],
  ['is never taken from another account’s library', film('his', 'his.mp4', 'library/accounts/bob'), ''],
  ['is never another computer’s film of the same name', film('theirs', 'own.mp4'), ''],
  [
    'is the user’s own file, even if the side file belongs to another recording',
    film(localFileId('videos/clip.mp4'), 'clip.mp4'),
    'library/videos/clip.mp4',
  ],
  ['can be a link to another disk', film('long', 'long.mp4'), 'library/videos/long.mp4'],
  ['is never a link to a private file', film('h', 'Holiday.mp4'), '', 'library/videos/Holiday.mp4'],
  [
    'is never a file outside the library, even if its row names one',
    { id: 'w', video_key: 'videos/w.mp4', video_path: join(folder, 'home/wedding.mp4') },
    '',
  ],
  ['is never a file above the library', { id: 'w', video_key: '../home/wedding.mp4' }, ''],
  ['is never a folder', { id: 'v', video_path: join(folder, 'library/videos') }, ''],
])('the film of a recording %s', (_where, row, taken, deleted = taken) => {
  const inFolder = (path: string) => path && join(folder, path);
  expect([fileOf(library, row), ...filesOf(library, row, 'video')]).toEqual(
    [inFolder(taken), inFolder(deleted)].filter((path, i) => path || i === 0),
  );
});

test('finds an export beside its film, and the media in a capture-for-AI folder', () => {
  const old = { ...film('old', 'old.mp4', 'earlier'), export_key: 'exports/old.mp4' };
  const exported = join(folder, 'earlier/exports/old.mp4');
  expect(fileOf(library, { ...old, export_path: exported }, 'export')).toBe(exported);
  const outside = join(folder, 'home/wedding.mp4');
  expect(fileOf(library, { ...old, export_path: outside }, 'export')).toBe('');

  const take = { id: 'take', mime_type: 'murri/ai-folder', video_path: join(folder, 'moved/AI/take') };
  expect(mediaOf(library, take)).toBe(join(folder, 'library/AI/take/video.mp4'));
  rmSync(join(folder, 'library/AI/take/video.mp4'));
  expect(mediaOf(library, take)).toBe('');
  expect(filesOf(library, { ...take, video_path: join(folder, 'library/videos') }, 'video')).toEqual([]);
});

test('captures for AI can be on another disk, with one link for all of them', () => {
  write('disk/AI/far/audio.webm');
  write('disk/AI/far/timeline.json');
  mkdirSync(join(folder, 'linked'));
  symlinkSync(join(folder, 'disk/AI'), join(folder, 'linked/AI'));
  const take = { id: 'far', mime_type: 'murri/ai-folder', video_path: join(folder, 'linked/AI/far') };
  expect(mediaOf({ localBucket: join(folder, 'linked') }, take)).toBe(join(folder, 'linked/AI/far/audio.webm'));
});

test('rows of a shared catalogue belong to this account only if their files are in its library', () => {
  write('library/accounts/bob/videos/bobs.mp4');
  write('library/Meetings/Ours/meeting.json', { id: 'our meeting' });
  const meeting = (id: string) => ({ id, folder_path: join(folder, 'moved/Meetings/Ours') });
  const rows = [
    film('own', 'own.mp4', 'moved'),
    film('theirs', 'own.mp4'),
    film('bobs', 'bobs.mp4', 'library/accounts/bob'),
    ...['our meeting', 'their meeting'].map(meeting),
  ];
  expect(rows.filter((row) => isInLibrary(library, row)).map(({ id }) => id)).toEqual(['own', 'our meeting']);
  // Bob's library is below that of the computer's first account.
  const bobs = { localBucket: join(library.localBucket, 'accounts', 'bob') };
  expect(rows.filter((row) => isInLibrary(bobs, row)).map(({ id }) => id)).toEqual(['bobs']);
});
