import { expect, test } from 'vitest';
import { callTitle } from './call-title.ts';

const IBAN = 'DE02120300000000202051';

test.each<[unknown, string]>([
  [{ iban: IBAN, amount: 950, payee: 'Stadtwerke', currency: 'eur' }, 'Stadtwerke · 950 € — Bank: pay'],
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
  [{ zahlungsempfaenger: 'Huth', iban: 'DE02', betrag: 95 }, 'Huth · 95 · DE02 — Bank: pay'],
  [{ an: 'krause@x.de', betreff: 'Absage', text: 'Leider' }, 'krause@x.de · Absage — Bank: pay'],
  [{ to: '+49 30 1', message: 'Wir kommen um 9' }, '+49 30 1 · Wir kommen um 9 — Bank: pay'],
  [{ recipient: 'Huth', title: 'Abschlag 2', total: 95 }, 'Huth · 95 · Abschlag 2 — Bank: pay'],
  // The price of a piece is not the sum, and an order says how much of what.
  [{ modell: 'Eiche', menge: 2, preis: 1290 }, 'Eiche · 2 × 1.290 — Bank: pay'],
  [{ artikel: 'Stuhl', anzahl: 50, notiz: 'eilt' }, 'Stuhl · Menge 50 · eilt — Bank: pay'],
  [{ kunde: 'Huth', rate: 950, anzahl: 12 }, 'Huth · Menge 12 · 950 — Bank: pay'],
  [
    { customer: 'Huth', items: [{ description: 'Pflege', quantity: 14, unit_price: 18.5 }] },
    'Huth · Pflege · 14 × 18,50 — Bank: pay',
  ],
  [
    {
      lieferant: 'Huth',
      artikel: [
        { artikelnummer: '12345678', bezeichnung: 'Stuhl', menge: 4 },
        { bezeichnung: 'Tisch', menge: 1 },
      ],
      lieferdatum: '2031-01-17',
    },
    'Huth · Fr., 17.01.31 · 2 Einträge: Stuhl Menge 4, Tisch Menge 1 — Bank: pay',
  ],
  [{ empfaenger: 'Huth', anzahlung: 95, objekt: 'B 7' }, 'Huth · 95 · B 7 — Bank: pay'],
  [{ kunde: 'Huth', rate: '95.00', datum: '2031-01-17' }, 'Huth · 95.00 · Fr., 17.01.31 — Bank: pay'],
  [
    { creditor: 'Huth', instructedAmount: { amount: '95.00', currency: 'EUR' } },
    'Huth · 95,00 € — Bank: pay',
  ],
  [{ payee: 'Huth\u202E', amount: 950, iban: 'DE02' }, 'DE02 · 950 — Bank: pay'],
  [{ titel: 'Urlaub', von: '2031-01-17' }, 'Urlaub · Fr., 17.01.31 — Bank: pay'],
  [{ start: { dateTime: '2031-01-17T09:00' } }, 'Fr., 17.01.31, 09:00 — Bank: pay'],
  [{ payment: { payee: 'Huth', amount: 95 } }, 'Huth · 95 — Bank: pay'],
  [
    { account: 'Giro', payments: [{ payee: 'Huth', amount: 95 }, { payee: 'Krause' }] },
    '2 Einträge: Huth 95, Krause — Bank: pay',
  ],
  [
    {
      date: '2031-01-17',
      currency: 'EUR',
      payments: ['Huth', 'Krause', 'Abt', 'Ohm'].map((payee) => ({ payee, amount: 95.5 })),
    },
    '382 € in 4 Einträgen: Huth 95,50 €, Krause 95,50 €, Abt 95,50 € … · Fr., 17.01.31 — Bank: pay',
  ],
  [
    {
      titel: 'Löhne Mai',
      total: 190,
      payments: [
        { name: 'Huth', amount: 95 },
        { name: 'Krause', amount: 95 },
      ],
    },
    'Löhne Mai · 190 · 2 Einträge: Huth 95, Krause 95 — Bank: pay',
  ],
  [
    { vorlage: 'Einladung', personen: [{ email: 'a@x.de' }, { email: 'b@x.de' }] },
    'Einladung · 2 Einträge: a@x.de, b@x.de — Bank: pay',
  ],
  [
    { summary: 'Zahnarzt', start: '2031-01-17T10:00:00', time_zone: 'America/New_York' },
    'Zahnarzt · Fr., 17.01.31, 10:00 Ortszeit New York — Bank: pay',
  ],
  [{ titel: 'Zahnarzt', datum: '17.01.2031', uhrzeit: '9:30' }, 'Zahnarzt · 17.01.2031, 9:30 — Bank: pay'],
  // A name tells more than an id, and a sum more than a count, whatever the arguments are called.
  [{ customer_id: 'cus_9s8d7f6g5h', mieter: 'Huth', kaution: '950,00' }, 'Huth · 950,00 — Bank: pay'],
  [{ mieter: 'Huth', iban: IBAN, kaution: 1200 }, 'Huth · 1.200 — Bank: pay'],
  [
    { total_count: 3, to: ['a@x.de', 'b@x.de', 'c@x.de'], rate: '95 €' },
    'a@x.de und 2 weitere · 95 € — Bank: pay',
  ],
  [{ empfaenger: 'cus_9s8d7f6g5h', betrag: 95 }, 'cus_9s8d7f6g5h · 95 — Bank: pay'],
  [{ customer: 'cus_9s8d7f6g5h', amount: 95, description: 'Seminar' }, 'Seminar · 95 — Bank: pay'],
  [{ from_account: 'DE75512108001245126199', to_account: IBAN, amount: 80 }, `${IBAN} · 80 — Bank: pay`],
  [
    { guest: { name: 'Huth' }, from: '2031-01-17', to: '2031-01-20', price: 95 },
    'Huth · 95 · Fr., 17.01.31 — Bank: pay',
  ],
  // The title names what is paid, and neither a number of the purpose nor a part of the sum.
  [{ payee: 'Huth', reference: '512 345 678', fee: 1.5, amount: 95 }, 'Huth · 95 · 512 345 678 — Bank: pay'],
  [{ payee: 'Huth', reference: '512 345 678', rate: '95.00' }, 'Huth · 95.00 · 512 345 678 — Bank: pay'],
  [{ kunde: 'Huth', betrag_netto: 100, betrag_brutto: 119 }, 'Huth · 119 — Bank: pay'],
  [{ notiz: 'Milch kaufen', liste: 3 }, 'Milch kaufen · liste 3 — Bank: pay'],
  [{ id: 4712, force: true, note: 'x'.repeat(500) }, 'Bank: pay (4712)'],
  ['text', 'Bank: pay'],
])('the title of a call with %j is "%s"', (input, title) => {
  expect(callTitle(input, 'Bank: pay')).toBe(title);
});

test('an amount has the unit in which the tool takes it', () => {
  expect(callTitle({ amount: 95_000, currency: 'eur' }, 'Pay', () => 'Cent')).toBe('95.000 Cent — Pay');
});
