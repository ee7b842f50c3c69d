import { parseJson } from '@norv/shared/json';
import type {
  Routine,
  RoutineEvent,
  RoutineRun,
  RoutineRunStatus,
  RoutineStatus,
} from '@norv/shared/records/routine';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { id, now } from './core.ts';
import type { Store } from './index.ts';
import { changeRow } from './rows.ts';

export interface NewRoutine
  extends Pick<
    Routine,
    'agentId' | 'chatId' | 'title' | 'kind' | 'text' | 'schedule' | 'alsoAtNight' | 'messageId'
  > {
  workspaceId: string;
  /** "time" when missing. */
  trigger?: Routine['trigger'];
  maxPerDay?: number | null;
  /** The person who has asked for the routine. Missing: the person whom `requesterIn` returns. */
  requestedBy?: string | null | undefined;
}

/** Missing fields keep their values; null clears a field. A new hint without `waitsFor` clears that field. */
export type RoutinePatch = Partial<
  Pick<
    Routine,
    | 'chatId'
    | 'requestedBy'
    | 'messageId'
    | 'title'
    | 'text'
    | 'schedule'
    | 'alsoAtNight'
    | 'maxPerDay'
    | 'status'
    | 'lastRun'
    | 'runCount'
    | 'hint'
    | 'waitsFor'
  >
>;

export interface NewRoutineEvent
  extends Pick<RoutineEvent, 'routineId' | 'method' | 'headers' | 'body' | 'size'> {
  contentType?: string | null;
}

/** A due slot of a routine with the fields that only the daemon needs. */
export interface RoutineRunRow extends RoutineRun {
  /** How often the agent has been woken for this slot. */
  attempts: number;
  /** True when the slot failed for a reason that needs no action by a person. */
  incidental: boolean;
}

export interface NewRoutineRun extends Pick<RoutineRun, 'slot' | 'plannedAt' | 'status'> {
  reason?: string | null;
  endedAt?: Timestamp | null;
  incidental?: boolean;
}

/** Missing fields keep their values; null clears a field. */
export type RoutineRunPatch = Partial<
  Pick<
    RoutineRunRow,
    'status' | 'reason' | 'startedAt' | 'endedAt' | 'runId' | 'costEur' | 'attempts' | 'incidental'
  >
>;

/**
 * Routines, the calls of their webhooks, and the slots (scheduled times) of their schedules with the outcome of each.
 */
export const routines = {
  createRoutine(this: Store, values: NewRoutine): Routine {
    const routineId = id('rou');
    statement(
      this.db,
      `INSERT INTO routines (id, workspace_id, agent_id, chat_id, title, kind, trigger, text, schedule,
         also_at_night, budget_eur, max_per_day, status, requested_by, message_id, created)
       VALUES (@routineId, @workspaceId, @agentId, @chatId, @title, @kind, @trigger, @text, @schedule,
         @alsoAtNight, 0, @maxPerDay, 'active', @requestedBy, @messageId, @now)`,
    ).run({
      routineId,
      workspaceId: values.workspaceId,
      agentId: values.agentId,
      chatId: values.chatId,
      title: values.title,
      kind: values.kind,
      trigger: values.trigger ?? 'time',
      text: values.text,
      schedule: values.schedule,
      alsoAtNight: values.alsoAtNight ? 1 : 0,
      maxPerDay: values.maxPerDay ?? null,
      requestedBy: values.requestedBy ?? this.requesterIn(values.chatId),
      messageId: values.messageId,
      now: now(),
    });
    const routine = this.routine(routineId);
    if (!routine) throw new Error('The new routine is missing');
    return routine;
  },

  routine(this: Store, routine: string): Routine | null {
    const row = statement<RoutineRow>(this.db, `${SELECT_ROUTINES} WHERE id = ?`).get(routine);
    return row ? toRoutine(row) : null;
  },

  /** The routines that match, oldest first. */
  routines(
    this: Store,
    { agentId = null, status = null }: { agentId?: string | null; status?: RoutineStatus | null } = {},
  ): Routine[] {
    return statement<RoutineRow>(
      this.db,
      `${SELECT_ROUTINES}
       WHERE (@agentId IS NULL OR agent_id = @agentId) AND (@status IS NULL OR status = @status)
       ORDER BY created, rowid`,
    )
      .all({ agentId, status })
      .map(toRoutine);
  },

  /** Null if the routine does not exist. */
  updateRoutine(this: Store, routine: string, patch: RoutinePatch): Routine | null {
    changeRow(this.db, 'routines', routine, {
      chat_id: patch.chatId,
      requested_by: patch.requestedBy,
      message_id: patch.messageId,
      title: patch.title,
      text: patch.text,
      schedule: patch.schedule,
      also_at_night: patch.alsoAtNight,
      max_per_day: patch.maxPerDay,
      status: patch.status,
      last_run: patch.lastRun,
      run_count: patch.runCount,
      hint: patch.hint,
      waits_for: patch.hint === undefined ? patch.waitsFor : (patch.waitsFor ?? null),
    });
    return this.routine(routine);
  },

  /**
   * Stores the hash with which incoming calls are checked, and the encrypted token from which the person can see the
   * address again.
   */
  setRoutineWebhook(this: Store, routine: string, hash: string | null, sealedToken: string | null): void {
    changeRow(this.db, 'routines', routine, { webhook_hash: hash, webhook_token: sealedToken });
  },

  routineWebhook(this: Store, routine: string): { hash: string | null; token: string | null } {
    const webhook = statement<{ hash: string | null; token: string | null }>(
      this.db,
      'SELECT webhook_hash AS hash, webhook_token AS token FROM routines WHERE id = ?',
    ).get(routine);
    return webhook ?? { hash: null, token: null };
  },

  addRoutineEvent(this: Store, values: NewRoutineEvent): RoutineEvent {
    const event: RoutineEvent = {
      id: id('evt'),
      routineId: values.routineId,
      receivedAt: now(),
      method: values.method,
      contentType: values.contentType ?? null,
      headers: values.headers,
      body: values.body,
      size: values.size,
      status: 'processed',
      hint: null,
    };
    statement(
      this.db,
      `INSERT INTO routine_events (id, routine_id, received, method, content_type, headers, body, size, status,
         hint)
       VALUES (@id, @routineId, @receivedAt, @method, @contentType, @headers, @body, @size, @status, @hint)`,
    ).run({ ...event, headers: JSON.stringify(event.headers) });
    return event;
  },

  routineEvent(this: Store, event: string): RoutineEvent | null {
    const row = statement<EventRow>(this.db, `${SELECT_EVENTS} WHERE id = ?`).get(event);
    return row ? toEvent(row) : null;
  },

  /** The calls of a routine's webhook, newest first. */
  routineEvents(this: Store, routine: string, limit = 50): RoutineEvent[] {
    return statement<EventRow>(
      this.db,
      `${SELECT_EVENTS} WHERE routine_id = ? ORDER BY received DESC, rowid DESC LIMIT ?`,
    )
      .all(routine, limit)
      .map(toEvent);
  },

  /** Returns how many calls the webhook has received since a time. */
  countRoutineEvents(this: Store, routine: string, since: Timestamp): number {
    return (
      valueStatement<number>(
        this.db,
        'SELECT count(*) FROM routine_events WHERE routine_id = ? AND received >= ?',
      ).get(routine, since) ?? 0
    );
  },

  /** Counts the calls that the agent has not begun to work on. `reason` says why they wait, if people were told. */
  waitingRoutineCalls(this: Store, routine: string): { count: number; reason: string | null } {
    const waiting = statement<{ count: number; reason: string | null }>(
      this.db,
      `SELECT count(*) AS count, max(reason) AS reason FROM waiting_turns
       WHERE cause = 'webhook' AND ref = ? AND begun IS NULL`,
    ).get(routine);
    return waiting ?? { count: 0, reason: null };
  },

  /** Deletes old webhook calls, but none that still waits. */
  cleanUpRoutineEvents(this: Store, routine: string, keep = 50): void {
    statement(
      this.db,
      `DELETE FROM routine_events
       WHERE routine_id = @routine AND id NOT IN (
         SELECT id FROM routine_events WHERE routine_id = @routine ORDER BY received DESC, rowid DESC LIMIT @keep
       ) AND id NOT IN (SELECT text FROM waiting_turns WHERE cause = 'webhook' AND ref = @routine)`,
    ).run({ routine, keep });
  },

  /** Stores a due slot. Changes nothing if the slot is already stored. */
  addRoutineRun(this: Store, routine: string, run: NewRoutineRun): RoutineRunRow {
    statement(
      this.db,
      `INSERT INTO routine_runs (id, routine_id, slot, planned, status, reason, ended, incidental)
       VALUES (@id, @routine, @slot, @plannedAt, @status, @reason, @endedAt, @incidental)
       ON CONFLICT (routine_id, slot) DO NOTHING`,
    ).run({
      id: id('rrun'),
      routine,
      slot: run.slot,
      plannedAt: run.plannedAt,
      status: run.status,
      reason: run.reason ?? null,
      endedAt: run.endedAt ?? null,
      incidental: run.incidental ? 1 : 0,
    });
    const row = statement<RunRow>(this.db, `${SELECT_RUNS} WHERE routine_id = ? AND slot = ?`).get(
      routine,
      run.slot,
    );
    if (!row) throw new Error('The slot of the routine is missing');
    return toRun(row);
  },

  /**
   * Claims a due slot and records under `key` that the schedule has advanced to it. One transaction writes both, so
   * that a kill in between can neither lose a slot nor start it twice.
   */
  claimRoutineSlot(
    this: Store,
    routine: string,
    key: string,
    { slot, plannedAt, status }: Pick<RoutineRun, 'slot' | 'plannedAt' | 'status'>,
  ): RoutineRunRow {
    return tx(this.db, () => {
      this.writeSetting(key, slot, plannedAt);
      return this.addRoutineRun(routine, { slot, plannedAt, status });
    });
  },

  /**
   * Stores slots that passed while the daemon was not running, and advances the schedule to `anchor` in the same
   * transaction.
   */
  recordMissedRoutineRuns(
    this: Store,
    routine: string,
    key: string,
    missed: readonly { slot: string; plannedAt: Timestamp; reason: string }[],
    anchor: { slot: string | null; time: Timestamp },
    endedAt: Timestamp,
  ): void {
    tx(this.db, () => {
      for (const run of missed) {
        this.addRoutineRun(routine, { ...run, status: 'missed', endedAt, incidental: true });
      }
      this.writeSetting(key, anchor.slot, anchor.time);
    });
  },

  /** The slot that waits or runs. A routine has at most one. */
  openRoutineRun(this: Store, routine: string): RoutineRunRow | null {
    const row = statement<RunRow>(
      this.db,
      `${SELECT_RUNS} WHERE routine_id = ? AND ${RUN_IS_OPEN} ORDER BY planned DESC, rowid DESC LIMIT 1`,
    ).get(routine);
    return row ? toRun(row) : null;
  },

  updateRoutineRun(this: Store, run: string, patch: RoutineRunPatch): void {
    changeRow(this.db, 'routine_runs', run, {
      status: patch.status,
      reason: patch.reason,
      started: patch.startedAt,
      ended: patch.endedAt,
      run_id: patch.runId,
      cost_eur: patch.costEur,
      attempts: patch.attempts,
      incidental: patch.incidental,
    });
  },

  deleteRoutineRun(this: Store, run: string): void {
    statement(this.db, 'DELETE FROM routine_runs WHERE id = ?').run(run);
  },

  /** The latest slots first. With `closed`, only those that have ended. */
  routineRuns(
    this: Store,
    routine: string,
    { limit = 20, closed = false }: { limit?: number; closed?: boolean } = {},
  ): RoutineRunRow[] {
    return statement<RunRow>(
      this.db,
      `${SELECT_RUNS} WHERE routine_id = ? ${closed ? `AND NOT ${RUN_IS_OPEN}` : ''}
       ORDER BY planned DESC, rowid DESC LIMIT ?`,
    )
      .all(routine, limit)
      .map(toRun);
  },

  /** Deletes old slots, but none that waits or runs. */
  cleanUpRoutineRuns(this: Store, routine: string, keep = 200): void {
    statement(
      this.db,
      `DELETE FROM routine_runs
       WHERE routine_id = @routine AND NOT ${RUN_IS_OPEN} AND id NOT IN (
         SELECT id FROM routine_runs WHERE routine_id = @routine ORDER BY planned DESC, rowid DESC LIMIT @keep
       )`,
    ).run({ routine, keep });
  },
};

const SELECT_ROUTINES = `
  SELECT id, agent_id AS agentId, chat_id AS chatId, title, kind, trigger, text, schedule,
    also_at_night AS alsoAtNight, budget_eur AS budgetEur, max_per_day AS maxPerDay, status,
    requested_by AS requestedBy, message_id AS messageId, created, last_run AS lastRun, run_count AS runCount, hint,
    waits_for AS waitsFor
  FROM routines`;

type RoutineRow = Omit<Routine, 'alsoAtNight'> & { alsoAtNight: number };

function toRoutine(row: RoutineRow): Routine {
  return { ...row, alsoAtNight: row.alsoAtNight === 1 };
}

/** A call is new as long as it waits for the agent. */
const SELECT_EVENTS = `
  SELECT id, routine_id AS routineId, received AS receivedAt, method, content_type AS contentType, headers, body,
    size, hint,
    CASE WHEN EXISTS (
      SELECT 1 FROM waiting_turns
      WHERE cause = 'webhook' AND ref = routine_id AND text = routine_events.id AND begun IS NULL
    ) THEN 'new' ELSE status END AS status
  FROM routine_events`;

type EventRow = Omit<RoutineEvent, 'headers'> & { headers: string };

function toEvent(row: EventRow): RoutineEvent {
  return { ...row, headers: (parseJson(row.headers) ?? {}) as Record<string, string> };
}

const SELECT_RUNS = `
  SELECT id, routine_id AS routineId, slot, planned AS plannedAt, started AS startedAt, ended AS endedAt, status,
    reason, run_id AS runId, cost_eur AS costEur, attempts, incidental
  FROM routine_runs`;

const OPEN_STATUSES = ['pending', 'running'] satisfies RoutineRunStatus[];
const RUN_IS_OPEN = `status IN ('${OPEN_STATUSES.join("', '")}')`;

type RunRow = Omit<RoutineRunRow, 'incidental'> & { incidental: number };

function toRun(row: RunRow): RoutineRunRow {
  return { ...row, incidental: row.incidental === 1 };
}
