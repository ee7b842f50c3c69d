/*
 * Ends a skill tool call in one of two ways: with an open card in the chat, or with a refusal text
 * as the tool's answer. A tool runs its work inside `refusable`, reads its list through `itemsOf`
 * and calls `postCard` last, so a `Refusal` thrown on the way leaves no card behind.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { SkillProposalItem } from '@norv/shared/records/skills';
import { cut } from '@norv/shared/text';
import { emitMessage } from '#services/announce.ts';
import { asText } from '#services/text.ts';
import type { Host } from './people.ts';

/** The most items that are read from one tool call. */
export const MAX_ITEMS = 8;
export const ITEM_NAME_MAX = 80;
export const ITEM_DESCRIPTION_MAX = 300;
const RATIONALE_MAX = 500;

/** Thrown to end a tool call without a card. The message is the tool's answer. */
export class Refusal extends Error {
  override readonly name = 'Refusal';
}

export async function refusable(answer: () => Promise<string>): Promise<string> {
  try {
    return await answer();
  } catch (error) {
    // Only a refusal becomes a normal answer; other errors still reject the call.
    if (error instanceof Refusal) return error.message;
    throw error;
  }
}

/**
 * Items after the eighth are dropped silently. A value that is not an array counts as empty and is
 * refused.
 */
export function itemsOf(items: unknown): unknown[] {
  const read = Array.isArray(items) ? items.slice(0, MAX_ITEMS) : [];
  if (read.length === 0) throw new Refusal('Keine Skills angegeben.');
  return read;
}

/** Posts the proposal as the CEO's message. */
export function postCard(
  host: Host,
  ceo: Agent,
  chat: Chat,
  { items, rationale, change = false }: { items: SkillProposalItem[]; rationale: unknown; change?: boolean },
): void {
  const { store } = host;
  const message = store.addMessage({
    chatId: chat.id,
    author: 'agent',
    agentId: ceo.id,
    card: {
      type: 'skill-proposal',
      agentId: ceo.id,
      items,
      rationale: cut(asText(rationale), RATIONALE_MAX),
      status: 'open',
      ...(change && { change }),
    },
  });
  emitMessage(host, message, true);
  store.audit(ceo.id, 'skills.proposed', message.id, {
    refs: items.map(({ ref }) => ref),
    ...(change && { change }),
  });
}
