/** Chooses voices for new agents, and proposes voices on a card for the agents that have none. */

import type { Agent } from '@norv/shared/records/agent';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import type { VoiceWish } from '@norv/shared/team/voice';
import { HttpError } from '#base/http-error.ts';
import { changeCard } from '#services/announce.ts';
import { wishFrom } from '#services/voice/wishes.ts';
import type { Engine } from '../index.ts';

type VoicesCard = CardOf<'voices-proposal'>;

/** The key-value entry with the selection that was proposed last. */
const BULK_CARD_KEY = 'voices:bulk-card';

/**
 * Chooses a new agent's voice in the background. Agents that are created together choose one after another, so that
 * no two of them get the same voice. If no provider is connected, only the wish in the agent's file remains.
 */
export function voiceForNew(
  engine: Engine,
  { id, name, role }: Agent,
  wish: VoiceWish = wishFrom(name, role),
): void {
  const { voices, config } = engine;
  const choose = async () => {
    const choice = await voices.forProposal(name, wish);
    if (!choice || !isActiveAgent(engine, id)) return;
    // A person may have chosen a voice in the meantime.
    if (config.voice(id)?.voice) return;
    config.setVoice(id, { provider: choice.provider, voice: choice.id }, 'system');
  };
  engine.newVoiceRunning = engine.newVoiceRunning
    .then(choose)
    .catch((error: Error) => console.warn(`[norvd] Stimme für ${name} nicht gesetzt: ${error.message}`));
}

/** Posts the card with proposed voices. Calls run one after another, so that two quick ones never leave two cards. */
export function voicesBulkCard(engine: Engine, replace: boolean): Promise<Message | null> {
  const before = engine.bulkCardRunning?.catch(() => null) ?? Promise.resolve(null);
  const card = before.then(() => bulkCardNow(engine, replace));
  engine.bulkCardRunning = card;
  return card;
}

async function bulkCardNow(engine: Engine, replace: boolean): Promise<Message | null> {
  const { store, voices } = engine;
  const open = openVoicesCards(engine);
  if (open.length > 0 && !replace) return null;
  // The open cards are outdated, for example because the language has changed.
  for (const { id, card } of open) {
    changeCard(engine, id, { ...card, status: card.applied.length > 0 ? 'done' : 'dismissed' });
  }

  const entries = await voices.bulkProposal();
  if (entries.length === 0) return null;
  const choices = entries.map(({ agentId, provider, voice }) => `${agentId}=${provider}/${voice}`);
  const selection = `${voices.language()}|${choices.sort().join(',')}`;
  if (open.length === 0 && store.readSetting(BULK_CARD_KEY)?.value === selection) return null;
  const chat = store.norvChat(null, OWNER_ID);
  if (!chat) return null;

  store.writeSetting(BULK_CARD_KEY, selection);
  const text =
    entries.length === 1
      ? 'Eine Stimme für deinen Agenten — hör rein und übernimm sie.'
      : `Stimmen für ${entries.length} Agenten — hör rein und übernimm sie einzeln oder alle.`;
  const card: VoicesCard = { type: 'voices-proposal', entries, applied: [], status: 'open' };
  const message = store.addMessage({ chatId: chat.id, author: 'system', text, card });
  engine.emitMessage(message, true);
  return message;
}

function openVoicesCards({ store }: Engine): { id: string; card: VoicesCard }[] {
  return store
    .openCards(null, 'voices-proposal')
    .flatMap(({ id, card }) => (card?.type === 'voices-proposal' ? [{ id, card }] : []));
}

/** Gives the chosen agents the voices on the card. An empty `agentIds` chooses all agents. */
export async function applyVoices(
  engine: Engine,
  messageId: string,
  { agentIds = [], dismiss = false }: { agentIds?: string[]; dismiss?: boolean },
): Promise<Message> {
  const { store, config } = engine;
  const card = openCard(engine, messageId);
  if (dismiss) return changeCard(engine, messageId, { ...card, status: 'dismissed' });

  const chosen = card.entries.filter(
    ({ agentId }) =>
      (agentIds.length === 0 || agentIds.includes(agentId)) &&
      !card.applied.includes(agentId) &&
      isActiveAgent(engine, agentId) &&
      store.seesAgent(agentId, OWNER_ID),
  );
  const voices = chosen.map(
    ({ agentId, wish, provider, voice }) => [agentId, { wish, provider, voice }] as const,
  );
  await config.setVoices(new Map(voices), 'human');
  // Read the card again, because another click may have changed it during the `await`.
  const latest = openCard(engine, messageId);
  const applied = [...new Set([...latest.applied, ...chosen.map(({ agentId }) => agentId)])];
  const done = latest.entries.every(
    ({ agentId }) => applied.includes(agentId) || !isActiveAgent(engine, agentId),
  );
  const message = changeCard(engine, messageId, { ...latest, applied, status: done ? 'done' : 'open' });
  store.audit('human', 'voices.taken_over', messageId, { agents: applied });
  return message;
}

function openCard({ store }: Engine, messageId: string): VoicesCard {
  const card = store.message(messageId)?.card;
  if (card?.type !== 'voices-proposal') throw new HttpError(404, 'Karte nicht gefunden');
  if (card.status !== 'open') throw new HttpError(409, 'Schon erledigt');
  return card;
}

function isActiveAgent({ store }: Engine, agentId: string): boolean {
  return store.agent(agentId) !== null && store.archived(agentId) === null;
}
