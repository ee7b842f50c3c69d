import { OWNER_ID } from '@norv/shared/people';
import type { Chat, ChatPurpose, ChatType, LastMessage } from '@norv/shared/records/chat';
import type { AttachmentKind, Author } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { statement } from '../statements.ts';
import type { Store } from './index.ts';
import { CONVERSATION } from './labels.ts';

/** Chats outside rounds: lists, topics, sessions. */
export const chats = {
  /** One chat in whatever state, with its preview. */
  chat(this: Store, chat: string): Chat | null {
    const row = statement<ChatRow>(this.db, `${SELECT_CHATS} WHERE c.id = ?`).get(chat);
    return row ? toChat(this, row) : null;
  },
};

interface ChatRow {
  id: string;
  workspace_id: string;
  type: ChatType;
  title: string;
  agent_id: string | null;
  project_id: string | null;
  user_id: string;
  topic: string | null;
  pinned: number;
  archived: Timestamp | null;
  purpose: ChatPurpose | null;
  lead_id: string | null;
  created: Timestamp;
  updated: Timestamp;
  running: number | null;
  last_text: string | null;
  last_author: Author | null;
  last_created: Timestamp | null;
  last_agent: string | null;
  last_user: string | null;
  last_attachment: AttachmentKind | null;
}

const SELECT_CHATS = `
  SELECT c.id, c.workspace_id, c.type, c.title, c.agent_id, c.project_id, c.user_id, c.topic, c.pinned,
    c.archived, c.purpose, c.lead_id, c.created, c.updated,
    c.id IN (SELECT chat_id FROM runs WHERE status = 'running' AND kind = 'short' AND agent_id IS NOT NULL)
      AS running,
    m.text AS last_text, m.author AS last_author, m.created AS last_created,
    m.agent_id AS last_agent, m.user_id AS last_user,
    CASE WHEN m.text = '' THEN
      (SELECT kind FROM attachments WHERE message_id = m.id ORDER BY kind = 'voice' DESC LIMIT 1)
    END AS last_attachment
  FROM chats c
  LEFT JOIN messages m ON m.rowid = (
    SELECT rowid FROM messages WHERE chat_id = c.id AND ${CONVERSATION} ORDER BY created DESC, rowid DESC LIMIT 1
  )`;

const ATTACHMENT_LABEL: Record<AttachmentKind, string> = {
  voice: 'Sprachmemo',
  image: 'Bild',
  file: 'Datei',
};

function toChat(_store: Store, row: ChatRow): Chat {
  return {
    id: row.id,
    workspaceId: row.workspace_id,
    type: row.type,
    title: row.title,
    agentId: row.agent_id,
    projectId: row.project_id,
    topic: row.topic,
    running: row.running === 1,
    ...(row.type === 'norv' && { pinned: row.pinned === 1, archived: row.archived, purpose: row.purpose }),
    ...(row.type === 'group' && row.purpose === 'dm' && { purpose: row.purpose }),
    userId: row.user_id || OWNER_ID,
    created: row.created,
    updated: row.updated,
    lastMessage: lastMessage(row),
  };
}

function lastMessage(row: ChatRow): LastMessage | null {
  if (row.last_author === null || row.last_created === null) return null;
  return {
    text: row.last_text || (row.last_attachment ? ATTACHMENT_LABEL[row.last_attachment] : ''),
    author: row.last_author,
    created: row.last_created,
    ...(row.type === 'group' && { agentId: row.last_agent, userId: row.last_user }),
  };
}
