/** A turn in a harness process of its own, which resumes the chat's session. */

import { toolHash } from '#prompts/context.ts';
import { ownSession, withContext } from '#runtime/adapter.ts';
import { callUtterance } from '../call/call-turn.ts';
import type { Engine } from '../index.ts';
import { onMainRuntime } from '../place/work.ts';
import type { RunCounters, TurnTools } from '../types.ts';
import { equip } from './equipment.ts';
import type { Carrier, Turn } from './turn.ts';

/** Whoever calls this has waited for the end of the process that the chat kept: it owns the session. */
export async function newProcess(
  engine: Engine,
  turn: Turn,
  counters: RunCounters = { commitments: 0, tasks: [] },
): Promise<Carrier> {
  const { agent, chat, runtime, rest, options } = turn;
  const { group = null } = options;
  const built = tools(engine, turn, counters);
  const { release, ...place } = await equip(engine, agent, chat, built, group);
  return {
    gate: built.gate,
    toolHash: toolHash([...built.tools, ...built.apps]),
    system: null,
    counters,
    spawnedMs: () => engine.now().getTime(),
    continues: (sessionRef) =>
      ownSession(sessionRef, onMainRuntime(engine, agent.harness) ? 'claude' : agent.harness) !== null,
    start: ({ input, system, sessionRef, before: readBefore, attachments }) => {
      const before = readBefore();
      return runtime.start({
        ...place,
        // The adapter tells it in place of a session that is gone. This chat may never have had one, though people
        // or the agent have written in it; a round tells its agents itself what was said.
        prompt: sessionRef || group ? input : withContext(input, before),
        system,
        model: modelOf(engine, agent),
        sessionRef,
        maxBudgetUsd: engine.maxBudgetUsd(rest),
        attachments,
        ...(before && { contextWithoutSession: before }),
      });
    },
    done: release,
    giveUp: null,
  };
}

function tools(engine: Engine, turn: Turn, run: RunCounters): TurnTools {
  const { agent, chat, runId, external, withTools, options } = turn;
  const { call, chain = [], wakeCall = null, group = null } = options;
  const byDaemon = call?.wakeCall === true;
  const utterance = call && !byDaemon ? callUtterance(call, runId) : null;
  return engine.chatTools(agent, chat, {
    original: () => turn.original,
    fromMessage: () => turn.fromMessage,
    chain,
    wakeCall,
    run,
    group,
    external,
    withTools,
    runKey: () => runId,
    ...(call && { call: true, wakeNow: () => byDaemon, callUtterance: () => utterance }),
  });
}

/** Chats may have a faster model than tasks. */
export function modelOf(
  { cfg }: Pick<Engine, 'cfg'>,
  { chatModel, model }: { chatModel: string | null; model: string },
): string {
  return chatModel || model || cfg.defaultModel;
}
