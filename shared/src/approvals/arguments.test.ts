import { expect, test } from 'vitest';
import { argumentKind, argumentLabel, argumentText } from './arguments.ts';

test.each<[string, unknown, string, string]>([
  ['amount', 1250.5, 'amount', '1.250,50'],
  ['betrag_eur', '900.50', 'amount', '900,50'],
  ['gesamtbetrag', '1250.00', 'amount', '1.250,00'],
  ['amount', '1.250', 'text', '1.250'],
  ['unitPrice', 0.125, 'amount', '0,125'],
  ['year', 2031, 'number', '2031'],
  ['longitude', -71.5, 'number', '-71,5'],
  // The offset is that of summer time, so this is nine o'clock.
  ['start', '2031-01-17T10:00:00+02:00', 'time', 'Fr., 17.01.31, 09:00'],
  ['start', '2031-07-17T10:00', 'time', 'Do., 17.07.31, 10:00'],
  ['date', '2031-01-17', 'day', 'Fr., 17.01.31'],
  ['date', '2031-02-30', 'text', '2031-02-30'],
  ['notify', false, 'flag', 'Nein'],
  ['to', ['a@x.de', 'b@x.de'], 'list', 'a@x.de, b@x.de'],
  ['items', [{ a: 1 }], 'nested', JSON.stringify([{ a: 1 }], null, 2)],
])('%s %j is of the kind %s and reads "%s"', (name, value, kind, text) => {
  expect([argumentKind(name, value), argumentText(name, value)]).toEqual([kind, text]);
});

test('known arguments have German names', () => {
  expect(['amount', 'startTime', 'due_date', 'folder_id', 'constructor'].map(argumentLabel)).toEqual([
    'Betrag',
    'Beginn',
    'Fällig',
    'folder_id',
    'constructor',
  ]);
});
