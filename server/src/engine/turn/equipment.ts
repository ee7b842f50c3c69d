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

/** What one harness process of a chat works with: its place, and the tools that it reaches from there. */
export interface Equipment {
  tools: RuntimeTools;
  execution?: Execution;
  cwd: string;
  /** Takes the tools away and gives the computer back. To be called once. */
  release(): void;
}

/** Fails where the agent's computer is refused: the run must not start anywhere else instead. */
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
    // A call may wait for a person longer than the harness waits for a silent one.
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
    const { release: _release, ...more } = attached ?? {};
    return {
      tools: {
        // Only now is it known whether there is a shell.
        ...engine.chatBuiltin(agent, chat, group, gate),
        norvMcpUrl: `${location.norvUrl}/mcp/${access.token}`,
        norvAllowed: allowed,
        ...more,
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
