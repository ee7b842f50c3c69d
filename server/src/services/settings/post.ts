import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { cut } from '@norv/shared/text';
import type { Engine } from '#engine/index.ts';
import { emitMessage } from '#services/announce.ts';
import type { SettingCardsEngine } from './index.ts';

export type SettingCard = CardOf<'setting'>;

/** The chat that gets the card of a proposal, and the run that makes it. */
export interface SettingLocation {
  chatId: string;
  /** The task of the run; null for a chat turn. */
  taskId: string | null;
  /** Whether the run may have been triggered by outsiders. */
  external?: boolean;
}

/** The author of the card. `agentId` is the agent that the proposal is about, or empty if it is about none. */
interface Proposer {
  author: 'agent' | 'system';
  agentId: string;
}

type Proposal = Omit<SettingCard, 'type' | 'agentId' | 'taskId' | 'status' | 'external'>;

const RATIONALE_MAX = 300;

/** Posts a proposal as a card. `auditData` holds further data for its audit entry. */
export function addCard(
  engine: SettingCardsEngine,
  { author, agentId }: Proposer,
  { chatId, taskId, external }: SettingLocation,
  proposal: Proposal,
  auditData: Record<string, unknown> = {},
): Message {
  const { store } = engine;
  const card: SettingCard = {
    type: 'setting',
    agentId,
    taskId,
    status: 'open',
    ...proposal,
    rationale: cut(proposal.rationale, RATIONALE_MAX),
    ...(external && { external }),
  };
  const byAgent = author === 'agent';
  const message = store.addMessage({ chatId, author, agentId: byAgent ? agentId : null, taskId, card });
  emitMessage(engine, message, true);
  const { kind, title } = proposal;
  store.audit(byAgent ? agentId : 'norv', 'setting.proposed', message.id, { kind, title, ...auditData });
  return message;
}

/** Returns the open proposals of one kind. Each call reads all open setting cards. */
export function openProposals(
  { store }: Pick<Engine, 'store'>,
  kind: SettingCard['kind'],
): { id: string; chatId: string; card: SettingCard }[] {
  return store.openCards(null, 'setting').flatMap(({ id, chatId, card }) => {
    return card?.type === 'setting' && card.status === 'open' && card.kind === kind
      ? [{ id, chatId, card }]
      : [];
  });
}
