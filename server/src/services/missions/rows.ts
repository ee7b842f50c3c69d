/** All SQL of the missions. Other files read and write missions only through these functions. */

import { parseTexts } from '@norv/shared/json';
import type { CardOf, RunningMission } from '@norv/shared/records/cards';
import type { Mission, MissionStatus, MissionStep, MissionStepStatus } from '@norv/shared/records/mission';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { type SqlParams, statement, valueStatement } from '#db/statements.ts';
import { CARD_IS_OPEN, CARD_TASK, cardField } from '#db/store/card-sql.ts';
import { id, now } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';
import { IN_ROUNDS } from '#db/store/people.ts';
import { changeRow } from '#db/store/rows.ts';
import type { PlannedStep } from './plan.ts';

export interface NewMission
  extends Pick<
    Mission,
    'chatId' | 'requestedBy' | 'goal' | 'criteria' | 'assumptions' | 'rationale' | 'deadline'
  > {
  workspaceId: string;
}

/** Columns to change. A missing one keeps its value, and null clears it. */
export interface MissionPatch {
  message_id?: string;
  goal?: string;
  /** A JSON list, like `assumptions`. */
  criteria?: string;
  assumptions?: string;
  status?: MissionStatus;
  failures?: number;
  hint?: string | null;
  finished?: Timestamp;
  deadline_noted?: boolean;
}

/** Columns to change. A missing one keeps its value, and null clears it. */
export interface StepPatch {
  agent_id?: string;
  agent_name?: string;
  status?: MissionStepStatus;
  task_id?: string | null;
  attempts?: number;
  reviews_failed?: number;
  held_prompts?: string | null;
  summary?: string | null;
  hint?: string | null;
}

/** An open `mission-check` card with its message. */
export interface OpenCheck {
  messageId: string;
  card: CardOf<'mission-check'>;
}

const IS_ACTIVE = "status IN ('running', 'waiting')";

// Missions

export function readMission(store: Store, missionId: string): Mission | null {
  return select(store, 'WHERE id = ?', missionId)[0] ?? null;
}

/** The mission if its steps may still run. */
export function readActive(store: Store, missionId: string): Mission | null {
  return select(store, `WHERE id = ? AND ${IS_ACTIVE}`, missionId)[0] ?? null;
}

/** The missions that a person's lists show, newest change first, without those of deleted chats and replaced plans. */
export function missionsFor(store: Store, person: string, limit: number): Mission[] {
  return select(
    store,
    `WHERE status <> 'superseded' AND chat_id IN (
       SELECT id FROM chats
       WHERE deleted IS NULL AND (user_id = ? OR (type = 'group' AND id IN ${IN_ROUNDS}))
     )
     ORDER BY updated DESC, rowid DESC LIMIT ?`,
    person,
    person,
    limit,
  );
}

/** The running missions of a person's own chats, oldest first. */
export function activeMissionsOf(store: Store, person: string): Mission[] {
  return select(
    store,
    `WHERE ${IS_ACTIVE} AND chat_id IN (SELECT id FROM chats WHERE deleted IS NULL AND user_id = ?)
     ORDER BY created, rowid`,
    person,
  );
}

export function activeMissionIds(store: Store): string[] {
  return valueStatement<string>(
    store.db,
    `SELECT id FROM missions WHERE ${IS_ACTIVE} ORDER BY created, rowid`,
  ).all();
}

/** The running missions of a chat for the card of a new plan, oldest first. */
export function runningIn(store: Store, chatId: string): RunningMission[] {
  return statement<RunningMission>(
    store.db,
    `SELECT goal, message_id AS messageId FROM missions WHERE chat_id = ? AND ${IS_ACTIVE}
     ORDER BY created, rowid`,
  ).all(chatId);
}

/** The proposed missions of a chat, oldest first. */
export function proposedIn(store: Store, chatId: string): string[] {
  return valueStatement<string>(
    store.db,
    "SELECT id FROM missions WHERE chat_id = ? AND status = 'proposed' ORDER BY created, rowid",
  ).all(chatId);
}

/** The missions of these chats that run, wait, or are still proposed, oldest first. */
export function openMissionsIn(store: Store, chatIds: readonly string[]): Mission[] {
  return select(
    store,
    `WHERE status IN ('proposed', 'running', 'waiting') AND chat_id IN (SELECT value FROM json_each(?))
     ORDER BY created, rowid`,
    JSON.stringify(chatIds),
  );
}

/** The most missions that `missionsSince` returns, because prompts list what each of them has done. */
const SINCE_MAX = 10;

/** The newest missions of a chat that have not ended before a time, oldest first. */
export function missionsSince(store: Store, chatId: string, since: string): Mission[] {
  return select(
    store,
    'WHERE chat_id = ? AND (finished IS NULL OR finished > ?) ORDER BY created, rowid',
    chatId,
    since,
  ).slice(-SINCE_MAX);
}

/** The tasks that run for a mission now, also those of failed steps with which a person has gone on. */
export function workingTasks(store: Store, { steps }: Mission): string[] {
  return steps.flatMap(({ status, taskId }) => {
    const isWorking =
      status === 'running' ||
      status === 'checking' ||
      (status === 'failed' && taskId !== null && store.taskHead(taskId)?.status !== 'blocked');
    return isWorking && taskId ? taskId : [];
  });
}

export function insertMission(store: Store, values: NewMission): string {
  const missionId = id('msn');
  statement(
    store.db,
    `INSERT INTO missions (id, workspace_id, chat_id, requested_by, goal, criteria, assumptions, rationale,
       budget_eur, deadline, status, created, updated)
     VALUES (@missionId, @workspaceId, @chatId, @requestedBy, @goal, @criteria, @assumptions, @rationale,
       0, @deadline, 'proposed', @now, @now)`,
  ).run({
    missionId,
    workspaceId: values.workspaceId,
    chatId: values.chatId,
    requestedBy: values.requestedBy,
    goal: values.goal,
    criteria: JSON.stringify(values.criteria),
    assumptions: JSON.stringify(values.assumptions),
    rationale: values.rationale,
    deadline: values.deadline,
    now: now(),
  });
  return missionId;
}

export function setMission(store: Store, missionId: string, patch: MissionPatch): void {
  changeRow(store.db, 'missions', missionId, { ...patch, updated: now() });
}

/** Adds costs that are not part of the steps' current tasks, such as reviews or earlier attempts. */
export function addExtraCost(store: Store, missionId: string, eur: number): void {
  statement(
    store.db,
    'UPDATE missions SET extra_cost_eur = extra_cost_eur + ?, updated = ? WHERE id = ?',
  ).run(eur, now(), missionId);
}

/** Whether the person has agreed that the mission continues after its deadline. */
export function deadlineNoted(store: Store, missionId: string): boolean {
  const sql = 'SELECT deadline_noted FROM missions WHERE id = ?';
  return valueStatement<number>(store.db, sql).get(missionId) === 1;
}

// Steps

/**
 * Adds steps after the existing ones. `ids` maps the keys that steps may name in `after` to step ids, and the new steps
 * are added to it.
 */
export function insertSteps(
  store: Store,
  missionId: string,
  steps: readonly PlannedStep[],
  ids = new Map<string, string>(),
): void {
  for (const { key } of steps) ids.set(key, id('mst'));
  const offset =
    valueStatement<number>(
      store.db,
      'SELECT coalesce(max(position) + 1, 0) FROM mission_steps WHERE mission_id = ?',
    ).get(missionId) ?? 0;
  const insert = statement(
    store.db,
    `INSERT INTO mission_steps (id, mission_id, position, title, brief, agent_id, agent_name, depends_on,
       checkpoint, status, created, updated)
     VALUES (@stepId, @missionId, @position, @title, @brief, @agentId, @agentName, @dependsOn,
       @checkpoint, 'pending', @now, @now)`,
  );
  for (const [index, step] of steps.entries()) {
    insert.run({
      stepId: ids.get(step.key) ?? '',
      missionId,
      position: offset + index,
      title: step.title,
      brief: step.brief,
      agentId: step.agentId,
      agentName: step.agentName,
      dependsOn: JSON.stringify(step.after.flatMap((key) => ids.get(key) ?? [])),
      checkpoint: Number(step.checkpoint),
      now: now(),
    });
  }
}

export function setStep(store: Store, stepId: string, patch: StepPatch): void {
  changeRow(store.db, 'mission_steps', stepId, { ...patch, updated: now() });
}

export function stepOfTask(store: Store, taskId: string): { missionId: string; stepId: string } | null {
  return (
    statement<{ missionId: string; stepId: string }>(
      store.db,
      `SELECT mission_id AS missionId, id AS stepId FROM mission_steps WHERE task_id = ?
       ORDER BY updated DESC, rowid DESC LIMIT 1`,
    ).get(taskId) ?? null
  );
}

/** Whether a step that has not begun, or begins again after a failure, will build on the result of the task. */
export function isAwaited(store: Store, taskId: string): boolean {
  return stepsAfter(store, taskId).some(({ status }) => status === 'pending' || status === 'failed');
}

/** The steps that have begun with the result of the task, while their mission is running. */
export function stepsMadeFrom(store: Store, taskId: string): MissionStep[] {
  const begun: MissionStepStatus[] = ['running', 'checking', 'checkpoint', 'done'];
  return stepsAfter(store, taskId).filter(({ status }) => begun.includes(status));
}

/** Whether steps of a running mission build on the result of the task, begun or not. */
export function hasStepsAfter(store: Store, taskId: string): boolean {
  return stepsAfter(store, taskId).some(({ status }) => status !== 'dropped');
}

/** The steps of a running mission that build on the result of the task. */
function stepsAfter(store: Store, taskId: string): MissionStep[] {
  const found = stepOfTask(store, taskId);
  const steps = (found && readActive(store, found.missionId)?.steps) ?? [];
  return steps.filter(({ dependsOn }) => dependsOn.includes(found?.stepId ?? ''));
}

/** Like `stepOfTask`, but returns null unless both the step and its mission are running. */
export function runningStepOfTask(
  store: Store,
  taskId: string,
): { missionId: string; stepId: string } | null {
  const found = stepOfTask(store, taskId);
  if (!found) return null;
  const isRunning = valueStatement<number>(
    store.db,
    `SELECT 1 FROM mission_steps s JOIN missions m ON m.id = s.mission_id
     WHERE s.id = ? AND s.status = 'running' AND m.${IS_ACTIVE}`,
  ).get(found.stepId);
  return isRunning ? found : null;
}

/** Returns how many reviews the current attempt of a step has failed. */
export function failedReviews(store: Store, stepId: string): number {
  const sql = 'SELECT reviews_failed FROM mission_steps WHERE id = ?';
  return valueStatement<number>(store.db, sql).get(stepId) ?? 0;
}

/** Returns the prompts of the runs that a hold at the cost limit prevented, oldest first. */
export function heldPrompts(store: Store, stepId: string): string[] {
  const sql = 'SELECT held_prompts FROM mission_steps WHERE id = ?';
  return parseTexts(valueStatement<string | null>(store.db, sql).get(stepId));
}

/**
 * Returns the task of a step whose start was interrupted before the task's id was stored in the step, or null. Such a
 * task has the step's agent and title, and was created after the step's last change.
 */
export function unlinkedTask(store: Store, stepId: string, givenBy: string): string | null {
  return (
    valueStatement<string>(
      store.db,
      `SELECT t.id FROM mission_steps s JOIN tasks t ON t.agent_id = s.agent_id
       WHERE s.id = ? AND t.title = s.title AND t.delegated_by = ? AND t.created >= s.updated
         AND NOT EXISTS (SELECT 1 FROM mission_steps other WHERE other.task_id = t.id)
       ORDER BY t.created DESC, t.rowid DESC LIMIT 1`,
    ).get(stepId, givenBy) ?? null
  );
}

/**
 * The tasks of all attempts of a step, oldest first. The step names only the latest. The earlier ones have its agent
 * and title.
 */
export function tasksOfStep(store: Store, stepId: string, givenBy: string): string[] {
  return valueStatement<string>(
    store.db,
    `SELECT t.id FROM mission_steps s JOIN tasks t ON t.agent_id = s.agent_id
     WHERE s.id = ? AND (t.id = s.task_id OR (
       t.title = s.title AND t.delegated_by = ? AND t.created >= s.created
         AND NOT EXISTS (SELECT 1 FROM mission_steps other WHERE other.task_id = t.id)))
     ORDER BY t.created, t.rowid`,
  ).all(stepId, givenBy);
}

// Cards

/** The answered questions of a task's latest run, oldest first. */
export function answersInLastRun(store: Store, taskId: string): CardOf<'question'>[] {
  return valueStatement<string>(
    store.db,
    `SELECT card FROM messages
     WHERE ${CARD_TASK} = ? AND ${cardField('type')} = 'question' AND ${cardField('status')} = 'answered'
       AND created >= (SELECT max(start) FROM runs WHERE task_id = ?)
     ORDER BY created, rowid`,
  )
    .all(taskId, taskId)
    .map((card) => JSON.parse(card));
}

/** The open decisions of a mission, oldest first. */
export function openChecks(
  store: Store,
  { id: missionId, chatId, created }: Pick<Mission, 'id' | 'chatId' | 'created'>,
): OpenCheck[] {
  // The index hint keeps SQLite from reading every message of the chat since the mission began.
  const rows = statement<{ messageId: string; card: string }>(
    store.db,
    `SELECT id AS messageId, card FROM messages INDEXED BY messages_open
     WHERE ${CARD_IS_OPEN} AND created >= ? AND chat_id = ?
       AND ${cardField('type')} = 'mission-check' AND ${cardField('missionId')} = ?
       AND ${cardField('status')} = 'open'
     ORDER BY created, rowid`,
  ).all(created, chatId, missionId);
  return rows.map(({ messageId, card }) => ({ messageId, card: JSON.parse(card) }));
}

/** The questions of a mission that people have answered with a wish, oldest first. */
export function checksWithWish(
  store: Store,
  { id: missionId, chatId, created }: Pick<Mission, 'id' | 'chatId' | 'created'>,
): { messageId: string; card: CardOf<'mission-check'> }[] {
  const rows = statement<{ messageId: string; card: string }>(
    store.db,
    `SELECT id AS messageId, card FROM messages
     WHERE chat_id = ? AND created >= ? AND ${cardField('type')} = 'mission-check'
       AND ${cardField('missionId')} = ? AND ${cardField('status')} = 'changed'
     ORDER BY created, rowid`,
  ).all(chatId, created, missionId);
  return rows.map(({ messageId, card }) => ({ messageId, card: JSON.parse(card) }));
}

// Records

interface MissionRow {
  id: string;
  chat_id: string;
  message_id: string | null;
  requested_by: string;
  goal: string;
  criteria: string;
  assumptions: string;
  rationale: string | null;
  budget_eur: number;
  deadline: Timestamp | null;
  status: MissionStatus;
  failures: number;
  extra_cost_eur: number;
  hint: string | null;
  created: Timestamp;
  updated: Timestamp;
  finished: Timestamp | null;
}

interface StepRow {
  id: string;
  mission_id: string;
  title: string;
  brief: string;
  agent_id: string | null;
  agent_name: string;
  depends_on: string;
  checkpoint: number;
  status: MissionStepStatus;
  task_id: string | null;
  attempts: number;
  summary: string | null;
  hint: string | null;
}

/** Reads any number of missions with three queries. */
function select(store: Store, where: string, ...params: SqlParams): Mission[] {
  const rows = statement<MissionRow>(store.db, `SELECT * FROM missions ${where}`).all(...params);
  if (rows.length === 0) return [];
  const steps = statement<StepRow>(
    store.db,
    `SELECT * FROM mission_steps WHERE mission_id IN (SELECT value FROM json_each(?))
     ORDER BY position, created, rowid`,
  ).all(JSON.stringify(rows.map((row) => row.id)));
  const costs = taskCosts(
    store,
    steps.flatMap((step) => step.task_id ?? []),
  );
  return rows.map((row) =>
    toMission(
      row,
      steps.filter((step) => step.mission_id === row.id).map((step) => toStep(step, costs)),
    ),
  );
}

/** Returns the booked costs in euros by task id. Tasks without costs are missing. */
export function taskCosts(store: Store, taskIds: readonly string[]): Map<string, number> {
  if (taskIds.length === 0) return new Map();
  const rows = statement<{ task: string; eur: number }>(
    store.db,
    `SELECT r.task_id AS task, sum(c.eur) AS eur FROM runs r JOIN costs c ON c.run_id = r.id
     WHERE r.task_id IN (SELECT value FROM json_each(?)) GROUP BY r.task_id`,
  ).all(JSON.stringify(taskIds));
  return new Map(rows.map(({ task, eur }) => [task, eur]));
}

function toMission(row: MissionRow, steps: MissionStep[]): Mission {
  const costEur = steps.reduce((sum, step) => sum + step.costEur, row.extra_cost_eur);
  return {
    id: row.id,
    chatId: row.chat_id,
    messageId: row.message_id,
    requestedBy: row.requested_by,
    goal: row.goal,
    criteria: parseTexts(row.criteria),
    assumptions: parseTexts(row.assumptions),
    budgetEur: row.budget_eur,
    deadline: row.deadline,
    status: row.status,
    costEur: Math.round(costEur * 10_000) / 10_000,
    failures: row.failures,
    hint: row.hint,
    rationale: row.rationale,
    steps,
    created: row.created,
    updated: row.updated,
    finished: row.finished,
  };
}

function toStep(row: StepRow, costs: ReadonlyMap<string, number>): MissionStep {
  return {
    id: row.id,
    title: row.title,
    brief: row.brief,
    agentId: row.agent_id,
    agentName: row.agent_name,
    dependsOn: parseTexts(row.depends_on),
    checkpoint: row.checkpoint === 1,
    status: row.status,
    taskId: row.task_id,
    attempts: row.attempts,
    summary: row.summary,
    hint: row.hint,
    costEur: (row.task_id && costs.get(row.task_id)) || 0,
  };
}
