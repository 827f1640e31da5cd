import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { dirname, relative, sep } from 'node:path';
import { SHARES_ENDING, sidecarPath } from '../core/beside-media';
import { forEachInSlices } from '../core/for-each-in-slices';
import { writeStateFile } from '../core/state-file';
import type { FileFacts, FolderMemory } from './folder-memory';
import { statOf } from './folders';
import { formerFilm, haveToMove, moveSideFiles } from './move-side-files';
import { type Film, grouped, isAsSeen, isCopy, pairFilms, type Seen, type SideFile } from './pair-films';
import { isLocalFileId, localFileId } from './scanned-names';
import { readSidecar, type Sidecar, writeSidecar } from './sidecar';

/** The content of a side file. Empty if there is none. */
export type Told = Partial<Sidecar>;

type Place = { path: string; key: string };
type MediaFolder = { folder: string; films: Place[] };

/**
 * Knows the side file of each film, by what the film is and not by its name. When the user has renamed or moved a film,
 * its side file is moved beside it again, so all other code can go by names. `listedAt` tells where each recording was
 * listed last. `memory` is a file that makes the first look of the next run faster.
 */
export function createFilms(folders: FolderMemory, listedAt: ReadonlyMap<string, string>, memory = '') {
  const contents = new Map<string, FileFacts & { content: Told }>();
  /** What was seen at the last look. */
  let seen: Seen[] | undefined;
  let besideFilm = new Map<string, { id: string; path: string }>();
  /** Where the film of each recording is, or would be. */
  let byId = new Map<string, Place & { facts?: FileFacts }>();

  /** Returns the content of a medium's side file, which is only read again after a change. */
  function readBeside(media: string): Told {
    const path = sidecarPath(media);
    const facts = folders.factsOf(path);
    if (!facts) return {};
    const known = contents.get(path);
    if (known && isAsSeen(facts, known) && known.inode === facts.inode) return known.content;
    const content = readSidecar(path) ?? {};
    contents.set(path, { ...facts, content });
    return content;
  }

  /**
   * Finds the side files of all films. Only reads those whose film has changed since the last look. Returns whether
   * side files have to move. If `mayMove` is set, they have moved, and the folders have to be read again.
   */
  async function pair(places: MediaFolder[], library: string, mayMove: boolean): Promise<boolean> {
    // If the drive is away, what was seen is still needed when it comes back.
    if (!statOf(library)) return false;
    seen ??= readSeen(memory);
    const isHere = ({ sideFile }: Seen) => places.some(({ folder }) => folder === dirname(sideFile));
    const before = seen.filter(isHere);
    const seenBeside = new Map(before.map((one) => [one.sideFile, one]));
    const seenById = new Map(before.map((one) => [one.id, one]));
    const films: Film[] = [];
    for (const { films: found } of places) {
      await forEachInSlices(found, ({ path, key }) => {
        const facts = folders.factsOf(path);
        if (facts && !facts.isFolder && facts.size > 0) films.push({ path, key, facts });
      });
    }
    const byPath = new Map(films.map((film) => [film.path, film]));
    const bySize = grouped(films, ({ facts }) => facts.size);
    const isUnchanged = ({ facts }: Film, last: Seen) =>
      isAsSeen(facts, last) && (!isCopy(facts, last) || bySize.get(facts.size)?.length === 1);

    const found = new Map<Film, { id: string; path: string }>();
    const sideFiles: SideFile[] = [];
    for (const { folder } of places) {
      await forEachInSlices(folders.names(folder), (name) => {
        if (!name.endsWith('.json') || name.endsWith(SHARES_ENDING) || name.startsWith('.')) return;
        const path = folder + sep + name;
        const last = seenBeside.get(path);
        const film = last && byPath.get(last.film);
        if (film && isUnchanged(film, last)) return found.set(film, { id: last.id, path });
        const content = readBeside(path);
        if (isSidecar(content)) sideFiles.push({ path, content, last: seenById.get(content.id) });
      });
    }

    const changed = films.filter((film) => !found.has(film));
    const pairs = await pairFilms(changed, sideFiles, films, before);
    const paired = new Set(pairs.values());
    const lost = sideFiles.filter((one) => !paired.has(one));
    const mustMove = haveToMove(films, pairs, lost, library);
    if (mustMove && !mayMove) return true;

    const ids = new Set([...found.values()].map(({ id }) => id));
    for (const [film, sideFile] of originalsFirst(pairs)) {
      const { id } = sideFile.content;
      // Anybody can write a side file, also with an id that was made from the path of another film.
      const owner = isLocalFileId(id) && !sideFile.last ? byPath.get(listedAt.get(id) ?? '') : undefined;
      const isClaimed = owner !== undefined && owner !== film && !found.has(owner) && !pairs.has(owner);
      if (ids.has(id) || isClaimed) describeCopy(film, sideFile, (own) => ids.has(own) || byId.has(own));
      ids.add(sideFile.content.id);
    }
    if (mustMove) await moveSideFiles(films, pairs, lost, library);

    byId = new Map();
    const now: Seen[] = [];
    for (const { path, content, last } of lost) {
      const film = formerFilm({ path, content });
      byId.set(content.id, { path: film, key: relative(library, film).replaceAll('\\', '/') });
      now.push({ size: -1, changedMs: -1, inode: -1, ...last, id: content.id, sideFile: path, film, isMissing: true });
    }
    for (const [film, { path, content }] of pairs) found.set(film, { id: content.id, path });
    for (const [film, { id, path }] of found) {
      const { size, changedMs, inode } = film.facts;
      byId.set(id, film);
      now.push({ id, sideFile: path, film: film.path, size, changedMs, inode, isMissing: false });
    }
    seen = [...seen.filter((one) => !isHere(one)), ...now];
    besideFilm = new Map([...found].map(([film, sideFile]) => [film.path, sideFile]));
    const hasNews = pairs.size > 0 || now.length !== before.length || lost.some(({ last }) => !last?.isMissing);
    if (memory && hasNews) {
      // The library may be read-only now, so the next start tries again to move what isn't beside its film.
      const noted = seen.map((one) => (sidecarPath(one.film) === one.sideFile ? one : { ...one, film: '' }));
      writeStateFile(memory, JSON.stringify(noted)).catch(() => {}); // then the next start reads all side files
    }
    return mustMove;
  }

  return {
    readBeside,
    pair,
    /** Returns the content of a film's side file. */
    told({ path, key }: Place): Told {
      const sideFile = besideFilm.get(path);
      const content = sideFile ? readBeside(sideFile.path) : {};
      // Tavlo has described the film anew, for example when it has found out that a phone has sent it.
      if (content.id && !byId.has(content.id)) byId.set(content.id, { path, key });
      return content;
    },
    /** Returns the id of the recording to which a film belongs, or an empty string if it has no side file. */
    idOf: (film: string): string => besideFilm.get(film)?.id ?? '',
    placeOf: (id: string): Place | undefined => byId.get(id),
    /** Whether the film of a recording is still where it was at the last look. */
    isInPlace(id: string): boolean {
      const { path = '', facts } = byId.get(id) ?? {};
      const now = facts && statOf(path);
      return (
        now !== undefined && now.size === facts?.size && now.mtimeMs === facts.changedMs && now.ino === facts.inode
      );
    },
  };
}

/** Returns what was seen before the program was closed, so that not all side files have to be read again. */
function readSeen(memory: string): Seen[] {
  try {
    const seen = JSON.parse(readFileSync(memory, 'utf8')) as Partial<Seen>[];
    // Another version may have written something else.
    return seen.filter((one): one is Seen =>
      [one?.id, one?.sideFile, one?.film].every((text) => typeof text === 'string'),
    );
  } catch {
    return [];
  }
}

const isSidecar = (told: Told): told is Sidecar => told.id !== undefined && told.video_key !== undefined;

/** If a film was copied with its side file, the original was there before, or is the one that the side file names. */
function originalsFirst(pairs: Map<Film, SideFile>): [Film, SideFile][] {
  const rank = ([film, { path, content, last }]: [Film, SideFile]) =>
    (last?.sideFile === path ? 2 : 0) + (content.video_key === film.key ? 1 : 0);
  return [...pairs].sort((one, other) => rank(other) - rank(one));
}

/** Makes a copy a recording of its own. */
function describeCopy({ key }: Film, sideFile: SideFile, isTaken: (id: string) => boolean) {
  const { video_key, mime_type, duration_ms, measured_bytes, mic_speech, private: isPrivate, film } = sideFile.content;
  const id = isTaken(localFileId(key)) ? localFileId(randomUUID()) : localFileId(key);
  const told = { mime_type, duration_ms, measured_bytes, mic_speech, private: isPrivate };
  sideFile.content = { id, video_key, ...told, film };
  writeSidecar(sideFile.path, sideFile.content);
}
