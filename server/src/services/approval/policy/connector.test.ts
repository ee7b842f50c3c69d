/*
 * Checks how connector calls are classified, from a tool's bare name up to the card that a person
 * sees. The name tables fix what `nameEffect` reads out of German and English names. Other tests
 * send the classification on to `decide`, `grantFor` and `riskLine`, because a changed effect
 * shows there as a question, a different permission key or another warning. The mail tests compare
 * titles and previews exactly, so that no recipient or argument drops out unnoticed. Each test
 * builds its own input and shares nothing with the others.
 */
import type { Effect } from '@norv/shared/records/approval';
import { expect, test } from 'vitest';
import { classifyConnector, connectorPrefixes, doubtOfName, mailPreview, nameEffect } from './connector.ts';
import { decide } from './decide.ts';
import { grantFor } from './grants.ts';
import { riskLine } from './risk-line.ts';
import { fieldsPreview } from './text.ts';

// Many names form near pairs that guard one rule. In "crm_get_reset_date" the word "get" can't be
// a noun, so the name reads despite "reset". In "list_delete" a changing verb follows "list", so
// it deletes. "suchen_und_buchen" contains "und", which rules out reading, and "buchen" makes it
// money. When changing a word list, add both the name that should match and its harmless
// neighbour.
test.each<[Effect, string]>([
  [
    'read',
    `list_files crm_search notion-fetch gcal_list_events list_closed_issues crm_get_reset_date saved_search get_balance
     list_orders orders_list payment_get search_archive list_merge_requests search_posts read_messages getAccessibleResources contact_info
     list_bestellungen bestellstatus_abfragen kunden_suchen suche_kunden liste_termine zeige_rechnungen kontostand_abrufen
     getBuchungen zahlungen_anzeigen buchstaben_zaehlen crm_get_bestellung kündigungen_auflisten posteingang_lesen zaehlerstand_ablesen
     get_sepa_mandates forderungen_anzeigen chargen_auflisten eigentümergemeinschaft_suchen zimmergebuehren_anzeigen
     zeige_offene_posten envelope_list zoho_sign_list_documents kunden_liste bestellungen_liste produkt_suche`,
  ],
  [
    'money',
    `ueberweisen überweisen rechnung_bezahlen bestellung_aufgeben flug_buchen create_buchung gutschein_kaufen
     dauerauftrag_anlegen create_sammelueberweisung send_money buy_item book_flight checkout buche_show kontoÜberweisung buy_list suchen_und_buchen
     anzeigen_buchen hotelbuchung_anlegen gutschrift_anlegen add_funds find_and_book_flight
     sepa_einzug_anlegen auskehrung_anlegen firmenlastschrift_anlegen create_direct_debit send_wire pay_draft_invoice reimburse_expense`,
  ],
  [
    'delete',
    `kunde_loeschen kunde_löschen eintrag_entfernen abo_kuendigen bestellung_stornieren vertragKündigen
     suche_und_loesche_kunde in_papierkorb_verschieben liste_loeschen loesche_liste download_loeschen
     markiere_als_gelöscht lösch_liste remove_label delete_draft archive_list list_delete task_list_archive`,
  ],
  ['permissions', 'share_draft invite_user'],
  ['production', 'merge_pull_request list_merge'],
  ['legal', 'create_envelope sign_document send_for_signature vertrag_unterschreiben'],
  ['publish', 'create_post beitrag_suchen_und_posten publish_draft'],
  ['communicate', 'create_chat_message send_email guest_list_notify notify_list create_invitation'],
  [
    'modify-external',
    `create_subscription abo_anlegen einzug_erstellen guthaben_aufladen settle_balance gasrechnung_anweisen do_something
     create_event termin_anlegen update_user add_book remove_background generate_image submit_draft
     anzahl_setzen buchstaben_ersetzen entfernung_setzen listenpreis_aendern separate_pages
     create_list add_task_to_list clear_list cancel_transactions listingCancel liste_leeren liste_freigeben teile_liste
     write_query query_ausfuehren write_list refresh_view trigger_download
     copy_list unsubscribe_from_list
     sign_in find_and_replace find_replace list_update get_or_create_contact getraenke_liefern getraenkelieferung end_listing postfach_leeren`,
  ],
])('in own apps, these names mean %s, and an autopilot asks for all that do not read', (effect, names) => {
  // Splits at any whitespace, since the name lists run over several indented lines.
  for (const name of names.split(/\s+/)) {
    const call = { effect: nameEffect(name), title: '', preview: fieldsPreview({}) };
    // Leaves out the third argument of `doubtOfName`, so the strict rule for own apps applies: a
    // known verb does not remove the doubt about a change.
    const decision = decide('L3', { ...call, ...doubtOfName(name, call.effect) });
    // The name is part of the compared array so that a failure shows which of the many names
    // broke.
    expect([name, call.effect, decision.kind]).toEqual([name, effect, effect === 'read' ? 'allow' : 'ask']);
  }
});

test.each([
  // The tool's name, whether its calls ask at L2, and whether they ask at L3
  ['update_issue', false, false],
  ['update_issue_status', true, false],
  ['gcal_create_event', true, false],
  ['do_something', true, true],
  ['reset_balance', true, true],
])('in an account connector, a known verb in %s is enough for an autopilot', (name, atL2, atL3) => {
  // "update_issue" starts with a writing verb and raises no doubt. "status" makes the second name
  // uncertain, and "gcal" in front does so for the third, but both have a known verb.
  // "do_something" has no known verb and "reset" is among the more serious ones, so those two also
  // count as unknown tools, and L3 asks.
  const call = classifyConnector('Acme', name, {});
  const asks = (['L2', 'L3'] as const).map((level) => decide(level, call).kind === 'ask');
  expect(asks).toEqual([atL2, atL3]);
});

test('an account connector whose argument speaks of cents shows no euros', () => {
  const input = { payee: 'Huth', amount_cents: 8420, currency: 'EUR' };
  const { title, preview } = classifyConnector('Bank', 'refund', input);
  // 8420 cents would be 84,20 €. The title has to keep the number and its unit as sent, with only
  // the German thousands separator added.
  expect(title).toBe('Huth · 8.420 Cent — Bank: refund');
  expect(preview).toMatchObject({
    fields: expect.arrayContaining([expect.objectContaining({ unit: 'Cent' })]),
  });
});

test('a colleague asks before an account connector writes to people', () => {
  const asks = (input: object) => decide('L2', classifyConnector('Calendar', 'create_event', input)).kind;
  // An address in free text invites nobody, so this stays an ordinary change. In the next two
  // calls the address stands in an attendee field, nested or German, and the call asks.
  expect(asks({ summary: 'Jour fixe', description: 'von ada@example.com' })).toBe('allow');
  expect(asks({ event: { attendees: [{ email: 'ada@example.com' }] } })).toBe('ask');
  expect(asks({ teilnehmer: ['ada@example.com'] })).toBe('ask');
});

test('a call of an account connector that removes a page asks like a deletion', () => {
  const call = (name: string, input: object) => classifyConnector('Notion', name, input);
  // The name alone means an ordinary change. The nested `allow_deleting_content` raises it to a
  // deletion, and the risk line follows the raised effect.
  const update = call('notion-update-page', { data: { command: 'replace', allow_deleting_content: true } });
  expect([update.effect, riskLine('mcp__Notion__notion-update-page', update)]).toEqual([
    'delete',
    'Löscht etwas; das lässt sich vielleicht nicht wiederherstellen.',
  ]);
  // In a tool that reads, `archived` is a filter, so the input must not raise the effect here.
  expect(call('search_pages', { archived: true }).effect).toBe('read');
});

test('a lasting permission to enter appointments does not cover invitations', () => {
  // Builds the key from the classification of the same input, as the effect can depend on the
  // arguments and not just on the tool's name.
  const keyFor = (input: object) =>
    grantFor('mcp__Calendar__create_event', input, classifyConnector('Calendar', 'create_event', input)).key;
  const plain = keyFor({ summary: 'Zahnarzt' });
  // Another title for the appointment must give the same key; otherwise a lasting permission would
  // fit only one appointment.
  expect(keyFor({ summary: 'Jour fixe' })).toBe(plain);
  expect(keyFor({ summary: 'Jour fixe', attendees: ['ada@example.com'] })).not.toBe(plain);
});

test("mails are recognised by the server's name or by their fields", () => {
  const mail = { to: 'Ada <ada@example.com>, bo@example.com', subject: 'Hallo', body: 'Text' };
  const cases: [string, string, object, string, string][] = [
    ['My_Mail', 'send_message', {}, 'communicate', 'Mail'],
    ['Acme', 'send_email', mail, 'communicate', 'Hallo · Mail an Ada <ada@example.com>, bo@example.com'],
    ['Acme', 'send_email', { to: 'ada@example.com' }, 'communicate', 'ada@example.com — Acme: send_email'],
    ['Outlook', 'reply_all', { to: 'a@example.com' }, 'communicate', 'Antwort an a@example.com'],
    ['Outlook', 'reply_all', { id: 'm1', body: 'Guten Tag,\n\ngern.' }, 'communicate', 'Antwort'],
    [
      'Outlook',
      'reply',
      { id: 'm1', body: 'Sehr geehrte Frau Huth,\n\ngern.' },
      'communicate',
      'Antwort: Sehr geehrte Frau Huth',
    ],
    [
      'Outlook',
      'send',
      { ...mail, to: ['a@x.de', 'b@x.de', 'c@x.de'] },
      'communicate',
      'Mail an a@x.de und 2 weitere: Hallo',
    ],
    ['Outlook', 'forward_email', {}, 'communicate', 'Weiterleitung'],
    [
      'Outlook',
      'send-mail',
      {
        body: {
          message: { subject: 'Hallo', toRecipients: [{ emailAddress: { address: 'ada@example.com' } }] },
        },
      },
      'communicate',
      'Mail an ada@example.com: Hallo',
    ],
    ['Outlook', 'send_draft', { draftId: 'd1' }, 'communicate', 'Entwurf senden'],
    ['My_Mail', 'create_draft', mail, 'internal', 'Entwurf in My Mail anlegen'],
  ];
  for (const [server, name, input, effect, title] of cases) {
    expect(classifyConnector(server, name, input), name).toMatchObject({ effect, title });
  }
  // A lone `to` still communicates because of "send" in the name, but has no mail preview, and
  // `mailPreview` demands both.
  expect(mailPreview('Acme', 'send_email', { to: 'ada@example.com' })).toBeNull();
  // Fields that look like a mail must not hide a payment: on a server without a mail name, a
  // weighty word in the tool's name wins.
  expect(classifyConnector('Acme', 'send_money', mail).effect).toBe('money');
});

test('the card of a mail shows all recipients and the whole content', () => {
  // Empty values are there on purpose: `to` is an empty list and `body` an empty string, so the
  // card has to take the recipient from `recipients` and the text from `htmlBody`.
  const input = {
    to: [],
    recipients: ['ada@example.com'],
    cc: 'bo@example.com; cy@example.com',
    bcc: ['dee@example.com'],
    subject: 'Rechnung',
    body: '',
    htmlBody: '<p>Anbei</p>',
    threadId: 't1',
    attachments: ['/work/out/rechnung.pdf'],
  };
  // An exact comparison: extra `otherFields` would fail it, so each argument has to find its place
  // in the mail. The attachment's path is reduced to the file name.
  expect(mailPreview('Mail', 'send', input)?.preview).toEqual({
    kind: 'mail',
    account: 'Mail',
    to: ['ada@example.com'],
    cc: ['bo@example.com', 'cy@example.com'],
    bcc: ['dee@example.com'],
    subject: 'Rechnung',
    text: '<p>Anbei</p>',
    inReplyTo: 't1',
    attachments: ['rechnung.pdf'],
  });
});

test('the card shows a mail that stands within other arguments', () => {
  const to = (address: string) => [{ emailAddress: { address } }];
  const message = {
    subject: 'Angebot',
    body: { contentType: 'Text', content: 'Guten Tag,\n950 €.' },
    toRecipients: to('ada@example.com'),
  };
  const send = (input: object) => classifyConnector('Outlook', 'send-mail', input).preview;
  const note = { notify: 'bo@example.com' };
  // The arguments around the mail are collected from the outside in, which puts `saveToSentItems`
  // before `notify`. The address in `notify` is no recipient of the mail and is therefore listed
  // separately.
  expect(send({ body: { message, ...note }, saveToSentItems: true })).toEqual({
    ...{ kind: 'mail', account: 'Outlook', to: ['ada@example.com'], cc: [] },
    ...{ subject: 'Angebot', text: 'Guten Tag,\n950 €.' },
    otherFields: [
      { name: 'saveToSentItems', value: 'Ja' },
      { name: 'notify', value: 'bo@example.com' },
    ],
    otherAddresses: ['bo@example.com'],
  });
  // Nothing here names a recipient, so there is no inner mail to unwrap, and the text has to be
  // found in `body` directly.
  const reply = { messageId: 'AAMk', body: { Comment: 'Guten Tag,\ngern.' } };
  expect(send(reply)).toMatchObject({ text: 'Guten Tag,\ngern.', inReplyTo: 'AAMk' });
  expect(send({ body: { Comment: 'Zur Info', ...note, toRecipients: 'cy@example.com' } })).toMatchObject({
    text: 'Zur Info',
  });
  // Both levels have an `id`. The one next to the recipients stays with the mail, and the outer
  // one is appended as a repeated field, hence 2 before 1. The comment outside has no such clash
  // and becomes the text.
  const answer = { id: 1, message: { id: 2, toRecipients: to('cy@example.com') }, comment: 'Gern.' };
  expect(send(answer)).toMatchObject({
    ...{ to: ['cy@example.com'], text: 'Gern.' },
    otherFields: [
      { name: 'id', value: '2' },
      { name: 'id', value: '1' },
    ],
  });
  // Neither server name nor top-level fields reveal a mail. The "mail" in the tool's name leads to
  // a look inside, where a subject and a recipient with "@" settle it.
  const named = classifyConnector('Microsoft_365', 'send-mail', { body: { message } });
  expect(named.title).toBe('Mail an ada@example.com: Angebot');
  // Of two mails, none may be hidden behind the other.
  const two = { first: message, second: { ...message, toRecipients: to('cy@example.com') } };
  // With two candidates nothing is unwrapped, so `to` stays empty and both addresses appear as
  // further ones.
  expect(send(two)).toMatchObject({ to: [], otherAddresses: ['ada@example.com', 'cy@example.com'] });
  // The title, unlike the card, gathers the recipients of both mails. Together they have 31
  // characters, one over the limit, so the subject comes first.
  expect(classifyConnector('Outlook', 'send-mails', two).title).toBe(
    'Angebot · Mail an ada@example.com, cy@example.com',
  );
});

test('the card of a mail knows German arguments', () => {
  const input = { an: 'ada@example.com', betreff: 'Termin', nachricht: 'Bis morgen', dringend: true };
  // `dringend` has no role in a mail and so must show up among the other fields, with true written
  // as "Ja".
  expect(mailPreview('Mail', 'send', input)).toMatchObject({
    title: 'Mail an ada@example.com: Termin',
    preview: {
      to: ['ada@example.com'],
      text: 'Bis morgen',
      otherFields: [{ name: 'dringend', value: 'Ja' }],
    },
  });
});

// The three names each meet a different mail rule: sending, sending a draft and creating one. All
// must give the same card for the same input.
test.each(['send', 'send_draft', 'create_draft'])('the card shows every argument of %s', (name) => {
  const k = classifyConnector('Mail', name, {
    to: 'ada@example.com',
    recipients: [{ email: 'bo@example.com' }],
    cc_addresses: ['cy@example.com'],
    bccRecipients: [{ emailAddress: { name: 'Meier, Dee', address: 'dee@example.com' } }],
    bcc_list: 'eve@example.com',
    html_body: '<p>Anders</p>',
    body: 'Hallo',
    from: 'ich@example.com',
    message: { blind: 'fay@example.com' },
    attachments: [{ name: 'a.txt', content: 'a/b' }],
  });
  // The name "Meier, Dee" is quoted because its comma would otherwise look like a separator
  // between recipients. The HTML text differs from `body` and is shown beside it. The attachment
  // carries content of its own, so it is listed in full rather than by file name.
  expect(k.preview).toEqual({
    kind: 'mail',
    account: 'Mail',
    to: ['ada@example.com', 'bo@example.com'],
    cc: ['cy@example.com'],
    bcc: ['"Meier, Dee" <dee@example.com>', 'eve@example.com'],
    subject: '',
    text: 'Hallo',
    otherBodies: [{ name: 'html_body', value: '<p>Anders</p>' }],
    otherFields: [
      { name: 'from', value: 'ich@example.com' },
      { name: 'message', value: expect.stringContaining('fay@example.com') },
      { name: 'attachments', value: expect.stringContaining('a/b') },
    ],
    otherAddresses: ['fay@example.com'],
  });
});

test('the risk line of a mail names the addresses in every argument', () => {
  // `blind` is not recognised as a recipient field, so its address may not pass silently and has
  // to appear in the warning.
  const k = classifyConnector('Mail', 'send', { to: 'ada@example.com', blind: 'bo@example.com' });
  expect(riskLine('mcp__Mail__send', k)).toBe(
    'Geht an ada@example.com und lässt sich nicht zurückholen. Im Aufruf steht außerdem: bo@example.com.',
  );
});

test('connector names become tool prefixes', () => {
  // Outer spaces are trimmed and inner runs become one underscore. Each connector yields two
  // prefixes, and a blank name yields none, since it would otherwise produce a prefix without a
  // server.
  expect(connectorPrefixes([' Google  Drive ', ' '])).toEqual([
    'mcp__claude_ai_Google_Drive__',
    'mcp__Google_Drive__',
  ]);
});
