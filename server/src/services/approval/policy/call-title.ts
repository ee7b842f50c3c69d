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
  const given = Object.entries(fieldsOf(input)).map(([name, value]): [string, unknown] => [
    name,
    mainPart(value),
  ]);
  const first = (names: readonly string[]) => firstText(given, names);
  const amount = given.find(([name, value]) => isAmountName(name) && shortText(name, value));
  const unit = amount && (unitOf(amount[0]) ?? currencyOf(fieldsOf(input), amount[0]));
  const digits = amount ? shortText(...amount) : '';
  const sum = /\d$/.test(digits) ? digits + unitText(unit) : digits;
  const purpose = amount ? first(PURPOSES) : '';
  const subject = first(PAYEES) || first(TITLES) || (amount ? otherTexts(given, [digits, purpose]) : '');
  const known = [subject, sum, first(TIMES), purpose].filter(Boolean);
  if (known.length > 0) return `${known.join(' · ')} — ${place}`;
  const others = given.map(([name, value]) => shortText(name, value)).filter(Boolean);
  return others.length > 0 ? `${place} (${others.slice(0, 2).join(', ')})` : place;
}

/**
 * Up to two texts from arguments whose names are in none of the lists above. They tell orders with the same sum apart.
 * Currencies are left out.
 */
function otherTexts(given: readonly [string, unknown][], shown: readonly string[]): string {
  const texts = given.map((entry) => (argumentKind(...entry) === 'text' ? shortText(...entry) : ''));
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
  return isRecord(value) ? (value.dateTime ?? value.date ?? value.value ?? value.name ?? value) : value;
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
