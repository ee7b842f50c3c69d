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
  unitsOf,
} from '@norv/shared/approvals/arguments';
import { isRecipientRole, mailArguments, mailRole } from '@norv/shared/approvals/mail-arguments';
import { type Quote, type QuoteOptions, quotesOf } from '@norv/shared/approvals/quotes';
import { berlin, parseIsoTime } from '@norv/shared/berlin-time';
import { fields, isRecord, parseJson } from '@norv/shared/json';
import type { Preview } from '@norv/shared/records/approval';
import { counted } from '@norv/shared/text';

export type ActionInput = Record<string, unknown>;

/** The texts that a person has typed, by argument. Arguments without an entry are unchanged. */
export type TypedFields = Readonly<Record<string, string>>;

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
  return centsOf(preview, name) ?? readArgument(name, input[name], unitsOf(input, unitsOf(outer))).unit;
}

/**
 * The amount that a number of cents makes, such as "12,50 €" for 1250. Undefined for a number with decimals, which is
 * hardly in cents.
 */
export function sumOfCents(input: ActionInput, name: string, outer: ActionInput = {}): string | undefined {
  const { digits = '.' } = readAmount(String(mainValue(input[name]))) ?? {};
  if (digits.includes('.')) return undefined;
  // Some names, such as "amount_minor", do not say that this is money.
  const { unit = '€' } = readArgument('amount', mainValue(input[name]), unitsOf(input, unitsOf(outer)));
  return `${readArgument('amount', Number(digits) / 100).text} ${unit}`;
}

/** "Cent" if the card says that the tool takes amounts of this name in cents, also in a list. */
export function centsOf(preview: Preview | undefined, name: string): 'Cent' | undefined {
  const fields = preview?.kind === 'fields' ? preview.fields : [];
  const isInCents = fields.some((field) =>
    field.name === name ? field.unit === 'Cent' : field.inCents?.includes(name),
  );
  return isInCents ? 'Cent' : undefined;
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

/** Returns the typed texts after a person has typed another `text` into the field of an argument. */
export function withText(typed: TypedFields, original: ActionInput, name: string, text: string): TypedFields {
  const { [name]: _before, ...others } = typed;
  return text === fieldText(name, original[name]) ? others : { ...others, [name]: text };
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
  preview?: Preview,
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
        ? readRows(before, typedRows(before, text), preview, original)
        : readField(name, before, text, unitOf(preview, original, name, outer));
    if ('problem' in read) problems[name] = read.problem;
    else input.set(name, read.value);
  }
  if (preview?.kind === 'mail' && !outer) {
    const bodies = mailArguments([...input.keys()], 'body');
    const html = bodies.find((name) => /html/i.test(name) && !(name in typed) && input.get(name));
    // Mail programs show the HTML version, so nobody would read what was changed only in the plain text.
    if (html && bodies.some((name) => name in typed)) {
      problems[html] = 'Empfänger lesen meist diese Fassung. Ändere sie auch, oder leere das Feld.';
    }
  }
  return { input: Object.fromEntries(input), problems };
}

/** Whether a value is a time of day as programs write it, such as "09:00". */
function isClock(value: unknown): value is string {
  return typeof value === 'string' && /^(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d)?$/.test(value);
}

/** The most numbers, days and times that are named one by one. */
const UNCHANGED_MAX = 8;
/** Names of arguments that say what a number counts, such as "unit" and "Mengeneinheit". */
const UNIT_NAME = /(?:^|_)(?:unit|uom)$|einheit$/;

/**
 * Names the numbers, days and times that stay as they were after a person has changed another one or a list, such as
 * "Summe 357 €". Any of them may depend on the change, and only people can know. In a mail or an announcement, only what
 * contradicts the change is named. Empty if there are none.
 */
export function unchangedBeside(original: ActionInput, input: ActionInput, preview: Preview): string {
  if (preview.kind === 'mail') {
    const isText = (name: string) => ['subject', 'body'].includes(mailRole(name) ?? '');
    return replacedElsewhere(original, input, Object.keys(original).filter(isText));
  }
  if (preview.kind === 'text') return replacedElsewhere(original, input, Object.keys(original));
  if (preview.kind !== 'fields') return '';
  // The same units for both, because the currency beside a number could also be that of one that was added.
  const unit = (name: string) => unitOf(preview, original, name);
  // A note often repeats the number of another field, such as the quantity. Some models send numbers as text.
  const numbers = [original, input]
    .flatMap(Object.values)
    .filter((value) => /^\d+(?:\.\d+)?$/.test(String(value)))
    .map(Number);
  const fieldNumbers = new Set(numbers.flatMap((number) => [String(number), number.toLocaleString('de-DE')]));
  const quantities = quantitiesIn(withoutCommonRows(original, input), unit, fieldNumbers);
  const changed = quantitiesIn(withoutCommonRows(input, original), unit, fieldNumbers);
  const unchanged = quantities.filter((quantity) => {
    const at = changed.indexOf(quantity);
    return at >= 0 && changed.splice(at, 1);
  });
  // The text of a list of objects says only how many they are, and a unit has no number at all.
  const isListOrUnitChanged = Object.entries(original).some(
    ([name, value]) =>
      (Array.isArray(value) || UNIT_NAME.test(argumentWords(name))) && String(value) !== String(input[name]),
  );
  if (changed.length === 0 && unchanged.length === quantities.length && !isListOrUnitChanged) return '';
  const more = unchanged.length - UNCHANGED_MAX;
  return (
    unchanged.slice(0, UNCHANGED_MAX).join(', ') +
    (more > 0 ? ` und ${counted(more, 'weitere Angabe', 'weitere Angaben')}` : '')
  );
}

/**
 * Names the numbers, days and times that a person has replaced in one of these texts but not in another, such as
 * "Betreff 12. Mai" in a mail. The rest of the texts does not depend on the change.
 */
function replacedElsewhere(original: ActionInput, input: ActionInput, names: readonly string[]): string {
  const foundIn = (version: ActionInput, name: string) =>
    new Set(String(version[name]).match(QUANTITY_IN_TEXT));
  const replaced = new Set<string>();
  for (const name of names) {
    const kept = foundIn(input, name);
    for (const found of foundIn(original, name)) if (!kept.has(found)) replaced.add(found);
  }
  return names
    .flatMap((name) => [...foundIn(input, name)].map((found) => ({ label: argumentLabel(name), found })))
    .filter(({ found }) => replaced.has(found))
    .map(({ label, found }) => `${label} ${found}`)
    .join(', ');
}

/** Leaves out the entries of changed lists that another version has, too. Payments do not depend on each other. */
function withoutCommonRows(input: ActionInput, other: ActionInput): ActionInput {
  const entries = Object.entries(input).map(([name, value]) => {
    const others = other[name];
    if (value === others || !isRows(value) || !Array.isArray(others)) return [name, value];
    return [name, value.filter((row) => !others.includes(row))];
  });
  return Object.fromEntries(entries);
}

/** The sums, days and times in a text, such as "1.250,00 €", "3. Mai", "Montag" and "9 Uhr". */
const IN_TEXT =
  /(?:Mon|Diens|Donners|Frei|Sams|Sonn)tag|Mittwoch|\d[\d.]{0,12},\d\d(?:\s?€)?|\d[\d.]{0,12}\s?(?:€|(?:EUR|Euro|CHF|Franken)\b)|\d\d?\.\s?(?:\d\d?\.(?:\d{2,4})?|(?:Jan|Feb|Mär|Apr|Mai|Jun|Jul|Aug|Sep|Okt|Nov|Dez)\p{L}*)|\d\d?(?::\d\d|\s?Uhr)/gu;
/** Finds the days, times and sums of `IN_TEXT`, and all other numbers, such as "40" in the text "Menge: 40" of an order. */
const QUANTITY_IN_TEXT = new RegExp(`${IN_TEXT.source}|\\d+(?:\\.\\d{3})*`, 'gu');

/**
 * The numbers, days and times with the labels of their fields, also those in words such as "3 Nächte" and in longer
 * texts. Of the plain numbers in longer texts, only `fieldNumbers` are named. Totals come first.
 */
function quantitiesIn(
  input: ActionInput,
  unitOf: QuoteOptions['unitOf'],
  fieldNumbers: ReadonlySet<string>,
): string[] {
  const inText = (text: string) =>
    (text.match(QUANTITY_IN_TEXT) ?? []).filter((found) => fieldNumbers.has(found) || found.match(IN_TEXT));
  const values = Object.entries(input).map(([name, value]) => [name, withoutJsonText(value)]);
  const depth = ({ name }: Quote) => name.split(' ').length;
  return quotesOf(Object.fromEntries(values), { lists: 'whole', isAnyLength: true, unitOf })
    .filter(({ kind }) => kind !== 'id' && kind !== 'address')
    .sort((one, other) => depth(one) - depth(other))
    .flatMap(({ kind, label, value }) => {
      const isQuantity = kind === 'day' || kind === 'time' || /^\P{L}*\d.{0,60}$/u.test(value);
      return (isQuantity ? [value] : inText(value)).map((found) => `${label} ${found}`);
    });
}

/** Models also send objects and lists as JSON text. */
function withoutJsonText(value: unknown): unknown {
  return typeof value === 'string' && /^\s*[[{]/.test(value) ? (parseJson(value) ?? value) : value;
}

/** The text that stands in the field of an argument before anybody types. */
export function fieldText(name: string, value: unknown): string {
  const { kind, text } = readArgument(name, value);
  return kind === 'list' && Array.isArray(value) ? value.join(listSeparator(value)) : text;
}

type Read = { value: unknown } | { problem: string };

function readRows(
  list: readonly ActionInput[],
  rows: TypedRows,
  preview: Preview | undefined,
  outer: ActionInput,
): Read {
  const edits = list.flatMap((row, index) => {
    const typed = rows[index];
    return typed ? [{ row, typed, ...editedInput(row, typed, preview, outer) }] : [];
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
      const read = kind === 'time' ? readTime(String(original), text) : readDay(String(original), text);
      if ('problem' in read) return read;
      // People often change only the date, and leave the old weekday before it. Any other weekday has to fit.
      const [before = '', now = ''] = [original, read.value].map((value) => fieldText(name, value));
      const fits = [undefined, weekdayIn(before), weekdayIn(now)].includes(weekdayIn(text));
      return fits ? read : { problem: `Wochentag und Datum passen nicht zusammen. Das wäre ${now}.` };
    }
    case 'flag':
      return { value: text === fieldText(name, true) };
    case 'list':
      return readList(name, Array.isArray(original) ? original : [], text);
    case 'address':
    case 'id':
    case 'text': {
      if (typeof original === 'number') return readNumber(kind, original, text, unit);
      if (withoutJsonText(original) !== original) {
        const read = readJson(String(original), text);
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

/** Reads a list of texts. A comma also separates entries, but not before a digit, where it belongs to an amount. */
function readList(name: string, original: readonly unknown[], text: string): Read {
  const separator = text.includes('@') ? /[,;\n]/ : /[;\n]|,(?!\d)/;
  const entries = text
    .split(listSeparator(original) === '\n' ? '\n' : separator)
    .map((entry) => entry.trim())
    .filter((entry) => entry !== '' || original.includes(''));
  // An entry that the person has added is written like the others, but not in the row of a table.
  const kinds = new Set(original.map((entry) => readArgument(name, entry).kind));
  const usual = kinds.size === 1 ? original[0] : '';
  const reads = entries.map((entry, at) => {
    const before = original[at] ?? usual;
    return entry === before ? { value: entry } : readField(name, before, entry, undefined);
  });
  return (
    reads.find((read) => 'problem' in read) ?? {
      value: reads.flatMap((read) => ('value' in read ? read.value : [])),
    }
  );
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
  // A call without a currency passes on only the number, and the app takes it for its own currency, mostly euros.
  const known = unit ?? before?.currency;
  if (typed.currency && typed.currency !== (known ?? '€')) {
    const problem = `„${typed.currency}“ kommt hier nicht mit an. Schreib nur die Zahl, umgerechnet.`;
    return { problem: known ? `Dieser Betrag steht in ${known}.` : problem };
  }
  if (kind !== 'number') {
    if (typed.unclearMark === ',') {
      return { problem: 'Drei Stellen nach dem Komma sind nicht eindeutig. Schreib „1250“ oder „1,25“.' };
    }
    if (typed.size < 0 && !(before && before.size < 0)) return { problem: 'Schreib den Betrag ohne Minus.' };
    // The field of an amount shows "12.500". If a person removes or adds a zero there, the point still stands for
    // thousands.
    const hadThousands = kind === 'amount' && before !== null && Math.abs(before.size) >= 1000;
    if (hadThousands && /^\D?\d{1,3}\.(?!\d{3}$)\d+$/.test(typed.number)) {
      return { problem: 'Der Punkt ist hier nicht eindeutig. Schreib „1250“ oder „12,50“.' };
    }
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

function readDay(original: string, text: string): Read {
  const day = dayOf(original, text.trim());
  return day && isoMoment(day) ? { value: day } : { problem: 'Schreib den Tag so: „17.01.2031“.' };
}

const TIME_PROBLEM = 'Schreib Tag und Uhrzeit so: „17.01.2031, 09:00“.';

/** Reads a time in Berlin, and writes it like the original: with or without seconds, a zone and its colon. */
function readTime(original: string, text: string): Read {
  const [, dayText = '', hour = '', minute = '00'] =
    /^(.*?\S)(?:,\s*|\s+)(?:um\s+)?(\d{1,2})(?:(?:[:.]|\s*Uhr\s+)(\d\d))?(?:\s*Uhr)?$/i.exec(text.trim()) ??
    [];
  const day = dayOf(original, dayText);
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

/**
 * "Fr., 17.01.31" and "17. Januar 2031" as "2031-01-17". Leaves out the weekday. Without a year, it is the day nearest to
 * the original one. Null for any other text, and if that nearest day has passed while the original one has not: in January,
 * "31.12." can mean the last year or this one.
 */
function dayOf(original: string, text: string): string | null {
  // The field of a list shows days as the app writes them.
  if (/^\d{4}-\d\d-\d\d$/.test(text)) return text;
  const [, day = '', numeric, name = '', year] =
    /^(?:[a-zäöü]+\.?,?\s+){0,2}(\d{1,2})\.\s?(?:(\d{1,2})\.|([a-zäöü]{3,9})\.?)\s?(\d{4}|\d\d)?$/i.exec(
      text,
    ) ?? [];
  const month = numeric ?? String(MONTHS.indexOf(name.slice(0, 3).toLowerCase().replace('mae', 'mär')) + 1);
  if (day === '' || month === '0') return null;
  const inYear = (number: number | string) =>
    `${String(number).padStart(4, '20')}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  if (year) return inYear(year);

  const before = berlin(isoMoment(original) ?? Date.now());
  // A 29 February counts in each year, so that it is refused instead of read as a day of another year.
  const distance = (number: number) =>
    Math.abs(Date.UTC(number, Number(month) - 1, Number(day)) - Date.parse(before.date));
  const [nearest = before.year] = [before.year - 1, before.year, before.year + 1].sort(
    (one, other) => distance(one) - distance(other),
  );
  const today = berlin(Date.now()).date;
  return inYear(nearest) < today && before.date >= today ? null : inYear(nearest);
}
