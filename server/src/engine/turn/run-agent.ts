import type { Chat } from '@norv/shared/records/chat';
import { retryUntilStored } from '#db/outage.ts';
import type { Engine } from '../index.ts';
import type { RunAgentOptions, StartingTurn } from '../types.ts';
import { agentIdOf, checkTurn, externalRun } from './checks.ts';
import { begin, runAttempt } from './run.ts';
import { removeStarting } from './turn.ts';

export async function runAgent(
  engine: Engine,
  chat: Chat,
  prompt: string,
  options: RunAgentOptions,
): Promise<void> {
  const reservationKey = ownReservationKey(engine, chat, options);
  const mark: StartingTurn = {
    agentId: agentIdOf(chat, options),
    messageId: options.messageId ?? options.group?.fromMessage ?? undefined,
    spokenWords: options.call?.wakeCall ? undefined : options.call?.searchText,
    begun: Date.now(),
    stop: options.stop ?? new AbortController(),
  };
  engine.starting.set(chat.id, mark);
  try {
    // The checks choose the harness, which depends on whether computers are available.
    if (engine.computer) await engine.computer.ready;
    let attempt: RunAgentOptions | null = options;
    while (attempt) {
      const attemptOptions: RunAgentOptions = attempt;
      // An accepted message must get its answer, so wait out a storage outage instead of failing.
      const turn = await retryUntilStored(() => {
        const ready = checkTurn(engine, chat, prompt, attemptOptions, mark, reservationKey);
        return ready && begin(engine, ready);
      });
      if (!turn) {
        removeStarting(engine, { chat, mark });
        if (attempt.retry) refreshAfterRefusedRetry(engine, chat, mark.agentId);
      }
      attempt = turn && (await runAttempt(engine, turn));
    }
  } finally {
    removeStarting(engine, { chat, mark });
    // Release even if nothing was reserved: other external wake-ups wait for this call.
    if (reservationKey) engine.externalBudget.release(reservationKey);
  }
}

/**
 * The key under which this turn reserves budget itself. Null if the caller has reserved, or no reservation is
 * needed.
 */
function ownReservationKey(engine: Engine, chat: Chat, options: RunAgentOptions): string | null {
  const mustReserve = options.group && !options.externalHold && externalRun(engine, options);
  return mustReserve ? `round:${chat.id}` : null;
}

/** Refreshes chat and agent status after a refused retry; the previous attempt left them showing activity. */
function refreshAfterRefusedRetry(engine: Engine, { id }: Chat, agentId: string | null): void {
  const chat = engine.store.chat(id);
  if (chat) engine.emit({ type: 'chat.updated', chat });
  if (agentId) engine.updateAgentStatus(agentId);
}
