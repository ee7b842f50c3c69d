/*
 * Defines how project proposals are offered and decided, plus an implementation that hands out no
 * tools and fails every decision.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { ProjectDecision } from '@norv/shared/records/project';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { notFound } from './missing.ts';

/** Agents propose a project, and a person decides. */
export interface ProjectProposals {
  tool(agent: Agent, chat: Chat, options?: { external?: boolean }): McpToolDef[];
  decide(messageId: string, decision: ProjectDecision): Promise<Message>;
}

export const noProjectProposals = (): ProjectProposals => ({
  tool: () => [],
  // `async` turns a throw in `notFound` into a rejected promise, which the signature of `decide`
  // promises.
  decide: async () => notFound('Kein Projekt-Vorschlag gefunden'),
});
