import type { Author } from './message.ts';
import type { GroupInfo } from './round.ts';
import type { Timestamp } from './timestamp.ts';

/** A conversation with the CEO or the reception, one person with one agent, or a round. */
export const CHAT_TYPES = ['norv', 'direct', 'group'] as const;
export type ChatType = (typeof CHAT_TYPES)[number];

/** The weekly check, a conversation that the CEO starts, or a direct message between two people. */
export type ChatPurpose = 'weekly' | 'dm';

/** Preview of the last conversation message. */
export interface LastMessage {
  text: string;
  author: Author;
  created: Timestamp;
  /** Only in rounds: who wrote it. */
  agentId?: string | null;
  userId?: string | null;
}

export interface Chat {
  id: string;
  workspaceId: string;
  type: ChatType;
  title: string;
  /** The agent of a direct chat, the CEO in a conversation with him. */
  agentId: string | null;
  /** Null is "Ohne Projekt". */
  projectId?: string | null;
  /** What it is about, taken from the first message. */
  topic?: string | null;
  /** A short run of an agent is running in exactly this chat. */
  running?: boolean;
  /** Only for type "norv", as is `archived`. */
  pinned?: boolean;
  archived?: Timestamp | null;
  /** Always there for type "norv"; for rounds only when it is "dm". */
  purpose?: ChatPurpose | null;
  /** The person it belongs to; missing on older daemons, then the owner. */
  userId?: string;
  created: Timestamp;
  /** Last activity. */
  updated: Timestamp;
  lastMessage?: LastMessage | null;
  /** Never sent: clients count what is new for themselves. */
  unread?: number;
  /** Only for type "group". */
  group?: GroupInfo;
  /** Only in the snapshot; clients derive it anew when an agent or project moves. */
  departmentId?: string | null;
}
