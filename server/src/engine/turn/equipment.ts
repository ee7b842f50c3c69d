import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { OWNER_ID } from '@norv/shared/team/people';
import { nullOnAbort } from '#base/async/null-on-abort.ts';
import { WAITS_FOR_PEOPLE } from '#base/mcp/index.ts';
import { APPROVAL_TOOL } from '#base/mcp/redact.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { Execution, RuntimeTools } from '#runtime/adapter.ts';
import { UnreadNews } from '#services/approval/unread-news.ts';
import { newReader, type PromptReader } from '#services/approval/unread-words.ts';
import type { Attached } from '#services/chat-tools/index.ts';
import { hiddenFolder, sharingFiles } from '#services/computers/run-files.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { chatWork, lastMachine, noteMachine } from '#services/node/last-machines.ts';
import { runsComputers } from '#services/node/lent-machines.ts';
import type { GroupRun } from '#services/rounds/index.ts';
import { STOPPED } from '#services/tasks/cards/texts.ts';
import { copyColleaguesFiles } from '#services/tasks/run/colleagues-files.ts';
import type { Engine } from '../index.ts';
import { hasFolderOutside } from '../place/work.ts';
import { chatBrowser } from '../tools/turn-tools.ts';
import type { RunLocation, TurnTools } from '../types.ts';
import { readingWordsFirst } from './before-work.ts';
import { chatBuiltin } from './builtin-tools.ts';

/** The signal to bind between turns. It has fired already, so all calls are refused. */
export const BETWEEN_TURNS = AbortSignal.abort();

interface BoundTurn {
  runId: string;
  /** The agent's knowledge of the words of people when the turn begins. */
  reader: PromptReader;
  onCall(): void;
}

/** The resources of one harness process: where it runs and which tools it can reach. */
export interface Equipment {
  startOptions: { tools: RuntimeTools; execution?: Execution; cwd: string };
  /** Why the process runs without the computer that it should have, or does not see its project's folder. */
  withoutComputer: string | null;
  /** Knows which answers of tools the model may not have read yet. Call its `event` with each event of the harness. */
  news: UnreadNews;
  /** The person's machine on which the process works. Once the connection is closed, the process is lost. */
  machine?: NodeConnection | null | undefined;
  /**
   * Call before the process starts. Copies the colleagues' files that its prompt names to where it can read them, and
   * returns a note for the agent about the copies.
   */
  copyFiles(prompt: string): Promise<string>;
  /**
   * Call with a turn's stop signal before sending the turn, and with `BETWEEN_TURNS` when the turn has ended. Once a
   * signal fires, tool calls that wait are aborted and new ones are refused, until the next turn is bound. A call that
   * began before a new signal was bound keeps the old one. `onCall` is called before each tool call of the turn.
   */
  bindToTurn(stopped: AbortSignal, turn?: BoundTurn): void;
  /** Unregisters the tools and releases the computer. Call exactly once. */
  release(): void;
}

/**
 * Registers the tools and acquires the run's location. Throws if the agent's computer is refused, because the run
 * must not fall back to another location, and as soon as the chat's turn is stopped. Releases everything if it throws.
 */
export async function equip(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  turnTools: TurnTools,
  group: GroupRun | null,
): Promise<Equipment> {
  const { store, mcp, chatRun, config, projects, webLogins } = engine;
  const { allowed, gate, apps } = turnTools;
  let turnStopped = BETWEEN_TURNS;
  let boundTurn: BoundTurn | undefined;
  const news = gate?.news ?? new UnreadNews();
  const reader = gate?.reader ?? newReader();
  const key = engine.computerKeyFor(agent.id, chat.id, store.chatOwner(chat.id) ?? OWNER_ID);
  const guard = (tool: McpToolDef) => {
    const guarded = obeyingStop(sharingFiles(engine.computer, key, tool), () => {
      if (!turnStopped.aborted) boundTurn?.onCall();
      return turnStopped;
    });
    return news.watch(readingWordsFirst(engine, guarded, reader, news));
  };
  const access = mcp.registerLazy(() => turnTools.tools.map(guard), {
    userId: engine.maskUserFor(chat.id),
    // Send progress notifications: a tool call may wait for a person longer than the harness's idle timeout.
    progress: WAITS_FOR_PEOPLE,
  });
  let location: RunLocation | null = null;
  let attached: Attached | null = null;
  const release = () => {
    try {
      access.signOut();
      attached?.release();
      if (gate) webLogins.handedBack(gate.key);
    } finally {
      location?.free();
    }
  };

  try {
    const browser = gate !== null && chatBrowser(engine, key);
    const serverOnly = hasFolderOutside(engine, chat.id);
    const work = chatWork(chat.id, agent.id);
    const last = lastMachine(store, work);
    const machine = last !== null && engine.harness.lacksLogin(agent.harness, last) ? null : last;
    const locate = () =>
      locationUnlessStopped(
        engine.runLocation(agent, { key, browser, lazyBrowser: true, serverOnly, machine }),
        engine.starting.get(chat.id)?.stop.signal,
      );
    location = await locate();
    if (location.machine && !runsComputers(location.machine)) {
      // The person's machine or its Docker was lost while the computer started there.
      location.free();
      location = await locate();
    }
    if (location.refused) throw new Error(location.refused);
    const deviceId = location.machine?.deviceId ?? null;
    skipDuringOutage(() => noteMachine(store, work, deviceId));
    if (location.withoutComputer) console.warn(`[norvd] ${agent.name}: ${location.withoutComputer}`);
    const project = serverOnly && chat.projectId ? store.project(chat.projectId) : null;
    const hidden =
      project && (await hiddenFolder(engine.computer, agent.name, location, projects.folder(project)));
    if (gate) {
      chatRun.located(gate, location);
      attached = chatRun.attach(gate, location, apps.map(guard));
    }
    const { release: _release, ...attachedTools } = attached ?? {};
    const cwd = join(config.keyWorkDir(key), 'chat');
    return {
      startOptions: {
        tools: {
          // The built-in tools depend on the location, which decides whether there is a shell.
          ...chatBuiltin(engine, agent, chat, group, gate),
          norvMcpUrl: `${location.norvUrl}/mcp/${access.token}`,
          norvAllowed: allowed,
          ...attachedTools,
        },
        execution: location.execution,
        cwd,
      },
      withoutComputer: location.withoutComputer ?? (hidden && `${hidden} Frag danach noch einmal.`),
      news,
      machine: location.machine,
      copyFiles: async (prompt) =>
        deviceId === null
          ? ''
          : copyColleaguesFiles(engine, { agentId: agent.id, computerKey: key, folder: cwd }, prompt),
      bindToTurn: (stopped, turn) => {
        turnStopped = stopped;
        boundTurn = turn;
        if (turn) Object.assign(reader, turn.reader);
        if (turn) location?.execution?.serves?.(turn.runId);
      },
      release,
    };
  } catch (error) {
    release();
    throw error;
  }
}

/** Rejects as soon as the signal fires. The computer then finishes starting, and is released when it arrives. */
async function locationUnlessStopped(
  pending: Promise<RunLocation>,
  stopped?: AbortSignal,
): Promise<RunLocation> {
  const location = await nullOnAbort(pending, stopped);
  if (location) return location;
  pending.then((late) => late.free()).catch(() => {});
  throw new Error(STOPPED);
}

/** Wraps a tool so that it works only during a turn and obeys its stop, even if the harness does not. */
function obeyingStop(tool: McpToolDef, turnStopped: () => AbortSignal): McpToolDef {
  return {
    ...tool,
    handler: async (args, meta) => {
      const stopped = turnStopped();
      // The approval tool must answer in the harness's format, so it refuses by itself when its signal has fired.
      if (stopped.aborted && tool.name !== APPROVAL_TOOL) return STOPPED;
      return tool.handler(args, { ...meta, signal: AbortSignal.any([meta.signal, stopped]) });
    },
  };
}
