/**
 * Wake-ups, which start a turn without a message, and commitments (`commitments.ts`), which are one cause of them.
 *
 * `wake` finds the chat that belongs to the cause. It then passes the wake-up to the round or the call in progress,
 * or queues a turn. A wake-up never goes to another person's chat, and `wake` never throws. Whoever calls it is told how
 * the wake-up ended, and repeats it if the agent could not begin: `engine/waiting/`, or a routine.
 */

import { errorText } from '@norv/shared/errors';
import type { Chat } from '@norv/shared/records/chat';
import type { Commitment } from '@norv/shared/records/routine';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { retryUntilStored } from '#db/outage.ts';
import { byPerson } from '#services/people/profile.ts';
import { emitRoutine } from '#services/routines/announce.ts';
import { budgetKey, type RunOutcome } from '#services/routines/types.ts';
import type { Engine } from '../index.ts';
import { externalWake } from '../turn/costs.ts';
import { NO_RESULT } from '../turn/turn-end.ts';
import type { CallWakeResult, WakeOptions, WakeReason } from '../types.ts';
import { endCommitment, tellCancelled } from './commitments.ts';
import { wakePlace } from './place.ts';
import { unmarkTold } from './stuck-tasks.ts';
import { taken, type WakeUp, wakeInRound } from './wake-calls.ts';

const CHAT_GONE = 'Chat nicht gefunden';

export function wake(
  engine: Engine,
  agentId: string,
  reason: WakeReason,
  { externalHold, ...options }: WakeOptions = {},
): void {
  const wakeUp: WakeUp = { ...options, agentId, reason, onEnd: once(engine, options.onEnd) };
  let isQueued = false;
  try {
    const chat = wakePlace(engine, agentId, reason)?.chat;
    if (!chat) {
      wakeUp.onEnd({ kind: 'error', reason: CHAT_GONE });
      return;
    }
    if (chat.type === 'group') {
      wakeInRound(engine, chat, wakeUp);
      return;
    }
    if (announceInCall(engine, wakeUp, chat)) return;
    const queuedAt = engine.now().getTime();
    engine.enqueue(chat.id, () => run(engine, wakeUp, chat, queuedAt, externalHold));
    isQueued = true;
  } catch (error) {
    console.error('[norvd] Weckruf gescheitert', error);
    const reason = `Start gescheitert: ${errorText(error)}`;
    void retryUntilStored(() => wakeUp.onEnd({ kind: 'blocked', reason }));
  } finally {
    // A wake-up that will never reserve must not hold up the budget queue.
    if (externalHold && !isQueued) engine.externalBudget.forget(externalHold);
  }
}

/** Lets the outcome through once. One that was reported in a transaction counts when that has committed. */
function once({ store }: Engine, onEnd: WakeOptions['onEnd']): WakeUp['onEnd'] {
  let hasEnded = false;
  return (outcome) => {
    if (hasEnded) return;
    store.transaction(() => {
      onEnd?.(outcome);
      store.afterCommit(() => {
        hasEnded = true;
      });
    });
  };
}

/**
 * Passes a due commitment to the call that is running in the chat. The call occupies the chat's queue, so the
 * commitment would otherwise wait until hang-up. Returns false if there is no call or nothing to say.
 */
function announceInCall(engine: Engine, wakeUp: WakeUp, chat: Chat): boolean {
  const { agentId, reason: cause, onRead, onEnd } = wakeUp;
  const say = engine.callWakeCalls.get(chat.id);
  if (!say || cause.kind !== 'commitment') return false;
  const reason = taken(wakeUp);
  const text = reason && engine.wakeCallText(agentId, reason)?.text;
  if (!text) {
    onEnd({ kind: 'none' });
    return true;
  }
  say(text, (result) => onEnd(outcomeOfCall(result)), onRead);
  return true;
}

function outcomeOfCall(result: CallWakeResult): RunOutcome {
  switch (result.kind) {
    case 'said':
      return { kind: 'ok' };
    case 'silent':
      return { kind: 'silent' };
    case 'returned':
      // The person has not heard it yet.
      return { kind: 'blocked', reason: 'Im Anruf nicht angesagt', again: 'now' };
    case 'error':
      return { kind: 'error', reason: result.message || 'Fehler im Anruf' };
  }
}

/** The wake-up's job in the chat's queue. It rethrows errors, which the queue logs. */
async function run(
  engine: Engine,
  wakeUp: WakeUp,
  chat: Chat,
  queuedAt: number,
  externalHold: string | undefined,
): Promise<void> {
  const { agentId, reason } = wakeUp;
  const { externalBudget } = engine;
  const hold = externalWake(engine, reason) ? (externalHold ?? newReservationKey(engine, reason)) : undefined;
  if (hold && externalBudget.reserve(hold) === null) {
    externalBudget.whenFree(hold, () => {
      // `wouldWait` also prolongs the wake-up's turn, which it would otherwise lose while the chat is busy.
      if (!externalBudget.wouldWait(hold)) engine.wake(agentId, reason, { ...wakeUp, externalHold: hold });
    });
    if (reason.kind === 'routine') emitRoutine(engine, reason.routineId);
    return;
  }
  try {
    await runTurn(engine, wakeUp, chat, queuedAt, hold);
  } finally {
    if (hold) externalBudget.release(hold);
  }
}

function newReservationKey(engine: Engine, reason: WakeReason): string {
  if (reason.kind === 'routine') return budgetKey(reason.routineId);
  engine.externalWakes += 1;
  return `wake:${engine.externalWakes}`;
}

async function runTurn(
  engine: Engine,
  wakeUp: WakeUp,
  chat: Chat,
  queuedAt: number,
  externalHold: string | undefined,
): Promise<void> {
  const { agentId, onAnswerOpened, onStart, onRead, onEnd } = wakeUp;
  let isRead = false;
  /** For a turn that ends without a report. */
  let reason = 'Lauf nicht gestartet';
  try {
    const cause = taken(wakeUp);
    const prompt = cause && engine.wakeCallText(agentId, cause);
    if (!cause || !prompt?.text) {
      onEnd({ kind: 'none' });
      return;
    }
    await engine.runAgent(chat, prompt.text, {
      wakeCall: cause,
      quoted: prompt.quoted,
      ...(cause.kind === 'artifact' && cause.chain && { chain: cause.chain }),
      ...{ queuedAt, externalHold, onAnswerOpened, onStart, onEnd },
      onRead: () => {
        isRead = true;
        onRead?.();
      },
    });
    if (isRead) reason = NO_RESULT;
  } catch (error) {
    reason = isRead ? errorText(error) : `Start gescheitert: ${errorText(error)}`;
    throw error;
  } finally {
    await retryUntilStored(() => onEnd({ kind: isRead ? 'error' : 'blocked', reason }));
  }
}

export function taskEnded(engine: Engine, taskId: string): void {
  const { store, groups, missions } = engine;
  for (const { id } of store.commitments({ taskId, status: 'open' })) {
    // People hear of each time that the task gets stuck.
    unmarkTold(store, id);
    engine.fulfillCommitment(id);
  }
  const task = store.task(taskId);
  if (task) groups.taskEnded(task);
  missions.taskEnded(taskId);
}

/**
 * Cancels a commitment at a person's request. In a round, the others read that it won't come. Throws `HttpError` if the
 * commitment is unknown or no longer open.
 */
export function cancelCommitment(
  engine: Pick<Engine, 'store' | 'emit' | 'emitMessage' | 'push'>,
  commitmentId: string,
  by = OWNER_ID,
): Commitment {
  const { store } = engine;
  const commitment = store.commitment(commitmentId);
  if (!commitment) throw new HttpError(404, 'Zusage nicht gefunden');
  if (commitment.status !== 'open') throw new HttpError(409, 'Zusage ist schon erledigt');
  store.audit('human', 'commitment.cancelled', commitmentId);
  const { chatId } = commitment;
  const cancelled = endCommitment(engine, commitmentId);
  if (cancelled && store.sharedRound(chatId)) {
    tellCancelled(engine, commitment, byPerson(store, chatId, by));
  }
  return cancelled ?? commitment;
}
