import type { CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { startOfDay } from '../../client/format.ts';
import { MESSAGE_MERGE_WINDOW_MS } from '../../client/rules/chats.ts';

/** A message with its layout in the list. */
export interface MessageRow {
  message: Message;
  /** The first message of its day, which gets a heading. */
  newDay: boolean;
  /** The "Neu" marker stands before this message. */
  firstNew: boolean;
  /** The message belongs to the same block as the one before it, and so shows no figure and no name. */
  continues: boolean;
  /** True for the start of the last block that is not by a person. Its figure shows the agent's current activity. */
  live: boolean;
  /** "line" is a row with a name, used where several people talk. */
  layout: 'line' | 'bubble';
}

export interface ListKind {
  /** Several people take part in the chat. */
  multiPerson: boolean;
  /** Messages may be by any member, so comparing authors needs their ids and not only `author`. */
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

/** Computes the layout of all messages, which must be sorted with the oldest first. */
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

// Cached, because the whole list is laid out with every frame while an answer streams in.
const days = new WeakMap<Message, number>();

function dayOf(message: Message): number {
  const known = days.get(message);
  if (known !== undefined) return known;
  const day = startOfDay(Date.parse(message.created)).getTime();
  days.set(message, day);
  return day;
}
