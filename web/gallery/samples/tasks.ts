/*
 * Builds one task for each of seven states, the cards that show them, and the question the waiting
 * task has asked. A card holds only a task id, and the task itself reaches the store through
 * `showWorkforce`. The ids are therefore the link: `task('done', …)` creates `tsk_done`, which a
 * card here and samples in other files name as plain text.
 */
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { aMessage, aTask } from '../../../test/fakes/records.ts';
import { type CardSample, cardSamples, ida, lukas, lukasChat, researcher } from './workforce.ts';

const PLAN = [
  'Kontoauszug von Oktober einlesen',
  'Belege den Buchungen zuordnen',
  'Fehlende Belege bei den Kollegen anfragen',
  'Zusammenfassung für die Steuerberatung schreiben',
];
/**
 * Marks the first `done` steps as finished: `plan(2)` gives true, true, false, false, and
 * `plan(4)` finishes all. Each call makes new step objects, so tasks share none.
 */
const plan = (done: number) => PLAN.map((text, index) => ({ text, done: index < done }));

/**
 * `fields` is spread last and wins over the defaults. A task without current work has to set
 * `step: null` itself, as the new and the finished one do.
 */
const task = (id: string, fields: Partial<Task>): Task =>
  aTask({
    id: `tsk_${id}`,
    title: 'Belege Oktober abgleichen',
    agentId: lukas.id,
    chatId: lukasChat.id,
    plan: plan(2),
    step: 'vergleicht Kontoauszug mit Belegen …',
    costEur: 0.42,
    created: '2026-03-02T09:00:00.000Z',
    ...fields,
  });

/** The tasks that the samples show; a task's card holds only its id. */
export const sampleTasks: Task[] = [
  task('running', { status: 'running' }),
  task('new', { status: 'new', plan: [], step: null, costEur: 0, title: 'Steuerunterlagen sortieren' }),
  task('waiting', { status: 'waiting', agentId: ida.id, title: 'Reise nach Hannover buchen', plan: plan(3) }),
  task('paused', { status: 'paused', hint: 'Von dir angehalten.' }),
  task('blocked', {
    status: 'blocked',
    agentId: researcher.id,
    title: 'Website auf den neuen Server umziehen',
    hint: 'Der neue Server lehnt die Anmeldung ab. Ich brauche einen neuen Schlüssel.',
  }),
  task('done', {
    status: 'done',
    plan: plan(4),
    step: null,
    finished: '2026-03-02T10:12:00.000Z',
    resultTitle: 'Oktober vollständig, zwei Belege fehlen',
    costEur: 1.3,
  }),
  task('cancelled', { status: 'cancelled', finished: '2026-03-02T09:04:00.000Z' }),
];

/**
 * `cardSamples` needs a complete first card; each sample below replaces this `taskId`.
 */
const card = cardSamples('task', { taskId: '' });

/**
 * The ids are plain strings, so the compiler does not notice when one no longer matches an entry
 * in `sampleTasks`.
 */
export const tasks: CardSample[] = [
  card('Läuft', { taskId: 'tsk_running' }),
  card('Neu', { taskId: 'tsk_new' }),
  card('Wartet auf die Person', { taskId: 'tsk_waiting' }),
  card('Angehalten', { taskId: 'tsk_paused' }),
  card('Blockiert', { taskId: 'tsk_blocked' }),
  card('Fertig', { taskId: 'tsk_done' }),
  card('Abgebrochen', { taskId: 'tsk_cancelled' }),
];

/** The question that the waiting task has asked. */
export const taskQuestion: Message = aMessage({
  id: 'msg_task_question',
  chatId: lukasChat.id,
  taskId: 'tsk_waiting',
  agentId: ida.id,
  text: '',
  card: {
    type: 'question',
    taskId: 'tsk_waiting',
    question: 'Hotel am Bahnhof oder an der Messe?',
    options: ['Bahnhof', 'Messe'],
    freeText: false,
    status: 'open',
  },
});
