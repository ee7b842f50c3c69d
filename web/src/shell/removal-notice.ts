import type { ServerEvent } from '@norv/shared/events';
import type { Chat } from '@norv/shared/records/chat';
import type { AppState } from '@norv/shared/records/state';
import { byId } from '../client/lookup.ts';
import { currentRoute } from '../client/router.ts';
import { isDirectMessage } from '../client/rules/chats.ts';
import { selectChat } from '../client/selectors.ts';
import { getAppState } from '../client/store.ts';
import { toast } from '../ui/layers/toast.tsx';

/** A listener for `onServerEvent`: says why the open chat closes, for example while the person is writing in it. */
export function showRemovalNotice(event: ServerEvent): void {
  const state = getAppState();
  const { section, id } = currentRoute();
  const chat = section === 'chats' ? selectChat(state, id) : undefined;
  const text = state.app && chat && removalText(state.app, chat, event);
  if (text) toast(text);
}

/** Returns why an event closes the chat. Null if it doesn't, or if the person has just confirmed it. */
export function removalText({ me, agents }: AppState, chat: Chat, event: ServerEvent): string | null {
  if (event.type === 'agent.removed') {
    if (chat.type !== 'direct' || chat.agentId !== event.agentId) return null;
    const name = byId(agents, event.agentId)?.name ?? chat.title;
    return event.hidden ? `${name} ist jetzt privat.` : `${name} wurde gelöscht.`;
  }
  if (event.type !== 'chat.removed' || event.chatId !== chat.id) return null;
  if (!chat.group || isDirectMessage(chat)) return null;
  if (event.userId) return `Du bist nicht mehr in der Runde „${chat.title}“.`;
  const isOwn = chat.group.people.some(({ userId, role }) => userId === me?.userId && role === 'owner');
  return isOwn ? null : `Die Runde „${chat.title}“ wurde gelöscht.`;
}
