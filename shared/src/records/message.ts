import type { Harness } from './agent.ts';
import type { Card } from './cards.ts';
import type { RecalledMemory } from './memory.ts';
import type { Timestamp } from './timestamp.ts';

const AUTHORS = ['human', 'agent', 'system'] as const;
export type Author = (typeof AUTHORS)[number];

const MESSAGE_STATUSES = ['streaming', 'done', 'error', 'cancelled'] as const;
export type MessageStatus = (typeof MESSAGE_STATUSES)[number];

export interface Message {
  id: string;
  chatId: string;
  author: Author;
  /** The agent that wrote the message, or that a system message is about. */
  agentId: string | null;
  taskId: string | null;
  /** The text as Markdown. Empty if the message only has a card. */
  text: string;
  card: Card | null;
  status: MessageStatus;
  runId: string | null;
  /** The recorded costs of its run, or null if none are recorded. The same applies to `tokens`. */
  costEur: number | null;
  tokens: number | null;
  created: Timestamp;
  /** When a person wrote the message, if it waited for a connection. `created` is the time of its arrival. */
  written?: Timestamp;
  /** The attachments, oldest first. */
  attachments?: Attachment[];
  /** The memories that were used for this answer. */
  recalled?: RecalledMemory[];
  /**
   * The number of `tokens` that were read from the prompt cache. `cacheWrite` is the number written to it. Either both
   * fields are present or none.
   */
  cacheRead?: number;
  cacheWrite?: number;
  /** The harness that produced the answer. */
  harness?: Harness;
  /** The answer is cancelled because the daemon was restarted while the agent was writing it, and does not go on. */
  cutByRestart?: true;
  /** Only while streaming, and never stored: what the agent is doing right now. */
  activity?: string;
  /** In rounds: the id of the message in whose thread this is a reply. */
  threadId?: string;
  /** The author of a person's message. */
  userId?: string;
  /** In rounds: agents and people that the message mentions; the older "human" is the round's owner. */
  mentions?: string[];
  /** Only in events of card messages in rounds: the people the card is addressed to. */
  to?: string[];
  /** The ids of the people who reacted, by emoji. */
  reactions?: Record<string, string[]>;
}

const ATTACHMENT_KINDS = ['file', 'image', 'voice'] as const;
export type AttachmentKind = (typeof ATTACHMENT_KINDS)[number];

/** A file, image or voice memo, uploaded before the message is sent. */
export interface Attachment {
  id: string;
  chatId: string;
  /** The message, or null until it is sent. */
  messageId: string | null;
  name: string;
  /** The media type in lower case, without parameters. */
  mime: string;
  size: number;
  kind: AttachmentKind;
  /** The length of a voice memo. This field and the next three exist only for voice memos. */
  durationMs: number | null;
  transcript: string | null;
  /** "missing" means that there is no key for speech recognition. */
  transcriptStatus: 'ok' | 'missing' | 'error' | null;
  transcriptHint: string | null;
  created: Timestamp;
}
