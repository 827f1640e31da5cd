import { extname } from 'node:path';
import { sidecarPath } from '../core/beside-media';
import { forEachInSlices } from '../core/for-each-in-slices';
import { isNoted, noteOf, readNote, sizesOf } from './film-note';
import type { FileFacts } from './folder-memory';
import { isLocalFileId } from './scanned-names';
import type { Sidecar } from './sidecar';

export type Film = { path: string; key: string; facts: FileFacts };

/** What this computer has seen of a recording's film. */
export type Seen = {
  id: string;
  sideFile: string;
  /** Where the film was, and what it was like. */
  film: string;
  size: number;
  changedMs: number;
  inode: number;
  /** Whether the film was missing at the last look. */
  isMissing: boolean;
};

export type SideFile = { path: string; content: Sidecar; last?: Seen };

export const isAsSeen = (facts: FileFacts, seen: Pick<Seen, 'size' | 'changedMs'>) =>
  facts.size === seen.size && facts.changedMs === seen.changedMs;

/**
 * Whether a film is only a copy of the one that was seen. Tavlo's own encryption also makes a new file, but a larger
 * one.
 */
export const isCopy = (facts: FileFacts, seen: Seen) => facts.size === seen.size && facts.inode !== seen.inode;

/** Some disks store times in steps of two seconds. */
const isSameTime = (one: number, other: number) => Math.abs(one - other) <= 2_000;

/**
 * Finds the film of each side file:
 * 1. the file that was beside it at the last look, wherever that is now,
 * 2. or else the noted film, if it is beside the side file,
 * 3. or else the noted film, which the user has renamed or moved,
 * 4. or else the film beside the side file, which the user has edited since the last look.
 * The other side files have lost their film. It may come back, for example from the trash. `all` are all films in the
 * library, even if only some are to be paired. `before` is what was seen at the last look.
 */
export async function pairFilms(
  films: Film[],
  sideFiles: SideFile[],
  all: Film[],
  before: Seen[],
): Promise<Map<Film, SideFile>> {
  const pairs = new Map<Film, SideFile>();
  const bySize = grouped(all, ({ facts }) => facts.size);
  const byPlace = grouped(films, ({ path }) => sidecarPath(path));
  const toPair = new Set(films);
  const isFree = (film: Film) => toPair.has(film) && !pairs.has(film);

  const sizeOf = ({ content, last }: SideFile) => readNote(content.film)?.size ?? last?.size ?? -1;
  const hasItsSize = (film: Film, sideFile: SideFile) => sizesOf(sizeOf(sideFile)).includes(film.facts.size);
  const isOnlyOneOfItsSize = ({ facts }: Film) => bySize.get(facts.size)?.length === 1;
  const isItsFilm = ({ path, facts }: Film, { content, last }: SideFile) => {
    const note = readNote(content.film);
    if (note) return isNoted(path, facts.size, note);
    // Earlier versions have noted nothing.
    return last !== undefined && isSameTime(facts.changedMs, last.changedMs);
  };

  /** Returns the films beside a side file. If there are several, the one that it names comes first. */
  const beside = ({ path, content }: SideFile) => {
    const isNamed = (film: Film) => extname(film.path) === extname(content.video_key);
    return (byPlace.get(path) ?? []).filter(isFree).sort((a, b) => Number(isNamed(b)) - Number(isNamed(a)));
  };
  const elsewhere = (sideFile: SideFile) =>
    sizesOf(sizeOf(sideFile))
      .flatMap((size) => bySize.get(size) ?? [])
      .filter((film) => isFree(film) && isItsFilm(film, sideFile));
  const isCopyOfAnother = (film: Film) => {
    const alike = (bySize.get(film.facts.size) ?? []).filter((other) => other !== film);
    if (alike.length === 0) return false;
    const mark = noteOf(film.path)?.mark;
    return alike.some(({ path }) => noteOf(path)?.mark === mark);
  };

  const factsSeen = new Set(before.map(({ size, changedMs }) => `${size} ${changedMs}`));
  const isKnown = ({ facts }: Film) => factsSeen.has(`${facts.size} ${facts.changedMs}`);

  // Tavlo may have taken a film for one of the user's own before its side file came from another computer.
  const isOfOwnFilm = ({ content }: SideFile) => Number(isLocalFileId(content.id));
  let left = [...sideFiles].sort((one, other) => isOfOwnFilm(one) - isOfOwnFilm(other));
  async function pair(filmOf: (sideFile: SideFile) => Film | undefined) {
    const without: SideFile[] = [];
    await forEachInSlices(left, (sideFile) => {
      const film = filmOf(sideFile);
      if (film) pairs.set(film, sideFile);
      else without.push(sideFile);
    });
    left = without;
  }

  // A copy has the same note, and its side file stays when the user deletes the copy.
  await pair(({ path, last }) => {
    if (last?.sideFile !== path) return undefined;
    const isSameFile = ({ facts }: Film) => isAsSeen(facts, last) && !isCopy(facts, last);
    return bySize.get(last.size)?.find((film) => isFree(film) && isSameFile(film));
  });
  await pair((one) =>
    beside(one).find((film) => hasItsSize(film, one) && (isOnlyOneOfItsSize(film) || isItsFilm(film, one))),
  );
  await pair((one) => {
    const found = elsewhere(one);
    return found.find(({ facts }) => !(one.last && isCopy(facts, one.last))) ?? found[0];
  });
  // If the user has copied a film and then edited it, the noted one is only the copy. This can't be told on disks that
  // give all files new numbers each time they are connected.
  const inodes = new Map(all.map(({ path, facts }) => [path, facts.inode]));
  const keepsInodes = before.some(({ film, inode }) => inodes.get(film) === inode);
  for (const [film, one] of keepsInodes ? [...pairs] : []) {
    const isElsewhere = sidecarPath(film.path) !== one.path;
    const [edited] = isElsewhere && one.last && isCopy(film.facts, one.last) ? beside(one) : [];
    if (edited) pairs.delete(film);
    if (edited) pairs.set(edited, one);
  }
  await pair((one) => {
    // The side file is from an earlier version, and its film may only come now, for example from a backup.
    if (sizeOf(one) < 0) return beside(one)[0];
    if (one.last?.isMissing) return undefined;
    const note = readNote(one.content.film);
    return beside(one).find((film) => !isKnown(film) && (!note || !isCopyOfAnother(film)));
  });
  return pairs;
}

export function grouped<Key, Item>(items: Item[], keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>();
  for (const item of items) {
    const key = keyOf(item);
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return groups;
}
