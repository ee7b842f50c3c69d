import type { Agent } from '@norv/shared/records/agent';
import type { SettingCard } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { CeoRunContext } from '#services/ceo/index.ts';
import { missing } from './missing.ts';

/**
 * Makes sure that the CEO exists and answers in the main chat. Null as long as there can't be one: then the
 * reception answers.
 */
export function ensureCeo(_engine: object): Agent | null {
  return null;
}

/** The CEO's tools for one run in its conversation. */
export function ceoTools(_engine: object, _ceo: Agent, _chat: Chat, _context: CeoRunContext): McpToolDef[] {
  return [];
}

/** Tells a person in the CEO's conversation that a task the CEO delegated waits on a card. Never throws. */
export function announceTaskNews(
  _engine: object,
  _taskId: string,
  _event: 'question' | 'approval',
  _messageId: string,
): void {}

/** The agents whose chats with this person the CEO may read. */
export function readCeoReads(_store: object, _userId: string): string[] {
  return [];
}

/** Switches one of them; returns them all. */
export function updateCeoReads(
  _store: object,
  _userId: string,
  _change: { agentId?: unknown; on?: unknown },
): string[] {
  return missing('Chats zum Mitlesen');
}

/** Cards on which the CEO proposes to change, move or merge projects. */
export interface CeoProjects {
  /** Applies an open card. `set` stores the card's new state. */
  decide(
    message: Message,
    card: SettingCard,
    edited: Record<string, string>,
    userId: string,
    set: (patch: Partial<SettingCard>) => Message,
  ): Message;
}

export const noCeoProjects = (): CeoProjects => ({
  decide: () => missing('Projekte'),
});
