import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { theAgent } from '@norv/shared/text';
import { chatDisplayName, isDirectMessage, isMainChat } from '../../client/rules/chats.ts';
import type { SuggestionChip } from '../../client/rules/suggestions.ts';
import { keyNames } from '../../ui/keys.ts';

export interface ComposerPlace {
  chat: Chat;
  agent?: Agent | undefined;
  threadId?: string | undefined;
  myId: string;
  /** The chat has no messages yet. */
  empty: boolean;
  /** A mission asks on its card in this chat how to continue. */
  missionAsks?: boolean;
}

/** The placeholder of the text field. */
export function placeholderOf({ chat, agent, threadId, myId, empty, missionAsks }: ComposerPlace): string {
  if (chat.type === 'norv') {
    if (missionAsks) return 'Nachricht an den CEO — die Frage beantwortest du auf der Karte';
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
  return `Nachricht oder Aufgabe an ${theAgent(agent?.name ?? chat.title, 'accusative')}…`;
}

/** The hint about keys and commands under the text field. */
export function hintOf({ type }: Chat): string {
  const more = { norv: '', group: ' · @ spricht jemanden an', direct: ' · /stopp hält die Antwort an' };
  return `Senden (↵) · ${keyNames('⇧↵')} neue Zeile${more[type]}`;
}

/** The name of the person or agent who gets a voice memo, for the recording bar. */
export function recipientOf({ chat, agent, myId }: ComposerPlace): string {
  if (isMainChat(chat)) return RECEPTION_NAME;
  if (isDirectMessage(chat)) return chatDisplayName(chat, myId);
  return chat.type === 'group' ? 'die Runde' : theAgent(agent?.name ?? chat.title, 'accusative');
}

/** Suggested first messages to the CEO. */
const CEO_CHAT_SUGGESTIONS: readonly string[] = [
  'Hilf mir, mein Unternehmen mit Agenten aufzustellen',
  'Was kann ich in meinem Alltag automatisieren?',
  'Benenn alle Agenten mit ihrer Rolle vorne',
];

/** Suggested first messages to the reception, each describing an agent to create. */
const MAIN_CHAT_SUGGESTIONS: readonly string[] = [
  'Jemand, der Rechnungen vorbereitet',
  'Recherche-Agent für Hosting-Anbieter',
  'Code-Reviewer für Pull Requests',
];

export function suggestionsOf(chat: Chat): SuggestionChip[] {
  const texts = isMainChat(chat) ? MAIN_CHAT_SUGGESTIONS : CEO_CHAT_SUGGESTIONS;
  return texts.map((text) => ({ label: text, text }));
}
