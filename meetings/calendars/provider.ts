import type { OAuthTokens } from '../../account/account-state';
import type { CalendarEvent } from '../calendar-event';

/** From when to when, as ISO-8601 times. */
export type EventWindow = { timeMin: string; timeMax: string };

/** What a calendar's own service can do. */
export type CalendarProvider = {
  /** Whether the program is known there. */
  clientIdSet: () => boolean;
  /** Signs the user in, in their browser. */
  connect: () => Promise<OAuthTokens>;
  refresh: (held: OAuthTokens) => Promise<OAuthTokens>;
  profile: (accessToken: string) => Promise<{ email: string; avatar: string }>;
  listEvents: (accessToken: string, window: EventWindow) => Promise<CalendarEvent[]>;
};

const MOST_PAGES = 10;

/** Follows the pages of a list. When a later one fails, those before it are the answer. */
export async function readPages<Item>(
  first: string,
  read: (page: string) => Promise<{ items: Item[]; next: string | undefined }>,
): Promise<Item[]> {
  const found: Item[] = [];
  let page: string | undefined = first;
  for (let count = 0; page !== undefined && count < MOST_PAGES; count += 1) {
    const reading = read(page);
    const { items, next }: Awaited<typeof reading> =
      count === 0 ? await reading : await reading.catch(() => ({ items: [], next: undefined }));
    found.push(...items);
    page = next;
  }
  return found;
}

/** Reads each event by itself: one that makes no sense must not take the others along. Null stands for none. */
export function readEvents<Given>(given: Given[], read: (event: Given) => CalendarEvent | null): CalendarEvent[] {
  return given.flatMap((one) => {
    try {
      const event = read(one);
      const texts = event ? [event.id, event.title, event.start, event.end, event.location] : [];
      return event && texts.every((text) => typeof text === 'string') ? [event] : [];
    } catch {
      return [];
    }
  });
}
