import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { rmdir } from 'node:fs/promises';
import { extname, join, relative } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { narrationFolder, sharesPath, sidecarPath } from '../core/beside-media';
import { forEachInSlices } from '../core/for-each-in-slices';
import { codeOf } from '../core/user-error';
import { noteOf, readNote } from './film-note';
import { isOneFile, localFile } from './folders';
import type { Film, SideFile } from './pair-films';
import { titleAfterRenaming } from './scanned-names';
import { readSidecar, type Sidecar, writeSidecar } from './sidecar';

type Goal = { film: Film; title?: string | null };

/**
 * Moves the side files of renamed films beside them, with their narrations and shares. Those in `lost` make room for
 * films that have got the names of missing ones. Never deletes or replaces a file.
 * Tavlo can be killed at any moment: the next look finds each side file by its content, and the rest beside the film
 * that the side file still names.
 */
export async function moveSideFiles(
  films: Film[],
  pairs: Map<Film, SideFile>,
  lost: SideFile[],
  library: string,
): Promise<void> {
  const goals = new Map<SideFile, Goal>();
  for (const [film, sideFile] of pairs) {
    goals.set(sideFile, { film, title: titleAfterRenaming(sideFile.content, film.key) });
  }

  // Tavlo was killed while it moved these, or the user has renamed them without the rest.
  await forEachInSlices([...goals.keys(), ...lost], (sideFile) => {
    // The film beside a lost one belongs to another recording, and mustn't be noted in it.
    const note = goals.has(sideFile) ? {} : { film: sideFile.content.film };
    if (isWithoutRest(sideFile, library)) moveBeside(sideFile, formerFilm(sideFile), library, note);
  });

  // The film that has got the name also gets the place of the picture.
  const withoutPicture = { thumb_key: null, thumb_path: null };
  for (const sideFile of inTheWay(films, lost)) moveBeside(sideFile, pathAside(sideFile), library, withoutPicture);

  const byPath = new Map([...goals.keys()].map((sideFile) => [sideFile.path, sideFile]));
  /** Films can have swapped their names, so this goes on with the side file that was in the way. */
  function moveToFilm(sideFile: SideFile, { film, title }: Goal) {
    goals.delete(sideFile);
    const other = byPath.get(sidecarPath(film.path));
    const next = other && goals.get(other);
    const makesRoom = next && !isSamePlace(sidecarPath(next.film.path), other.path);
    if (makesRoom) moveBeside(other, pathAside(other), library);
    moveBeside(sideFile, film.path, library, title ? { title } : {});
    if (makesRoom) moveToFilm(other, next);
  }
  await forEachInSlices(goals, ([sideFile, goal]) => {
    if (!isInPlace(goal.film, sideFile)) moveToFilm(sideFile, goal);
  });
}

/** Whether there is anything for `moveSideFiles` to do. */
export const haveToMove = (films: Film[], pairs: Map<Film, SideFile>, lost: SideFile[], library: string): boolean =>
  [...pairs].some(([film, sideFile]) => !isInPlace(film, sideFile)) ||
  lost.some((sideFile) => isWithoutRest(sideFile, library)) ||
  inTheWay(films, lost).length > 0;

/** How long another computer may take to move side files. After that, it has probably been switched off. */
const MOST_PATIENCE_MS = 3_000;

/** Lets only one of the computers that use a library move side files. */
export async function whileAloneIn<Result>(library: string, work: () => Promise<Result>): Promise<Result> {
  const sign = join(library, '.tavlo-moving');
  const isTaken = () => {
    try {
      mkdirSync(sign);
      return false;
    } catch (error) {
      return codeOf(error) === 'EEXIST';
    }
  };
  const endMs = performance.now() + MOST_PATIENCE_MS;
  while (isTaken() && performance.now() < endMs) await wait(50);
  try {
    return await work();
  } finally {
    await rmdir(sign).catch(() => {}); // the library may be read-only
  }
}

/** Whether a side file is beside its film, and says so. Those of earlier versions can do without a note. */
function isInPlace({ path, key, facts }: Film, { path: place, content }: SideFile): boolean {
  const note = readNote(content.film);
  return content.video_key === key && (!note || note.size === facts.size) && isSamePlace(sidecarPath(path), place);
}

/** Whether the narration and the shares may still be where the side file was. */
function isWithoutRest({ path, content }: SideFile, library: string): boolean {
  const named = localFile({ localBucket: library }, content.video_key);
  return named !== null && !isSamePlace(sidecarPath(named), path);
}

/** Returns the side files of missing films whose names others have got. */
function inTheWay(films: Film[], lost: SideFile[]): SideFile[] {
  const taken = new Set(lost.length > 0 ? films.map(({ path }) => sidecarPath(path)) : []);
  return lost.filter(({ path }) => taken.has(path));
}

/** Returns the path of the film that was beside a side file. */
export const formerFilm = ({ path, content }: SideFile) =>
  path.replace(/\.json$/, extname(content.video_key) || '.mp4');

function pathAside(sideFile: SideFile): string {
  const film = formerFilm(sideFile);
  const ending = extname(film);
  return `${film.slice(0, -ending.length)}~${randomUUID().slice(0, 8)}${ending}`;
}

/** Some disks ignore how capitals and accents are written. */
function isSamePlace(one: string, other: string): boolean {
  const plain = (path: string) => path.normalize().toLowerCase();
  return one === other || (plain(one) === plain(other) && isOneFile(one, other));
}

function moveBeside(sideFile: SideFile, film: string, library: string, change: Partial<Sidecar> = {}) {
  const place = sidecarPath(film);
  const content = readSidecar(sideFile.path);
  // Another computer that uses the same library has moved it meanwhile.
  if (content?.id !== sideFile.content.id) return;
  try {
    // The place can be taken by a JSON file of the user's own, or by that of a film with another extension.
    if (!existsSync(place)) {
      renameSync(sideFile.path, place);
      sideFile.path = place;
    }
    const earlier = localFile({ localBucket: library }, content.video_key);
    if (earlier) moveRest(earlier, film, sideFile.path);
  } catch (error) {
    return console.warn('tavlo: what belongs to a renamed film could not be moved', film, error);
  }
  // Last, because until then this tells where the rest is.
  const video_key = relative(library, film).replaceAll('\\', '/');
  sideFile.content = { ...content, film: noteOf(film) ?? content.film, ...change, video_key };
  writeSidecar(sideFile.path, sideFile.content);
}

function moveRest(from: string, to: string, sideFile: string) {
  // If another side file is there, the rest belongs to that.
  const place = sidecarPath(from);
  if (place !== sideFile && existsSync(place)) return;
  for (const pathOf of [narrationFolder, sharesPath]) {
    const [itsFile, newPlace] = [pathOf(from), pathOf(to)];
    if (!existsSync(itsFile) || isOneFile(itsFile, newPlace)) continue;
    // What is there belonged to a film that is gone.
    if (existsSync(newPlace)) renameSync(newPlace, `${newPlace}.${Date.now()}~`);
    renameSync(itsFile, newPlace);
  }
}
