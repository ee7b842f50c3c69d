/**
 * Wake-ups, which start a turn without a message, and commitments (`commitments.ts`), which are one cause of them.
 *
 * `wake` finds the chat that belongs to the cause. It then passes the wake-up to the round or the call in progress,
 * or queues a turn. A wake-up never goes to another person's chat, and `wake` never throws.
 */

import { errorText } from '@norv/shared/errors';
import type { Chat } from '@norv/shared/records/chat';
import type { Commitment } from '@norv/shared/records/routine';
import { isCeo, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { shownRunError } from '#services/budget/texts.ts';
import type { RunOutcome } from '#services/routines/types.ts';
import { SHORT_PAUSE_MS, unmarkBegun } from '#services/wake-ups.ts';
import { weeklyCeoChat } from '../chats/ceo-chats.ts';
import type { Engine } from '../index.ts';
import { externalWake } from '../turn/costs.ts';
import type { CallWakeResult, WakeReason } from '../types.ts';
import { finishCommitment } from './commitments.ts';
import { postponeCommitment, unmarkTold, wakeObstacle, withStuckTask } from './waiting-commitments.ts';
import { commitmentAnswered, wakeInRound, wakeRead, wakeStarted } from './wake-calls.ts';

const CHAT_GONE = 'Chat nicht gefunden';

export function wake(
  engine: Engine,
  agentId: string,
  reason: WakeReason,
  { externalHold }: { externalHold?: string } = {},
): void {
  const wakeUp: WakeUp = { agentId, reason, outcome: { kind: 'none' } };
  let isQueued = false;
  try {
    const chat = targetChat(engine, agentId, reason);
    if (!chat) {
      dropped(engine, reason);
      return;
    }
    if (chat.type === 'group') {
      wakeInRound(engine, chat, agentId, reason);
      return;
    }
    if (announceInCall(engine, agentId, reason, chat)) return;
    const queuedAt = engine.now().getTime();
    engine.enqueue(chat.id, () => run(engine, wakeUp, chat, queuedAt, externalHold));
    isQueued = true;
  } catch (error) {
    failed(engine, wakeUp, error);
    if (reason.kind === 'routine') engine.routines.runEnd(reason.routineId, wakeUp.outcome);
    reportAppWake(engine, wakeUp);
    console.error('[norvd] Weckruf gescheitert', error);
  } finally {
    // A wake-up that will never reserve must not hold up the budget queue.
    if (externalHold && !isQueued) engine.externalBudget.forget(externalHold);
  }
}

type CommitmentDue = Extract<WakeReason, { kind: 'commitment' }>;

interface WakeUp {
  agentId: string;
  reason: WakeReason;
  outcome: RunOutcome;
}

/** The chat for the wake-up. Null if the cause's chat is gone, or the agent has no chat with that person. */
function targetChat(engine: Engine, agentId: string, reason: WakeReason): Chat | null {
  const { store } = engine;
  if (reason.kind === 'heartbeat') {
    if (isCeo(agentId)) return weeklyCeoChat(engine, agentId);
    return store.chatForAgent(agentId, store.agent(agentId)?.ownerUserId ?? OWNER_ID);
  }
  const chatId = occasionChat(engine, agentId, reason);
  const chat = chatId && !store.chatDeleted(chatId) ? store.chat(chatId) : null;
  if (!chat || chat.type === 'group' || chat.agentId === agentId) return chat;
  return store.chatForAgent(agentId, chat.userId ?? OWNER_ID);
}

function occasionChat(
  engine: Engine,
  agentId: string,
  reason: Exclude<WakeReason, { kind: 'heartbeat' }>,
): string | null | undefined {
  const { store } = engine;
  switch (reason.kind) {
    case 'commitment':
      return store.commitment(reason.commitmentId)?.chatId;
    case 'routine':
      return store.routine(reason.routineId)?.chatId;
    case 'app':
      return store.message(reason.messageId)?.chatId;
    case 'artifact': {
      const artifact = store.artifact(reason.artifactId);
      if (!artifact) return null;
      const person = store.chatOwner(artifact.chatId) ?? OWNER_ID;
      const chatId = engine.live.targetChatId(artifact, agentId, person);
      // An artifact of a round wakes only agents that are still in the round, and never in another chat.
      if (store.isRound(artifact.chatId)) return chatId === artifact.chatId ? chatId : null;
      return chatId ?? store.chatForAgent(agentId, person)?.id;
    }
  }
}

function dropped(engine: Engine, reason: WakeReason): void {
  if (reason.kind === 'routine') {
    engine.routines.runEnd(reason.routineId, { kind: 'error', reason: CHAT_GONE });
  }
  if (reason.kind === 'app') {
    engine.requests.wakeEnded(reason.messageId, { kind: 'error', reason: CHAT_GONE }, false);
  }
  if (reason.kind === 'commitment') {
    finishCommitment(engine, reason.commitmentId, 'expired', CHAT_GONE);
  }
}

/**
 * Passes a due commitment to the call that is running in the chat. The call occupies the chat's queue, so the
 * commitment would otherwise wait until hang-up. Returns false if there is no call or nothing to say.
 */
function announceInCall(engine: Engine, agentId: string, cause: WakeReason, chat: Chat): boolean {
  const say = engine.callWakeCalls.get(chat.id);
  const reason = withStuckTask(engine, cause);
  if (!say || reason.kind !== 'commitment') return false;
  const text = engine.wakeCallText(agentId, reason);
  if (text === null) return false;
  let over = false;
  const done = (result: CallWakeResult) => {
    if (over) return;
    over = true;
    settleAnnounced(engine, reason, result);
  };
  say(text, done, () => wakeRead(engine, reason));
  return true;
}

function settleAnnounced(engine: Engine, reason: CommitmentDue, result: CallWakeResult): void {
  const { commitmentId } = reason;
  switch (result.kind) {
    case 'said':
    case 'silent':
      commitmentAnswered(engine, reason);
      return;
    case 'returned':
      // The person has not heard it yet, so it comes again.
      unmarkBegun(engine.store, commitmentId);
      engine.woken.delete(commitmentId);
      engine.fulfillCommitment(commitmentId);
      return;
    case 'error': {
      const commitment = engine.store.commitment(commitmentId);
      const obstacle = commitment && wakeObstacle(engine, commitment);
      if (obstacle) postponeCommitment(engine, commitmentId, obstacle);
      // Do not try again without a known reason, because the announcement would fail again.
      else
        finishCommitment(
          engine,
          commitmentId,
          'expired',
          shownRunError(engine.store, result.message || 'Fehler im Anruf'),
        );
    }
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
  try {
    const hold = externalWake(engine, reason)
      ? (externalHold ?? newReservationKey(engine, reason))
      : undefined;
    if (hold && externalBudget.reserve(hold) === null) {
      // Routines try again by themselves. For an artifact, the key keeps its place in the budget queue.
      if (reason.kind === 'artifact') {
        externalBudget.whenFree(hold, () => {
          // `wouldWait` also prolongs the wake-up's turn, which it would otherwise lose while the chat is busy.
          if (!externalBudget.wouldWait(hold)) engine.wake(agentId, reason, { externalHold: hold });
        });
      }
      return;
    }
    try {
      await runTurn(engine, wakeUp, chat, queuedAt, hold);
    } finally {
      if (hold) externalBudget.release(hold);
    }
  } catch (error) {
    failed(engine, wakeUp, error);
    throw error;
  } finally {
    if (reason.kind === 'routine') engine.routines.runEnd(reason.routineId, wakeUp.outcome);
    reportAppWake(engine, wakeUp);
  }
}

function reportAppWake({ requests }: Engine, { reason, outcome }: WakeUp): void {
  if (reason.kind === 'app') requests.wakeEnded(reason.messageId, outcome, outcome.kind === 'blocked');
}

function newReservationKey(engine: Engine, reason: WakeReason): string {
  if (reason.kind === 'routine') return `routine:${reason.routineId}`;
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
  const { agentId } = wakeUp;
  const reason = withStuckTask(engine, wakeUp.reason);
  const text = engine.wakeCallText(agentId, reason);
  if (text === null) {
    if (reason.kind === 'commitment') engine.woken.delete(reason.commitmentId);
    return;
  }
  wakeUp.outcome = { kind: 'blocked', reason: 'Lauf nicht gestartet' };
  await engine.runAgent(chat, text, {
    wakeCall: reason,
    ...(reason.kind === 'artifact' && reason.chain && { chain: reason.chain }),
    queuedAt,
    externalHold,
    onStart: (runId) => wakeStarted(engine, reason, runId),
    onRead: () => wakeRead(engine, reason),
    onOutcome: (outcome) => {
      wakeUp.outcome = outcome;
    },
  });
}

/** Records the failure. A commitment whose agent has not begun stays open. */
function failed(engine: Engine, wakeUp: WakeUp, error: unknown): void {
  const { kind } = wakeUp.outcome;
  const started = kind !== 'none' && kind !== 'blocked';
  const message = started ? errorText(error) : `Start gescheitert: ${errorText(error)}`;
  if (!started) wakeUp.outcome = { kind: 'blocked', reason: message };
  if (wakeUp.reason.kind !== 'commitment') return;
  const { commitmentId } = wakeUp.reason;
  if (started) finishCommitment(engine, commitmentId, 'expired', message);
  else postponeCommitment(engine, commitmentId, message, SHORT_PAUSE_MS);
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

/** Cancels a commitment at a person's request. Throws `HttpError` if it is unknown or no longer open. */
export function cancelCommitment(
  engine: Pick<Engine, 'store' | 'woken' | 'emit' | 'emitMessage'>,
  commitmentId: string,
): Commitment {
  const { store } = engine;
  const commitment = store.commitment(commitmentId);
  if (!commitment) throw new HttpError(404, 'Zusage nicht gefunden');
  if (commitment.status !== 'open') throw new HttpError(409, 'Zusage ist schon erledigt');
  store.audit('human', 'commitment.cancelled', commitmentId);
  return finishCommitment(engine, commitmentId, 'cancelled') ?? commitment;
}
