import { isRecord, parseJson } from '@norv/shared/json';
import { OWNER_ID } from '@norv/shared/people';
import type { Harness } from '@norv/shared/records/agent';
import type { Card } from '@norv/shared/records/cards';
import type { RecalledMemory } from '@norv/shared/records/memory';
import type { Attachment, Author, Message, MessageStatus } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { mapTexts } from '#base/masking.ts';
import { arrayStatement, type SqlParams, statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { attachmentsOf } from './attachments.ts';
import { isOwnWord } from './card-own-words.ts';
import { CARD_IS_OPEN, CARD_TASK, cardField } from './card-sql.ts';
import { id, now } from './core.ts';
import type { Store } from './index.ts';
import { IN_ROUNDS } from './people.ts';
import { changeRow } from './rows.ts';

export interface NewMessage {
  chatId: string;
  author: Author;
  agentId?: string | null;
  taskId?: string | null;
  text?: string;
  card?: Card | null;
  /** "done" when missing. */
  status?: MessageStatus;
  runId?: string | null;
  threadId?: string | null;
  /** The writing person; the chat's when missing. Ignored for agents and the system. */
  userId?: string | null;
}

/** What is missing stays as it is. */
export interface MessagePatch {
  text?: string;
  status?: MessageStatus;
  card?: Card | null;
  runId?: string | null;
  recalled?: readonly RecalledMemory[] | null;
}

/** Who said what. */
export interface Said extends Pick<Message, 'author' | 'agentId' | 'text' | 'attachments'> {
  userId: string | null;
}

/**
 * The history of all chats. Messages with equal times are ordered by their insertion. Chats are read here
 * whatever their state: whether somebody may see one is for the caller to ask.
 */
export const messages = {
  /** One page, oldest first: the beginning of the chat, or with `latest` its end, or what comes before a message. */
  messages(this: Store, chat: string, limit = 500, latest = false, beforeId?: string | null): Message[] {
    if (!latest) return page(this, 'm.chat_id = ?', 'ASC', chat, limit);
    if (!beforeId) return page(this, 'm.chat_id = ?', 'DESC', chat, limit);
    const at = cursor(this, chat, beforeId);
    if (!at) return [];
    return page(this, 'm.chat_id = ? AND (m.created, m.rowid) < (?, ?)', 'DESC', chat, ...at, limit);
  },

  /**
   * The newest messages that people wrote, up to and including `untilId`, oldest first. Counts from the end of the
   * chat when that message is not in it.
   */
  humanMessages(this: Store, chat: string, limit: number, untilId: string | null): Message[] {
    const byPeople = "m.chat_id = ? AND m.author = 'human'";
    const at = untilId ? cursor(this, chat, untilId) : null;
    if (!at) return page(this, byPeople, 'DESC', chat, limit);
    return page(this, `${byPeople} AND (m.created, m.rowid) <= (?, ?)`, 'DESC', chat, ...at, limit);
  },

  /** The newest messages after a known one, oldest first. When it isn't known, the newest of the chat. */
  messagesAfter(this: Store, chat: string, afterId: string | null, limit = 60): Message[] {
    const at = afterId ? cursor(this, chat, afterId) : null;
    if (!at) return page(this, 'm.chat_id = ?', 'DESC', chat, limit);
    return page(this, 'm.chat_id = ? AND (m.created, m.rowid) > (?, ?)', 'DESC', chat, ...at, limit);
  },

  /** The next messages after a known one, oldest first; without one the beginning of the chat. */
  messagesFrom(this: Store, chat: string, afterId: string | null, limit: number): Message[] {
    const at = afterId ? cursor(this, chat, afterId) : null;
    if (!at) return page(this, 'm.chat_id = ?', 'ASC', chat, limit);
    return page(this, 'm.chat_id = ? AND (m.created, m.rowid) > (?, ?)', 'ASC', chat, ...at, limit);
  },

  /** The ids of all messages with a card since then, oldest first, without the records of calls. */
  cardMessagesSince(this: Store, chat: string, since: Timestamp): string[] {
    return statement<{ id: string }>(
      this.db,
      `SELECT id FROM messages WHERE chat_id = ? AND created >= ? AND ${cardField('type')} <> 'call'
       ORDER BY created, rowid`,
    )
      .all(chat, since)
      .map(({ id }) => id);
  },

  message(this: Store, message: string): Message | null {
    const row = arrayStatement<MessageRow>(this.db, `${MESSAGE_SELECT} WHERE m.id = ?`).get(message);
    return row ? toMessage(row, this.attachmentsForMessage(message)) : null;
  },

  /**
   * Appends a message, and the chat rises in the lists. What a person writes is kept as typed; texts of agents
   * and of the system, and all cards, lose vault values and the signatures of the daemon's own links.
   */
  addMessage(this: Store, values: NewMessage): Message {
    const { chatId, author, taskId = null } = values;
    const byPerson = author === 'human';
    const maskFor = byPerson ? '' : this.maskUser({ taskId, chatId });
    const text = values.text ?? '';
    const messageId = id('msg');
    const time = now();
    tx(this.db, () => {
      const created = placeInChat(this, chatId, time);
      statement(
        this.db,
        `INSERT INTO messages (id, chat_id, author, agent_id, task_id, text, card, status, run_id, thread_id,
           user_id, created)
         VALUES (@messageId, @chatId, @author, @agentId, @taskId, @text, @card, @status, @runId, @threadId,
           @userId, @created)`,
      ).run({
        messageId,
        chatId,
        author,
        agentId: values.agentId ?? null,
        taskId,
        text: byPerson ? text : cleanText(this, text, maskFor),
        card: values.card ? cardJson(this, values.card, maskFor) : null,
        status: values.status ?? 'done',
        runId: values.runId ?? null,
        threadId: values.threadId ?? null,
        userId: byPerson ? (values.userId ?? this.chatOwner(chatId)) : null,
        created,
      });
      statement(this.db, 'UPDATE chats SET updated = ? WHERE id = ?').run(time, chatId);
    });
    const message = this.message(messageId);
    if (!message) throw new Error('The new message is missing');
    return message;
  },

  /** The chat keeps its place in the lists. Null when there is no such message. */
  updateMessage(this: Store, message: string, patch: MessagePatch): Message | null {
    const row = statement<{ author: Author; chatId: string; taskId: string | null }>(
      this.db,
      'SELECT author, chat_id AS chatId, task_id AS taskId FROM messages WHERE id = ?',
    ).get(message);
    if (!row) return null;

    const { text, card, recalled } = patch;
    changeRow(this.db, 'messages', message, {
      recalled: recalled && (recalled.length > 0 ? JSON.stringify(recalled) : null),
      text: text === undefined || row.author === 'human' ? text : cleanText(this, text, this.maskUser(row)),
      status: patch.status,
      card: card && cardJson(this, card, this.maskUser(row)),
      run_id: patch.runId,
    });
    return this.message(message);
  },

  /** The text so far of an answer that is being written. Runs often, and reads nothing back. */
  saveStreamedText(this: Store, message: string, chat: string, text: string): void {
    statement(this.db, "UPDATE messages SET text = ? WHERE id = ? AND status = 'streaming'").run(
      cleanText(this, text, this.maskUser({ chatId: chat })),
      message,
    );
  },

  /**
   * What was last said in a chat, oldest first: no cards and nothing empty. It is looked for among the newest messages,
   * `window` of them, or those before `beforeId` where that is one of this chat.
   */
  lastSaid(this: Store, chat: string, limit: number, window: number, beforeId: string | null): Said[] {
    const at = beforeId ? cursor(this, chat, beforeId) : null;
    const rows = statement<Said & { id: string }>(
      this.db,
      `SELECT m.id, m.author, m.agent_id AS agentId, m.user_id AS userId, m.text
       FROM (
         SELECT created, rowid AS place FROM messages WHERE chat_id = ? ${at ? 'AND (created, rowid) < (?, ?)' : ''}
         ORDER BY created DESC, rowid DESC LIMIT ?
       ) newest CROSS JOIN messages m ON m.rowid = newest.place
       WHERE ${cardField('type')} IS NULL
         AND (trim(m.text, char(9, 10, 13, 32)) <> '' OR EXISTS (SELECT 1 FROM attachments WHERE message_id = m.id))
       ORDER BY newest.created DESC, newest.place DESC LIMIT ?`,
    ).all(chat, ...(at ?? []), window, limit);
    const attachments = attachmentsOf(
      this,
      rows.map(({ id }) => id),
    );
    return rows.reverse().map(({ id, ...said }) => ({ ...said, attachments: attachments.get(id) }));
  },

  /** What a person wrote last, unless more than some hundred other messages came after it. */
  newestHumanMessage(this: Store, chat: string): string | null {
    return (
      valueStatement<string>(
        this.db,
        `SELECT id FROM (
           SELECT id, author FROM messages WHERE chat_id = ? ORDER BY created DESC, rowid DESC LIMIT 500
         ) WHERE author = 'human' LIMIT 1`,
      ).get(chat) ?? null
    );
  },

  /** Adds the person's reaction, or takes it back. */
  toggleReaction(this: Store, message: string, person: string, emoji: string): Message | null {
    const before = this.message(message);
    if (!before) return null;
    // Clients choose the emoji: in a map no text means anything special.
    const reactions = new Map(Object.entries(before.reactions ?? {}));
    const people = reactions.get(emoji) ?? [];
    const changed = people.includes(person) ? people.filter((one) => one !== person) : [...people, person];
    if (changed.length > 0) reactions.set(emoji, changed);
    else reactions.delete(emoji);
    statement(this.db, 'UPDATE messages SET reactions = ? WHERE id = ?').run(
      reactions.size > 0 ? JSON.stringify(Object.fromEntries(reactions)) : null,
      message,
    );
    return this.message(message);
  },

  /**
   * The cards that wait for somebody, newest first and without attachments, in the chats a person sees or in
   * all. In a round `addressees` tells whom each of them needs. Pass the `type` if only one is needed: agents can
   * fill cards with long texts, and reading them all takes time.
   */
  openCards(this: Store, person: string | null, type?: Card['type']): Message[] {
    const [isWanted, types] = type ? [`AND ${cardField('type')} = ?`, [type]] : ['', []];
    if (person === null) return openCards(this, isWanted, ...types);
    const isSeen = `AND (c.user_id = ? OR c.id IN ${IN_ROUNDS})`;
    return openCards(this, `${isWanted} ${isSeen}`, ...types, person, person);
  },

  /** The cards that a task waits for. A result to look at or a proposal to remember something holds none. */
  openCardsForTask(this: Store, task: string): Message[] {
    return openCards(
      this,
      `AND ${CARD_TASK} = ? AND ${cardField('status')} = 'open' AND ${cardField('type')} <> 'setting'`,
      task,
    );
  },

  /** What belongs to a task, by time: its own messages, and what its person wrote in the chat to add to it. */
  messagesForTask(this: Store, task: string): Message[] {
    const own = page(this, `(m.task_id = ? OR ${CARD_TASK} = ?)`, 'ASC', task, task, NO_LIMIT);
    const known = new Set(own.map((message) => message.id));
    const inputs = valueStatement<string | null>(
      this.db,
      "SELECT input FROM steps WHERE task_id = ? AND tool = 'supplement' ORDER BY created, rowid",
    ).all(task);
    const added: Message[] = [];
    for (const input of inputs) {
      const reference = this.supplementRef(task, stepRefId('supplement', input));
      if (!reference || known.has(reference)) continue;
      known.add(reference);
      const message = this.message(reference);
      if (message) added.push(message);
    }
    if (added.length === 0) return own;
    return [...own, ...added].sort((a, b) => (a.created < b.created ? -1 : a.created > b.created ? 1 : 0));
  },

  /**
   * The message that a supplement of a task points to, if it may: one by the task's own person in the task's
   * own chat. People read it in the task, and agents learn from it.
   */
  supplementRef(this: Store, task: string | null, message: string | null): string | null {
    if (!task || !message) return null;
    const chat = this.taskChat(task);
    if (!chat) return null;
    const row = statement<{ person: string | null }>(
      this.db,
      "SELECT user_id AS person FROM messages WHERE id = ? AND chat_id = ? AND author = 'human'",
    ).get(message, chat);
    if (!row) return null;
    const writer = row.person || this.chatOwner(chat) || OWNER_ID;
    return writer === this.taskOwner(task) ? message : null;
  },
};

/** The message that a step of this tool points to with its stored input. */
export function stepRefId(tool: string, input: string | null): string | null {
  if (tool !== 'supplement') return null;
  const value = parseJson(input);
  const reference = isRecord(value) ? value.messageId : null;
  return typeof reference === 'string' && reference !== '' ? reference : null;
}

/** The columns of `MESSAGE_SELECT`, in their order. */
type MessageRow = [
  id: string,
  chatId: string,
  author: Author,
  agentId: string | null,
  taskId: string | null,
  text: string,
  card: string | null,
  status: MessageStatus,
  runId: string | null,
  created: Timestamp,
  recalled: string | null,
  mentions: string | null,
  threadId: string | null,
  userId: string | null,
  reactions: string | null,
  /** What its run ran on. */
  runtime: string | null,
  /** `Booked` as JSON; NULL where nothing can be booked. */
  booked: string | null,
];

type Booked = [
  eur: number | null,
  tokens: number | null,
  cacheRead: number | null,
  cacheWrite: number | null,
];

const BOOKED = 'json_array(sum(eur), sum(tokens_in + tokens_out), sum(cache_read), sum(cache_write))';

/** The message of a call has no run of its own: it carries the costs of all the call's turns. */
const MESSAGE_SELECT = `
  SELECT m.id, m.chat_id, m.author, m.agent_id, m.task_id, m.text, m.card, m.status, m.run_id, m.created,
    m.recalled, m.mentions, m.thread_id, m.user_id, m.reactions,
    CASE WHEN m.author <> 'human' THEN (SELECT runtime FROM runs WHERE id = m.run_id) END,
    CASE
      WHEN m.run_id IS NULL THEN (
        SELECT ${BOOKED} FROM calls
        JOIN call_runs ON call_runs.call_id = calls.id JOIN costs ON costs.run_id = call_runs.run_id
        WHERE calls.message_id = m.id
      )
      WHEN m.author <> 'human' THEN (SELECT ${BOOKED} FROM costs WHERE run_id = m.run_id)
    END
  FROM messages m`;

const RUNTIME_HARNESS: Partial<Record<string, Harness>> = {
  'claude-cli': 'claude',
  'codex-cli': 'codex',
  'grok-cli': 'grok',
};

/** Without attachments the record has no such member. */
function toMessage(row: MessageRow, attachments?: Attachment[]): Message {
  const [id, chatId, author, agentId, taskId, text, card, status, runId, created, ...more] = row;
  const [recalled, mentions, threadId, userId, reactions, runtime, booked] = more;
  const [costEur, tokens, cacheRead, cacheWrite]: Booked = booked
    ? JSON.parse(booked)
    : [null, null, null, null];
  const message: Message = {
    id,
    chatId,
    author,
    agentId,
    taskId,
    text,
    card: readCard(card),
    status,
    runId,
    costEur,
    tokens,
    created,
  };
  if (attachments?.length) message.attachments = attachments;
  const memories = parseJson(recalled);
  if (Array.isArray(memories)) message.recalled = memories;
  if (threadId) message.threadId = threadId;
  if (userId) message.userId = userId;
  if (mentions) {
    const names = parseJson(mentions);
    message.mentions = Array.isArray(names) ? names : [];
  }
  if (reactions) message.reactions = readReactions(reactions);
  if (cacheRead !== null || cacheWrite !== null) {
    message.cacheRead = cacheRead ?? 0;
    message.cacheWrite = cacheWrite ?? 0;
  }
  const harness = runtime && RUNTIME_HARNESS[runtime];
  if (harness) message.harness = harness;
  return message;
}

function readReactions(json: string): Record<string, string[]> {
  const reactions = parseJson(json);
  return isRecord(reactions) && Object.values(reactions).every(Array.isArray)
    ? (reactions as Record<string, string[]>)
    : {};
}

/** Cards of old releases may be no JSON: they show as none. */
function readCard(json: string | null): Card | null {
  const card = parseJson(json);
  return isRecord(card) && typeof card.type === 'string' ? (card as unknown as Card) : null;
}

/** In SQLite a negative limit is none. */
const NO_LIMIT = -1;

/** A page with attachments, oldest first, whichever end of the chat it was taken from. */
function page(store: Store, where: string, order: 'ASC' | 'DESC', ...params: SqlParams): Message[] {
  const rows = arrayStatement<MessageRow>(
    store.db,
    `${MESSAGE_SELECT} WHERE ${where} ORDER BY m.created ${order}, m.rowid ${order} LIMIT ?`,
  ).all(...params);
  if (order === 'DESC') rows.reverse();
  const attachments = attachmentsOf(
    store,
    rows.map(([message]) => message),
  );
  return rows.map((row) => toMessage(row, attachments.get(row[0])));
}

/** Times order a chat: after the clock was set back, a new message still has to come last. */
function placeInChat(store: Store, chat: string, time: Timestamp): Timestamp {
  const sql = 'SELECT max(created) FROM messages WHERE chat_id = ?';
  const newest = Date.parse(valueStatement<Timestamp | null>(store.db, sql).get(chat) ?? '');
  return newest > Date.parse(time) ? new Date(newest + 1).toISOString() : time;
}

/** Where a message stands in its chat. */
function cursor(store: Store, chat: string, message: string): [created: Timestamp, rowid: number] | null {
  const row = statement<{ created: Timestamp; rowid: number }>(
    store.db,
    'SELECT created, rowid FROM messages WHERE id = ? AND chat_id = ?',
  ).get(message, chat);
  return row ? [row.created, row.rowid] : null;
}

/**
 * Promises never wait for a person, and lists don't show deleted chats and those of archived agents. The joins
 * keep their order: there are few open cards, and many chats.
 */
function openCards(store: Store, condition: string, ...params: SqlParams): Message[] {
  return arrayStatement<MessageRow>(
    store.db,
    `${MESSAGE_SELECT} CROSS JOIN chats c ON c.id = m.chat_id LEFT JOIN agents a ON a.id = c.agent_id
     WHERE ${CARD_IS_OPEN} AND ${cardField('type')} <> 'commitment'
       AND c.deleted IS NULL AND a.archived IS NULL ${condition}
     ORDER BY m.created DESC, m.rowid DESC`,
  )
    .all(...params)
    .map((row) => toMessage(row));
}

function cleanText(store: Store, text: string, maskFor: string): string {
  return store.mask(store.redactSignature(text), maskFor);
}

function cardJson(store: Store, card: Card, maskFor: string): string {
  return JSON.stringify(
    mapTexts(card, (text, path) => (isOwnWord(card.type, path) ? text : cleanText(store, text, maskFor))),
  );
}
