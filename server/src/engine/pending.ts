/**
 * Services that are being built right now, as far as the engine and its callers need them. Each goes from here
 * when its own file stands: its field in `index.ts` then takes the real type, and its line in `compose.ts`
 * makes the real thing.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { McpToolDef } from '../mcp/tool.ts';
import { notFound } from '../neighbours/missing.ts';

/** Cards on which agents propose settings, memories and rules. */
export interface Settings {
  tools(agentId: string, where: { chatId: string; taskId: string | null; external: boolean }): McpToolDef[];
  /**
   * Lays a change of the agent before the person, or says why not. `norv`: the reception or the CEO proposes it on
   * the person's word, and only they may touch level and department.
   */
  proposeChange(
    agent: Agent,
    fields: Record<string, unknown>,
    where: { chatId: string; taskId: string | null },
    options: { norv: boolean },
  ): { ok: boolean; message: string };
  /** The same with a fact about the person that the reception has learnt. */
  proposeNorvRemember(chatId: string, fact: string, rationale: string): { ok: boolean; message: string };
  decide(messageId: string, decision: Record<string, unknown>, userId: string): Promise<Message>;
}

export const noSettings = (): Settings => ({
  tools: () => [],
  proposeChange: () => ({ ok: false, message: 'Änderungsvorschläge gibt es in diesem norvd noch nicht' }),
  proposeNorvRemember: () => ({
    ok: false,
    message: 'Gedächtnisvorschläge gibt es in diesem norvd noch nicht',
  }),
  decide: async () => notFound('Kein Einstellungsvorschlag gefunden'),
});
