import type { SeenMarkers } from '../messages/seen.ts';
import type { Chat } from '../records/chat.ts';
import type { Message } from '../records/message.ts';
import type { Timestamp } from '../records/timestamp.ts';
import type { WishMark } from '../wishes.ts';
import type { Done } from './answers.ts';

/** Chats and their messages, and the conversations with the CEO. */
export interface ChatRoutes {
  /** Returns messages, oldest first. Without a query these are the first 500 of the chat. */
  'GET /api/chats/:id/messages': { query: MessagePage; answer: Message[] };
  /**
   * In a round, `threadId` is the message to whose thread the new one belongs. With `messageId`,
   * "msg_" and 16 hexadecimal digits, the request can be repeated: a message that is stored already is only returned.
   */
  'POST /api/chats/:id/messages': {
    body: NewMessage;
    answer: Message;
  };
  /** Marks what the person has looked at. Markers only move forward, so the request can be repeated. */
  'POST /api/seen': { body: { seen: SeenMarkers }; answer: Done };
  /** Tells the other people in a round that the person is writing, or has stopped. */
  'POST /api/chats/:id/typing': { body: { on: boolean }; answer: Done };
  /** Creates a round from a chat with one agent, with `agentId` as a further member. */
  'POST /api/chats/:id/round': { body: { agentId: string }; answer: Chat };
  /** Stops the chat's current answer and its running tasks. `stopped` is false if there was nothing to stop. */
  'POST /api/chats/:id/stop': { answer: { stopped: boolean } };
  'DELETE /api/chats/:id': { answer: DeletedChat };
  /** Lists the work that would end if the chat were deleted. */
  'GET /api/chats/:id/losses': { answer: Losses };

  /** Renames, pins or archives a conversation with the CEO. */
  'PATCH /api/chats/:id': { body: CeoChatChanges; answer: Chat };
  /** Opens a new conversation, or returns one that is still empty. */
  'POST /api/ceo/chats': { answer: Chat };
  'GET /api/ceo/chats/search': { query: { q: string }; answer: ChatHit[] };
}

export interface NewMessage {
  text: string;
  attachments?: string[] | undefined;
  threadId?: string | undefined;
  messageId?: string;
  /** The messages of the cards whose decisions are still on their way. The new message leaves these cards open. */
  deciding?: string[] | undefined;
  wish?: WishMark;
}

/** Selects the newest `last` messages of a chat or, with `before`, the `last` ones right before that message. */
export interface MessagePage {
  last?: number;
  before?: string;
}

export interface CeoChatChanges {
  topic?: string;
  pinned?: boolean;
  archived?: boolean;
}

/** The things that would end with a deletion, a removal or an archived project, those of other people included. */
export interface Losses {
  /** The things that end for good. */
  ends: Loss[];
  /** The things that pause, and can go on later. */
  pauses: Loss[];
}

/** The things of one kind that end or pause, such as all routines. */
export interface Loss {
  kind: LossKind;
  count: number;
  /** The names of some things that the asking person may see, in quotation marks and with their times. */
  names: string[];
}

/**
 * The kinds of things that end or pause. A `work-round` pursues its goal without people. `approved` are actions that a
 * person has approved and the agent hasn't carried out, and `undecided` are actions that wait for an approval. `order`
 * are calls of live pages that wait for their agent, and `page-rule` are rules of such pages that fire by themselves.
 * An `answer` is one that an agent writes now or next. A `used-page` has a webhook or a read-only link. A `page-link`
 * is a page that stays and loses links. A `folder` is a project's folder on a device, which is no longer synced.
 */
export type LossKind =
  | 'task'
  | 'mission'
  | 'promise'
  | 'routine'
  | 'work-round'
  | 'approved'
  | 'undecided'
  | 'order'
  | 'answer'
  | 'page'
  | 'used-page'
  | 'page-link'
  | 'page-rule'
  | 'folder';

export interface DeletedChat {
  ok: true;
  /** The new chat if the person would otherwise have none with this agent, or no conversation with the CEO. */
  replacement: Chat | null;
}

/** A conversation that matches a search, with its newest matching message. */
export interface ChatHit {
  chatId: string;
  snippet: string;
  created: Timestamp;
}
