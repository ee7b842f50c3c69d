/**
 * Schedules and Berlin time. This file parses a German phrase into a `Schedule`, `due-times.ts` finds the
 * occurrence that is due, and `berlin-time.ts` converts between instants and wall-clock time.
 *
 * Results never depend on the host's time zone. The caller stores the last occurrence and passes it back, so that
 * no occurrence runs twice.
 */

/** A schedule, parsed from a German phrase such as "werktags 08:00" or "alle 4h". */
export type Schedule =
  | { kind: 'off' }
  | { kind: 'interval'; ms: number }
  | { kind: 'times'; days: ScheduleDays; times: TimeOfDay[] };

/**
 * A list contains weekday numbers in ascending order (0 is Sunday). A full week is always `all`, and Monday to Friday
 * always `weekdays`.
 */
export type ScheduleDays = 'all' | 'weekdays' | number[];

export type TimeOfDay = [hour: number, minute: number];

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** The shortest interval for agents' check-ins. */
const MIN_INTERVAL = 15 * MINUTE;
export const MIN_INTERVAL_ROUTINE = MINUTE;
const MAX_INTERVAL = 7 * DAY;
const MAX_TIMES = 12;

/** The quiet hours, in which intervals pause: from 22:00 to 06:59. */
export const QUIET_FROM = 22;
export const QUIET_UNTIL = 7;

const DAY_NAMES = ['So', 'Mo', 'Di', 'Mi', 'Do', 'Fr', 'Sa'] as const;

const OFF = new Set(['', 'aus', 'nie', 'off']);

const NAMED_INTERVALS = new Map([
  ['stündlich', HOUR],
  ['stuendlich', HOUR],
  ['jede stunde', HOUR],
  ['halbstündlich', 30 * MINUTE],
  ['halbstuendlich', 30 * MINUTE],
  ['minütlich', MINUTE],
  ['minuetlich', MINUTE],
  ['jede minute', MINUTE],
]);

const COUNTED_INTERVAL = /^(?:alle|jeden?) (\d+(?:[.,]\d+)?) ?(?:(min\.?|minuten?|m)|(?:h|std\.?|stunden?))$/;

const DAY_GROUPS = new Map<string, ScheduleDays>([
  ['täglich', 'all'],
  ['taeglich', 'all'],
  ['jeden tag', 'all'],
  ['tag', 'all'],
  ['werktags', 'weekdays'],
  ['wochentags', 'weekdays'],
]);

const WEEKDAYS = new Map(
  [
    ['so', 'son', 'sonntag', 'sonntags'],
    ['mo', 'mon', 'montag', 'montags'],
    ['di', 'die', 'dienstag', 'dienstags'],
    ['mi', 'mit', 'mittwoch', 'mittwochs'],
    ['do', 'don', 'donnerstag', 'donnerstags'],
    ['fr', 'fre', 'freitag', 'freitags'],
    ['sa', 'sam', 'samstag', 'samstags'],
  ].flatMap((names, weekday) => names.map((name): [string, number] => [name, weekday])),
);

/** "mo", "fr." or "mo-fr" */
const RANGE = /^([a-z]+)\.?(?:-([a-z]+)\.?)?$/;

const TIME = /^(\d{1,2})(?:[:.](\d{2}))?(?: ?uhr)?$/;

/** Parses a phrase. Null if it is invalid, or if its interval is shorter than `minMs` or longer than a week. */
export function parseSchedule(
  raw: string | null | undefined,
  { minMs = MIN_INTERVAL }: { minMs?: number } = {},
): Schedule | null {
  const phrase = (raw ?? '').trim().toLowerCase().replace(/\s+/g, ' ');
  if (OFF.has(phrase)) return { kind: 'off' };

  const ms = readInterval(phrase);
  if (ms !== null) return ms >= minMs && ms <= MAX_INTERVAL ? { kind: 'interval', ms } : null;

  const firstDigit = phrase.search(/\d/);
  if (firstDigit < 1) return null;
  const days = readDays(phrase.slice(0, firstDigit).replace(/(?:^| )um ?$/, ''));
  const times = readTimes(phrase.slice(firstDigit));
  return days && times ? { kind: 'times', days, times } : null;
}

function readInterval(phrase: string): number | null {
  const named = NAMED_INTERVALS.get(phrase);
  if (named) return named;
  const [, count, minutes] = COUNTED_INTERVAL.exec(phrase) ?? [];
  if (!count) return null;
  return Math.round(Number(count.replace(',', '.')) * (minutes ? MINUTE : HOUR));
}

function readDays(phrase: string): ScheduleDays | null {
  const text = phrase.replace(/^(?:jede[nr]?|an|am) /, '').trim();
  const group = DAY_GROUPS.get(text);
  if (group) return group;

  const found = new Set<number>();
  const items = text.replace(/ ?- ?/g, '-').split(/[ ,]/);
  for (const item of items) {
    if (item === '' || item === 'und') continue;
    const [, from = '', to = from] = RANGE.exec(item) ?? [];
    const first = WEEKDAYS.get(from);
    const last = WEEKDAYS.get(to);
    if (first === undefined || last === undefined) return null;
    for (let day = first; ; day = (day + 1) % 7) {
      found.add(day);
      if (day === last) break;
    }
  }

  if (found.size === 0) return null;
  if (found.size === 7) return 'all';
  if (found.size === 5 && !found.has(0) && !found.has(6)) return 'weekdays';
  return [...found].sort();
}

function readTimes(phrase: string): TimeOfDay[] | null {
  const times: TimeOfDay[] = [];
  for (const item of phrase.split(/,|und/)) {
    const [, hour, minute = '0'] = TIME.exec(item.trim()) ?? [];
    if (!hour || Number(hour) > 23 || Number(minute) > 59) return null;
    times.push([Number(hour), Number(minute)]);
  }
  if (times.length > MAX_TIMES) return null;
  return times.sort(([hourA, minuteA], [hourB, minuteB]) => hourA - hourB || minuteA - minuteB);
}

/** The schedule as readable German text: "alle 90 min", "werktags 08:00, 14:00". */
export function scheduleText(schedule: Schedule): string {
  switch (schedule.kind) {
    case 'off':
      return 'aus';
    case 'interval':
      return intervalText(schedule.ms / MINUTE);
    case 'times':
      return `${daysText(schedule.days)} ${schedule.times.map(timeText).join(', ')}`;
  }
}

function intervalText(minutes: number): string {
  if (minutes === 1) return 'jede Minute';
  if (minutes === 60) return 'stündlich';
  if (minutes < 60 || minutes % 60 !== 0) return `alle ${Math.round(minutes * 10) / 10} min`;
  return `alle ${minutes / 60} h`;
}

function daysText(days: ScheduleDays): string {
  if (days === 'all') return 'täglich';
  if (days === 'weekdays') return 'werktags';
  return [1, 2, 3, 4, 5, 6, 0]
    .filter((day) => days.includes(day))
    .map((day) => DAY_NAMES[day])
    .join(', ');
}

/** "08:00" */
export function timeText([hour, minute]: TimeOfDay): string {
  return `${String(hour).padStart(2, '0')}:${String(minute).padStart(2, '0')}`;
}

/** How often a schedule runs per day on average, for the cost hint beside a routine. */
export function runsPerDay(schedule: Schedule, quietHours = true): number {
  switch (schedule.kind) {
    case 'off':
      return 0;
    case 'interval':
      return Math.round(10 * (quietHours ? daytimeRuns(schedule.ms) : DAY / schedule.ms)) / 10;
    case 'times':
      return Math.round((schedule.times.length * daysPerWeek(schedule.days) * 10) / 7) / 10;
  }
}

/**
 * The runs per day of an interval that pauses in the quiet hours: a run that falls due in them follows when they end,
 * and the next ones count from there. So it suffices to count until a run is at that time of day again.
 */
function daytimeRuns(ms: number): number {
  const start = QUIET_UNTIL * HOUR;
  let runs = 0;
  let time = start;
  do {
    runs++;
    time += ms;
    const timeOfDay = time % DAY;
    if (timeOfDay < start) time += start - timeOfDay;
    if (timeOfDay >= QUIET_FROM * HOUR) time += DAY - timeOfDay + start;
  } while (time % DAY !== start);
  return (runs * DAY) / (time - start);
}

function daysPerWeek(days: ScheduleDays): number {
  if (days === 'all') return 7;
  return days === 'weekdays' ? 5 : days.length;
}

export function dayMatches(days: ScheduleDays, weekday: number): boolean {
  if (days === 'all') return true;
  return days === 'weekdays' ? weekday !== 0 && weekday !== 6 : days.includes(weekday);
}
