/** The title of the card on which a person decides a call of an app. */

import {
  argumentKind,
  argumentLabel,
  argumentText,
  argumentWords,
  isAmountName,
  isMoney,
  plainArgument,
} from '@norv/shared/approvals/arguments';
import { type Fields, isRecord } from '@norv/shared/json';
import { fieldsOf } from './text.ts';

/** The longest text that a title takes from an argument. */
const SUBJECT_PART_MAX = 160;

const PAYEES = ['payee', 'recipient', 'recipients', 'beneficiary', 'creditor', 'empfaenger', 'to', 'an'];
const TITLES = ['title', 'titel', 'summary', 'subject', 'betreff', 'name', 'event'];
const MESSAGES = ['message', 'nachricht', 'text', 'body'];
const TIMES = ['start', 'starttime', 'startdate', 'beginn', 'date', 'datum', 'time', 'due', 'duedate'];
const PURPOSES = [
  ...['purpose', 'verwendungszweck', 'zweck', 'reference', 'remittance', 'remittanceinformation', 'memo'],
  ...['invoice', 'invoicenumber', 'rechnung', 'rechnungsnummer'],
];

/**
 * The title of a call's card. It begins with what tells the call from others of the same tool, payee and sum or an
 * entry and its time, because lists and notifications cut its end. `place` is the app with its account and the tool.
 * `unitOf` says in what unit the tool takes an amount.
 *
 * Each text is taken whole or not at all, because a part of a secret could not be masked any more.
 */
export function callTitle(
  input: unknown,
  place: string,
  unitOf: (name: string) => string | undefined = () => undefined,
): string {
  const fields = fieldsOf(input);
  const subject = subjectOf(fields, unitOf);
  if (subject) return `${subject} — ${place}`;
  // Some tools take all their arguments in one object, or several payments in a list.
  const [first, ...more] =
    Object.values(fields)
      .map((value) => [value].flat().filter(isRecord))
      .find((records) => records.length > 0) ?? [];
  const inner = first ? subjectOf(first, unitOf) : '';
  if (inner) return `${inner}${more.length > 0 ? ` und ${more.length} weitere` : ''} — ${place}`;
  const others = mainParts(fields).map(([name, value]) => shortText(name, value));
  const texts = others.filter(Boolean).slice(0, 2);
  return texts.length > 0 ? `${place} (${texts.join(', ')})` : place;
}

/**
 * The part of a title that comes from the arguments: payee, sum, time and purpose, recipient and subject, or an entry and
 * its time. Empty if the arguments have none of them.
 */
function subjectOf(fields: Fields, unitOf: (name: string) => string | undefined): string {
  const given = mainParts(fields);
  const first = (names: readonly string[]) => firstText(given, names);
  const amount = given.find(([name, value]) => isAmountName(name) && shortText(name, value));
  const unit = amount && (unitOf(amount[0]) ?? currencyOf(fields, amount[0]));
  const digits = amount ? shortText(...amount) : '';
  const sum = /\d$/.test(digits) ? digits + unitText(unit) : digits;
  const payee = first(PAYEES);
  const time = first(TIMES) || firstTime(given);
  // Two letters or invoices to one person differ only in their subjects, and two deposits in their other arguments.
  const purpose =
    (amount && first(PURPOSES)) ||
    (payee && (first(TITLES) || first(MESSAGES) || (amount ? '' : otherTexts(given, [payee]))));
  const subject = payee || first(TITLES) || (amount || time ? otherTexts(given, [digits, purpose]) : '');
  return [subject, sum, time, purpose].filter(Boolean).join(' · ');
}

function mainParts(fields: Fields): [string, unknown][] {
  return Object.entries(fields).map(([name, value]) => [name, mainPart(value)]);
}

/** The first time or day among arguments whose names are in none of the lists above, such as "von". */
function firstTime(given: readonly [string, unknown][]): string {
  const time = given.find((entry) => ['time', 'day'].includes(argumentKind(...entry)));
  return time ? shortText(...time) : '';
}

/**
 * Up to two texts from arguments whose names are in none of the lists above. They tell orders with the same sum apart.
 * Numbers count only if no argument is known to be the sum, and currencies never.
 */
function otherTexts(given: readonly [string, unknown][], shown: readonly string[]): string {
  const kinds = given.some(([name]) => isAmountName(name)) ? ['text'] : ['text', 'number'];
  const texts = given.map((entry) => (kinds.includes(argumentKind(...entry)) ? shortText(...entry) : ''));
  const others = texts.filter((text) => text && !shown.includes(text) && !/^[A-Z]{3}$/i.test(text));
  return others.slice(0, 2).join(', ');
}

function firstText(given: readonly [string, unknown][], names: readonly string[]): string {
  for (const wanted of names) {
    for (const [name, value] of given) {
      if (plainArgument(name).replace(/(?<=.)name$/, '') !== wanted) continue;
      const text = shortText(name, value);
      if (text) return text;
    }
  }
  return '';
}

/** The part of a structured value that a title shows: the moment, the sum without its currency, or the name. */
function mainPart(value: unknown): unknown {
  return isRecord(value)
    ? (value.dateTime ?? value.date ?? value.value ?? value.amount ?? value.name ?? value)
    : value;
}

function shortText(name: string, value: unknown): string {
  const kind = argumentKind(name, value);
  if (kind === 'nested' || kind === 'flag') return '';
  const text = argumentText(name, value).trim();
  return text.length > SUBJECT_PART_MAX || text.includes('\n') ? '' : text;
}

function currencyOf(input: Fields, amountName: string): string | undefined {
  if (/(?:^|_)eur(?:o|os)?$/.test(argumentWords(amountName))) return 'EUR';
  const amount = input[amountName];
  const currency = isMoney(amount)
    ? amount.currency
    : Object.entries(input).find(([name]) => argumentLabel(name) === 'Währung')?.[1];
  return typeof currency === 'string' && /^[a-z]{3}$/i.test(currency) ? currency.toUpperCase() : undefined;
}

function unitText(unit: string | undefined): string {
  if (unit === undefined) return '';
  return unit === 'EUR' ? ' €' : ` ${unit}`;
}
