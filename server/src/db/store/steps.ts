import type { Effect } from '@norv/shared/records/approval';
import type { Screen, Step, StepDecision } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { cut } from '@norv/shared/text';
import { statement, valueStatement } from '../statements.ts';
import { id, now } from './core.ts';
import type { Store } from './index.ts';
import { stepRefId } from './messages.ts';
import { CHAT_SEES, chatSeesParams } from './people.ts';

/** The title of screenshots that a question's card shows. They are not deleted with the other old ones. */
export const QUESTION_SCREEN = 'Rückfrage';

export interface NewStep {
  runId: string;
  /** Null in a chat run. */
  taskId: string | null;
  tool: string;
  effect: Effect;
  summary: string;
  decision: StepDecision;
  input?: unknown;
}

/** The maximal length of a tool's stored input, in characters of its JSON text. */
const INPUT_MAX = 20_000;

/** The tool calls of runs, and the screenshots that were taken. */
export const steps = {
  addStep(this: Store, { runId, taskId, tool, effect, summary, decision, input }: NewStep): Step {
    const maskFor = this.maskUser({ taskId, runId });
    const stored = input === undefined ? null : cut(this.maskedJson(input, maskFor), INPUT_MAX);
    const step: StepRow = {
      id: id('stp'),
      runId,
      taskId,
      tool,
      effect,
      summary: this.mask(this.redactSignature(summary), maskFor),
      decision,
      created: now(),
      input: stored,
    };
    statement(
      this.db,
      `INSERT INTO steps (id, run_id, task_id, tool, effect, summary, decision, input, created)
       VALUES (@id, @runId, @taskId, @tool, @effect, @summary, @decision, @input, @created)`,
    ).run({ ...step });
    return toStep(this, step);
  },

  steps(this: Store, task: string): Step[] {
    return statement<StepRow>(
      this.db,
      `SELECT id, run_id AS runId, task_id AS taskId, tool, effect, summary, decision, created,
         CASE WHEN tool = 'supplement' THEN input END AS input
       FROM steps WHERE task_id = ? ORDER BY created, rowid`,
    )
      .all(task)
      .map((row) => toStep(this, row));
  },

  /**
   * The summaries of the task's newest steps, and of all that were allowed to act outside of Norvd, such as mails for
   * which one permission was enough. Whoever goes on must not repeat those that succeeded. Oldest first.
   */
  lastStepSummaries(this: Store, task: string, count: number): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT summary FROM steps
       WHERE task_id = ? AND (
         (effect NOT IN ('read', 'internal') AND decision IN ('auto', 'approved'))
           OR rowid IN (SELECT rowid FROM steps WHERE task_id = ? ORDER BY created DESC, rowid DESC LIMIT ?))
       ORDER BY created, rowid`,
    ).all(task, task, count);
  },

  addScreen(
    this: Store,
    { path, ...values }: Pick<Screen, 'taskId' | 'agentId' | 'title'> & { path: string },
  ): Screen {
    const screen: Screen = { id: id('scr'), ...values, time: now() };
    statement(
      this.db,
      `INSERT INTO screens (id, task_id, agent_id, title, path, time)
       VALUES (@id, @taskId, @agentId, @title, @path, @time)`,
    ).run({ ...screen, path });
    return screen;
  },

  /** The newest screenshots of a task or of an agent, oldest first. */
  screens(
    this: Store,
    of: { taskId: string; agentId?: string } | { taskId?: undefined; agentId: string },
    limit = 300,
  ): Screen[] {
    const [column, value] = of.taskId === undefined ? ['agent_id', of.agentId] : ['task_id', of.taskId];
    return statement<Screen>(
      this.db,
      `SELECT id, task_id AS taskId, agent_id AS agentId, title, time FROM screens
       WHERE ${column} = ? ORDER BY time DESC, rowid DESC LIMIT ?`,
    )
      .all(value, limit)
      .reverse();
  },

  /** The newest screenshots of an agent that a person may see, oldest first. */
  agentScreens(this: Store, agent: string, person: string, limit = 60): Screen[] {
    return statement<Screen>(
      this.db,
      `SELECT s.id, s.task_id AS taskId, s.agent_id AS agentId, s.title, s.time
       FROM screens s LEFT JOIN tasks t ON t.id = s.task_id
       WHERE s.agent_id = ? AND ${CHAT_SEES('t')} ORDER BY s.time DESC, s.rowid DESC LIMIT ?`,
    )
      .all(agent, ...chatSeesParams(person), limit)
      .reverse();
  },

  screenTask(this: Store, screen: string): string | null {
    const sql = 'SELECT task_id FROM screens WHERE id = ?';
    return valueStatement<string | null>(this.db, sql).get(screen) ?? null;
  },

  screenPath(this: Store, screen: string): string | null {
    return valueStatement<string>(this.db, 'SELECT path FROM screens WHERE id = ?').get(screen) ?? null;
  },

  /** The screenshots of a task except the newest `keep`. Those of questions are neither counted nor returned. */
  oldScreens(this: Store, task: string, keep: number): { id: string; path: string }[] {
    return statement<{ id: string; path: string }>(
      this.db,
      `SELECT id, path FROM screens WHERE task_id = ? AND title <> '${QUESTION_SCREEN}'
       ORDER BY time DESC, rowid DESC LIMIT -1 OFFSET ?`,
    ).all(task, keep);
  },

  /**
   * The tasks with screenshots that nobody may see any more, because they belong to the chats of removed people. Rounds
   * that others are in have got a new owner.
   */
  orphanedScreenTasks(this: Store): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT DISTINCT t.id FROM users u JOIN chats c ON c.user_id = u.id JOIN tasks t ON t.chat_id = c.id
       JOIN screens s ON s.task_id = t.id WHERE u.removed IS NOT NULL`,
    ).all();
  },

  /** The tasks of a chat that have screenshots. */
  screenTasksIn(this: Store, chat: string): string[] {
    const sql = 'SELECT id FROM tasks WHERE chat_id = ? AND id IN (SELECT task_id FROM screens)';
    return valueStatement<string>(this.db, sql).all(chat);
  },

  /** Deletes the rows of a task. The caller deletes the files. */
  deleteScreensOf(this: Store, task: string): void {
    statement(this.db, 'DELETE FROM screens WHERE task_id = ?').run(task);
  },

  /** Deletes only the row. The caller deletes the file. */
  deleteScreen(this: Store, screen: string): void {
    statement(this.db, 'DELETE FROM screens WHERE id = ?').run(screen);
  },
};

interface StepRow extends Omit<Step, 'ref'> {
  created: Timestamp;
  /** The tool's input, which is never sent to clients. */
  input: string | null;
}

function toStep(store: Store, { input, ...step }: StepRow): Step {
  const ref = store.supplementRef(step.taskId, stepRefId(step.tool, input));
  return ref ? { ...step, ref } : step;
}
