import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { GroupRun } from '#services/rounds/index.ts';
import { notFound } from './missing.ts';

/** Agents propose a round, and a person decides. */
export interface RoundProposals {
  tool(agent: Agent, chat: Chat, options?: { external?: boolean }): McpToolDef[];
  decide(
    messageId: string,
    decision: {
      decision: 'create' | 'reject';
      title?: string;
      members?: string[];
      leadId?: string | null;
      kickoff?: string;
    },
  ): Message;
}

/** The tools of a member: asking a colleague for a task, and closing a work round. */
export function roundTools(
  _engine: object,
  _agent: Agent,
  _chat: Chat,
  _run: object,
  _group: GroupRun,
): McpToolDef[] {
  return [];
}

export const noRoundProposals = (): RoundProposals => ({
  tool: () => [],
  decide: () => notFound('Kein Runden-Vorschlag gefunden'),
});
