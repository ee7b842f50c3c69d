import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { cut } from '@norv/shared/text';
import type { Engine } from '#engine/index.ts';
import { emitMessage } from '#services/announce.ts';

export type SettingCard = CardOf<'setting'>;

/** Where a proposal is laid before the person, and from which run it comes. */
export interface SettingLocation {
  chatId: string;
  /** Null outside tasks. */
  taskId: string | null;
  /** Somebody outside can have caused the run. */
  external?: boolean;
}

/** Who proposes. `agentId` is the agent concerned, and empty where there is none. */
interface Proposer {
  author: 'agent' | 'system';
  agentId: string;
}

type Proposal = Omit<SettingCard, 'type' | 'agentId' | 'taskId' | 'status' | 'external'>;

const RATIONALE_MAX = 300;

/** Lays a proposal before the person. `noted` is what the audit log keeps besides. */
export function addCard(
  engine: Engine,
  { author, agentId }: Proposer,
  { chatId, taskId, external }: SettingLocation,
  proposal: Proposal,
  noted: Record<string, unknown> = {},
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
  store.audit(byAgent ? agentId : 'norv', 'setting.proposed', message.id, { kind, title, ...noted });
  return message;
}

/** The proposals of a kind that wait for a decision. Each call reads all open cards about settings. */
export function openProposals(
  { store }: Pick<Engine, 'store'>,
  kind: SettingCard['kind'],
): { chatId: string; card: SettingCard }[] {
  return store.openCards(null, 'setting').flatMap(({ chatId, card }) => {
    return card?.type === 'setting' && card.status === 'open' && card.kind === kind ? [{ chatId, card }] : [];
  });
}
