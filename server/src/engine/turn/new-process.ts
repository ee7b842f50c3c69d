/** Runs a turn in a new harness process, which resumes the chat's stored session. */

import { toolHash } from '#prompts/context.ts';
import { withContext } from '#runtime/session-ref.ts';
import { callUtterance } from '../call/call-turn.ts';
import type { Engine } from '../index.ts';
import { resumesSession } from '../place/work.ts';
import type { RunCounters, TurnTools } from '../types.ts';
import { equip } from './equipment.ts';
import type { Turn, TurnProcess } from './turn.ts';

/** Prepares a new process. Close the chat's warm process first: two processes must never share a session. */
export async function newProcess(
  engine: Engine,
  turn: Turn,
  counters: RunCounters = { commitments: 0, tasks: [] },
): Promise<TurnProcess> {
  const { agent, chat, runtime, budgetLeftEur, options } = turn;
  const { group = null } = options;
  const turnTools = buildTools(engine, turn, counters);
  const { startOptions, ...equipment } = await equip(engine, agent, chat, turnTools, group);
  return {
    ...equipment,
    gate: turnTools.gate,
    toolHash: () => toolHash([...turnTools.tools, ...turnTools.apps]),
    system: null,
    counters,
    spawnedMs: () => engine.now().getTime(),
    continues: (sessionRef) => resumesSession(engine, agent.harness, sessionRef),
    takesFiles: true,
    start: ({ input, system, sessionRef, readHistory, attachments }) => {
      return runtime.start({
        ...startOptions,
        // The adapter adds the history if a stored session is gone. Without a stored session, add it here, since
        // the chat may still have messages. A round's prompt already contains the history.
        prompt: sessionRef || group ? input : withContext(input, readHistory),
        system,
        model: modelOf(engine, agent),
        sessionRef,
        maxBudgetUsd: engine.maxBudgetUsd(budgetLeftEur),
        attachments,
        contextWithoutSession: readHistory,
      });
    },
  };
}

function buildTools(engine: Engine, turn: Turn, run: RunCounters): TurnTools {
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

/** The model for chat turns. An agent may use a faster model in chats than in tasks. */
export function modelOf(
  { daemonOptions }: Pick<Engine, 'daemonOptions'>,
  { chatModel, model }: { chatModel: string | null; model: string },
): string {
  return chatModel || model || daemonOptions.defaultModel;
}
