/*
 * Finds the chat in which a wake-up takes place. A heartbeat goes straight to a chat with a
 * person, while the other causes first get a chat id from `occasionChat`, which `newsPlace` turns
 * into a place. That place is kept if it is a group or the agent's own chat. Otherwise the agent's
 * own chat with the same person replaces it, without a project.
 */
import { isCeo, OWNER_ID } from '@norv/shared/team/people';
import { type NewsPlace, newsPlace } from '#services/news-place.ts';
import { weeklyCeoChat } from '../chats/ceo-chats.ts';
import type { Engine } from '../index.ts';
import type { WakeReason } from '../types.ts';

/** The chat for the wake-up. Null if the cause's chat is gone, or the agent has no chat with that person. */
export function wakePlace(engine: Engine, agentId: string, reason: WakeReason): NewsPlace | null {
  const { store } = engine;
  const mainChat = (person: string) => {
    const chat = store.chatForAgent(agentId, person);
    return chat && { chat, project: null };
  };
  if (reason.kind === 'heartbeat') {
    if (isCeo(agentId)) return { chat: weeklyCeoChat(engine, agentId), project: null };
    return mainChat(store.agent(agentId)?.ownerUserId ?? OWNER_ID);
  }
  const chatId = occasionChat(engine, agentId, reason);
  const place = chatId ? newsPlace(store, chatId) : null;
  if (!place || place.chat.type === 'group' || place.chat.agentId === agentId) return place;
  return mainChat(place.chat.userId ?? OWNER_ID);
}

function occasionChat(
  { store, live }: Engine,
  agentId: string,
  reason: Exclude<WakeReason, { kind: 'heartbeat' }>,
): string | null | undefined {
  switch (reason.kind) {
    case 'commitment':
      return store.commitment(reason.commitmentId)?.chatId;
    case 'routine':
      return store.routine(reason.routineId)?.chatId;
    case 'app':
      return store.message(reason.messageId)?.chatId;
    case 'artifact': {
      const artifact = store.artifact(reason.artifactId);
      const worker = artifact && live.team(artifact).only(agentId);
      // A missing artifact or worker gives undefined here, not null, so the strict comparison also
      // keeps `openChat` from being called on nothing.
      return worker?.reason === null ? worker.openChat() : null;
    }
  }
}
