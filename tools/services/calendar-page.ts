import { randomUUID } from 'node:crypto';
import type { CalendarAccount } from './calendar-accounts';
import { entryPage, renderPage } from './console-pages';
import { type Answer, type Call, formOfOwnPage, Refusal, type Route } from './http';
import { html } from './markup';
import type { Records } from './records';

const MINUTE = 60_000;

const shortTime = (time: string) => time.slice(0, 16).replace('T', ' ');

const accountCard = ({ host, email, events, grants }: CalendarAccount, index: number) => html`
  <h2>${email}</h2>
  <p class="small quiet">${host} · ${grants.length > 0 ? 'connected' : 'not connected'}</p>
  <ul class="rows">${events.map(({ title, start }) => html`<li><span class="grow">${title}</span>${shortTime(start)}</li>`)}</ul>
  <form method="post" action="/calendars/${index}/events" class="inline">
    <label>New meeting<input name="title" required></label>
    <label>Starts in minutes<input name="minutes" type="number" value="0"></label>
    <label>Link of the call<input name="link" type="url"></label>
    <button class="primary">Add</button></form>
  <form method="post" action="/calendars/${index}/revoke"><button class="plain">Take Tavlo’s access back</button></form>`;

/**
 * A page for people who try Tavlo out. They can add events to the calendars that Tavlo reads, and revoke its access.
 */
export function calendarPageRoutes(records: Records): Route[] {
  const change =
    (act: (account: CalendarAccount, form: URLSearchParams) => void) =>
    async (call: Call): Promise<Answer> => {
      const account = records.calendarAccounts[Number(call.params.index)];
      if (!account) throw new Refusal(404, 'There is no such calendar.');
      act(account, await formOfOwnPage(call));
      records.save();
      return { status: 303, headers: { Location: '/' } };
    };

  return [
    [
      'GET',
      '/',
      () => {
        const cards = records.calendarAccounts.map(accountCard);
        const empty = html`<p>Connect a calendar in the settings of Tavlo first.</p>`;
        const page = entryPage('Calendars', 'What Tavlo reads here.', html`${cards.length > 0 ? cards : empty}`);
        const policy = "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'";
        return { headers: { 'Content-Security-Policy': policy }, html: renderPage(page, '') };
      },
    ],
    [
      'POST',
      '/calendars/:index/events',
      change(({ events }, form) => {
        const start = Date.now() + Number(form.get('minutes')) * MINUTE;
        events.push({
          id: randomUUID(),
          title: form.get('title') ?? '',
          start: new Date(start).toISOString(),
          end: new Date(start + 30 * MINUTE).toISOString(),
          callUrl: form.get('link') || undefined,
        });
      }),
    ],
    ['POST', '/calendars/:index/revoke', change(({ grants }) => void grants.splice(0))],
  ];
}
