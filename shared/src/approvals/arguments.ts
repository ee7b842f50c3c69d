/**
 * The arguments of a tool call as people read them. The title of a card, the card and its editor all ask here.
 *
 * The form of a value decides, because a tool's schema says too little and tools have any names for their arguments.
 * The name counts only where the form leaves open what it is, as for 950.
 */

import { canBeMoney, currencyText, readAmount } from '../amounts.ts';
import { berlin, hasOffset, messageTimeText, parseIsoTime } from '../berlin-time.ts';
import { type Fields, fields, isRecord } from '../json.ts';
import { lazily } from '../lazily.ts';

/**
 * A "day" is a date without a time. An "address" is one of a person, a page or a bank account, and an "id" says nothing
 * to people. "rows" are several objects, such as payments, whose members are read like arguments. Everything else that
 * has a structure of its own is "nested".
 */
export type ArgumentKind =
  'amount' | 'number' | 'time' | 'day' | 'flag' | 'address' | 'id' | 'text' | 'list' | 'rows' | 'nested';

export interface ReadArgument {
  kind: ArgumentKind;
  /** "1.250,50" for an amount, "Fr., 17.01.31, 09:00" for a time, and other texts as they are. */
  text: string;
  /**
   * The currency of an amount. Of a time, the place whose clock it is, if the call names a time zone in which the
   * clocks show another time than in Berlin.
   */
  unit?: string;
}

/** Reads an argument. `units` are the currencies and time zones that stand beside it, as `unitsOf` returns them. */
export function readArgument(name: string, value: unknown, units: Fields = {}): ReadArgument {
  switch (typeof value) {
    case 'number':
      if (isAmountName(name)) return amount(numberText(value, true), currencyOf(name, units));
      return { kind: isIdName(name) ? 'id' : 'number', text: numberText(value, false) };
    case 'boolean':
      return { kind: 'flag', text: value ? 'Ja' : 'Nein' };
    case 'string':
      return readText(name, value, units);
    default: {
      if (value === null || value === undefined) return { kind: 'text', text: '' };
      const member = mainMember(value);
      if (member) return readArgument(name, fields(value)[member], unitsOf(fields(value), units));
      if (isTextList(value)) return { kind: 'list', text: value.join(', ') };
      return { kind: isRows(value) ? 'rows' : 'nested', text: jsonText(value) };
    }
  }
}

/** The most objects that are shown one by one. */
const ROWS_MAX = 500;

export function isRows(value: unknown): value is Fields[] {
  return Array.isArray(value) && value.length > 0 && value.length <= ROWS_MAX && value.every(isRecord);
}

/** Whether an argument is "rows" or "nested", without writing it as text, which takes long for large ones. */
export function isNested(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !mainMember(value) && !isTextList(value);
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((entry) => typeof entry === 'string');
}

/** Writes a value as indented JSON, for people to read. */
export function jsonText(value: unknown): string {
  try {
    return JSON.stringify(value, null, 2) ?? '';
  } catch {
    return 'zu tief verschachtelt';
  }
}

/** The longest name of a currency or a time zone. */
const UNIT_MAX = 60;
/** The most currencies and time zones that one object can name, because each amount and each time searches them all. */
const UNITS_MAX = 8;

/**
 * The arguments in a record that only name the currency or the time zone of its other arguments. `outer` are those of
 * the record around it, which also count inside.
 */
export function unitsOf(record: Fields, outer: Fields = {}): Fields {
  const own = Object.entries(record).filter(
    ([name, value]) => typeof value === 'string' && value.length <= UNIT_MAX && isUnitName(name),
  );
  return own.length > 0 ? { ...outer, ...Object.fromEntries(own.slice(0, UNITS_MAX)) } : outer;
}

const AMOUNTS = ['value', 'amount'];
const TIMES = ['dateTime', 'date'];

/**
 * The member with the amount or the time, if an object has nothing else but the currency or the time zone. Many payment
 * services and calendars take such objects. Undefined for an amount that is a number, because it could be in cents.
 */
export function mainMember(value: unknown): string | undefined {
  if (!isRecord(value)) return undefined;
  const { currency, timeZone, ...others } = value;
  const [member, ...more] = Object.keys(others);
  const text = others[member ?? ''];
  if (member === undefined || more.length > 0 || typeof text !== 'string') return undefined;
  const isAmount = AMOUNTS.includes(member) && typeof currency === 'string' && canBeMoney(text);
  const isTime = TIMES.includes(member) && currency === undefined && isoMoment(text) !== null;
  return (isAmount && timeZone === undefined) || isTime ? member : undefined;
}

/** The amount or the time in such an object. Any other value is returned as it is. */
export function mainValue(value: unknown): unknown {
  const member = mainMember(value);
  return member === undefined ? value : fields(value)[member];
}

const DAY = /^\d{4}-\d\d-\d\d$/;
const WRITTEN_DAY = /^\d{1,2}\.\d{1,2}\.(?:\d{4}|\d\d)$/;
const WRITTEN_TIME = /^(?:\d{1,2}\.\d{1,2}\.(?:\d{4}|\d\d),? (?:um )?)?\d{1,2}:\d\d(?::\d\d)?(?: Uhr)?$/;
const ADDRESS = [
  /^[^\s@]+@[^\s@]+\.[^\s@]+$|^[^@]*<[^\s@]+@[^\s@]+>$/,
  /^https?:\/\/\S+$/i,
  /^(?:\+|0)\d[\d\s()/-]{5,}$/,
  /^[A-Z]{2}\d{2}(?: ?[A-Z\d]){11,30}$/,
];
const ID = /^(?=.*\d)(?=.*[a-z])[\w-]{12,}$/i;
const ID_NAME = /(?:^|_)(?:u?uid|ids?|nr|number|key|hash|token)$|nummer$/;
/** The longest text in which days, amounts, addresses and ids are recognised. */
const SHORT_MAX = 300;

function readText(name: string, text: string, units: Fields): ReadArgument {
  if (text.length > SHORT_MAX) return { kind: 'text', text };
  const day = DAY.test(text) ? isoMoment(text) : null;
  if (day) return { kind: 'day', text: messageTimeText(day).split(', ').slice(0, 2).join(', ') };
  if (WRITTEN_DAY.test(text)) return { kind: 'day', text };
  const time = parseIsoTime(text);
  if (time || WRITTEN_TIME.test(text)) {
    const named = placeOf(time ?? new Date(), name, units);
    // With an offset, the text shows the time in Berlin, although the call names the zone of another place.
    const place = named && hasOffset(text) ? 'Ortszeit Berlin' : named;
    return { kind: 'time', text: time ? messageTimeText(time) : text, ...(place && { unit: place }) };
  }
  const written = readAmount(text);
  if (written && (written.isMoney === 'surely' || isAmountName(name))) {
    return amount(groupedText(written.digits), written.currency ?? currencyOf(name, units));
  }
  if (ADDRESS.some((form) => form.test(text))) return { kind: 'address', text };
  const isId = ID.test(text) || (isIdName(name) && !/\s/.test(text));
  return { kind: isId ? 'id' : 'text', text };
}

function amount(text: string, unit: string | undefined): ReadArgument {
  return { kind: 'amount', text, ...(unit && { unit }) };
}

function currencyOf(name: string, units: Fields): string | undefined {
  if (/(?:^|_)eur(?:o|os)?$/.test(argumentWords(name))) return '€';
  const currency = Object.entries(units).find(([other]) => argumentLabel(other) === 'Währung')?.[1];
  return typeof currency === 'string' && /^[a-z]{3}$/i.test(currency) ? currencyText(currency) : undefined;
}

const ZONE_NAME = /(?:time_?zone|zeitzone|(?:^|_)tz)$/;

/**
 * The place whose clock shows a time without an offset. Undefined if no time zone is named, and if the clocks there
 * show the same as in Berlin. A start and an end can have a zone each.
 */
function placeOf(time: Date, name: string, units: Fields): string | undefined {
  const zones = Object.entries(units).filter(([other]) => ZONE_NAME.test(argumentWords(other)));
  const [first] = argumentWords(name).split('_');
  const [, zone] = zones.find(([other]) => argumentWords(other).split('_')[0] === first) ?? zones[0] ?? [];
  if (typeof zone !== 'string' || zone === '' || showsBerlinTime(zone, time)) return undefined;
  return zone.includes('/') ? `Ortszeit ${zone.split('/').at(-1)?.replaceAll('_', ' ')}` : zone;
}

/** A clock for each time zone that a call has named, because creating one takes long. There are only some 600 zones. */
const clocks = new Map<string, Intl.DateTimeFormat>();

function showsBerlinTime(zone: string, time: Date): boolean {
  const timeZone = zone.toLowerCase();
  try {
    const clock =
      clocks.get(timeZone) ??
      new Intl.DateTimeFormat('en-GB', {
        timeZone,
        hour: '2-digit',
        minute: '2-digit',
        hourCycle: 'h23',
      });
    clocks.set(timeZone, clock);
    const { hour, minute } = berlin(time);
    return clock.format(time) === [hour, minute].map((part) => String(part).padStart(2, '0')).join(':');
  } catch {
    // Some services have their own names for time zones, such as "Pacific Standard Time".
    return false;
  }
}

/**
 * The moment of a day or a time as programs write them. A day counts from noon. Null for any other text, such as
 * "17.01.2031" or "9:30 Uhr".
 */
export function isoMoment(text: string): Date | null {
  return parseIsoTime(DAY.test(text) ? `${text}T12:00` : text);
}

/** Writes a number with a decimal comma. Amounts also get points between thousands and at least two decimals, if any. */
function numberText(value: number, isAmount: boolean): string {
  const digits = String(value);
  if (!/^-?\d+(?:\.\d+)?$/.test(digits)) return digits;
  return isAmount ? groupedText(digits) : digits.replace('.', ',');
}

function groupedText(digits: string): string {
  const [whole = '', decimals] = digits.split('.');
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, '.');
  return decimals === undefined ? grouped : `${grouped},${decimals.padEnd(2, '0')}`;
}

/** Words for sums of money, with which an argument's name ends. "total_count" and "cost_center" are none. */
const AMOUNT_NAME =
  /(?:(?:^|_)(?:amounts?|sum|total|prices?|fees?|gage|costs?|unitprice)|betrag|betraege|summe|preis|gebuehr|kosten|miete|kaution|hausgeld|gehalt|lohn|honorar)(?:_(?:eur|euros?|usd|chf|cents?|in|net|gross|netto|brutto|value|due))*$/;

function isIdName(name: string): boolean {
  return ID_NAME.test(argumentWords(name));
}

function isUnitName(name: string): boolean {
  return argumentLabel(name) === 'Währung' || ZONE_NAME.test(argumentWords(name));
}

/** Whether an argument of this name is a sum of money, in whatever form. */
function isAmountName(name: string): boolean {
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

/** The German words for common arguments, each with the names that tools give them, without case and separators. */
const LABELS = {
  Betrag: 'amount betrag',
  Summe: 'sum summe total totalamount totalprice gesamtbetrag gesamtsumme gesamtpreis',
  Preis: 'price preis',
  Einzelpreis: 'unitprice einzelpreis stueckpreis',
  Währung: 'currency currencycode waehrung',
  Menge: 'quantity qty menge anzahl',
  Zahlungen: 'payments transfers zahlungen ueberweisungen',
  Positionen: 'lineitems orderlines positionen',
  IBAN: 'iban',
  BIC: 'bic',
  Empfänger: 'payee recipient recipients beneficiary creditor empfaenger zahlungsempfaenger beguenstigter',
  Kunde: 'customer client kunde',
  Lieferant: 'supplier vendor lieferant',
  Verwendungszweck: 'purpose verwendungszweck zweck reference remittance remittanceinformation memo',
  Rechnung: 'invoice invoicenumber rechnung rechnungsnummer',
  An: 'to an',
  Cc: 'cc',
  Bcc: 'bcc',
  Betreff: 'subject betreff',
  Text: 'body text',
  Nachricht: 'message nachricht',
  Inhalt: 'content wording',
  Titel: 'title titel summary event',
  Beschreibung: 'description beschreibung',
  Name: 'name',
  Beginn:
    'start starttime startdate startdatetime startat startsat begin dtstart beginn startzeit startdatum',
  Ende: 'end endtime enddate enddatetime endat endsat dtend ende endzeit enddatum',
  Datum: 'date datum',
  Fällig: 'due duedate faellig faelligam faelligkeit faelligkeitsdatum',
  Zeitzone: 'timezone zeitzone tz',
  Ort: 'location ort',
  Teilnehmer: 'attendees',
  'E-Mail': 'email',
  Telefon: 'phone',
};
export type ArgumentLabel = keyof typeof LABELS;

const labels = lazily(
  () =>
    new Map(
      Object.entries(LABELS).flatMap(([label, names]) =>
        names.split(' ').map((name) => [name, label] as const),
      ),
    ),
);

/**
 * The name of an argument for people: the German word, or else the tool's own name. "payee_name" is the payee, and
 * "amount_cents" the amount, as the unit stands behind it.
 */
export function argumentLabel(name: string, kind?: ArgumentKind): string {
  const plain = plainArgument(name);
  const label =
    labels().get(plain) ?? labels().get(plain.replace(/name$|(?:in)?(?:eur|euros?|cents?)$/, '')) ?? name;
  // A day or a time "to" something is an end, and no recipient.
  return label === 'An' && (kind === 'day' || kind === 'time') ? name : label;
}
