/*
 * Checks how the value of an argument is classified and written for people, which currency or time
 * zone stands beside it, and which German name the argument gets. The form of the value comes
 * first and the name settles what the form leaves open, so many cases differ in only one of the
 * two. Expected times are those of Berlin.
 */
import { expect, test } from 'vitest';
import { argumentLabel, readArgument } from './arguments.ts';

const CALL = { currency: 'eur', time_zone: 'America/New_York' };

// The same text can read differently by name: "1.250" is an amount for `amount` but plain text for
// `version`. 2031-02-30 has the form of a day but names none, so it stays text.
test.each<[string, unknown, string, string, string?]>([
  ['amount', 1250.5, 'amount', '1.250,50'],
  ['betrag_eur', '900.50', 'amount', '900,50', '€'],
  ['gesamtbetrag', '1250.00', 'amount', '1.250,00'],
  ['amount', '1.250', 'amount', '1.250'],
  ['price', 1.789, 'amount', '1,789'],
  ['amount', '-95.00', 'amount', '-95,00'],
  ['unitPrice', 0.125, 'amount', '0,125'],
  ['amount', { value: '950.00', currency: 'EUR' }, 'amount', '950,00', '€'],
  [
    'amount',
    { value: 950, currency: 'EUR' },
    'nested',
    JSON.stringify({ value: 950, currency: 'EUR' }, null, 2),
  ],
  // The form of the next values says that they are amounts, whatever their arguments are called.
  ['kaution', '1.250,50', 'amount', '1.250,50'],
  ['gage', 3500, 'amount', '3.500'],
  ['rate', '1,250.50', 'amount', '1.250,50'],
  ['rate', 'EUR 1.250', 'amount', '1.250', '€'],
  ['rate', '49.9 USD', 'amount', '49,90', 'USD'],
  ['version', '2.10', 'text', '2.10'],
  ['version', '1.250', 'text', '1.250'],
  ['total_count', 3000, 'number', '3000'],
  ['cost_center', 4711, 'number', '4711'],
  ['year', 2031, 'number', '2031'],
  ['longitude', -71.5, 'number', '-71,5'],
  // The offset is that of summer time, so this is nine o'clock.
  ['start', '2031-01-17T10:00:00+02:00', 'time', 'Fr., 17.01.31, 09:00'],
  ['start', '2031-07-17T10:00', 'time', 'Do., 17.07.31, 10:00'],
  [
    'start',
    { dateTime: '2031-07-17T10:00', timeZone: 'Asia/Tokyo' },
    'time',
    'Do., 17.07.31, 10:00',
    'Ortszeit Tokyo',
  ],
  ['von', '17.01.2031, 9:30 Uhr', 'time', '17.01.2031, 9:30 Uhr'],
  ['date', '2031-01-17', 'day', 'Fr., 17.01.31'],
  ['date', '2031-02-30', 'text', '2031-02-30'],
  ['notify', false, 'flag', 'Nein'],
  ['kontakt', 'Ada <ada@example.com>', 'address', 'Ada <ada@example.com>'],
  ['konto', 'DE02 1203 0000 0000 2020 51', 'address', 'DE02 1203 0000 0000 2020 51'],
  ['kunde', 'cus_9s8d7f6g5h', 'id', 'cus_9s8d7f6g5h'],
  ['folder_id', 'abc', 'id', 'abc'],
  ['note', '', 'text', ''],
  ['to', ['a@x.de', 'b@x.de'], 'list', 'a@x.de, b@x.de'],
  ['items', [{ a: 1 }], 'rows', JSON.stringify([{ a: 1 }], null, 2)],
  ['items', [{ a: 1 }, 2], 'nested', JSON.stringify([{ a: 1 }, 2], null, 2)],
])('%s %j is of the kind %s and reads "%s"', (name, value, kind, text, unit) => {
  const read = readArgument(name, value);
  // Without a fifth value the spread adds nothing, so the result must have no unit.
  expect(read).toEqual({ kind, text, ...(unit && { unit }) });
  // Cards of earlier releases have raw values, so the page reads all stored texts once more.
  expect(readArgument(name, read.text).text).toBe(read.text);
});

// A currency in the value itself wins over the one beside it, hence USD despite `eur`. "10:00" has
// no date, so the clocks are compared for the current moment; New York differs from Berlin on
// every day of the year.
test.each<[string, unknown, string | undefined]>([
  ['amount', 950, '€'],
  ['amount', '95 USD', 'USD'],
  ['start', '2031-01-17T10:00:00', 'Ortszeit New York'],
  ['uhrzeit', '10:00', 'Ortszeit New York'],
  // An offset names the moment, which reads as Berlin time. Nobody must take it for the time in New York.
  ['start', '2031-01-17T10:00:00-05:00', 'Ortszeit Berlin'],
  ['year', 2031, undefined],
])('beside a currency and a time zone, %s %j has the unit %s', (name, value, unit) => {
  expect(readArgument(name, value, CALL).unit).toBe(unit);
});

// Vienna's clocks show the same as Berlin's, so no unit is needed. `Intl` rejects "Pacific
// Standard Time", which then counts as different and is shown as written.
test.each([
  ['Europe/Vienna', undefined],
  ['UTC', 'UTC'],
  ['Pacific Standard Time', 'Pacific Standard Time'],
])('a time beside the time zone %s has the unit %s', (timeZone, unit) => {
  expect(readArgument('start', '2031-01-17T10:00', { timeZone }).unit).toBe(unit);
});

// The first word of the name selects the zone, so `arrival_time` takes `arrival_time_zone`. Berlin
// for the departure gives no unit and doesn't fall back to the other zone.
test('a beginning and an end can have a time zone each', () => {
  const zones = { departure_time_zone: 'Europe/Berlin', arrival_time_zone: 'America/New_York' };
  const units = ['departure_time', 'arrival_time'].map(
    (name) => readArgument(name, '2031-01-17T10:00', zones).unit,
  );
  expect(units).toEqual([undefined, 'Ortszeit New York']);
});

test('known arguments have German names', () => {
  expect([argumentLabel('to', 'address'), argumentLabel('to', 'day')]).toEqual(['An', 'to']);
  // "payee_name" is found only after its ending is removed. "constructor" must stay as it is,
  // which a lookup in a plain object would break through inherited members.
  expect(
    ['amount', 'currency_code', 'startTime', 'due_date', 'payee_name', 'folder_id', 'constructor'].map(
      (name) => argumentLabel(name),
    ),
  ).toEqual(['Betrag', 'Währung', 'Beginn', 'Fällig', 'Empfänger', 'folder_id', 'constructor']);
});
