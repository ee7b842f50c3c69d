/*
 * Supplies the approval cards: two factories, one for an outgoing mail and one for a deletion,
 * hold complete open requests, and the list turns them into variants through overrides. The early
 * entries vary what is asked and how it is previewed, while the later ones keep the request and
 * vary the decision and its outcome. Nested values such as `preview` and `grant` are written out
 * whole in an override, because their shape depends on the kind of request.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { type CardSample, cardSamples, ceo, roundChat } from './workforce.ts';

/**
 * Used twice in the sample below, as the tool's `body` and as the text of the preview, so that
 * what the card shows equals what the tool would send. The blank lines are part of the sample,
 * since they test paragraphs.
 */
const MAIL = `Guten Tag Frau Weber,

die Rechnung 2026-118 über 1.240,00 € war am 17. Dezember fällig. Vielleicht ist sie untergegangen — ich hänge sie noch einmal an.

Können Sie mir kurz sagen, wann wir mit der Zahlung rechnen dürfen? Falls etwas an der Rechnung nicht stimmt, kläre ich das gern mit Ihnen.

Herzliche Grüße
Lukas, im Auftrag von Ada Berger`;

/**
 * `input` is the raw tool call and `preview` its readable form, so recipient and subject appear in
 * both and must be changed together. The `grant` offers to remember the decision, here once or
 * permanently, for the domain in its key and not for the single address.
 */
const mail = cardSamples('approval', {
  approvalId: 'apr_mail',
  taskId: null,
  effect: 'communicate',
  title: 'Zahlungserinnerung an Weber Metallbau senden',
  tool: 'mcp__apps__gmail__send',
  input: {
    to: ['buchhaltung@weber-metallbau.example'],
    subject: 'Rechnung 2026-118: kleine Erinnerung',
    body: MAIL,
  },
  preview: {
    kind: 'mail',
    account: 'Gmail · ada@berger.example',
    to: ['buchhaltung@weber-metallbau.example'],
    subject: 'Rechnung 2026-118: kleine Erinnerung',
    text: MAIL,
    attachments: ['Rechnung-2026-118.pdf'],
    files: [{ name: 'Rechnung-2026-118.pdf', size: 84_300, modified: '2026-01-20T09:05:00Z' }],
  },
  reason: 'Lukas ist Assistent (L1): Alles, was an Menschen geht, fragt dich.',
  risk: 'Geht an buchhaltung@weber-metallbau.example und lässt sich nicht zurückholen.',
  status: 'open',
  grant: {
    key: 'mail|weber-metallbau.example',
    label: 'Mails an weber-metallbau.example',
    scopes: ['once', 'always'],
  },
});

/**
 * Has no `grant`, so a card based on it offers no lasting permission, in line with its reason
 * text. The preview holds the input as name and value pairs, with the values as strings: the
 * number 14 becomes '14' and the boolean true becomes 'true'.
 */
const deletion = cardSamples('approval', {
  approvalId: 'apr_delete',
  taskId: 'tsk_cleanup',
  effect: 'delete',
  title: 'Drive: 14 alte Angebote löschen',
  tool: 'mcp__apps__drive__delete',
  input: { folder: 'Angebote/2023', files: 14, permanently: true },
  preview: {
    kind: 'fields',
    fields: [
      { name: 'folder', value: 'Angebote/2023' },
      { name: 'files', value: '14' },
      { name: 'permanently', value: 'true' },
    ],
  },
  reason: 'Löschen fragt immer, auf jeder Vertrauensstufe.',
  risk: 'Löscht etwas; das lässt sich vielleicht nicht wiederherstellen.',
  status: 'open',
});

/**
 * Entries for files and commands build on `deletion` because they need no grant, and they replace
 * effect, tool, input and preview together so that these stay consistent. `risk: undefined` takes
 * the default risk away, where leaving the field out would keep it. In the sample with a newer
 * file, the attached one dates from 09:05 and the newer one from 13:12 on the same day. For
 * decided cards, `status` tells what was decided and `outcome` what came of it: an approved card
 * can still have failed, been skipped or have an unknown result. The round sample passes another
 * chat as third argument.
 */
export const approvals: CardSample[] = [
  mail('Mail, offen'),
  deletion('Löschen, offen: die Einzelheiten stehen gleich da'),
  mail('Mit Erklärung und Rat des CEO', {
    why: 'Die Rechnung ist seit neun Tagen offen. Eine freundliche Erinnerung ist hier üblich und hat keine Folgen für den Vertrag.',
    ceoNote: 'CEO: Ich würde freigeben. Ton und Betrag stimmen, die Adresse steht auf der Rechnung.',
    grant: {
      key: 'mail|weber-metallbau.example',
      label: 'Mails an weber-metallbau.example',
      scopes: ['task', 'always'],
    },
    confirmLabel: 'Senden',
  }),
  mail('Mail mit einer Datei, von der es eine neuere gibt', {
    title: 'mit älterer Datei · Mail an einkauf@weber.example: Angebot',
    preview: {
      kind: 'mail',
      to: ['einkauf@weber.example'],
      subject: 'Angebot',
      text: 'Guten Tag, anbei das Angebot.',
      files: [
        {
          ...{ name: 'Angebot.pdf', size: 84_300, modified: '2026-01-20T09:05:00Z' },
          newer: {
            ...{ created: '2026-01-20T13:12:00Z', by: 'Clara', attachmentId: 'att_angebot' },
            origin: 'erstellt auf die Worte „Jetzt mit Skonto“',
          },
        },
      ],
    },
  }),
  mail('Mail an viele, ohne Betreff und Text', {
    title: 'Entwurf senden',
    preview: {
      kind: 'mail',
      to: [],
      cc: ['team@berger.example', 'jonas@weber.example'],
      bcc: ['archiv@berger.example'],
      subject: '',
      text: '',
      inReplyTo: 'Rechnung 2026-118',
    },
    confirmLabel: 'Senden',
  }),
  deletion('Datei ändern', {
    effect: 'production',
    title: 'Preisliste auf der Website ändern',
    tool: 'Edit',
    input: { file_path: '/home/agent/website/src/pages/preise.md', old_string: '59 €', new_string: '64 €' },
    preview: {
      kind: 'file',
      path: '/home/agent/website/src/pages/preise.md',
      old: 'Beratung: 59 € je Stunde\nAnfahrt: frei',
      new: 'Beratung: 64 € je Stunde\nAnfahrt: frei bis 30 km',
    },
    risk: 'Wirkt auf ein Live-System.',
  }),
  deletion('Befehl, ältere Karte ohne Risiko', {
    effect: 'modify-external',
    title: 'Befehl im Projekt ausführen',
    tool: 'Bash',
    input: { command: 'npm run deploy -- --target staging' },
    preview: { kind: 'text', text: 'npm run deploy -- --target staging' },
    reason: 'Norvd kann die Wirkung dieses Befehls nicht sicher einschätzen.',
    risk: undefined,
  }),
  mail('Freigegeben', { status: 'approved', decidedBy: { kind: 'human', userId: OWNER_ID } }),
  mail('Immer erlaubt', { status: 'approved', scope: 'always' }),
  mail('Geändert freigegeben', { status: 'approved', changed: true }),
  mail('Vom CEO freigegeben', {
    status: 'approved',
    decidedBy: { kind: 'ceo', agentId: ceo.id, reason: 'Adresse bekannt, Betrag stimmt.' },
  }),
  mail(
    'In einer Runde freigegeben',
    { status: 'approved', decidedBy: { kind: 'human', userId: 'usr_jonas' } },
    { chatId: roundChat.id },
  ),
  mail('Ausgeführt', { status: 'approved', outcome: 'done' }),
  deletion('Fehler gemeldet', { status: 'approved', outcome: 'failed' }),
  mail('Nicht ausgeführt', { status: 'approved', outcome: 'skipped' }),
  mail('Ausgang unbekannt', {
    status: 'approved',
    outcome: 'unknown',
    app: { name: 'Gmail', logo: null },
  }),
  mail('Abgelehnt', { status: 'rejected', rationale: 'Frau Weber rufe ich selbst an.' }),
  mail('Stattdessen geschrieben', { status: 'rejected', instead: 'Warte noch bis Montag.' }),
  deletion('Verfallen', { status: 'expired' }),
];
