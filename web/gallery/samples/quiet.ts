/*
 * Builds the sample cards for lessons, calls, handoffs and commitments, plus two messages that the
 * call card points to. Each `cardSamples` call takes one complete card and returns a function; the
 * exported list then calls that function with a name and only the fields that differ. The call
 * card holds just the ids of its messages, so `callMessages` carries the messages themselves, and
 * `showWorkforce` puts them into the store.
 */
import { aMessage } from '../../../test/fakes/records.ts';
import { type CardSample, cardSamples, ceo, lukas, lukasChat, researcher, roundChat } from './workforce.ts';

const lesson = cardSamples('lesson', {
  agentId: lukas.id,
  taskId: 'tsk_done',
  entryId: 'les_1',
  text: 'Vor dem Versand die Bankverbindung mit der letzten Rechnung vergleichen.',
  status: 'active',
});

/**
 * Built with `aMessage` directly, so the ids are fixed here and not derived from a sample name.
 * `call` reads them with `map`, so a message added to this array reaches both the card and
 * `callMessages`.
 */
const during = [
  aMessage({
    id: 'msg_during_mail',
    chatId: lukasChat.id,
    agentId: lukas.id,
    text: '',
    card: {
      type: 'setting',
      agentId: lukas.id,
      kind: 'remember',
      scope: 'person',
      title: 'Rechnungen als PDF',
      rationale: '',
      fact: 'Ada möchte Rechnungen immer als PDF, nie als Word-Datei.',
      taskId: null,
      status: 'open',
    },
  }),
  aMessage({
    id: 'msg_during_promise',
    chatId: lukasChat.id,
    agentId: lukas.id,
    text: '',
    card: {
      type: 'commitment',
      commitmentId: 'com_9',
      agentId: lukas.id,
      text: 'Ich melde mich, sobald Weber gezahlt hat.',
      trigger: 'time',
      taskId: null,
      due: null,
      status: 'open',
    },
  }),
];

/** The messages to which the record of a call refers. */
export const callMessages = { [lukasChat.id]: during };

/**
 * Every turn of the call has this same time, so only the position in `transcript` gives the order.
 */
const TIME = '2026-03-02T09:00:00.000Z';

/**
 * 187,000 ms is 3 minutes 7 seconds. The interrupted turn splits one sentence: `text` ends at "und
 * ich" and `unheard` has the rest. `interruptions: 1` has to agree with the number of turns marked
 * that way.
 */
const call = cardSamples('call', {
  durationMs: 187_000,
  transcript: [
    { role: 'human', text: 'Hat Weber inzwischen gezahlt?', time: TIME },
    {
      role: 'agent',
      text: 'Noch nicht. Die Rechnung ist seit neun Tagen offen, und ich',
      interrupted: true,
      unheard: 'würde Herrn Weber heute erinnern.',
      time: TIME,
    },
    {
      role: 'human',
      text: 'Dann erinnere ihn bitte. Und schick Rechnungen künftig immer als PDF.',
      time: TIME,
    },
    { role: 'agent', text: 'Mache ich. Ich melde mich, sobald das Geld da ist.', time: TIME },
  ],
  interruptions: 1,
  costEur: 0.04,
  estimatedCostEur: 0.11,
  voice: null,
  during: during.map(({ id }) => id),
});

const handoff = cardSamples('handoff', {
  direction: 'outgoing',
  fromAgentId: lukas.id,
  toAgentId: researcher.id,
  chatId: roundChat.id,
  reason: 'Die Frage nach dem Formular auf der Website kann der Recherche-Agent besser beantworten.',
});

/**
 * `trigger`, `taskId` and `due` belong together: this card waits for a task, so `due` is null. The
 * sample with `trigger: 'time'` sets `due` and still inherits `taskId`, since a field stays until
 * it is replaced by name.
 */
const commitment = cardSamples('commitment', {
  commitmentId: 'com_1',
  agentId: lukas.id,
  text: 'Ich sage dir Bescheid, wenn der Abgleich fertig ist.',
  trigger: 'task',
  taskId: 'tsk_running',
  due: null,
  status: 'open',
});

/**
 * Names must differ within a card type, because the message id is made from them. The short call
 * sets `during: []` explicitly; otherwise it would inherit both message ids from the long one.
 */
export const quiet: CardSample[] = [
  lesson('Gelernt'),
  lesson('Gelernt, rückgängig gemacht', { status: 'undone' }),
  call('Anruf'),
  call('Zuruf', { quickCall: true, durationMs: 7_400, interruptions: 0, estimatedCostEur: 0, during: [] }),
  handoff('Übergeben'),
  handoff('An den Empfang übergeben', { toAgentId: null, reason: '' }),
  handoff('An den CEO übergeben', { toAgentId: ceo.id, reason: '' }),
  handoff('Hierher übergeben', { direction: 'incoming' }),
  commitment('Zusage, bis ein Auftrag fertig ist'),
  commitment('Zusage, bis zu einer Zeit', { trigger: 'time', due: '2026-03-05T08:00:00.000Z' }),
  commitment('Zusage eingelöst', { status: 'fulfilled' }),
  commitment('Zusage verfallen', {
    status: 'expired',
    hint: 'Der Auftrag wurde abgebrochen, bevor er fertig war.',
  }),
  commitment('Zusage abgesagt', { status: 'cancelled' }),
];
