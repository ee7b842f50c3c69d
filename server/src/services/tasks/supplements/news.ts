/**
 * The words and decisions of a task's person while a run works: supplements, messages into the task and decisions of
 * cards on which no call waits. The run reads them where it next talks to the daemon. If it ends before, they start a
 * run of their own.
 */

import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { lateNote } from '#prompts/blocks.ts';
import { appGranted, GO_ON } from '../cards/texts.ts';
import { queuedPrompts, unqueuePrompts, type WaitingPrompt } from '../prompts.ts';
import type { RunContext } from '../state.ts';
import { readSupplements, writeSupplements } from './list.ts';
import { supplementNote } from './texts.ts';

type NewsEngine = Pick<Engine, 'store' | 'now'>;

/**
 * Returns the note with the news that the model did not know when it requested the present call: new ones, and those
 * that another call of the same message was answered with. Before an action, pass the name of its tool: news that could
 * not forbid it, such as an approval, then hold nothing back.
 */
export function unreadNews(
  engine: NewsEngine,
  run: RunContext,
  signal: AbortSignal,
  action?: string,
): string | null {
  return takeNews(engine, run, signal, action) ?? (signal.aborted ? null : run.news.unread(action));
}

/**
 * Takes what the task's person has said and decided during the run, and returns the note with it for the agent. Returns
 * null if there is nothing new, after the run's result, if the call was aborted, and during a storage outage, which
 * leaves the news for a later call. With `action`, the name of a tool, also leaves news that could not forbid its use.
 */
export function takeNews(
  { store, now }: NewsEngine,
  run: RunContext,
  signal: AbortSignal,
  action?: string,
): string | null {
  const { taskId } = run;
  if (signal.aborted || run.result) return null;
  const supplements = readSupplements(store, taskId);
  const prompts = queuedPrompts(store, taskId).filter(({ from, card }) => from === 'requester' || card);
  if (supplements.length + prompts.length === 0) return null;
  const couldForbid = (tool: string) =>
    supplements.length > 0 || prompts.some((prompt) => mayForbid(store, prompt, tool));
  if (action && !couldForbid(action)) return null;

  let isTaken = false;
  skipDuringOutage(() => {
    store.transaction(() => {
      if (supplements.length > 0) writeSupplements(store, taskId, []);
      unqueuePrompts(store, taskId, prompts);
    });
    isTaken = true;
  });
  if (!isTaken) return null;
  const decisions = prompts.flatMap((prompt) => (prompt.card ? decisionNote(store, run, prompt) : []));
  const words = prompts
    .filter(({ card }) => !card)
    .map(({ text, written, isDelayed }) => ({
      text,
      source: 'task' as const,
      // Words that came at once may have waited long for the end of a call, and are still the newest.
      age: written && isDelayed ? lateNote(written, now(), true) : undefined,
    }));
  const said = [...supplements, ...words];
  const note = [...decisions, ...(said.length > 0 ? [supplementNote(said)] : [])].join('\n\n');
  run.news.told(note, couldForbid);
  return note;
}

/** Whether the action may be obsolete. Words always count, and a rejection counts for its own tool. */
function mayForbid(
  store: NewsEngine['store'],
  { from, card: messageId }: WaitingPrompt,
  tool: string,
): boolean {
  if (from === 'requester' || !messageId) return true;
  const card = store.message(messageId)?.card;
  if (card?.type === 'question') return true;
  return card?.type === 'approval' && card.status !== 'approved' && card.tool === tool;
}

/** The text about a decided card. New tools exist only in a new run, so a granted app makes this run end. */
function decisionNote(
  store: NewsEngine['store'],
  run: RunContext,
  { text, card: messageId }: WaitingPrompt,
): string {
  const card = messageId ? store.message(messageId)?.card : null;
  if (card?.type !== 'app-request' || card.status !== 'done') return text;
  const granted = text.endsWith(GO_ON) ? text.slice(0, -GO_ON.length) : text;
  run.restart = run.restart ? `${run.restart} ${granted}` : granted;
  return appGranted(granted, card.match.kind === 'search' ? card.service : card.match.name);
}
