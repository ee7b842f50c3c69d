/**
 * The prompts of a task's runs, and how they are stored until a model has read them.
 *
 * While a run waits in the task's queue, its prompt is in the list of queued prompts. A working run may read it there
 * (`supplements/`), and the use of an approval removes the prompt that tells of it. A run whose prompt is gone does not
 * start. The next run that begins moves all queued prompts to the list of waiting prompts. The next harness that starts
 * gets that whole list, which is emptied when its model has begun. Therefore no obstacle, pause or restart loses a
 * prompt.
 *
 * The task's status shows a run only after the run has a record. Until then, the list of queued prompts and the mark of
 * a preparing run tell a restarted daemon that the task has to be started again.
 */

import { join } from 'node:path';
import { isRecord, parseJson, textOf } from '@norv/shared/json';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { statusOf } from '#base/safe-fs/index.ts';
import { berlinDay, messageTimeText } from '#base/time/berlin-time.ts';
import type { ApprovalRow } from '#db/store/approvals.ts';
import type { Store } from '#db/store/index.ts';
import type { Engine } from '#engine/index.ts';
import { lateNote } from '#prompts/blocks.ts';
import { inertLine, resultBlock } from '#prompts/result-block.ts';
import { lines, sections } from '#prompts/text.ts';
import { changesOf } from '#services/approval/changed-input.ts';
import { historyLines } from '#services/approval/later-words.ts';
import { ATTACHMENTS } from '#services/files/attachments/write.ts';
import { answerHeading, appRejected, approvedText, decisionPrompt } from './cards/texts.ts';
import { externalOrigin } from './markers.ts';
import { type Supplement, supplementPrompt } from './supplements/list.ts';
import type { PromptSource } from './types.ts';

export interface WaitingPrompt {
  from: PromptSource;
  text: string;
  /** The message id of the card whose decision the prompt tells. Two cards can lead to the same text. */
  card?: string | undefined;
  /** When a person wrote the text. The run may start days later, for example after the cost limit. */
  written?: Timestamp | undefined;
  /** The text had to wait for a connection, so the person may have written newer words before it arrived. */
  isDelayed?: boolean;
}

const waitingPromptsKey = (taskId: string): string => `task:budget-prompts:${taskId}`;
const QUEUED_PROMPTS = 'task:queued-prompts:';
const queuedPromptsKey = (taskId: string): string => QUEUED_PROMPTS + taskId;
const PREPARING = 'task:preparing:';
const STOPPED = 'task:stopped:';

/** The keys with which the daemon's next start continues a task. */
export const restartKeys = (taskId: string): string[] => [queuedPromptsKey(taskId), PREPARING + taskId];

/** The key of an external task's budget share, and of its place in the queue for the external budget. */
export const externalHoldKey = (taskId: string): string => `task:${taskId}`;

/** Claude's command line tells the model that the person has rejected each call that a stop cuts off. */
export const NOT_REJECTED = 'Was die Unterbrechung abgebrochen hat, hat niemand abgelehnt.';
/** Continues a run that was cut off. Its last mail, for example, may have gone out without an answer. */
export const GO_ON_WHERE_CUT_OFF = `Sieh nach, ob dein letzter Schritt noch getan wurde, und mach da weiter, wo du aufgehört hast. ${NOT_REJECTED}`;

const NO_PROMPT =
  'Du hast auf deinen Anteil an der Kostengrenze gewartet (norvd ist womöglich neu gestartet). Leg mit dem Auftrag los oder mach weiter, wo du aufgehört hast.';
const LABEL = 'Nachricht des Nutzers im Auftrag (kam, während du gewartet hast):';
const EXTERNAL_LABEL = 'Nachricht des Nutzers im Auftrag (kam, während du auf deinen Anteil gewartet hast):';

const SOURCES: readonly PromptSource[] = ['requester', 'human', 'norv'];

const CONTEXT_STEPS = 12;
const CONTEXT_MESSAGES = 6;
const ORDER_MESSAGES = 8;

function writeWaitingPrompts(store: Store, taskId: string, prompts: readonly WaitingPrompt[]): void {
  writeList(store, waitingPromptsKey(taskId), prompts);
}

/** Gives the prompts of a run to the next one, before those that have come since the run began. */
export function returnPrompts(store: Store, taskId: string, prompts: readonly WaitingPrompt[]): void {
  writeWaitingPrompts(store, taskId, joined(prompts, waitingPrompts(store, taskId)));
}

/** Adds a note for the next harness that starts. Starts no run. */
export function addWaitingPrompt(store: Store, taskId: string, prompt: WaitingPrompt): void {
  writeWaitingPrompts(store, taskId, joined(waitingPrompts(store, taskId), [prompt]));
}

export function removeWaitingPrompts(store: Store, taskId: string, prompts: readonly WaitingPrompt[]): void {
  const waiting = waitingPrompts(store, taskId);
  const others = waiting.filter((entry) => !prompts.some((prompt) => isSame(entry, prompt)));
  if (others.length < waiting.length) writeWaitingPrompts(store, taskId, others);
}

/** The prompts of a run, with its supplements, which no longer count as open. */
export function promptsToKeep({
  prompts,
  supplements,
}: {
  prompts: readonly WaitingPrompt[];
  supplements: readonly Supplement[];
}): WaitingPrompt[] {
  if (supplements.length === 0) return [...prompts];
  return [...prompts, { from: 'norv', text: supplementPrompt(supplements), written: supplements[0]?.at }];
}

/** Returns all prompts that a beginning run takes along: the waiting and the queued ones, and its own. */
export function promptsForRun(store: Store, taskId: string, own: WaitingPrompt): WaitingPrompt[] {
  return joined(waitingPrompts(store, taskId), queuedPrompts(store, taskId), [own]);
}

/** Moves the prompts of a beginning run to the waiting prompts. */
export function collectPrompts(store: Store, taskId: string, prompts: readonly WaitingPrompt[]): void {
  store.transaction(() => {
    writeWaitingPrompts(store, taskId, joined(waitingPrompts(store, taskId), prompts));
    unqueuePrompts(store, taskId, prompts);
  });
}

export function queuedPrompts(store: Store, taskId: string): WaitingPrompt[] {
  return readList(store, queuedPromptsKey(taskId));
}

/** Stores the prompt of a run that waits in the task's queue. */
export function queuePrompt(store: Store, taskId: string, prompt: WaitingPrompt): void {
  writeList(store, queuedPromptsKey(taskId), joined(queuedPrompts(store, taskId), [prompt]));
}

export function isQueued(store: Store, taskId: string, prompt: Omit<WaitingPrompt, 'from'>): boolean {
  return queuedPrompts(store, taskId).some((queued) => isSame(queued, prompt));
}

export function unqueuePrompts(store: Store, taskId: string, prompts: readonly WaitingPrompt[]): void {
  const queued = queuedPrompts(store, taskId);
  const others = queued.filter((entry) => !prompts.some((prompt) => isSame(entry, prompt)));
  if (others.length < queued.length) writeList(store, queuedPromptsKey(taskId), others);
}

/** Removes the prompt about the decision of a card, because the agent knows of it. */
export function unqueueDecision(store: Store, taskId: string, messageId: string | null): void {
  const isAbout = ({ card }: WaitingPrompt) => card !== undefined && card === messageId;
  unqueuePrompts(store, taskId, queuedPrompts(store, taskId).filter(isAbout));
}

/** Whether the prompt is waiting because an earlier run could not start a harness. */
export function isWaitingPrompt(store: Store, taskId: string, prompt: WaitingPrompt): boolean {
  return waitingPrompts(store, taskId).some((waiting) => isSame(waiting, prompt));
}

/** Marks the task as having a run that has left the queue and has no run record yet. */
export function markPreparing(store: Store, taskId: string): void {
  store.writeSetting(PREPARING + taskId, '1');
}

/** Call in the transaction that stores the run record, or the pause or end of a run without one. */
export function unmarkPreparing(store: Store, taskId: string): void {
  store.deleteSetting(PREPARING + taskId);
}

/**
 * Marks the task's run as stopped by a person. The task's status says so only when the harness has ended, which may take
 * seconds, and a restart in between must not continue the task. The next run removes the mark.
 */
export function markStopped(store: Store, taskId: string): void {
  store.writeSetting(STOPPED + taskId, '1');
}

export function unmarkStopped(store: Store, taskId: string): void {
  store.deleteSetting(STOPPED + taskId);
}

export function isMarkedStopped(store: Store, taskId: string): boolean {
  return store.readSetting(STOPPED + taskId) !== null;
}

/** Returns the ids of the tasks that have a queued or preparing run, or had one when the daemon was stopped. */
export function tasksWithPendingRun(store: Store): string[] {
  const ids = (prefix: string) => store.heartbeatKeys(prefix).map((key) => key.slice(prefix.length));
  // Older versions kept the emptied lists.
  const queued = ids(QUEUED_PROMPTS).filter((id) => readList(store, queuedPromptsKey(id)).length > 0);
  return [...new Set([...queued, ...ids(PREPARING)])];
}

export function dropPrompts(store: Store, taskId: string): void {
  unmarkPreparing(store, taskId);
  unmarkStopped(store, taskId);
  writeWaitingPrompts(store, taskId, []);
  writeList(store, queuedPromptsKey(taskId), []);
}

/** Builds the harness's prompt from the run's prompts and, as the last block, the supplements. */
export function composePrompt(
  { store, now }: Pick<Engine, 'store' | 'now'>,
  taskId: string,
  prompts: readonly WaitingPrompt[],
  supplements: readonly Supplement[],
): string {
  const label = externalOrigin(store, taskId) ? EXTERNAL_LABEL : LABEL;
  const text = prompts
    .map(({ from, text, written, isDelayed, card }) =>
      lines(
        from !== 'norv' && prompts.length > 1 && label,
        written && lateNote(written, now(), isDelayed),
        text,
        card && cardTimeNote(store, card, now()),
      ),
    )
    .join('\n\n---\n\n');
  const [oldest] = supplements;
  const added = oldest && lines(lateNote(oldest.at, now()), supplementPrompt(supplements));
  return sections(text, added) || NO_PROMPT;
}

/**
 * Names the time of a question or an approval from an earlier day, since the task may have waited for weeks. A
 * "tomorrow" in the question counts from its own day.
 */
function cardTimeNote(store: Store, messageId: string, now: Date): string | null {
  const message = store.message(messageId);
  const card = message?.card;
  const isApproved = card?.type === 'approval' && card.status === 'approved';
  const asked = card?.type === 'question' && message?.created;
  const time = isApproved ? store.approval(card.approvalId)?.decided : asked;
  if (!time || berlinDay(new Date(time)) === berlinDay(now)) return null;
  return `(${isApproved ? 'Freigegeben' : 'Gefragt'}: ${messageTimeText(new Date(time))})`;
}

/** A summary of the task so far, for a run whose harness session is gone. */
export function continuationContext(
  engine: Pick<Engine, 'store' | 'chatExcerpt' | 'tasks'>,
  taskId: string,
): string {
  const task = engine.store.task(taskId);
  if (!task) return '';
  const excerpt = task.chatId && engine.chatExcerpt(task.chatId, CONTEXT_MESSAGES);
  return sections(
    'Deine frühere Sitzung zu diesem Auftrag ist nicht mehr verfügbar. Bisheriger Stand:',
    orderContext(engine, task),
    workSoFar(engine, task),
    excerpt && `Chat mit dem Nutzer (Auszug):\n${excerpt}`,
    'Mach auf dieser Grundlage weiter.',
  );
}

/** The conversation from which the task was given, as its first prompt quoted it, and where the sent files are. */
function orderContext(
  engine: Pick<Engine, 'store' | 'chatExcerpt' | 'tasks'>,
  { id: taskId, agentId, delegatedBy }: Task,
): string {
  const order = engine.store
    .messagesForTask(taskId)
    .find(({ card, agentId: by }) => card?.type === 'task' && by === (delegatedBy ?? agentId));
  const excerpt = order && engine.chatExcerpt(order.chatId, ORDER_MESSAGES, order.id);
  const hasFiles = agentId && statusOf(join(engine.tasks.folder(agentId, taskId), ATTACHMENTS));
  return sections(
    excerpt && `Gespräch, aus dem der Auftrag kommt (Auszug):\n${excerpt}`,
    hasFiles &&
      `Dateien, die der Nutzer mitgeschickt hat, liegen in deinem Arbeitsordner unter ${ATTACHMENTS}/.`,
  );
}

/**
 * The plan, the person's words, the last steps and the result of a task. Empty if it has none of them. Some prompts cut
 * the end of a long text, and a task can have changed hundreds of entries in an app.
 */
export function workSoFar(
  { store }: Pick<Engine, 'store'>,
  { id: taskId, chatId, plan: items }: Task,
): string {
  const plan = items.map(({ text, done }, index) => `${index + 1}. [${done ? 'x' : ' '}] ${text}`);
  const steps = store.lastStepSummaries(taskId, CONTEXT_STEPS).map((summary) => `- ${summary}`);
  const told = toldInTask({ store }, { id: taskId, chatId });
  const result = store.resultCard(taskId);
  return sections(
    plan.length > 0 && ['Plan:', ...plan].join('\n'),
    told.length > 0 &&
      lines('Was der Nutzer in diesem Auftrag geschrieben und entschieden hat:', ...historyLines(told)),
    steps.length > 0 && ['Letzte Schritte:', ...steps].join('\n'),
    result && lines(`Letztes Ergebnis „${inertLine(result.title)}“:`, resultBlock(result.content)),
  );
}

/** Returns the messages and decisions of people in a task as texts, oldest first. A card may have waited for days. */
export function toldInTask(
  { store }: Pick<Engine, 'store'>,
  { id: taskId, chatId }: Pick<Task, 'id' | 'chatId'>,
): Message[] {
  const refused = chatId ? store.refusedMessages(chatId) : [];
  const told = store.messagesForTask(taskId).flatMap((message) => {
    const { card } = message;
    const approval = card?.type === 'approval' ? store.approval(card.approvalId) : null;
    const text = refused.includes(message.id) ? null : toldBy(store, message, approval);
    const decided = card?.type === 'question' ? card.answered : approval?.decided;
    return text === null ? [] : { ...message, text, created: decided ?? message.created };
  });
  return told.sort((a, b) => a.created.localeCompare(b.created));
}

/** The words or the decision of a person in a message of the task. Null without any. */
function toldBy(store: Store, { author, text, card }: Message, approval: ApprovalRow | null): string | null {
  if (author === 'human') return text;
  if (card?.type === 'question' && card.answer) return `${answerHeading(card)} ${card.answer}`;
  if (card?.type === 'app-request' && card.status === 'rejected') return appRejected(card);
  if (card?.type !== 'approval') return null;
  if (card.status === 'rejected') return decisionPrompt(card);
  if (card.status !== 'approved') return null;
  // The brief still has the earlier values, such as a price.
  return lines(approvedText(card), card.changed && approval && changesOf({ store }, approval));
}

export function waitingPrompts(store: Store, taskId: string): WaitingPrompt[] {
  return readList(store, waitingPromptsKey(taskId));
}

/** Joins lists of prompts in their order, without empty prompts and repetitions. */
function joined(...lists: (readonly WaitingPrompt[])[]): WaitingPrompt[] {
  const all: WaitingPrompt[] = [];
  for (const prompt of lists.flat()) {
    if (prompt.text.trim() && !all.some((known) => isSame(known, prompt))) all.push(prompt);
  }
  return all;
}

function isSame(one: Omit<WaitingPrompt, 'from'>, other: Omit<WaitingPrompt, 'from'>): boolean {
  return one.text === other.text && one.card === other.card;
}

function readList(store: Store, key: string): WaitingPrompt[] {
  const stored = parseJson(store.readSetting(key)?.value);
  return Array.isArray(stored) ? stored.map(toPrompt).filter(({ text }) => text.trim()) : [];
}

/** Reads a stored entry. Older versions stored plain strings. */
function toPrompt(entry: unknown): WaitingPrompt {
  if (!isRecord(entry)) return { from: 'norv', text: textOf(entry) };
  const from = SOURCES.find((source) => source === entry.from) ?? 'norv';
  return {
    from,
    text: String(entry.text ?? ''),
    ...(typeof entry.card === 'string' && { card: entry.card }),
    ...(typeof entry.written === 'string' && { written: entry.written }),
    ...(entry.isDelayed === true && { isDelayed: true }),
  };
}

function writeList(store: Store, key: string, prompts: readonly WaitingPrompt[]): void {
  if (prompts.length > 0) store.writeSetting(key, JSON.stringify(prompts));
  else store.deleteSetting(key);
}
