/** Which open windows and browser tabs are calls, by their titles and addresses. */

import { CALL_DOMAINS, type CallService, isHostOf, MEET_CODE, readAddress } from '../outside-services';

/** An open window or tab, as one of the listings tells it. */
export type ListedWindow = {
  name: string;
  url?: string;
  /** The process that the window belongs to; only macOS tells. */
  ownerName?: string;
  /** Set where the listing has recognised the call by itself. */
  app?: CallService;
};

export type WindowMatch = { app: CallService; title: string; joinUrl: string };

/** The longer of two names first. */
export const BROWSERS = [
  'google chrome canary',
  'google chrome',
  'chromium',
  'microsoft edge',
  'brave browser',
  'brave',
  'arc',
  'safari',
  'mozilla firefox',
  'firefox',
  'dia',
  'chrome',
].join('|');
const NOT_AFTER_WORD = String.raw`(?<![\p{L}\p{N}_])`;
const NOT_IN_WORD = String.raw`(?![\p{L}\p{N}_])`;
const SEPARATOR = '[-–—|:]';
const CALL = '(?:group )?(?:voice|video) call';
const IN_BROWSER = ` ?${SEPARATOR} ?(?:${BROWSERS})`;

const title = (pattern: string, flags = 'iu') => new RegExp(pattern, flags);
const whole = (pattern: string) => title(`^(?:${pattern})$`);
const words = (pattern: string, flags?: string) => title(`${NOT_AFTER_WORD}(?:${pattern})${NOT_IN_WORD}`, flags);

/** Mails, pages and documents about calls have such words in their titles too, but seldom for themselves. */
const part = (pattern: string) => title(`(?:^|${SEPARATOR} ?)(?:${pattern})(?= ?${SEPARATOR}|$)`);

/** Browsers and call programs mark windows with sound, recording or unread messages by such signs. */
const INDICATORS =
  /\p{Extended_Pictographic}|[\u{1F1E6}-\u{1F1FF}]|\u{FE0E}|\u{FE0F}|\u{200D}|\u{20E3}|\u{25CF}|\u{2022}/gu;

const ONLY_BROWSER = whole(BROWSERS);
/** The home page of Google Meet, and the page before a call: the title stays like this until somebody enters. */
const MEET_IDLE = whole(`(?:google )?meet(?:${IN_BROWSER})?`);
const MEET_NAMED = words(MEET_CODE);
const MEET_CALLS = [
  MEET_NAMED,
  title(`(?:^|${SEPARATOR} ?)meet ?${SEPARATOR}`),
  title(`${SEPARATOR} ?meet(?:${IN_BROWSER})?$`),
  title(String.raw`${NOT_AFTER_WORD}meet ?· \S`),
  title(String.raw`\S · ?meet${NOT_IN_WORD}`),
  part('google meet'),
];

const PROGRAMS: { app: CallService; idle: RegExp; calls: RegExp[] }[] = [
  {
    app: 'zoom',
    idle: whole(`zoom(?: workplace)?(?: ?${SEPARATOR} ?(?:licensed|free) account)?`),
    calls: [
      part('zoom (?:meeting|webinar)(?: (?:40-minutes|id\\b).*)?'),
      title(String.raw`\S.+ ${SEPARATOR} ?zoom workplace${NOT_IN_WORD}`),
    ],
  },
  {
    app: 'teams',
    // The program's own pages come first in its title, after the number of unread messages.
    idle: title(
      String.raw`^(?:(?:microsoft )?teams$|(?:\(\d+\+?\) ?)?(?:activity|chat|teams(?: and channels)?|calendar|calls|files|apps) ?\|)`,
    ),
    calls: [
      title(String.raw`\| ?microsoft teams${NOT_IN_WORD}`),
      title(`^(?:meeting|call) with (?:(?! ${SEPARATOR} ).)+$`),
      words('microsoft teams (?:meeting|call)'),
    ],
  },
  { app: 'webex', idle: whole('(?:cisco )?webex(?: meetings)?'), calls: [part('(?:cisco )?webex(?: meetings?)?')] },
];

const WHATSAPP_IDLE = whole(
  'whatsapp(?: web| desktop| beta)?|chats?|status|settings|preferences|archived|starred|calls|new chat|login|linked devices',
);
const WHATSAPP_CALL = part(`(?:whatsapp )?${CALL}|whatsapp call`);
const WHATSAPP_PAGE =
  /settings|preferences|status|archived|starred|new chat|linked devices|login|qr code|storage|notifications|help|about/i;
/** A person or a group; what is longer is a page of the program. */
const LONGEST_CALLER = 80;
const WHATSAPP_TAIL = title(` ?${SEPARATOR} ?(?:${BROWSERS}|whatsapp(?: web)?|${CALL}) ?$`);
const WHATSAPP_NAME = words('whatsapp(?: call)?', 'giu');
const ONLY_CALL = whole(CALL);
const EDGES = title(`^(?: |${SEPARATOR})+|(?: |${SEPARATOR})+$`, 'gu');

/** A web page can give its window a title of any length, and the patterns above would take minutes for it. */
const LONGEST_TITLE = 500;

export const stripIndicators = (value: string) =>
  value.slice(0, LONGEST_TITLE).replace(INDICATORS, ' ').replace(/\s+/g, ' ').trim();

const [MEET_HOST] = CALL_DOMAINS.meet;

function isMeetHost(value: string): boolean {
  const address = readAddress(value);
  return address ? isHostOf(address.hostname, 'meet') : value.toLowerCase().includes(MEET_HOST);
}

/** Whether this is the address of a meeting, not only of a page of Google Meet. */
export function isLiveMeetUrl(value: string): boolean {
  if (!isMeetHost(value)) return false;
  const address = readAddress(value);
  return address ? new RegExp(`^/${MEET_CODE}(?:/|$)`, 'i').test(address.pathname) : MEET_NAMED.test(value);
}

function isMeetCall(name: string): boolean {
  if (!name || ONLY_BROWSER.test(name) || MEET_IDLE.test(name)) return false;
  return isLiveMeetUrl(name) || MEET_CALLS.some((pattern) => pattern.test(name));
}

function isWhatsAppCallWindow(name: string, ownerName = ''): boolean {
  if (!name || WHATSAPP_IDLE.test(name) || ONLY_BROWSER.test(name)) return false;
  if (WHATSAPP_CALL.test(name)) return true;
  return /whatsapp/i.test(ownerName) && !WHATSAPP_PAGE.test(name) && name.length <= LONGEST_CALLER;
}

function whatsAppTitle(name: string): string {
  const caller = name.replace(WHATSAPP_TAIL, '').replace(WHATSAPP_NAME, ' ').replace(/\s+/g, ' ').replace(EDGES, '');
  return !caller || WHATSAPP_IDLE.test(caller) || ONLY_CALL.test(caller) ? 'WhatsApp call' : caller;
}

/** The call in this window; null when it shows none. */
export function matchMeetingWindow({ name: given, url = '', ownerName }: ListedWindow): WindowMatch | null {
  const name = stripIndicators(given);
  const address = url.trim();
  if (!MEET_IDLE.test(name) && (isLiveMeetUrl(address) || isMeetCall(name))) {
    const joinUrl = isLiveMeetUrl(name) && !isLiveMeetUrl(address) ? name : address;
    return { app: 'meet', title: !name || ONLY_BROWSER.test(name) ? 'Google Meet' : name, joinUrl };
  }
  // Another page of Google Meet is nobody else's call either.
  if (!name || isMeetHost(address) || isMeetHost(name)) return null;
  const program = PROGRAMS.find(({ idle, calls }) => !idle.test(name) && calls.some((call) => call.test(name)));
  if (program) return { app: program.app, title: name, joinUrl: address };
  return isWhatsAppCallWindow(name, ownerName)
    ? { app: 'whatsapp', title: whatsAppTitle(name), joinUrl: address }
    : null;
}
