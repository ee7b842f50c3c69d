/**
 * Converts an action's arguments into texts for a person to edit, and the edited texts back. People write amounts and
 * times the German way, and the app gets them in the form in which the agent sent them.
 */

import { canBeMoney, readAmount } from '@norv/shared/amounts';
import {
  type ArgumentKind,
  argumentLabel,
  argumentWords,
  isoMoment,
  isRows,
  mainMember,
  mainValue,
  readArgument,
  sumOfRows,
  unitsOf,
} from '@norv/shared/approvals/arguments';
import { isRecipientRole, mailArguments, mailRole } from '@norv/shared/approvals/mail-arguments';
import { berlin, parseIsoTime } from '@norv/shared/berlin-time';
import { fields, isRecord, parseJson } from '@norv/shared/json';
import type { Preview, PreviewField } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';

export type ActionInput = Record<string, unknown>;

/** The texts that a person has typed, by argument. Arguments without an entry are unchanged. */
export type TypedFields = Readonly<Record<string, string>>;

/** The parts of a card that say more about its arguments. Rows of a list have only a preview. */
type Action = Partial<Pick<CardOf<'approval'>, 'preview' | 'tool'>>;

export interface EditedInput {
  input: ActionInput;
  /** Why a text can't be used, by argument. The action must not be approved while there is any. */
  problems: TypedFields;
}

/**
 * The unit of an argument. Only the card says that a tool takes an amount in cents. `outer` are the call's arguments if
 * `input` is a row of one of them.
 */
export function unitOf(
  preview: Preview | undefined,
  input: ActionInput,
  name: string,
  outer: ActionInput = {},
): string | undefined {
  if (previewField(preview, name)?.unit === 'Cent') return 'Cent';
  return readArgument(name, input[name], unitsOf(input, unitsOf(outer))).unit;
}

/**
 * The amount that a number of cents makes, such as "12,50 €" for 1250. Undefined for a number with decimals, which is
 * hardly in cents.
 */
export function sumOfCents(input: ActionInput, name: string, outer: ActionInput = {}): string | undefined {
  const { digits = '.' } = readAmount(String(mainValue(input[name]))) ?? {};
  if (digits.includes('.')) return undefined;
  const { unit = '€' } = readArgument(name, input[name], unitsOf(input, unitsOf(outer)));
  return `${readArgument('amount', Number(digits) / 100).text} ${unit}`;
}

function previewField(preview: Preview | undefined, name: string): PreviewField | undefined {
  return preview?.kind === 'fields' ? preview.fields.find((field) => field.name === name) : undefined;
}

/** The texts that a person has typed into each row of a list. Null for a row that they have taken out. */
export type TypedRows = readonly (TypedFields | null)[];

/**
 * Whether the argument is a list that is edited row by row. In a draft of an earlier release, the person has edited the
 * whole list as JSON, with numbers or without some rows, and goes on so.
 */
export function isEditedByRow(value: unknown, text: string | undefined): value is ActionInput[] {
  if (!isRows(value)) return false;
  if (!text) return true;
  const rows = parseJson(text);
  const isTyped = (row: unknown) => row === null || Object.values(fields(row)).every(isText);
  return Array.isArray(rows) && rows.length >= value.length && rows.every(isTyped);
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

/** Reads the typed texts of a list that `textOfRows` has written. */
export function typedRows(list: readonly unknown[], text: string | undefined): TypedRows {
  const stored = parseJson(text ?? '');
  const rows = Array.isArray(stored) ? stored.map((row) => (row === null ? null : textsIn(row))) : [];
  // After the person's own decision, the list lacks the rows that they have taken out.
  const present = rows.length > list.length ? rows.filter((row) => row !== null) : rows;
  return list.map((_, index) => (present[index] === undefined ? textsIn({}) : present[index]));
}

/** The typed text of a list. It is the list's own text if nothing was changed. */
export function textOfRows(name: string, list: readonly unknown[], rows: TypedRows): string {
  const isUnchanged = rows.every((row) => row && Object.keys(row).length === 0);
  return isUnchanged ? fieldText(name, list) : JSON.stringify(rows);
}

/** The preview for the rows of a list. It says which of their members the tool takes in cents. */
export function previewOfRow(preview: Preview | undefined, name: string): Preview {
  const inCents = previewField(preview, name)?.inCents ?? [];
  return { kind: 'fields', fields: inCents.map((member) => ({ name: member, value: '', unit: 'Cent' })) };
}

/**
 * Returns the typed texts after a person has typed another `text` into the field of an argument. The text is left out
 * if the argument is the same without it. An end that would move with its beginning can be typed as it was, and so can
 * a total that would be a problem.
 */
export function withText(
  typed: TypedFields,
  original: ActionInput,
  name: string,
  text: string,
  tool?: string,
): TypedFields {
  const { [name]: _before, ...others } = typed;
  const { input, problems } = editedInput(original, others, { tool });
  const isNeeded = name in problems || text !== fieldText(name, input[name]);
  return isNeeded ? { ...others, [name]: text } : others;
}

/** The typed texts that a draft holds. */
export function textsIn(draft: unknown): TypedFields {
  // An agent may name an argument "constructor".
  const texts: Record<string, string> = Object.create(null);
  for (const [name, text] of Object.entries(fields(draft))) {
    if (typeof text === 'string') texts[name] = text;
  }
  return texts;
}

export function editedInput(
  original: ActionInput,
  typed: TypedFields,
  { preview, tool = '' }: Action = {},
  outer?: ActionInput,
): EditedInput {
  // An agent may name an argument "constructor" or "__proto__".
  const input = new Map(Object.entries(original));
  const problems: Record<string, string> = Object.create(null);
  for (const [name, text] of Object.entries(typed)) {
    const before = input.get(name);
    if (text === fieldText(name, before)) continue;
    const read =
      !outer && isEditedByRow(before, text)
        ? readRows(before, typedRows(before, text), previewOfRow(preview, name), original)
        : readField(name, before, text, unitOf(preview, original, name, outer));
    if ('problem' in read) problems[name] = read.problem;
    else input.set(name, read.value);
  }
  for (const [begin, end] of spansIn(original)) {
    if (!(begin in typed || end in typed)) continue;
    const isUntouched = !(end in typed);
    // The last day of a standing order is one of its own, and so is the end of a shift.
    const isTimed = readArgument(end, original[end]).kind === 'time' && !isClock(original[end]);
    const isOwnEnd = !isTimed && !CALENDAR_TOOL.test(argumentWords(tool));
    if (isUntouched && !isOwnEnd) {
      input.set(end, movedEnd(end, original[end], original[begin], input.get(begin)));
    }
    const [before, from, until] = [original[begin], input.get(begin), input.get(end)].map(momentOf);
    const isReversed = Boolean(from && until && until < from);
    // The time of day at which a night shift ends is earlier than that of its beginning.
    if (isReversed && !isClock(original[end])) problems[end] ??= 'Das Ende liegt vor dem Beginn.';
    else if (isUntouched && isOwnEnd && before && from && (isReversed || from < before)) {
      problems[end] ??= OLD_END;
    }
  }
  // A total is easily forgotten when a payment is changed or taken out of the list beside it, or a quantity is changed.
  for (const name of Object.keys(typed)) {
    const sum = sumText(name, original[name]);
    if (sum === undefined || sum === sumText(name, input.get(name))) continue;
    for (const [other, value] of Object.entries(original)) {
      if (other in typed || readArgument(other, value).kind !== 'amount') continue;
      const isTotal = argumentLabel(other) === 'Summe' || sumText('', [{ total: value }]) === sum;
      if (isTotal) problems[other] ??= OLD_SUM;
    }
  }
  if (preview?.kind === 'mail') {
    const bodies = mailArguments([...input.keys()], 'body');
    const html = bodies.find((name) => /html/i.test(name) && !(name in typed) && input.get(name));
    // Mail programs show the HTML version, so nobody would read what was changed only in the plain text.
    if (html && bodies.some((name) => name in typed)) {
      problems[html] = 'Empfänger lesen meist diese Fassung. Ändere sie auch, oder leere das Feld.';
    }
  }
  return { input: Object.fromEntries(input), problems };
}

/** Words for the edges of a span. Other arguments can have these names, too, so they are no labels. */
const SPAN_WORD = {
  Beginn: /(?:^|_)(?:von|from|start|beginn?|check_?in|anreise)(?:_?(?:date|time|datum|zeit|tag))*$/,
  Ende: /(?:^|_)(?:bis|to|until|ende?|check_?out|abreise)(?:_?(?:date|time|datum|zeit|tag))*$/,
};

/**
 * The beginnings among the arguments, each with its end. A day and a time of day can be two arguments, and a tool that
 * moves an appointment can take the old beginning before the new one.
 */
function spansIn(input: ActionInput): [begin: string, end: string][] {
  const all = Object.keys(input);
  const names = (label: keyof typeof SPAN_WORD) =>
    all.filter((name) => argumentLabel(name) === label || SPAN_WORD[label].test(argumentWords(name)));
  const kindOf = (name: string) => readArgument(name, input[name]).kind;
  return names('Ende').flatMap((end) => {
    const begins = names('Beginn').filter((name) => kindOf(name) === kindOf(end));
    const begin = begins.findLast((name) => all.indexOf(name) < all.indexOf(end)) ?? begins[0];
    return begin === undefined ? [] : [[begin, end]];
  });
}

/** The words in the names of tools that change appointments, such as "gcal_create_event". */
const CALENDAR_TOOL =
  /(?:^|[_-])(?:g?cal|calendar|kalender|events?|termine?|appointments?|meetings?)(?:[_-]|$)/;

const OLD_END = 'Das ist noch das alte Ende. Schreib es neu, auch wenn es so bleibt.';

/** The end of an appointment that keeps its length when its beginning moves. Unchanged if a time can't be read. */
function movedEnd(name: string, end: unknown, oldBegin: unknown, begin: unknown): unknown {
  const [until, before, now] = [end, oldBegin, begin].map(momentOf);
  if (!until || !before || !now || +now === +before) return end;
  const moved = new Date(+until + +now - +before);
  const isDay = readArgument(name, end).kind === 'day';
  const text = fieldText(name, isDay ? berlin(moved).date : moved.toISOString());
  const read = readField(name, end, isClock(end) ? text.slice(-'09:00'.length) : text, undefined);
  return 'value' in read ? read.value : end;
}

/** Null if the argument is no time. Times without a day are read as those of one day. */
function momentOf(time: unknown): Date | null {
  return isoMoment(isClock(time) ? `2000-01-01T${time}` : `${mainValue(time)}`);
}

/** Whether a value is a time of day as programs write it, such as "09:00". */
function isClock(value: unknown): value is string {
  return typeof value === 'string' && /^(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d)?$/.test(value);
}

const OLD_SUM = 'Das ist noch die alte Summe. Schreib sie neu.';

/**
 * The sum of a list without its unit, which a total beside the list may lack. If the sum is not certain, as with
 * quantities and prices, these are all the numbers on which it depends. Undefined for an argument that changes no total.
 */
function sumText(argument: string, value: unknown): string | undefined {
  if (!isRows(value)) {
    const isFactor = argumentLabel(argument) === 'Menge' || /price|preis/.test(argumentWords(argument));
    return isFactor ? JSON.stringify([[argument, value]]) : undefined;
  }
  const members = value.flatMap((row) => Object.entries(row));
  const isNumber = ([name, number]: [string, unknown]) =>
    ['amount', 'number'].includes(readArgument(name, number).kind) || argumentLabel(name) === 'Menge';
  return sumOfRows(value)?.split(' ')[0] ?? JSON.stringify(members.filter(isNumber));
}

/** The text that stands in the field of an argument before anybody types. */
export function fieldText(name: string, value: unknown): string {
  const { kind, text } = readArgument(name, value);
  return kind === 'list' && Array.isArray(value) ? value.join(listSeparator(value)) : text;
}

type Read = { value: unknown } | { problem: string };

function readRows(list: readonly ActionInput[], rows: TypedRows, preview: Preview, outer: ActionInput): Read {
  const edits = list.flatMap((row, index) => {
    const typed = rows[index];
    return typed ? [{ row, typed, ...editedInput(row, typed, { preview }, outer) }] : [];
  });
  const [problem] = edits.flatMap(({ problems }) => Object.values(problems));
  if (problem) return { problem };
  return { value: edits.map(({ row, typed, input }) => (Object.keys(typed).length === 0 ? row : input)) };
}

function readField(name: string, original: unknown, text: string, unit: string | undefined): Read {
  const member = mainMember(original);
  if (member && isRecord(original)) {
    const read = readField(name, original[member], text, unit);
    return 'problem' in read ? read : { value: { ...original, [member]: read.value } };
  }
  const { kind } = readArgument(name, original);
  switch (kind) {
    case 'amount':
    case 'number':
      return readNumber(kind, original, text, unit);
    case 'time':
    case 'day': {
      if (isClock(original)) return { value: clockLike(original, text) };
      // A time that the agent has sent in words, such as "9:30 Uhr", also stays in the person's words.
      if (!isoMoment(String(original))) return { value: text };
      const read = kind === 'time' ? readTime(String(original), text) : readDay(text);
      if ('problem' in read) return read;
      // People often change only the date, and leave the old weekday before it. Any other weekday has to fit.
      const [before = '', now = ''] = [original, read.value].map((value) => fieldText(name, value));
      const fits = [undefined, weekdayIn(before), weekdayIn(now)].includes(weekdayIn(text));
      return fits ? read : { problem: `Wochentag und Datum passen nicht zusammen. Das wäre ${now}.` };
    }
    case 'flag':
      return { value: text === fieldText(name, true) };
    case 'list': {
      const separator = listSeparator(original) === '\n' ? /\n/ : /[,;\n]/;
      const entries = text.split(separator).map((entry) => entry.trim());
      return { value: entries.filter((entry) => entry !== '') };
    }
    case 'address':
    case 'id':
    case 'text': {
      if (typeof original === 'number') return readNumber(kind, original, text, unit);
      // Models also send objects and lists as JSON text.
      if (typeof original === 'string' && /^\s*[[{]/.test(original) && parseJson(original)) {
        const read = readJson(original, text);
        return 'problem' in read ? read : { value: text };
      }
      // People write each recipient on a line of its own, also behind a comma. The address of a letter keeps its lines.
      if (kind === 'address' || (isRecipientRole(mailRole(name)) && text.includes('@'))) {
        return { value: text.trim().replace(/[\s,;]*\n[\s,;]*/g, ', ') };
      }
      // An agent may leave an amount to the person.
      if (!original && readArgument(name, 0).kind === 'amount') {
        return readNumber('amount', original, text, unit);
      }
      // Amounts also have names that say nothing of money, such as "deposit". The app would read "1.250" as 1.25.
      const typed = canBeMoney(String(original)) ? readAmount(text) : null;
      // The numbers of two invoices, such as "4711,4712", are no amount.
      const isAmount = typed?.unclearMark !== undefined || canBeMoney(text);
      return typed && isAmount && typed.digits !== text
        ? readNumber(kind, original, text, unit)
        : { value: text };
    }
    case 'rows':
    case 'nested':
      return readJson(fieldText(name, original), text);
  }
}

/** Reads JSON that a person has edited. An app would take their "1.250" for 1.25. */
function readJson(before: string, text: string): Read {
  const typedIn = (find: (json: string) => string[]) =>
    find(text).find((digits) => !find(before).includes(digits));
  const hasDecimalPoints = /"-?\d+\.\d\d"/.test(before);
  const german = typedIn(thousandsIn) ?? (hasDecimalPoints ? typedIn(decimalCommasIn) : undefined);
  if (german) {
    const digits = german.replaceAll('.', '').replace(',', '.');
    return { problem: `Schreib „${digits}“ statt „${german}“: Der Punkt steht hier für ein Komma.` };
  }
  const value = parseJson(text);
  const fits = Array.isArray(parseJson(before)) ? Array.isArray(value) : isRecord(value);
  return fits ? { value } : { problem: 'Das ist kein gültiges JSON.' };
}

/**
 * The text between the entries of a list in its field. An entry such as '"Meier, Ada" <ada@example.com>' contains a
 * comma, so each entry needs a line of its own.
 */
export function listSeparator(list: unknown): string {
  return Array.isArray(list) && list.some((entry) => /[,;]/.test(String(entry))) ? '\n' : ', ';
}

/** The values in JSON that people write for thousands, such as 1.250, but that an app reads as 1.25. */
function thousandsIn(json: string): string[] {
  const values = json.matchAll(/[:[,]\s*"?-?(\d{1,3}(?:\.\d{3})+)"?\s*(?=[,\]}])/g);
  return [...values].map(([, digits = '']) => digits);
}

/** The amounts in texts of JSON that people write like "900,50". An app that writes "950.00" may read only 900. */
function decimalCommasIn(json: string): string[] {
  return [...json.matchAll(/"(-?\d+,\d\d?)(?: ?€)?"/g)].map(([, digits = '']) => digits);
}

function readNumber(kind: ArgumentKind, original: unknown, text: string, unit: string | undefined): Read {
  const typed = readAmount(text);
  if (!typed) return { problem: 'Das ist keine Zahl. Schreib sie so: „1.250,50“.' };
  const before = readAmount(String(original));
  if (typed.currency && unit && typed.currency !== unit) {
    return { problem: `Dieser Betrag steht in ${unit}.` };
  }
  if (kind !== 'number') {
    if (typed.unclearMark === ',') {
      return { problem: 'Drei Stellen nach dem Komma sind nicht eindeutig. Schreib „1250“ oder „1,25“.' };
    }
    if (typed.size < 0 && !(before && before.size < 0)) return { problem: 'Schreib den Betrag ohne Minus.' };
  }
  // A person who types euros here, such as "12,50" or "900,-", would pay a hundredth of what they mean.
  const isInEuros = typed.digits.includes('.') || /\D$/.test(typed.number);
  if (unit === 'Cent' && isInEuros && !before?.digits.includes('.')) {
    return { problem: 'Dieser Betrag steht in Cent, also ohne Komma: „1250“ sind 12,50 €.' };
  }
  return { value: typeof original === 'string' ? (before?.write(typed) ?? typed.digits) : typed.size };
}

/** The first two letters of the weekday that a text names. */
function weekdayIn(text: string): string | undefined {
  return /(?:^|\s)(mo|di|mi|do|fr|sa|so)/i.exec(text)?.[1]?.toLowerCase();
}

function readDay(text: string): Read {
  const day = dayOf(text.trim());
  return day && isoMoment(day) ? { value: day } : { problem: 'Schreib den Tag so: „17.01.2031“.' };
}

const TIME_PROBLEM = 'Schreib Tag und Uhrzeit so: „17.01.2031, 09:00“.';

/** Reads a time in Berlin, and writes it like the original: with or without seconds, a zone and its colon. */
function readTime(original: string, text: string): Read {
  const [, dayText = '', hour = '', minute = '00'] =
    /^(.*?\d)(?:,\s*|\s+)(?:um\s+)?(\d{1,2})(?:(?:[:.]|\s*Uhr\s+)(\d\d))?(?:\s*Uhr)?$/i.exec(text.trim()) ??
    [];
  const day = dayOf(dayText);
  const wall = `${day}T${hour.padStart(2, '0')}:${minute}`;
  const moment = day ? parseIsoTime(wall) : null;
  if (!moment) return { problem: TIME_PROBLEM };

  const [, between = 'T', seconds = '', zone = ''] =
    /^\d{4}-\d\d-\d\d([T ])\d\d:\d\d((?::\d\d)?(?:[.,]\d+)?)(.*)$/i.exec(original) ?? [];
  const zeros = seconds.replace(/\d/g, '0');
  if (/^z$/i.test(zone)) {
    return { value: moment.toISOString().slice(0, 16).replace('T', between) + zeros + zone };
  }
  return { value: wall.replace('T', between) + zeros + (zone && offsetText(moment, zone.includes(':'))) };
}

/** Writes a time of day such as "14.30" or "14 Uhr" like the original. Any other text stays as it is. */
function clockLike(original: string, text: string): string {
  const [, hour, minute = '00'] =
    /^(?:um\s+)?([01]?\d|2[0-3])(?:(?:[:.]|\s*Uhr\s+)([0-5]\d))?(?:\s*Uhr)?$/i.exec(text.trim()) ?? [];
  const seconds = original.slice('09:00'.length).replace(/\d/g, '0');
  return hour === undefined ? text : `${hour.padStart(2, '0')}:${minute}${seconds}`;
}

function offsetText(moment: Date, hasColon: boolean): string {
  const hours = (berlin(moment).hour - moment.getUTCHours() + 24) % 24;
  return `+0${hours}${hasColon ? ':' : ''}00`;
}

const MONTHS = ['jan', 'feb', 'mär', 'apr', 'mai', 'jun', 'jul', 'aug', 'sep', 'okt', 'nov', 'dez'];

/** "Fr., 17.01.31" and "17. Januar 2031" as "2031-01-17". Leaves out the weekday. Null for any other text. */
function dayOf(text: string): string | null {
  const [, day = '', numeric, name = '', year = ''] =
    /^(?:[a-zäöü]+\.?,?\s+){0,2}(\d{1,2})\.\s?(?:(\d{1,2})\.|([a-zäöü]{3,9})\.?)\s?(\d{4}|\d\d)$/i.exec(
      text,
    ) ?? [];
  const month = numeric ?? String(MONTHS.indexOf(name.slice(0, 3).toLowerCase().replace('mae', 'mär')) + 1);
  if (day === '' || month === '0') return null;
  return `${year.padStart(4, '20')}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
}
