import { expect, test } from 'vitest';
import { callTitle } from './call-title.ts';

test.each<[unknown, string]>([
  [{ iban: 'DE02', amount: 950, payee: 'Stadtwerke', currency: 'eur' }, 'Stadtwerke · 950 € — Bank: pay'],
  [{ iban: 'DE02', betrag: '950.5', verwendungszweck: 'R 12' }, 'DE02 · 950,50 · R 12 — Bank: pay'],
  [{ summary: 'Zahnarzt', start: '2031-01-17T09:00' }, 'Zahnarzt · Fr., 17.01.31, 09:00 — Bank: pay'],
  [
    { creditor_name: 'Krause', amount: { value: '950.00', currency: 'EUR' }, reference: 'R 12' },
    'Krause · 950,00 € · R 12 — Bank: pay',
  ],
  [
    { empfaenger: { name: 'Krause', iban: 'DE02' }, sum: 95, zweck: 'Grab 14' },
    'Krause · 95 · Grab 14 — Bank: pay',
  ],
  [{ empfaenger: 'Krause', betrag: '1.290,00 €' }, 'Krause · 1.290,00 € — Bank: pay'],
  [{ lieferant: 'Blumen Huth', summe: '49,90 €', waehrung: 'EUR' }, 'Blumen Huth · 49,90 € — Bank: pay'],
  [{ zahlungsempfaenger: 'Huth', iban: 'DE02', betrag: 95 }, 'Huth, DE02 · 95 — Bank: pay'],
  [{ an: 'krause@x.de', betreff: 'Absage', text: 'Leider' }, 'krause@x.de · Absage — Bank: pay'],
  [{ to: '+49 30 1', message: 'Wir kommen um 9' }, '+49 30 1 · Wir kommen um 9 — Bank: pay'],
  [{ recipient: 'Huth', title: 'Abschlag 2', total: 95 }, 'Huth · 95 · Abschlag 2 — Bank: pay'],
  [{ modell: 'Eiche', menge: 2, preis: 1290 }, 'Eiche · 1.290 — Bank: pay'],
  [{ empfaenger: 'Huth', anzahlung: 95, objekt: 'B 7' }, 'Huth · 95, B 7 — Bank: pay'],
  [{ kunde: 'Huth', rate: '95.00', datum: '2031-01-17' }, 'Huth, 95.00 · Fr., 17.01.31 — Bank: pay'],
  [{ creditor: 'Huth', instructedAmount: { amount: '95.00', currency: 'EUR' } }, 'Huth · 95,00 — Bank: pay'],
  [{ titel: 'Urlaub', von: '2031-01-17' }, 'Urlaub · Fr., 17.01.31 — Bank: pay'],
  [{ start: { dateTime: '2031-01-17T09:00' } }, 'Fr., 17.01.31, 09:00 — Bank: pay'],
  [{ payment: { payee: 'Huth', amount: 95 } }, 'Huth · 95 — Bank: pay'],
  [
    { account: 'Giro', payments: [{ payee: 'Huth', amount: 95 }, { payee: 'Krause' }] },
    'Huth · 95 und 1 weitere — Bank: pay',
  ],
  [{ id: 4712, force: true, note: 'x'.repeat(500) }, 'Bank: pay (4712)'],
  ['text', 'Bank: pay'],
])('the title of a call with %j is "%s"', (input, title) => {
  expect(callTitle(input, 'Bank: pay')).toBe(title);
});

test('an amount has the unit in which the tool takes it', () => {
  expect(callTitle({ amount: 95_000, currency: 'eur' }, 'Pay', () => 'Cent')).toBe('95.000 Cent — Pay');
});
