/**
 * The arguments of a tool call as quotes, such as "Huth" and "Preis 18,50", for the titles of cards and of entries.
 *
 * Apps call their arguments anything, so a quote never guesses what a number, a day or a time means: it stands behind
 * the label that its field has on the card. The labels listed here only decide which quote comes first, and where a
 * label adds nothing.
 */

import { canBeMoney, readAmount } from '../amounts.ts';
import { type Fields, isRecord } from '../json.ts';
import {
  type ArgumentKind,
  type ArgumentLabel,
  argumentLabel,
  argumentWords,
  isNested,
  isRows,
  mainValue,
  readArgument,
  unitsOf,
} from './arguments.ts';

export interface Quote {
  /** The argument's label, behind the names of the objects and the numbers of the entries around it. */
  name: string;
  label: string;
  kind: ArgumentKind;
  /** The value with its unit. */
  value: string;
  /** Whether the value is an address, or a text that begins with a word. */
  isWords: boolean;
  /** Whether the value says by itself what it is. */
  isPlain: boolean;
}

export interface QuoteOptions {
  /** The currencies and time zones that stand around the arguments. */
  units?: Fields;
  /** Returns "Cent" for an argument that the tool takes in cents. */
  unitOf?: (name: string) => string | undefined;
  /** An argument whose value needs no name, because the text around it says what it is. */
  known?: string | undefined;
  /**
   * How lists of objects are quoted: as one text, argument by argument, or not at all, as in the text of another list.
   */
  lists?: 'short' | 'whole' | 'none';
  /** Also returns quotes that no title has room for, such as the text of a mail. */
  isAnyLength?: boolean;
}

/** The arguments that tell a call from others, in their order. Words need no name there. */
const FIRST: readonly string[] = [
  ...(['Empfänger', 'An', 'Kunde', 'Lieferant', 'Betrag', 'Summe'] satisfies ArgumentLabel[]),
  ...(['Zahlungen', 'Positionen', 'Titel', 'Betreff', 'Name'] satisfies ArgumentLabel[]),
];
/** Names of what similar calls share: the account or the person that pays or sends, and the state before a change. */
const SHARED =
  /^(?:(?:from|source|von|quell)_?(?:account|iban|konto|id)|(?:sender|debtor|payer|absender|auftraggeber|alte?[nrs]?|old)(?:[_ ]|$))|_(?:alt|old)$/;
/** Names of the person who pays. A direct debit names nobody else, so they tell it from others. */
const PAYER = /^(?:debtor|payer)(?:[_ ]|$)/;
const PARTIES: readonly string[] = ['Empfänger', 'An', 'Kunde', 'Lieferant'] satisfies ArgumentLabel[];
/** The longest text that stands before sums, days, accounts and long lists. */
const SHORT_MAX = 60;
/** The longest quote. Longer ones are left out whole, because a part of a secret could not be masked any more. */
const QUOTE_MAX = 160;
/** Line breaks, and marks that reverse the direction of writing, after which 950 would be shown as 059. */
const UNFIT = /[\n\u202A-\u202E\u2066-\u2069]/;
/** The most arguments of an object that are quoted. */
const ARGUMENTS_MAX = 200;
/** The most objects within each other, as in `{ body: { message: { toRecipients: [{ emailAddress: { address } }] } } }`. */
const DEPTH_MAX = 5;
/** The most entries of a list that are quoted. Their number stands before them. */
const ENTRIES_MAX = 3;

export function quoteText({ name, value, isPlain }: Quote): string {
  return isPlain ? value : `${name} ${value}`;
}

/** Quotes the arguments of an object, first what tells it from similar ones. */
export function quotesOf(record: Fields, options: QuoteOptions = {}): Quote[] {
  const found = quotesIn(record, options, [], 0);
  const labels = new Set<string>();
  const plainLabels = found.filter(({ isPlain }) => isPlain).map(({ label }) => label);
  const repeated = new Set(plainLabels.filter((label) => labels.size === labels.add(label).size));
  const isDebit = !found.some(({ label }) => PARTIES.includes(label));
  const quotes = found
    // Of two payees, people must see which is which.
    .map((quote) => ({ ...quote, isPlain: quote.isPlain && !repeated.has(quote.label) }))
    .filter((quote) => options.isAnyLength || fitsTitle(quoteText(quote)))
    .sort((one, other) => rank(one, isDebit) - rank(other, isDebit));
  // A name or a title leads, or else a sum, a list or the first text.
  const plain = quotes.filter(({ isPlain }) => isPlain);
  const lead =
    plain.find(({ isWords }) => isWords) ??
    plain[0] ??
    quotes.find(({ kind, isWords }) => kind === 'rows' || (kind === 'text' && isWords));
  // Lists cut long titles, and people have to see the sum or the day there. That of payments stands before their list.
  const isLong = lead !== undefined && lead.kind !== 'rows' && lead.value.length > SHORT_MAX;
  const first = isLong ? quotes.find(({ kind }) => /^(?:amount|time|day)$/.test(kind)) : undefined;
  return [...new Set([first, lead, ...quotes])].filter((quote) => quote !== undefined);
}

function fitsTitle(text: string): boolean {
  return text.length <= QUOTE_MAX && !UNFIT.test(text);
}

function rank({ name, label, kind, value, isWords, isPlain }: Quote, isDebit: boolean): number {
  const words = argumentWords(name);
  const isShared = SHARED.test(words) && !(isDebit && PAYER.test(words));
  const isFirst = FIRST.includes(label) && (isPlain || kind === 'amount' || kind === 'rows');
  if (isFirst && !isShared) return FIRST.indexOf(label);
  // The sum of an order can have any name, and a price says little without its quantity.
  if ((kind === 'amount' || label === 'Menge') && !isShared) return FIRST.indexOf('Summe') + 0.5;
  const isLong = kind === 'address' || kind === 'list' || value.length > SHORT_MAX;
  const reasons = [isWords || label === 'Ende', isLong, isShared, kind === 'id'];
  return FIRST.length + reasons.lastIndexOf(true) + 1;
}

/** `path` are the names of the objects around the record, and the numbers of entries in lists. */
function quotesIn(
  record: Fields,
  options: QuoteOptions,
  path: readonly (string | number)[],
  depth: number,
): Quote[] {
  const { lists = 'short', unitOf, known, isAnyLength } = options;
  const units = unitsOf(record, options.units);
  const inner = { ...options, units };
  const entries = Object.entries(record).slice(0, ARGUMENTS_MAX);
  // A currency belongs to the only number beside it. In an object of their own, that could still be in cents.
  const currencies = path.length === 0 && entries.filter(isNumber).length === 1 ? units : {};
  return entries.flatMap(([member, value]): Quote[] => {
    // A payee can be an object with a name and an account.
    const object = path.at(-1);
    const isObject = typeof object === 'string' && /^(?:name|value)$/.test(member);
    const name = isObject ? object : member;
    if (isRows(value) && lists !== 'whole') {
      return lists === 'short' ? [quoteOfList(member, value, inner)] : [];
    }
    // Lists of numbers, such as those of invoices, have no room in titles, but tell one call from another.
    const isPlainList = Array.isArray(value) && !value.some(isRecord);
    if (isNested(value) && !(isAnyLength && isPlainList)) {
      // An object that holds all arguments says nothing about them.
      const around = entries.length === 1 && !Array.isArray(value) ? path : [...path, member];
      return [value].flat().flatMap((one, at) => {
        const place = Array.isArray(value) ? [...around, at + 1] : around;
        return isRecord(one) && depth < DEPTH_MAX ? quotesIn(one, inner, place, depth + 1) : [];
      });
    }
    const { kind, text, unit } = readArgument(name, value, isNumber([name, value]) ? currencies : units);
    const label = argumentLabel(name, kind);
    const labelInPath = [...(isObject ? path.slice(0, -1) : path), label].join(' ');
    const fits = isAnyLength || (lists === 'whole' && labelInPath.length + text.length < QUOTE_MAX);
    const isLong = Array.isArray(value) && value.length > 2 && !fits;
    const shown = isLong ? `${value[0]} und ${value.length - 1} weitere` : text.trim();
    if (kind === 'flag' || shown === '' || Object.hasOwn(units, member)) return [];
    const isNumeric = kind === 'amount' || kind === 'number';
    const shownUnit = (isNumeric && unitOf?.(member)) || unit;
    const isWords = kind === 'address' || (/^(?:text|list)$/.test(kind) && /^["„(@]?\p{L}/u.test(shown));
    const isMoney = path.length === 0 && kind === 'amount' && label === 'Betrag' && shownUnit !== undefined;
    const isKnown = path.length === 0 && name === known;
    return [
      {
        name: labelInPath,
        label,
        kind,
        value: [shown, shownUnit].filter(Boolean).join(' '),
        isWords,
        isPlain: isMoney || isKnown || (isWords && FIRST.includes(label)),
      },
    ];
  });
}

function isNumber([name, value]: [string, unknown]): boolean {
  const number = mainValue(value);
  const isNumeric = typeof number === 'number' || (typeof number === 'string' && canBeMoney(number));
  return isNumeric && readArgument(name, value).kind !== 'id';
}

/** A list as "190 € in 2 Zahlungen: Huth 95 €, Krause 95 €". */
function quoteOfList(name: string, rows: readonly Fields[], options: QuoteOptions): Quote {
  const sum = sumOfRows(rows, options);
  const titles = rows.slice(0, ENTRIES_MAX).map((row) => entryTitle(row, options, ' '));
  const fitting = titles.filter(
    (title, at) => title && titles.slice(0, at + 1).join().length < QUOTE_MAX / 2,
  );
  const label = argumentLabel(name);
  return {
    name: [sum && `${sum} in`, rows.length > 1 && rows.length, `${label}:`].filter(Boolean).join(' '),
    label,
    kind: 'rows',
    value: [fitting.join(', '), fitting.length < rows.length && '…'].filter(Boolean).join(' '),
    isWords: false,
    isPlain: false,
  };
}

/** The first two quotes of an entry in a list, which tell it from the others. */
export function entryTitle(row: Fields, options: QuoteOptions, separator = ' · '): string {
  const [only, ...others] = Object.keys(row);
  // The list's own label says what its entries are.
  return quotesOf(row, { ...options, lists: 'none', known: others.length === 0 ? only : undefined })
    .slice(0, 2)
    .map(quoteText)
    .join(separator);
}

/**
 * The sum of a list of payments. Undefined unless each has an amount in the same currency and no other number, by which
 * it might have to be multiplied.
 */
export function sumOfRows(rows: readonly Fields[], options: QuoteOptions): string | undefined {
  const amounts = rows.flatMap((row) => {
    const quotes = quotesOf(row, { ...options, lists: 'none' });
    const quote = quotes.find(({ kind, isPlain }) => kind === 'amount' && isPlain);
    const numbers = Object.entries(row).filter(isNumber);
    const value = mainValue(numbers[0]?.[1]);
    const amount = readAmount(String(value));
    const isSure = quote && numbers.length === 1 && (typeof value === 'number' || !amount?.unclearMark);
    return isSure && amount ? [{ size: amount.size, unit: quote.value.split(' ').slice(1).join(' ') }] : [];
  });
  const [first] = amounts;
  const isAlike = amounts.length === rows.length && amounts.every(({ unit }) => unit === first?.unit);
  if (!first || !isAlike) return undefined;
  // Adding decimal numbers leaves tiny remainders.
  const total = Number(amounts.reduce((sum, { size }) => sum + size, 0).toFixed(4));
  return `${readArgument('amount', total).text} ${first.unit}`;
}
