/** Finds out which person from a meeting is the owner of a task. */

import { isGenericLabel, isWrittenAsName } from '../../core/person-names';
import { readLine } from '../../core/transcript-line';
import { isEverybody, isUnassigned, NAME_SEPARATOR, opensWithVerb, UNASSIGNED } from '../action-items';
import { cachePerMeta, distinctNames, type SummaryMeta } from '../summary-meta';
import { normKey } from '../text-similarity';
import {
  isMe,
  namesLikelyMatch,
  nameWords,
  otherOfTwo,
  peopleInMeeting,
  peopleList,
  recordingOwnerName,
} from './meeting-people';
import { isOnlyTimePhrase } from './resolve-relative-due';
import { speakerId, speakerMapOf } from './speaker-map';
import { hasName, speakersOf, spokenLines } from './spoken-lines';

/**
 * Finds a person by their full name, first name, last name, or a form like "Tom O.". If several people match, returns
 * "Unassigned".
 */
function findPerson(text: string, names: readonly string[]): string | null {
  const [first = '', ...others] = nameWords(text);
  if (!first) return null;
  const people = distinctNames(names);
  const whole = people.find((name) => name.toLowerCase() === text.trim().toLowerCase());
  if (whole) return whole;
  const isIn = (word: string, own: readonly string[]) =>
    own.some((one) => one === word || (word.length === 1 && one.startsWith(word)));
  const meant = people.filter((name) => [first, ...others].every((word) => isIn(word, nameWords(name))));
  const byFirst = meant.filter((name) => nameWords(name)[0] === first);
  const [person, another] = byFirst.length ? byFirst : meant;
  return another ? UNASSIGNED : (person ?? null);
}

const namedSpeakersOf = cachePerMeta((meta) => speakersOf(meta).filter((name) => !isGenericLabel(name)));

export function knownPerson(text: string, meta: SummaryMeta): string | null {
  const speaker = speakerId(text);
  if (speaker) return speakerMapOf(meta)[speaker] ?? null;
  // If the name of the recording's owner isn't known, they are called "You" in the transcript.
  if (isMe(text) || (text === 'You' && speakersOf(meta).includes(text))) return recordingOwnerName(meta);
  return (
    findPerson(text, peopleInMeeting(meta)) ??
    findPerson(text, namedSpeakersOf(meta)) ??
    findPerson(text, meta.mentioned ?? [])
  );
}

const wordsByName = cachePerMeta((meta) =>
  spokenLines(meta)
    .filter(hasName)
    .map(({ speaker, text }) => ({ speaker, words: normKey(text) })),
);

const IN_FIRST_PERSON = /\b(?:I|[Mm]e|[Mm]y)\b/;

/**
 * Removes a speaker like "Dana: ", but not a topic like "Budget: ". In "I can't pay more", nobody could tell who "I"
 * is. Such a sentence keeps its speaker, or gets the name of the only person who has said it.
 */
export function withoutNeedlessSpeaker(text: string, meta: SummaryMeta): string {
  const { speaker, text: said } = readLine(text);
  const isSpeaker = knownPerson(speaker, meta) !== null;
  if (!IN_FIRST_PERSON.test(said)) return isSpeaker ? said : text;
  if (isSpeaker) return text;
  const words = normKey(text);
  const [who, other] = distinctNames(
    wordsByName(meta)
      .filter((line) => line.words.includes(words))
      .map((line) => line.speaker),
  );
  return who && !other ? `${who}: ${text}` : text;
}

/**
 * Returns the owner of the recording or the guest, if the recogniser has misheard their name and it can't be anybody
 * else's.
 */
function misheardPerson(name: string, meta: SummaryMeta): string | null {
  const meant = [recordingOwnerName(meta), otherOfTwo(meta)].find((person) => namesLikelyMatch(name, person));
  const couldBeOthers = peopleList(meta).some((person) => person !== meant && namesLikelyMatch(name, person));
  return meant && !couldBeOthers ? meant : null;
}

const wordsSaid = cachePerMeta(
  ({ transcript = '', revisionRequest = '' }) => new Set(`${transcript}\n${revisionRequest}`.match(/[\p{L}\p{M}]+/gu)),
);

/** Whether a name occurs in the transcript. Other words also occur in lower case there, but names never do. */
function wasNamed(name: string, meta: SummaryMeta): boolean {
  const [first = ''] = name.match(/[\p{L}\p{M}]+/u) ?? [];
  return wordsSaid(meta).has(first) && !wordsSaid(meta).has(first.toLowerCase());
}

/**
 * Returns the person that the model means: somebody who took part or was mentioned. Null if the text isn't the name of
 * such a person.
 */
function personMeant(text: string, meta: SummaryMeta, isInFront: boolean): string | null {
  const name = text.replace(/^@|\s*\(.*\)$/g, '').trim();
  if (isUnassigned(name) || isEverybody(name)) return UNASSIGNED;
  // "Will?" and "Will (maybe)" are only a guess, which has to stay in the text.
  if (/\?|\b(?:if|not|or|tbc|TBC|[Mm]aybe|[Pp]erhaps|[Pp]ossibly|[Pp]robably)\b/.test(text)) return null;
  // "June" may be a person, but "10 June" isn't.
  if (/\d/.test(name) && isOnlyTimePhrase(name)) return null;
  const known = knownPerson(name, meta);
  if (known) return known;
  if (isGenericLabel(name)) return UNASSIGNED;
  // "Wednesday" is written like a name, too.
  if (isOnlyTimePhrase(name) || !isWrittenAsName(name) || opensWithVerb(name)) return null;
  return misheardPerson(name, meta) ?? (isInFront && wasNamed(name, meta) ? name : null);
}

/**
 * Returns the owners in the form for notes: "Dana Reyes & Omar". "Unassigned" if the text means nobody, a group, or one of
 * several people with that name. Null if it isn't the name of anybody from the meeting. `isInFront` means that the text
 * is where an owner is expected. Then anybody whose name occurs in the transcript counts.
 */
export function resolveOwners(text: string, meta: SummaryMeta, { isInFront = false } = {}): string | null {
  const one = personMeant(text, meta, isInFront);
  if (one) return one;
  const several = text.split(NAME_SEPARATOR).filter(Boolean);
  const people = several.map((name) => personMeant(name, meta, isInFront));
  if (several.length < 2 || !people.every((person) => person !== null)) return null;
  return distinctNames(people.filter((person) => person !== UNASSIGNED)).join(' & ') || UNASSIGNED;
}

/** Whether all owners took part in the meeting. Only then can a promise be a task, unlike "Google will send a code". */
export function areParticipants(owner: string, meta: SummaryMeta): boolean {
  const there = [...peopleInMeeting(meta), ...speakersOf(meta)];
  return owner.split(NAME_SEPARATOR).every((name) => isUnassigned(name) || there.includes(name));
}
