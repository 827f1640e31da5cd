import type { OAuthTokens } from '../../account/account-state';
import type { CalendarEvent, CalendarEvents } from '../calendar-event';

/** The period whose events are listed, as ISO 8601 times. */
export type EventWindow = { timeMin: string; timeMax: string };

/** What Tavlo needs from a calendar service. */
export type CalendarProvider = {
  /** Whether there is an OAuth client for this service. */
  clientIdSet: () => boolean;
  /** Signs the user in, in their browser. */
  connect: () => Promise<OAuthTokens>;
  refresh: (held: OAuthTokens) => Promise<OAuthTokens>;
  profile: (accessToken: string) => Promise<{ email: string; avatar: string }>;
  listEvents: (accessToken: string, window: EventWindow) => Promise<CalendarEvents>;
};

const MOST_PAGES = 10;

/** Reads all pages of a list. If a later page fails, returns those before it, together with the reason. */
export async function readPages<Item>(
  first: string,
  read: (page: string) => Promise<{ items: Item[] | undefined; next: string | undefined }>,
): Promise<{ items: Item[]; failure: string }> {
  const found: Item[] = [];
  let page: string | undefined = first;
  for (let count = 0; page !== undefined && count < MOST_PAGES; count += 1) {
    try {
      const { items, next }: Awaited<ReturnType<typeof read>> = await read(page);
      if (Array.isArray(items)) found.push(...items);
      page = next;
    } catch (error) {
      if (count === 0) throw error;
      return { items: found, failure: (error as Error).message };
    }
  }
  return { items: found, failure: '' };
}

/**
 * Reads each event separately, so that a malformed one doesn't affect the others. `read` returns null to leave an event
 * out.
 */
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
