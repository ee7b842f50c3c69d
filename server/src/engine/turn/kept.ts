/** A turn in the harness process that its chat keeps. */

import { errorText } from '@norv/shared/errors';
import { withContext } from '#runtime/adapter.ts';
import type { Engine } from '../index.ts';
import { touchWarm } from '../warm/warm.ts';
import type { Carrier, Turn } from './turn.ts';

/** Null where the turn needs a process of its own. */
export async function keptProcess(engine: Engine, turn: Turn): Promise<Carrier | null> {
  const { agent, chat, runtime, runId, fromMessage, original, withTools, options } = turn;
  if (!mayUseKept(engine, turn)) return null;
  const earlier = engine.warmChats.get(chat.id);
  const warm = await engine
    .warmChat(agent, chat, runtime, options.messageId ?? null, withTools)
    .catch((error) => {
      console.warn('[norvd] warmer Chat-Prozess nicht gestartet —', errorText(error));
      return null;
    });
  if (!warm) return null;

  // Its tools read this when they are called.
  Object.assign(warm.ctx, { fromMessage, original, runId });
  warm.busy = true;
  const first = warm.turns === 0;
  return {
    gate: warm.gate,
    toolHash: warm.toolHash,
    system: warm === earlier ? null : warm.system,
    counters: warm.run,
    spawnedMs: () => (first ? warm.spawnedMs : null),
    continues: () => !(first && warm.session.fresh),
    start: ({ input, before }) => {
      warm.turns += 1;
      return warm.session.turn(first && warm.session.fresh ? withContext(input, before()) : input);
    },
    done: () => {
      warm.busy = false;
      if (engine.warmChats.get(chat.id) !== warm) return;
      if (!warm.gate?.timedOut) {
        touchWarm(engine, chat.id, warm);
        return;
      }
      // The decision that comes too late begins a new turn, with new tools.
      warm.gate.timedOut = false;
      void engine.closeWarm(chat.id);
    },
    giveUp: first ? () => engine.closeWarm(chat.id) : null,
  };
}

/** What a person wrote to the agent and nothing else: all other turns have tools or contents of their own. */
function mayUseKept(engine: Engine, { agent, chat, live, options }: Turn): boolean {
  const { group, wakeCall, call, chain, attachments } = options;
  const other = group || wakeCall || call || live || chain?.length || attachments?.length;
  return !other && !engine.ceoChat(agent, chat, null);
}
