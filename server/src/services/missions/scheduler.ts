/** Starts the steps of running missions, finishes missions, and resumes them after a restart. */

import { errorText } from '@norv/shared/errors';
import { fmtEur } from '@norv/shared/format';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Mission, MissionStep, MissionStepStatus } from '@norv/shared/records/mission';
import type { Task } from '@norv/shared/records/task';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { cut, ofAgent, truncate } from '@norv/shared/text';
import { berlin } from '#base/time/berlin-time.ts';
import { StorageError, skipDuringOutage } from '#db/outage.ts';
import { now } from '#db/store/core.ts';
import { briefFor, ceoName, contextFor } from './brief.ts';
import { cancelOldTasks } from './cancelled-tasks.ts';
import { askHowToGoOn, outdate, postCheck, postSystemLine, refreshMissionCard, stepCount } from './cards.ts';
import { budgetStop, continueHeld } from './hold.ts';
import { incognitoRefusal } from './plan.ts';
import { dropGuidance, guidanceOf } from './replan.ts';
import { stepFailed } from './review.ts';
import {
  addExtraCost,
  deadlineNoted,
  openChecks,
  readActive,
  setMission,
  setStep,
  unlinkedTask,
} from './rows.ts';
import type { MissionsEngine } from './state.ts';

/** How many steps of one mission may run or be under review at the same time. */
const MISSION_PARALLEL = 3;

/**
 * Starts the steps that are ready, finishes the mission, or asks the person if no step can continue. Can be called at
 * any time and repeated after a failure. Contains no `await`, so two calls never start the same step.
 */
export function advance(engine: MissionsEngine, missionId: string): void {
  const { store, missions } = engine;
  const { replanning } = missions.state;
  cancelOldTasks(engine);
  const mission = repairStarts(engine, missionId);
  if (!mission) return;

  const live = mission.steps.filter(({ status }) => status !== 'dropped');
  const done = new Set(live.filter(({ status }) => status === 'done').map(({ id }) => id));
  const checks = openChecks(store, mission);
  const isUnsettled = replanning.has(missionId) || checks.some(({ card }) => card.kind === 'stuck');
  if (live.length > 0 && done.size === live.length && !isUnsettled) {
    finish(engine, mission);
    return;
  }
  // An open checkpoint delays only the steps that depend on it. Any other question delays the whole mission.
  if (isUnsettled || checks.some(({ card }) => card.kind !== 'checkpoint')) {
    refreshMissionCard(engine, missionId);
    return;
  }
  if (engine.norvRemaining() <= 0) {
    budgetStop(engine, mission);
    return;
  }

  const ready = live.filter(({ status, dependsOn }) => {
    return status === 'pending' && dependsOn.every((id) => done.has(id));
  });
  if (ready.length > 0 && isOverdue(engine, mission)) {
    deadlineStop(engine, mission, live);
    return;
  }
  const active = live.filter(({ status }) => status === 'running' || status === 'checking').length;
  for (const step of ready.slice(0, Math.max(0, MISSION_PARALLEL - active))) {
    if (!startStep(engine, mission, step)) break;
  }
  askIfStuck(engine, missionId);
}

function askIfStuck(engine: MissionsEngine, missionId: string): void {
  const { store, missions } = engine;
  const mission = readActive(store, missionId);
  const moving: MissionStepStatus[] = ['running', 'checking', 'checkpoint'];
  const canMove =
    !mission ||
    missions.state.replanning.has(missionId) ||
    mission.steps.some(({ status }) => moving.includes(status)) ||
    openChecks(store, mission).length > 0;
  if (canMove) {
    refreshMissionCard(engine, missionId);
    return;
  }
  const failed = mission.steps.find(({ status }) => status === 'failed') ?? null;
  askHowToGoOn(engine, mission, failed, failed?.hint || 'Kein Schritt kann starten.');
}

// Starting a step

/** Creates a task for the step's agent. Returns false if the step failed instead. */
function startStep(engine: MissionsEngine, mission: Mission, step: MissionStep): boolean {
  const { store, tasks } = engine;
  const fail = (reason: string) => {
    stepFailed(engine, mission.id, step.id, reason);
    return false;
  };
  const agent = step.agentId && !store.archived(step.agentId) ? store.agent(step.agentId) : null;
  if (!agent) return fail(`${step.agentName} gibt es nicht mehr.`);
  // The agent may have become incognito since the plan.
  const obstacle = agent.incognito ? incognitoRefusal(agent) : engine.chatObstacle(agent, mission.chatId);
  if (obstacle) return fail(obstacle);
  const chat = chatFor(engine, mission, agent);
  if (!chat) return fail(`${agent.name} hat keinen Chat mit dir.`);

  const description = briefFor(engine, mission, step);
  const context = contextFor(engine, mission, step.id, chat.id);
  store.transaction(() => {
    // A step's costs are those of its current task, so the costs of an earlier task move to the mission.
    if (step.taskId) addExtraCost(store, mission.id, step.costEur);
    setStep(store, step.id, {
      status: 'running',
      attempts: step.attempts + 1,
      hint: null,
      reviews_failed: 0,
      task_id: null,
      held_prompts: null,
    });
  });
  let task: Task;
  try {
    const delegation = {
      by: CEO_ID,
      sourceChatId: mission.chatId,
      sourceMessage: null,
      // The person may have gone on talking since the plan, which needs the files that were sent before it.
      planMessage: mission.messageId,
    };
    task = tasks.create(agent, chat.id, { title: step.title, description }, null, context, delegation);
  } catch (error) {
    // The database cannot be written at the moment. `advance` is retried later and finds the step without its task.
    if (error instanceof StorageError) throw error;
    return fail(`Auftrag ließ sich nicht anlegen: ${cut(errorText(error), 160)}`);
  }
  linkTask(engine, mission, { ...step, agentId: agent.id }, task.id);
  if (chat.id !== mission.chatId) {
    const goal = truncate(mission.goal, 80);
    const line = `${ofAgent(ceoName(engine), 'start')} für das Vorhaben „${goal}“ an ${agent.name} gegeben: ${step.title}`;
    skipDuringOutage(() => postSystemLine(engine, chat.id, line));
  }
  return true;
}

function linkTask({ store }: MissionsEngine, { id }: Mission, step: MissionStep, taskId: string): void {
  store.transaction(() => {
    setStep(store, step.id, { task_id: taskId });
    store.audit('norv', 'mission.step', id, { step: step.id, task: taskId, agent: step.agentId });
  });
}

/**
 * Returns the chat for a step's task. The CEO works in the mission's own chat, and every other agent in its chat with
 * the mission's person.
 */
function chatFor({ store }: MissionsEngine, { chatId }: Mission, agent: Agent): Chat | null {
  const own = store.chat(chatId);
  if (agent.id === CEO_ID && own?.type === 'norv') return own;
  const chat = store.chatForAgent(agent.id, store.chatOwner(chatId) ?? OWNER_ID);
  return chat && store.sameContext(chat.id, chatId) ? chat : null;
}

/**
 * Returns the mission if it is active. Before that, completes starts that were interrupted after the step was marked as
 * running and before the task's id was stored in it.
 */
function repairStarts(engine: MissionsEngine, missionId: string): Mission | null {
  const { store } = engine;
  const mission = readActive(store, missionId);
  const broken = mission?.steps.filter(({ status, taskId }) => status === 'running' && !taskId) ?? [];
  if (!mission || broken.length === 0) return mission;
  for (const step of broken) {
    const taskId = unlinkedTask(store, step.id, CEO_ID);
    if (taskId) linkTask(engine, mission, step, taskId);
    else setStep(store, step.id, { status: 'pending' });
  }
  return readActive(store, missionId);
}

// Ending and asking

function finish(engine: MissionsEngine, mission: Mission): void {
  const { store } = engine;
  const doneSteps = mission.steps.filter(({ status }) => status === 'done').length;
  store.transaction(() => {
    setMission(store, mission.id, { status: 'done', finished: now() });
    for (const check of openChecks(store, mission)) outdate(engine, check);
    dropGuidance(store, mission.id);
    refreshMissionCard(engine, mission.id);
    postSystemLine(
      engine,
      mission.chatId,
      `Vorhaben erreicht: „${truncate(mission.goal, 120)}“ — ${stepCount(doneSteps)}, ${fmtEur(mission.costEur)}.`,
    );
    store.audit('norv', 'mission.done', mission.id, { cost: mission.costEur });
  });
}

function isOverdue({ store, now }: MissionsEngine, { id, deadline }: Mission): boolean {
  return deadline !== null && Date.parse(deadline) < now().getTime() && !deadlineNoted(store, id);
}

function deadlineStop(engine: MissionsEngine, mission: Mission, live: readonly MissionStep[]): void {
  const open = live.filter(({ status }) => status === 'pending' || status === 'failed').length;
  const { day, month, year } = berlin(new Date(mission.deadline ?? 0));
  postCheck(engine, mission, {
    kind: 'deadline',
    stepId: null,
    title: 'Frist ist um',
    text: `Die Frist (${day}.${month}.${year}) ist vorbei; ${stepCount(open)} ${open === 1 ? 'ist' : 'sind'} noch offen. Weitermachen?`,
  });
}

// After a restart

/** Continues a mission that a stop of the daemon interrupted. */
export function resume(engine: MissionsEngine, missionId: string): void {
  const { store, missions } = engine;
  const mission = repairStarts(engine, missionId);
  if (!mission) return;
  for (const { id, status } of mission.steps) {
    // The review was lost. Reporting the end of the task again below starts a new one.
    if (status === 'checking') setStep(store, id, { status: 'running' });
  }
  // Handle a stored wish first: no step starts until the replanning is done.
  const wish = guidanceOf(store, missionId);
  if (wish && !missions.state.replanning.has(missionId)) missions.replan(missionId, wish);
  for (const { taskId, status } of mission.steps) {
    if (taskId && (status === 'running' || status === 'checking')) missions.taskEnded(taskId);
  }
  continueHeld(engine, missionId);
  missions.advance(missionId);
}
