/** The title of the card on which a person decides a call of an app. */

import { canBeMoney } from '@norv/shared/amounts';
import {
  type ArgumentKind,
  type ArgumentLabel,
  argumentLabel,
  argumentWords,
  isNested,
  isRows,
  mainMember,
  PIECE_PRICE,
  readArgument,
  sumOfRows,
  unitsOf,
} from '@norv/shared/approvals/arguments';
import { type Fields, isRecord } from '@norv/shared/json';
import { fieldsOf, stable } from './text.ts';

/** The longest text that a title takes from an argument. */
const SUBJECT_PART_MAX = 160;
/** Line breaks, and marks that reverse the direction of writing, after which 950 would be shown as 059. */
const UNFIT = /[\n\u202A-\u202E\u2066-\u2069]/;
/** The most arguments of an object in which a title looks for its texts. */
const ARGUMENTS_MAX = 200;
/** The most entries of a list that a title names. Their number stands before them. */
const ENTRIES_MAX = 3;
/** The most objects within each other that a title looks into, as in `{ payment: { creditor: { name } } }`. */
const DEPTH_MAX = 3;
/**
 * The most objects within each other in which two calls are compared, as in
 * `{ body: { message: { toRecipients: [{ emailAddress: { address } }] } } }`.
 */
const COMPARED_DEPTH_MAX = 5;

/** The labels of arguments that say who gets something, the preferred one first. */
const PARTIES: readonly ArgumentLabel[] = ['Empfänger', 'An', 'Kunde', 'Lieferant'];

/** The labels of arguments that say what a payment is for. Their numbers are never sums. */
const PURPOSES: readonly ArgumentLabel[] = ['Verwendungszweck', 'Rechnung'];

/** Names for amounts that are only a part of what is paid. */
const PART_OF_SUM =
  /(?:^|_)(?:fees?|net|sub|tax|vat|mwst|shipping|discount)(?:_|$)|gebuehr|netto|steuer|versand|rabatt/;

/** Names for the account from which a person pays. Most payments share it, so a title prefers other accounts. */
const OWN_ACCOUNT =
  /^(?:from|source|sender|debtor|payer|von|absender|auftraggeber|quell)_?(?:account|iban|konto|id)/;

/** Orders often have the number of an article before its name. */
const ARTICLE_NUMBER = /^\d{5,}$/;

/** Returns "Cent" for an argument that the tool takes in cents. */
type UnitOf = (name: string) => string | undefined;

/**
 * The title of a call's card. It begins with what tells the call from others of the same tool, payee and sum or an
 * entry and its time, because lists and notifications cut its end. `place` is the app with its account and the tool.
 *
 * Each text is taken whole or not at all, because a part of a secret could not be masked any more.
 */
export function callTitle(input: unknown, place: string, unitOf: UnitOf = () => undefined): string {
  const fields = fieldsOf(input);
  const known = subjectOf(fields, {}, unitOf);
  if (known.length > 0) return `${known.join(' · ')} — ${place}`;
  const parts = partsOf(fields, unitsOf(fields), unitOf);
  const texts = parts.filter((part) => !needsLabel(part));
  const numbers = parts.filter(needsLabel);
  const list = listText(fields, unitsOf(fields), unitOf);
  if (texts.length + list.length > 0) {
    const shown = [...texts, ...numbers].slice(0, 3).map(partText);
    return `${[...shown, ...list].join(' · ')} — ${place}`;
  }
  const ids = numbers.slice(0, 2).map(({ text }) => text);
  return ids.length > 0 ? `${place} (${ids.join(', ')})` : place;
}

/**
 * Returns an argument that another call of the same tool does not have, or has with another value. Words are preferred
 * to numbers and ids, because a call's own id also differs and says nothing to people.
 */
export function differingArgument(input: unknown, other: unknown): string | undefined {
  const parts = differingParts(fieldsOf(input), fieldsOf(other));
  const part = parts.find((one) => !needsLabel(one)) ?? parts[0];
  return part && partText(part);
}

/**
 * Returns a title after a person has changed the call. Each part that was the text of an argument becomes its new text.
 */
export function changedTitle(title: string, before: unknown, after: unknown): string {
  const [old, now] = [fieldsOf(before), fieldsOf(after)];
  const textIn = (input: Fields, name: string) =>
    partsOf({ [name]: input[name] }, unitsOf(input), () => undefined)[0]?.text;
  const texts = new Map(Object.keys(old).map((name) => [textIn(old, name), textIn(now, name)]));
  return title
    .split(/( · | — )/)
    .map((part) => texts.get(part) ?? part)
    .join('');
}

function differingParts(record: Fields, other: Fields, depth = 0): Part[] {
  const units = unitsOf(record);
  const differing = Object.entries(record)
    .slice(0, ARGUMENTS_MAX)
    .filter(([name, value]) => stable(value) !== stable(other[name]));
  return differing.flatMap(([name, value]) => {
    const otherValue = other[name];
    const isDeep = depth === COMPARED_DEPTH_MAX;
    // Many mail servers take the recipients as a list of objects.
    if (!isDeep && isRows(value) && isRows(otherValue)) {
      return value.flatMap((row, at) => differingParts(row, otherValue[at] ?? {}, depth + 1));
    }
    return !isDeep && isRecord(value) && isRecord(otherValue)
      ? differingParts(value, otherValue, depth + 1)
      : partsOf({ [name]: value }, units, () => undefined);
  });
}

/** The first list of objects in a record: their number and the first text of each. Empty if they have no texts. */
function listText(record: Fields, units: Fields, unitOf: UnitOf): string[] {
  const rows = Object.values(record).find(isRows) ?? [];
  const texts = rows
    .slice(0, ENTRIES_MAX)
    .flatMap((row) => partsOf(row, units, unitOf).find((part) => !needsLabel(part))?.text ?? []);
  if (rows.length < 2 || texts.length === 0) return texts;
  return [`${rows.length} Einträge: ${texts.join(', ')}${rows.length > ENTRIES_MAX ? ' …' : ''}`];
}

/** Numbers and ids say nothing without the names of their arguments. */
function needsLabel({ kind }: Part): boolean {
  return kind === 'number' || kind === 'id';
}

function partText(part: Part): string {
  return needsLabel(part) ? `${part.label} ${part.text}` : part.text;
}

/**
 * The texts that say what a call is about: the person who gets something or the title of an entry, the sum, the time,
 * and one more text that tells the call from similar ones. Empty if the arguments have none of these. `outer` are the
 * currencies and time zones of the objects around `record`.
 */
function subjectOf(record: Fields, outer: Fields, unitOf: UnitOf, depth = 0): string[] {
  const units = unitsOf(record, outer);
  const parts = partsOf(record, units, unitOf);
  const labelled = (...labels: ArgumentLabel[]) =>
    labels.flatMap((label) => parts.filter((part) => part.label === label));
  const named = (...labels: ArgumentLabel[]) =>
    labelled(...labels).find(({ kind }) => !['id', 'day', 'time'].includes(kind))?.text;
  const ofKind = (...kinds: ArgumentKind[]) =>
    kinds.flatMap((kind) => parts.filter((part) => part.kind === kind)).map(({ text }) => text);

  const party = named(...PARTIES);
  const title = named('Titel', 'Betreff', 'Name');
  const quantity = quantityOf(parts);
  const number = party && parts.find((part) => isNumber(part) && part.label !== 'Menge')?.text;
  const sum =
    sumOf(parts) ?? ([quantity && partText(quantity), number].filter(Boolean).join(' · ') || undefined);
  const time = timeOf(parts);
  const entries = depth < DEPTH_MAX ? entriesOf(record, units, unitOf, depth, sum) : [];
  if (!party && !title && !sum && !time) return entries;

  const others = ofKind('text', 'list', ...(sum ? [] : (['number'] as const)));
  const list = (entries.length > 0 ? entries : listText(record, units, unitOf)).join(' · ');
  const lead = [party, title, list, ...others, ...ofKind('address', 'id')].find(Boolean);
  const purpose = labelled(...PURPOSES)[0]?.text;
  const message = named('Nachricht', 'Text');
  const more = [list, sum && purpose, title, message, ...others].find(
    (text) => text && text !== lead && text !== sum,
  );
  return [lead, sum, time, more].flatMap((text) => text || []);
}

/**
 * The subject of the objects within a call. A call can have a list of payments, or a single object that holds all of
 * its arguments. The sum of a list comes first, unless it is the `sum` that the title has anyway.
 */
function entriesOf(
  record: Fields,
  units: Fields,
  unitOf: UnitOf,
  depth: number,
  sum: string | undefined,
): string[] {
  for (const value of Object.values(record)) {
    // An object with a name is an argument, and not an entry.
    const records = Array.isArray(value) ? value.filter(isRecord) : [value].filter(isUnnamed);
    const [first = [], ...more] = records
      .slice(0, ENTRIES_MAX)
      .map((entry) => subjectOf(entry, units, unitOf, depth + 1));
    if (first.length === 0) continue;
    if (more.length === 0) return first;
    const named = [first, ...more].map((subject) => subject.slice(0, 2).join(' ')).join(', ');
    const total = isRows(value) ? sumOfRows(value, units, unitOf) : undefined;
    const number =
      total && total !== sum ? `${total} in ${records.length} Einträgen` : `${records.length} Einträge`;
    return [`${number}: ${named}${records.length > ENTRIES_MAX ? ' …' : ''}`];
  }
  return [];
}

function isUnnamed(value: unknown): value is Fields {
  return isRecord(value) && value.name === undefined && !mainMember(value);
}

interface Part {
  label: string;
  kind: ArgumentKind;
  /** The text with its unit. */
  text: string;
}

/** The arguments that a title can name. Currencies and time zones stand behind their amounts and times. */
function partsOf(record: Fields, units: Fields, unitOf: UnitOf): Part[] {
  const saysLittle = ([name, value]: [string, unknown]) =>
    Number(
      OWN_ACCOUNT.test(argumentWords(name)) || (typeof value === 'string' && ARTICLE_NUMBER.test(value)),
    );
  const first = Object.entries(record).slice(0, ARGUMENTS_MAX);
  first.sort((one, other) => saysLittle(one) - saysLittle(other));
  return first.flatMap(([name, value]) => {
    // An object can be a payee with a name and an account, or an amount with its currency. A number is read without the
    // currency, because it could be in cents.
    const inner =
      isRecord(value) && !mainMember(value) ? (value.value ?? value.amount ?? value.name) : undefined;
    if (isNested(inner ?? value) || Object.hasOwn(units, name)) return [];
    const read = inner === undefined ? readArgument(name, value, units) : readArgument(name, inner);
    if (read.kind === 'flag') return [];
    const unit = read.kind === 'amount' ? (unitOf(name) ?? read.unit) : read.unit;
    const isLong = Array.isArray(value) && value.length > 2;
    const shown = isLong ? `${value[0]} und ${value.length - 1} weitere` : read.text.trim();
    const text = unit ? `${shown} ${unit}` : shown;
    if (text === '' || text.length > SUBJECT_PART_MAX || UNFIT.test(text)) return [];
    return [{ label: argumentLabel(name), kind: read.kind, text }];
  });
}

/**
 * The total, or else the amount that is most likely what is paid in the end. The price of a piece has the quantity before
 * it, as in "14 × 18,50", because people would take it for the sum.
 */
function sumOf(parts: readonly Part[]): string | undefined {
  const amounts = parts.filter((part) => part.kind === 'amount' && !isPurpose(part));
  const rank = ({ label }: Part) => {
    if (label === 'Summe' || label === 'Betrag') return label === 'Summe' ? 0 : 1;
    return PART_OF_SUM.test(argumentWords(label)) ? 3 : 2;
  };
  const [sum] = amounts.sort((one, other) => rank(one) - rank(other));
  const isPiece = sum && sum.label !== 'Summe' && PIECE_PRICE.test(argumentWords(sum.label));
  const quantity = isPiece ? quantityOf(parts)?.text : undefined;
  return quantity && quantity !== '1' ? `${quantity} × ${sum?.text}` : sum?.text;
}

function quantityOf(parts: readonly Part[]): Part | undefined {
  return parts.find(({ label }) => label === 'Menge');
}

/** Whether an argument could be a sum although its name does not say so. Beside a payee it counts as one. */
function isNumber(part: Part): boolean {
  return !isPurpose(part) && (part.kind === 'number' || (part.kind === 'text' && canBeMoney(part.text)));
}

function isPurpose({ label }: Part): boolean {
  return PURPOSES.some((purpose) => purpose === label);
}

/** The time of an entry, or its beginning. A day and a time of day can be two arguments. */
function timeOf(parts: readonly Part[]): string | undefined {
  const times = parts.filter(({ kind, label }) => (kind === 'time' || kind === 'day') && label !== 'Ende');
  const clock = times.find(({ text }) => /^\d{1,2}:/.test(text));
  const [first = clock] = times.filter((part) => part !== clock);
  return first?.kind === 'day' && clock ? `${first.text}, ${clock.text}` : first?.text;
}
