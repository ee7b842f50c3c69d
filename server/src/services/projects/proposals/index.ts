/**
 * Agents propose projects, and people decide. The tool `propose_project` posts a card, which changes nothing. When a
 * person accepts the card, the project is created, and the work goes on in a new chat there.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { type Colleague, proposeProjectTool } from './propose.ts';

export type ProposalsEngine = Pick<
  Engine,
  'departments' | 'emit' | 'newProjectChat' | 'projects' | 'sendMessage' | 'store'
>;

type ToolOptions = { external?: boolean; colleagues?: readonly Colleague[] };

export class ProjectProposals {
  readonly #engine: ProposalsEngine;

  constructor(engine: ProposalsEngine) {
    this.#engine = engine;
  }

  /**
   * The tool `propose_project` for one agent in one chat. `external` marks a run that was triggered from outside. A
   * caller that already has the chat's `colleagues` passes them on, which saves reading all agents again.
   */
  tool(agent: Agent, chat: Chat, { external = false, colleagues }: ToolOptions = {}): McpToolDef {
    return proposeProjectTool(this.#engine, agent, chat, external, colleagues);
  }
}
