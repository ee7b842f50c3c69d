import type { Attachment, AttachmentKind, Message } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isUserId, OWNER_ID, type Principal } from '@norv/shared/team/people';
import { statement, valueStatement } from '../statements.ts';
import { now } from './core.ts';
import type { Store } from './index.ts';
import { CHAT_SEES, chatSeesParams } from './people.ts';

/** A file that was uploaded or generated. The caller has already written it to `path`. */
export type NewAttachment = Pick<Attachment, 'id' | 'chatId' | 'name' | 'mime' | 'size' | 'kind'> & {
  /** The absolute path. It is never sent to clients. */
  path: string;
  durationMs?: number | null;
};

/** A sent file with what tells whether it is another version of one with its name. */
export interface NamedFile extends Attachment {
  messageId: string;
  author: Message['author'];
  agentId: string | null;
  /** The person who has sent it, or to whom the chat of the agent belongs. */
  userId: string;
  /** Whether the file belongs to the chat, task or project for which files were looked up. */
  isHere: boolean;
}

/** A sent file, and the project of its chat. */
export type ProjectFile = Pick<Attachment, 'id' | 'size'> & { projectId: string };

/** A chat, and the task and project for which something happens there. */
export interface FilePlace {
  chatId: string;
  taskId: string | null;
  projectId: string | null;
}

/** Files and voice memos uploaded into chats. An attachment without a message is loose: it has not been sent yet. */
export const attachments = {
  addAttachment(this: Store, values: NewAttachment): Attachment {
    statement(
      this.db,
      `INSERT INTO attachments (id, chat_id, name, mime, size, kind, path, duration_ms, created)
       VALUES (@id, @chatId, @name, @mime, @size, @kind, @path, @durationMs, @now)`,
    ).run({
      id: values.id,
      chatId: values.chatId,
      name: values.name,
      mime: values.mime,
      size: values.size,
      kind: values.kind,
      path: values.path,
      durationMs: values.durationMs ?? null,
      now: now(),
    });
    const attachment = this.attachment(values.id);
    if (!attachment) throw new Error('The new attachment is missing');
    return attachment;
  },

  attachment(this: Store, attachment: string): Attachment | null {
    const row = statement<AttachmentRow>(this.db, 'SELECT * FROM attachments WHERE id = ?').get(attachment);
    return row ? toAttachment(row) : null;
  },

  attachmentPath(this: Store, attachment: string): string | null {
    const sql = 'SELECT path FROM attachments WHERE id = ?';
    return valueStatement<string>(this.db, sql).get(attachment) ?? null;
  },

  /** The attachments of one message, in the order in which they were attached. */
  attachmentsForMessage(this: Store, message: string): Attachment[] {
    return attachmentsOf(this, [message]).get(message) ?? [];
  },

  /** The names of all sent files, each once. */
  attachmentNames(this: Store): string[] {
    const sql = "SELECT DISTINCT name FROM attachments WHERE message_id IS NOT NULL AND kind <> 'voice'";
    return valueStatement<string>(this.db, sql).all();
  },

  /** The newest files that people sent in a chat before a message, newest first. Leaves out voice memos. */
  filesSentBefore(this: Store, chat: string, beforeId: string | null, limit: number): Attachment[] {
    const at = beforeId ? this.placeOf(beforeId, chat) : null;
    return statement<AttachmentRow>(
      this.db,
      `SELECT a.* FROM attachments a JOIN messages m ON m.id = a.message_id
       WHERE a.chat_id = ? AND a.kind <> 'voice' AND m.author = 'human'
         ${at ? 'AND (m.created, m.rowid) < (?, ?)' : ''}
       ORDER BY m.created DESC, m.rowid DESC, a.created DESC, a.rowid DESC LIMIT ?`,
    )
      .all(chat, ...(at ?? []), limit)
      .map(toAttachment);
  },

  /**
   * The newest file with the name of a task's file that was sent in the task's chat later and not by the task, by task id.
   * Only files in chats of this principal. Every message asks for them, so nothing is read but the names, unlike in
   * `newer-files.ts`, which finds renamed versions before a file goes out.
   */
  newerTaskFiles(this: Store, tasks: readonly string[], principal: Principal | null): Map<string, string> {
    const rows = statement<{ task: string; path: string }>(
      this.db,
      `SELECT m.task_id AS task, newer.path FROM messages m JOIN attachments a ON a.message_id = m.id
         JOIN attachments newer ON newer.chat_id = a.chat_id AND newer.name = a.name AND newer.created > a.created
         JOIN messages n ON n.id = newer.message_id AND n.task_id IS NOT m.task_id
         JOIN chats c ON c.id = newer.chat_id
       WHERE m.task_id IN (SELECT value FROM json_each(?)) AND ? IN (c.id, c.user_id) ORDER BY newer.created`,
    ).all(JSON.stringify(tasks), principal);
    return new Map(rows.map(({ task, path }) => [task, path]));
  },

  /** The newest files that agents made in a chat or in the tasks whose cards are there, newest first. */
  filesMadeFor(this: Store, chat: string, limit: number): Attachment[] {
    return statement<AttachmentRow>(
      this.db,
      `SELECT a.* FROM attachments a JOIN messages m ON m.id = a.message_id
       WHERE m.author = 'agent' AND a.id IN (
         SELECT id FROM attachments WHERE chat_id = @chat
         UNION SELECT f.id FROM messages t JOIN attachments f ON f.message_id = t.id
           WHERE t.task_id IN (SELECT task_id FROM messages WHERE chat_id = @chat AND task_id IS NOT NULL))
       ORDER BY a.created DESC, a.rowid DESC LIMIT @limit`,
    )
      .all({ chat, limit })
      .map(toAttachment);
  },

  /**
   * The newest sent files with one of these names that the principal may read, newest first. To the place belong its
   * chat and project, the chats in which its task has messages, and all tasks that have messages there. Leaves out what
   * other agents keep to themselves, because they work incognito.
   */
  filesNamed(
    this: Store,
    names: readonly string[],
    principal: Principal,
    { chatId, taskId, projectId }: FilePlace,
    limit: number,
  ): NamedFile[] {
    const [sees, params] = isUserId(principal)
      ? [CHAT_SEES('a'), chatSeesParams(principal)]
      : ['a.chat_id = ?', [principal]];
    return statement<AttachmentRow & NamedFileRow>(
      this.db,
      `WITH here AS (SELECT ? AS id UNION SELECT chat_id FROM messages WHERE task_id = ?)
       SELECT a.*, m.author, m.agent_id, coalesce(m.user_id, c.user_id) AS user_id,
         a.chat_id IN (SELECT id FROM here)
           OR EXISTS (SELECT 1 FROM messages w WHERE w.task_id = m.task_id AND w.chat_id IN (SELECT id FROM here))
           OR coalesce(t.project_id, c.project_id) IS ? AS is_here
       FROM attachments a JOIN messages m ON m.id = a.message_id JOIN chats c ON c.id = a.chat_id
         LEFT JOIN tasks t ON t.id = m.task_id LEFT JOIN agents g ON g.id = c.agent_id
       WHERE a.name IN (SELECT value FROM json_each(?)) AND a.kind <> 'voice' AND c.deleted IS NULL
         AND (a.chat_id = ? OR g.incognito IS NOT 1) AND ${sees}
       ORDER BY a.created DESC, a.rowid DESC LIMIT ?`,
    )
      .all(chatId, taskId, projectId ?? '', JSON.stringify(names), chatId, ...params, limit)
      .map((row) => ({
        ...toAttachment(row),
        messageId: row.message_id,
        author: row.author,
        agentId: row.agent_id,
        userId: row.user_id,
        isHere: row.is_here === 1,
      }));
  },

  /**
   * The newest files with one of these names that were sent in any project, also in other people's chats: everybody reads
   * what lies in a project.
   */
  projectFilesNamed(this: Store, names: readonly string[], limit: number): ProjectFile[] {
    return statement<ProjectFile>(
      this.db,
      `SELECT a.id, a.size, c.project_id AS projectId FROM attachments a JOIN chats c ON c.id = a.chat_id
       WHERE a.name IN (SELECT value FROM json_each(?)) AND a.message_id IS NOT NULL AND c.project_id IS NOT NULL
       ORDER BY a.created DESC, a.rowid DESC LIMIT ?`,
    ).all(JSON.stringify(names), limit);
  },

  /**
   * Attaches a loose attachment to a message, behind those that the message has. One that was already sent stays with
   * its message. The time of creation is moved where necessary, because it determines the order, and several files are
   * uploaded at once.
   */
  bindAttachment(this: Store, attachment: string, message: string): void {
    const newest = valueStatement<Timestamp | null>(
      this.db,
      'SELECT max(created) FROM attachments WHERE message_id = ?',
    ).get(message);
    const next = newest ? new Date(Date.parse(newest) + 1).toISOString() : '';
    statement(
      this.db,
      'UPDATE attachments SET message_id = ?, created = max(created, ?) WHERE id = ? AND message_id IS NULL',
    ).run(message, next, attachment);
  },

  attachmentTranscript(
    this: Store,
    attachment: string,
    transcript: string | null,
    status: NonNullable<Attachment['transcriptStatus']>,
    hint: string | null = null,
  ): Attachment | null {
    statement(
      this.db,
      'UPDATE attachments SET transcript = ?, transcript_status = ?, transcript_hint = ? WHERE id = ?',
    ).run(transcript, status, hint, attachment);
    return this.attachment(attachment);
  },

  /** The attachments that were uploaded before this time and never sent. */
  looseAttachments(this: Store, before: Timestamp): { id: string; path: string }[] {
    return statement<{ id: string; path: string }>(
      this.db,
      'SELECT id, path FROM attachments WHERE message_id IS NULL AND created < ?',
    ).all(before);
  },

  /** Deletes only the row. The caller removes the file. */
  deleteAttachment(this: Store, attachment: string): void {
    statement(this.db, 'DELETE FROM attachments WHERE id = ?').run(attachment);
  },

  /**
   * The attachments whose path begins with `prefix`. This and the next two operations update stored paths after a work
   * folder has moved.
   */
  attachmentsUnder(this: Store, prefix: string): { id: string; chatId: string; path: string }[] {
    return statement<{ id: string; chatId: string; path: string }>(
      this.db,
      `SELECT id, chat_id AS chatId, path FROM attachments
       WHERE substr(path, 1, length(@prefix)) = @prefix ORDER BY rowid`,
    ).all({ prefix });
  },

  setAttachmentPath(this: Store, attachment: string, path: string): void {
    statement(this.db, 'UPDATE attachments SET path = ? WHERE id = ?').run(path, attachment);
  },

  /** The versions below a path that are not the owner's alone, see `tasksBeyondOwner`. */
  artifactVersionsBeyondOwner(this: Store, prefix: string): ArtifactVersionFile[] {
    return statement<ArtifactVersionFile>(
      this.db,
      `SELECT v.artifact_id AS artifactId, v.version, v.path, a.chat_id AS chatId, a.task_id AS taskId
       FROM artifact_versions v JOIN artifacts a ON a.id = v.artifact_id
       LEFT JOIN tasks t ON t.id = a.task_id LEFT JOIN chats c ON c.id = coalesce(a.chat_id, t.chat_id)
       WHERE substr(v.path, 1, length(@prefix)) = @prefix
         AND (coalesce(t.requested_by, c.user_id, '${OWNER_ID}') <> '${OWNER_ID}' OR c.type = 'group')
       ORDER BY v.rowid`,
    ).all({ prefix });
  },
};

export interface ArtifactVersionFile {
  artifactId: string;
  version: number;
  path: string;
  chatId: string | null;
  taskId: string | null;
}

/** The attachments of these messages, each list in its order. Messages without attachments are not in the map. */
export function attachmentsOf(store: Store, messages: readonly string[]): Map<string, Attachment[]> {
  const found = new Map<string, Attachment[]>();
  const rows = statement<AttachmentRow & { message_id: string }>(
    store.db,
    'SELECT * FROM attachments WHERE message_id IN (SELECT value FROM json_each(?)) ORDER BY created, rowid',
  ).all(JSON.stringify(messages));
  for (const row of rows) {
    const list = found.get(row.message_id);
    if (list) list.push(toAttachment(row));
    else found.set(row.message_id, [toAttachment(row)]);
  }
  return found;
}

interface AttachmentRow {
  id: string;
  chat_id: string;
  message_id: string | null;
  name: string;
  mime: string;
  size: number;
  kind: AttachmentKind;
  duration_ms: number | null;
  transcript: string | null;
  transcript_status: Attachment['transcriptStatus'];
  transcript_hint: string | null;
  created: Timestamp;
}

interface NamedFileRow {
  message_id: string;
  author: Message['author'];
  agent_id: string | null;
  user_id: string;
  is_here: number;
}

/** Leaves out the path, which is not sent to clients. */
function toAttachment(row: AttachmentRow): Attachment {
  return {
    id: row.id,
    chatId: row.chat_id,
    messageId: row.message_id,
    name: row.name,
    mime: row.mime,
    size: row.size,
    kind: row.kind,
    durationMs: row.duration_ms,
    transcript: row.transcript,
    transcriptStatus: row.transcript_status,
    transcriptHint: row.transcript_hint,
    created: row.created,
  };
}
