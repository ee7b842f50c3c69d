/*
 * Checks that cards stored with German field names and words come out of the database in the
 * English format of `Card`. Each entry of `CARDS` pairs an old card with the card expected today.
 * The test writes the old halves as JSON into a database file with the old schema, opens that file
 * with `openDb`, and reads the messages back through `Store`. Both loops derive the message id
 * from the position in `CARDS`, which is what ties a stored card to its expectation. The old rows
 * must be in the file before `openDb` runs, because the conversion happens while it opens the
 * file.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Card } from '@norv/shared/records/cards';
import { expect, test, vi } from 'vitest';
import { openDb } from '../../open.ts';
import { Store } from '../../store/index.ts';
import { writeOldDb } from '../../testing.ts';

/**
 * One entry of the voices card with German fields inside. Two old cards below share it, one with
 * German outer fields (`eintraege`) and one with English ones (`entries`), and both must end as
 * the same card. It mixes three kinds of value: `vorlage:haus` changes only before the colon and
 * becomes `template:haus`, words such as 'reif' and 'klar' become 'mature' and 'clear', and the
 * name 'Anna' is free text that stays. Sharing the object is harmless because the test only
 * serializes it.
 */
const VOICE = {
  agentId: 'agt_1',
  anbieter: 'vorlage:haus',
  stimme: 'v1',
  stimmeName: 'Anna',
  wunsch: { geschlecht: 'weiblich', alter: 'reif', charakter: ['klar', 'warm'], sprache: 'de' },
};

/** Cards as an old release stored them, and the same cards today. */
const CARDS: [old: object, today: Card][] = [
  [
    {
      typ: 'agent-vorschlag',
      vorschlag: {
        name: 'Ada',
        rolle: 'Bücher',
        beschreibung: 'Sie rechnet.',
        stufe: 'L1',
        budgetEurMonat: 10,
        ersteNachricht: 'Hallo',
        stimmeWunsch: { geschlecht: 'weiblich', charakter: ['ruhig', 'warm'], sprache: 'de' },
      },
      status: 'angenommen',
      agentId: 'agt_1',
    },
    {
      type: 'agent-proposal',
      proposal: {
        name: 'Ada',
        role: 'Bücher',
        description: 'Sie rechnet.',
        level: 'L1',
        monthlyBudgetEur: 10,
        firstMessage: 'Hallo',
        voiceWish: { gender: 'female', character: ['calm', 'warm'], language: 'de' },
      },
      status: 'accepted',
      agentId: 'agt_1',
    },
  ],
  [
    { typ: 'agent-angelegt', agentId: 'agt_1', chatId: 'chat_1' },
    { type: 'agent-created', agentId: 'agt_1', chatId: 'chat_1' },
  ],
  [
    { typ: 'auftrag', auftragId: 'tsk_1' },
    { type: 'task', taskId: 'tsk_1' },
  ],
  [
    {
      typ: 'freigabe',
      freigabeId: 'apr_0',
      auftragId: null,
      effekt: 'ändern-extern',
      titel: 'Klick auf „Senden“',
      werkzeug: 'mcp__rechner__klick',
      eingabe: { titel: 'offen' },
      vorschau: { art: 'felder', felder: [{ name: 'App', wert: 'Mail' }] },
      grund: 'Es verlässt das Haus.',
      status: 'freigegeben',
      begruendung: 'Gern',
      geaendert: true,
      grant: { key: 'mcp__rechner__klick|ziel:Mail', label: 'In Mail klicken', scopes: ['task', 'always'] },
    },
    {
      type: 'approval',
      approvalId: 'apr_0',
      taskId: null,
      effect: 'modify-external',
      title: 'Klick auf „Senden“',
      tool: 'mcp__computer_use__klick',
      input: { titel: 'offen' },
      preview: { kind: 'fields', fields: [{ name: 'App', value: 'Mail' }] },
      reason: 'Es verlässt das Haus.',
      status: 'approved',
      rationale: 'Gern',
      changed: true,
      grant: {
        key: 'mcp__computer_use__klick|target:Mail',
        label: 'In Mail klicken',
        scopes: ['task', 'always'],
      },
    },
  ],
  [
    {
      typ: 'rueckfrage',
      auftragId: 'tsk_1',
      frage: 'Wann?',
      optionen: ['offen'],
      freitext: true,
      status: 'beantwortet',
      antwort: 'offen',
    },
    {
      type: 'question',
      taskId: 'tsk_1',
      question: 'Wann?',
      options: ['offen'],
      freeText: true,
      status: 'answered',
      answer: 'offen',
    },
  ],
  [
    {
      typ: 'ergebnis',
      auftragId: 'tsk_1',
      titel: 'Fertig',
      inhalt: 'Alles da.',
      dateien: [{ name: 'a', pfad: 'a.pdf' }],
      links: [{ titel: 'b', url: 'https://b' }],
      status: 'neu',
    },
    {
      type: 'result',
      taskId: 'tsk_1',
      title: 'Fertig',
      content: 'Alles da.',
      files: [{ name: 'a', path: 'a.pdf' }],
      links: [{ title: 'b', url: 'https://b' }],
      status: 'new',
    },
  ],
  [
    {
      typ: 'einstellung',
      agentId: 'agt_1',
      art: 'aendern',
      ebene: 'agent',
      titel: 'Ada: Rolle',
      begruendung: 'Passt besser',
      aenderungen: [
        { feld: 'rolle', label: 'Rolle', alt: 'aus', neu: 'voll' },
        { feld: 'computerUse', label: 'Mein Rechner', alt: 'aus', neu: 'Voll' },
        { feld: 'computerUseAutonomy', label: 'Selbstständigkeit', alt: ' eigen ', neu: ' Selbstständig ' },
      ],
      auftragId: null,
      status: 'übernommen',
      geaendert: true,
      hinweis: 'Gut',
    },
    {
      type: 'setting',
      agentId: 'agt_1',
      kind: 'change',
      scope: 'agent',
      title: 'Ada: Rolle',
      rationale: 'Passt besser',
      changes: [
        { field: 'role', label: 'Rolle', old: 'aus', new: 'voll' },
        { field: 'computerUse', label: 'Mein Rechner', old: 'off', new: 'full' },
        { field: 'computerUseAutonomy', label: 'Selbstständigkeit', old: ' eigen ', new: 'independent' },
      ],
      taskId: null,
      status: 'applied',
      changed: true,
      hint: 'Gut',
    },
  ],
  [
    {
      typ: 'uebergabe',
      richtung: 'ausgang',
      vonAgentId: null,
      anAgentId: 'agt_1',
      chatId: 'chat_1',
      grund: 'Zahlen',
    },
    {
      type: 'handoff',
      direction: 'outgoing',
      fromAgentId: null,
      toAgentId: 'agt_1',
      chatId: 'chat_1',
      reason: 'Zahlen',
    },
  ],
  [
    {
      typ: 'artefakt',
      artefaktId: 'art_1',
      titel: 'Plan',
      art: 'html',
      version: 2,
      aenderung: 'Neu',
      auftragId: null,
    },
    {
      type: 'artifact',
      artifactId: 'art_1',
      title: 'Plan',
      kind: 'html',
      version: 2,
      change: 'Neu',
      taskId: null,
    },
  ],
  [
    {
      typ: 'zusage',
      zusageId: 'com_1',
      agentId: 'agt_1',
      text: 'Ich melde mich',
      ausloeser: 'zeit',
      auftragId: null,
      faellig: '2025-01-02',
      status: 'eingeloest',
      hinweis: 'Erledigt',
    },
    {
      type: 'commitment',
      commitmentId: 'com_1',
      agentId: 'agt_1',
      text: 'Ich melde mich',
      trigger: 'time',
      taskId: null,
      due: '2025-01-02',
      status: 'fulfilled',
      hint: 'Erledigt',
    },
  ],
  [
    {
      typ: 'app-anfrage',
      agentId: 'agt_1',
      auftragId: null,
      dienst: 'Wetter',
      grund: 'Für morgen',
      umfang: 'lesen',
      treffer: { art: 'katalog', appId: 'weather', name: 'Wetter', logo: null, auth: 'keine' },
      status: 'erledigt',
      verbindungId: 'con_1',
      hinweis: 'Wetter',
    },
    {
      type: 'app-request',
      agentId: 'agt_1',
      taskId: null,
      service: 'Wetter',
      reason: 'Für morgen',
      scope: 'read',
      match: { kind: 'catalog', appId: 'weather', name: 'Wetter', logo: null, auth: 'none' },
      status: 'done',
      connectionId: 'con_1',
      hint: 'Wetter',
    },
  ],
  [
    {
      typ: 'anmeldung',
      verbindungId: 'con_1',
      name: 'Mail',
      logo: null,
      grund: 'Abgelaufen',
      agenten: ['agt_1'],
      status: 'verworfen',
    },
    {
      type: 'sign-in',
      connectionId: 'con_1',
      name: 'Mail',
      logo: null,
      reason: 'Abgelaufen',
      agents: ['agt_1'],
      status: 'dismissed',
    },
  ],
  [
    {
      typ: 'routine',
      agentId: 'agt_1',
      titel: 'Morgens',
      art: 'nachricht',
      ausloeser: 'zeit',
      text: 'Guten Morgen',
      takt: 'täglich 08:00',
      taktText: 'täglich um 08:00',
      auchNachts: false,
      budgetEur: 0,
      laeufeProTag: 1,
      begruendung: 'Gewünscht',
      ersetzt: null,
      status: 'veraltet',
      geaendert: true,
      hinweis: 'Alt',
    },
    {
      type: 'routine',
      agentId: 'agt_1',
      title: 'Morgens',
      kind: 'message',
      trigger: 'time',
      text: 'Guten Morgen',
      schedule: 'täglich 08:00',
      scheduleText: 'täglich um 08:00',
      alsoAtNight: false,
      budgetEur: 0,
      runsPerDay: 1,
      rationale: 'Gewünscht',
      replaces: null,
      status: 'outdated',
      changed: true,
      hint: 'Alt',
    },
  ],
  [
    {
      typ: 'projekt-vorschlag',
      agentId: 'agt_1',
      name: 'Garten',
      ziel: 'Er blüht',
      elternId: null,
      leitung: 'agt_1',
      mitglieder: [],
      briefing: '',
      auftakt: 'Los',
      begruendung: 'Frühling',
      status: 'angelegt',
      projektId: 'prj_1',
      zielChatId: 'chat_2',
      geaendert: true,
    },
    {
      type: 'project-proposal',
      agentId: 'agt_1',
      name: 'Garten',
      goal: 'Er blüht',
      parentId: null,
      lead: 'agt_1',
      members: [],
      briefing: '',
      kickoff: 'Los',
      rationale: 'Frühling',
      status: 'created',
      projectId: 'prj_1',
      targetChatId: 'chat_2',
      changed: true,
    },
  ],
  ...[
    { typ: 'stimmen-vorschlag', eintraege: [VOICE], uebernommen: ['agt_1'], status: 'offen' },
    // Some releases stored this card with English outer fields and German inner ones.
    { type: 'voices-proposal', entries: [VOICE], applied: ['agt_1'], status: 'open' },
  ].map((old): [object, Card] => [
    old,
    {
      type: 'voices-proposal',
      entries: [
        {
          agentId: 'agt_1',
          provider: 'template:haus',
          voice: 'v1',
          voiceName: 'Anna',
          wish: { gender: 'female', age: 'mature', character: ['clear', 'warm'], language: 'de' },
        },
      ],
      applied: ['agt_1'],
      status: 'open',
    },
  ]),
  [
    {
      typ: 'anruf',
      dauerMs: 9,
      abschrift: [
        { rolle: 'mensch', text: 'Hallo', zeit: '1' },
        { rolle: 'agent', text: 'Ja', unterbrochen: true, zeit: '2' },
      ],
      unterbrechungen: 1,
      kostenEur: 0.1,
      kostenGeschaetztEur: 0.2,
      stimme: null,
      waehrend: ['msg_1'],
      zuruf: true,
    },
    {
      type: 'call',
      durationMs: 9,
      transcript: [
        { role: 'human', text: 'Hallo', time: '1' },
        { role: 'agent', text: 'Ja', interrupted: true, time: '2' },
      ],
      interruptions: 1,
      costEur: 0.1,
      estimatedCostEur: 0.2,
      voice: null,
      during: ['msg_1'],
      quickCall: true,
    },
  ],
  [
    {
      typ: 'uebernahme',
      auftragId: null,
      agentId: 'agt_1',
      grund: 'Anmelden',
      status: 'erledigt',
      notiz: 'Bin drin',
    },
    {
      type: 'takeover',
      taskId: null,
      agentId: 'agt_1',
      reason: 'Anmelden',
      status: 'done',
      note: 'Bin drin',
    },
  ],
];

// The pairs also pin down what must not change. Words are translated by field: 'offen' becomes
// 'open' as the status of the voices card, but stays 'offen' as an option, as an answer and inside
// the `eingabe` of a tool. Likewise 'aus' becomes 'off' in a change of `computerUse`, but stays in
// a change of `rolle`, where it is ordinary text. A translation applied to whole cards, whatever
// the field, would break these cases.
test('every card of an old release is converted to the current format', () => {
  // Replaces `console.log` with a function that does nothing, so messages logged while the
  // database is written and opened stay out of the test output.
  vi.spyOn(console, 'log').mockReturnValue();
  // `mkdtempSync` adds random characters to the prefix, so parallel runs get separate folders. A
  // folder of its own also catches any extra files that SQLite puts beside the database.
  const folder = mkdtempSync(join(tmpdir(), 'norv-cards-'));
  const path = join(folder, 'norv.db');
  // The callback receives the database while it still has the old schema, so its statements must
  // use the old column names, such as `karte` and `autor`. After `openDb` has converted the file,
  // these inserts would no longer match the tables.
  writeOldDb(path, 30, (db) => {
    // The messages below refer to 'chat_1', and that chat refers to 'ws_1', so both rows are
    // written first. The insert into `workspaces` names no columns and therefore has to supply a
    // value for each column of the old table.
    db.exec(`INSERT INTO workspaces VALUES ('ws_1', 'Privat');
      INSERT INTO chats (id, workspace_id, typ, titel, erstellt, aktualisiert)
        VALUES ('chat_1', 'ws_1', 'norv', '', '', '');`);
    // Only the id and the card differ between messages, so they are the two parameters. Binding
    // the card also spares the JSON from SQL quoting.
    const insert = db.prepare(
      "INSERT INTO messages (id, chat_id, autor, karte, erstellt) VALUES (?, 'chat_1', 'agent', ?, '')",
    );
    // `[old]` takes the first half of each pair, and the index becomes the id: the approval is the
    // fourth pair and is stored as 'msg_3', the setting is the seventh and becomes 'msg_6'.
    // `JSON.stringify` keeps null fields, so `auftragId: null` really is stored and has to come
    // back as `taskId: null` instead of disappearing.
    for (const [i, [old]] of CARDS.entries()) insert.run(`msg_${i}`, JSON.stringify(old));
  });

  // No migration is called by name here. Opening the file the way the server's own function does
  // it runs the conversion, so the test also covers that the card migration is wired into
  // `openDb`.
  const db = openDb(path);
  // Reading through `Store` instead of plain SQL compares the card as an object, after its JSON
  // has been decoded, so a card that is stored correctly but cannot be read also fails.
  const store = new Store(db);
  // `toEqual` compares nested objects and lists in full but ignores the order of fields, so a
  // leftover German field fails just like a missing English one. If a message is not found, `?.`
  // gives undefined, which equals none of the expected cards. For the setting, ' Selbstständig '
  // is trimmed and lowercased before the lookup and gives 'independent', while ' eigen ' matches
  // no word and must keep its spaces.
  for (const [i, [, today]] of CARDS.entries()) expect(store.message(`msg_${i}`)?.card).toEqual(today);
  // Closed before the folder is removed, because some platforms refuse to delete a file that is
  // still open.
  db.close();
  rmSync(folder, { recursive: true });
});
