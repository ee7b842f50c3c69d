import type { ServerEvent } from '@norv/shared/events';
import { draftOf } from '../draft.ts';
import { newestFirst } from '../lookup.ts';
import { openChat } from '../open-chat.ts';
import { recording } from '../recording.ts';
import { navigate, parseRoute, type Route, type Section } from '../router.ts';
import { selectChat } from '../selectors.ts';
import type { ClientState } from '../store.ts';

/** Gives the person time to read the handover card before the new chat opens. */
const HANDOFF_MS = 900;

/**
 * Navigates to another page when an event removes or hands over the open one. `state` is the state before the event.
 */
export function navigateAfterEvent(state: ClientState, event: ServerEvent): void {
  switch (event.type) {
    case 'message.new': {
      const { card, chatId } = event.message;
      if (card?.type !== 'handoff' || card.direction !== 'outgoing' || !isOpen('chats', chatId)) return;
      setTimeout(() => {
        // People who are speaking or writing stay, or the rest of their words would go to the new chat.
        const isBusy = recording.get() || draftOf(chatId) !== '';
        if (!isBusy && isOpen('chats', chatId)) openChat(card.chatId);
      }, HANDOFF_MS);
      return;
    }
    case 'chat.removed': {
      if (!isOpen('chats', event.chatId)) return;
      const target = afterChat(state, event.chatId, event.replacement);
      // Navigates only after the store has removed the chat.
      setTimeout(() => {
        if (isOpen('chats', event.chatId)) navigate(target);
      });
      return;
    }
    case 'agent.removed':
      if (isOpen('agents', event.agentId)) navigate({ section: 'agents' });
      else if (isChatWith(state, event.agentId)) navigate({ section: 'chats' });
      return;
    case 'project.removed':
      if (event.projectIds.some((id) => isOpen('projects', id))) navigate({ section: 'projects' });
  }
}

/**
 * Returns the page to show instead of a removed chat: its replacement, the latest other chat of the project, or the
 * project.
 */
function afterChat(state: ClientState, chatId: string, replacement: string | null): Route {
  if (replacement) return { section: 'chats', id: replacement };
  const projectId = selectChat(state, chatId)?.projectId;
  if (!projectId) return { section: 'chats' };
  const others = (state.app?.chats ?? []).filter(
    (chat) => chat.projectId === projectId && chat.id !== chatId,
  );
  const latest = others.sort((a, b) => newestFirst(a.updated, b.updated))[0];
  return latest ? { section: 'chats', id: latest.id } : { section: 'projects', id: projectId };
}

/** Whether the person's chat with this agent is open. */
function isChatWith(state: ClientState, agentId: string): boolean {
  const { section, id } = parseRoute();
  return section === 'chats' && selectChat(state, id)?.agentId === agentId;
}

function isOpen(section: Section, id: string): boolean {
  const route = parseRoute();
  return route.section === section && route.id === id;
}
