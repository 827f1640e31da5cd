import { isMeetingNotes } from '../ai/notes-document';
import type { Meeting } from '../library/meeting-row';
import type { CalendarEvent } from './calendar-event';

/**
 * At Google, the id of an event in a series consists of the series' id and the event's time, so all ids change when the
 * series is moved. If a series is split, the id of the second part begins with that of the first.
 */
const IN_SERIES = /^(.+?)(?:_R\d{8}(?:T\d{6}Z?)?)?_\d{8}(?:T\d{6}Z)?$/;
const seriesOf = (eventId: string) => IN_SERIES.exec(eventId.trim())?.[1];

const WEEK_MS = 7 * 24 * 60 * 60_000;

/** Finds the notes that the user took for this event before its whole series was moved. */
export function notesFromBeforeMove<Notes extends Pick<Meeting, 'calendar_event_id' | 'mime_type' | 'started_at'>>(
  eventId: string,
  events: readonly CalendarEvent[],
  meetings: readonly Notes[],
): Notes | undefined {
  const series = seriesOf(eventId);
  const planned = series ? events.filter(({ id }) => seriesOf(id) === series) : [];
  const event = planned.find(({ id }) => id === eventId);
  if (!event) return undefined;
  const starts = planned.map(({ start }) => Date.parse(start)).sort((one, other) => one - other);
  const gaps = starts.slice(1).map((start, index) => start - (starts[index] ?? 0));
  // Notes of an event that was cancelled, or is long over, are a whole interval away from the next event.
  const near = Math.min(WEEK_MS, ...gaps) / 2;
  const stillPlanned = new Set(planned.map(({ id }) => id));
  const distance = ({ started_at: at }: Notes) => Math.abs(Date.parse(at ?? '') - Date.parse(event.start));
  return meetings
    .filter((meeting) => isMeetingNotes(meeting) && seriesOf(meeting.calendar_event_id) === series)
    .filter((notes) => !stillPlanned.has(notes.calendar_event_id.trim()) && distance(notes) < near)
    .sort((one, other) => distance(one) - distance(other))[0];
}
