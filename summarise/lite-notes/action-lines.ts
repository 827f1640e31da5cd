/** Reads who does what by when from a line of the model or from a spoken sentence. */

import { isGenericLabel, isWrittenAsName } from '../../core/person-names';
import { isUnassigned, NAMES_JOINED_BY, opensWithVerb, UNASSIGNED } from '../action-items';
import { distinctNames, oncePerMeta, type SummaryMeta, startTimeOf } from '../summary-meta';
import { normKey } from '../text-similarity';
import { resolveActionDue, type SpokenAction } from './action-due';
import { speakersOf } from './clean-transcript';
import { stripInlineMarkdown } from './inline-markdown';
import { type ActionItem, belongsToNobody, isEverybody } from './light-notes';
import {
  guestNameFromTitle,
  isMe,
  namesLikelyMatch,
  nameWords,
  peopleList,
  peopleThere,
  recordingOwnerName,
} from './meeting-people';
import { isDueDate, resolveRelativeDue, saysOnlyWhen } from './resolve-relative-due';
import { speakerId, speakerMapOf, uniqueSpeakerMentions } from './speaker-map';

// --- Owners ---------------------------------------------------------------------------------------------------------

/** Finds a person by the whole name, the first or the last one, or as "Tom O.". A name that two share is nobody's. */
export function looksLikePerson(text: string, names: readonly string[]): string | null {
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

const namedSpeakersOf = oncePerMeta((meta) => speakersOf(meta).filter((name) => !isGenericLabel(name)));

function knownPerson(text: string, meta: SummaryMeta): string | null {
  const speaker = speakerId(text);
  if (speaker) return speakerMapOf(meta)[speaker] ?? null;
  if (isMe(text)) return recordingOwnerName(meta);
  return (
    looksLikePerson(text, peopleThere(meta)) ??
    looksLikePerson(text, namedSpeakersOf(meta)) ??
    looksLikePerson(text, meta.mentioned ?? [])
  );
}

/** The owner or the guest under a name that the recogniser has misheard, when it can't be anybody else's. */
function misheardPerson(name: string, meta: SummaryMeta): string | null {
  const meant = [recordingOwnerName(meta), guestNameFromTitle(meta)].find((person) => namesLikelyMatch(name, person));
  const couldBeOthers = peopleList(meta).some((person) => person !== meant && namesLikelyMatch(name, person));
  return meant && !couldBeOthers ? meant : null;
}

/** Words are written with small letters as well; a name never is. */
function wasNamed(name: string, { transcript = '', revisionRequest = '' }: SummaryMeta): boolean {
  const said = `${transcript}\n${revisionRequest}`;
  const isSaid = (word: string) => new RegExp(String.raw`(?<![\p{L}\p{N}])${word}(?![\p{L}\p{N}])`, 'u').test(said);
  const [first = ''] = name.match(/[\p{L}'’-]+/u) ?? [];
  return first !== '' && isSaid(first) && !isSaid(first.toLowerCase());
}

const wasSaid = (text: string, { transcript = '' }: SummaryMeta) => normKey(transcript).includes(` ${normKey(text)} `);

/** Whom the model means by one name: who was there, or was named there. Null for a text that is no name of theirs. */
function personMeant(text: string, meta: SummaryMeta): string | null {
  const name = text.replace(/^@|\s*\(.*\)$/g, '').trim();
  if (isUnassigned(name) || isEverybody(name)) return UNASSIGNED;
  const known = knownPerson(name, meta);
  if (known) return known;
  if (isGenericLabel(name)) return UNASSIGNED;
  // "Wednesday" is written as a name, too.
  if (saysOnlyWhen(name) || !isWrittenAsName(name) || opensWithVerb(name)) return null;
  return misheardPerson(name, meta) ?? (wasNamed(name, meta) ? name : null);
}

/** The owners as notes write them: "Dana Reyes & Omar". Null for a text that names nobody of the meeting. */
export function ownersMeant(text: string, meta: SummaryMeta): string | null {
  const one = personMeant(text, meta);
  if (one) return one;
  const several = text.split(NAMES_JOINED_BY).filter(Boolean);
  const people = several.map((name) => personMeant(name, meta));
  if (several.length < 2 || !people.every((person) => person !== null)) return null;
  return distinctNames(people.filter((person) => person !== UNASSIGNED)).join(' & ') || UNASSIGNED;
}

// --- Tasks ----------------------------------------------------------------------------------------------------------

const capitalise = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

const OPENS_DAY =
  /(?<=\S[\s,]+)(?:by|until|till|before|due|on|at|over|today|tomorrow|tonight|this|next|first thing|early|late|(?:mon|tues|wednes|thurs|fri|satur|sun)day)\b/gi;
/** "Book a room for the workshop on Friday": the day is not that of the task. */
const OF_SOMETHING = /\b(?:for|about|from|regarding)\b/i;
const CLAUSE = /^.*(?:,|\b(?:which|that|who|before|because|when)\b)/i;
const GOES_ON = /^(?:and|whether|if|so|then)\b/i;

/** The task before a day, the day, and what follows: "Ring the roofer", "tomorrow", "and ask about the gutters". */
function partedByDay(what: string) {
  for (const { index } of what.matchAll(OPENS_DAY)) {
    const words = what.slice(index).split(/\s+/);
    const isDay = (last: number) =>
      !/^(?:and|or)$/i.test(words[last] ?? '') && saysOnlyWhen(words.slice(0, last + 1).join(' '));
    const count = words.findLastIndex((_, last) => isDay(last)) + 1;
    const rest = words.slice(count).join(' ');
    if (count && (!rest || GOES_ON.test(rest))) {
      return { task: what.slice(0, index).replace(/[\s,]+$/, ''), day: words.slice(0, count).join(' '), rest };
    }
  }
  return null;
}

/** When a task is due by its own words, and the task without them: "Order the line by Wednesday". */
function withoutDay(what: string, meta: SummaryMeta): { what: string; due?: string } {
  const { task, day, rest } = partedByDay(what) ?? { task: '', day: '', rest: '' };
  const due = day && resolveRelativeDue(day, startTimeOf(meta));
  const isOfSomething = /^(?:on|at|over)\b/i.test(day) && OF_SOMETHING.test(task.replace(CLAUSE, ''));
  if (!isDueDate(due) || isOfSomething) return { what };
  // "Renew the certificate, which runs out on the 16th" can't do without its end.
  return { what: CLAUSE.test(task) ? what : [task, rest].filter(Boolean).join(' '), due };
}

/** Puts a task into its final form; null without one. */
export function settledAction(action: SpokenAction, meta: SummaryMeta): ActionItem | null {
  const written = stripInlineMarkdown(action.what ?? '').replace(/^[—–-]\s*/, '');
  if (!written) return null;
  const { what, due } = action.due ? { what: written } : { due: undefined, ...withoutDay(written, meta) };
  const owner = ownersMeant(action.owner ?? '', meta) ?? UNASSIGNED;
  return { what: capitalise(what), owner, due: due ?? resolveActionDue({ what, owner, due: action.due }, meta) };
}

const COMMITMENT =
  /^(.+?)\s+(?:will|shall|to|should|must|has to|have to|needs to|is going to|agreed to|is offering to|is providing|wants to)\s+(.+)$/i;

/** Whether a decision about somebody can be their task: "Acme will get a discount" is none of anybody there. */
export const areThere = (owner: string, meta: SummaryMeta) =>
  owner.split(NAMES_JOINED_BY).every((name) => isUnassigned(name) || knownPerson(name, meta) !== null);

/** "Dana will send the budget by Friday"; null when nobody of the meeting promises anything. */
export function parseWillAction(sentence: string, meta: SummaryMeta): SpokenAction | null {
  const [, who = '', what = ''] = sentence.trim().match(COMMITMENT) ?? [];
  if (!who || opensWithVerb(who) || belongsToNobody(who) || uniqueSpeakerMentions(sentence).length > 1) return null;
  const owner = speakerId(who) ? (knownPerson(who, meta) ?? UNASSIGNED) : ownersMeant(who, meta);
  return owner && what ? { what, owner } : null;
}

const FIELD_NAMES =
  'owner|assignee|assigned to|person|who|responsible|task|action(?: item)?|what|due(?: date)?|date|deadline|by when|when|status|priority';
const FIELD_LABEL = new RegExp(String.raw`^(?:${FIELD_NAMES})\s*:\s*`, 'i');
/** The head of a table's column. */
const IS_FIELD_NAME = new RegExp(`^(?:${FIELD_NAMES})$`, 'i');

/** "Owner: Dana", wherever a model puts it. */
export const OWN_FIELD = /^(?:owner|assignee|assigned to|responsible|who|due(?: date)?|deadline|by when|when)\s*:/i;
const BEFORE_OWN_FIELD = /[\s.;,–—-]+(?=(?:owner|assignee|assigned to|responsible|due(?: date)?|deadline)\s*:)/i;
const IN_BRACKETS = /^(.+?)\s*[([]([^()[\]]+)[)\]]$/;

/** "(Dana, Monday)": who does it, and when. Empty for any other text. */
function fieldsInBrackets(text: string, meta: SummaryMeta): string[] {
  const parts = text.split(/\s*[,;]\s*/).map((part) => part.replace(FIELD_LABEL, ''));
  const owners = parts.filter((part) => !saysOnlyWhen(part)).join(', ');
  return !owners || ownersMeant(owners, meta) ? [owners, ...parts.filter(saysOnlyWhen)].filter(Boolean) : [];
}

/** The fields of a line: "Dana | Send it | Friday", "Dana: Send it (Friday)", "Send it — Dana — Friday". */
function fieldsOf(line: string, meta: SummaryMeta): string[] {
  if (line.includes('|')) return line.split('|').flatMap((field) => field.split(BEFORE_OWN_FIELD));
  const [whole = '', ...own] = line.split(BEFORE_OWN_FIELD);
  if (own.length) return [...fieldsOf(whole.replace(FIELD_LABEL, ''), meta), ...own];
  const [, label = '', labelled = ''] = line.match(/^([^:]{1,60}):\s+(.+)$/) ?? [];
  if (label && ownersMeant(label, meta)) return [label, ...fieldsOf(labelled, meta)];
  const [, before = '', bracketed = ''] = line.match(IN_BRACKETS) ?? [];
  const fields = fieldsInBrackets(bracketed, meta);
  if (before && fields.length) return [...fieldsOf(before, meta), ...fields];
  return line.split(/\s+[—–-]\s+/);
}

/** Reads a task with its fields in any order, as small models write them. */
export function parseActionLine(line: string, meta: SummaryMeta, ownerAbove = ''): ActionItem | null {
  const raw = stripInlineMarkdown(line);
  const isTable = raw.includes('|');
  const fields = fieldsOf(raw, meta)
    .map((field) => stripInlineMarkdown(field.trim().replace(FIELD_LABEL, '')))
    .filter(Boolean);
  if (isTable && fields.every((field) => IS_FIELD_NAME.test(field))) return null;
  if (uniqueSpeakerMentions(raw).length > 1) return settledAction({ what: raw }, meta);

  // The third field of a row is for the day, whatever else it says: "today after dinner".
  const isDay = (field: string, i: number) =>
    isTable && i > 1 && isDueDate(resolveRelativeDue(field, startTimeOf(meta)));
  let [owner, due, group] = ['', '', ''];
  const texts: string[] = [];
  for (const [i, field] of fields.entries()) {
    const isLastHope = texts.length === 0 && i === fields.length - 1;
    if (!owner && !isLastHope && ownersMeant(field, meta)) owner = field;
    else if (!due && !isLastHope && (saysOnlyWhen(field) || isUnassigned(field) || isDay(field, i))) due = field;
    else texts.push(field);
  }
  const [first = '', second] = texts;
  if (isTable && !owner && second && !opensWithVerb(first) && (isWrittenAsName(first) || opensWithVerb(second))) {
    // "Parents" and "Finance" can have a task, too. Who was never named has none, but it must not be lost with them.
    texts.shift();
    group = wasSaid(first, meta) ? first : '';
  }
  const what = texts.join(' – ');
  const promise = owner ? null : parseWillAction(what, meta);
  const action = settledAction({ what, owner: owner || ownerAbove, due, ...promise }, meta);
  return action && group ? { ...action, owner: group } : action;
}
