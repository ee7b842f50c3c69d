import type { SettingCard } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { missing } from './missing.ts';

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
