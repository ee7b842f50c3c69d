/**
 * Commitments: what agents promise to do later. A commitment waits for a point in time or for the end of a task. Its
 * agent is then woken to fulfil it in the chat where it was made.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Commitment } from '@norv/shared/records/routine';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';
import { cut, singleLine, truncate } from '@norv/shared/text';
import { nowText, shortTimeText, weekdayDayTimeText } from '#base/time/berlin-time.ts';
import { parseIsoTime } from '#base/time/iso-time.ts';
import { agentLabel } from '#db/store/user-names.ts';
import type { Said } from '#db/store/words.ts';
import { tx } from '#db/tx.ts';
import { inertLine } from '#prompts/result-block.ts';
import { lines } from '#prompts/text.ts';
import { tellPeople } from '#services/announce.ts';
import { saidAfter } from '#services/approval/unread-words.ts';
import { chatsOfPromise } from '#services/approval/work-chats.ts';
import { readableSchedule } from '#services/routines/schedules.ts';
import type { TaskFlags } from '#services/tasks/types.ts';
import { asText } from '#services/text.ts';
import { addWakeFlags } from '#services/wake-ups.ts';
import type { Engine } from '../index.ts';
import { PROMISE_RE, REMINDER_RE } from '../turn/context-texts.ts';
import type { CommitmentAnswer, CommitmentWish } from '../types.ts';
import { markTold, unmarkTold, wasTold } from './stuck-tasks.ts';

/** A reminder may hold all that its agent needs to know a year later. */
const TEXT_MAX = 2000;
/** The longest part of an answer that becomes a promise by itself. */
const SENTENCE_MAX = 300;
/** The longest part of a promise that a notice quotes. The notice says after it what has happened. */
const QUOTED_MAX = 300;
/** The most promises of colleagues in a prompt, and the most of their routines. */
const COLLEAGUES_MAX = 20;
/** The longest part of each. All messages bring the list, and the colleague knows the rest. */
const COLLEAGUES_TEXT_MAX = 120;
/** How far in the past a time may lie, since it may pass while the agent is writing. */
const LATE_MS = 60_000;
const AHEAD_MAX_MS = 366 * 86_400_000;

/** The event that a commitment waits for, with a description for the agent. `words` follow "Norvd weckt dich". */
type Trigger =
  | { kind: 'task'; task: Task; words: string }
  | { kind: 'time'; due: Date; words: string }
  | { kind: 'refused'; message: string };

export interface CommitmentOptions {
  /** The task may be that of another agent. */
  anyAgent?: boolean;
  /** The agent was woken. It then can't promise again what is due now. */
  isWake?: boolean;
  /** On whose word the agent makes the promise. What its wake-up creates gets the same flags. */
  flags?: TaskFlags;
}

/** Quotes a promise in a notice for people. */
export function quotedPromise({ text }: Pick<Commitment, 'text'>): string {
  return `„${truncate(text, QUOTED_MAX)}“`;
}

/** A promise with its time, such as "„Frist Weber“ (Fr., 02.01., 09:00)". */
export function promiseText(promise: Commitment): string {
  const { due } = promise;
  return `${quotedPromise(promise)}${due ? ` (${weekdayDayTimeText(new Date(due))})` : ''}`;
}

/**
 * The note with which the agent's other chats list a promise from a round. The agent keeps the promise in the round,
 * where it reads no private words, because everybody there reads its answer.
 */
const IN_ROUND =
  ' — aus einer Runde: Was der Nutzer dir hier dazu schreibt, weißt du dann nicht. Will er etwas daran ändern, sag ihm, dass er es dort schreiben muss.';

/**
 * Builds the prompt block about the agent's promises whose time is still to come, limited to those that the principal
 * may see. Empty if there are none, unless people have called some off, on which the agent would still count.
 */
export function commitmentsText(
  { store, now }: Pick<Engine, 'store' | 'now'>,
  agentId: string,
  principal: string,
): string {
  const timed = (status: Commitment['status']) =>
    store
      .commitments({ agentId, status })
      .flatMap(({ text, due, chatId }) =>
        due && store.inContext(chatId, principal)
          ? [{ text, due, place: store.isRound(chatId) && chatId !== principal ? IN_ROUND : '' }]
          : [],
      );
  const ahead = timed('open')
    .filter(({ due }) => Date.parse(due) > now().getTime())
    .sort((a, b) => a.due.localeCompare(b.due));
  if (ahead.length === 0) {
    const none = lines(
      '<commitments>',
      'Du hast gerade keine offene Zusage für eine Uhrzeit.',
      '</commitments>',
    );
    return timed('cancelled').length > 0 ? none : '';
  }
  return lines(
    '<commitments>',
    'Deine offenen Zusagen. Norvd weckt dich dann:',
    // The texts are whole, because an agent that only changes the time has to write them again.
    ...ahead.map(({ text, due, place }) => `- ${shortTimeText(new Date(due))}: „${inertLine(text)}“${place}`),
    'Absagen kann sie nur der Nutzer, mit „Absagen“ auf der Karte der Zusage. Will er eine verschieben, sagst du sie neu zu und bittest ihn, die alte abzusagen.',
    '</commitments>',
  );
}

/**
 * Builds the prompt block about what colleagues have promised the same person, and what they do regularly. People tell
 * whichever agent they are talking to that a date or a number has changed, and only this agent can pass it on. Empty in
 * rounds.
 */
export function colleaguesPromisesText(
  { store, memory, now }: Pick<Engine, 'store' | 'memory' | 'now'>,
  agentId: string,
  principal: string,
): string {
  const isTold = ({ agentId: by, chatId, created }: Pick<Commitment, 'agentId' | 'chatId' | 'created'>) =>
    by !== agentId &&
    !memory.wasIncognito(by, created) &&
    !store.isRound(chatId) &&
    store.principalOf(chatId) === principal;
  const ahead = store
    .commitments({ status: 'open' })
    .filter(isTold)
    .flatMap(({ due, ...promise }) =>
      due !== null && Date.parse(due) > now().getTime() ? [{ ...promise, due }] : [],
    )
    .sort((a, b) => a.due.localeCompare(b.due))
    .map((promise) => ({ ...promise, when: shortTimeText(new Date(promise.due)) }));
  const regular = store
    .routines()
    .filter((routine) => routine.status === 'active' && routine.trigger === 'time' && isTold(routine))
    .map((routine) => ({ ...routine, when: inertLine(readableSchedule(routine)) }));
  const promises = [...ahead.slice(0, COLLEAGUES_MAX), ...regular.slice(0, COLLEAGUES_MAX)];
  if (promises.length === 0) return '';
  return lines(
    '<colleagues_commitments>',
    'Das haben Kollegen dem Nutzer zugesagt. Ändert etwas daran, was er dir schreibt, gib es ihnen mit `hand_off` weiter:',
    ...promises.map(
      ({ agentId: by, when, text }) =>
        `- ${agentLabel(store, by)}, ${when}: „${inertLine(truncate(text, COLLEAGUES_TEXT_MAX))}“`,
    ),
    '</colleagues_commitments>',
  );
}

/** Stores an agent's commitment. With `anyAgent`, it may wait for a colleague's task. */
export function createCommitment(
  engine: Pick<Engine, 'store' | 'now' | 'emitMessage' | 'fulfillCommitment'>,
  agent: Agent,
  chat: Chat,
  wish: CommitmentWish,
  source: Commitment['source'],
  { anyAgent = false, isWake = false, flags = {} }: CommitmentOptions = {},
): CommitmentAnswer {
  const text = singleLine(asText(wish.what));
  if (!text) return { ok: false, message: 'Was sagst du zu? „what“ fehlt.' };
  if (text.length > TEXT_MAX) {
    return { ok: false, message: `Die Zusage ist zu lang (max. ${TEXT_MAX} Zeichen) — fass dich kürzer.` };
  }
  const trigger = readTrigger(engine, agent, chat, wish, anyAgent);
  if (trigger.kind === 'refused') return { ok: false, message: trigger.message };
  const repeated =
    trigger.kind === 'task' && isWake ? repeatedPromise(engine, agent, chat, trigger.task) : null;
  if (repeated) return repeated;

  const commitment = save(engine, agent, chat, text, trigger, source, flags);
  if (trigger.kind === 'task') {
    const { status } = trigger.task;
    // An agent that promises something on a stuck task knows that, and waits for the result.
    if (status === 'blocked' && source === 'agent') markTold(engine.store, commitment.id);
    // The task has already ended. The wake-up is queued behind the answer that is being written.
    else if (status === 'done' || status === 'blocked') engine.fulfillCommitment(commitment.id);
  }
  return {
    ok: true,
    message: `Zusage gespeichert (${commitment.id}). Norvd weckt dich${trigger.words}; dann löst du sie ein.`,
    commitment,
  };
}

/** Refuses a new promise that would wake the agent at once again, or twice for one result. Null if it is neither. */
function repeatedPromise(
  { store }: Pick<Engine, 'store'>,
  { id: agentId }: Agent,
  { id: chatId }: Chat,
  { id: taskId, title, status }: Task,
): CommitmentAnswer | null {
  if (status === 'done') {
    return { ok: false, message: `„${title}“ ist schon fertig. Tu jetzt, was du zusagen wolltest.` };
  }
  const open = store.commitments({ agentId, taskId, status: 'open' });
  const current = open.find((commitment) => commitment.chatId === chatId);
  if (!current) return null;
  const message = `Deine Zusage dazu ist noch offen (${current.id}). Norvd weckt dich wieder, sobald „${title}“ fertig ist.`;
  return { ok: true, message };
}

function readTrigger(
  engine: Pick<Engine, 'store' | 'now'>,
  agent: Agent,
  chat: Chat,
  wish: CommitmentWish,
  anyAgent: boolean,
): Trigger {
  const afterTask = asText(wish.after_task).trim();
  if (afterTask) return taskTrigger(engine, agent, chat, afterTask, anyAgent);
  const when = asText(wish.when).trim();
  if (when) return timeTrigger(engine, when);
  return refused('Gib after_task (id oder "latest") oder when (ISO-Zeitpunkt) an.');
}

function taskTrigger(
  { store }: Pick<Engine, 'store'>,
  agent: Agent,
  chat: Chat,
  wanted: string,
  anyAgent: boolean,
): Trigger {
  const principal = store.principalOf(chat.id);
  const readable = (task: Task) => store.inContext(task.chatId, principal);
  const named = anyAgent ? store.task(wanted) : null;
  const candidates = named && readable(named) ? [named] : store.tasksForAgent(agent.id).filter(readable);

  const task = pick(candidates, wanted);
  if (!task) {
    const open = candidates.filter(isUnfinished).map(({ id, title }) => `${id} „${title}“`);
    return refused(
      `Keinen laufenden Auftrag „${wanted}“ von dir gefunden. Laufende: ${open.join(', ') || 'keine'}.`,
    );
  }
  if (task.status === 'cancelled') {
    return refused(`„${task.title}“ wurde abgebrochen — da kommt nichts mehr.`);
  }
  const words = {
    done: ' gleich nach dieser Antwort (der Auftrag ist schon durch)',
    blocked: `, sobald „${task.title}“ fertig ist (gerade hängt es)`,
  };
  const { status, title } = task;
  const isKnown = status === 'done' || status === 'blocked';
  return { kind: 'task', task, words: isKnown ? words[status] : `, sobald „${title}“ endet` };
}

function pick(tasks: Task[], wanted: string): Task | undefined {
  if (wanted === 'latest' || wanted === 'current') {
    return tasks.filter(isUnfinished).sort((a, b) => b.created.localeCompare(a.created))[0];
  }
  return tasks.find(({ id, title }) => id === wanted || title.toLowerCase() === wanted.toLowerCase());
}

function timeTrigger({ now }: Pick<Engine, 'now'>, when: string): Trigger {
  const due = parseIsoTime(when);
  if (!due) {
    return refused(
      `„${when}“ ist kein gültiger Zeitpunkt — ISO 8601 in Berliner Zeit, z. B. 2026-09-24T08:00:00.`,
    );
  }
  const ahead = due.getTime() - now().getTime();
  if (ahead < -LATE_MS) return refused(`${when} liegt in der Vergangenheit. Jetzt ist ${nowText(now())}.`);
  if (ahead > AHEAD_MAX_MS) return refused('Höchstens ein Jahr im Voraus.');
  return { kind: 'time', due, words: ` am ${shortTimeText(due)}` };
}

function refused(message: string): Trigger {
  return { kind: 'refused', message };
}

/** Stores the commitment together with its card and emits the card. */
function save(
  engine: Pick<Engine, 'store' | 'emitMessage'>,
  agent: Agent,
  chat: Chat,
  text: string,
  trigger: Exclude<Trigger, { kind: 'refused' }>,
  source: Commitment['source'],
  flags: TaskFlags,
): Commitment {
  const { store } = engine;
  const terms = {
    text,
    trigger: trigger.kind,
    taskId: trigger.kind === 'task' ? trigger.task.id : null,
    due: trigger.kind === 'time' ? trigger.due.toISOString() : null,
  };
  const { commitment, message } = tx(store.db, () => {
    const created = store.createCommitment({
      workspaceId: chat.workspaceId,
      agentId: agent.id,
      chatId: chat.id,
      source,
      requestedBy: flags.requestedBy,
      ...terms,
    });
    addWakeFlags(store, created.id, flags);
    const message = store.addMessage({
      chatId: chat.id,
      author: 'agent',
      agentId: agent.id,
      taskId: terms.taskId,
      card: { type: 'commitment', commitmentId: created.id, agentId: agent.id, ...terms, status: 'open' },
    });
    store.audit(source === 'auto' ? 'norv' : agent.id, 'commitment.created', created.id, terms);
    return { commitment: store.updateCommitment(created.id, { messageId: message.id }) ?? created, message };
  });
  store.afterCommit(() => engine.emitMessage(message, false));
  return commitment;
}

/**
 * The words of people since a promise in all chats that belong to it, oldest first. They may have called it off or
 * corrected a part, and a new session knows only the newest messages of its chat. None if the promised work lacks the
 * result that it needs.
 */
export function wordsSince(engine: Engine, commitment: Commitment): Said[] {
  const { trigger, taskId } = commitment;
  if (trigger === 'task' && engine.store.task(taskId ?? '')?.status !== 'done') return [];
  const chats = chatsOfPromise(engine, commitment);
  return saidAfter(engine, chats, [commitment.created, Number.POSITIVE_INFINITY]);
}

/**
 * Tells the people of a chat that a promise won't be kept, and who has called it off. The line names the time, because
 * a reminder that was moved is a second promise with the same words.
 */
export function tellCancelled(
  engine: Pick<Engine, 'store' | 'emitMessage' | 'push'>,
  commitment: Commitment,
  by: string,
): void {
  tellPeople(engine, commitment.chatId, `Zusage ${promiseText(commitment)} abgesagt (von ${by}).`);
}

/** Puts an open commitment whose time has come into the queue, unless it is there already. */
export function fulfillCommitment(
  { store, waiting }: Pick<Engine, 'store' | 'waiting'>,
  commitmentId: string,
): void {
  const commitment = store.commitment(commitmentId);
  if (commitment?.status !== 'open' || wasTold(store, commitmentId)) return;
  const { agentId, chatId } = commitment;
  const entry = { cause: 'commitment', ref: commitmentId, chatId } as const;
  if (store.waitingTurns(entry).length === 0) waiting.add({ ...entry, agentId });
}

/**
 * Cancels an open commitment, and closes its card. Returns null and changes nothing if it is no longer open, for example
 * because a person cancelled it during its wake-up.
 */
export function endCommitment(
  engine: Pick<Engine, 'store' | 'emit'>,
  commitmentId: string,
  hint?: string,
): Commitment | null {
  const { store } = engine;
  const { commitment, card } = tx(store.db, () => settleCommitment(store, commitmentId, 'cancelled', hint));
  if (card) engine.emit({ type: 'message.updated', message: card });
  return commitment;
}

/**
 * Updates the record and the card of a commitment that is still open. Call it inside a transaction: a card that
 * stayed open after its commitment was settled could never be closed.
 */
export function settleCommitment(
  store: Engine['store'],
  commitmentId: string,
  status: Exclude<Commitment['status'], 'open'>,
  hint?: string,
): { commitment: Commitment | null; card: Message | null } {
  unmarkTold(store, commitmentId);
  if (store.commitment(commitmentId)?.status !== 'open') return { commitment: null, card: null };
  const commitment = store.updateCommitment(commitmentId, { status, hint: hint ?? null });
  store.noteWish(commitmentId);
  const shown = commitment?.messageId ? store.message(commitment.messageId) : null;
  if (shown?.card?.type !== 'commitment') return { commitment, card: null };
  return { commitment, card: store.updateMessage(shown.id, { card: { ...shown.card, status, hint } }) };
}

/**
 * Creates a commitment if the agent's answer promises a follow-up but the agent did not call `commit`. It waits for a
 * task from `newTasks`, which the turn created. Older tasks don't count, because the promise may have nothing to do with
 * them: "Ich schicke ihn ab, sobald du zustimmst" must not come due when another task ends.
 */
export function safetyNet(
  engine: Pick<Engine, 'store' | 'now' | 'emitMessage' | 'fulfillCommitment'>,
  agent: Agent,
  chat: Chat,
  text: string,
  newTasks: readonly string[],
  flags: TaskFlags = {},
): void {
  if (newTasks.length === 0 || !PROMISE_RE.test(text)) return;
  const { store } = engine;
  const task = store
    .tasksForAgent(agent.id)
    .find((each) => newTasks.includes(each.id) && isUnfinished(each) && each.status !== 'blocked');
  if (!task || store.commitments({ taskId: task.id, status: 'open' }).length > 0) return;
  const sentence = text.split(/(?<=[.!?])\s+/).find((each) => PROMISE_RE.test(each)) ?? text;
  createCommitment(
    engine,
    agent,
    chat,
    { what: cut(sentence.trim(), SENTENCE_MAX), after_task: task.id },
    'auto',
    { flags },
  );
}

/**
 * Tells a person that no reminder of the agent is stored for them, if an answer opens with one and the agent has no
 * open promise and no routine for them. Call for an answer in which the agent has used no tool.
 */
export function tellOfMissingReminder(
  engine: Pick<Engine, 'store' | 'emitMessage' | 'push'>,
  { id: agentId, name }: Agent,
  { id: chatId }: Chat,
  text: string,
): void {
  const { store } = engine;
  // A round doesn't see what the agent has promised its people elsewhere.
  if (!REMINDER_RE.test(text) || store.isRound(chatId)) return;
  const person = store.principalOf(chatId);
  const stored = [
    ...store.commitments({ agentId, status: 'open' }),
    ...store.routines({ agentId }).filter(({ status }) => status !== 'ended'),
  ];
  if (stored.some((record) => store.inContext(record.chatId, person))) return;
  const note = `Von ${name} ist keine Erinnerung für dich gespeichert. Bitte ${name} noch einmal darum.`;
  tellPeople(engine, chatId, note, { isAnswer: true });
}
