/*
 * Checks how texts typed the German way become the values of an action's call, and which untouched
 * numbers are then named beside a change. Most cases go through the helper `typed`, which edits a
 * call of one argument with `editedInput` and turns a problem into an Error that the test can
 * compare. Tests of rows first write the stored text with `textOfRows` and then pass it to
 * `editedInput`. The tests of `unchangedBeside` compare a call before and after an edit. Dates
 * typed without a year depend on today, so those tests fake the clock and restore it afterwards.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  type ActionInput,
  editedInput,
  fieldText,
  sumOfCents,
  type TypedRows,
  textOfRows,
  typedRows,
  unchangedBeside,
} from './edited-input.ts';

/** The argument after a person has typed this text into its field; a problem is returned as an error. */
function typed(name: string, original: unknown, text: string): unknown {
  // There is no preview and no second argument here, so cases that need a currency beside the
  // amount, cents or a mail call `editedInput` directly.
  const { input, problems } = editedInput({ [name]: original }, { [name]: text });
  // `problems` has no prototype, so `in` finds only names that were refused, even for an argument
  // called "constructor". The error is returned, not thrown, so that one assertion covers values
  // and refusals.
  return name in problems ? new Error(problems[name]) : input[name];
}

// The original decides the form of the result. If it is a string, its own amount writes the new
// one: '950,00' changed to "900,5" becomes '900,50', with the old comma and both decimals. If it
// is a number or null, the result is a plain number.
test.each([
  [950, '900,50', 900.5],
  [950, '1.250,50', 1250.5],
  [950, '1.250', 1250],
  [950, '1250,5 €', 1250.5],
  [950, '12,5', 12.5],
  // The app gets text if the agent sent text, in its notation.
  ['950', '900,5', '900.50'],
  ['950', '1.250', '1250'],
  ['950.00', '1.250', '1250.00'],
  ['950,00', '900,5', '900,50'],
  ['950 €', '1.250,5', '1250.50 €'],
  ['950,00 EUR', '1.250 Euro', '1250,00 EUR'],
  ['1.250,50', '900', '900,00'],
  ['1,250.50', '900,5', '900.50'],
  ['EUR 1.250', '1.300,5', 'EUR 1300,50'],
  // Only the app knows whether this is a thousand, so the new amount is written alike.
  ['1.250', '1.300', '1.300'],
  ['-950.00', '-900,5', '-900.50'],
  [950, '1,250.50', 1250.5],
  // The agent has left the amount to the person.
  [null, '1.250', 1250],
  [null, '950', 950],
  ['', '900,50', '900.50'],
])('an amount of %j that is changed to "%s" becomes %j', (original, text, value) => {
  // `toBe` tells 1250 from '1250', so this also checks that the argument keeps its type.
  expect(typed('amount', original, text)).toBe(value);
});

// The field shows 12500 as "12.500", and without its last zero that is "12.50". `readNumber`
// refuses up to three digits, a point and then any count of digits but three, if the amount before
// was at least 1000.
test('a thousand from which a person removes a zero, or to which they add one, is not read as a few euros', () => {
  for (const original of [12500, '12500.00', '12.500,00 €']) {
    for (const text of ['12.50', '12.5', '12.5000']) {
      expect(typed('amount', original, text)).toBeInstanceOf(Error);
    }
  }
  // Four digits stand before the point, so it can't mark thousands and is read as a decimal one.
  // In the next line, 950 is below 1000, so "12.50" is not ambiguous either.
  expect(typed('amount', 12500, '1250.50')).toBe(1250.5);
  expect(typed('amount', 950, '12.50')).toBe(12.5);
  // This field shows the app's own notation, in which the point is a decimal one.
  expect(typed('deposit', '1250.00', '125.00')).toBe('125.00');
});

test('the sum of an amount with its currency is changed like any other', () => {
  const original = { value: '950.00', currency: 'EUR' };
  expect(fieldText('amount', original)).toBe('950,00');
  // `readField` calls itself for the main member and copies the record around the result, so the
  // currency stays. A problem with the member is passed on as it is.
  expect(typed('amount', original, '1.250,5')).toEqual({ value: '1250.50', currency: 'EUR' });
  expect(typed('amount', original, '1.25o')).toBeInstanceOf(Error);
  // A number can be in cents here, so this argument is edited as JSON.
  expect(typed('amount', { value: 950, currency: 'EUR' }, '1.250,5')).toBeInstanceOf(Error);
});

test('a time keeps its time zone, and one in words its words', () => {
  const start = { dateTime: '2031-01-17T10:00:00', timeZone: 'Asia/Tokyo' };
  // The original has seconds but no zone of its own, so `readTime` adds ":00" and no offset. The
  // separate `timeZone` is only copied.
  expect(typed('start', start, '17.01.31, 11:30')).toEqual({ ...start, dateTime: '2031-01-17T11:30:00' });
  // The original is no ISO time, so the text is taken over as typed, without a check.
  expect(typed('von', '17.01.2031, 9:30 Uhr', '18.1.2031, 10 Uhr')).toBe('18.1.2031, 10 Uhr');
});

test('the text of a mail is not changed without its HTML version, which the recipients read', () => {
  const preview = { kind: 'mail' as const, to: [], cc: [], subject: '', text: '' };
  const mail = { subject: 'Angebot', text: 'Für 950 €', html: '<p>Für 950 €</p>' };
  const problems = (typed: Record<string, string>, original: object = mail) =>
    Object.keys(editedInput({ ...original }, typed, preview).problems);
  // The problem is filed under the untouched HTML version, not under the text that was changed, so
  // it appears at the field that still needs a decision.
  expect(problems({ text: 'Für 900 €' })).toEqual(['html']);
  // An emptied field also has an entry in `typed`, and that counts as having dealt with it.
  expect(problems({ text: 'Für 900 €', html: '' })).toEqual([]);
  expect(problems({ subject: 'Neues Angebot' })).toEqual([]);
  // An empty HTML version can't contradict the new text, so nothing is asked.
  expect(problems({ text: 'Für 900 €' }, { ...mail, html: '' })).toEqual([]);
});

test('an amount in another currency is refused', () => {
  const { problems } = editedInput({ amount: 950, currency: 'USD' }, { amount: '900 €' });
  // The currency beside the amount is its unit, and "€" differs from it. Without the sign, "900"
  // would be accepted.
  expect(problems).toEqual({ amount: 'Dieser Betrag steht in USD.' });
  // The app gets only the number, so 240 pounds would become 240 euros.
  for (const amount of ['£240', '240 CHF']) {
    // Neither a unit nor the original names a currency here, so only "€" or none is accepted. The
    // second argument of `expect` names the failing amount.
    expect(editedInput({ amount: 950 }, { amount }).problems, amount).toHaveProperty('amount');
  }
  // A list passes no unit to its entries, so each takes its currency from the entry that stood in
  // its place. "20 CHF" equals its old entry and is not read at all.
  expect(typed('fees', ['950 CHF', '20 CHF'], '900 CHF, 20 CHF')).toEqual(['900 CHF', '20 CHF']);
  expect(editedInput({ amount: 950 }, { amount: '240 €' })).toMatchObject({
    input: { amount: 240 },
    problems: {},
  });
});

test('euros are refused where the app takes cents', () => {
  // Only the preview says that 1500 means cents; the name and the number would look the same for
  // euros.
  const preview = { kind: 'fields' as const, fields: [{ name: 'amount', value: '1500', unit: 'Cent' }] };
  for (const amount of ['12,50', '12,00', '12 €', '900,-', '900,–']) {
    // "12 €" already fails because its currency differs from "Cent". "12,50" fails because of its
    // decimals, which an amount in cents can't have unless the original had them.
    expect(editedInput({ amount: 1500 }, { amount }, preview).problems, amount).toHaveProperty('amount');
  }
  const { input } = editedInput({ amount: 1500 }, { amount: '1.250' }, preview);
  expect(input).toEqual({ amount: 1250 });
  // 1250 has no decimals, so it is divided by 100 and shown as "12,50 €", the default without a
  // currency. In the next line, the currency beside it replaces the euro.
  expect(sumOfCents(input, 'amount')).toBe('12,50 €');
  expect(sumOfCents({ amount_minor: 1250, currency: 'USD' }, 'amount_minor')).toBe('12,50 USD');
});

test('a thousand written with a point is refused in JSON, where it would be a single euro', () => {
  // The weight looks like a thousand with a point, too. It passes because `readJson` complains
  // only of such digits that the text did not contain before.
  const item = { text: 'Ziegel', price: 950, weight: 1.125 };
  const change = (price: string) => typed('item', item, JSON.stringify(item).replace('950', price));
  // The check for thousands runs before the parser. So "1.250.000", which is no valid JSON, also
  // gets the hint on how to write it.
  for (const price of ['1.250', '"1.250"', '1.250.000']) expect(change(price)).toBeInstanceOf(Error);
  // Only one digit follows the point, so this can't be a group of thousands.
  expect(change('1250.5')).toEqual({ text: 'Ziegel', price: 1250.5, weight: 1.125 });
});

test('a list that the agent has sent as text is read like any other JSON', () => {
  const payments = '[{"payee":"Huth","amount":950}]';
  // Each amount fails in its own way: 1.250 as a thousand, and 900,50 because the bare comma
  // breaks the JSON.
  for (const amount of ['1.250', '900,50']) {
    expect(typed('payments', payments, payments.replace('950', amount))).toBeInstanceOf(Error);
  }
  const edited = payments.replace('950', '900.5');
  // The text itself is returned, not the parsed list, because the agent sent a string.
  expect(typed('payments', payments, edited)).toBe(edited);
});

test.each(['', 'ada@example.com', 'ada@example.com, cy@example.com'])(
  'recipients on several lines are separated by commas, also after "%s"',
  (original) => {
    expect(typed('to', original, 'ada@example.com\nbo@example.com,\ncy@example.com\n')).toBe(
      'ada@example.com, bo@example.com, cy@example.com',
    );
  },
);

test('the address of a letter keeps its lines', () => {
  // Without an "@" in the text, line breaks are not turned into commas.
  expect(typed('recipient', 'Huth GmbH\nAm Hang 1', 'Huth GmbH\nAm Hang 2')).toBe('Huth GmbH\nAm Hang 2');
});

test('a decimal comma is refused in JSON if the app writes a point', () => {
  const change = (before: string, after: string) =>
    typed('item', { sum: before }, JSON.stringify({ sum: after }));
  // The original holds "950.00" in quotes, which shows that the app writes a decimal point. Only
  // then are new decimal commas refused.
  for (const sum of ['900,50', '12,5 €']) expect(change('950.00', sum)).toBeInstanceOf(Error);
  expect(change('950,00', '900,50')).toEqual({ sum: '900,50' });
});

test('an amount in a text is changed like any other, also if its name does not say that it is one', () => {
  // The original could be money and the text reads as an amount, so it is written like the
  // original. Without this step, the app would get "1.250,50" as typed.
  expect(typed('anzahlung', '950.00', '1.250,50')).toBe('1250.50');
  expect(typed('rate', '950', '1.250')).toBe('1250');
  expect(typed('version', '2.0', '2.1')).toBe('2.1');
  expect(typed('version', '1.250', '1.251')).toBe('1.251');
  // Three decimals are refused for amounts but not for plain numbers, such as a weight.
  expect(typed('weight', 9.5, '1,125')).toBe(1.125);
  // Two invoice numbers are kept as typed, because the text as a whole can't be money.
  expect(typed('purpose', '4711', '4711,4712')).toBe('4711,4712');
});

// "1,250" is refused because it could be a thousand or 1.25, and "-900" because none of the
// originals is negative.
test.each(['1.25o', '', 'zwölf', '1,250', '1,250 €', '-900'])('"%s" is no amount', (text) => {
  for (const original of [950, '950', '1.250', '1.250,50']) {
    expect(typed('amount', original, text)).toBeInstanceOf(Error);
    expect(typed('kaution', original, text)).toBeInstanceOf(Error);
  }
  if (text !== '') expect(typed('amount', null, text)).toBeInstanceOf(Error);
});

// The typed hour is Berlin time, while the original sets the notation. So 10 Uhr in July becomes
// 08:00 with a Z, and "+02:00" becomes "+01:00" in January, because the offset is worked out anew
// for that day. In the last row, "Fr." no longer fits the 20th, a Monday, but it is the weekday
// that the field showed before, so it is accepted.
test.each([
  ['2031-01-17T10:00:00+02:00', 'Fr., 17.01.31, 10:30', '2031-01-17T10:30:00+01:00'],
  ['2031-01-17T09:00:00.000Z', '17.7.2031 10 Uhr', '2031-07-17T08:00:00.000Z'],
  ['2031-01-17T09:00', '18. Januar 2031 um 8.15 Uhr', '2031-01-18T08:15'],
  ['2031-01-17 09:00:00+0100', 'Do., 17.07.31, 09:00', '2031-07-17 09:00:00+0200'],
  ['2031-01-17T09:00', 'Montag, den 20.1.2031 um 14 Uhr 30', '2031-01-20T14:30'],
  // Only the date was changed.
  ['2031-01-17T09:00', 'Fr., 20.01.31, 09:00', '2031-01-20T09:00'],
])('the time %s that is changed to "%s" becomes %s', (original, text, value) => {
  expect(typed('start', original, text)).toBe(value);
});

// "17.01.31" is a valid day but has no hour, and `readTime` doesn't fill one in.
test.each(['31.02.2031, 09:00', '17.01.31', 'morgen', '17.01.31, 25:00'])('"%s" is no time', (text) => {
  expect(typed('start', '2031-01-17T10:00', text)).toBeInstanceOf(Error);
});

// The year is the one that brings the day nearest to the original. From 2027-01-12, 19 December
// 2026 is 24 days away and that of 2027 is 341. The last row may lie in the past, because its
// original does, too.
test.each([
  ['2026-11-17', '19.11.', '2026-11-19'],
  ['2026-11-17', 'Do., 19. November', '2026-11-19'],
  ['2026-11-17T10:00', '19.11. um 14 Uhr', '2026-11-19T14:00'],
  ['2026-11-17T10:00', '19. November 14:30', '2026-11-19T14:30'],
  ['2027-01-12', '19.12.', '2026-12-19'],
  // An invoice of last month.
  ['2026-10-20', '19.10.', '2026-10-19'],
])('the date %s that is changed to "%s" without a year becomes %s', (original, text, value) => {
  // Only `Date` is replaced, so real timers keep running. The clock is restored by a hook, which
  // also runs if the assertion fails.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-11-02T12:00:00Z') });
  onTestFinished(() => void vi.useRealTimers());
  expect(typed('date', original, text)).toBe(value);
});

test('a date without a year is refused if it may belong to another one', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-01-04T12:00:00Z') });
  onTestFinished(() => void vi.useRealTimers());
  // The invoice of an earlier delivery, or a party at the end of this year.
  expect(typed('date', '2027-01-04', '31.12.')).toBeInstanceOf(Error);
  // For the distance, 29 February 2027 counts as 1 March, so 2027 stays the nearest year. That
  // date does not exist and is refused, instead of moving to a leap year.
  expect(typed('date', '2027-02-26', '29.2.')).toBeInstanceOf(Error);
});

test('a day in a list is changed as the field shows it, or as people write it', () => {
  const days = ['2031-01-17', '2031-01-18'];
  expect(typed('days', days, '2031-01-17, 2031-01-20')).toEqual(['2031-01-17', '2031-01-20']);
  expect(typed('days', days, '2031-01-17, 20.1.31')).toEqual(['2031-01-17', '2031-01-20']);
  // An added entry has no original in its place. All others are days, so the first one serves as
  // its pattern.
  expect(typed('days', days, '2031-01-17, 2031-01-18, 3.2.31')).toEqual([...days, '2031-02-03']);
  const row = ['Huber', '2031-01-17'];
  // This row mixes text and a day, so no entry serves as a pattern, and the added word stays as
  // typed.
  expect(typed('values', row, 'Huber, 2031-01-17, bezahlt')).toEqual([...row, 'bezahlt']);
  // `dayOf` lets any text of this shape through; the check for a real date comes after it.
  expect(typed('days', days, '2031-01-17, 2031-02-31')).toBeInstanceOf(Error);
});

test('a weekday that does not fit the date is a problem, because either may be wrong', () => {
  // 17 January 2031 is a Friday and the 21st a Tuesday, so "Mo." is neither the old weekday nor
  // the new one.
  for (const day of ['Mo., 17.01.31', 'Montag, 21.1.31']) {
    expect(typed('start', '2031-01-17T10:00', `${day}, 10:00`), day).toBeInstanceOf(Error);
    expect(typed('due', '2031-01-17', day), day).toBeInstanceOf(Error);
  }
});

// The start moves behind the end, and the total no longer fits the quantity, but both stay.
// `unchangedBeside` only names such arguments for a person to judge.
test('no change moves, recalculates or refuses another argument', () => {
  const original = { start: '2031-01-17T10:00', end: '2031-01-17T11:00', quantity: 3, total: 300 };
  const { input, problems } = editedInput(original, { start: '20.01.31, 10:00', quantity: '2' });
  expect({ input, problems }).toEqual({
    input: { ...original, start: '2031-01-20T10:00', quantity: 2 },
    problems: {},
  });
});

// A total comes before the members of rows, wherever it stands in the call, because labels are
// sorted by the depth of their names. Rows that are the same in both versions are left out, so a
// changed payment names no other payment.
test.each<[input: ActionInput, typed: Record<string, string>, unchanged: string]>([
  [
    { positionen: [{ artikel: 'Stuhl', menge: 3, einzelpreis: 100 }], summe_brutto: 357, waehrung: 'EUR' },
    { positionen: '[{"menge":"2"}]' },
    'summe_brutto 357 €, Einzelpreis 100',
  ],
  [{ hotel: 'Adler', von: '17.01.2031', bis: '19.01.2031' }, { von: '16.01.2031' }, 'bis 19.01.2031'],
  [
    { beginn: '2031-01-17T10:00', ende: '2031-01-17T11:00', dauer: '60 Minuten', ort: 'Büro' },
    { beginn: '17.01.31, 12 Uhr' },
    'dauer 60 Minuten, Ende Fr., 17.01.31, 11:00',
  ],
  // Taking a payment out of the list also changes what a total should be, but no other payment.
  [
    {
      zahlungen: [
        { an: 'Huth', betrag: 95 },
        { an: 'Krause', betrag: 950 },
      ],
      betrag_eur: 1045,
    },
    { zahlungen: '[null,{}]' },
    'Betrag 1.045 €',
  ],
  [
    { zahlungen: [{ betrag: 95 }, { betrag: 950 }], konto: 'Giro' },
    { zahlungen: '[{"betrag":"90"},{}]' },
    '',
  ],
  [
    { gaeste: [{ name: 'Huth' }, { name: 'Krause' }], preis: '190 €' },
    { gaeste: '[null,{}]' },
    'Preis 190 €',
  ],
  [{ gaeste: ['Huth', 'Krause'], preis: '190 €' }, { gaeste: 'Huth' }, 'Preis 190 €'],
  [{ netto: { betrag: 300 }, brutto: { betrag: 357 } }, { netto: '{"betrag":200}' }, 'Betrag 357'],
  [{ zeilen: '[{"menge":3}]', summe: 357 }, { zeilen: '[{"menge":2}]' }, 'Summe 357'],
  [{ betrag: null, summe: 357, waehrung: 'EUR' }, { betrag: '300' }, 'Summe 357 €'],
  [
    { betrag: 1250, text: 'Kehrung am 3. Mai\nBetrag: 1.250,00 €' },
    { betrag: '1.150' },
    'Text 3. Mai, Text 1.250,00 €',
  ],
  [{ betrag: 1250, text: 'Für 1.250 €' }, { text: 'Für 1.150 €' }, 'Betrag 1.250'],
  [
    { artikel: 'Futter', menge: 600, einheit: 'kg', preis: 1080 },
    { einheit: 'Sack' },
    'Menge 600, Preis 1.080',
  ],
  [{ artikel: 'Birke', menge: 10, notiz: 'Bitte 10 Kisten an Steg 4' }, { menge: '12' }, 'notiz 10'],
  [{ artikel: 'Birke', menge: '10', notiz: 'Bitte 10 Kisten an Steg 4' }, { menge: '12' }, 'notiz 10'],
  [{ menge: 1200, notiz: 'Bitte 1.200 Kisten' }, { notiz: 'Bitte 1.500 Kisten' }, 'Menge 1200'],
  // Words change no number, and one number alone needs no second look.
  [{ payee: 'Huth', amount: 950 }, { payee: 'Krause' }, ''],
  [{ payee: 'Huth', amount: 950, customer_id: 4711 }, { amount: '900' }, ''],
])('beside the changes to %j as %j, this stays as it was: "%s"', (original, typed, unchanged) => {
  // The edited call has to come from `editedInput`: it returns the same object for an untouched
  // row, and `unchangedBeside` recognises common rows by identity, not by content.
  const { input } = editedInput(original, typed);
  expect(unchangedBeside(original, input, { kind: 'fields', fields: [] })).toBe(unchanged);
});

// A number is named if it was replaced in one text and still stands in the other. In the fifth
// row, "17 Uhr" is replaced in the body but never stood in the subject, so nothing is named, not
// even the 480 € that stayed.
test.each<[subject: string, body: string, edit: Record<string, string>, unchanged: string]>([
  ['Probe heute, 17 Uhr', 'Am 9. Mai um 17 Uhr', { body: 'Am 9. Mai um 18 Uhr' }, 'Betreff 17 Uhr'],
  ['2. Oktober', 'Ist der 2. Oktober frei?', { subject: '3. Oktober' }, 'Text 2. Oktober'],
  ['Besuch am Montag', 'Passt Montag?', { body: 'Passt Dienstag?' }, 'Betreff Montag'],
  ['Für 2 Personen', 'Fahrt für 2 Personen', { body: 'Fahrt für 3 Personen' }, 'Betreff 2'],
  ['Probe am 9. Mai', 'Um 17 Uhr, für 480 €', { body: 'Um 18 Uhr, für 480 €' }, ''],
  ['Über 480 €', 'Für 480 €', { subject: 'Über 580 €', body: 'Für 580 €' }, ''],
  ['Miete 1.200 Franken', 'Für 1.200 Franken', { body: 'Für 1.100 Franken' }, 'Betreff 1.200 Franken'],
])('of the mail "%s: %s", edited as %j, "%s" contradicts the change', (subject, body, edit, unchanged) => {
  const original = { to: 'a@x.de', subject, body };
  const preview = { kind: 'mail' as const, to: ['a@x.de'], subject, text: body };
  expect(unchangedBeside(original, { ...original, ...edit }, preview)).toBe(unchanged);
});

// For a preview of kind "text", all arguments are compared, not just subject and body. In the
// second row, 40 is replaced in the title and still stands in the wording, while 550 was never
// replaced and is not named.
test.each([
  ['Für 1.850,00 € bestellen', 'Kolibri, 1.850,00 €', { wording: 'Kolibri, 1.250,50 €' }, 'Titel 1.850,00 €'],
  ['40 Säcke Mehl bestellen', 'Mehl 550, Menge: 40', { title: '20 Säcke Mehl bestellen' }, 'Inhalt 40'],
])(
  'of the announcement "%s: %s", edited as %j, "%s" contradicts the change',
  (title, wording, edit, unchanged) => {
    const original = { effect: 'money', title, wording };
    const preview = { kind: 'text' as const, text: wording };
    expect(unchangedBeside(original, { ...original, ...edit }, preview)).toBe(unchanged);
  },
);

test('of many unchanged numbers, a card names only the first', () => {
  // Of ten numbers one changes, so nine remain: eight are named and the last is counted.
  const values = Object.fromEntries(Array.from({ length: 10 }, (_, at) => [`wert_${at}`, at]));
  const unchanged = unchangedBeside(values, { ...values, wert_0: 95 }, { kind: 'fields', fields: [] });
  expect(unchanged).toMatch(/^wert_1 1, .*, wert_8 8 und 1 weitere Angabe$/);
});

test('other arguments keep their type', () => {
  expect(typed('date', '2031-01-17', '18.01.31')).toBe('2031-01-18');
  // Only the word that the field shows for true gives true; any other text would be false.
  expect(typed('notify', true, 'Nein')).toBe(false);
  // The comma at the end leaves an empty entry, which is dropped because the original list had
  // none.
  expect(typed('to', ['a@x.de'], 'a@x.de, b@x.de,')).toEqual(['a@x.de', 'b@x.de']);
  // The name contains a comma, so this field has one entry per line and is split only there.
  expect(typed('to', ['"Meier, Ada" <a@x.de>'], '"Meier, Ada" <a@x.de>\nb@x.de')).toEqual([
    '"Meier, Ada" <a@x.de>',
    'b@x.de',
  ]);
  expect(typed('to', ['a@x.de'], 'a@x.de; b@x.de')).toEqual(['a@x.de', 'b@x.de']);
  // A comma before a digit belongs to an amount, and the other entries keep their places.
  expect(typed('zeile', ['Huth', '', '950'], 'Huth, , 950,50')).toEqual(['Huth', '', '950.50']);
  expect(typed('monate', ['Mai'], 'Mai, Juni,')).toEqual(['Mai', 'Juni']);
  // A minus is refused for a positive amount, but a plain number may change its sign.
  expect(typed('longitude', 9.5, '-71,5')).toBe(-71.5);
  expect(typed('id', 'a,5', '4712')).toBe('4712');
  expect(typed('item', { a: 1 }, '{"a":2}')).toEqual({ a: 2 });
  // The original is an object, so a list is refused even though it is valid JSON.
  expect(typed('item', { a: 1 }, '[{"a":2}]')).toBeInstanceOf(Error);
});

test('an argument can have any name', () => {
  // `JSON.parse` makes "__proto__" a property of its own, whereas in an object literal it would
  // set the prototype.
  const original = JSON.parse('{"__proto__":"a","constructor":"b","amount":1}');
  const { input, problems } = editedInput(original, JSON.parse('{"__proto__":"c","amount":"x"}'));
  // The comparison as text also shows the order of the arguments, and that "__proto__" is still an
  // ordinary property.
  expect(JSON.stringify(input)).toBe('{"__proto__":"c","constructor":"b","amount":1}');
  expect(Object.keys(problems)).toEqual(['amount']);
});

test('a field that was not changed leaves its argument as it is', () => {
  const input = {
    amount: '950',
    start: '2031-01-17T10:00:30+02:00',
    to: ['a@x.de', 'b@x.de'],
    note: null,
    x: { a: 1 },
  };
  // Each field gets back the text that it already shows. `editedInput` has to skip these before
  // reading them, because `readTime` would turn the 30 seconds of the start into zeros.
  const texts = Object.entries(input).map(([name, value]) => [name, fieldText(name, value)]);
  expect(editedInput(input, Object.fromEntries(texts))).toEqual({ input, problems: {} });
});

test('the payments of a list are changed like single ones, or taken out', () => {
  const payments = [
    { payee: 'Huth', amount: '95.00' },
    { payee: 'Krause', amount: 950, due: '2031-01-17' },
    { payee: 'Abt', amount: 10 },
  ];
  const input = { currency: 'USD', payments };
  const rows: TypedRows = [{ amount: '1.250,5' }, { amount: '900,50', due: '18.01.31' }, null];
  // The text keeps three entries, with null for the payment taken out. When it is read against the
  // shorter list of two, `typedRows` drops the null, so that the other texts meet their own rows
  // again.
  const text = textOfRows('payments', payments, rows);
  const changed = [
    { payee: 'Huth', amount: '1250.50' },
    { payee: 'Krause', amount: 900.5, due: '2031-01-18' },
  ];
  expect(editedInput(input, { payments: text })).toEqual({
    input: { currency: 'USD', payments: changed },
    problems: {},
  });
  // The card has the changed list after the decision, and then the same edit changes nothing.
  expect(editedInput({ payments: changed }, { payments: text }).input).toEqual({ payments: changed });

  for (const amount of ['1.25o', '900 €']) {
    const wrong = textOfRows('payments', payments, [{ amount }, {}, {}]);
    // Rows take their currency from the call around them, so "900 €" is refused beside USD. The
    // problem is filed under the name of the list, not of the member.
    expect(Object.keys(editedInput(input, { payments: wrong }).problems)).toEqual(['payments']);
  }
  // Rows without any typed text give the list's own text again, which `editedInput` takes for no
  // change.
  expect(textOfRows('payments', payments, typedRows(payments, ''))).toBe(fieldText('payments', payments));
});

test('a list that an earlier release let people edit as JSON keeps their changes', () => {
  const input = { payments: [{ payee: 'Huth', amount: 95 }, { payee: 'Abt' }] };
  // Neither draft is read row by row: the first holds a number where typed rows hold only texts,
  // and the second has fewer entries than the list. Both are therefore read as JSON and replace
  // the whole list.
  for (const payments of [[{ payee: 'Huth', amount: 90 }, { payee: 'Abt' }], [{ payee: 'Abt' }]]) {
    const typed = { payments: JSON.stringify(payments, null, 2) };
    expect(editedInput(input, typed)).toEqual({ input: { payments }, problems: {} });
  }
});

test('euros are refused in a list whose amounts the app takes in cents', () => {
  // `inCents` names members of the rows, so "amount" is found although the field itself is called
  // "payments".
  const fields = [{ name: 'payments', value: '', inCents: ['amount'] }];
  const type = (amount: string) => {
    const payments = [{ amount: 1500 }];
    const typed = { payments: textOfRows('payments', payments, [{ amount }]) };
    return editedInput({ payments }, typed, { kind: 'fields', fields });
  };
  expect(type('12,50').problems).toHaveProperty('payments');
  expect(type('1.250').input).toEqual({ payments: [{ amount: 1250 }] });
});
