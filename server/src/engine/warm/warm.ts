/**
 * Warm processes: a chat keeps its harness process between turns, so that a follow-up message needs no start-up.
 *
 * A turn reuses the process if its model, tools and other start options are unchanged and its spending cap still fits
 * the month's budget; otherwise the process is closed and replaced. Idle processes are closed after a timeout or when
 * there are too many. A warm process owns the chat's session, so await `closeWarm` before starting another process on
 * that session.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { toolHash } from '#prompts/context.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import { type ChatGate, connectorsOf } from '#services/chat-tools/gate.ts';
import { chatWork, lastMachine } from '#services/node/last-machines.ts';
import type { Engine } from '../index.ts';
import { tokenVersion } from '../place/login.ts';
import { chatBrowser } from '../tools/turn-tools.ts';
import { chatSystem } from '../turn/chat-system.ts';
import { budgetStillFits } from '../turn/costs.ts';
import { equip } from '../turn/equipment.ts';
import { modelOf } from '../turn/new-process.ts';
import { sessionHistory, withHistoryHeading } from '../turn/session-history.ts';
import type { ChatWarm, RunCounters, SpawnedWarm, TurnTools } from '../types.ts';
import { closeWarm } from './warm-close.ts';

/** The number of warm processes to keep. When another one starts, those that have been idle longest are closed. */
const MAX_WARM_CHATS = 3;

/**
 * Returns the chat's warm process, starting or replacing it if needed. Call only from the chat's queue. Returns null if
 * warm processes are disabled or unsupported. Throws if the start fails or the turn is stopped meanwhile. For
 * `exclude`, see `spawnWarm`.
 */
export async function warmChat(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  runtime: RuntimeAdapter,
  exclude: string | null,
  withTools: boolean,
): Promise<ChatWarm | null> {
  if (!engine.daemonOptions.warmChatIdleMs || !runtime.warm) return null;
  const ctx: ChatWarm['ctx'] = { fromMessage: null, original: '', runId: null };
  const run: RunCounters = { commitments: 0, tasks: [] };
  const built = engine.chatTools(agent, chat, {
    original: () => ctx.original,
    fromMessage: () => ctx.fromMessage,
    runKey: () => ctx.runId,
    chain: [],
    wakeCall: null,
    group: null,
    run,
    withTools,
  });
  const hash = postponedHash(built);
  const key = restartKey(engine, agent, runtime, built);
  const kept = engine.warmChats.get(chat.id);
  const canServe = kept?.session.open && kept.key === key && budgetStillFits(engine, kept.startedWithEur);
  if (canServe && kept.toolHash() === hash()) return kept;

  await closeWarm(engine, chat.id);
  const spawnedMs = engine.now().getTime();
  const spawned = await spawnWarm(engine, agent, chat, runtime, built, exclude);
  if (!spawned) return null;
  const warm: ChatWarm = {
    agentId: agent.id,
    session: spawned.session,
    key,
    toolHash: hash,
    system: spawned.system,
    gate: built.gate,
    ctx,
    run,
    spawnedMs,
    turns: 0,
    busy: false,
    lastUsed: spawnedMs,
    timer: null,
    startedWithEur: spawned.startedWithEur,
    withoutComputer: spawned.withoutComputer,
    news: spawned.news,
    bindToTurn: spawned.bindToTurn,
    release: spawned.release,
  };
  engine.warmChats.set(chat.id, warm);
  touchWarm(engine, chat.id, warm);
  closeSurplus(engine, chat.id);
  return warm;
}

/**
 * Computes the fingerprint of the tools when it is first needed, which for a new process is after its first word. Until
 * then `built.tools` must not be read, because that builds them.
 */
function postponedHash(built: TurnTools): () => string {
  let hash: string | null = null;
  return () => {
    hash ??= toolHash([...built.tools, ...built.apps]);
    return hash;
  };
}

/** Fingerprint of the start options besides the tools, which a running process can't change. */
function restartKey(
  engine: Engine,
  agent: Agent,
  runtime: RuntimeAdapter,
  { allowed, gate }: TurnTools,
): string {
  return JSON.stringify([
    runtime.name,
    agent.harness === 'claude' ? tokenVersion(engine) : engine.harness.loginVersion(agent.harness),
    modelOf(engine, agent),
    allowed,
    gate !== null,
    ...(gate ? placeKey(engine, agent, gate) : ['', [], false]),
  ]);
}

function placeKey(engine: Engine, agent: Agent, gate: ChatGate): unknown[] {
  const folders = engine.macFoldersFor(gate.key).map(({ id }) => id);
  const browser = agent.computer !== 'none' && chatBrowser(engine, gate.key);
  const last = lastMachine(engine.store, chatWork(gate.chatId, agent.id));
  const machine = engine.computer?.neededNode(gate.key, last);
  return [folders.sort().join('+'), connectorsOf(gate, agent), browser, agent.location, machine];
}

function closeSurplus(engine: Engine, chatId: string): void {
  const { warmChats } = engine;
  const idle = [...warmChats].filter(([id, warm]) => id !== chatId && !warm.busy);
  idle.sort(([, a], [, b]) => a.lastUsed - b.lastUsed);
  for (const [id] of idle.slice(0, Math.max(0, warmChats.size - MAX_WARM_CHATS))) void closeWarm(engine, id);
}

/** Call after each use of the process. Restarts its idle timeout. */
export function touchWarm(engine: Engine, chatId: string, warm: ChatWarm): void {
  warm.lastUsed = engine.now().getTime();
  if (warm.timer) clearTimeout(warm.timer);
  warm.timer = setTimeout(() => {
    if (engine.warmChats.get(chatId) !== warm) return;
    if (warm.busy) touchWarm(engine, chatId, warm);
    else void closeWarm(engine, chatId);
  }, engine.daemonOptions.warmChatIdleMs).unref();
}

/**
 * Starts a warm process for a chat or a call. Its history excerpt ends before the message `exclude`, which the prompt
 * contains. Returns null if the harness cannot keep a process here. Throws if the start fails or the chat's turn is
 * stopped meanwhile.
 */
export async function spawnWarm(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  runtime: RuntimeAdapter,
  built: TurnTools,
  exclude: string | null,
): Promise<SpawnedWarm | null> {
  if (!runtime.warm) return null;
  // `codex app-server` ignores CODEX_API_KEY, so only a cold run can use a stored key.
  const usesKey = (isOnNode: boolean) =>
    runtime.name === 'codex-cli' && engine.harness.usesApiKey('codex', isOnNode);
  if (runtime.name === 'codex-cli') await engine.harness.findAccount('codex');
  if (usesKey(false)) return null;
  const { store } = engine;
  const { startOptions, ...equipment } = await equip(engine, agent, chat, built, null);
  const { release } = equipment;
  if (usesKey(Boolean(equipment.machine))) {
    release();
    return null;
  }
  try {
    const project = engine.projects.context(chat.projectId, store.principalOf(chat.id));
    const system = chatSystem(engine, agent, chat, store.principalOf(chat.id), project, null, built.gate);
    const before = () =>
      sessionHistory(engine, chat.id, exclude, {
        tools: built.gate !== null || agent.harness === 'codex',
        hasShell: built.gate?.containerShell === true,
      });
    const startedWithEur = engine.norvRemaining();
    const session = runtime.warm({
      ...startOptions,
      system,
      model: modelOf(engine, agent),
      sessionRef: store.sessionRef(chat.id),
      maxBudgetUsd: engine.maxBudgetUsd(startedWithEur),
      contextWithoutSession: () => withHistoryHeading(before()),
    });
    if (session) return { ...equipment, session, system, before, startedWithEur };
  } catch (error) {
    release();
    throw error;
  }
  release();
  return null;
}
