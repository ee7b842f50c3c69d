/**
 * Reports that the agent makes on its own during a call: due commitments and finished tasks. Each waits until the call
 * is quiet.
 */

import type { ServerEventOf } from '@norv/shared/events';
import { inertText, resultBlock } from '#prompts/result-block.ts';
import type { CallSession } from './index.ts';
import { reportWakeUp, type WakeCall } from './turn.ts';
import { startTurn } from './turns.ts';

/**
 * How long to wait after a task's end for a commitment on it, which the daemon fulfils just then. Its report replaces
 * this one.
 */
const COMMITMENT_MS = 300;
const DONE_SHOWN_MS = 1500;

export function queueWakeUp(call: CallSession, wakeUp: WakeCall): void {
  if (call.ended) {
    reportWakeUp(wakeUp, { kind: 'returned' });
    return;
  }
  call.wakeUps.push(wakeUp);
  startNextWakeUp(call);
}

/** Starts the next report when the call is quiet, and once the client has just answered. */
export function startNextWakeUp(call: CallSession): void {
  if (!call.isQuiet() || call.working.length > 0) return;
  queueUnheardAnswer(call);
  if (call.wakeUps.length === 0) return;
  if (!call.presence.hasJustAnswered()) {
    call.presence.ask(() => startNextWakeUp(call));
    return;
  }
  const wakeUp = call.wakeUps.shift();
  if (!wakeUp) return;
  call.enqueue(() => {
    if (call.ended) reportWakeUp(wakeUp, { kind: 'returned' });
    // The person may have started to speak while the job waited.
    else if (call.isBusy()) call.wakeUps.unshift(wakeUp);
    else startTurn(call, { text: '', sttMs: 0, holdUntil: null, wakeUp });
  });
}

/**
 * Lets the agent tell how its last answer has ended, if the person has stopped its voice and then said nothing that
 * needs an answer.
 */
function queueUnheardAnswer(call: CallSession): void {
  const { turn, marker } = call;
  if (!turn?.unheardEnd || !marker) return;
  call.marker = null;
  const text = `<wake_up kind="answer">\n${marker()}\n</wake_up>`;
  call.wakeUps.push({ text, done: () => {} });
}

/** Tells the person about a task of the agent that has just been completed. */
export function taskUpdated(call: CallSession, { task }: ServerEventOf<'task.updated'>): void {
  const { engine, agent, person } = call;
  const { store } = engine;
  const { finished } = task;
  if (task.agentId !== agent.id || task.status !== 'done' || !finished) return;
  // Finished tasks change too, for example when their project is merged. Report only a new completion.
  if (finished < call.startTime || finished === call.reportedTasks.get(task.id)) return;
  if (!store.canSee(task.chatId, person)) return;
  call.reportedTasks.set(task.id, finished);
  flashDone(call, task.title);
  setTimeout(() => {
    const hasCommitment = store.commitments({ taskId: task.id }).some(({ status, completed }) => {
      // A commitment that was fulfilled before belongs to an earlier completion of the task.
      return status === 'open' || (status === 'fulfilled' && completed !== null && completed >= finished);
    });
    if (call.ended || hasCommitment) return;
    const content = store.resultCard(task.id)?.content;
    const text = [
      '<wake_up kind="task">',
      `Dein Auftrag „${inertText(task.title)}“ ist gerade fertig geworden; die Karte liegt im Chat.`,
      ...(content ? [resultBlock(content)] : []),
      '</wake_up>',
    ].join('\n');
    queueWakeUp(call, { text, done: () => {} });
  }, COMMITMENT_MS);
}

/** Shows for a moment that something was completed. */
export function flashDone(call: CallSession, detail?: string): void {
  if (call.isTurnRunning()) return;
  call.setState('done', detail);
  setTimeout(() => {
    if (!call.ended && !call.isTurnRunning()) call.showIdleState();
  }, DONE_SHOWN_MS);
}
