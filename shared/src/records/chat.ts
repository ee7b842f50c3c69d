import type { Author } from './message.ts';
import type { GroupInfo } from './round.ts';
import type { Timestamp } from './timestamp.ts';

/**
 * The types of chats: "norv" with the CEO or the reception, "direct" of one person with one agent, and "group" for a
 * round.
 */
const CHAT_TYPES = ['norv', 'direct', 'group'] as const;
export type ChatType = (typeof CHAT_TYPES)[number];

/** Special chats: the weekly check, which the CEO starts, and direct messages between two people. */
export type ChatPurpose = 'weekly' | 'dm';

/** A line of the system that people have to read. */
export interface ChatNotice {
  /** The id of the message that contains the line. */
  id: string;
  text: string;
  created: Timestamp;
}

/** Preview of the last conversation message, or of a later notice by the system. */
export interface LastMessage {
  text: string;
  author: Author;
  created: Timestamp;
  /** Only in rounds: the agent that wrote the message. For a person, `userId` is set. */
  agentId?: string | null;
  userId?: string | null;
}

export interface Chat {
  id: string;
  workspaceId: string;
  type: ChatType;
  title: string;
  /** The agent of a direct chat, or the CEO in a conversation with the CEO. */
  agentId: string | null;
  /** The chat's project. Null means "Ohne Projekt". */
  projectId?: string | null;
  /** The topic, derived from the first message. */
  topic?: string | null;
  /** Whether an agent is currently answering in this chat. */
  running?: boolean;
  /** Whether the chat is pinned. This field and `archived` exist only for the type "norv". */
  pinned?: boolean;
  archived?: Timestamp | null;
  /** Always present for the type "norv". For rounds it is only present if it is "dm". */
  purpose?: ChatPurpose | null;
  /** The person to whom the chat belongs. Older daemons leave it out, which means the owner. */
  userId?: string;
  created: Timestamp;
  /** The time of the last activity. */
  updated: Timestamp;
  lastMessage?: LastMessage | null;
  /**
   * The newest notices, the latest first: system lines that say what went wrong or won't come in time. Missing if there
   * are none, or if the chat's person has seen them; in a round, each page leaves out the seen notices. Notices of a
   * wait end with the wait. Notices about a task are left out, because the task itself shows its state.
   */
  notices?: ChatNotice[];
  /** The number of unread messages. The daemon never sends it, because clients count these themselves. */
  unread?: number;
  /** Only for type "group". */
  group?: GroupInfo;
  /**
   * The chat's department. Only the snapshot contains it, and clients calculate it again when an agent or project
   * moves.
   */
  departmentId?: string | null;
}
