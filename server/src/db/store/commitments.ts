import type { Commitment, CommitmentStatus } from '@norv/shared/records/routine';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { statement } from '../statements.ts';
import { cardField } from './card-sql.ts';
import { id, now } from './core.ts';
import type { Store } from './index.ts';
import { changeRow } from './rows.ts';

export interface NewCommitment {
  workspaceId: string;
  agentId: string;
  chatId: string;
  text: string;
  trigger: Commitment['trigger'];
  taskId?: string | null;
  due?: Timestamp | null;
  /** "agent" when missing. */
  source?: Commitment['source'];
  /** The person who has asked for the promise. Missing: the person whom `requesterIn` returns. */
  requestedBy?: string | null | undefined;
}

/** Missing fields keep their values; null clears a field. */
export interface CommitmentPatch {
  status?: CommitmentStatus;
  messageId?: string | null;
  hint?: string | null;
}

/** The stored promises of agents to report back. */
export const commitments = {
  createCommitment(this: Store, values: NewCommitment): Commitment {
    const commitment: Commitment = {
      id: id('cmt'),
      agentId: values.agentId,
      chatId: values.chatId,
      text: values.text,
      trigger: values.trigger,
      taskId: values.taskId ?? null,
      due: values.due ?? null,
      status: 'open',
      source: values.source ?? 'agent',
      requestedBy: values.requestedBy ?? this.requesterIn(values.chatId),
      messageId: null,
      hint: null,
      created: now(),
      completed: null,
    };
    statement(
      this.db,
      `INSERT INTO commitments (id, workspace_id, agent_id, chat_id, text, trigger, task_id, due, status, source,
         requested_by, created)
       VALUES (@id, @workspaceId, @agentId, @chatId, @text, @trigger, @taskId, @due, @status, @source,
         @requestedBy, @created)`,
    ).run({ workspaceId: values.workspaceId, ...commitment });
    return commitment;
  },

  commitment(this: Store, commitment: string): Commitment | null {
    return statement<Commitment>(this.db, `${SELECT_COMMITMENTS} WHERE id = ?`).get(commitment) ?? null;
  },

  /** The commitments that match, oldest first. */
  commitments(
    this: Store,
    { agentId = null, status = null, taskId = null }: CommitmentFilter = {},
  ): Commitment[] {
    return statement<Commitment>(
      this.db,
      `${SELECT_COMMITMENTS}
       WHERE (@agentId IS NULL OR agent_id = @agentId) AND (@taskId IS NULL OR task_id = @taskId)
         ${status === null ? '' : 'AND status = @status'}
       ORDER BY created, rowid`,
    ).all({ agentId, taskId, ...(status !== null && { status }) });
  },

  /** The open commitments whose time has come, longest overdue first. */
  dueCommitments(this: Store, at: Timestamp): Commitment[] {
    return statement<Commitment>(
      this.db,
      `${SELECT_COMMITMENTS} WHERE status = 'open' AND trigger = 'time' AND due <= ? ORDER BY due, rowid`,
    ).all(at);
  },

  /** The open commitments that wait for a task which has ended or no longer exists, oldest first. */
  commitmentsOfEndedTasks(this: Store): Commitment[] {
    return statement<Commitment>(
      this.db,
      `${SELECT_COMMITMENTS}
       WHERE status = 'open' AND trigger = 'task' AND task_id IS NOT NULL AND NOT EXISTS (
         SELECT 1 FROM tasks
         WHERE tasks.id = commitments.task_id AND tasks.status NOT IN ('done', 'blocked', 'cancelled')
       )
       ORDER BY created, rowid`,
    ).all();
  },

  /**
   * The colleagues' tasks that have a new result since a time, although the agent has already kept its promise in this
   * chat with an earlier one.
   */
  changedResults(
    this: Store,
    agent: string,
    chat: string,
    since: Timestamp,
  ): { title: string; colleague: string }[] {
    return statement<{ title: string; colleague: string }>(
      this.db,
      `SELECT t.title, a.name AS colleague
       FROM commitments c CROSS JOIN tasks t ON t.id = c.task_id JOIN agents a ON a.id = t.agent_id
       WHERE c.status = 'fulfilled' AND c.trigger = 'task' AND c.agent_id = @agent AND c.chat_id = @chat
         AND t.status = 'done' AND t.updated > @since AND a.id <> @agent AND a.incognito = 0 AND EXISTS (
           SELECT 1 FROM messages
           WHERE task_id = t.id AND ${cardField('type')} = 'result' AND created > max(@since, c.completed)
         )
       GROUP BY t.id`,
    ).all({ agent, chat, since });
  },

  /** Null if the commitment does not exist. */
  updateCommitment(this: Store, commitment: string, patch: CommitmentPatch): Commitment | null {
    const { status, messageId, hint } = patch;
    changeRow(this.db, 'commitments', commitment, {
      status,
      completed: status === undefined ? undefined : status === 'open' ? null : now(),
      message_id: messageId,
      hint,
    });
    return this.commitment(commitment);
  },
};

interface CommitmentFilter {
  agentId?: string | null;
  status?: CommitmentStatus | null;
  taskId?: string | null;
}

const SELECT_COMMITMENTS = `
  SELECT id, agent_id AS agentId, chat_id AS chatId, text, trigger, task_id AS taskId, due, status, source,
    requested_by AS requestedBy, message_id AS messageId, hint, created, completed
  FROM commitments`;
