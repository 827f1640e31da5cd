/**
 * A small version of Microsoft Teams. It follows Microsoft's pages "List users", "Use the $search query parameter",
 * "Working with users in Microsoft Graph", "Create chat", "Send chatMessage in a channel or a chat", "Upload or replace
 * the contents of a DriveItem", "driveItem: createUploadSession", "Send a sharing invitation" and "driveRecipient
 * resource". Anything that isn't described there is refused.
 */

import { randomUUID } from 'node:crypto';
import { createWriteStream, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { CalendarAccount } from './calendar-accounts';
import { entryPage, renderPage } from './console-pages';
import { digest, randomToken } from './credentials';
import { type Answer, type Call, fileAnswer, Refusal, type Route } from './http';
import { html, Markup } from './markup';
import { receiveFile } from './object-storage';

/** Microsoft requires the size of each piece of an upload, except for the last, to be a multiple of this. */
const PIECE_UNIT = 327_680;
const MOST_AT_ONCE = 60 * 1024 * 1024;
const SESSION_LIFETIME_MS = 15 * 60_000;
const LONGEST_FILE_NAME = 255;

/** A film in somebody's OneDrive. Only its owner and the people in `readers` may open it. */
type Item = { id: string; guid: string; name: string; readers: string[] };
type Chat = { id: string; people: string[]; messages: { from: string; content: string; files: string[] }[] };
type Upload = { item: Item; received: number };

const guidOf = (text: string) => digest(text).replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*$/, '$1-$2-$3-$4-$5');

/** What `User.ReadBasic.All` reveals about somebody. */
type DirectoryUser = {
  id: string;
  displayName: string;
  givenName: string | null;
  surname: string | null;
  mail: string | null;
  userPrincipalName: string;
};

function namesOf(displayName: string) {
  const [givenName = null, surname = null] = displayName.split(' ');
  return { displayName, givenName, surname };
}

/** The directory also contains rooms, which have neither a first nor a last name. */
const DIRECTORY: DirectoryUser[] = [
  ...['Noa Adler', "Omar O'Haddad", 'Mina Okafor', 'Ines Duarte', 'Meeting room 3'].map((displayName) => {
    const address = `${displayName.toLowerCase().replaceAll(' ', '.')}@northwind.example`;
    const names = displayName.startsWith('Meeting room')
      ? { displayName, givenName: null, surname: null }
      : namesOf(displayName);
    return { id: guidOf(address), ...names, mail: address, userPrincipalName: address };
  }),
  {
    id: guidOf('omar@guests.example'),
    ...namesOf('Omar Guest'),
    mail: 'omar@guests.example',
    userPrincipalName: 'omar_guests.example#EXT#@northwind.example',
  },
];

const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

const refuse = (status: number, code: string, message: string): never => {
  throw new Refusal(status, message, { error: { code, message } });
};

/** Returns the requested fields, or the usual ones if none were requested. */
function selected(fields: Record<string, unknown>, { url }: Call, usual = Object.keys(fields)) {
  const wanted = url.searchParams.get('$select')?.split(',') ?? usual;
  return Object.fromEntries(Object.entries(fields).filter(([name]) => wanted.includes(name)));
}

type Outside = {
  folder: string;
  address: () => string;
  /** Answers requests whose token is still valid. If `scopes` are given, the token needs one of them. */
  withAccount: (
    answer: (account: CalendarAccount, call: Call) => Answer | Promise<Answer>,
    scopes?: string[],
  ) => (call: Call) => Answer | Promise<Answer>;
};

export const microsoftId = (account: CalendarAccount) => guidOf(account.email);

/** The chats of Microsoft Teams, and the files that are sent in them. */
export function teamsRoutes({ folder, address, withAccount }: Outside): Route[] {
  const files = join(folder, 'teams-files');
  mkdirSync(files, { recursive: true, mode: 0o700 });
  const fileOf = ({ id }: Item) => join(files, id);
  const items = new Map<string, Item>();
  const uploads = new Map<string, Upload>();
  const chats = new Map<string, Chat>();
  const folders = new Set<string>();
  const chatOf = (id = '') => chats.get(id) ?? refuse(404, 'NotFound', 'Chat does not exist.');
  const itemOf = ({ params }: Call) => items.get(params.id ?? '') ?? refuse(404, 'itemNotFound', 'Item not found');
  const uploadOf = ({ params }: Call) =>
    uploads.get(params.ticket ?? '') ?? refuse(404, 'itemNotFound', 'The upload session was not found.');

  // --- People and chats ---------------------------------------------------------------------------------------------

  /** Names match by the beginning of any word, all other fields only by their own beginning. */
  function matches(person: DirectoryUser, clause: string) {
    const [, field = '', text = ''] = /^"(displayName|mail|userPrincipalName):([^"&]*)"$/.exec(clause) ?? [];
    if (!field) refuse(400, 'Request_BadRequest', `Syntax error: the search clause ${clause} is not valid.`);
    const value = person[field as keyof DirectoryUser] ?? '';
    if (field !== 'displayName') return value.toLowerCase().startsWith(text.toLowerCase());
    return wordsOf(text).every((wanted) => wordsOf(value).some((word) => word.startsWith(wanted)));
  }

  /** Lists people. The directory also contains guests, rooms and the user. */
  function listUsers(account: CalendarAccount, call: Call): Answer {
    const asked = call.url.searchParams;
    const search = asked.get('$search');
    if (search && call.header('consistencylevel') !== 'eventual') {
      const hint = "only works through MSGraph with a special request header: 'ConsistencyLevel: eventual'";
      refuse(400, 'Request_UnsupportedQuery', `Request with $search query parameter ${hint}`);
    }
    const self = { ...namesOf(account.name), mail: null, userPrincipalName: account.email };
    const found = [{ id: microsoftId(account), ...self }, ...DIRECTORY].filter(
      (person) => !search || search.split(' OR ').some((clause) => matches(person, clause)),
    );
    if (asked.get('$orderby') === 'displayName') found.sort((a, b) => a.displayName.localeCompare(b.displayName));
    const value = found.slice(0, Number(asked.get('$top') ?? 100)).map((person) => selected(person, call));
    return { json: { value } };
  }

  /** Finds somebody by id or address. */
  const idOf = (named = '') =>
    DIRECTORY.find(({ id, userPrincipalName }) => [id, userPrincipalName].includes(named))?.id;

  async function openChat(account: CalendarAccount, call: Call): Promise<Answer> {
    type Member = { '@odata.type'?: string; roles?: string[]; 'user@odata.bind'?: string };
    const { chatType, members = [] } = (await call.json()) as { chatType?: string; members?: Member[] };
    const self = microsoftId(account);
    const people = members.map((member) => {
      const named = /\/users\('(.+)'\)$/.exec(member['user@odata.bind'] ?? '')?.[1]?.replaceAll("''", "'");
      const isSound = member['@odata.type'] === '#microsoft.graph.aadUserConversationMember' && member.roles?.length;
      return isSound && (named === self || named === account.email ? self : idOf(named));
    });
    const [one, other] = people.sort();
    if (chatType !== 'oneOnOne' || people.length !== 2 || !one || !other || one === other || !people.includes(self)) {
      return refuse(400, 'BadRequest', 'Invalid members.');
    }
    const id = `19:${one}_${other}@unq.gbl.spaces`;
    if (!chats.has(id)) chats.set(id, { id, people: [one, other], messages: [] });
    return { status: 201, json: { id, chatType, webUrl: `${address()}/chats/${encodeURIComponent(id)}` } };
  }

  // --- Files --------------------------------------------------------------------------------------------------------

  const linkTo = ({ id, name }: Item) => `${address()}/files/${id}/${encodeURIComponent(name)}`;

  /** Describes a file. The address with which messages attach it is only included if it was requested. */
  function describe(item: Item, call: Call) {
    const usual = { id: item.id, name: item.name, eTag: `"{${item.guid}},1"`, webUrl: `${linkTo(item)}?web=1` };
    return selected({ ...usual, webDavUrl: linkTo(item) }, call, Object.keys(usual));
  }

  /**
   * Creates a file. If the name is taken, the new file gets a number, if that was requested. Otherwise, it replaces the
   * older one.
   */
  function newItem(given: string, conflict: string | null): Item {
    if (given.length > LONGEST_FILE_NAME) refuse(400, 'pathIsTooLong', 'The path exceeds the maximum length.');
    const taken = (name: string) => [...items.values()].find((item) => item.name === name);
    const older = taken(given);
    if (older && conflict !== 'rename') return older;
    const name = older ? given.replace(/(\.\w+)?$/, ` ${items.size}$1`) : given;
    return { id: `01${randomToken(16)}`, guid: randomUUID().toUpperCase(), name, readers: [] };
  }
  const nameIn = ({ params }: Call) => (params.name ?? '').replace(/:$/, '');
  const created = (item: Item, call: Call): Answer => {
    items.set(item.id, item);
    return { status: 201, json: describe(item, call) };
  };

  async function takeWhole(_account: CalendarAccount, call: Call): Promise<Answer> {
    const item = newItem(nameIn(call), call.url.searchParams.get('@microsoft.graph.conflictBehavior'));
    await receiveFile(call, fileOf(item));
    folders.add(call.params.folder ?? '');
    return created(item, call);
  }

  async function createFolder(_account: CalendarAccount, call: Call): Promise<Answer> {
    const { name } = await call.json();
    if (folders.has(String(name))) refuse(409, 'nameAlreadyExists', 'Name already exists');
    folders.add(String(name));
    return { status: 201, json: { id: guidOf(String(name)), name, folder: { childCount: 0 } } };
  }

  const howFar = ({ received }: Upload) => ({
    expirationDateTime: new Date(Date.now() + SESSION_LIFETIME_MS).toISOString(),
    nextExpectedRanges: [`${received}-`],
  });

  async function openUpload(_account: CalendarAccount, call: Call): Promise<Answer> {
    const { item = {} } = (await call.json()) as { item?: Record<string, string> };
    // Only uploads of small files create a missing folder.
    if (!folders.has(call.params.folder ?? '')) refuse(404, 'itemNotFound', 'The resource could not be found.');
    const ticket = randomToken();
    const upload = { item: newItem(nameIn(call), item['@microsoft.graph.conflictBehavior'] ?? null), received: 0 };
    uploads.set(ticket, upload);
    return { json: { ...howFar(upload), uploadUrl: `${address()}/uploads/${ticket}` } };
  }

  async function takePiece(call: Call): Promise<Answer> {
    // The address itself grants the access. Microsoft refuses requests that also contain a token.
    if (call.header('authorization')) refuse(401, 'unauthenticated', 'The caller is not authenticated.');
    const upload = uploadOf(call);
    const [, from, to, total] = (/^bytes (\d+)-(\d+)\/(\d+)$/.exec(call.header('content-range')) ?? []).map(Number);
    const length = Number(call.header('content-length'));
    if (from === undefined || to === undefined || total === undefined || to - from + 1 !== length) {
      return refuse(400, 'invalidRequest', 'The Content-Range header is missing or malformed.');
    }
    const isLast = to + 1 === total;
    if (from !== upload.received || length >= MOST_AT_ONCE || (!isLast && length % PIECE_UNIT !== 0)) {
      refuse(416, 'invalidRange', 'The uploaded fragment is not the one that is expected.');
    }
    const flags = from ? 'r+' : 'w';
    await pipeline(call.request, createWriteStream(fileOf(upload.item), { flags, start: from, mode: 0o600 }));
    upload.received = to + 1;
    if (!isLast) return { status: 202, json: howFar(upload) };
    uploads.delete(call.params.ticket ?? '');
    return created(upload.item, call);
  }

  function dropUpload(call: Call): Answer {
    rmSync(fileOf(uploadOf(call).item), { force: true });
    uploads.delete(call.params.ticket ?? '');
    return { status: 204 };
  }

  function removeItem(call: Call): Answer {
    const item = itemOf(call);
    rmSync(fileOf(item), { force: true });
    items.delete(item.id);
    return { status: 204 };
  }

  async function invite(_account: CalendarAccount, call: Call): Promise<Answer> {
    type Invitation = { recipients?: Record<string, string>[]; roles?: string[] };
    const { recipients = [], roles = [] } = (await call.json()) as Invitation;
    const isNamedOnce = (one: Record<string, string>) =>
      ['email', 'alias', 'objectId'].filter((n) => one[n]).length === 1;
    const isRole = (role: string) => ['read', 'write'].includes(role);
    if (!recipients.length || !recipients.every(isNamedOnce) || !roles.length || !roles.every(isRole)) {
      refuse(400, 'invalidRequest', 'The request is malformed or incorrect.');
    }
    const invited = recipients.map(({ email, objectId }) => idOf(email ?? objectId));
    const readers = invited.filter((id) => id !== undefined);
    if (readers.length < invited.length) refuse(400, 'noResolvedUsers', 'One or more users could not be resolved.');
    itemOf(call).readers.push(...readers);
    return { json: { value: readers.map((id) => ({ id: guidOf(id), roles, grantedToV2: { user: { id } } })) } };
  }

  // --- Messages -----------------------------------------------------------------------------------------------------

  type Attachment = { id: string; contentType: string; contentUrl: string; name: string };

  function checkAttachment({ id, contentType, contentUrl, name }: Attachment, content: string, readers: string[]) {
    const [inAddress, inName] = [contentUrl, name].map((text) => /\.[^./]*$/.exec(text)?.[0] ?? '');
    if (inAddress !== inName) {
      const found = `File contentUrl extension: '${inAddress}' and name extension: '${inName}' do not match.`;
      refuse(400, 'BadRequest', found);
    }
    const item = [...items.values()].find((one) => linkTo(one) === contentUrl);
    const isMeant = item?.guid === id.toUpperCase() && content.includes(`<attachment id="${id}"></attachment>`);
    if (!item || !isMeant || contentType !== 'reference') {
      return refuse(400, 'BadRequest', `Failed to process content in attachment with Id '${id}'.`);
    }
    // Microsoft would accept the message, and only show this error to people who open the file.
    if (!readers.every((reader) => item.readers.includes(reader))) {
      refuse(403, 'accessDenied', "They don't have permission to open this file.");
    }
  }

  async function takeMessage(account: CalendarAccount, call: Call): Promise<Answer> {
    type Message = { body?: { contentType?: string; content?: string }; attachments?: Attachment[] };
    const { body, attachments = [] } = (await call.json()) as Message;
    const content = body?.content ?? '';
    const chat = chatOf(call.params.chat);
    const others = chat.people.filter((id) => id !== microsoftId(account));
    for (const attachment of attachments) {
      checkAttachment(attachment, body?.contentType === 'html' ? content : '', others);
    }
    chat.messages.push({ from: account.name, content, files: attachments.map(({ contentUrl }) => contentUrl) });
    return { status: 201, json: { id: String(Date.now()) } };
  }

  function showChat({ params }: Call): Answer {
    const rows = chatOf(params.chat).messages.map(
      ({ from, content, files: sent }) =>
        html`<p><b>${from}</b><br>${new Markup(content.replace(/<attachment[^>]*><\/attachment>/, ''))}<br>
          ${sent.map((link) => html`<a href="${link}">Recording</a>`)}</p>`,
    );
    const intro = 'This page stands in for Microsoft Teams. It shows what was sent.';
    return { html: renderPage(entryPage('Chat', intro, html`${rows}`), '') };
  }

  function showFile(call: Call): Answer {
    const item = itemOf(call);
    const type = item.name.endsWith('webm') ? 'video/webm' : 'video/mp4';
    return fileAnswer(call, fileOf(item), { 'Content-Type': type });
  }

  /** Microsoft names the part of the address that it doesn't know. */
  const unknown = ({ params }: Call): Answer =>
    refuse(400, 'BadRequest', `Resource not found for the segment '${params.rest?.split('/').at(-1)}'.`);

  const FILES = ['Files.ReadWrite'];
  const item = '/v1.0/me/drive/items/:id';
  const place = '/v1.0/me/drive/root:/:folder/:name';
  return [
    ['GET', '/v1.0/users', withAccount(listUsers, ['User.ReadBasic.All'])],
    ['POST', '/v1.0/chats', withAccount(openChat, ['Chat.Create', 'Chat.ReadWrite'])],
    ['POST', '/v1.0/chats/:chat/messages', withAccount(takeMessage, ['ChatMessage.Send', 'Chat.ReadWrite'])],
    ['POST', '/v1.0/me/drive/root/children', withAccount(createFolder, FILES)],
    ['PUT', `${place}/content`, withAccount(takeWhole, FILES)],
    ['POST', `${place}/createUploadSession`, withAccount(openUpload, FILES)],
    ['GET', item, withAccount((_account, call) => ({ json: describe(itemOf(call), call) }), FILES)],
    ['POST', `${item}/invite`, withAccount(invite, FILES)],
    ['DELETE', item, withAccount((_account, call) => removeItem(call), FILES)],
    ...['GET', 'POST', 'PUT', 'PATCH', 'DELETE'].map(
      (method): Route => [method, '/v1.0/*', withAccount((_account, call) => unknown(call))],
    ),
    ['GET', '/uploads/:ticket', (call) => ({ json: howFar(uploadOf(call)) })],
    ['PUT', '/uploads/:ticket', takePiece],
    ['DELETE', '/uploads/:ticket', dropUpload],
    ['GET', '/chats/:chat', showChat],
    ['GET', '/files/:id/:name', showFile],
  ];
}
