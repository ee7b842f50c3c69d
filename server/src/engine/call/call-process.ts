/** The warm process that serves a whole call. Its turns go through the same steps as all others (`engine/turn/`). */

import { errorText } from '@norv/shared/errors';
import type { Agent, Harness } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { withTimeout } from '#base/async/with-timeout.ts';
import { isAborted, limitOf, type RunEnd } from '#runtime/adapter.ts';
import { withContext } from '#runtime/session-ref.ts';
import { isCapReached } from '#services/budget/texts.ts';
import { CONTINUE_TASK_TOOL } from '#services/tasks/tool-defs.ts';
import type { CallUtterance } from '#services/tasks/types.ts';
import type { Engine } from '../index.ts';
import { budgetStillFits } from '../turn/costs.ts';
import type { Turn, TurnProcess } from '../turn/turn.ts';
import type { CallTurn, RunCounters, SpawnedWarm } from '../types.ts';
import { spawnWarm } from '../warm/warm.ts';
import { callUtterance } from './call-turn.ts';
import { CallToolOrigin } from './tool-origin.ts';

/** How long a turn waits for the call's process to close before it starts its own. */
const CLOSE_MS = 2000;

export interface CallProcess extends SpawnedWarm {
  harness: Harness;
  /** True until the first turn is sent. */
  first: boolean;
  run: RunCounters;
  /** The running turn. The process's tools read this on every call. */
  current: { searchText: string; runId: string | null };
  origin: CallToolOrigin<CallUtterance>;
}

/** Starts the call's process. Returns null if the harness cannot keep a process, so that each turn starts its own. */
export async function startCallProcess(
  engine: Engine,
  agent: Agent,
  chat: Chat,
): Promise<CallProcess | null> {
  const runtime = engine.runtimeFor(agent);
  if (!runtime.warm || engine.runObstacle(agent, engine.forOwner(chat.id))) return null;

  const run: RunCounters = { commitments: 0, tasks: [] };
  const current: CallProcess['current'] = { searchText: '', runId: null };
  const origin = new CallToolOrigin<CallUtterance>();
  const built = engine.chatTools(agent, chat, {
    original: () => current.searchText,
    fromMessage: () => null,
    runKey: () => current.runId,
    wakeNow: () => origin.locked(),
    callUtterance: () => origin.utteranceOfCall(),
    chain: [],
    wakeCall: null,
    group: null,
    call: true,
    run,
  });
  const tools = origin.wrap(built.tools, { announced: { [CONTINUE_TASK_TOOL]: 'task_id' } });
  const spawned = await spawnWarm(engine, agent, chat, runtime, { ...built, tools }, null);
  if (!spawned) return null;
  origin.strict = spawned.session.toolUseIds === true;
  // Read the history while the person is still calling, because it would delay the first answer.
  const history = spawned.session.fresh ? spawned.before() : '';
  return { ...spawned, before: () => history, harness: agent.harness, first: true, run, current, origin };
}

/**
 * Returns the call's process for one turn. If the process has ended or belongs to another harness, closes it and
 * returns null; this turn and all later ones then start their own.
 */
export async function callTurnProcess(
  engine: Engine,
  callProcess: CallProcess,
  call: CallTurn,
  turn: Turn,
): Promise<TurnProcess | null> {
  const { agent, runId } = turn;
  const isReusable = callProcess.session.open && agent.harness === callProcess.harness;
  if (isReusable && !budgetStillFits(engine, callProcess.startedWithEur)) {
    await renewCallProcess(engine, callProcess, turn);
  }
  const { session, origin, before, first: isFirstTurn } = callProcess;
  if (!session.open || agent.harness !== callProcess.harness) {
    await closeCallProcess(callProcess);
    return null;
  }

  Object.assign(callProcess.current, { searchText: call.searchText, runId });
  origin.turnStarted(call.wakeCall === true, call.wakeCall ? undefined : callUtterance(call, runId));
  const isFresh = isFirstTurn && session.fresh === true;
  let hasSpoken = false;
  let end: RunEnd | null = null;
  return {
    withoutComputer: callProcess.withoutComputer,
    news: callProcess.news,
    bindToTurn: callProcess.bindToTurn,
    gate: null,
    toolHash: () => 'call',
    system: callProcess.system,
    counters: callProcess.run,
    spawnedMs: () => null,
    continues: () => !isFresh,
    takesFiles: false,
    start: ({ input }) => {
      callProcess.first = false;
      const history = isFresh ? before() : '';
      const context = history && `Bisheriger Verlauf dieses Chats (Auszug):\n${history}`;
      return session.turn(withContext(input, context));
    },
    onEvent: (event) => {
      origin.event(event);
      if (event.type === 'text') hasSpoken = true;
      if (event.type === 'done' || event.type === 'error') end = event;
      // The process has nothing left to spend, so the next turn renews it.
      if (event.type === 'error' && isCapReached(event.message)) callProcess.startedWithEur = 0;
    },
    release: () => {
      origin.turnEnded();
      // Give the process up even if this turn cannot be repeated because it has called a tool.
      if (end?.type !== 'error' || isAborted(end) || hasSpoken) return;
      if (isFirstTurn || limitOf(end)) void closeCallProcess(callProcess);
    },
    fallback: {
      isUseful: () => isFirstTurn || !session.open,
      discard: (reason) => {
        console.warn('[norvd] Anruf: warmer Prozess gescheitert, weiter pro Turn —', reason);
        return closeCallProcess(callProcess);
      },
    },
  };
}

/**
 * Replaces the process by a new one, which continues its session, because a running process keeps its spending cap. If
 * none can be started, the call goes on without one.
 */
async function renewCallProcess(
  engine: Engine,
  callProcess: CallProcess,
  { agent, chat }: Turn,
): Promise<void> {
  const { release } = callProcess;
  await closeCallProcess(callProcess);
  release();
  callProcess.release = () => {};
  try {
    Object.assign(callProcess, await startCallProcess(engine, agent, chat));
  } catch (error) {
    console.warn('[norvd] Anruf: kein neuer Prozess, weiter pro Turn —', errorText(error));
  }
}

function closeCallProcess({ session }: CallProcess): Promise<void> {
  return withTimeout(CLOSE_MS, session.close());
}
