import { RECEPTION_NAME } from '@norv/shared/reception';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { chatDisplayName, isDirectMessage, isMainChat } from '../../client/chats.ts';
import type { SuggestionChip } from '../../client/suggestions.ts';

export interface ComposerPlace {
  chat: Chat;
  agent?: Agent | undefined;
  threadId?: string | undefined;
  myId: string;
  /** Nobody has written here yet. */
  empty: boolean;
}

/** What stands in the empty field. */
export function placeholderOf({ chat, agent, threadId, myId, empty }: ComposerPlace): string {
  if (chat.type === 'norv') {
    return empty
      ? 'Erzähl von deinem Unternehmen, beschreib ein Team oder häng ein PDF an …'
      : 'Antworten oder nachhaken …';
  }
  if (isDirectMessage(chat)) {
    return threadId ? 'Im Thread antworten' : `Nachricht an ${chatDisplayName(chat, myId)}`;
  }
  if (chat.type === 'group') {
    return threadId ? 'Im Thread antworten — oder @jemand' : 'An alle — oder @jemand';
  }
  return `Nachricht oder Aufgabe an ${agent?.name ?? chat.title}…`;
}

/** What the keys do. */
export function hintOf({ type }: Chat): string {
  const more = { norv: '', group: ' · @ spricht jemanden an', direct: ' · /stopp hält alles an' };
  return `Senden (↵) · ⇧↵ neue Zeile${more[type]}`;
}

/** Who hears a voice memo. */
export function recipientOf({ chat, agent, myId }: ComposerPlace): string {
  if (isMainChat(chat)) return RECEPTION_NAME;
  if (isDirectMessage(chat)) return chatDisplayName(chat, myId);
  return chat.type === 'group' ? 'die Runde' : (agent?.name ?? chat.title);
}

/** What a conversation with the CEO could begin with. */
export const CEO_CHAT_SUGGESTIONS: readonly string[] = [
  'Hilf mir, mein Unternehmen mit Agenten aufzustellen',
  'Was kann ich in meinem Alltag automatisieren?',
  'Benenn alle Agenten mit ihrer Rolle vorne',
];

/** Whom the reception could find. */
export const MAIN_CHAT_SUGGESTIONS: readonly string[] = [
  'Jemand, der Rechnungen vorbereitet',
  'Recherche-Agent für Hosting-Anbieter',
  'Code-Reviewer für Pull Requests',
];

export function suggestionsOf(chat: Chat): SuggestionChip[] {
  const texts = isMainChat(chat) ? MAIN_CHAT_SUGGESTIONS : CEO_CHAT_SUGGESTIONS;
  return texts.map((text) => ({ label: text, text }));
}
