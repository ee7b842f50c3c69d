import { listOf, parseJson, parseTexts } from '@norv/shared/json';
import type { GroupStatus } from '@norv/shared/records/round';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { type SqlParams, statement, valueStatement } from '../statements.ts';
import { cardField } from './card-sql.ts';
import { id, now } from './core.ts';
import type { Store } from './index.ts';
import { changeRow } from './rows.ts';

/** The end of a pass whose question a person has dismissed. Stored passes are recognised by it, so it must not change. */
export const DISMISSED = 'ohne Antwort beendet';

/**
 * A pass of a round: everything that follows one message of a person, an opening or a wake-up, until the round rests.
 */
export interface GroupCycle {
  id: string;
  chatId: string;
  created: Timestamp;
  posts: number;
  costEur: number;
  /** Posts and costs at the moment when the pass was last continued after a pause. Limits count from there. */
  postBase: number;
  costBase: number;
  status: GroupStatus | 'stopped';
  endReason: string | null;
  /** The pass rests until one of the round's tasks ends, or until the model can be reached again. */
  waitsForTasks: boolean;
}

/** Missing fields keep their values; null clears a field. A new status without `waitsForTasks` ends that wait. */
export type GroupCyclePatch = Partial<Omit<GroupCycle, 'id' | 'chatId' | 'created'>>;

/** The passes of rounds. */
export const cycles = {
  /** Begins a pass. `startMessage` is null if no message started it. */
  createCycle(this: Store, round: string, startMessage: string | null): string {
    const cycleId = id('cyc');
    statement(
      this.db,
      `INSERT INTO group_cycles (id, chat_id, start_message_id, created, updated)
       VALUES (@cycleId, @round, @startMessage, @now, @now)`,
    ).run({ cycleId, round, startMessage, now: now() });
    return cycleId;
  },

  cycle(this: Store, cycle: string): GroupCycle | null {
    return select(this, 'WHERE id = ?', cycle);
  },

  lastCycle(this: Store, round: string): GroupCycle | null {
    return select(this, 'WHERE chat_id = ? ORDER BY created DESC, rowid DESC LIMIT 1', round);
  },

  /** The id of the message that started the pass of a post, or null if a reminder or routine did. */
  passStart(this: Store, post: string): string | null {
    const sql =
      'SELECT c.start_message_id FROM messages m JOIN group_cycles c ON c.id = m.cycle_id WHERE m.id = ?';
    return valueStatement<string | null>(this.db, sql).get(post) ?? null;
  },

  updateCycle(this: Store, cycle: string, patch: GroupCyclePatch): void {
    changeRow(this.db, 'group_cycles', cycle, {
      posts: patch.posts,
      cost_eur: patch.costEur,
      post_base: patch.postBase,
      cost_base: patch.costBase,
      status: patch.status,
      end_reason: patch.endReason,
      waits_for_tasks: patch.waitsForTasks ?? (patch.status && false),
      updated: now(),
    });
  },

  /** Assigns tasks to a pass, so that their costs count for it. */
  addCycleTasks(this: Store, cycle: string, tasks: readonly string[]): void {
    if (tasks.length === 0) return;
    const all = new Set([...cycleTasks(this, cycle), ...tasks]);
    changeRow(this.db, 'group_cycles', cycle, { task_ids: JSON.stringify([...all]) });
  },

  /**
   * The runs whose costs count for a pass: those of its posts and tasks, and the moderator's. The moderator's runs have
   * no agent and began before the next pass.
   */
  cycleRunIds(this: Store, cycle: string): string[] {
    const posts = valueStatement<string>(
      this.db,
      'SELECT run_id FROM messages WHERE cycle_id = ? AND run_id IS NOT NULL ORDER BY created, rowid',
    ).all(cycle);
    const work = valueStatement<string>(
      this.db,
      'SELECT id FROM runs WHERE task_id IN (SELECT value FROM json_each(?)) ORDER BY start, rowid',
    ).all(JSON.stringify(cycleTasks(this, cycle)));
    const moderation = valueStatement<string>(
      this.db,
      `SELECT r.id FROM group_cycles c JOIN runs r ON r.chat_id = c.chat_id
       WHERE c.id = ? AND r.agent_id IS NULL AND r.start >= c.created AND NOT EXISTS (
         SELECT 1 FROM group_cycles next
         WHERE next.chat_id = c.chat_id AND (next.created, next.rowid) > (c.created, c.rowid)
           AND next.created <= r.start
       )
       ORDER BY r.start, r.rowid`,
    ).all(cycle);
    return [...new Set([...posts, ...work, ...moderation])];
  },

  /** The agents that posted in a pass, once per post, oldest first. */
  cycleSpeakers(this: Store, cycle: string): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT agent_id FROM messages
       WHERE cycle_id = ? AND author = 'agent' AND agent_id IS NOT NULL AND run_id IS NOT NULL
         AND status = 'done' AND text <> '' AND ${cardField('type')} IS NOT 'group-note'
       ORDER BY created, rowid`,
    ).all(cycle);
  },

  /** Ends the passes that a previous process left running, and returns them. Call it at start-up. */
  resetRunningCycles(this: Store): { id: string; chatId: string; startMessage: string | null }[] {
    return statement<{ id: string; chatId: string; startMessage: string | null }>(
      this.db,
      `UPDATE group_cycles SET status = 'idle', end_reason = 'Neustart', updated = ?
       WHERE status = 'running' RETURNING id, chat_id AS chatId, start_message_id AS startMessage`,
    ).all(now());
  },

  /**
   * The messages of people that the passes answer which run, wait for a person or are paused, oldest first. `begun` are
   * the agents that have begun to speak since the message.
   */
  openRequests(this: Store): { cycleId: string; chatId: string; messageId: string; begun: string[] }[] {
    return statement<{ cycleId: string; chatId: string; messageId: string; begun: string }>(
      this.db,
      `SELECT c.id AS cycleId, c.chat_id AS chatId, m.id AS messageId, (
         SELECT json_group_array(agent_id) FROM messages
         WHERE chat_id = c.chat_id AND (created, rowid) > (m.created, m.rowid)
           AND cycle_id IS NOT NULL AND run_id IS NOT NULL
       ) AS begun
       FROM group_cycles c CROSS JOIN messages m ON m.cycle_id = c.id AND m.author = 'human'
       WHERE c.status IN ('running', 'waiting', 'paused')
       ORDER BY m.created, m.rowid`,
    )
      .all()
      .map((row) => ({ ...row, begun: parseTexts(row.begun) }));
  },
};

function select(store: Store, rest: string, ...params: SqlParams): GroupCycle | null {
  const row = statement<Omit<GroupCycle, 'waitsForTasks'> & { waitsForTasks: number }>(
    store.db,
    `SELECT id, chat_id AS chatId, created, posts, cost_eur AS costEur, post_base AS postBase, cost_base AS costBase,
       status, end_reason AS endReason, waits_for_tasks AS waitsForTasks
     FROM group_cycles ${rest}`,
  ).get(...params);
  return row ? { ...row, waitsForTasks: row.waitsForTasks === 1 } : null;
}

function cycleTasks(store: Store, cycle: string): unknown[] {
  const sql = 'SELECT task_ids FROM group_cycles WHERE id = ?';
  const tasks = parseJson(valueStatement<string | null>(store.db, sql).get(cycle));
  return listOf(tasks);
}
