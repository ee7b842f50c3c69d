import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import { isDirectMessage } from '../../client/rules/chats.ts';
import type { ModeratorLines } from './moderator-lines.ts';
import type { Panels } from './panels.ts';

/**
 * The kinds of chats, in this order: with the reception, with the CEO, with one agent, a round, and a direct message
 * between two people.
 */
export type ChatKind = 'main' | 'ceo' | 'direct' | 'round' | 'dm';

/** The open chat with the data that header and panels share. */
export interface OpenChat {
  chat: Chat;
  kind: ChatKind;
  agent: Agent | undefined;
  project: Project | undefined;
  panels: Panels;
  moderatorLines: ModeratorLines;
}

export function chatKind(chat: Chat): ChatKind {
  if (chat.type === 'norv') return chat.agentId ? 'ceo' : 'main';
  if (chat.type === 'direct') return 'direct';
  return isDirectMessage(chat) ? 'dm' : 'round';
}
