/**
 * Changes of a routine that people see: its hint, its run count and its messages. The events are emitted after the
 * commit.
 */

import type { Routine, RoutineWait } from '@norv/shared/records/routine';
import { attempt } from '#db/attempt.ts';
import { tellPeople } from '../announce.ts';
import { silentTimes } from '../devices/push/quiet-hours.ts';
import { bringBack } from '../news-place.ts';
import { notePosted } from './posted.ts';
import { timesOfWeek } from './schedules.ts';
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

/**
 * Tells the person who has chosen the times of a routine at which of them their phones stay silent. About the times that
 * an agent proposes, the agent says so.
 */
export function tellSilentTimes(engine: RoutinesEngine, routine: Routine): void {
  const { store } = engine;
  const clock = silentTimes(engine, store.requesterIn(routine.chatId), timesOfWeek(routine, engine.now()));
  if (!clock) return;
  const text = `Routine „${routine.title}“: Um ${clock} klingelt dein Handy nicht, denn dort ist Ruhezeit. In der App lässt sie sich ändern.`;
  tellPeople(engine, routine.chatId, text, { isAnswer: true });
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

/**
 * Posts a text in the agent's name, which the agent reads with its next prompt. Phones ring also in a round, where
 * agents' messages are silent otherwise, and also if a page has shown the text, because its person may have just left.
 */
export function postAsAgent(
  engine: RoutinesEngine,
  { chatId, agentId, trigger }: Routine,
  text: string,
): void {
  const { store } = engine;
  store.transaction(() => {
    const chat = store.chat(chatId);
    if (chat) bringBack(store, chat);
    const message = store.addMessage({ chatId, author: 'agent', agentId, text });
    notePosted(store, chatId, message.id, trigger === 'webhook');
    store.afterCommit(() => {
      if (chat)
        attempt('Nachricht ins Gedächtnis aufnehmen', () => engine.memory.indexPass(chat, null, message));
      // Phones ring once for a message, so this call comes before the event.
      engine.push?.notice(message);
      engine.emitMessage(message, true);
    });
  });
}
