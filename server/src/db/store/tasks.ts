import { parseJson } from '@norv/shared/json';
import type { Message } from '@norv/shared/records/message';
import type { PlanStep, Task, TaskCheckResult, TaskStatus, TaskWait } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import type { RowSource } from '../row-cache.ts';
import { arrayStatement, type SqlParams, statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { cardField } from './card-sql.ts';
import { id, now } from './core.ts';
import type { Store } from './index.ts';
import { IN_ROUNDS, TASK_SEES } from './people.ts';
import { changeRow } from './rows.ts';

export interface NewTask {
  workspaceId: string;
  title: string;
  description: string;
  agentId: string;
  chatId: string | null;
  /** The message that triggered it. */
  createdFromMessage?: string | null;
  projectId?: string | null;
  /** The agent that delegated the task. */
  delegatedBy?: string | null;
  /** The person who requested the task. Missing: the person whom `requesterIn` returns. */
  requestedBy?: string | null | undefined;
}

/** Missing fields keep their values; null clears a field. */
export interface TaskPatch {
  status?: TaskStatus;
  plan?: readonly PlanStep[];
  step?: string | null;
  hint?: string | null;
  /** Missing: a new status or step ends the wait. */
  waitsFor?: TaskWait | null;
  /** Missing: a new status or hint clears it. */
  obstacle?: string | null;
  sessionRef?: string | null;
  title?: string;
}

/** The fields of a task that can be read without summing its costs. */
export type TaskHead = Pick<Task, 'id' | 'title' | 'status' | 'agentId' | 'chatId'>;

const SELECT_HEADS = 'SELECT id, title, status, agent_id AS agentId, chat_id AS chatId FROM tasks';

/** Whether the person corrected the result afterwards; null if that is not known. */
type Corrected = boolean | null;

/** Background tasks. */
export const tasks = {
  /**
   * The tasks that a person may see, newest change first: the latest ones, and unfinished ones however old they are.
   * Without a person, those of everybody.
   */
  tasks(this: Store, person: string | null, limit?: number): Task[] {
    return this.taskRows.get(taskIdsOf(this, person, limit)).map(toTask);
  },

  /** Returns the tasks in the order of the ids. */
  tasksById(this: Store, ids: readonly string[]): Task[] {
    return ids.length === 0 ? [] : this.taskRows.get(ids).map(toTask);
  },

  /** All tasks that wait for this, however old they are. */
  waitingTasks(this: Store, waitsFor: TaskWait): Task[] {
    return select(
      this,
      `WHERE t.status = 'waiting' AND t.waits_for = ? AND ${AGENT_IS_THERE} ${OLDEST}`,
      waitsFor,
    );
  },

  /** The tasks that a previous process left running. Call it at start-up, before any task runs. */
  interruptedTasks(this: Store): Task[] {
    return select(this, `WHERE t.status = 'running' ${OLDEST}`);
  },

  /** The tasks that have not started yet or that wait, oldest change first. */
  newOrWaitingTasks(this: Store): Task[] {
    return select(this, `WHERE t.status IN ('new', 'waiting') AND ${AGENT_IS_THERE} ${OLDEST}`);
  },

  /** The chats of the colleagues to whom agents, except one, have given tasks from this chat in a period. */
  partChats(this: Store, chat: string, since: Timestamp, until: Timestamp | null, except = ''): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT DISTINCT t.chat_id FROM messages m JOIN tasks t ON t.id = m.task_id AND t.delegated_by = m.agent_id
       WHERE m.chat_id = ? AND m.created >= ? AND m.created <= coalesce(?, m.created)
         AND ${cardField('type')} = 'task' AND t.chat_id <> m.chat_id AND m.agent_id <> ?`,
    ).all(chat, since, until, except);
  },

  /** The other chat from which an agent has given the task to its colleague, where its own card for the task is. */
  taskGivenIn(this: Store, task: string): string | undefined {
    return valueStatement<string>(
      this.db,
      `SELECT m.chat_id FROM tasks t JOIN messages m ON m.task_id = t.id AND +m.agent_id = t.delegated_by
       WHERE t.id = ? AND ${cardField('type')} = 'task' AND m.chat_id <> t.chat_id`,
    ).get(task);
  },

  tasksForChat(this: Store, chat: string): Task[] {
    return select(this, `WHERE t.chat_id = ? ${NEWEST}`, chat);
  },

  /** An agent's latest 50 tasks and its latest 50 unfinished ones, newest change first. */
  tasksForAgent(this: Store, agent: string): Task[] {
    return this.tasksById(this.latestTasks(agent).map(({ id }) => id));
  },

  /** The ids of an agent's tasks that are neither done nor cancelled, however old they are. */
  unfinishedTasks(this: Store, agent: string): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT id FROM tasks WHERE agent_id = ? AND status NOT IN ('done', 'cancelled') ORDER BY created, rowid`,
    ).all(agent);
  },

  /**
   * The tasks that `tasksForAgent` returns, with only the fields for the agent's status. Cheap enough to be called
   * often for every agent.
   */
  latestTasks(this: Store, agent: string): Pick<Task, 'id' | 'status' | 'chatId' | 'updated'>[] {
    const read = (rest: string) =>
      arrayStatement<[id: string, status: TaskStatus, chatId: string | null, updated: Timestamp]>(
        this.db,
        `SELECT t.id, t.status, t.chat_id, t.updated FROM tasks t ${rest}`,
      )
        .all(agent)
        .map(([id, status, chatId, updated]) => ({ id, status, chatId, updated }));
    const latest = read(`WHERE t.agent_id = ? ${NEWEST} LIMIT ${LATEST_TASKS}`);
    if (latest.length < LATEST_TASKS) return latest;
    const listed = new Set(latest.map(({ id }) => id));
    const unfinished = read(
      `INDEXED BY tasks_status WHERE t.agent_id = ? AND t.status IN (${UNFINISHED}) ${NEWEST} LIMIT ${LATEST_TASKS}`,
    );
    return [...latest, ...unfinished.filter(({ id }) => !listed.has(id))];
  },

  /** The time of the latest change of a person's tasks, by agent. A task without a chat belongs to the owner. */
  latestTaskChanges(this: Store, person: string): Map<string, Timestamp> {
    const rows = arrayStatement<[agent: string, updated: Timestamp]>(
      this.db,
      `SELECT t.agent_id, max(t.updated) FROM tasks t LEFT JOIN chats c ON c.id = t.chat_id
       WHERE t.agent_id IS NOT NULL AND coalesce(c.user_id, '${OWNER_ID}') = ? GROUP BY t.agent_id`,
    ).all(person);
    return new Map(rows);
  },

  /** The unfinished tasks that an agent has delegated, newest change first. */
  delegatedTasks(this: Store, by: string): Task[] {
    const where = `WHERE t.status IN (${UNFINISHED}) AND t.delegated_by = ? AND ${AGENT_IS_THERE}`;
    return select(this, `${where} ${NEWEST}`, by);
  },

  /**
   * The ids of the tasks that an agent has delegated and that are new, running or waiting, as far as the person may see
   * them.
   */
  openDelegations(this: Store, by: string, person: string): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT t.id FROM tasks t
       WHERE t.status IN ('new', 'running', 'waiting') AND t.delegated_by = ? AND ${AGENT_IS_THERE} AND ${TASK_SEES}`,
    ).all(by, person, person);
  },

  task(this: Store, task: string): Task | null {
    return select(this, 'WHERE t.id = ?', task)[0] ?? null;
  },

  taskHead(this: Store, task: string): TaskHead | null {
    return statement<TaskHead>(this.db, `${SELECT_HEADS} WHERE id = ?`).get(task) ?? null;
  },

  /** The tasks of all agents that are neither done nor cancelled. */
  unfinishedTaskHeads(this: Store): TaskHead[] {
    const sql = `${SELECT_HEADS} WHERE status IN ('new', 'running', 'waiting', 'paused', 'blocked')`;
    return statement<TaskHead>(this.db, sql).all();
  },

  createTask(this: Store, values: NewTask): Task {
    const { chatId, title, createdFromMessage = null } = values;
    const taskId = id('tsk');
    tx(this.db, () => {
      statement(
        this.db,
        `INSERT INTO tasks (id, workspace_id, title, description, status, agent_id, chat_id, project_id,
           created_from_message, delegated_by, requested_by, created, updated)
         VALUES (@taskId, @workspaceId, @title, @description, 'new', @agentId, @chatId, @projectId,
           @createdFromMessage, @delegatedBy, @requestedBy, @now, @now)`,
      ).run({
        taskId,
        workspaceId: values.workspaceId,
        title,
        description: values.description,
        agentId: values.agentId,
        chatId,
        projectId: values.projectId ?? null,
        createdFromMessage,
        delegatedBy: values.delegatedBy ?? null,
        requestedBy: values.requestedBy ?? this.requesterIn(chatId),
        now: now(),
      });
      this.audit(values.agentId, 'task.created', taskId, { title });
    });
    const task = this.task(taskId);
    if (!task) throw new Error('The new task is missing');
    return task;
  },

  /** Changes a task and the time of its last change, even if the patch is empty. Null if the task does not exist. */
  updateTask(this: Store, task: string, patch: TaskPatch): Task | null {
    this.writeTask(task, patch);
    return this.task(task);
  },

  /** Like `updateTask`, but doesn't read the task, which adds up its costs. */
  writeTask(this: Store, task: string, patch: TaskPatch): void {
    const time = now();
    const { status, plan, step, hint } = patch;
    const clearedBy = (...changes: unknown[]) =>
      changes.some((change) => change !== undefined) ? null : undefined;
    changeRow(this.db, 'tasks', task, {
      status,
      finished: status === undefined ? undefined : status === 'done' ? time : null,
      plan: plan && JSON.stringify(plan),
      step,
      hint,
      waits_for: patch.waitsFor === undefined ? clearedBy(status, step) : patch.waitsFor,
      obstacle: patch.obstacle === undefined ? clearedBy(status, hint) : patch.obstacle,
      session_ref: patch.sessionRef,
      title: patch.title,
      updated: time,
    });
  },

  taskPlan(this: Store, task: string): Task['plan'] {
    return toPlan(valueStatement<string>(this.db, 'SELECT plan FROM tasks WHERE id = ?').get(task));
  },

  /** The agent that delegated the task, if any. Cheaper than `task`, which adds up costs. */
  taskDelegator(this: Store, task: string): string | null {
    const sql = 'SELECT delegated_by FROM tasks WHERE id = ?';
    return valueStatement<string | null>(this.db, sql).get(task) ?? null;
  },

  /** Makes the next run of each task in this chat start a new session, which gets a summary of the task so far. */
  resetTaskSessions(this: Store, chat: string): void {
    statement(this.db, 'UPDATE tasks SET session_ref = NULL WHERE chat_id = ?').run(chat);
  },

  /** The harness session that the task's next run resumes. */
  taskSessionRef(this: Store, task: string): string | null {
    const sql = 'SELECT session_ref FROM tasks WHERE id = ?';
    return valueStatement<string | null>(this.db, sql).get(task) ?? null;
  },

  /** Stores the result of the check that runs before a task's result is delivered. */
  setTaskCheck(this: Store, task: string, result: TaskCheckResult, note: string | null): void {
    changeRow(this.db, 'tasks', task, { check_result: result, check_note: note });
  },

  /**
   * Marks a finished task as reviewed for lessons. Returns false if it already was, so that each task is reviewed only
   * once.
   */
  markTaskLearned(this: Store, task: string, corrected: Corrected): boolean {
    const { changes } = statement(
      this.db,
      'UPDATE tasks SET learned = ?, corrected = ? WHERE id = ? AND learned IS NULL',
    ).run(now(), corrected === null ? null : Number(corrected), task);
    return changes === 1;
  },

  taskLearned(this: Store, task: string): { learned: Timestamp | null; corrected: Corrected } {
    const row = statement<{ learned: Timestamp | null; corrected: number | null }>(
      this.db,
      'SELECT learned, corrected FROM tasks WHERE id = ?',
    ).get(task);
    return { learned: row?.learned ?? null, corrected: toCorrected(row?.corrected ?? null) };
  },

  /** The tasks that were finished since a time and not yet reviewed for lessons, oldest first. */
  tasksAwaitingRetro(this: Store, since: Timestamp): Task[] {
    return select(
      this,
      `WHERE t.status = 'done' AND t.learned IS NULL AND t.finished >= ? ORDER BY t.finished, t.rowid`,
      since,
    );
  },

  /** The tasks that an agent finished since a time, newest first. */
  doneTasksOf(
    this: Store,
    agent: string,
    since: Timestamp,
    limit = 200,
  ): (Task & { corrected: Corrected })[] {
    return selectRows(
      this,
      `WHERE t.agent_id = ? AND t.status = 'done' AND t.finished >= ?
       ORDER BY t.finished DESC, t.rowid DESC LIMIT ?`,
      agent,
      since,
      limit,
    ).map((row) => ({ ...toTask(row), corrected: toCorrected(row.corrected) }));
  },

  /** The first message that a person wrote in the chat itself after a time. After a result, it may be a correction. */
  firstHumanMessageAfter(this: Store, chat: string, after: Timestamp): Message | null {
    const message = valueStatement<string>(
      this.db,
      `SELECT id FROM messages
       WHERE chat_id = ? AND created > ? AND author = 'human' AND task_id IS NULL
       ORDER BY created, rowid LIMIT 1`,
    ).get(chat, after);
    return message ? this.message(message) : null;
  },

  /** Of these tasks, those that are not the owner's alone: another person requested them, or they belong to a round. */
  tasksBeyondOwner(
    this: Store,
    ids: readonly string[],
  ): { id: string; agentId: string; chatId: string | null; projectId: string | null }[] {
    return statement<{ id: string; agentId: string; chatId: string | null; projectId: string | null }>(
      this.db,
      `SELECT t.id, t.agent_id AS agentId, t.chat_id AS chatId, t.project_id AS projectId
       FROM tasks t LEFT JOIN chats c ON c.id = t.chat_id
       WHERE t.id IN (SELECT value FROM json_each(?)) AND t.agent_id IS NOT NULL
         AND (coalesce(t.requested_by, c.user_id, '${OWNER_ID}') <> '${OWNER_ID}' OR c.type = 'group')
       ORDER BY t.rowid`,
    ).all(JSON.stringify(ids));
  },
};

/** The ids of the tasks that `tasks` returns, in the same order. */
export function taskIdsOf(store: Store, person: string | null, limit = 300): string[] {
  const ids = (from: string, ...params: SqlParams) =>
    valueStatement<string>(store.db, `SELECT t.id FROM ${from} ${NEWEST} LIMIT ?`).all(...params, limit);
  const query = (index: string, condition: string) => {
    if (person === null) return ids(`tasks t ${index} WHERE ${AGENT_IS_THERE} ${condition}`);
    if (isOwner(person)) {
      return ids(`tasks t ${index} WHERE ${AGENT_IS_THERE} AND ${TASK_SEES} ${condition}`, person, person);
    }
    // A member's query starts from the member's chats. Reading all tasks from the newest backwards would be slow for a
    // member with few tasks.
    const ofChats = `t.chat_id IN (SELECT id FROM chats WHERE user_id = ? OR id IN ${IN_ROUNDS})`;
    return ids(
      `tasks t INDEXED BY tasks_chat WHERE ${ofChats} AND ${AGENT_IS_THERE} ${condition}`,
      person,
      person,
    );
  };
  const latest = query('', '');
  if (latest.length < limit) return latest;
  // The unfinished tasks that are not among the latest ones are older than all of these, so the order stays.
  return [...new Set([...latest, ...query('INDEXED BY tasks_status', `AND t.status IN (${UNFINISHED})`)])];
}

/** How many tasks of an agent are listed whatever their state, and how many unfinished ones. */
const LATEST_TASKS = 50;
const UNFINISHED = "'new', 'running', 'waiting', 'paused', 'blocked'";
const NEWEST = 'ORDER BY t.updated DESC, t.rowid DESC';
const OLDEST = 'ORDER BY t.updated, t.rowid';

/** Excludes tasks of archived agents. Tasks without an agent are included. */
const AGENT_IS_THERE = 'NOT EXISTS (SELECT 1 FROM agents WHERE id = t.agent_id AND archived IS NOT NULL)';

/** The maximal length of a result's title in lists. */
const RESULT_TITLE_MAX = 160;

const BOOKED = (sum: string): string =>
  `(SELECT sum(${sum}) FROM runs JOIN costs ON costs.run_id = runs.id WHERE runs.task_id = t.id)`;

/** Reads tasks `t` with the values that are summed or looked up for each of them, such as costs. */
export const TASK_SELECT = `
  SELECT t.id, t.workspace_id, t.title, t.description, t.status, t.agent_id, t.chat_id, t.project_id, t.plan,
    t.step, t.hint, t.budget_eur, t.delegated_by, t.requested_by, t.created_from_message, t.created, t.updated,
    t.finished, t.check_result, t.check_note, t.corrected, t.waits_for, t.obstacle,
    ${BOOKED('eur')} AS eur,
    ${BOOKED('tokens_in + tokens_out')} AS tokens,
    CASE WHEN t.status = 'done' THEN (
      SELECT ${cardField('title')} FROM messages
      WHERE task_id = t.id AND ${cardField('type')} = 'result' ORDER BY created DESC, rowid DESC LIMIT 1
    ) END AS result_title
  FROM tasks t`;

export const TASK_ROWS: RowSource<TaskRow> = {
  name: 'task',
  read: (db, ids) =>
    statement<TaskRow>(db, `${TASK_SELECT} WHERE t.id IN (SELECT value FROM json_each(?))`).all(
      JSON.stringify(ids),
    ),
  idOf: ({ id }) => id,
  tables: {
    tasks: (row) => `${row}.id`,
    messages: (row) => `${row}.task_id`,
    runs: (row) => `${row}.task_id`,
    costs: (row) => `(SELECT task_id FROM runs WHERE id = ${row}.run_id)`,
  },
};

export interface TaskRow {
  id: string;
  workspace_id: string;
  title: string;
  description: string;
  status: TaskStatus;
  agent_id: string | null;
  chat_id: string | null;
  project_id: string | null;
  plan: string;
  step: string | null;
  hint: string | null;
  budget_eur: number | null;
  delegated_by: string | null;
  requested_by: string | null;
  created_from_message: string | null;
  created: Timestamp;
  updated: Timestamp;
  finished: Timestamp | null;
  check_result: TaskCheckResult | null;
  check_note: string | null;
  corrected: number | null;
  waits_for: TaskWait | null;
  obstacle: string | null;
  eur: number | null;
  tokens: number | null;
  result_title: string | null;
}

export function toTask(row: TaskRow): Task {
  return {
    id: row.id,
    workspaceId: row.workspace_id,
    title: row.title,
    description: row.description,
    status: row.status,
    agentId: row.agent_id,
    chatId: row.chat_id,
    projectId: row.project_id,
    plan: toPlan(row.plan),
    step: row.step,
    hint: row.hint,
    waitsFor: row.waits_for,
    obstacle: row.obstacle,
    budgetEur: row.budget_eur,
    delegatedBy: row.delegated_by,
    requestedBy: row.requested_by,
    costEur: row.eur ?? 0,
    tokens: row.tokens ?? 0,
    createdFromMessage: row.created_from_message,
    created: row.created,
    updated: row.updated,
    finished: row.finished,
    resultTitle: row.result_title === null ? null : cut(String(row.result_title), RESULT_TITLE_MAX),
    check: row.check_result && { result: row.check_result, note: row.check_note },
  };
}

function toPlan(stored: string | undefined): Task['plan'] {
  const plan = parseJson(stored);
  return Array.isArray(plan) ? plan : [];
}

function selectRows(store: Store, rest: string, ...params: SqlParams): TaskRow[] {
  return statement<TaskRow>(store.db, `${TASK_SELECT} ${rest}`).all(...params);
}

function select(store: Store, rest: string, ...params: SqlParams): Task[] {
  return selectRows(store, rest, ...params).map(toTask);
}

function toCorrected(stored: number | null): Corrected {
  return stored === null ? null : stored === 1;
}
