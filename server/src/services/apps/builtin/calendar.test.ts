import { expect, it, vi } from 'vitest';
import { connectBuiltin } from './testing.ts';

/**
 * The path for calls without a `calendar_id`, which fall back to `primary`.
 */
const EVENTS = '/calendar/v3/calendars/primary/events';

it('lists calendars under the names that the person gave them', async () => {
  const { google, call } = await connectBuiltin('google-calendar');
  google.routes['GET /calendar/v3/users/me/calendarList'] = {
    items: [{ id: 'k', summary: 'Team', summaryOverride: 'Büro', accessRole: 'reader', timeZone: 'UTC' }],
  };
  // `summaryOverride` wins over `summary`, and the absent `primary` flag becomes `false`.
  expect(await call('calendar_list_calendars')).toEqual({
    calendars: [{ id: 'k', summary: 'Büro', primary: false, access: 'reader', time_zone: 'UTC' }],
  });
});

// Berlin is two hours ahead of UTC on these dates, so the day 2026-10-01 begins at 22:00 UTC on
// the evening before. Without `time_max` the range lasts seven days from its start. A date as
// `time_max` reaches to the last millisecond of that day.
it.each([
  ['2026-10-01', undefined, '2026-09-30T22:00:00.000Z', '2026-10-07T22:00:00.000Z'],
  ['2026-10-01T09:00:00+02:00', undefined, '2026-10-01T07:00:00.000Z', '2026-10-08T07:00:00.000Z'],
  ['2026-10-01T09:00', undefined, '2026-10-01T07:00:00.000Z', '2026-10-08T07:00:00.000Z'],
  ['2026-10-05', '2026-10-09', '2026-10-04T22:00:00.000Z', '2026-10-09T21:59:59.999Z'],
])('lists the events from %s to %s in Berlin time', async (time_min, time_max, timeMin, timeMax) => {
  const { google, call } = await connectBuiltin('google-calendar');
  // A process zone other than Berlin exposes any time that is read in the zone of the machine.
  vi.stubEnv('TZ', 'America/New_York');
  const guest = { email: 'b@x.de', responseStatus: 'accepted' };
  // The `#` must arrive encoded, or the rest of the path would be lost as a URL fragment.
  google.routes['GET /calendar/v3/calendars/de%23feiertage/events'] = {
    timeZone: 'UTC',
    nextPageToken: 'weiter',
    items: [{ id: 'e', start: { date: 'a' }, end: { dateTime: 'b' }, attendees: [guest], htmlLink: 'l' }],
  };
  expect(await call('calendar_list_events', { calendar_id: 'de#feiertage', time_min, time_max })).toEqual({
    time_zone: 'UTC',
    events: [
      {
        id: 'e',
        summary: '',
        start: 'a',
        end: 'b',
        location: '',
        description: '',
        attendees: [{ email: 'b@x.de', response: 'accepted' }],
        link: 'l',
      },
    ],
    more: true,
  });
  // No `q` is expected, although `listEvents` passes an empty one when there is no search term.
  // Google sorts by `startTime` only if `singleEvents` splits a series into its single dates.
  expect(Object.fromEntries(google.requests[0]!.query)).toEqual({
    timeMin,
    timeMax,
    singleEvents: 'true',
    orderBy: 'startTime',
    maxResults: '25',
  });
});

it('finds an event by its id, whenever it is, with the last day of a holiday as its end', async () => {
  const { google, call } = await connectBuiltin('google-calendar');
  // Google's end date is exclusive: an end of 2031-01-01 means that 2030-12-31 is the last day of
  // the holiday.
  const [start, end] = [{ date: '2030-12-23' }, { date: '2031-01-01' }];
  google.routes[`GET ${EVENTS}/e`] = { id: 'e', summary: 'Urlaub', start, end };
  const { events } = await call('calendar_list_events', { event_id: 'e' });
  expect(events).toMatchObject([{ summary: 'Urlaub', start: '2030-12-23', end: '2030-12-31' }]);
});

// `recurringEventId` marks one date of a series, while `recurrence` belongs to the event that
// defines the whole series.
it.each([
  [{ recurringEventId: 's' }, 'nur dieser Termin der Serie'],
  [{ recurrence: ['RRULE:FREQ=WEEKLY'] }, 'ganze Serie'],
])('says of a repeated event with %o what a change would cover', async (event, series) => {
  const { google, call } = await connectBuiltin('google-calendar');
  google.routes[`GET ${EVENTS}/e`] = event;
  expect((await call('calendar_list_events', { event_id: 'e' })).events).toMatchObject([{ series }]);
});

it('creates, changes and deletes an event without mails to its guests', async () => {
  const { google, call } = await connectBuiltin('google-calendar');
  google.routes[`POST ${EVENTS}`] = { id: 'e' };
  // Changing and deleting both read the old event first, so they need this route as well.
  google.routes[`GET ${EVENTS}/e`] = { id: 'e' };
  google.routes[`PATCH ${EVENTS}/e`] = { id: 'e' };
  // The deletion asks for the answer as text, so a body that isn't JSON must not make it fail.
  google.routes[`DELETE ${EVENTS}/e`] = 'kein JSON';
  const times = { start: '2026-10-01T09:00:00', end: '2026-10-02', time_zone: 'Europe/Berlin' };
  expect((await call('calendar_create_event', { ...times, attendees: 'a@x.de; b@x.de' })).id).toBe('e');
  // Null clears the title and an empty list removes the guests, whereas fields that are left out
  // don't appear in the body at all.
  expect((await call('calendar_update_event', { event_id: 'e', summary: null, attendees: [] })).id).toBe('e');
  expect(await call('calendar_delete_event', { event_id: ' e ' })).toEqual({ deleted: true, event_id: 'e' });

  const changes = google.requests.filter(({ method }) => method !== 'GET');
  expect(changes.map(({ query }) => String(query))).toEqual(Array(3).fill('sendUpdates=none'));
  // The deletion is left out here because it sends no JSON. The end day 2026-10-02 goes out as
  // 2026-10-03, and the missing title of the new event as an empty text.
  expect(changes.slice(0, 2).map(({ body }) => JSON.parse(body))).toEqual([
    {
      summary: '',
      start: { dateTime: '2026-10-01T09:00:00', timeZone: 'Europe/Berlin' },
      end: { date: '2026-10-03' },
      attendees: [{ email: 'a@x.de' }, { email: 'b@x.de' }],
    },
    { summary: '', attendees: [] },
  ]);
});

/**
 * The nulls that erase the other form of a time. A patch merges with the stored event, so a day
 * sent alone would leave the old `dateTime` in place.
 */
const [DAY, TIME] = [{ dateTime: null }, { date: null }];
const BERLIN = { timeZone: 'Europe/Berlin' };

// A start without an offset is moved on the clock: 15:00 plus 90 minutes gives 16:30, still
// without an offset. With `+02:00` the end is computed as an instant, 13:00 UTC plus 90 minutes,
// and written in UTC without a `timeZone`. The last row gives both edges, so the old length plays
// no part.
it.each([
  [
    { start: '2026-10-01T15:00' },
    { ...TIME, ...BERLIN, dateTime: '2026-10-01T15:00' },
    { ...TIME, ...BERLIN, dateTime: '2026-10-01T16:30:00.000' },
  ],
  [
    { start: '2026-10-01T15:00:00+02:00' },
    { ...TIME, dateTime: '2026-10-01T15:00:00+02:00' },
    { ...TIME, dateTime: '2026-10-01T14:30:00.000Z' },
  ],
  [
    { start: '2026-10-30', end: '2026-10-31' },
    { ...DAY, date: '2026-10-30' },
    { ...DAY, date: '2026-11-01' },
  ],
])('moves an event of 90 minutes with %o', async (times, start, end) => {
  const { google, call } = await connectBuiltin('google-calendar');
  const old = {
    start: { dateTime: '2026-09-01T09:00:00+02:00' },
    end: { dateTime: '2026-09-01T10:30:00+02:00' },
  };
  google.routes[`GET ${EVENTS}/e`] = old;
  google.routes[`PATCH ${EVENTS}/e`] = { id: 'e' };
  await call('calendar_update_event', { event_id: 'e', ...times });
  // The patch is the last request, after the one that reads the old event.
  expect(JSON.parse(google.requests.at(-1)?.body ?? '')).toEqual({ start, end });
});

it('moves a holiday with all of its days, and needs an end to give it a time of day', async () => {
  const { google, call } = await connectBuiltin('google-calendar');
  // The stored end is exclusive, so this holiday lasts seven days. Starting on 2026-12-28, it ends
  // exclusively on 2027-01-04.
  google.routes[`GET ${EVENTS}/e`] = { start: { date: '2026-10-20' }, end: { date: '2026-10-27' } };
  google.routes[`PATCH ${EVENTS}/e`] = { id: 'e' };
  await call('calendar_update_event', { event_id: 'e', start: '2026-12-28' });
  expect(JSON.parse(google.requests.at(-1)?.body ?? '')).toMatchObject({ end: { date: '2027-01-04' } });
  // The old event has no `dateTime` from which a length could be computed, so the tool refuses
  // instead of guessing one.
  const refused = await call('calendar_update_event', { event_id: 'e', start: '2026-12-28T09:00' });
  expect(refused.error).toMatch(/^end fehlt/);
});

// As organizer, the user has to tell the other guests, including those who were just removed. As a
// guest, the user changes only an own copy, so the organizer alone is named.
it.each([
  [{ organizer: { email: 'ich@x.de', self: true } }, 'ada@x.de, neu@x.de.', 'ada@x.de.'],
  [{ organizer: { email: 'chefin@x.de' } }, 'chefin@x.de.', 'chefin@x.de.'],
])('names the people who know nothing of a change, with %o', async (event, afterChange, afterDeletion) => {
  const { google, call } = await connectBuiltin('google-calendar');
  const attendees = [
    { email: 'ich@x.de', self: true },
    { email: 'saal@x.de', resource: true },
    { email: 'ada@x.de' },
  ];
  google.routes[`GET ${EVENTS}/e`] = { ...event, attendees };
  // `ada` is missing from the changed event, so her name in the note can only come from the old
  // one. The user's own entry and the room `saal` must not appear.
  google.routes[`PATCH ${EVENTS}/e`] = { ...event, attendees: [{ email: 'neu@x.de' }] };
  google.routes[`DELETE ${EVENTS}/e`] = '';
  const changed = await call('calendar_update_event', { event_id: 'e', attendees: ['neu@x.de'] });
  // The full stop and the blank after the names make sure that no further address follows.
  expect(changed.note).toContain(`Noch nicht informiert: ${afterChange} `);
  const deleted = await call('calendar_delete_event', { event_id: 'e' });
  expect(deleted.note).toContain(`Noch nicht informiert: ${afterDeletion} `);
});

it('keeps the answers of the guests who stay invited', async () => {
  const { google, call } = await connectBuiltin('google-calendar');
  // The address differs from the argument only in its capital letter. It must still match, and the
  // stored record goes back whole, with its `responseStatus`.
  const ada = { email: 'Ada@x.de', responseStatus: 'accepted' };
  google.routes[`GET ${EVENTS}/e`] = { attendees: [ada, { email: 'ben@x.de', responseStatus: 'declined' }] };
  google.routes[`PATCH ${EVENTS}/e`] = { id: 'e' };
  await call('calendar_update_event', { event_id: 'e', attendees: ['ada@x.de', 'neu@x.de'] });
  expect(JSON.parse(google.requests.at(-1)?.body ?? '')).toEqual({ attendees: [ada, { email: 'neu@x.de' }] });
});

// `updateEvent` builds the path and the body before it fetches the old event. If the fetch came
// first, the row with `morgen` would fail, because a request would already have been sent.
it.each([
  ['calendar_list_events', { time_max: '05.01.2027' }, 'time_max: kein gültiges Datum (05.01.2027).'],
  ['calendar_create_event', { start: '2026-10-01' }, 'end fehlt.'],
  ['calendar_update_event', { event_id: 'e', start: 'morgen' }, 'start: kein gültiges Datum (morgen).'],
  ['calendar_delete_event', {}, 'event_id fehlt.'],
  ['calendar_delete_event', { event_id: '..' }, 'event_id ungültig.'],
  ['calendar_delete_event', { event_id: 'e', calendar_id: '.' }, 'calendar_id ungültig.'],
])('%s refuses %o before any request', async (tool, args, error) => {
  const { google, call } = await connectBuiltin('google-calendar');
  expect(await call(tool, args)).toEqual({ error });
  expect(google.requests).toEqual([]);
});
