/** Runs a turn in the chat's warm process. */

import { errorText } from '@norv/shared/errors';
import { withContext } from '#runtime/session-ref.ts';
import { isCapReached } from '#services/budget/texts.ts';
import type { Engine } from '../index.ts';
import type { ChatWarm } from '../types.ts';
import { touchWarm, warmChat } from '../warm/warm.ts';
import { closeWarm } from '../warm/warm-close.ts';
import { isStopped, type Turn, type TurnProcess } from './turn.ts';

/** Returns the chat's warm process, starting it if needed. Null if the turn needs a new process instead. */
export async function warmProcess(engine: Engine, turn: Turn): Promise<TurnProcess | null> {
  const { agent, chat, runtime, runId, fromMessage, original, withTools, options } = turn;
  if (!canUseWarmProcess(engine, turn)) return null;
  const previousWarm = engine.warmChats.get(chat.id);
  const warm = await warmChat(engine, agent, chat, runtime, options.messageId ?? null, withTools).catch(
    (error) => {
      if (!isStopped(turn)) console.warn('[norvd] warmer Chat-Prozess nicht gestartet —', errorText(error));
      return null;
    },
  );
  if (!warm) return null;

  // The process's tools read this context on every call.
  Object.assign(warm.ctx, { fromMessage, original, runId });
  warm.busy = true;
  const isFirstTurn = warm.turns === 0;
  const isCurrent = () => engine.warmChats.get(chat.id) === warm;
  let isAtCap = false;
  let isRefused = false;
  return {
    withoutComputer: warm.withoutComputer,
    news: warm.news,
    bindToTurn: warm.bindToTurn,
    gate: warm.gate,
    toolHash: warm.toolHash,
    system: warm === previousWarm ? null : warm.system,
    counters: warm.run,
    spawnedMs: () => (isFirstTurn ? warm.spawnedMs : null),
    continues: () => !(isFirstTurn && warm.session.fresh),
    startedWith: warm.system,
    takesFiles: false,
    start: ({ input, readHistory }) => {
      warm.turns += 1;
      const isNewSession = isFirstTurn && warm.session.fresh;
      return warm.session.turn(isNewSession ? withContext(input, readHistory) : input);
    },
    onEvent: (event) => {
      if (event.type !== 'error') return;
      isAtCap = isCapReached(event.message);
      isRefused = event.isRefused === true;
    },
    release: () => {
      warm.busy = false;
      if (!isCurrent()) return;
      if (!isAtCap && canServeNextTurn(warm)) touchWarm(engine, chat.id, warm);
      else void closeWarm(engine, chat.id);
    },
    fallback: {
      isUseful: () => {
        // Only a new process can fall back to another session or login, or replace one that has died.
        if (!isFirstTurn && (!isCurrent() || warm.session.open)) return false;
        // After a refusal, it helps only if the session may have had something else that the vendor refuses.
        return !isRefused || !(isFirstTurn ? warm.session.fresh : followsAnswer(engine, turn));
      },
      discard: (reason) => {
        console.warn('[norvd] warmer Chat-Prozess gescheitert, Turn läuft kalt —', reason);
        return closeWarm(engine, chat.id);
      },
    },
  };
}

/** Whether the turn's message follows directly on a complete answer, so that the vendor has accepted all before it. */
function followsAnswer({ store }: Engine, { chat, fromMessage }: Turn): boolean {
  const [before] = store.messages(chat.id, 1, true, fromMessage);
  return before?.author === 'agent' && before.status === 'done';
}

/**
 * A process that runs without its computer is not kept, so that the next turn tries the computer again. Neither is
 * one whose approval timed out: a late decision starts a new turn, which needs new tools.
 */
function canServeNextTurn({ session, withoutComputer, gate }: ChatWarm): boolean {
  return session.open && withoutComputer === null && !gate?.timedOut;
}

/**
 * Only plain messages reuse the warm process. Rounds, wake-ups, calls, live artifacts, hand-offs, attachments and
 * the CEO's conversations need other tools or input.
 */
function canUseWarmProcess(engine: Engine, { agent, chat, liveArtifactId, options }: Turn): boolean {
  const { group, wakeCall, call, chain, attachments } = options;
  const needsOwnProcess = group || wakeCall || call || liveArtifactId || chain?.length || attachments?.length;
  return !needsOwnProcess && !engine.ceoChat(agent, chat, null);
}
