/**
 * Changes of a routine that people see: its hint, its run count and its messages. The events are emitted after the
 * commit.
 */

import type { Message } from '@norv/shared/records/message';
import type { Routine, RoutineWait } from '@norv/shared/records/routine';
import type { NewMessage } from '#db/store/messages.ts';
import { emitMessage } from '../announce.ts';
import type { RoutinesEngine } from './types.ts';
import { routineWithInfo } from './with-info.ts';

/** Emits the routine after the commit, with the values that are stored then. */
export function emitRoutine(engine: RoutinesEngine, routineId: string): void {
  const { store } = engine;
  store.afterCommit(() => {
    const routine = store.routine(routineId);
    if (routine) engine.emit({ type: 'routine.updated', routine: routineWithInfo(engine, routine) });
  });
}

/** Stores the hint, and what the routine waits for if the hint is about a wait. */
export function setHint(
  engine: RoutinesEngine,
  routineId: string,
  hint: string | null,
  waitsFor?: RoutineWait,
): void {
  engine.store.updateRoutine(routineId, { hint, waitsFor });
  emitRoutine(engine, routineId);
}

/** Counts a run that ended with an answer or silently. */
export function countRun(engine: RoutinesEngine, routineId: string, now: Date): void {
  const runCount = (engine.store.routine(routineId)?.runCount ?? 0) + 1;
  engine.store.updateRoutine(routineId, { lastRun: now.toISOString(), runCount, hint: null });
  emitRoutine(engine, routineId);
}

/** Posts a system message about a problem in the chat, which also notifies people's phones. */
export function notify(engine: RoutinesEngine, chatId: string, text: string): void {
  const message = post(engine, { chatId, author: 'system', text });
  engine.store.afterCommit(() => engine.push?.notice(message));
}

/** Posts a text in the agent's name. */
export function postAsAgent(engine: RoutinesEngine, { chatId, agentId }: Routine, text: string): void {
  post(engine, { chatId, author: 'agent', agentId, text });
}

function post(engine: RoutinesEngine, values: NewMessage): Message {
  const message = engine.store.addMessage(values);
  engine.store.afterCommit(() => emitMessage(engine, message, true));
  return message;
}
