/** Reads who does what by when from a line of the model or from a spoken sentence. */

import { distinctNames, type SummaryMeta } from '../summary-meta';
import { resolveActionDue, type SpokenAction } from './action-due';
import { stripInlineMarkdown } from './inline-markdown';
import { type ActionItem, isGroup, isUnassigned, UNASSIGNED } from './light-notes';
import { guestNameFromTitle, isMe, namesLikelyMatch, peopleList, recordingOwnerName } from './meeting-people';
import { opensWithVerb } from './row-substance';
import { speakerId, speakerMapOf, uniqueSpeakerMentions } from './speaker-map';

// --- Owners ---------------------------------------------------------------------------------------------------------

/** Finds a person by the whole name or the first word of it. A first name that two share is nobody's. */
export function looksLikePerson(text: string, names: readonly string[]): string | null {
  const wanted = text.trim().toLowerCase();
  if (!wanted) return null;
  if (isUnassigned(wanted)) return UNASSIGNED;
  const people = distinctNames(names);
  const whole = people.find((name) => name.toLowerCase() === wanted);
  if (whole) return whole;
  const [person, another] = people.filter((name) => name.toLowerCase().split(/\s+/)[0] === wanted);
  return another ? UNASSIGNED : (person ?? null);
}

function namedOwner(text: string, meta: SummaryMeta): string | null {
  const speaker = speakerId(text);
  if (speaker) return speakerMapOf(meta)[speaker] ?? null;
  return isMe(text) ? recordingOwnerName(meta) : looksLikePerson(text, peopleList(meta));
}

const WRITTEN_AS_A_NAME = /^\p{Lu}\S*(?:\s+\p{Lu}\S*){0,2}$/u;

/** The owner or the guest under a name that the recogniser has misheard, when it can't be anybody else's. */
function misheardOwner(text: string, meta: SummaryMeta): string | null {
  const name = text.trim();
  if (!WRITTEN_AS_A_NAME.test(name) || opensWithVerb(name) || isGroup(name)) return null;
  const meant = [recordingOwnerName(meta), guestNameFromTitle(meta)].find((person) => namesLikelyMatch(name, person));
  const couldBeOthers = peopleList(meta).some((person) => person !== meant && namesLikelyMatch(name, person));
  return meant && !couldBeOthers ? meant : null;
}

export const resolveOwnerToken = (text: string, meta: SummaryMeta) =>
  namedOwner(text, meta) ?? misheardOwner(text, meta);

// --- Actions --------------------------------------------------------------------------------------------------------

const capitalise = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

const withoutFullStops = (text: string) => text.replace(/[.\s]+$/, '').trim();

/** Puts an action into its final form; null without a task. */
export function normalizeAction(
  action: SpokenAction,
  meta: SummaryMeta,
  dueOf: typeof resolveActionDue = resolveActionDue,
): ActionItem | null {
  const what = capitalise(withoutFullStops(stripInlineMarkdown(action.what ?? '').replace(/^[—–-]\s*/, '')));
  if (!what) return null;
  const named = action.owner?.trim() || UNASSIGNED;
  const owner = resolveOwnerToken(named, meta) ?? (speakerId(named) ? UNASSIGNED : named);
  return { what, owner, due: dueOf({ ...action, what, owner }, meta) };
}

const COMMITMENT =
  /^(.+?)\s+(?:will|shall|to|should|must|is going to|agreed to|is offering to|is providing|wants to)\s+(.+?)(?:\s+by\s+(.+))?$/i;

/** "Dana will send the budget by Friday"; null when nobody of the meeting promises anything. */
export function parseWillAction(
  sentence: string,
  meta: SummaryMeta,
): Required<Omit<SpokenAction, 'task' | 'raw'>> | null {
  const [, who = '', task = '', due = ''] = sentence.trim().match(COMMITMENT) ?? [];
  if (!who || uniqueSpeakerMentions(sentence).length > 1) return null;
  const owner = namedOwner(who, meta) ?? (speakerId(who) ? UNASSIGNED : null);
  const what = capitalise(withoutFullStops(task));
  return owner && what ? { what, owner, due: due.trim() } : null;
}

function splitActionParts(line: string): string[] {
  const parts = line.includes('|') ? line.split('|') : line.split(/\s+[—–]\s+/);
  return parts.map((part) => part.trim()).filter(Boolean);
}

/** "Dana | Send the budget | Friday", with the fields in the order in which small models get them. */
export function parseActionLine(line: string, meta: SummaryMeta): ActionItem | null {
  const raw = stripInlineMarkdown(line);
  const read = (action: SpokenAction) => normalizeAction({ ...action, raw }, meta);
  if (uniqueSpeakerMentions(raw).length > 1) return read({ what: raw });

  const [first = '', second, ...others] = splitActionParts(raw);
  if (second === undefined) return read(parseWillAction(raw, meta) ?? { what: raw });
  const rest = others.join(' ');
  if (speakerId(first) || resolveOwnerToken(first, meta)) return read({ owner: first, what: second, due: rest });
  if (resolveOwnerToken(second, meta)) return read({ owner: second, what: first, due: rest });
  // Whoever stands first was not there: the task must not be lost with the name.
  const isName = WRITTEN_AS_A_NAME.test(first) && second.length > first.length && others.length > 0;
  if ((isName || opensWithVerb(second)) && !opensWithVerb(first)) return read({ what: second, due: rest });
  return read({ what: first, due: others.length ? rest : second });
}
