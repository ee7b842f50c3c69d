/** Runs a turn in the chat's warm process. */

import { errorText } from '@norv/shared/errors';
import { withContext } from '#runtime/adapter.ts';
import type { Engine } from '../index.ts';
import { touchWarm } from '../warm/warm.ts';
import type { Carrier, Turn } from './turn.ts';

/** Returns the chat's warm process, starting it if needed. Null if the turn needs a new process instead. */
export async function keptProcess(engine: Engine, turn: Turn): Promise<Carrier | null> {
  const { agent, chat, runtime, runId, fromMessage, original, withTools, options } = turn;
  if (!canUseWarmProcess(engine, turn)) return null;
  const previousWarm = engine.warmChats.get(chat.id);
  const warm = await engine
    .warmChat(agent, chat, runtime, options.messageId ?? null, withTools)
    .catch((error) => {
      console.warn('[norvd] warmer Chat-Prozess nicht gestartet —', errorText(error));
      return null;
    });
  if (!warm) return null;

  // The process's tools read this context on every call.
  Object.assign(warm.ctx, { fromMessage, original, runId });
  warm.busy = true;
  const isFirstTurn = warm.turns === 0;
  return {
    gate: warm.gate,
    toolHash: warm.toolHash,
    system: warm === previousWarm ? null : warm.system,
    counters: warm.run,
    spawnedMs: () => (isFirstTurn ? warm.spawnedMs : null),
    continues: () => !(isFirstTurn && warm.session.fresh),
    start: ({ input, readHistory }) => {
      warm.turns += 1;
      return warm.session.turn(isFirstTurn && warm.session.fresh ? withContext(input, readHistory()) : input);
    },
    release: () => {
      warm.busy = false;
      if (engine.warmChats.get(chat.id) !== warm) return;
      if (!warm.gate?.timedOut) {
        touchWarm(engine, chat.id, warm);
        return;
      }
      // An approval timed out. A late decision starts a new turn, which needs new tools, so close the process.
      warm.gate.timedOut = false;
      void engine.closeWarm(chat.id);
    },
    discard: isFirstTurn ? () => engine.closeWarm(chat.id) : null,
  };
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
