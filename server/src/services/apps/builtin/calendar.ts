/** The tools of the built-in calendar server. */
import { BERLIN_ZONE, hasOffset } from '@norv/shared/berlin-time';
import { type Fields, fields, listOf } from '@norv/shared/json';
import { berlin, berlinNoon } from '#base/time/berlin-time.ts';
import { parseIsoTime, wholeDay } from '#base/time/iso-time.ts';
import { clamp, list, pathSegment, requiredText, textArg } from './arguments.ts';
import { type ToolContext, ToolError } from './request.ts';
import {
  type BuiltinTool,
  field,
  objectSchema,
  READS,
  records,
  shorten,
  textListField,
  WRITES,
} from './tool.ts';

/** Never mail the guests: these calls are approved as changes of the calendar, not as communication. */
const NO_MAILS = { sendUpdates: 'none' };
const DEFAULT_RANGE_MS = 7 * 86_400_000;
const DESCRIPTION_MAX = 4000;
const NO_NEWS_FOR_GUESTS =
  'Google sagt den Gästen nichts davon; das Ergebnis nennt, wer noch Bescheid braucht.';

const EVENT_PROPERTIES = {
  calendar_id: field('string', 'Standard: primary'),
  summary: field('string', 'Titel'),
  start: field('string', 'ISO 8601 (2026-10-01T09:00:00) oder Datum (2026-10-01) für ganztägig'),
  end: field('string', 'wie start; bei ganztägig der letzte Tag'),
  time_zone: field('string', 'z. B. Europe/Berlin, wenn start/end ohne Zeitzone'),
  description: field('string'),
  location: field('string'),
  attendees: textListField('E-Mail-Adressen der Gäste (Google verschickt keine Einladungsmail)'),
};

export const CALENDAR_TOOLS: readonly BuiltinTool[] = [
  {
    name: 'calendar_list_calendars',
    description: 'Die Kalender auflisten, die im Google Kalender abonniert sind.',
    inputSchema: objectSchema({}),
    annotations: READS,
    run: listCalendars,
  },
  {
    name: 'calendar_list_events',
    description:
      'Termine in einem Zeitraum auflisten (Standard: ab jetzt 7 Tage, Hauptkalender). Optional mit Suchbegriff.',
    inputSchema: objectSchema({
      calendar_id: field('string'),
      time_min: field('string', 'ISO 8601'),
      time_max: field('string', 'ISO 8601'),
      query: field('string'),
      event_id: field('string', 'nur dieser Termin, ohne Zeitraum'),
      max_results: field('number', 'Standard 25, höchstens 250'),
    }),
    annotations: READS,
    run: listEvents,
  },
  {
    name: 'calendar_create_event',
    title: 'Termin anlegen',
    description: `Einen Termin im Google Kalender anlegen. ${NO_NEWS_FOR_GUESTS}`,
    inputSchema: objectSchema(EVENT_PROPERTIES, ['summary', 'start', 'end']),
    annotations: WRITES,
    run: createEvent,
  },
  {
    name: 'calendar_update_event',
    title: 'Termin ändern',
    description: `Einen bestehenden Termin ändern (nur die angegebenen Felder). Mit start allein wird er verschoben und bleibt so lang, wie er war. Gibst du attendees an, dann mit allen Gästen: Wer darin fehlt, wird ausgeladen. ${NO_NEWS_FOR_GUESTS}`,
    inputSchema: objectSchema({ event_id: field('string'), ...EVENT_PROPERTIES }, ['event_id']),
    annotations: WRITES,
    run: updateEvent,
  },
  {
    name: 'calendar_delete_event',
    title: 'Termin löschen',
    description: `Einen Termin löschen. ${NO_NEWS_FOR_GUESTS}`,
    inputSchema: objectSchema({ event_id: field('string'), calendar_id: field('string') }, ['event_id']),
    annotations: { readOnlyHint: false, destructiveHint: true },
    run: deleteEvent,
  },
];

async function listCalendars(_args: Fields, context: ToolContext): Promise<unknown> {
  const answer = await context.request('/calendar/v3/users/me/calendarList', { query: { maxResults: 250 } });
  return {
    calendars: records(fields(answer).items).map((calendar) => ({
      id: calendar.id,
      summary: calendar.summaryOverride ?? calendar.summary,
      primary: Boolean(calendar.primary),
      access: calendar.accessRole,
      time_zone: calendar.timeZone,
    })),
  };
}

async function listEvents(args: Fields, context: ToolContext): Promise<unknown> {
  if (textArg(args.event_id)) return { events: [eventRecord(await context.request(eventPath(args)))] };
  const from = rangeTime(args, 'time_min', 'first') ?? new Date();
  const until = rangeTime(args, 'time_max', 'last') ?? new Date(from.getTime() + DEFAULT_RANGE_MS);
  const query = {
    timeMin: from.toISOString(),
    timeMax: until.toISOString(),
    q: textArg(args.query),
    singleEvents: true,
    orderBy: 'startTime',
    maxResults: clamp(args.max_results, 25, 250),
  };
  const answer = fields(await context.request(eventsPath(args), { query }));
  return {
    time_zone: answer.timeZone,
    events: records(answer.items).map(eventRecord),
    more: Boolean(answer.nextPageToken),
  };
}

async function createEvent(args: Fields, context: ToolContext): Promise<unknown> {
  const json = eventBody({ summary: '', start: '', end: '', ...args });
  const created = await context.request(eventsPath(args), { method: 'POST', query: NO_MAILS, json });
  return { ...eventRecord(created), ...untoldPeople(created) };
}

async function updateEvent(args: Fields, context: ToolContext): Promise<unknown> {
  const path = eventPath(args);
  const json = eventBody(args);
  const old = fields(await context.request(path));
  if (json.start && !json.end) json.end = movedEnd(fields(json.start), old);
  // The provider merges the times with the old ones, and an event can't have both a day and a time of day.
  for (const name of ['start', 'end']) {
    if (json[name]) json[name] = { date: null, dateTime: null, ...fields(json[name]) };
  }
  const guests = listOf(json.attendees).map(fields);
  if (guests.length > 0) {
    // The new list replaces the old one, so guests who stay on it would lose their answers to the invitation.
    const invited = records(old.attendees);
    json.attendees = guests.map((guest) => invited.find((known) => isSameGuest(known, guest)) ?? guest);
  }
  const changed = await context.request(path, { method: 'PATCH', query: NO_MAILS, json });
  return { ...eventRecord(changed), ...untoldPeople(old, changed) };
}

/** The end of an event that moves to `start` and keeps its length. */
function movedEnd(start: Fields, old: Fields): Fields {
  const name = start.date ? 'date' : 'dateTime';
  const oldTime = (edge: unknown) => Date.parse(textArg(fields(edge)[name]));
  const lengthMs = oldTime(old.end) - oldTime(old.start);
  if (!Number.isFinite(lengthMs)) {
    throw new ToolError(
      'end fehlt: Für den Wechsel zwischen ganztägig und Uhrzeit braucht es start und end.',
    );
  }
  const text = textArg(start[name]);
  if (start.date) return { date: isoTime(Date.parse(text) + lengthMs).slice(0, 'YYYY-MM-DD'.length) };
  // A time without an offset is added to as it stands on the clock, because its zone may be any.
  const isInstant = hasOffset(text);
  const end = isoTime(Number(parseIsoTime(isInstant ? text : `${text}Z`)) + lengthMs);
  return { ...start, dateTime: isInstant ? end : end.slice(0, -1) };
}

function isoTime(ms: number): string {
  return new Date(ms).toISOString();
}

function isSameGuest(a: Fields, b: Fields): boolean {
  return textArg(a.email).toLowerCase() === textArg(b.email).toLowerCase();
}

async function deleteEvent(args: Fields, context: ToolContext): Promise<unknown> {
  const path = eventPath(args);
  const old = await context.request(path);
  await context.request(path, { method: 'DELETE', query: NO_MAILS, text: true });
  return { deleted: true, event_id: textArg(args.event_id), ...untoldPeople(old) };
}

/** A note for the agent that names the people of these events who don't know yet what has changed. */
function untoldPeople(...events: unknown[]): Fields {
  const emails = new Set(events.map(fields).flatMap(othersIn));
  if (emails.size === 0) return {};
  const note = `Google hat niemandem Bescheid gesagt. Noch nicht informiert: ${[...emails].join(', ')}. Schreib ihnen, wenn du es sollst, oder sag dem Nutzer, dass sie es noch nicht wissen.`;
  return { note };
}

function othersIn({ organizer, attendees }: Fields): string[] {
  const { email, self } = fields(organizer);
  // A guest changes only the own copy of an event, which concerns its organizer and not the other guests.
  const others = email && !self ? [fields(organizer)] : records(attendees).filter((guest) => !guest.self);
  return others.filter((guest) => !guest.resource).map((guest) => textArg(guest.email));
}

function eventsPath(args: Fields): string {
  return `/calendar/v3/calendars/${pathSegment(textArg(args.calendar_id) || 'primary', 'calendar_id')}/events`;
}

function eventPath(args: Fields): string {
  return `${eventsPath(args)}/${pathSegment(requiredText(args, 'event_id'), 'event_id')}`;
}

/** Builds the fields of the event from the arguments that are present. Null counts as present and clears a text. */
function eventBody(args: Fields): Fields {
  const has = (name: string) => args[name] !== undefined;
  return {
    ...(has('summary') && { summary: textArg(args.summary) }),
    ...(has('start') && { start: eventTime(args, 'start') }),
    ...(has('end') && { end: eventTime(args, 'end') }),
    ...(has('description') && { description: textArg(args.description) }),
    ...(has('location') && { location: textArg(args.location) }),
    ...(has('attendees') && { attendees: list(args.attendees).map((email) => ({ email })) }),
  };
}

/**
 * `end` is the last day of an all-day event, for agents and on the approval card. The provider ends it a day later.
 *
 * The provider interprets the text, so it is only checked here and sent unchanged. A time without a zone is one in
 * Berlin, as on the approval card: a moved event would keep the zone that the service which made it has given it.
 */
function eventTime(args: Fields, name: string): Fields {
  const text = requiredText(args, name);
  const day = wholeDay(text)?.first;
  if (day) return { date: name === 'end' ? dayBeside(day, 1) : text };
  if (!parseIsoTime(text)) throw invalidDateError(name, text);
  const timeZone = textArg(args.time_zone) || (hasOffset(text) ? '' : BERLIN_ZONE);
  return { dateTime: text, ...(timeZone && { timeZone }) };
}

/** A date alone means the first or the last moment of its day, so that a range includes the day on which it ends. */
function rangeTime(args: Fields, name: string, edge: 'first' | 'last'): Date | undefined {
  const text = textArg(args[name]);
  if (!text) return undefined;
  const time = wholeDay(text)?.[edge] ?? parseIsoTime(text);
  if (!time) throw invalidDateError(name, text);
  return time;
}

function invalidDateError(name: string, text: string): ToolError {
  return new ToolError(`${name}: kein gültiges Datum (${text}).`);
}

function dayBeside(day: Date, offset: 1 | -1): string {
  return berlinNoon(berlin(day), offset).date;
}

function eventRecord(answer: unknown): Fields {
  const event = fields(answer);
  const time = (value: unknown) => fields(value).dateTime ?? fields(value).date;
  const dayAfterEnd = wholeDay(textArg(fields(event.end).date))?.first;
  return {
    id: event.id,
    summary: event.summary ?? '',
    start: time(event.start),
    end: dayAfterEnd ? dayBeside(dayAfterEnd, -1) : time(event.end),
    location: event.location ?? '',
    description: shorten(String(event.description ?? ''), DESCRIPTION_MAX),
    status: event.status,
    ...(event.recurrence !== undefined && { series: 'ganze Serie' }),
    ...(event.recurringEventId !== undefined && { series: 'nur dieser Termin der Serie' }),
    attendees: records(event.attendees).map((guest) => ({
      email: guest.email,
      response: guest.responseStatus,
    })),
    link: event.htmlLink,
  };
}
