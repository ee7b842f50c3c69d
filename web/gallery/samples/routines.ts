/*
 * Builds the cards that propose a routine, and two routine records for cards whose routine has
 * since changed. A card keeps its own `status` and refers to the record by `routineId`;
 * `showWorkforce` puts the records into the store. Of the ids on the cards, only `rtn_paused` and
 * `rtn_ended` have a record here.
 */
import type { Routine, RoutineStatus } from '@norv/shared/records/routine';
import { type CardSample, cardSamples, lukas, lukasChat, researcher } from './workforce.ts';

/**
 * `runsPerDay` is an average over the week: five workdays in seven days give about 0.7.
 */
const routine = cardSamples('routine', {
  agentId: lukas.id,
  title: 'Offene Rechnungen am Morgen',
  kind: 'agent',
  trigger: 'time',
  text: 'Sieh nach, welche Rechnungen heute fällig werden, und schreib mir die drei wichtigsten.',
  schedule: 'werktags 08:00',
  scheduleText: 'werktags um 08:00',
  alsoAtNight: false,
  budgetEur: 0,
  runsPerDay: 0.7,
  rationale: 'Du hast mich das diese Woche jeden Morgen gefragt.',
  replaces: null,
  status: 'open',
});

/**
 * Four runs an hour over 24 hours make 96. The three fields describe one schedule and have to
 * change together.
 */
const often = { schedule: 'alle 15min', scheduleText: 'alle 15 Minuten', runsPerDay: 96 };

/**
 * `as const` keeps `trigger` a literal type; as a plain string it would not fit the card's field
 * when the object is spread.
 */
const webhook = {
  agentId: researcher.id,
  title: 'Neue Fehler aus dem Shop',
  trigger: 'webhook' as const,
  text: 'Sieh dir den Fehler an und sag mir, ob Kunden ihn merken.',
  schedule: '',
  scheduleText: 'bei jedem Webhook-Aufruf',
  runsPerDay: 1000,
  rationale: '',
};

export const routines: CardSample[] = [
  routine('Routine'),
  routine('Routine, sehr oft, Anlass von außen', { ...often, replaces: 'rtn_1', external: true }),
  routine('Fester Text', { kind: 'message', text: 'Denk an deine Pause.', runsPerDay: 5, alsoAtNight: true }),
  routine('Webhook', webhook),
  routine('Webhook eingerichtet', { ...webhook, status: 'applied', routineId: 'rtn_github' }),
  routine('Routine mit Änderung eingerichtet', { status: 'applied', routineId: 'rtn_2', changed: true }),
  routine('Routine pausiert', { status: 'applied', routineId: 'rtn_paused' }),
  routine('Webhook beendet', { ...webhook, status: 'applied', routineId: 'rtn_ended' }),
  routine('Routine abgelehnt', { status: 'rejected' }),
  routine('Routine veraltet', { status: 'outdated' }),
];

/**
 * Only id and status vary. The key in `sampleRoutines` must equal the id given here, since cards
 * name the routine by it.
 */
const live = (id: string, status: RoutineStatus): Routine => ({
  id,
  agentId: lukas.id,
  chatId: lukasChat.id,
  title: 'Offene Rechnungen am Morgen',
  kind: 'agent',
  trigger: 'time',
  text: '',
  schedule: 'werktags 08:00',
  alsoAtNight: false,
  budgetEur: 0,
  maxPerDay: null,
  status,
  messageId: null,
  created: '2026-03-02T09:00:00.000Z',
  lastRun: null,
  runCount: 0,
  hint: null,
});

/** The current state of the routines on the sample cards. */
export const sampleRoutines: Record<string, Routine> = {
  rtn_paused: live('rtn_paused', 'paused'),
  rtn_ended: live('rtn_ended', 'ended'),
};
