import type { Effect } from '@norv/shared/records/approval';
import { expect, test } from 'vitest';
import { classifyConnector, connectorDoubt, connectorPrefixes, mailPreview } from './connector.ts';
import { riskLine } from './risk-line.ts';

test("a tool's name determines its effect and whether it is certain", () => {
  const cases: [string, Effect, boolean?][] = [
    ['list_files', 'read'],
    ['crm_search', 'read'],
    ['contact_info', 'read'],
    ['mark_as_read', 'read'],
    // After a writing verb, a reading word is only its object.
    ['create_list', 'modify-external'],
    ['add_task_to_list', 'modify-external'],
    ['update_contact_info', 'modify-external'],
    ['set_balance', 'modify-external', true],
    ['update_issue', 'modify-external'],
    ['add', 'modify-external'],
    ['update_issue_status', 'modify-external', true],
    ['update_user', 'modify-external', true],
    ['do_something', 'modify-external', true],
    ['remove_background', 'internal'],
    ['remove_label', 'delete'],
    ['delete_draft', 'delete'],
    ['create_draft', 'internal'],
    // Creating a draft is internal, but publishing or deleting one is not.
    ['publish_draft', 'publish'],
    ['pay_draft_invoice', 'money'],
    ['share_draft', 'permissions'],
    ['trash_draft', 'delete'],
    ['merge_draft', 'production'],
    // A word that implies a change counts, unless a reading verb comes first.
    ['clear_list', 'modify-external', true],
    ['reset_balance', 'modify-external', true],
    ['cancel_transactions', 'modify-external', true],
    ['listingCancel', 'modify-external', true],
    ['get_balance', 'read'],
    ['list_closed_issues', 'read'],
    ['crm_get_reset_date', 'read'],
    ['saved_search', 'read'],
    ['list_orders', 'money'],
    ['get_access_token', 'permissions'],
    ['merge_pull_request', 'production'],
    ['create_post', 'publish'],
    ['search_posts', 'publish', true],
    ['zeige_offene_posten', 'read'],
    ['beitrag_suchen_und_posten', 'publish', true],
    ['generate_image', 'internal'],
    ['generate_and_upload_image', 'modify-external', true],
    ['read_messages', 'communicate'],
    // Chatting with a model counts as generating, chatting with people does not.
    ['chat_with_model', 'internal'],
    ['create_chat_message', 'communicate'],
    ['transcribe_voice_message', 'internal'],
  ];
  for (const [name, effect, uncertain = false] of cases) {
    const k = classifyConnector('Acme', name, {});
    expect([k.effect, k.uncertain ?? false], name).toEqual([effect, uncertain]);
  }
  expect(connectorDoubt('Acme', 'update_issue', 'read')).toEqual({ uncertain: true });
  expect(connectorDoubt('Acme', 'update_issue', 'modify-external')).toEqual({});
});

test.each<[Effect, string]>([
  [
    'read',
    `list_bestellungen bestellstatus_abfragen kunden_suchen zeige_rechnungen kontostand_abrufen getBuchungen
     zahlungen_anzeigen buchstaben_zaehlen crm_get_bestellung kündigungen_auflisten posteingang_lesen
     get_sepa_mandates forderungen_anzeigen chargen_auflisten eigentümergemeinschaft_suchen zimmergebuehren_anzeigen`,
  ],
  [
    'money',
    `ueberweisen überweisen rechnung_bezahlen bestellung_aufgeben flug_buchen create_buchung gutschein_kaufen
     dauerauftrag_anlegen create_sammelueberweisung send_money buy_item book_flight checkout buche_show kontoÜberweisung buy_list suchen_und_buchen
     anzeigen_buchen hotelbuchung_anlegen gutschrift_anlegen add_funds find_and_book_flight
     sepa_einzug_anlegen firmenlastschrift_anlegen create_direct_debit send_wire`,
  ],
  [
    'delete',
    `kunde_loeschen kunde_löschen eintrag_entfernen abo_kuendigen bestellung_stornieren vertragKündigen
     suche_und_loesche_kunde in_papierkorb_verschieben liste_loeschen loesche_liste download_loeschen markiere_als_gelöscht`,
  ],
  [
    'modify-external',
    `anzahl_setzen buchstaben_ersetzen entfernung_setzen add_book guthaben_aufladen liste_leeren listenpreis_aendern
     find_and_replace get_or_create_contact separate_pages`,
  ],
])('these names mean %s', (effect, names) => {
  for (const name of names.split(/\s+/))
    expect([name, classifyConnector('Kasse', name, {}).effect]).toEqual([name, effect]);
});

test('on every level, a change asks if its name says nothing about it', () => {
  const isUnknown = (name: string) => classifyConnector('Acme', name, {}).unknownTool === true;
  const known = [
    'update_user',
    'gcal_create_event',
    'notion-fetch',
    'createJiraIssue',
    'anzahl_setzen',
    'termin_anlegen',
  ];
  const unknown = [
    ...['do_something', 'reset_balance', 'settle_balance', 'guthaben_aufladen', 'cancel_list', 'xyz'],
    // Names that contain "get", "list", "post", "tts" or "asr" by chance.
    ...['getraenke_liefern', 'end_listing', 'postfach_leeren', 'schnittstelle_abschalten'],
    'gasrechnung_anweisen',
  ];
  expect([...known, ...unknown].filter(isUnknown)).toEqual(unknown);
});

test("mails are recognised by the server's name or by their fields", () => {
  const mail = { to: 'Ada <ada@example.com>, bo@example.com', subject: 'Hallo', body: 'Text' };
  const cases: [string, string, object, string, string][] = [
    ['My_Mail', 'send_message', {}, 'communicate', 'Mail'],
    ['Acme', 'send_email', mail, 'communicate', 'Hallo · Mail an Ada <ada@example.com>, bo@example.com'],
    ['Acme', 'send_email', { to: 'ada@example.com' }, 'communicate', 'ada@example.com — Acme: send_email'],
    ['Outlook', 'reply_all', { to: 'a@example.com' }, 'communicate', 'Antwort an a@example.com'],
    ['Outlook', 'reply_all', {}, 'communicate', 'Antwort'],
    [
      'Outlook',
      'send',
      { ...mail, to: ['a@x.de', 'b@x.de', 'c@x.de'] },
      'communicate',
      'Mail an a@x.de und 2 weitere: Hallo',
    ],
    ['Outlook', 'forward_email', {}, 'communicate', 'Weiterleitung'],
    ['Outlook', 'send_draft', { draftId: 'd1' }, 'communicate', 'Entwurf senden'],
    ['My_Mail', 'create_draft', mail, 'internal', 'Entwurf in My Mail anlegen'],
  ];
  for (const [server, name, input, effect, title] of cases) {
    expect(classifyConnector(server, name, input), name).toMatchObject({ effect, title });
  }
  expect(mailPreview('Acme', 'send_email', { to: 'ada@example.com' })).toBeNull();
});

test('the card of a mail shows all recipients and the whole content', () => {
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

test('the card of a mail knows German arguments', () => {
  const input = { an: 'ada@example.com', betreff: 'Termin', nachricht: 'Bis morgen', dringend: true };
  expect(mailPreview('Mail', 'send', input)).toMatchObject({
    title: 'Mail an ada@example.com: Termin',
    preview: {
      to: ['ada@example.com'],
      text: 'Bis morgen',
      otherFields: [{ name: 'dringend', value: 'Ja' }],
    },
  });
});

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
  const k = classifyConnector('Mail', 'send', { to: 'ada@example.com', blind: 'bo@example.com' });
  expect(riskLine('mcp__Mail__send', k)).toBe(
    'Geht an ada@example.com und lässt sich nicht zurückholen. Im Aufruf steht außerdem: bo@example.com.',
  );
});

test('connector names become tool prefixes', () => {
  expect(connectorPrefixes([' Google  Drive ', ' '])).toEqual([
    'mcp__claude_ai_Google_Drive__',
    'mcp__Google_Drive__',
  ]);
});
