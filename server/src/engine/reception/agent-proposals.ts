/** Posts and dismisses the cards on which the CEO or the reception proposes new agents. */

import type { AgentProposal, DepartmentProposal } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { HttpError } from '#base/http-error.ts';
import { normalizeTeam, proposalCard } from '#services/ceo/proposals.ts';
import { withNewHarness } from '../agents/new-harness.ts';
import type { Engine } from '../index.ts';

export function proposeAgentsCard(
  engine: Pick<Engine, 'store' | 'departments' | 'emitMessage' | 'harnessOrder'>,
  chat: Chat,
  agentId: string | null,
  proposals: AgentProposal[],
  departments: DepartmentProposal[],
): Message | null {
  const team = normalizeTeam(proposals, departments, engine.departments.all());
  const shown = team.proposals.map((proposal) => withNewHarness(engine, proposal));
  const card = proposalCard({ ...team, proposals: shown });
  if (!card) return null;
  const message = engine.store.addMessage({
    chatId: chat.id,
    author: agentId ? 'agent' : 'system',
    agentId,
    card,
  });
  engine.emitMessage(message, true);
  return message;
}

export function dismissProposal(engine: Pick<Engine, 'store' | 'emit'>, messageId: string): Message {
  const card = engine.store.message(messageId)?.card;
  if (card?.type !== 'agent-proposal' && card?.type !== 'team-proposal') {
    throw new HttpError(404, 'Kein Vorschlag gefunden');
  }
  if (card.status !== 'open') throw new HttpError(409, 'Vorschlag wurde schon entschieden');
  const message = engine.store.updateMessage(messageId, { card: { ...card, status: 'dismissed' } });
  if (!message) throw new HttpError(404, 'Kein Vorschlag gefunden');
  engine.emit({ type: 'message.updated', message });
  return message;
}
