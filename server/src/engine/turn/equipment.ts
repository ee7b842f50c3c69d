import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/people';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { WAITS_FOR_PEOPLE } from '#base/mcp/index.ts';
import type { GroupRun } from '#neighbours/rounds.ts';
import type { Execution, RuntimeTools } from '#runtime/adapter.ts';
import type { Attached } from '#services/chat-tools/index.ts';
import type { Engine } from '../index.ts';
import type { RunLocation, TurnTools } from '../types.ts';

/** The resources of one harness process: where it runs and which tools it can reach. */
export interface Equipment {
  tools: RuntimeTools;
  execution?: Execution;
  cwd: string;
  /** Unregisters the tools and releases the computer. Call exactly once. */
  release(): void;
}

/**
 * Registers the tools and acquires the run's location. Throws if the agent's computer is refused, because the run
 * must not fall back to another location. Releases everything if it throws.
 */
export async function equip(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  { tools, allowed, gate, apps }: TurnTools,
  group: GroupRun | null,
): Promise<Equipment> {
  const { store, mcp, chatRun, config, webLogins } = engine;
  const access = mcp.register(tools, {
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
    const key = engine.computerKeyFor(agent.id, chat.id, store.chatOwner(chat.id) ?? OWNER_ID);
    const browser = gate !== null && engine.chatBrowser(key);
    location = await engine.runLocation(agent, { key, browser, lazyBrowser: true });
    if (location.refused) throw new Error(location.refused);
    if (gate) {
      chatRun.located(gate, location);
      attached = chatRun.attach(gate, location, apps);
    }
    const { release: _release, ...attachedTools } = attached ?? {};
    return {
      tools: {
        // The built-in tools depend on the location, which decides whether there is a shell.
        ...engine.chatBuiltin(agent, chat, group, gate),
        norvMcpUrl: `${location.norvUrl}/mcp/${access.token}`,
        norvAllowed: allowed,
        ...attachedTools,
      },
      execution: location.execution,
      cwd: join(config.keyWorkDir(key), 'chat'),
      release,
    };
  } catch (error) {
    release();
    throw error;
  }
}
