import { expect, test } from 'vitest';
import { appJoinUrl, extractJoinUrl, isVideoJoin } from './join-links';

const ZOOM = 'https://northwind.zoom.us/j/8123456789?pwd=a1B2';
const MEET = 'https://meet.google.com/abc-defg-hij';
const TEAMS = 'https://teams.microsoft.com/l/meetup-join/19%3ameeting_x/0?context=%7b%7d';
const WEBEX = 'https://northwind.webex.com/northwind/j.php?MTID=m1';
const wrapped = (link: string) =>
  `https://eur01.safelinks.protection.outlook.com/ap/t-5/?url=${encodeURIComponent(link)}&data=05%7C02&reserved=0`;

test.each([
  ['a link in brackets at the end of a sentence', { description: `Call in (${ZOOM}). Bye` }, 'zoom', ZOOM],
  ['a link inside HTML', { description: `<a href="${TEAMS}">Join</a>` }, 'teams', TEAMS],
  ['Zoom before Meet, wherever the links are', { hangoutLink: MEET, body: `or ${ZOOM},` }, 'zoom', ZOOM],
  ['a link next to a room', { location: `${ZOOM}; Lisbon` }, 'zoom', ZOOM],
  ['a conference entry', { location: 'Room 4', urls: ['tel:+44', MEET] }, 'meet', MEET],
  ['a link wrapped by Safe Links', { body: `Rejoindre<${wrapped(TEAMS)}>` }, 'teams', TEAMS],
  [
    'a link wrapped by Safe Links and URL Defense',
    {
      body: wrapped(
        'https://urldefense.com/v3/__https://teams.microsoft.com/l/meetup-join/19*3ameeting_x/0?context=*7b*7d__;JSUl!!Ab$',
      ),
    },
    'teams',
    TEAMS,
  ],
  [
    'a link wrapped by the older URL Defense',
    { body: 'https://urldefense.proofpoint.com/v2/url?u=https-3A__zoom.us_j_7-3Fpwd-3Da-2Db&d=DwMF' },
    'zoom',
    'https://zoom.us/j/7?pwd=a-b',
  ],
  [
    'a link copied from Google Calendar',
    {
      description: '<a href="https://www.google.com/url?q=https://zoom.us/j/7?pwd%3Da1&sa=D&source=calendar">Zoom</a>',
    },
    'zoom',
    'https://zoom.us/j/7?pwd=a1',
  ],
  [
    'a series in Zoom, not its calendar file or dial-in numbers',
    {
      body: `每周：https://us02web.zoom.us/meeting/tZ0/ics?icsToken=98 加入：${ZOOM}。查找本地号码：https://us02web.zoom.us/u/kdx`,
    },
    'zoom',
    ZOOM,
  ],
  [
    'a forwarded meeting in Teams, not its options',
    {
      body: `Besprechungsoptionen<https://teams.microsoft.com/meetingOptions/?organizerId=1> |
        Nummer suchen<https://dialin.teams.microsoft.com/8?id=7> | Teilnehmen<${TEAMS}>`,
    },
    'teams',
    TEAMS,
  ],
  [
    'a meeting in Webex, not its dial-in numbers',
    { body: `https://northwind.webex.com/northwind/globalcallin.php?MTID=m2 ${WEBEX} https://help.webex.com/x` },
    'webex',
    WEBEX,
  ],
  ['none for a channel in Teams', { body: 'Notes: https://teams.microsoft.com/l/channel/19%3ax/General' }, '', ''],
  ['none for the start page of Meet', { location: 'https://meet.google.com/landing' }, '', ''],
  [
    'none for a host whose name only ends like a known one',
    { body: 'https://evilzoom.us/j/1 https://notwebex.com/meet/x' },
    '',
    '',
  ],
])('finds the right link to a call: %s', (_what, fields, kind, url) => {
  expect(extractJoinUrl(fields)).toEqual({ kind, url });
});

test.each([
  'teams.live.com/meet/9?p=x',
  'teams.cloud.microsoft/meet/9',
  'gov.teams.microsoft.us/l/meetup-join/x',
  'agency.zoomgov.com/j/1',
])('recognises %s as a call', (address) => {
  expect(extractJoinUrl({ location: `https://${address}` }).url).toBe(`https://${address}`);
});

test.each([
  ['meet', '', true],
  ['meet', 'https://meet.google.com/landing', false],
  ['', 'teams.live.com/meet/9', true],
  ['', 'https://northwind.example/room', false],
  ['', 'evilzoom.us', false],
  ['', '', false],
])('a meeting by %j with the link %j is a video call: %s', (kind, url, expected) => {
  expect(isVideoJoin(kind, url)).toBe(expected);
});

test.each([
  [ZOOM, 'zoommtg://zoom.us/join?action=join&confno=8123456789&pwd=a1B2'],
  ['https://agency.zoomgov.com/j/1', 'zoommtg://zoomgov.com/join?action=join&confno=1'],
  ['https://zoom.us/my/ann', ''],
  [`${TEAMS}#now`, TEAMS.replace('https', 'msteams')],
  ['https://teams.live.com:8443/meet/9?p=x', 'msteams://teams.live.com:8443/meet/9?p=x'],
  [MEET, ''],
  ['javascript:alert(1)', ''],
])('%s opens in the desktop program as %j', (link, expected) => {
  expect(appJoinUrl(link)).toBe(expected);
});
