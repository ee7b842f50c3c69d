/** The arguments of a tool call as people read them: German names, amounts and times. */

import { messageTimeText, parseIsoTime } from '../berlin-time.ts';
import { isRecord } from '../json.ts';

/**
 * The kind of an argument, by its value and by its name: a tool's schema says too little, and some tools take amounts
 * as text. A "day" is a date without a time, and everything that has a structure of its own is "nested".
 */
export type ArgumentKind = 'amount' | 'number' | 'time' | 'day' | 'flag' | 'text' | 'list' | 'nested';

const AMOUNT_NAME =
  /(?:^|[^a-z])(?:amounts?|sum|total|prices?|fees?|costs?|unitprice|[a-z]*(?:betrag|betraege|summe|preis|gebuehr|kosten|miete|gehalt|lohn|honorar))(?:$|[^a-z])/;
/**
 * An amount as programs write it, also with "€" or "EUR". With three digits behind the point it could also be a
 * thousand.
 */
const AMOUNT_TEXT = /^(?:0|[1-9]\d*|[1-9]\d{0,2}(?:\.\d{3})+(?=,))(?:[.,]\d{1,2})?(?:\s?(?:€|EUR))?$/;
const DAY = /^\d{4}-\d\d-\d\d$/;

export function argumentKind(name: string, value: unknown): ArgumentKind {
  switch (typeof value) {
    case 'number':
      return isAmountName(name) ? 'amount' : 'number';
    case 'boolean':
      return 'flag';
    case 'string':
      if (isAmountName(name) && isAmountText(value)) return 'amount';
      if (DAY.test(value) && parseIsoTime(`${value}T12:00`)) return 'day';
      return parseIsoTime(value) ? 'time' : 'text';
    default:
      if (value === null || value === undefined) return 'text';
      if (isMoney(value)) return argumentKind(name, value.value) === 'amount' ? 'amount' : 'nested';
      return Array.isArray(value) && value.every((entry) => typeof entry === 'string') ? 'list' : 'nested';
  }
}

/** "1.250,50" for an amount, "Fr., 17.01.31, 09:00" in Berlin for a time, and other texts as they are. */
export function argumentText(name: string, value: unknown): string {
  switch (argumentKind(name, value)) {
    case 'amount':
      return numberText(String(isMoney(value) ? value.value : value), true);
    case 'number':
      return numberText(String(value), false);
    case 'time':
      return timeText(String(value));
    case 'day':
      return timeText(`${value}T12:00`).split(', ').slice(0, 2).join(', ');
    case 'flag':
      return value ? 'Ja' : 'Nein';
    case 'list':
      return Array.isArray(value) ? value.join(', ') : '';
    case 'text':
      return String(value ?? '');
    case 'nested':
      return JSON.stringify(value, null, 2);
  }
}

/**
 * Whether this is a sum beside its currency, as many payment services take it. A number could also be in cents.
 */
export function isMoney(value: unknown): value is { value: string; currency: string } {
  return (
    isRecord(value) &&
    Object.keys(value).sort().join() === 'currency,value' &&
    typeof value.value === 'string' &&
    typeof value.currency === 'string'
  );
}

function timeText(iso: string): string {
  const time = parseIsoTime(iso);
  return time ? messageTimeText(time) : iso;
}

/** Writes a number with a decimal comma. Amounts also get points between thousands and at least two decimals, if any. */
function numberText(digits: string, isAmount: boolean): string {
  const [, sign = '', whole = '', decimals, currency = ''] =
    /^(-?)(\d+)(?:[.,](\d+))?(\s?(?:€|EUR))?$/.exec(digits) ?? [];
  if (whole === '') return digits;
  const ending = decimals === undefined ? '' : `,${isAmount ? decimals.padEnd(2, '0') : decimals}`;
  return sign + (isAmount ? wholeText(whole) : whole) + ending + currency;
}

function wholeText(whole: string): string {
  return whole.replace(/\B(?=(\d{3})+$)/g, '.');
}

/** Whether a text is written like an amount of money. Other numbers, such as a quantity, can look the same. */
export function isAmountText(value: unknown): value is string {
  return typeof value === 'string' && AMOUNT_TEXT.test(value);
}

/** Whether an argument of this name is a sum of money, in whatever form. */
export function isAmountName(name: string): boolean {
  return AMOUNT_NAME.test(argumentWords(name));
}

/** An argument's name without case and separators: "thread_id" and "threadId" are the same. */
export function plainArgument(name: string): string {
  return argumentWords(name).replace(/[_-]/g, '');
}

/** The words of an argument's name: "unitPrice_EUR" becomes "unit_price_eur". */
export function argumentWords(name: string): string {
  return name
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .toLowerCase()
    .replace(/ä/g, 'ae')
    .replace(/ö/g, 'oe')
    .replace(/ü/g, 'ue');
}

/** The German words for common arguments, by their names in lower case and without "_" and "-". */
const LABELS: Readonly<Record<string, string>> = {
  amount: 'Betrag',
  betrag: 'Betrag',
  sum: 'Summe',
  summe: 'Summe',
  total: 'Summe',
  price: 'Preis',
  preis: 'Preis',
  currency: 'Währung',
  waehrung: 'Währung',
  quantity: 'Menge',
  menge: 'Menge',
  iban: 'IBAN',
  bic: 'BIC',
  payee: 'Empfänger',
  recipient: 'Empfänger',
  recipients: 'Empfänger',
  beneficiary: 'Empfänger',
  creditor: 'Empfänger',
  empfaenger: 'Empfänger',
  purpose: 'Verwendungszweck',
  verwendungszweck: 'Verwendungszweck',
  reference: 'Verwendungszweck',
  to: 'An',
  an: 'An',
  cc: 'Cc',
  bcc: 'Bcc',
  subject: 'Betreff',
  betreff: 'Betreff',
  body: 'Text',
  text: 'Text',
  message: 'Nachricht',
  nachricht: 'Nachricht',
  content: 'Inhalt',
  title: 'Titel',
  titel: 'Titel',
  summary: 'Titel',
  description: 'Beschreibung',
  beschreibung: 'Beschreibung',
  name: 'Name',
  start: 'Beginn',
  starttime: 'Beginn',
  startdate: 'Beginn',
  beginn: 'Beginn',
  end: 'Ende',
  endtime: 'Ende',
  enddate: 'Ende',
  ende: 'Ende',
  date: 'Datum',
  datum: 'Datum',
  due: 'Fällig',
  duedate: 'Fällig',
  location: 'Ort',
  ort: 'Ort',
  attendees: 'Teilnehmer',
  email: 'E-Mail',
  phone: 'Telefon',
};

/** The name of an argument for people: the German word, or else the tool's own name. */
export function argumentLabel(name: string): string {
  const plain = plainArgument(name);
  return Object.hasOwn(LABELS, plain) ? (LABELS[plain] ?? name) : name;
}
