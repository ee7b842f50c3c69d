/*
 * Supplies the sample cards for questions, results and takeovers. Each `cardSamples` call fixes a
 * card kind with a full set of default data and gives back a function; the list at the end calls
 * these functions with a label and only the fields that differ. Changing a default therefore
 * changes every sample that does not override that field.
 */
import { type CardSample, cardSamples, ida, researcher } from './workforce.ts';

/**
 * The default is the fullest open question, with both options and a free text field, so the
 * variants can take parts away.
 */
const question = cardSamples('question', {
  taskId: null,
  question: 'Auf welche Kostenstelle soll ich die Bahntickets buchen?',
  options: ['Reisen', 'Messe Hannover', 'Privat'],
  freeText: true,
  status: 'open',
});

/**
 * The content is Markdown with bold text and a table, to exercise the renderer. The links differ
 * in kind: a web address, a route inside the app and a `javascript:` URL, whose title says that it
 * is to appear as plain text.
 */
const result = cardSamples(
  'result',
  {
    taskId: 'tsk_offers',
    title: 'Drei Angebote für das Bürodach',
    content: `Das Angebot von **Dachdecker Lohmann** ist das günstigste, das auch die Dämmung enthält.

| Anbieter | Preis | Dämmung |
|---|---:|---|
| Lohmann | 18.400 € | ja |
| Kranz & Söhne | 17.900 € | nein |
| Dachwerk Nord | 21.250 € | ja |

Lohmann kann im März anfangen. Kranz hätte sofort Zeit, müsste die Dämmung aber extra berechnen (etwa 2.300 €).`,
    files: [
      { name: 'Vergleich.md', path: 'ergebnis/Vergleich.md' },
      { name: 'Angebote.xlsx', path: 'ergebnis/Angebote.xlsx' },
    ],
    links: [
      { title: 'Lohmann Dachbau', url: 'https://lohmann.example/referenzen' },
      { title: 'Zum Gespräch', url: '#/chats/cht_round' },
      { title: 'Kein Link, nur Text', url: 'javascript:alert(1)' },
    ],
    status: 'new',
  },
  { agentId: researcher.id },
);

/**
 * Ida's id stands both in the data and in the last argument, so the agent named in the card and
 * the agent given for the sample agree.
 */
const takeover = cardSamples(
  'takeover',
  {
    taskId: 'tsk_trip',
    agentId: ida.id,
    reason: 'Die Bahn fragt nach dem Code aus deiner SMS.',
    status: 'open',
  },
  { agentId: ida.id },
);

/**
 * Variants of one kind stay together, open states first. Where a person wrote a message in place
 * of using the card, `instead` holds its text; the question sample repeats the same text in
 * `answer`.
 */
export const answers: CardSample[] = [
  question('Frage mit Antworten und freiem Feld'),
  question('Frage mit Ausschnitt vom Bildschirm', {
    question: 'Welchen der beiden Termine soll ich nehmen?',
    options: ['Di, 6. Januar, 10:00', 'Do, 8. Januar, 14:30'],
    freeText: false,
    screenId: 'scr_dates',
  }),
  question('Nur freies Feld', { question: 'Wie heißt der neue Kollege mit Nachnamen?', options: [] }),
  question('Beantwortet', { status: 'answered', answer: 'Messe Hannover' }),
  question('Mit einer Nachricht beantwortet', {
    status: 'answered',
    answer: 'Nimm Reisen, und frag Jonas wegen der Quittung.',
    instead: 'Nimm Reisen, und frag Jonas wegen der Quittung.',
  }),
  question('Frage verfallen', { status: 'expired' }),
  result('Ergebnis, neu'),
  result('Ergebnis, gesehen', { status: 'seen' }),
  takeover('Übernahme, offen'),
  takeover('Zurückgegeben', { status: 'done', note: 'Code ist drin, du bist angemeldet.' }),
  takeover('Übernahme, stattdessen geschrieben', {
    status: 'done',
    instead: 'Lass das Ticket, ich fahre Auto.',
  }),
  takeover('Übernahme verfallen', { status: 'expired' }),
];
