import { isRecord, parseJson, parseTexts } from '@norv/shared/json';
import type { Harness } from '@norv/shared/records/agent';
import type { Card } from '@norv/shared/records/cards';
import type { RecalledMemory } from '@norv/shared/records/memory';
import type { Attachment, Author, Message, MessageStatus } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { OWNER_ID } from '@norv/shared/team/people';
import { mapTexts } from '#base/masking.ts';
import { arrayStatement, type SqlParams, statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { attachmentsOf } from './attachments.ts';
import { CARD_IS_OPEN, CARD_TASK, cardField } from './card-sql.ts';
import { id, now, RESTARTED } from './core.ts';
import type { Store } from './index.ts';
import { IN_ROUNDS } from './people.ts';
import { changeRow } from './rows.ts';
import { isUnmaskedField } from './unmasked-card-fields.ts';
import type { Place } from './words.ts';

/**
 * Whether the lists show a notice until it is read, or only while a turn of the chat waits. A blocked task stands there
 * itself, so the notice about it only makes its chat count as new.
 */
type Notice = 'until-read' | 'while-waiting' | 'blocked-task';

export interface NewMessage {
  /** A new id when missing. */
  id?: string | undefined;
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
  /** The person who wrote the message; missing: the person of the chat. Ignored for agents and the system. */
  userId?: string | null;
  /** Marks a system line that people have to read. Only `tellPeople` in `services/announce.ts` sets it. */
  notice?: Notice;
}

/** Missing fields keep their values. */
export interface MessagePatch {
  text?: string;
  status?: MessageStatus;
  card?: Card | null;
  runId?: string | null;
  recalled?: readonly RecalledMemory[] | null;
}

/** The prefix of the key for the time of a message that waited for a connection. Its id follows. */
export const WRITTEN_KEY = 'written:';

/** How many refused messages a chat remembers. */
export const REFUSED_MAX = 50;

const NOTICE: Readonly<Record<Notice, number>> = { 'until-read': 1, 'while-waiting': 2, 'blocked-task': 3 };

/** A message as lists of recent conversation need it: time, author, text and attachments. */
export interface RecentMessage
  extends Pick<Message, 'author' | 'agentId' | 'text' | 'attachments' | 'created'> {
  userId: string | null;
}

/** Whether the message only shows an agent's file. Such messages follow the text that the agent has written with them. */
export function isAgentsFile({ author, text }: Pick<Message, 'author' | 'text'>): boolean {
  return author === 'agent' && text === '';
}

/**
 * Returns the key for the messages of a chat that a vendor has refused. With `harness`, the key for the messages that
 * agents on this harness do not read in a round any more.
 */
function refusedKey(chat: string, harness?: Harness): string {
  return `refused:${chat}${harness ? `:${harness}` : ''}`;
}

/**
 * The messages of all chats. Messages with the same time are sorted by insertion. These operations also read deleted
 * and private chats: the caller checks whether a person may see the chat.
 */
export const messages = {
  /**
   * Returns one page, oldest first: the beginning of the chat, with `latest` its end, or with `beforeId` the part
   * before that message.
   */
  messages(this: Store, chat: string, limit = 500, latest = false, beforeId?: string | null): Message[] {
    if (!latest) return page(this, 'm.chat_id = ?', 'ASC', chat, limit);
    if (!beforeId) return page(this, 'm.chat_id = ?', 'DESC', chat, limit);
    const at = this.placeOf(beforeId, chat);
    if (!at) return [];
    return page(this, 'm.chat_id = ? AND (m.created, m.rowid) < (?, ?)', 'DESC', chat, ...at, limit);
  },

  /**
   * The newest messages after `since` that agents wrote or people have to read, oldest first. Of tasks, only the results
   * that nobody has marked as seen.
   */
  newsSince(this: Store, chat: string, since: string, limit: number): Message[] {
    const isSaid = "m.task_id IS NULL AND m.text <> '' AND (m.author = 'agent' OR m.notice = 1)";
    const isResult = `${cardField('type')} = 'result' AND ${cardField('status')} = 'new'`;
    const isNews = `m.status <> 'streaming' AND (${isSaid} OR ${isResult})`;
    return page(this, `m.chat_id = ? AND m.created > ? AND ${isNews}`, 'DESC', chat, since, limit);
  },

  /**
   * The newest messages of people up to and including `untilId`, oldest first. If that message is not in the chat, the
   * newest of the whole chat.
   */
  humanMessages(this: Store, chat: string, limit: number, untilId: string | null): Message[] {
    const byPeople = "m.chat_id = ? AND m.author = 'human'";
    const at = untilId ? this.placeOf(untilId, chat) : null;
    if (!at) return page(this, byPeople, 'DESC', chat, limit);
    return page(this, `${byPeople} AND (m.created, m.rowid) <= (?, ?)`, 'DESC', chat, ...at, limit);
  },

  /**
   * Returns the words on which a message was written, for example one with a file: a person's own message, or else the
   * one that the agent was answering. That one has the time at which the agent's run was queued (`queued_ms`), however
   * many others wait behind it. After the decision of a card, it is the last one before that. Null if the agent was woken
   * or in a call: then its run has begun without an answer in the chat.
   */
  wordsBehind(this: Store, messageId: string): Message | null {
    const message = this.message(messageId);
    if (message?.author !== 'agent') return message;
    const { chatId, agentId, runId, created } = message;
    const run = statement<{ id: string; start: Timestamp; queued: number | null }>(
      this.db,
      `SELECT id, start, queued_ms AS queued FROM runs WHERE id = coalesce(@runId, (
         SELECT id FROM runs WHERE chat_id = @chatId AND kind = 'short' AND agent_id = @agentId AND start <= @created
         ORDER BY start DESC, rowid DESC LIMIT 1))`,
    ).get({ chatId, agentId, runId, created });
    const queued = run?.queued ? new Date(run.queued).toISOString() : null;
    if (run && run.id !== runId) {
      // The message of an answer is older than its run if that is the second attempt, for example on another harness.
      const sql = 'SELECT 1 FROM messages WHERE chat_id = ? AND created BETWEEN ? AND ? AND run_id = ?';
      const isAnswer = valueStatement<1>(this.db, sql).get(chatId, queued ?? run.start, created, run.id);
      if (!isAnswer) return null;
    }
    const asked = valueStatement<string>(
      this.db,
      `SELECT id FROM messages WHERE chat_id = ? AND author = 'human' AND task_id IS NULL AND created <= ?
       ORDER BY created DESC, rowid DESC LIMIT 1`,
    ).get(chatId, queued ?? created);
    return asked ? this.message(asked) : null;
  },

  /**
   * The newest messages after a known one, oldest first. If that message is not in the chat, the newest of the whole
   * chat.
   */
  messagesAfter(this: Store, chat: string, afterId: string | null, limit = 60): Message[] {
    const at = afterId ? this.placeOf(afterId, chat) : null;
    if (!at) return page(this, 'm.chat_id = ?', 'DESC', chat, limit);
    return page(this, 'm.chat_id = ? AND (m.created, m.rowid) > (?, ?)', 'DESC', chat, ...at, limit);
  },

  /** The newest messages of a thread after a known one, oldest first. Without a known one, also its first message. */
  threadAfter(this: Store, chat: string, thread: string, afterId: string | null, limit: number): Message[] {
    const inThread = '(m.id = ? OR m.thread_id = ?)';
    const at = afterId ? this.placeOf(afterId, chat) : null;
    if (!at) return page(this, inThread, 'DESC', thread, thread, limit);
    return page(this, `${inThread} AND (m.created, m.rowid) > (?, ?)`, 'DESC', thread, thread, ...at, limit);
  },

  /** The next messages after a known one, oldest first. Without a known one, those from the beginning of the chat. */
  messagesFrom(this: Store, chat: string, afterId: string | null, limit: number): Message[] {
    const at = afterId ? this.placeOf(afterId, chat) : null;
    if (!at) return page(this, 'm.chat_id = ?', 'ASC', chat, limit);
    return page(this, 'm.chat_id = ? AND (m.created, m.rowid) > (?, ?)', 'ASC', chat, ...at, limit);
  },

  /** The ids of all messages with a card since a time, oldest first, except the cards of voice calls. */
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
   * Appends a message and moves its chat up in the lists. Texts of people are stored as typed. Texts of agents and of
   * the system, and all cards, are stored without vault values and without signatures of the daemon's own links.
   */
  addMessage(this: Store, values: NewMessage): Message {
    const { chatId, author, taskId = null } = values;
    const byPerson = author === 'human';
    const maskFor = byPerson ? '' : this.maskUser({ taskId, chatId });
    const text = values.text ?? '';
    const messageId = values.id ?? id('msg');
    const time = now();
    tx(this.db, () => {
      const created = placeInChat(this, chatId, time);
      statement(
        this.db,
        `INSERT INTO messages (id, chat_id, author, agent_id, task_id, text, card, status, run_id, thread_id,
           user_id, created, notice)
         VALUES (@messageId, @chatId, @author, @agentId, @taskId, @text, @card, @status, @runId, @threadId,
           @userId, @created, @notice)`,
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
        notice: values.notice ? NOTICE[values.notice] : 0,
      });
      statement(this.db, 'UPDATE chats SET updated = ? WHERE id = ?').run(time, chatId);
    });
    const message = this.message(messageId);
    if (!message) throw new Error('The new message is missing');
    return message;
  },

  /** Changes a message without moving its chat in the lists. Null if the message does not exist. */
  updateMessage(this: Store, message: string, patch: MessagePatch): Message | null {
    const row = statement<{ author: Author; chatId: string; taskId: string | null }>(
      this.db,
      'SELECT author, chat_id AS chatId, task_id AS taskId FROM messages WHERE id = ?',
    ).get(message);
    if (!row) return null;

    const { text, card, recalled } = patch;
    tx(this.db, () => {
      changeRow(this.db, 'messages', message, {
        recalled: recalled && (recalled.length > 0 ? JSON.stringify(recalled) : null),
        text: text === undefined || row.author === 'human' ? text : cleanText(this, text, this.maskUser(row)),
        status: patch.status,
        card: card && cardJson(this, card, this.maskUser(row)),
        run_id: patch.runId,
      });
      // A card that is still open may only note how far a decision has got. The next attempt then finishes it.
      if (card && 'status' in card && card.status !== 'open') this.noteWish(message);
    });
    return this.message(message);
  },

  /** Moves a message to the end of its chat, and the chat up in the lists. Null if the message does not exist. */
  moveToEnd(this: Store, messageId: string): Message | null {
    const message = this.message(messageId);
    if (!message) return null;
    const { chatId } = message;
    const time = now();
    tx(this.db, () => {
      changeRow(this.db, 'messages', messageId, { created: placeInChat(this, chatId, time) });
      changeRow(this.db, 'chats', chatId, { updated: time });
    });
    return this.message(messageId);
  },

  /** Stores the text so far of a reply that is being streamed. Returns nothing, because it is called often. */
  saveStreamedText(this: Store, message: string, chat: string, text: string): void {
    statement(this.db, "UPDATE messages SET text = ? WHERE id = ? AND status = 'streaming'").run(
      cleanText(this, text, this.maskUser({ chatId: chat })),
      message,
    );
  },

  /**
   * The last conversation in a chat, oldest first, also by voice, without other cards and empty messages. Only the newest
   * `window` messages are searched, or with `beforeId` those before that message. `talkOnly` skips what was said in tasks
   * and by Norvd.
   */
  lastSaid(
    this: Store,
    chat: string,
    limit: number,
    window: number,
    beforeId: string | null,
    { talkOnly = false } = {},
  ): (RecentMessage & { id: string })[] {
    const at = beforeId ? this.placeOf(beforeId, chat) : null;
    const rows = statement<RecentMessage & { id: string }>(
      this.db,
      `SELECT m.id, m.author, m.agent_id AS agentId, m.user_id AS userId, m.text, m.created
       FROM (
         SELECT created, rowid AS place FROM messages WHERE chat_id = ? ${at ? 'AND (created, rowid) < (?, ?)' : ''}
         ${talkOnly ? "AND task_id IS NULL AND author <> 'system'" : ''}
         ORDER BY created DESC, rowid DESC LIMIT ${window}
       ) newest CROSS JOIN messages m ON m.rowid = newest.place
       WHERE (${cardField('type')} IS NULL OR ${cardField('type')} = 'call')
         AND (trim(m.text, char(9, 10, 13, 32)) <> '' OR EXISTS (SELECT 1 FROM attachments WHERE message_id = m.id))
       ORDER BY newest.created DESC, newest.place DESC LIMIT ${limit}`,
    ).all(chat, ...(at ?? []));
    const attachments = attachmentsOf(
      this,
      rows.map(({ id }) => id),
    );
    return rows.reverse().map((said) => ({ ...said, attachments: attachments.get(said.id) }));
  },

  /**
   * Returns the newest messages of people up to the message `lastId`, oldest first. They begin after the message
   * `answeredId`, or if that is null, after the agent's last complete message. Leaves out messages to other tasks than
   * that of `lastId`, if it has one, and messages whose answer was cut off halfway. An error or a report that follows a
   * message is no answer to it.
   */
  unansweredUntil(
    this: Store,
    chat: string,
    lastId: string,
    answeredId: string | null,
    limit: number,
  ): (RecentMessage & { id: string })[] {
    const end = this.placeOf(lastId, chat);
    if (!end) return [];
    const answered = answeredId && this.placeOf(answeredId, chat);
    const start = answered || this.placeOf(lastAnswer(this, chat, end) ?? '', chat) || ['', 0];
    const rows = statement<RecentMessage & { id: string }>(
      this.db,
      `SELECT id, author, agent_id AS agentId, user_id AS userId, text, created FROM messages m
       WHERE chat_id = ? AND (created, rowid) <= (?, ?) AND (created, rowid) > (?, ?)
         AND author = 'human' AND task_id IS (SELECT task_id FROM messages WHERE id = ?)
         AND (SELECT n.author = 'agent' AND n.status = 'cancelled' AND n.text <> '' FROM messages n
              WHERE n.chat_id = m.chat_id AND (n.created, n.rowid) > (m.created, m.rowid)
              ORDER BY n.created, n.rowid LIMIT 1) IS NOT 1
       ORDER BY created DESC, rowid DESC LIMIT ${limit}`,
    ).all(chat, ...end, ...start, lastId);
    const attachments = attachmentsOf(
      this,
      rows.map(({ id }) => id),
    );
    return rows.reverse().map((said) => ({ ...said, attachments: attachments.get(said.id) }));
  },

  /**
   * Returns the newest messages of people between an agent's answer before this one and its question, oldest first. No
   * agent has answered them: in rounds people also write to each other, and an agent may have been unable to start.
   * Leaves out messages that a vendor has refused.
   */
  writtenBefore(
    this: Store,
    question: Message,
    answerId: string,
    limit: number,
  ): (RecentMessage & { id: string })[] {
    const { id, chatId } = question;
    const answer = this.placeOf(answerId, chatId);
    const previousId = answer && lastAnswer(this, chatId, answer);
    // Nearly every question follows directly on the previous answer.
    if (previousId && previousId === directlyBefore(this, question)) return [];
    const others = new Set([id, ...this.refusedMessages(chatId)]);
    return this.unansweredUntil(chatId, id, previousId, limit + 1).filter((said) => !others.has(said.id));
  },

  /** The ids of the newest messages that a vendor has refused. It would refuse any prompt that quotes them, too. */
  refusedMessages(this: Store, chat: string, harness?: Harness): string[] {
    return parseTexts(this.readSetting(refusedKey(chat, harness))?.value);
  },

  /**
   * Leaves refused messages out of later excerpts of the chat. With `harness`, leaves them out of the prompts of a
   * round's agents on this harness instead.
   */
  leaveOutRefused(this: Store, chat: string, messageIds: readonly string[], harness?: Harness): void {
    const ids = [...this.refusedMessages(chat, harness), ...messageIds].slice(-REFUSED_MAX);
    this.writeSetting(refusedKey(chat, harness), JSON.stringify(ids));
  },

  /**
   * The newest message of a person among the chat's last 500 messages, except for those to tasks other than `taskId`.
   * Null if there is none. With `withQueued` as false, leaves out messages that will still get a turn of their own.
   */
  newestHumanMessage(
    this: Store,
    chat: string,
    taskId: string | null = null,
    { withQueued = true } = {},
  ): string | null {
    return (
      valueStatement<string>(
        this.db,
        `SELECT id FROM (
           SELECT id, author, task_id FROM messages WHERE chat_id = ? ORDER BY created DESC, rowid DESC LIMIT 500
         ) WHERE author = 'human' AND (task_id IS NULL OR task_id = ?)
           AND (? OR id NOT IN (SELECT ref FROM waiting_turns WHERE cause = 'message' AND reason IS NULL))
         LIMIT 1`,
      ).get(chat, taskId, Number(withQueued)) ?? null
    );
  },

  /** Adds the person's reaction, or removes it if it exists. */
  toggleReaction(this: Store, message: string, person: string, emoji: string): Message | null {
    const before = this.message(message);
    if (!before) return null;
    // Clients choose the text of the emoji. A map is safe with any key, such as `__proto__`.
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
   * The cards that wait for a decision, newest first and without attachments: those in chats that a person may see, or
   * all. In a round, `addressees` returns the people from whom a card needs the decision. Pass `type` if only one type
   * is needed, because agents can fill cards with long texts and reading all of them takes time.
   */
  openCards(this: Store, person: string | null, type?: Card['type']): Message[] {
    const [isWanted, types] = type ? [`AND ${cardField('type')} = ?`, [type]] : ['', []];
    if (person === null) return openCards(this, isWanted, ...types);
    const isSeen = `AND (c.user_id = ? OR c.id IN ${IN_ROUNDS})`;
    return openCards(this, `${isWanted} ${isSeen}`, ...types, person, person);
  },

  /** The cards that block a task. Results and proposals to change a setting don't. */
  openCardsForTask(this: Store, task: string): Message[] {
    return openCards(
      this,
      `AND ${CARD_TASK} = ? AND ${cardField('status')} = 'open' AND ${cardField('type')} <> 'setting'`,
      task,
    );
  },

  /** The messages of a task, oldest first: its own, and those in the chat with which its person supplemented it. */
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

  /** The agent's last words in a task, such as a question. Null if somebody or the system has written in it since. */
  lastWords(this: Store, task: string): string | null {
    const [last] = page(this, "m.task_id = ? AND m.text <> ''", 'DESC', task, 1);
    return last?.author === 'agent' ? last.text : null;
  },

  /**
   * The message to which a supplement of a task refers. Null unless the task's own person wrote it in the task's own
   * chat: people read it in the task, and agents learn from it.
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
    // The words of a requester who has left the round since stay part of the task.
    return writer === this.taskOwner(task) || writer === this.taskRequester(task) ? message : null;
  },
};

/** The id of the message to which a step of the tool `supplement` refers, from the step's stored input. */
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
  /** The runtime of the message's run. */
  runtime: string | null,
  /** The booked costs (`Booked`) as JSON; NULL if the message can have none. */
  booked: string | null,
  cutByRestart: 0 | 1,
  written: Timestamp | null,
];

type Booked = [
  eur: number | null,
  tokens: number | null,
  cacheRead: number | null,
  cacheWrite: number | null,
];

const BOOKED = 'json_array(sum(eur), sum(tokens_in + tokens_out), sum(cache_read), sum(cache_write))';

/**
 * Whether others see to an answer that a restart has cut off, so that nobody has to ask for it again: the message still
 * waits for its turn, no message has asked for the post in a round (a reminder or routine comes again or says why not),
 * or a card offers to continue the round.
 */
const GOES_ON = `(
  EXISTS (SELECT 1 FROM waiting_turns WHERE chat_id = m.chat_id AND answer_id = m.id AND begun IS NULL)
  OR EXISTS (SELECT 1 FROM group_cycles WHERE id = m.cycle_id AND start_message_id IS NULL)
  OR EXISTS (SELECT 1 FROM messages WHERE cycle_id = m.cycle_id AND ${cardField('type')} = 'group-paused'
    AND ${cardField('reason')} = 'restart'))`;

/**
 * The columns of a message. A voice call's message has no run of its own, and gets the costs of all the call's turns.
 */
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
    END,
    m.status = 'cancelled' AND EXISTS (SELECT 1 FROM runs WHERE id = m.run_id AND error = '${RESTARTED}')
      AND NOT ${GOES_ON},
    CASE WHEN m.author = 'human' THEN (SELECT value FROM heartbeat WHERE key = '${WRITTEN_KEY}' || m.id) END
  FROM messages m`;

const RUNTIME_HARNESS: Partial<Record<string, Harness>> = {
  'claude-cli': 'claude',
  'codex-cli': 'codex',
  'grok-cli': 'grok',
};

/** Converts a row. Without attachments, the record has no field for them. */
function toMessage(row: MessageRow, attachments?: Attachment[]): Message {
  const [id, chatId, author, agentId, taskId, text, card, status, runId, created, ...more] = row;
  const [recalled, mentions, threadId, userId, reactions, runtime, booked, cutByRestart, written] = more;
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
  if (cutByRestart) message.cutByRestart = true;
  if (written) message.written = written;
  return message;
}

function readReactions(json: string): Record<string, string[]> {
  const reactions = parseJson(json);
  return isRecord(reactions) && Object.values(reactions).every(Array.isArray)
    ? (reactions as Record<string, string[]>)
    : {};
}

/** Parses a stored card. Null for invalid JSON, which old releases may have stored. */
function readCard(json: string | null): Card | null {
  const card = parseJson(json);
  return isRecord(card) && typeof card.type === 'string' ? (card as unknown as Card) : null;
}

/** SQLite treats a negative limit as none. */
const NO_LIMIT = -1;

/**
 * Reads a page with attachments. The result is always oldest first; `order` only selects the end of the chat that is
 * read.
 */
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

/**
 * The time for a new message. Chats are sorted by time, so after the clock was set back, the new message still gets a
 * later time than the newest one.
 */
function placeInChat(store: Store, chat: string, time: Timestamp): Timestamp {
  const sql = 'SELECT max(created) FROM messages WHERE chat_id = ?';
  const newest = Date.parse(valueStatement<Timestamp | null>(store.db, sql).get(chat) ?? '');
  return newest > Date.parse(time) ? new Date(newest + 1).toISOString() : time;
}

/**
 * The id of the newest complete message of an agent before a place in the chat. Null if there is none. A task card counts
 * too, since some messages are answered by a task alone. In a round, the note that an agent passes is no answer.
 */
function lastAnswer(store: Store, chat: string, before: Place): string | null {
  const newest = valueStatement<string>(
    store.db,
    `SELECT id FROM messages
     WHERE chat_id = ? AND (created, rowid) < (?, ?)
       AND author = 'agent' AND status = 'done' AND ${cardField('type')} IS NOT 'group-note'
     ORDER BY created DESC, rowid DESC LIMIT 1`,
  );
  return newest.get(chat, ...before) ?? null;
}

function directlyBefore({ db }: Store, { id, chatId }: Message): string | null {
  const sql = `SELECT id FROM messages
     WHERE chat_id = ? AND (created, rowid) < (SELECT created, rowid FROM messages WHERE id = ?)
     ORDER BY created DESC, rowid DESC LIMIT 1`;
  return valueStatement<string>(db, sql).get(chatId, id) ?? null;
}

/**
 * Reads open cards. Leaves out commitments, which never wait for a person, and chats that are deleted, whose agent is
 * archived or whose person has left. `CROSS JOIN` makes SQLite start with the cards, because there are few open cards
 * and many chats.
 */
function openCards(store: Store, condition: string, ...params: SqlParams): Message[] {
  return arrayStatement<MessageRow>(
    store.db,
    `${MESSAGE_SELECT} CROSS JOIN chats c ON c.id = m.chat_id LEFT JOIN agents a ON a.id = c.agent_id
       LEFT JOIN users u ON u.id = c.user_id
     WHERE ${CARD_IS_OPEN} AND ${cardField('type')} <> 'commitment'
       AND c.deleted IS NULL AND a.archived IS NULL AND u.removed IS NULL ${condition}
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
    mapTexts(card, (text, path) =>
      isUnmaskedField(card.type, path) ? text : cleanText(store, text, maskFor),
    ),
  );
}
