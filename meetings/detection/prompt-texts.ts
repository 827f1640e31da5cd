/** What the question about a meeting says, and its words in the notification; the panel takes them from the interface. */

import { type CallService, isHostOf, readAddress, TITLE_DOMAINS } from '../outside-services';
import { stripIndicators, withoutBrowser } from './call-windows';
import type { MeetingSignal } from './meeting-signals';

/** The button that records can have a text of its own. */
export type PromptTexts = { title: string; body: string; start?: string };

const ENGLISH = {
  detected: 'Meeting detected',
  planned: 'On your calendar now',
  meet: 'Google Meet detected',
  zoom: 'Zoom detected',
  teams: 'Microsoft Teams detected',
  whatsapp: 'WhatsApp call detected',
  question: 'Start recording?',
  questionNamed: 'Start recording {name}?',
  running: '{running} is still being recorded. End it and record {name}?',
  aMeeting: 'A meeting',
};
/** The main process asks in the language of the system; where it has no words in it, in English. */
const TEXTS: Record<string, typeof ENGLISH> = {
  en: ENGLISH,
  fr: {
    detected: 'Réunion détectée',
    planned: 'Dans votre agenda en ce moment',
    meet: 'Google Meet détecté',
    zoom: 'Zoom détecté',
    teams: 'Microsoft Teams détecté',
    whatsapp: 'Appel WhatsApp détecté',
    question: 'Démarrer l’enregistrement ?',
    questionNamed: 'Démarrer l’enregistrement de {name} ?',
    running: '{running} est toujours en cours d’enregistrement. Terminer et enregistrer {name} ?',
    aMeeting: 'Une réunion',
  },
};

const SERVICES = ['meet', 'zoom', 'teams', 'whatsapp'] as const;

/** The service of the call; where the link leads counts for more than the window that was found. */
function serviceOf({ joinUrl, app, joinKind }: MeetingSignal) {
  const host = readAddress(joinUrl)?.hostname ?? '';
  const named: CallService | '' = app || joinKind;
  return SERVICES.find((service) => isHostOf(host, service)) ?? SERVICES.find((service) => service === named);
}

const CALL = '(?:group )?(?:voice|video) call';
const TAIL = new RegExp(
  ` ?[-–—|] ?(?:google meet|microsoft teams|zoom|(?:cisco )?webex|whatsapp(?: web)?|${CALL}) ?$`,
  'i',
);
const ADDRESS = /https?:\/\/\S*/gi;
const BARE_ADDRESS = new RegExp(
  String.raw`\b(?:[a-z0-9-]+\.)+?(?:${TITLE_DOMAINS.join('|').replaceAll('.', String.raw`\.`)})/\S*`,
  'gi',
);
/** Names of the call rather than of the meeting: in every language, Teams has its own name in that of a nameless one. */
const NO_NAME =
  /^(?:meeting|google meet|zoom (?:webinar|workplace|meeting 40-minutes)|.*microsoft teams.*|whatsapp call|voice call|video call|[a-z]{3}-[a-z]{4}-[a-z]{3}|(?:meet|zoom|teams|webex|whatsapp)(?: (?:meeting|call))?)$/i;
const EDGES = /^[ \-–—|:]+|[ \-–—|:]+$/g;

/** The title without what programs and browsers add to it; empty when nothing is left that names the meeting. */
export function cleanMeetingName(title: string): string {
  const plain = stripIndicators(stripIndicators(title).replace(ADDRESS, ' ').replace(BARE_ADDRESS, ' '));
  const name = withoutBrowser(plain)
    .replace(/^[ \-–—|:]+/, '')
    .replace(/^meet ?[-–—|:] ?/i, '')
    .replace(TAIL, '')
    .replace(EDGES, '');
  return NO_NAME.test(name) ? '' : name;
}

/** The panel has room for two names when neither is long. */
const shortened = (name: string) => name.replace(/^(?=.{33})(.{0,30}\S).*$/su, '$1…');

export type PromptFacts = {
  /** Nobody knows yet whether the call of a planned meeting is open. */
  found: 'planned' | 'detected' | (typeof SERVICES)[number];
  /** Empty where nothing names the meeting. */
  name: string;
  /** What is being recorded, and would end for this meeting. Empty where nothing names it. */
  running?: string;
};

export function promptFacts(signal: MeetingSignal, running?: { title?: string } | null): PromptFacts {
  const found = signal.source === 'calendar' ? 'planned' : (serviceOf(signal) ?? 'detected');
  const name = cleanMeetingName(signal.title);
  if (!running) return { found, name };
  return { found, name: shortened(name || signal.title), running: shortened(cleanMeetingName(running.title ?? '')) };
}

/** In the first of the user's languages that there are texts for. */
export function promptTexts(
  signal: MeetingSignal,
  locales: readonly string[],
  recorded?: { title?: string } | null,
): PromptTexts {
  const [texts = ENGLISH] = locales.flatMap((locale) => TEXTS[locale.toLowerCase().split(/[-_]/)[0] ?? ''] ?? []);
  const { found, name, running } = promptFacts(signal, recorded);
  const title = texts[found];
  // Functions, as in a plain text "$&" and the like would have a meaning of their own.
  if (running === undefined) {
    return { title, body: name ? texts.questionNamed.replace('{name}', () => name) : texts.question };
  }
  const names = { running: running || texts.aMeeting, name };
  const body = texts.running.replace(/\{(running|name)\}/g, (_, key: keyof typeof names) => names[key]);
  return { title, body, start: 'End and record' };
}
