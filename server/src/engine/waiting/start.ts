import { errorText } from '@norv/shared/errors';
import { retryUntilStored } from '#db/outage.ts';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import type { RunOutcome } from '#services/routines/types.ts';
import type { Engine } from '../index.ts';
import type { ToldCards, TurnReport } from '../types.ts';

/** One turn of the queue. Its cause has to call `take` when the turn begins, and `onEnd` exactly once. */
export interface Start extends Required<TurnReport> {
  /** Returns the entries as they are now. Empty if none is left, in which case no turn is needed. */
  take(): WaitingTurn[];
}

/** Queues a turn in its chat. `run` gets the entries as they are when the chat is free. */
export function startInQueue(
  engine: Engine,
  chatId: string,
  start: Start,
  run: (entries: [WaitingTurn, ...WaitingTurn[]]) => Promise<unknown>,
): void {
  engine.enqueue(chatId, async () => {
    let outcome: RunOutcome = { kind: 'blocked', reason: 'Lauf nicht gestartet' };
    try {
      const [first, ...others] = start.take();
      if (first) await run([first, ...others]);
      else outcome = { kind: 'none' };
    } catch (error) {
      outcome = { kind: 'blocked', reason: errorText(error) };
      throw error;
    } finally {
      await retryUntilStored(() => start.onEnd(outcome));
    }
  });
}

/**
 * Queues a turn in which the chat's agent goes on with earlier work. `read` is called when the chat is free, and
 * returns the prompt with the cards that it tells. People's messages after `lastMessageId` get turns of their own, by
 * default those that wait for one when the chat is free.
 */
export function continueInChat(
  engine: Engine,
  chatId: string,
  start: Start,
  read: () => { text: string } & Partial<ToldCards>,
  lastMessageId?: string,
): void {
  const queuedAt = engine.now().getTime();
  startInQueue(engine, chatId, start, async ([entry]) => {
    const chat = engine.store.chat(chatId);
    if (!chat) return;
    const answerId = unwrittenAnswer(engine, entry);
    const { text, keys = [], entries = [] } = read();
    await engine.runAgent(chat, text, {
      queuedAt,
      cards: {
        keys,
        entries,
        lastMessageId: lastMessageId ?? engine.store.newestHumanMessage(chatId, null, { withQueued: false }),
      },
      ...start,
      ...(answerId && {
        retry: { count: 0, responseId: answerId },
        onRead: () => {
          start.onRead();
          showAsNew(engine, answerId);
        },
      }),
    });
  });
}

/** The answer of earlier starts. Null if the agent has written in it before it was cut off, because that text stays. */
function unwrittenAnswer({ store }: Engine, { answerId }: WaitingTurn): string | null {
  const { runId } = (answerId && store.message(answerId)) || {};
  return runId && store.hasText(runId) ? null : answerId;
}

/**
 * Moves an answer that was opened earlier below the lines that have said since then why the work waits. Otherwise
 * people would read last that nothing has been done yet.
 */
export function showAsNew(engine: Engine, answerId: string): void {
  const message = engine.store.moveToEnd(answerId);
  if (message) engine.store.afterCommit(() => engine.emit({ type: 'message.updated', message }));
}
