import type { Chat, ChatPurpose, ChatType, LastMessage } from '@norv/shared/records/chat';
import type { AttachmentKind, Author } from '@norv/shared/records/message';
import type { GroupInfo } from '@norv/shared/records/round';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isCeo, OWNER_ID } from '@norv/shared/team/people';
import type { Lookup } from '../lookup-cache.ts';
import type { RowSource } from '../row-cache.ts';
import { arrayStatement, statement, valueStatement } from '../statements.ts';
import { id, now } from './core.ts';
import type { Store } from './index.ts';
import { CONVERSATION, cardLabel } from './labels.ts';
import { ARCHIVE_CHATS, IN_ROUNDS } from './people.ts';

/** The tables that store a harness session, by the kind of record. */
const SESSION_TABLE = { chat: 'chats', task: 'tasks' } as const;

/** The chats of people with agents, and what all chats have: preview, topic and session. */
export const chats = {
  /**
   * The chats that a person may see, conversations with the CEO last. Without a person, the chats of everybody. With
   * `projects`, only chats in these projects.
   */
  chats(this: Store, person: string | null, projects: readonly string[] | null = null): Chat[] {
    return toChats(this, this.chatRows.get(chatIdsOf(this, person, projects)));
  },

  /** Returns a chat even if it is deleted or archived. */
  chat(this: Store, chat: string): Chat | null {
    const row = arrayStatement<ChatRow>(this.db, SELECT_CHAT).get(chat);
    return row ? (toChats(this, [row])[0] ?? null) : null;
  },

  chatType(this: Store, chat: string): ChatType | null {
    return valueStatement<ChatType>(this.db, 'SELECT type FROM chats WHERE id = ?').get(chat) ?? null;
  },

  /** The id of the chat's project. Cheaper than reading the whole chat. */
  chatProject(this: Store, chat: string): string | null {
    const sql = 'SELECT project_id FROM chats WHERE id = ?';
    return valueStatement<string | null>(this.db, sql).get(chat) ?? null;
  },

  /** The chat of a person with an agent outside projects. With the CEO, it is the conversation that was used last. */
  chatForAgent(this: Store, agent: string, person: string): Chat | null {
    const conversation = this.norvChat(agent, person);
    if (conversation) return conversation;
    const chat = valueStatement<string>(
      this.db,
      `SELECT id FROM chats
       WHERE agent_id = ? AND user_id = ? AND type = 'direct' AND project_id IS NULL AND deleted IS NULL
       ORDER BY created, rowid LIMIT 1`,
    ).get(agent, person);
    return chat ? this.chat(chat) : null;
  },

  /** The chats of all people with an agent, without rounds and projects. */
  directChats(this: Store, agent: string): Chat[] {
    const rows = arrayStatement<ChatRow>(
      this.db,
      `${SELECT_CHATS}
       WHERE c.agent_id = ? AND c.project_id IS NULL AND c.type <> 'group' AND c.deleted IS NULL
       ORDER BY c.created, c.rowid`,
    ).all(agent);
    return toChats(this, rows);
  },

  /** The ids of all chats with an agent, including deleted ones. */
  chatIdsForAgent(this: Store, agent: string): string[] {
    return valueStatement<string>(this.db, 'SELECT id FROM chats WHERE agent_id = ?').all(agent);
  },

  /** The ids of a person's own chats with these agents, also in projects. */
  chatIdsWith(this: Store, agents: readonly string[], person: string): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT id FROM chats
       WHERE user_id = ? AND agent_id IN (SELECT value FROM json_each(?)) AND deleted IS NULL`,
    ).all(person, JSON.stringify(agents));
  },

  /** The person's current chat with the agent in a project. Creates it if necessary. */
  projectChat(this: Store, agent: string, project: string, person: string): { chat: Chat; created: boolean } {
    const current = valueStatement<string>(
      this.db,
      `SELECT id FROM chats
       WHERE agent_id = ? AND project_id = ? AND user_id = ? AND type = 'direct' AND deleted IS NULL
       ORDER BY updated DESC, rowid DESC LIMIT 1`,
    ).get(agent, project, person);
    const chat = current ? this.chat(current) : null;
    return chat ? { chat, created: false } : { chat: this.newChat(agent, project, person), created: true };
  },

  newChat(this: Store, agentId: string, project: string | null, person: string): Chat {
    const agent = this.agent(agentId);
    if (!agent || (project !== null && !this.seesProject(project, person))) {
      throw new Error('Agent oder Projekt fehlt');
    }
    return insertChat(this, {
      workspaceId: agent.workspaceId,
      type: 'direct',
      title: agent.name,
      agentId,
      projectId: project,
      userId: person,
    });
  },

  /** Creates the missing direct chats, for people who joined while the agent was archived. */
  ensureDirectChats(this: Store, agentId: string): void {
    const agent = this.agent(agentId);
    if (!agent || isCeo(agentId)) return;
    const has = valueStatement<number>(
      this.db,
      `SELECT 1 FROM chats
       WHERE agent_id = ? AND user_id = ? AND type = 'direct' AND project_id IS NULL AND deleted IS NULL`,
    );
    for (const { id: person } of this.users()) {
      const sees = agent.visibility !== 'private' || agent.ownerUserId === person;
      if (sees && !has.get(agentId, person)) this.newChat(agentId, null, person);
    }
  },

  /** Removes the chat from all lists. Its messages, costs and tasks stay. */
  deleteChat(this: Store, chat: string): void {
    statement(this.db, 'UPDATE chats SET deleted = ?, session_ref = NULL WHERE id = ?').run(now(), chat);
  },

  chatDeleted(this: Store, chat: string): boolean {
    return this.deletedChats.get(chat);
  },

  /** Sets a provisional topic from the first message, unless the chat already has a topic. */
  setTopic(this: Store, chat: string, topic: string): void {
    statement(this.db, 'UPDATE chats SET topic = ? WHERE id = ? AND topic IS NULL').run(topic, chat);
  },

  setTopicAi(this: Store, chat: string, topic: string): void {
    statement(this.db, 'UPDATE chats SET topic = ?, topic_ai = 1 WHERE id = ?').run(topic, chat);
  },

  /** Replaces the topic. A provisional one stays provisional. */
  replaceTopic(this: Store, chat: string, topic: string): void {
    statement(this.db, 'UPDATE chats SET topic = ? WHERE id = ?').run(topic, chat);
  },

  /** Whether the topic is final, and not a provisional one from the first message. */
  topicAi(this: Store, chat: string): boolean {
    return valueStatement<number>(this.db, 'SELECT topic_ai FROM chats WHERE id = ?').get(chat) === 1;
  },

  /**
   * The chats with an agent in a project and with the CEO that contain a person's message and still need a final topic.
   * Leaves out those of deleted agents and removed people, which never get one.
   */
  chatsWithoutAiTopic(this: Store, limit = 30): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT id FROM chats
       WHERE (type = 'norv' OR (type = 'direct' AND project_id IS NOT NULL))
         AND topic_ai = 0 AND deleted IS NULL
         AND agent_id IN (SELECT id FROM agents WHERE archived IS NULL)
         AND user_id IN (SELECT id FROM users WHERE removed IS NULL)
         AND EXISTS (
           SELECT 1 FROM messages
           WHERE chat_id = chats.id AND author = 'human' AND trim(text, char(9, 10, 13, 32)) <> ''
         )
       ORDER BY updated DESC, rowid DESC LIMIT ?`,
    ).all(limit);
  },

  sessionRef(this: Store, chat: string): string | null {
    const sql = 'SELECT session_ref FROM chats WHERE id = ?';
    return valueStatement<string | null>(this.db, sql).get(chat) ?? null;
  },

  setSessionRef(this: Store, chat: string, reference: string | null): void {
    statement(this.db, 'UPDATE chats SET session_ref = ? WHERE id = ?').run(reference, chat);
  },

  /** Stores the session and the hash of its system prompt. Most turns continue the stored session and write nothing. */
  setSession(this: Store, chat: string, reference: string, systemHash: string): void {
    statement(
      this.db,
      `UPDATE chats SET session_ref = @reference, system_hash = @systemHash
       WHERE id = @chat AND (session_ref IS NOT @reference OR system_hash IS NOT @systemHash)`,
    ).run({ chat, reference, systemHash });
  },

  /** The hash of the system prompt with which the stored session was started. */
  systemHash(this: Store, of: keyof typeof SESSION_TABLE, id: string): string | null {
    const sql = `SELECT system_hash FROM ${SESSION_TABLE[of]} WHERE id = ?`;
    return valueStatement<string | null>(this.db, sql).get(id) ?? null;
  },

  setSystemHash(this: Store, of: keyof typeof SESSION_TABLE, id: string, hash: string | null): void {
    statement(this.db, `UPDATE ${SESSION_TABLE[of]} SET system_hash = ? WHERE id = ?`).run(hash, id);
  },
};

/** The ids of the chats that `chats` returns, in the same order. */
export function chatIdsOf(
  store: Store,
  person: string | null,
  projects: readonly string[] | null = null,
): string[] {
  const visible = person === null ? '' : `AND (c.user_id = ? OR c.id IN ${IN_ROUNDS})`;
  const inProjects = projects === null ? '' : 'AND c.project_id IN (SELECT value FROM json_each(?))';
  return valueStatement<string>(
    store.db,
    `SELECT c.id FROM chats c WHERE c.id NOT IN ${ARCHIVE_CHATS} ${visible} ${inProjects}
     ORDER BY c.type = 'norv', c.updated DESC, c.rowid DESC`,
  ).all(
    ...(person === null ? [] : [person, person]),
    ...(projects === null ? [] : [JSON.stringify(projects)]),
  );
}

/** The values of a new chat. A given topic is final. */
interface NewChat {
  workspaceId: string;
  type: ChatType;
  title: string;
  agentId: string;
  userId: string;
  projectId?: string | null;
  topic?: string;
  pinned?: boolean;
  purpose?: ChatPurpose;
}

export function insertChat(store: Store, values: NewChat): Chat {
  const chatId = id('chat');
  statement(
    store.db,
    `INSERT INTO chats (id, workspace_id, type, title, agent_id, user_id, project_id, topic, topic_ai, pinned,
       purpose, created, updated)
     VALUES (@chatId, @workspaceId, @type, @title, @agentId, @userId, @projectId, @topic, @topic IS NOT NULL,
       @pinned, @purpose, @now, @now)`,
  ).run({
    chatId,
    workspaceId: values.workspaceId,
    type: values.type,
    title: values.title,
    agentId: values.agentId,
    userId: values.userId,
    projectId: values.projectId ?? null,
    topic: values.topic ?? null,
    pinned: values.pinned ? 1 : 0,
    purpose: values.purpose ?? null,
    now: now(),
  });
  const chat = store.chat(chatId);
  if (!chat) throw new Error('The new chat is missing');
  return chat;
}

/** The columns of `SELECT_CHATS`, in their order. */
export type ChatRow = [
  id: string,
  workspaceId: string,
  type: ChatType,
  title: string,
  agentId: string | null,
  projectId: string | null,
  person: string,
  topic: string | null,
  pinned: number,
  archived: Timestamp | null,
  purpose: ChatPurpose | null,
  leadId: string | null,
  created: Timestamp,
  updated: Timestamp,
  running: number | null,
  /** A JSON list of `ChatNotice`. */
  notices: string,
  ...last: LastMessageRow,
];

/** The newest message that counts for the preview; all NULL if there is none. */
type LastMessageRow = [
  text: string | null,
  author: Author | null,
  created: Timestamp | null,
  agentId: string | null,
  userId: string | null,
  /** Attachment and card are read only if the message has no text. */
  attachment: AttachmentKind | null,
  card: string | null,
];

/** How many notices of one chat the lists can show. */
const NOTICES_MAX = 10;

/**
 * A notice that something waits is shown as long as the chat has a waiting turn that is not newer than the notice.
 * Notices that the chat's person has seen are left out. In a round, each page leaves out those that its person has
 * seen.
 *
 * The person's messages to tasks are not the last ones: whoever writes on a task's page has not seen the answer in the
 * chat.
 */
const selectChats = (running: string): string => `
  SELECT c.id, c.workspace_id, c.type, c.title, c.agent_id, c.project_id, c.user_id, c.topic, c.pinned,
    c.archived, c.purpose, c.lead_id, c.created, c.updated,
    ${running},
    (SELECT json_group_array(json_object('id', n.id, 'text', n.text, 'created', n.created)) FROM (
      SELECT id, text, created FROM messages WHERE chat_id = c.id AND notice > 0
        AND (notice = 1 OR notice = 2 AND created >= (
          SELECT min(created) FROM waiting_turns
          WHERE chat_id = c.id AND reason IS NOT NULL AND begun IS NULL AND told IS NULL
        ))
      ORDER BY created DESC, rowid DESC LIMIT ${NOTICES_MAX}
    ) n WHERE c.type = 'group' OR NOT EXISTS (
      SELECT 1 FROM seen_markers
      WHERE user_id = c.user_id AND place IN (c.id, 'notice:' || c.id) AND until >= n.created
    )),
    m.text, m.author, m.created, m.agent_id, m.user_id,
    CASE WHEN m.text = '' THEN
      (SELECT kind FROM attachments WHERE message_id = m.id ORDER BY kind = 'voice' DESC LIMIT 1)
    END,
    CASE WHEN m.text = '' THEN m.card END
  FROM chats c
  LEFT JOIN messages m ON m.rowid = (
    SELECT rowid FROM messages WHERE chat_id = c.id AND ${CONVERSATION}
      AND (c.type = 'group' OR author <> 'human' OR task_id IS NULL)
    ORDER BY created DESC, rowid DESC LIMIT 1
  )`;

/** The `+` keeps SQLite from searching all runs of a chat by their kind instead of using the index of running runs. */
const RUNNING_TURN = "status = 'running' AND +kind = 'short' AND agent_id IS NOT NULL";

/** Reads the chats of all running turns once, which is faster for a list. */
const SELECT_CHATS = selectChats(`c.id IN (SELECT chat_id FROM runs WHERE ${RUNNING_TURN})`);

/** Looks only for the chat's own turn. Each turn reads its chat several times. */
const SELECT_CHAT = `${selectChats(`EXISTS (SELECT 1 FROM runs WHERE chat_id = c.id AND ${RUNNING_TURN})`)} WHERE c.id = ?`;

export const CHAT_ROWS: RowSource<ChatRow> = {
  name: 'chat',
  read: (db, ids) =>
    arrayStatement<ChatRow>(db, `${SELECT_CHATS} WHERE c.id IN (SELECT value FROM json_each(?))`).all(
      JSON.stringify(ids),
    ),
  idOf: ([id]) => id,
  tables: {
    chats: (row) => `${row}.id`,
    messages: (row) => `${row}.chat_id`,
    runs: (row) => `${row}.chat_id`,
    attachments: (row) => `(SELECT chat_id FROM messages WHERE id = ${row}.message_id)`,
    waiting_turns: (row) => `${row}.chat_id`,
    seen_markers: (row) => `replace(${row}.place, 'notice:', '')`,
  },
};

/** Cached, because every event of a chat checks whether the chat was deleted. */
export const CHAT_DELETED: Lookup<boolean> = {
  name: 'chat_deleted',
  table: 'chats',
  keyOf: (row) => `${row}.id`,
  columns: ['deleted'],
  read: (db, chat) =>
    valueStatement<number>(db, 'SELECT deleted IS NOT NULL FROM chats WHERE id = ?').get(chat) === 1,
};

const ATTACHMENT_LABEL: Record<AttachmentKind, string> = {
  voice: 'Sprachmemo',
  image: 'Bild',
  file: 'Datei',
};

/** Converts rows to chats. Reads the states of all rounds with one query. */
function toChats(store: Store, rows: readonly ChatRow[]): Chat[] {
  const rounds = rows
    .filter(([, , type]) => type === 'group')
    .map(([id, , , , , , person, , , , , leadId]) => ({ id, userId: person || OWNER_ID, leadId }));
  const states = store.groupInfos(rounds);
  return rows.map((row) => toChat(row, states.get(row[0])));
}

function toChat(
  [
    id,
    workspaceId,
    type,
    title,
    agentId,
    projectId,
    person,
    topic,
    pinned,
    archived,
    purpose,
    _leadId,
    created,
    updated,
    running,
    notices,
    ...last
  ]: ChatRow,
  group: GroupInfo | undefined,
): Chat {
  const chat: Chat = {
    id,
    workspaceId,
    type,
    title,
    agentId,
    projectId,
    topic,
    running: running === 1,
    userId: person || OWNER_ID,
    created,
    updated,
    lastMessage: toLastMessage(type, last),
    ...(notices !== '[]' && { notices: JSON.parse(notices) }),
  };
  switch (type) {
    case 'norv':
      return { ...chat, pinned: pinned === 1, archived, purpose };
    case 'group':
      return {
        ...chat,
        ...(purpose === 'dm' && { purpose }),
        group,
      };
    case 'direct':
      return chat;
  }
}

function toLastMessage(
  chat: ChatType,
  [text, author, created, agentId, userId, attachment, card]: LastMessageRow,
): LastMessage | null {
  if (author === null || created === null) return null;
  return {
    text: text || (attachment ? ATTACHMENT_LABEL[attachment] : cardLabel(card)),
    author,
    created,
    ...(chat === 'group' && { agentId, userId }),
  };
}
