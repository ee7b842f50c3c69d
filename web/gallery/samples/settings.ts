/*
 * Builds the sample cards of the single type `setting`, whose `kind` decides what else the card
 * holds: a fact, a list of changes, a rule, a move or a merge. Five functions from `cardSamples`
 * each fix one kind, and the exported list shows the open cards first, then the applied, rejected
 * and outdated ones. Because all share one type, their message ids differ only by the sample name,
 * so a name must be unique across all five functions.
 */
import { type CardSample, cardSamples, ceo, lukas, researcher, roundChat, website } from './workforce.ts';

/**
 * The functions take card fields second and message fields third. A sample that changes only the
 * message, such as the one in a round, therefore passes `{}` in between. "Vergessen" replaces just
 * `kind` and keeps the fact.
 */
const remember = cardSamples('setting', {
  agentId: lukas.id,
  kind: 'remember',
  scope: 'person',
  title: 'Rechnungen kommen immer als PDF',
  rationale: 'Du hast es heute zum zweiten Mal gesagt.',
  fact: 'Ada möchte Rechnungen immer als PDF, nie als Word-Datei.',
  section: 'Vorlieben',
  taskId: null,
  status: 'open',
});

/**
 * `change` derives the new text from this one by replacing "nach 14 Tagen" and "nach 30 Tagen".
 * Both phrases must stay here word for word: `replace` returns the text unchanged when it finds no
 * match, and old and new would then be equal.
 */
const INSTRUCTIONS = `# Lukas
Du hältst Belege, Rechnungen und Fristen zusammen.

## Ton
Freundlich und knapp.
Keine Floskeln.

## Mahnungen
Erste Erinnerung nach 14 Tagen.
Zweite nach 30 Tagen.

## Ablage
Belege liegen im Ordner Buchhaltung.
Ein Unterordner je Monat.`;

/**
 * One card with two short changes and one long text in which two neighbouring lines differ. The
 * project sample replaces `changes` as a whole, so none of these three entries remain in it.
 */
const change = cardSamples('setting', {
  agentId: lukas.id,
  kind: 'change',
  scope: 'agent',
  title: 'Lukas: Vertrauensstufe, Rolle, Anweisungen ändern',
  rationale: 'In den letzten zwei Wochen hast du alle 23 Freigaben ohne Änderung erlaubt.',
  changes: [
    { field: 'level', label: 'Vertrauensstufe', old: 'L1', new: 'L2' },
    { field: 'role', label: 'Rolle', old: 'Buchhaltung', new: 'Buchhaltung und Mahnwesen' },
    {
      field: 'instructions',
      label: 'Anweisungen',
      old: INSTRUCTIONS,
      new: INSTRUCTIONS.replace('nach 14 Tagen', 'nach 10 Tagen').replace('nach 30 Tagen', 'nach 21 Tagen'),
    },
  ],
  taskId: null,
  status: 'open',
});

/**
 * `replaces` carries the sentence of the earlier rule next to its id, so the card itself has the
 * wording of both rules.
 */
const rule = cardSamples('setting', {
  agentId: '',
  kind: 'rule',
  scope: 'person',
  title: 'Mails an weber-metallbau.example darf Lukas ohne Nachfrage senden.',
  rationale: 'Das hast du gerade im Chat gesagt.',
  caveat: 'Gilt nicht für Anhänge aus deinen Mac-Ordnern.',
  replaces: [{ id: 'rul_1', sentence: 'Mails an weber-metallbau.example fragen immer.' }],
  taskId: null,
  status: 'open',
});

/**
 * `projectId` is where the task comes from and `move.toProjectId` where it goes. `changes` repeats
 * this with readable names. The two files show both cases: one keeps its path and is not copied,
 * the other is copied under a new name, `logo-2.svg`.
 */
const move = cardSamples('setting', {
  agentId: 'agt_ceo',
  kind: 'move',
  scope: 'project',
  projectId: 'prj_old',
  title: 'Startseite neu schreiben',
  rationale: 'Der Auftrag gehört zum Relaunch.',
  move: {
    taskId: 'tsk_home',
    taskTitle: 'Startseite neu schreiben',
    toProjectId: website.id,
    files: [
      { from: 'texte/startseite.md', to: 'texte/startseite.md', copy: false },
      { from: 'logo.svg', to: 'logo-2.svg', copy: true },
    ],
  },
  changes: [{ field: 'project', label: 'Projekt', old: 'Marketing', new: 'Website-Relaunch' }],
  taskId: 'tsk_home',
  status: 'open',
});

/**
 * The counts stand on their own and are not derived from the lists: `files` is 12 while `sample`
 * names four paths, which leaves eight unnamed. `folder` is also the first part of the `briefing`
 * path, so both change together.
 */
const merge = cardSamples('setting', {
  agentId: 'agt_ceo',
  kind: 'merge',
  scope: 'project',
  projectId: 'prj_old',
  title: 'Marketing in Website-Relaunch',
  rationale: 'Beide Projekte behandeln dieselbe Seite.',
  merge: {
    toProjectId: website.id,
    fromName: 'Marketing',
    toName: 'Website-Relaunch',
    folder: 'aus-marketing',
    tasks: 1,
    chats: 3,
    subprojects: [{ name: 'Newsletter', to: 'website-relaunch/newsletter' }],
    files: 12,
    sample: ['texte/startseite.md', 'texte/über-uns.md', 'bilder/team.jpg', 'plan.xlsx'],
    links: 1,
    memory: 'append',
    briefing: 'aus-marketing/BRIEFING.md',
    ignored: 1,
    members: [researcher.name, 'Ida'],
    unsafe: 1,
    check: 'c0ffee',
  },
  changes: [{ field: 'project', label: 'Projekt', old: 'Marketing', new: 'Website-Relaunch' }],
  taskId: null,
  status: 'open',
});

export const settings: CardSample[] = [
  remember('Merken'),
  remember('Merken, in einer Runde', {}, { chatId: roundChat.id }),
  remember('Merken, vom Empfang für alle', { scope: 'norv' }, { author: 'system' }),
  remember('Aus einem Auftrag gelernt', {
    scope: 'agent',
    fact: 'Vor dem Versand die Bankverbindung mit der letzten Rechnung vergleichen.',
    lesson: { taskId: 'tsk_done', topic: 'Rechnungen' },
  }),
  remember('Merken, vom CEO', { agentId: ceo.id, scope: 'agent' }),
  remember('Vergessen', { kind: 'forget' }),
  change('Agent ändern'),
  change('Projekt ändern, Anlass von außen', {
    agentId: researcher.id,
    scope: 'project',
    projectId: website.id,
    title: website.name,
    changes: [{ field: 'status', label: 'Status', old: 'active', new: 'done' }],
    external: true,
  }),
  rule('Regel'),
  move('Auftrag verschieben'),
  merge('Projekte zusammenführen'),
  remember('Gemerkt', { status: 'applied' }),
  change('Mit Änderung übernommen', { status: 'applied', changed: true, commit: '4f3c2b1a9d8e7f60' }),
  rule('Regel gilt', { status: 'applied' }),
  move('Verschoben', { status: 'applied', commit: '4f3c2b1a9d8e7f60' }),
  remember('Nicht gemerkt', { status: 'rejected' }),
  change('Veraltet', {
    status: 'outdated',
    hint: 'Die Rolle wurde inzwischen geändert. Frag Lukas nach einem neuen Vorschlag.',
  }),
];
