import type { Timestamp } from '@norv/shared/records/timestamp';
import type { RunKind, RunTiming } from '@norv/shared/records/timing';
import { OWNER_ID } from '@norv/shared/team/people';
import { statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { id, now, RESTARTED } from './core.ts';
import type { Store } from './index.ts';
import { IN_ROUNDS } from './people.ts';
import { changeRow } from './rows.ts';

/** The last run on a chat's session, with the token counts of its first model call. */
export interface SessionRunStats {
  sessionRef: string;
  ended: Timestamp;
  /** Null where the harness reports no first call. */
  firstInput: number | null;
  firstCacheRead: number | null;
  firstCacheWrite: number | null;
}

export type RunStatus = 'running' | 'done' | 'error' | 'cancelled';

export interface NewRun {
  /** Null for a helper run that belongs to no agent. */
  agentId: string | null;
  chatId: string | null;
  kind: RunKind;
  /** The name of its adapter. */
  runtime: string;
  taskId?: string | null;
  /** When its turn was queued, in milliseconds since 1970. */
  queuedMs?: number;
}

/** Measured values of a run. Points in time are in milliseconds since 1970. */
export interface RunMarks {
  queuedMs?: number;
  /** When the harness process was started. */
  spawnedMs?: number;
  readyMs?: number;
  /** When the prompt was sent to the harness. */
  promptMs?: number;
  /** When the harness sent the model's first event, and its first text. */
  firstEventMs?: number;
  firstTextMs?: number;
  /** Whether the run used a warm process. */
  warm?: boolean;
  /**
   * The hashes of system prompt and tools. If one of them differs from the previous run's, the prompt cache could not be
   * used.
   */
  systemHash?: string;
  toolHash?: string;
}

/** A finished voice call. */
export interface NewCall {
  agentId: string;
  chatId: string;
  messageId: string | null;
  start: Timestamp;
  end: Timestamp;
  durationMs: number;
  /** The number of utterances of the person. */
  turns: number;
  interruptions: number;
  /** The booked costs of the call's runs when it ended. */
  costEur: number;
  /** The estimated costs of speech recognition and speech output, which are never booked. */
  estimatedCostEur: number;
  /** Provider and voice, joined by a slash. */
  voice: string | null;
  runIds: readonly string[];
}

/** The prefix of the entry with a run's cost estimate. The run's id follows. See `services/budget/estimates.ts`. */
export const ESTIMATE_KEY = 'task:estimate:';

/** The runs of all harnesses with their response times, and voice calls. */
export const runs = {
  startRun(this: Store, { agentId, chatId, kind, runtime, taskId = null, queuedMs }: NewRun): string {
    const runId = id('run');
    statement(
      this.db,
      `INSERT INTO runs (id, agent_id, chat_id, task_id, kind, runtime, status, start, queued_ms, warm)
       VALUES (?, ?, ?, ?, ?, ?, 'running', ?, ?, ?)`,
    ).run(runId, agentId, chatId, taskId, kind, runtime, now(), queuedMs ?? null, queuedMs ? 0 : null);
    return runId;
  },

  /**
   * Ends a run. Without a given session the stored one stays, but an earlier error is cleared. Book the run's costs
   * first: its estimate is deleted.
   */
  endRun(
    this: Store,
    run: string,
    status: Exclude<RunStatus, 'running'>,
    { sessionRef = null, error = null }: { sessionRef?: string | null; error?: string | null } = {},
  ): void {
    statement(
      this.db,
      'UPDATE runs SET status = ?, ended = ?, session_ref = coalesce(?, session_ref), error = ? WHERE id = ?',
    ).run(status, now(), sessionRef, error, run);
    this.deleteSetting(ESTIMATE_KEY + run);
  },

  /** Only the given marks are written. */
  setRunTiming(this: Store, run: string, marks: RunMarks): void {
    changeRow(this.db, 'runs', run, {
      queued_ms: marks.queuedMs,
      spawned_ms: marks.spawnedMs,
      ready_ms: marks.readyMs,
      prompt_ms: marks.promptMs,
      first_event_ms: marks.firstEventMs,
      first_text_ms: marks.firstTextMs,
      warm: marks.warm,
      system_hash: marks.systemHash,
      tool_hash: marks.toolHash,
    });
  },

  runStatus(this: Store, run: string): RunStatus | null {
    return valueStatement<RunStatus>(this.db, 'SELECT status FROM runs WHERE id = ?').get(run) ?? null;
  },

  /** Whether the model has written anything in this run. */
  hasText(this: Store, run: string): boolean {
    const sql = 'SELECT first_text_ms IS NOT NULL FROM runs WHERE id = ?';
    return valueStatement<number>(this.db, sql).get(run) === 1;
  },

  /** The chat of a run, and its task if it has one. Null for an unknown run. */
  runPlace(this: Store, run: string): { chatId: string | null; taskId: string | null } | null {
    const sql = 'SELECT chat_id AS chatId, task_id AS taskId FROM runs WHERE id = ?';
    return statement<{ chatId: string | null; taskId: string | null }>(this.db, sql).get(run) ?? null;
  },

  /** The chat of a run. Null if it has none, or if `run` is null. */
  runChat(this: Store, run: string | null): string | null {
    return valueStatement<string | null>(this.db, 'SELECT chat_id FROM runs WHERE id = ?').get(run) ?? null;
  },

  /**
   * When the agent's last successful turn in the chat started. Failed and stopped turns don't count, because the agent
   * may never have received them. Helper runs, for example for the chat's topic, don't count either.
   */
  lastShortRun(this: Store, chat: string, agent: string): Timestamp | null {
    return (
      valueStatement<Timestamp>(
        this.db,
        `SELECT start FROM runs
         WHERE chat_id = ? AND kind = 'short' AND agent_id = ? AND status = 'done'
         ORDER BY start DESC LIMIT 1`,
      ).get(chat, agent) ?? null
    );
  },

  /** Whether the agent was writing an answer with a question in the chat at this time. */
  wasWritingQuestion(this: Store, chat: string, agent: string, time: Timestamp): boolean {
    const found = valueStatement<number>(
      this.db,
      `SELECT 1
       FROM (SELECT id, start, ended FROM runs WHERE chat_id = ? AND kind = 'short' AND agent_id = ? AND start <= ?
         ORDER BY start DESC LIMIT 1) r
       JOIN messages m ON m.chat_id = ? AND m.created BETWEEN r.start AND r.ended AND m.run_id = r.id
       WHERE r.ended > ? AND instr(m.text, '?') > 0 LIMIT 1`,
    ).get(chat, agent, time, chat, time);
    return found !== undefined;
  },

  /** Whether the end of the daemon has cut off the agent's last turn in the chat. */
  cutOffByRestart(this: Store, chat: string, agent: string): boolean {
    const error = valueStatement<string | null>(
      this.db,
      `SELECT error FROM runs
       WHERE chat_id = ? AND kind = 'short' AND agent_id = ? AND status <> 'running'
       ORDER BY start DESC LIMIT 1`,
    ).get(chat, agent);
    return error === RESTARTED;
  },

  /**
   * Whether a run on the session that the chat would resume has ended since this time. Every turn asks this, and in a
   * busy chat the newest run answers it.
   */
  sessionUsedSince(this: Store, chat: string, time: Timestamp): boolean {
    const found = valueStatement<number>(
      this.db,
      `SELECT 1
       FROM (SELECT * FROM runs WHERE chat_id = ? AND kind = 'short' ORDER BY start DESC LIMIT 100) r
       JOIN chats c ON c.id = r.chat_id AND c.session_ref = r.session_ref
       WHERE r.ended >= ? LIMIT 1`,
    ).get(chat, time);
    return found !== undefined;
  },

  /**
   * The run that ended last on the session that the chat would resume. Only the chat's 100 newest turns are searched.
   */
  lastSessionRun(this: Store, chat: string): SessionRunStats | null {
    return (
      statement<SessionRunStats>(
        this.db,
        `SELECT r.session_ref AS sessionRef, r.ended, r.first_input AS firstInput,
           r.first_cache_read AS firstCacheRead, r.first_cache_write AS firstCacheWrite
         FROM (SELECT rowid, * FROM runs WHERE chat_id = ? AND kind = 'short' ORDER BY start DESC LIMIT 100) r
         JOIN chats c ON c.id = r.chat_id AND c.session_ref = r.session_ref
         WHERE r.ended IS NOT NULL
         ORDER BY r.ended DESC, r.rowid DESC LIMIT 1`,
      ).get(chat) ?? null
    );
  },

  /** The first answer in a chat that an agent gave on this session. Null if there is none. */
  firstAnswerOnSession(this: Store, chat: string, sessionRef: string): string | null {
    const sql = `SELECT m.id FROM messages m JOIN runs r ON r.id = m.run_id
       WHERE m.chat_id = ? AND r.kind = 'short' AND r.session_ref = ?
       ORDER BY m.created, m.rowid LIMIT 1`;
    return valueStatement<string>(this.db, sql).get(chat, sessionRef) ?? null;
  },

  /**
   * The response times of the newest measured runs of all people, for the owner. Titles of chats that the owner can't
   * see, and names of other people's private agents, are left out.
   */
  runTimings(this: Store, limit = 50): RunTiming[] {
    return statement<TimingRow>(
      this.db,
      `SELECT r.id, r.kind, r.start, r.ended, r.warm,
         r.queued_ms AS queued, coalesce(r.prompt_ms, r.spawned_ms) AS prompted, r.ready_ms AS ready,
         r.first_event_ms AS firstEvent, r.first_text_ms AS firstText,
         CASE WHEN a.visibility = 'private' AND a.owner_user_id <> ? THEN NULL ELSE a.name END AS agentName,
         CASE WHEN c.id IS NULL OR c.user_id = ? OR c.id IN ${IN_ROUNDS} THEN
           coalesce(CASE WHEN r.kind = 'work' THEN t.title END, c.title)
         END AS title
       FROM runs r
       LEFT JOIN agents a ON a.id = r.agent_id
       LEFT JOIN tasks t ON t.id = r.task_id
       LEFT JOIN chats c ON c.id = coalesce(r.chat_id, t.chat_id)
       WHERE r.queued_ms IS NOT NULL
       ORDER BY r.start DESC, r.rowid DESC LIMIT ?`,
    )
      .all(OWNER_ID, OWNER_ID, OWNER_ID, Math.min(Math.max(limit, 1), 200))
      .map(toTiming);
  },

  /**
   * Stores a voice call. Call it after the call's message was added. The costs of the call's runs are then included in
   * that message.
   */
  saveCall(this: Store, { runIds, ...call }: NewCall): string {
    const callId = id('cal');
    tx(this.db, () => {
      statement(
        this.db,
        `INSERT INTO calls (id, agent_id, chat_id, message_id, start, ended, duration_ms, turns, interruptions,
           cost_eur, estimated_cost_eur, voice)
         VALUES (@callId, @agentId, @chatId, @messageId, @start, @end, @durationMs, @turns, @interruptions,
           @costEur, @estimatedCostEur, @voice)`,
      ).run({ callId, ...call });
      const link = statement(
        this.db,
        'INSERT INTO call_runs (call_id, run_id) VALUES (?, ?) ON CONFLICT DO NOTHING',
      );
      for (const runId of runIds) link.run(callId, runId);
    });
    return callId;
  },
};

interface TimingRow extends Pick<RunTiming, 'id' | 'kind' | 'start' | 'agentName' | 'title'> {
  ended: Timestamp | null;
  warm: number | null;
  queued: number;
  /** Runs of old releases only have the time at which the process was started. */
  prompted: number | null;
  ready: number | null;
  firstEvent: number | null;
  firstText: number | null;
}

function toTiming(row: TimingRow): RunTiming {
  const { queued, prompted } = row;
  return {
    id: row.id,
    kind: row.kind,
    agentName: row.agentName,
    title: row.title,
    warm: row.warm === null ? null : row.warm === 1,
    start: row.start,
    totalMs: span(queued, row.ended === null ? null : Date.parse(row.ended)),
    prepMs: span(queued, prompted),
    startMs: span(prompted, row.ready),
    firstEventMs: span(queued, row.firstEvent),
    firstTextMs: span(queued, row.firstText),
  };
}

function span(from: number | null, to: number | null): number | null {
  return from === null || to === null ? null : Math.max(0, to - from);
}
