import { parseJson } from '@norv/shared/json';
import type { ApprovalStatus, Effect, GrantScope } from '@norv/shared/records/approval';
import type { ApprovalLogRow } from '@norv/shared/records/rules';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { CEO_ID, isOwner } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { mapTexts } from '#base/masking.ts';
import { arrayStatement, statement } from '../statements.ts';
import { cardField } from './card-sql.ts';
import { id, now } from './core.ts';
import type { Store } from './index.ts';
import { changeRow } from './rows.ts';

/** A tool call that needs a person's decision. */
export interface NewApproval {
  runId: string | null;
  taskId: string | null;
  agentId: string | null;
  tool: string;
  input: unknown;
  effect: Effect;
  /** The chat of a call that belongs to no task. */
  chatId?: string | null;
}

export interface ApprovalRow {
  id: string;
  runId: string | null;
  taskId: string | null;
  agentId: string | null;
  /** The message that shows the approval's card. */
  messageId: string | null;
  tool: string;
  /** The tool's input without signatures of the daemon's own links and without vault values. */
  input: unknown;
  effect: Effect;
  status: ApprovalStatus;
  /** The reason that was given for the decision. */
  rationale: string | null;
  /** The input as a person changed it before approving; null if it was approved unchanged. */
  inputChanged: unknown;
  /** Whether the approved action has been carried out. */
  consumed: boolean;
  created: Timestamp;
  decided: Timestamp | null;
}

export interface ApprovalDecision {
  rationale?: string | null;
  inputChanged?: unknown;
  /** The id of a person, or of the CEO. */
  decidedBy?: string | null;
  scope?: GrantScope | null;
}

export interface HumanApproval
  extends Pick<ApprovalRow, 'id' | 'taskId' | 'agentId' | 'tool' | 'input' | 'effect'> {
  status: 'approved' | 'rejected';
  decided: Timestamp;
}

/** A file that a call has asked to send, in the version that its card shows. */
export interface AskedFile {
  approvalId: string;
  size: number;
  sha256: string;
}

export interface ApprovedPayment {
  chatId: string;
  tool: string;
  created: Timestamp;
  decided: Timestamp;
  /**
   * Whether the answer was an error or never came, or the approval is still unused because the app could not be reached.
   * The payment may have been made, or may follow.
   */
  isUncertain: boolean;
  /** The call as the agent asked for it, and as the person approved it. */
  inputs: unknown[];
}

export interface ApprovalLogFilter {
  agentId?: string | null;
  /** The id of a person, "rule:" with the id of a rule, or "ceo". */
  decidedBy?: string | null;
  status?: ApprovalLogRow['status'] | null;
  /** The range of the time of the decision. */
  from?: Timestamp | null;
  to?: Timestamp | null;
  /** Missing: all. */
  limit?: number | null;
  offset?: number;
}

/** A line of the approval log, without the names of agent and decider. */
export type ApprovalLogEntry = Omit<ApprovalLogRow, 'agentName' | 'decidedByLabel'>;

/** The approvals that agents requested, their decisions, and the actions that a trust rule allowed without asking. */
export const approvals = {
  createApproval(this: Store, values: NewApproval): string {
    return insertApproval(this, values, { status: 'open' });
  },

  /** Logs an action that a trust rule allowed. The entry counts as consumed, so nothing can run on it again. */
  logRuleApproval(
    this: Store,
    { ruleId, targets, ...values }: NewApproval & { ruleId: string; targets: string },
  ): string {
    return insertApproval(this, values, {
      status: 'approved',
      // The targets are stored as text, because the rule may be deleted later.
      rationale: cut(targets, RULE_TARGETS_MAX),
      decidedBy: `rule:${ruleId}`,
      scope: 'always',
    });
  },

  setApprovalMessage(this: Store, approval: string, message: string): void {
    changeRow(this.db, 'approvals', approval, { message_id: message });
  },

  approval(this: Store, approval: string): ApprovalRow | null {
    const row = statement<StoredApproval>(this.db, `${SELECT_APPROVALS} WHERE a.id = ?`).get(approval);
    return row ? toApproval(row) : null;
  },

  decideApproval(
    this: Store,
    approval: string,
    status: Exclude<ApprovalStatus, 'open'>,
    { rationale = null, inputChanged = null, decidedBy = null, scope = null }: ApprovalDecision = {},
  ): void {
    changeRow(this.db, 'approvals', approval, {
      status,
      rationale,
      // The person's own values are not masked, because this input is what runs.
      input_changed:
        inputChanged === null
          ? null
          : JSON.stringify(mapTexts(inputChanged, (text) => this.redactSignature(text))),
      decided: now(),
      decided_by: status === 'expired' ? null : decidedBy,
      scope: status === 'approved' ? scope : null,
    });
  },

  /** Marks the approval as used. Returns false if a call has already used it, because it allows only one. */
  approvalConsumed(this: Store, approval: string): boolean {
    const sql = 'UPDATE approvals SET consumed = 1 WHERE id = ? AND consumed = 0';
    return statement(this.db, sql).run(approval).changes === 1;
  },

  /** Makes an approval valid again whose action was not carried out. */
  returnApproval(this: Store, approval: string): void {
    changeRow(this.db, 'approvals', approval, { consumed: 0 });
  },

  /** The unused approvals of waiting, running and paused tasks for the tools with this prefix. */
  unusedTaskApprovals(this: Store, toolPrefix: string): ApprovalRow[] {
    return statement<StoredApproval>(
      this.db,
      `${SELECT_APPROVALS} JOIN tasks t ON t.id = a.task_id
       WHERE a.status = 'approved' AND a.consumed = 0 AND substr(a.tool, 1, length(@toolPrefix)) = @toolPrefix
         AND t.status IN ('waiting', 'running', 'paused') ORDER BY a.decided`,
    )
      .all({ toolPrefix })
      .map(toApproval);
  },

  /** Withdraws the approvals that the task has not used. Returns the messages with their cards. */
  endApprovals(this: Store, task: string): string[] {
    const sql = `UPDATE approvals SET consumed = 1 WHERE task_id = ? AND status = 'approved' AND consumed = 0
       RETURNING message_id AS messageId`;
    const ended = statement<{ messageId: string | null }>(this.db, sql).all(task);
    return ended.flatMap(({ messageId }) => messageId ?? []);
  },

  /** Gives an open approval to another call that asks for the same. */
  renewApproval(
    this: Store,
    approval: string,
    { runId, taskId, tool, input, effect, chatId = null }: Omit<NewApproval, 'agentId'>,
  ): void {
    const masked = this.maskedJson(input ?? {}, this.maskUser({ taskId, chatId, runId }));
    changeRow(this.db, 'approvals', approval, { run_id: runId, tool, input: masked, effect });
  },

  /**
   * The approvals of a task for this tool that are open, or that are approved and not used yet, latest first. The caller
   * has to compare the inputs.
   */
  taskApprovals(this: Store, task: string, tool: string, status: 'open' | 'approved'): ApprovalRow[] {
    return statement<StoredApproval>(
      this.db,
      `${SELECT_APPROVALS}
       WHERE a.task_id = ? AND a.status = ? AND a.tool = ? AND a.consumed = 0
       ORDER BY a.decided DESC, a.rowid DESC`,
    )
      .all(task, status, tool)
      .map(toApproval);
  },

  /** Like `taskApprovals`, for the calls of an agent in a chat. */
  chatApprovals(
    this: Store,
    chat: string,
    agent: string,
    tool: string,
    status: 'open' | 'approved',
  ): ApprovalRow[] {
    return statement<StoredApproval>(
      this.db,
      `${SELECT_APPROVALS} JOIN messages m ON m.id = a.message_id AND m.chat_id = a.chat_id
       WHERE a.task_id IS NULL AND a.chat_id = ? AND a.agent_id = ? AND a.tool = ?
         AND a.status = ? AND a.consumed = 0
       ORDER BY a.decided DESC, a.rowid DESC`,
    )
      .all(chat, agent, tool, status)
      .map(toApproval);
  },

  /** The files that calls have asked to send, with the ids of the approvals. `prefix` is that of the files' keys. */
  askedFiles(this: Store, prefix: string): AskedFile[] {
    return statement<AskedFile>(
      this.db,
      `SELECT substr(h.key, length(@prefix) + 1) AS approvalId, f.value ->> 'size' AS size,
         f.value ->> 'sha256' AS sha256
       FROM heartbeat h, json_each(h.value) f
       WHERE h.key >= @prefix AND h.key < @prefix || char(0x10FFFF)`,
    ).all({ prefix });
  },

  /** The approvals that a person decided themselves since a time, latest decision first. */
  humanApprovals(this: Store, person: string, since: Timestamp): HumanApproval[] {
    return statement<HumanApproval & { input: string }>(
      this.db,
      `SELECT id, task_id AS taskId, agent_id AS agentId, tool, input, effect, status, decided FROM approvals
       WHERE decided_by = ? AND decided >= ? AND status IN ('approved', 'rejected')
       ORDER BY decided DESC, rowid DESC`,
    )
      .all(person, since)
      .map((row) => ({ ...row, input: parseJson(row.input) ?? {} }));
  },

  /**
   * The payments that people have approved since a time, without those that were not made. The names of their tools
   * begin with `tools`.
   */
  approvedPayments(this: Store, tools: string, since: Timestamp): ApprovedPayment[] {
    // The list of people lets the query use the index on decisions.
    return statement<{
      chatId: string;
      tool: string;
      created: Timestamp;
      decided: Timestamp;
      consumed: number;
      outcome: string | null;
      asked: string;
      approved: string | null;
    }>(
      this.db,
      `SELECT m.chat_id AS chatId, a.tool, a.created, a.decided, a.consumed,
         ${cardField('outcome')} AS outcome, a.input AS asked, ${cardField('input')} AS approved
       FROM approvals a JOIN messages m ON m.id = a.message_id
       WHERE a.decided_by IN (SELECT id FROM users) AND a.decided >= @since
         AND substr(a.tool, 1, length(@tools)) = @tools AND a.effect = 'money' AND a.status = 'approved'
         AND ${cardField('outcome')} IS NOT 'skipped'
       ORDER BY a.decided DESC`,
    )
      .all({ tools, since })
      .map(({ asked, approved, consumed, outcome, ...row }) => ({
        ...row,
        isUncertain: consumed === 0 || outcome === 'failed' || outcome === 'unknown',
        inputs: [parseJson(asked), parseJson(approved)],
      }));
  },

  /**
   * Returns one page of the decided approvals, latest decision first, and the total number that the person may see.
   * Approvals in chats that the person can't see are left out. The owner gets them without content, and so learns only
   * that something was decided.
   */
  approvalLog(
    this: Store,
    person: string,
    { limit = null, offset = 0, ...filter }: ApprovalLogFilter = {},
  ): { rows: ApprovalLogEntry[]; total: number } {
    const agents = new Map<string, boolean>();
    const seesAgent = (agent: string): boolean => {
      const known = agents.get(agent) ?? this.seesAgent(agent, person);
      agents.set(agent, known);
      return known;
    };

    // Read the long inputs and cards only for the requested page.
    const seen = new Map<number, { chatId: string | null; full: boolean }>();
    for (const [rowid, agent, chatId] of decidedApprovals(this, filter)) {
      if (agent && !seesAgent(agent)) continue;
      const full = this.canSee(chatId, person);
      if (full || isOwner(person)) seen.set(rowid, { chatId, full });
    }

    const page = [...seen.keys()].slice(offset, limit === null ? undefined : offset + limit);
    const rows = statement<LogRow>(
      this.db,
      `SELECT a.rowid, a.id, a.created, a.decided, a.agent_id AS agentId, a.effect, a.status,
         a.decided_by AS decidedBy, a.scope, a.tool, a.rationale, a.task_id AS taskId,
         CASE WHEN ${cardField('type')} = 'approval' THEN coalesce(${cardField('title')}, '') ELSE a.tool END AS title
       FROM approvals a LEFT JOIN messages m ON m.id = a.message_id
       WHERE a.rowid IN (SELECT value FROM json_each(?))
       ORDER BY a.decided DESC, a.rowid DESC`,
    ).all(JSON.stringify(page));

    return {
      total: seen.size,
      rows: rows.map(({ rowid, tool, title, rationale, taskId, ...row }) => {
        const { chatId = null, full = false } = seen.get(rowid) ?? {};
        return full ? { ...row, full, tool, title, rationale, taskId, chatId } : { ...row, full };
      }),
    };
  },
};

const RULE_TARGETS_MAX = 300;

function insertApproval(
  store: Store,
  { runId, taskId, agentId, tool, input, effect, chatId = null }: NewApproval,
  decision: { status: ApprovalStatus } & ApprovalDecision,
): string {
  const approvalId = id('apr');
  const time = now();
  const decided = decision.status !== 'open';
  statement(
    store.db,
    `INSERT INTO approvals (id, run_id, task_id, agent_id, chat_id, tool, input, effect, status, rationale,
       consumed, created, decided, decided_by, scope)
     VALUES (@approvalId, @runId, @taskId, @agentId, @chatId, @tool, @input, @effect, @status, @rationale,
       @consumed, @created, @decided, @decidedBy, @scope)`,
  ).run({
    approvalId,
    runId,
    taskId,
    agentId,
    chatId,
    tool,
    input: store.maskedJson(input ?? {}, store.maskUser({ taskId, chatId, runId })),
    effect,
    status: decision.status,
    rationale: decision.rationale ?? null,
    consumed: decided ? 1 : 0,
    created: time,
    decided: decided ? time : null,
    decidedBy: decision.decidedBy ?? null,
    scope: decision.scope ?? null,
  });
  return approvalId;
}

const SELECT_APPROVALS = `
  SELECT a.id, a.run_id AS runId, a.task_id AS taskId, a.agent_id AS agentId, a.message_id AS messageId, a.tool,
    a.input, a.effect, a.status, a.rationale, a.input_changed AS inputChanged, a.consumed, a.created, a.decided
  FROM approvals a`;

interface StoredApproval extends Omit<ApprovalRow, 'input' | 'inputChanged' | 'consumed'> {
  input: string;
  inputChanged: string | null;
  consumed: number;
}

function toApproval(row: StoredApproval): ApprovalRow {
  return {
    ...row,
    input: parseJson(row.input) ?? {},
    inputChanged: parseJson(row.inputChanged) ?? null,
    consumed: row.consumed === 1,
  };
}

type LogRow = Omit<ApprovalLogEntry, 'full' | 'chatId'> &
  Required<Pick<ApprovalLogEntry, 'tool' | 'title' | 'rationale' | 'taskId'>> & { rowid: number };

/** All approvals that match, latest decision first, with the agent and chat that decide who may see them. */
function decidedApprovals(
  store: Store,
  filter: Omit<ApprovalLogFilter, 'limit' | 'offset'>,
): [rowid: number, agentId: string | null, chatId: string | null][] {
  const { agentId = null, decidedBy = null, status = null, from = null, to = null } = filter;
  return arrayStatement<[number, string | null, string | null]>(
    store.db,
    `SELECT rowid, agent_id, coalesce(
       (SELECT chat_id FROM tasks WHERE id = approvals.task_id),
       chat_id,
       (SELECT chat_id FROM messages WHERE id = approvals.message_id)
     )
     FROM approvals
     WHERE status <> 'open'
       AND (@agentId IS NULL OR agent_id = @agentId) AND (@decidedBy IS NULL OR decided_by = @decidedBy)
       AND (@status IS NULL OR status = @status)
       AND (@from IS NULL OR decided >= @from) AND (@to IS NULL OR decided <= @to)
     ORDER BY decided DESC, rowid DESC`,
  ).all({ agentId, decidedBy: decidedBy === 'ceo' ? CEO_ID : decidedBy, status, from, to });
}
