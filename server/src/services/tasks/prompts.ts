/**
 * The prompts of a task's runs, and how they are stored until a harness has received them.
 *
 * While a run waits in the task's queue, its prompt is in the list of queued prompts. When the run begins, the prompt
 * moves to the list of waiting prompts. The next harness that starts gets that whole list, which is emptied only then.
 * Therefore no obstacle, pause or restart loses a prompt.
 *
 * The task's status shows a run only after the run has a record. Until then, the list of queued prompts and the mark of
 * a preparing run tell a restarted daemon that the task has to be started again.
 */

import { isRecord, parseJson, textOf } from '@norv/shared/json';
import type { Store } from '#db/store/index.ts';
import type { Engine } from '#engine/index.ts';
import { sections } from '#prompts/text.ts';
import { externalOrigin } from './markers.ts';
import { type Supplement, supplementPrompt } from './supplements/list.ts';
import type { PromptSource } from './types.ts';

export interface WaitingPrompt {
  from: PromptSource;
  text: string;
}

const waitingPromptsKey = (taskId: string): string => `task:budget-prompts:${taskId}`;
const QUEUED_PROMPTS = 'task:queued-prompts:';
const queuedPromptsKey = (taskId: string): string => QUEUED_PROMPTS + taskId;
const PREPARING = 'task:preparing:';

/** The key of an external task's budget share, and of its place in the queue for the external budget. */
export const externalHoldKey = (taskId: string): string => `task:${taskId}`;

const NO_PROMPT =
  'Du hast auf deinen Anteil an der Kostengrenze gewartet (norvd ist womöglich neu gestartet). Leg mit dem Auftrag los oder mach weiter, wo du aufgehört hast.';
const LABEL = 'Nachricht des Nutzers im Auftrag (kam, während du gewartet hast):';
const EXTERNAL_LABEL = 'Nachricht des Nutzers im Auftrag (kam, während du auf deinen Anteil gewartet hast):';

const CONTEXT_STEPS = 12;
const CONTEXT_MESSAGES = 6;

function waitingPrompts(store: Store, taskId: string): WaitingPrompt[] {
  return readList(store, waitingPromptsKey(taskId));
}

export function writeWaitingPrompts(store: Store, taskId: string, prompts: readonly WaitingPrompt[]): void {
  writeList(store, waitingPromptsKey(taskId), prompts);
}

/** Adds the prompt of a run that is beginning to the waiting prompts. */
export function collectPrompt(store: Store, taskId: string, prompt: WaitingPrompt): void {
  store.transaction(() => {
    writeWaitingPrompts(store, taskId, withPrompt(waitingPrompts(store, taskId), prompt));
    unqueuePrompt(store, taskId, prompt);
  });
}

/** Stores the prompt of a run that waits in the task's queue. */
export function queuePrompt(store: Store, taskId: string, prompt: WaitingPrompt): void {
  const key = queuedPromptsKey(taskId);
  writeList(store, key, withPrompt(readList(store, key), prompt));
}

export function isQueued(store: Store, taskId: string, text: string): boolean {
  return readList(store, queuedPromptsKey(taskId)).some((entry) => entry.text === text);
}

export function unqueuePrompt(store: Store, taskId: string, { text }: WaitingPrompt): void {
  const key = queuedPromptsKey(taskId);
  const queued = readList(store, key);
  const others = queued.filter((entry) => entry.text !== text);
  if (others.length < queued.length) writeList(store, key, others);
}

/**
 * Moves the prompts of runs that a restart dropped from the queue to the waiting prompts. Call only while the task's
 * queue is empty. `current` belongs to the run that is being queued and is skipped.
 */
export function recoverQueuedPrompts(store: Store, taskId: string, current: WaitingPrompt): void {
  for (const prompt of readList(store, queuedPromptsKey(taskId))) {
    if (prompt.text !== current.text) collectPrompt(store, taskId, prompt);
  }
}

/** Marks the task as having a run that has left the queue and has no run record yet. */
export function markPreparing(store: Store, taskId: string): void {
  store.writeHeartbeat(PREPARING + taskId, '1');
}

/** Call in the transaction that stores the run record, or the pause or end of a run without one. */
export function unmarkPreparing(store: Store, taskId: string): void {
  store.deleteHeartbeat(PREPARING + taskId);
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
  writeWaitingPrompts(store, taskId, []);
  writeList(store, queuedPromptsKey(taskId), []);
}

/** Builds the harness's prompt from the waiting prompts, the current one and, as the last block, the supplements. */
export function composePrompt(
  store: Store,
  taskId: string,
  current: WaitingPrompt,
  supplements: readonly Supplement[],
): string {
  const prompts = withPrompt(waitingPrompts(store, taskId), current);
  const label = externalOrigin(store, taskId) ? EXTERNAL_LABEL : LABEL;
  const text = prompts
    .map(({ from, text }) => (from === 'human' && prompts.length > 1 ? `${label}\n${text}` : text))
    .join('\n\n---\n\n');
  return sections(text, supplements.length > 0 && supplementPrompt(supplements)) || NO_PROMPT;
}

export function continuationContext(engine: Pick<Engine, 'store' | 'chatExcerpt'>, taskId: string): string {
  const { store } = engine;
  const task = store.task(taskId);
  if (!task) return '';
  const plan = task.plan.map(({ text, done }, index) => `${index + 1}. [${done ? 'x' : ' '}] ${text}`);
  const steps = store.lastStepSummaries(taskId, CONTEXT_STEPS).map((summary) => `- ${summary}`);
  const excerpt = task.chatId && engine.chatExcerpt(task.chatId, CONTEXT_MESSAGES);
  return sections(
    'Deine frühere Sitzung zu diesem Auftrag ist nicht mehr verfügbar. Bisheriger Stand:',
    plan.length > 0 && ['Plan:', ...plan].join('\n'),
    steps.length > 0 && ['Letzte Schritte:', ...steps].join('\n'),
    excerpt && `Chat mit dem Nutzer (Auszug):\n${excerpt}`,
    'Mach auf dieser Grundlage weiter.',
  );
}

function withPrompt(prompts: WaitingPrompt[], prompt: WaitingPrompt): WaitingPrompt[] {
  const isNew = prompt.text.trim() !== '' && !prompts.some(({ text }) => text === prompt.text);
  return isNew ? [...prompts, prompt] : prompts;
}

function readList(store: Store, key: string): WaitingPrompt[] {
  const stored = parseJson(store.readHeartbeat(key)?.value);
  return Array.isArray(stored) ? stored.map(toPrompt).filter(({ text }) => text.trim()) : [];
}

/** Reads a stored entry. Older versions stored plain strings. */
function toPrompt(entry: unknown): WaitingPrompt {
  if (!isRecord(entry)) return { from: 'norv', text: textOf(entry) };
  return { from: entry.from === 'human' ? 'human' : 'norv', text: String(entry.text ?? '') };
}

function writeList(store: Store, key: string, prompts: readonly WaitingPrompt[]): void {
  if (prompts.length > 0) store.writeHeartbeat(key, JSON.stringify(prompts));
  else store.deleteHeartbeat(key);
}
