import type { CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { MESSAGE_MERGE_WINDOW_MS } from '../../client/chats.ts';
import { startOfDay } from '../../client/format.ts';

/** How a message stands in its list. */
export interface MessageRow {
  message: Message;
  /** The first one of its day: a heading stands before it. */
  newDay: boolean;
  /** "Neu" stands before it. */
  firstNew: boolean;
  /** Belongs to the block of the message before it, and so needs no figure and no name. */
  continues: boolean;
  /** The last block that isn't a person's: its figure shows what the agent is doing now. */
  live: boolean;
  /** A line with a name where several people talk, else a bubble. */
  layout: 'line' | 'bubble';
}

export interface ListKind {
  /** More than one person reads along. */
  multiPerson: boolean;
  /** Messages may be by any member, so an author alone doesn't say who wrote one. */
  members: boolean;
  newFrom?: string | null | undefined;
}

/** Cards that belong to the round itself, not to the agent who caused them. */
const ROUND_CARDS: ReadonlySet<CardType> = new Set<CardType>([
  'group-note',
  'group-paused',
  'group-summary',
  'agent-created',
  'call',
  'handoff',
  'lesson',
]);

/** Lays out messages, oldest first, in one pass. */
export function layoutMessages(messages: readonly Message[], kind: ListKind): MessageRow[] {
  const rows: MessageRow[] = [];
  let live: MessageRow | undefined;
  let previous: Message | undefined;
  for (const message of messages) {
    const newDay = !previous || dayOf(previous) !== dayOf(message);
    const row: MessageRow = {
      message,
      newDay,
      firstNew: message.id === kind.newFrom,
      continues: previous !== undefined && !newDay && continues(previous, message, kind),
      live: false,
      layout: kind.multiPerson && isSpoken(message) ? 'line' : 'bubble',
    };
    if (message.author !== 'human' && !row.continues) live = row;
    rows.push(row);
    previous = message;
  }
  if (live) live.live = true;
  return rows;
}

function continues(previous: Message, message: Message, { multiPerson, members }: ListKind): boolean {
  if (previous.card || message.card || !sameAuthor(previous, message, members)) return false;
  if (!multiPerson) return true;
  return Math.abs(Date.parse(message.created) - Date.parse(previous.created)) <= MESSAGE_MERGE_WINDOW_MS;
}

function sameAuthor(one: Message, other: Message, members: boolean): boolean {
  if (one.author !== other.author) return false;
  return !members || (one.agentId === other.agentId && (one.userId ?? null) === (other.userId ?? null));
}

function isSpoken({ author, card }: Message): boolean {
  return author === 'human' || (author === 'agent' && !(card && ROUND_CARDS.has(card.type)));
}

// While an answer grows, the same two thousand messages are laid out with every frame.
const days = new WeakMap<Message, number>();

function dayOf(message: Message): number {
  const known = days.get(message);
  if (known !== undefined) return known;
  const day = startOfDay(Date.parse(message.created)).getTime();
  days.set(message, day);
  return day;
}
