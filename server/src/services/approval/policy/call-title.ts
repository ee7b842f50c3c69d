/** The title of the card on which a person decides a call of an app. */

import { basename } from 'node:path';
import { argumentLabel, readArgument, unitsOf } from '@norv/shared/approvals/arguments';
import { type Quote, type QuoteOptions, quotesOf, quoteText } from '@norv/shared/approvals/quotes';
import type { Fields } from '@norv/shared/json';
import { amountUnit } from '#services/apps/gateway/schema.ts';
import { ATTACHMENTS_FIELD } from './planned-files.ts';
import { fieldsOf } from './text.ts';

/** The most arguments that a title quotes. Lists and notifications cut its end. */
const QUOTES_MAX = 3;

/**
 * The title of a call's card. It begins with what tells the call from others of the same tool. `place` is the app with
 * its account and the tool.
 */
export function callTitle(input: unknown, place: string, options: QuoteOptions = {}): string {
  const quotes = quotesOf(fieldsOf(input), options).slice(0, QUOTES_MAX);
  const texts = quotes.map(quoteText).join(' · ');
  // Ids say less than the name of the tool.
  if (quotes.every(({ kind }) => kind === 'id')) return texts ? `${place} (${texts})` : place;
  return `${texts} — ${place}`;
}

/**
 * Returns an argument that another call of the same tool does not have, or has with another value. Words are preferred
 * to ids, because a call's own id also differs and says nothing to people.
 */
export function differingArgument(input: unknown, other: unknown): string | undefined {
  const [quote] = differences(withFileNames(fieldsOf(input)), withFileNames(fieldsOf(other)));
  return quote && quoteText(quote);
}

/** Whether two calls of one tool do the same. Long texts and the paths of files also count, which titles do not quote. */
export function hasSameArguments(one: unknown, other: unknown): boolean {
  const [fields, others] = [fieldsOf(one), fieldsOf(other)];
  const options = { isAnyLength: true };
  return differences(fields, others, options).length + differences(others, fields, options).length === 0;
}

/** A key against repeated payments is no difference, because agents make a new one for each call. */
function differences(input: Fields, other: Fields, options: QuoteOptions = {}): Quote[] {
  const unitOf = (name: string) => amountUnit({}, name);
  const quotes = (call: Fields) => quotesOf(call, { lists: 'whole', unitOf, ...options });
  const named = ({ name, value }: Quote) => `${name} ${value}`;
  const others = new Set(quotes(other).map(named));
  return quotes(input).filter((quote) => !others.has(named(quote)) && !/idempoten/i.test(quote.name));
}

/** Replaces the paths of attached files by their names, by which people know them. A corrected one often lies elsewhere. */
function withFileNames(input: Fields): Fields {
  const files = input[ATTACHMENTS_FIELD];
  if (!Array.isArray(files)) return input;
  const names = files.map((file) => (typeof file === 'string' ? basename(file) : file));
  return { ...input, [ATTACHMENTS_FIELD]: names };
}

/** Returns a title after a person has changed the call. Each part that quotes an argument gets its new value. */
export function changedTitle(title: string, before: unknown, after: unknown): string {
  const [old, now] = [fieldsOf(before), fieldsOf(after)];
  const valuesIn = (input: Fields, name: string) => {
    const { text, unit } = readArgument(name, input[name], unitsOf(input));
    // Only the tool's schema may say that an amount is in cents.
    return [unit ? `${text} ${unit}` : text, `${text} Cent`];
  };
  const parts = Object.keys(old).flatMap((name) => {
    const label = argumentLabel(name, readArgument(name, old[name]).kind);
    // Titles of earlier releases have the tool's own names.
    const changed = valuesIn(now, name);
    return ['', `${label} `, `${name} `].flatMap((start) =>
      valuesIn(old, name).map((was, at) => ({ was: start + was, is: start + changed[at] })),
    );
  });
  // The title of an appointment has words of its own before a value, as in "neuer Titel Zahnarzt".
  const endsPart = (part: string, was: string) => /^\p{L}/u.test(was) && part.endsWith(` ${was}`);
  return title
    .split(/( · | — )/)
    .map((part) => {
      const quoted = parts.find(({ was }) => was === part) ?? parts.find(({ was }) => endsPart(part, was));
      return quoted ? part.slice(0, -quoted.was.length) + quoted.is : part;
    })
    .join('');
}
