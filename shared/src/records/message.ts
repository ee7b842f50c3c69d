import type { Harness } from './agent.ts';
import type { Card } from './cards.ts';
import type { RecalledMemory } from './memory.ts';
import type { Timestamp } from './timestamp.ts';

export const AUTHORS = ['human', 'agent', 'system'] as const;
export type Author = (typeof AUTHORS)[number];

export const MESSAGE_STATUSES = ['streaming', 'done', 'error', 'cancelled'] as const;
export type MessageStatus = (typeof MESSAGE_STATUSES)[number];

export interface Message {
  id: string;
  chatId: string;
  author: Author;
  /** Also set on system lines about an agent. */
  agentId: string | null;
  taskId: string | null;
  /** Markdown; empty for a pure card. */
  text: string;
  card: Card | null;
  status: MessageStatus;
  runId: string | null;
  /** Booked costs and tokens of its run; null where nothing is booked. */
  costEur: number | null;
  tokens: number | null;
  created: Timestamp;
  /** Oldest first. */
  attachments?: Attachment[];
  /** Memories that went into this answer. */
  recalled?: RecalledMemory[];
  /** The part of `tokens` read from and written into the prompt cache; both or none. */
  cacheRead?: number;
  cacheWrite?: number;
  /** What the answer ran on. */
  harness?: Harness;
  /** Only in clients while streaming: what the agent is doing right now. */
  activity?: string;
  /** In rounds: a reply in the thread of this message. */
  threadId?: string;
  /** Only for messages of people. */
  userId?: string;
  /** In rounds: agents and people that the message mentions; the older "human" is the round's owner. */
  mentions?: string[];
  /** Only in events of card messages in rounds: the people the card is addressed to. */
  to?: string[];
  /** Who reacted, by emoji. */
  reactions?: Record<string, string[]>;
}

export const ATTACHMENT_KINDS = ['file', 'image', 'voice'] as const;
export type AttachmentKind = (typeof ATTACHMENT_KINDS)[number];

/** A file, image or voice memo, uploaded before the message is sent. */
export interface Attachment {
  id: string;
  chatId: string;
  /** Null until the message is sent. */
  messageId: string | null;
  name: string;
  /** Lower case, without parameters. */
  mime: string;
  size: number;
  kind: AttachmentKind;
  /** The next four only for voice memos. */
  durationMs: number | null;
  transcript: string | null;
  /** "missing": no speech key is there. */
  transcriptStatus: 'ok' | 'missing' | 'error' | null;
  transcriptHint: string | null;
  created: Timestamp;
}
