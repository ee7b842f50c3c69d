/*
 * Checks the one-line German titles that tell a person what a call would do. `callTitle` builds
 * such a line from the call's input and puts the name of the tool at its end. `changedTitle` takes
 * a finished title with the old and the new input, and carries the changed values over into it.
 * The expected texts are exact, so they also fix the order of the parts, the labels, and the
 * German form of numbers and dates.
 */
import { expect, test } from 'vitest';
import { callTitle, changedTitle } from './call-title.ts';

const IBAN = 'DE02120300000000202051';

// Each row has an input and its whole title. No title has more than three parts before the dash,
// so the order decides what is lost: the hotel booking drops `naechte`, the direct debit its
// `purpose`. A number gets decimals only if it needs them, as 950 gives "950" and 18.5 gives
// "18,50", but the text "950.00" keeps its own as "950,00". A payee of 67 characters moves behind
// the amount, and one with an invisible direction mark is left out. If no field is worth a part,
// the tool's name stands alone, with the id in brackets.
test.each<[unknown, string]>([
  // The call says what is money, who gets it, and what an entry is called.
  [
    { iban: IBAN, amount: 950, payee: 'Stadtwerke', currency: 'eur' },
    `Stadtwerke · 950 € · IBAN ${IBAN} — Bank: pay`,
  ],
  [
    { creditor_name: 'Krause', amount: { value: '950.00', currency: 'EUR' }, reference: 'R 12' },
    'Krause · 950,00 € · Verwendungszweck R 12 — Bank: pay',
  ],
  [
    { empfaenger: { name: 'Krause', iban: IBAN }, betrag: '95 €', zweck: 'Grab 14' },
    'Krause · 95 € · Verwendungszweck Grab 14 — Bank: pay',
  ],
  [{ an: 'krause@x.de', betreff: 'Absage', id: 4712 }, 'krause@x.de · Absage · id 4712 — Bank: pay'],
  [{ recipient: 'Huth', title: 'Abschlag 2', total: 95 }, 'Huth · Summe 95 · Abschlag 2 — Bank: pay'],
  [{ payee: 'Amt '.repeat(17).trim(), amount: 95 }, `Betrag 95 · ${'Amt '.repeat(17).trim()} — Bank: pay`],
  // Every other number, day and time stands behind the label that the card has for it.
  [{ summary: 'Zahnarzt', start: '2031-01-17T09:00' }, 'Zahnarzt · Beginn Fr., 17.01.31, 09:00 — Bank: pay'],
  [
    { titel: 'Umzug', alter_beginn: '2031-01-17', neuer_beginn: '2031-01-20' },
    'Umzug · neuer_beginn Mo., 20.01.31 · alter_beginn Fr., 17.01.31 — Bank: pay',
  ],
  [
    { artikel: 'Stuhl', alter_preis: 100, neuer_preis: 120 },
    'artikel Stuhl · neuer_preis 120 · alter_preis 100 — Bank: pay',
  ],
  [{ kunde: 'Huth', artikel: '4711', menge: 3, preis: '18,50' }, 'Huth · Menge 3 · Preis 18,50 — Bank: pay'],
  [{ modell: 'Eiche', anzahl: 2, gesamtpreis_eur: 380 }, 'modell Eiche · Summe 380 € · Menge 2 — Bank: pay'],
  [
    { kunde: 'Huth', betrag_netto: 100, betrag_brutto: 119 },
    'Huth · betrag_netto 100 · betrag_brutto 119 — Bank: pay',
  ],
  [{ to: '+49 30 1', message: 'Wir kommen um 9' }, '+49 30 1 · Nachricht Wir kommen um 9 — Bank: pay'],
  // The price of a booking and the guests of an appointment stand before its other details.
  [
    { hotel: 'Stern', anreise: '2031-01-17', naechte: 2, preis: '178 €' },
    'hotel Stern · Preis 178 € · anreise Fr., 17.01.31 — Bank: pay',
  ],
  [{ reason: 'duplicate', amount: '95 €' }, '95 € · reason duplicate — Bank: pay'],
  [
    {
      summary: 'Zahnarzt',
      start: '2031-01-17',
      end: '2031-01-18',
      attendees: [{ email: 'a@x.de' }, { email: 'b@x.de' }],
    },
    'Zahnarzt · Beginn Fr., 17.01.31 · 2 Teilnehmer: a@x.de, b@x.de — Bank: pay',
  ],
  [{ titel: '1984', stueck: '14 Kisten' }, 'Titel 1984 · stueck 14 Kisten — Bank: pay'],
  [
    { guest: { name: 'Huth' }, from: '2031-01-17', to: '2031-01-20' },
    'guest Huth · from Fr., 17.01.31 · to Mo., 20.01.31 — Bank: pay',
  ],
  [
    { summary: 'Zahnarzt', start: { dateTime: '2031-01-17T10:00:00', timeZone: 'America/New_York' } },
    'Zahnarzt · Beginn Fr., 17.01.31, 10:00 Ortszeit New York — Bank: pay',
  ],
  // Beside two numbers, or in an object with a number, a currency does not say which of them is in euros.
  [
    { artikel: 'Stuhl', amount: 3, price: 18.5, currency: 'EUR' },
    'artikel Stuhl · Betrag 3 · Preis 18,50 — Bank: pay',
  ],
  [{ kunde: 'Huth', amount: { value: 95_000, currency: 'EUR' } }, 'Huth · Betrag 95.000 — Bank: pay'],
  [{ alt: { betrag: '95 €' }, neuer_betrag: '99 €' }, 'neuer_betrag 99 € · alt Betrag 95 € — Bank: pay'],
  // Of two payees, both have their labels.
  [
    { alt: { empfaenger: 'Krause' }, neu: { empfaenger: 'Huth' }, betrag: 95 },
    'neu Empfänger Huth · Betrag 95 · alt Empfänger Krause — Bank: pay',
  ],
  [
    { from_account: 'DE75512108001245126199', to_account: IBAN, amount: 80 },
    `Betrag 80 · to_account ${IBAN} · from_account DE75512108001245126199 — Bank: pay`,
  ],
  [
    { debtor: { name: 'Ohm' }, creditor: { name: 'Krause' }, betrag: '95 €', zweck: 'Grab 14' },
    'Krause · 95 € · Verwendungszweck Grab 14 — Bank: pay',
  ],
  // Only the debtor tells a direct debit from those of other members.
  [
    { debtor: 'Ohm', amount: 36.2, due_date: '2031-01-17', purpose: 'Umlage' },
    'debtor Ohm · Betrag 36,20 · Fällig Fr., 17.01.31 — Bank: pay',
  ],
  [
    { customer: 'cus_9s8d7f6g5h', customer_name: 'Huth', amount: 95 },
    'Huth · Betrag 95 · Kunde cus_9s8d7f6g5h — Bank: pay',
  ],
  [{ payment: { payee: 'Huth', amount: 95 } }, 'Huth · Betrag 95 — Bank: pay'],
  [
    { account: 'Giro', payments: [{ payee: 'Huth', amount: 95 }, { payee: 'Krause' }] },
    '2 Zahlungen: Huth Betrag 95, Krause · account Giro — Bank: pay',
  ],
  [
    { currency: 'EUR', payments: ['Huth', 'Krause', 'Abt', 'Ohm'].map((payee) => ({ payee, amount: 95.5 })) },
    '382 € in 4 Zahlungen: Huth 95,50 €, Krause 95,50 €, Abt 95,50 € … — Bank: pay',
  ],
  [
    { customer: 'Huth', items: [{ number: '4711', description: 'Pflege', quantity: 14, unit_price: 18.5 }] },
    'Huth · items: Beschreibung Pflege Menge 14 — Bank: pay',
  ],
  [{ payee: 'Huth\u202E', amount: 950, iban: 'DE02' }, 'IBAN DE02 · Betrag 950 — Bank: pay'],
  [{ id: 4712, force: true, note: 'x'.repeat(500) }, 'Bank: pay (id 4712)'],
  ['text', 'Bank: pay'],
])('the title of a call with %j is "%s"', (input, title) => {
  expect(callTitle(input, 'Bank: pay')).toBe(title);
});

test('a title has the unit that the schema names, and the time of a known tool without its name', () => {
  // `unitOf` answers "Cent" for whichever field it is asked about, and `known` names the field
  // whose label is dropped.
  const options = { unitOf: () => 'Cent', known: 'start' };
  // The unit of the schema wins over `currency`. With "€" the title would name a hundred times the
  // real sum.
  expect(callTitle({ amount: 95_000, currency: 'eur' }, 'Pay', options)).toBe('95.000 Cent — Pay');
  // Without `known` the same date reads "Beginn Fr., 17.01.31", as in the table above.
  expect(callTitle({ summary: 'Zahnarzt', start: '2031-01-17' }, 'Termin', options)).toBe(
    'Zahnarzt · Fr., 17.01.31 — Termin',
  );
});

// The same day with no label, with the raw field name and with the German label. Stored titles can
// have each of these forms, so the new date must find its place in all three.
test.each(['Fr., 17.01.31', 'due Fr., 17.01.31', 'Fällig Fr., 17.01.31'])(
  'a changed title has the new values, also if an earlier release wrote "%s"',
  (due) => {
    const call = { payee: 'Huth', amount: 950, currency: 'EUR', due: '2031-01-17' };
    const now = { ...call, amount: 900, due: '2031-01-20' };
    // The label has to survive as it was written; just the day changes, from Friday the 17th to
    // Monday the 20th, and the amount from 950 to 900.
    expect(changedTitle(`Huth · 950 € · ${due} — Bank: pay`, call, now)).toBe(
      `Huth · 900 € · ${due.replace('Fr., 17.', 'Mo., 20.')} — Bank: pay`,
    );
  },
);

test('the changed title of a payment in cents has the new sum', () => {
  const call = { payee: 'Huth', amount_cents: 8420, currency: 'EUR' };
  const now = { ...call, amount_cents: 9000 };
  // The field's name gives the unit here, although `currency` says EUR: 8420 stands in the title
  // as "8.420 Cent", not as 84,20 €, and has to be found in that form.
  expect(changedTitle('Huth · 8.420 Cent — Bank', call, now)).toBe('Huth · 9.000 Cent — Bank');
});

test('the changed title of an appointment has its new name', () => {
  const call = { event_id: 'a1', summary: 'Zahnarzt' };
  // The words "Termin · neuer Titel" aren't in the input. They must stay, which a title built anew
  // from the call could not ensure.
  expect(changedTitle('Termin · neuer Titel Zahnarzt — Kalender', call, { ...call, summary: 'Arzt' })).toBe(
    'Termin · neuer Titel Arzt — Kalender',
  );
});

test('lists within lists take no time', () => {
  let input: object = { amount: 95 };
  // Both entries are the same object, so 500 levels cost little memory, but a walk through all of
  // them would visit 2 to the power of 500 payments. The title must stop early and shows "…" for
  // what it didn't open.
  for (let depth = 0; depth < 500; depth++) input = { payments: [input, input] };
  expect(callTitle(input, 'Pay')).toBe('2 Zahlungen: … — Pay');
});

test('the title of a long list of payments has its sum', () => {
  // 400 times 84.2 is 33,680. Since 84.2 has no exact binary form, adding it up can leave a tiny
  // remainder, which must not show in the title. The sum covers all entries, although only the
  // first three are named.
  const payments = Array.from({ length: 400 }, (_, index) => ({ payee: `Hof ${index + 1}`, amount: 84.2 }));
  expect(callTitle({ currency: 'EUR', payments }, 'Pay')).toBe(
    '33.680 € in 400 Zahlungen: Hof 1 84,20 €, Hof 2 84,20 €, Hof 3 84,20 € … — Pay',
  );
});
