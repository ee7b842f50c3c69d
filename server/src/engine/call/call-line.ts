/** The one process that serves a whole call, and the turns in it. */

import type { Agent, Harness } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { attempt } from '#db/attempt.ts';
import { type CallToolOrigin, noCallToolOrigin } from '#neighbours/calls.ts';
import { type CallUtterance, CONTINUE_TASK_TOOL } from '#neighbours/tasks.ts';
import { systemHash } from '#prompts/context.ts';
import {
  abortedEnd,
  isAborted,
  limitOf,
  type RunEnd,
  type RunHandle,
  withContext,
} from '#runtime/adapter.ts';
import type { Engine } from '../index.ts';
import { takeOut } from '../turn/turn.ts';
import { NO_RESULT } from '../turn/turn-end.ts';
import type { CallTurn, RunCounters, SpawnedWarm, StartingTurn } from '../types.ts';
import { callUtterance } from './call-turn.ts';

/** How long a turn waits for the end of a process that can't carry it. */
const CLOSE_MS = 2000;

export interface CallLine extends SpawnedWarm {
  harness: Harness;
  /** The name of its adapter. */
  runtime: string;
  /** The hash of its system prompt. */
  hash: string;
  /** No turn was sent yet. */
  first: boolean;
  run: RunCounters;
  /** The turn that is running; the process's tools read it when they are called. */
  current: { searchText: string; runId: string | null };
  origin: CallToolOrigin<CallUtterance>;
}

/** What can be cancelled of a turn; null as long as nothing was sent. */
export interface Sent {
  handle: RunHandle | null;
}

/** Null where no process can stay: then each turn starts its own. */
export async function openLine(engine: Engine, agent: Agent, chat: Chat): Promise<CallLine | null> {
  const runtime = engine.runtimeFor(agent);
  if (!runtime.warm || engine.runObstacle(agent, engine.forOwner(chat.id))) return null;

  const run: RunCounters = { commitments: 0, tasks: [] };
  const current: CallLine['current'] = { searchText: '', runId: null };
  const origin = noCallToolOrigin<CallUtterance>();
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
  const spawned = await engine.spawnWarm(agent, chat, runtime, { ...built, tools }, null);
  if (!spawned) return null;
  origin.strict = spawned.session.toolUseIds === true;
  return {
    ...spawned,
    harness: agent.harness,
    runtime: runtime.name,
    hash: systemHash(spawned.system),
    first: true,
    run,
    current,
    origin,
  };
}

export async function closeLine({ session }: CallLine): Promise<void> {
  await atMost(CLOSE_MS, session.close());
}

/** False: the process failed before it did anything, and the turn can safely run once more in another one. */
export async function turnOnLine(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  line: CallLine,
  prompt: string,
  turn: CallTurn,
  sent: Sent,
): Promise<boolean> {
  const { store } = engine;
  const { origin, run } = line;
  const before = { commitments: run.commitments, tasks: run.tasks.length };
  const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: line.runtime });
  turn.runId = runId;
  Object.assign(line.current, { searchText: turn.searchText, runId });
  let open = true;
  try {
    origin.turnStarted(turn.wakeCall === true, turn.wakeCall ? undefined : callUtterance(turn, runId));
    engine.runTimingSafe(runId, { queuedMs: engine.now().getTime(), warm: true });
    store.setRunHashes(runId, { system: line.hash, tools: 'call' });

    const wasFirst = line.first;
    const mark: StartingTurn = { agentId: agent.id, cancelled: false };
    engine.starting.set(chat.id, mark);
    engine.updateAgentStatus(agent.id);
    const input = await inputFor(engine, agent, chat, line, prompt, turn, runId).finally(() =>
      takeOut(engine, { chat, mark }),
    );
    if (mark.cancelled) turn.cancelled = true;
    const { text, toolCalled, end } = await listen(engine, chat, line, input, turn, runId, sent);
    const limit = limitOf(end);
    if (limit) engine.harnessOrder.markExhausted(line.harness, limit);

    if (end.type === 'error' && !isAborted(end) && !text && (wasFirst || limit)) {
      if (!toolCalled) {
        engine.bookFailed(runId, agent.id, end);
        store.endRun(runId, 'error', { error: end.message });
        open = false;
        console.warn('[norvd] Anruf: warmer Prozess gescheitert, weiter pro Turn —', end.message);
        return false;
      }
      // Once more would do again what the tool has done; only the later turns run elsewhere.
      await closeLine(line);
    }

    engine.finishCallTurn(runId, agent, chat, end);
    open = false;
    if (end.type === 'done') {
      attempt('Nach einer Antwort', () => {
        if (run.commitments === before.commitments && !turn.wakeCall) {
          engine.safetyNet(agent, chat, text, run.tasks.slice(before.tasks));
        }
        const seen = turn.recalled?.map(({ chunkId }) => chunkId) ?? [];
        if (seen.length) engine.memory.rememberApplied(chat.id, store.sessionRef(chat.id), seen);
      });
    }
    turn.onEnd({ text, end });
    return true;
  } finally {
    if (open) engine.finishCallTurn(runId, agent, chat, { type: 'error', message: 'Anruf-Turn abgebrochen' });
    origin.turnEnded();
    engine.updateAgentStatus(agent.id);
  }
}

async function inputFor(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  { session, first, hash, system, before }: CallLine,
  prompt: string,
  turn: CallTurn,
  runId: string,
): Promise<string> {
  const fresh = first && session.fresh === true;
  const { input, recalled } = await engine.chatInput(agent, chat, {
    text: prompt,
    searchText: turn.searchText,
    runId,
    sessionRef: engine.store.sessionRef(chat.id),
    hash,
    system,
    wakeCall: null,
    continues: !fresh,
    call: true,
  });
  turn.recalled = recalled?.used;
  return fresh && before ? withContext(input, `Bisheriger Verlauf dieses Chats (Auszug):\n${before}`) : input;
}

/** Sends the turn and passes on the answer as it comes. */
async function listen(
  engine: Engine,
  chat: Chat,
  line: CallLine,
  input: string,
  turn: CallTurn,
  runId: string,
  sent: Sent,
): Promise<{ text: string; toolCalled: boolean; end: RunEnd }> {
  const { store, active } = engine;
  const answer = { text: '', toolCalled: false };
  if (turn.cancelled) return { ...answer, end: abortedEnd() };

  const timer = engine.runTiming(runId, null);
  const handle = line.session.turn(input);
  line.first = false;
  sent.handle = handle;
  engine.runTimingSafe(runId, { promptMs: engine.now().getTime() });
  active.set(chat.id, { runId, cancel: () => handle.cancel() });
  let end: RunEnd = { type: 'error', message: NO_RESULT };
  try {
    for await (const event of handle.events) {
      timer.event(event);
      line.origin.event(event);
      switch (event.type) {
        case 'session':
          store.setSessionRef(chat.id, event.sessionRef);
          store.setSystemHash('chat', chat.id, line.hash);
          break;
        case 'text':
          answer.text += event.delta;
          turn.onDelta(event.delta);
          break;
        case 'tool':
          answer.toolCalled = true;
          turn.onTool(event.name);
          break;
        case 'done':
        case 'error':
          end = event;
      }
    }
  } catch (error) {
    // The process would still be busy with it when the next turn comes.
    handle.cancel();
    throw error;
  } finally {
    if (active.get(chat.id)?.runId === runId) active.delete(chat.id);
  }
  return { ...answer, end };
}

/** Settles with the promise, or when the time is over. */
export async function atMost(ms: number, promise: Promise<unknown>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, ms);
  });
  try {
    await Promise.race([promise, timeout]);
  } finally {
    clearTimeout(timer);
  }
}
