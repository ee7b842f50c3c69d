/** The conditions that can prevent a run from starting. They are checked for each run, before it gets a run record. */

import type { Agent } from '@norv/shared/records/agent';
import type { Task, TaskWait } from '@norv/shared/records/task';
import { nullOnAbort } from '#base/async/null-on-abort.ts';
import { retryUntilStored } from '#db/outage.ts';
import {
  CLI_BUDGET_STOP,
  EXTERNAL_HARNESS_STOP,
  ownerOnlyChat,
  taskLimitText,
  WAITING_FOR_BUDGET,
} from '#services/budget/texts.ts';
import { ownerKey } from '#services/computers/keys.ts';
import { lastMachine } from '#services/node/last-machines.ts';
import { runsComputers } from '#services/node/lent-machines.ts';
import { isMirrored, projectOf, taskRunKey } from '../folders.ts';
import { awaitedMachine } from '../machine-waits.ts';
import {
  collectPrompts,
  externalHoldKey,
  isWaitingPrompt,
  markPreparing,
  unqueuePrompts,
} from '../prompts.ts';
import type { TasksEngine } from '../state.ts';
import { mustTask, postLine, setCurrentStep, WAIT_STEPS } from '../status.ts';
import type { PauseReason } from '../types.ts';
import { STOPPED } from './outcome.ts';
import type { Attempt, ClearedRun, EarlyEnd } from './record.ts';

/** The end of an external task's run that has to wait until other external runs release their share of the budget. */
export const WAIT_FOR_SHARE: EarlyEnd = {
  kind: 'early',
  outcome: { status: 'waiting', step: WAITING_FOR_BUDGET, waitsFor: 'budget', hint: null },
  runEnd: { type: 'error', message: WAITING_FOR_BUDGET, aborted: true },
};

/** The checks in their order. The first obstacle counts. */
const OBSTACLES: ((engine: TasksEngine, run: ClearedRun) => EarlyEnd | null)[] = [
  noHarness,
  folderMissing,
  machineAway,
  harnessWithoutApprovals,
  (engine, run) => (run.budgetLeftEur <= 0 ? limitReached(engine, run) : null),
  ({ externalBudget }, { external, taskId }) =>
    external && externalBudget.wouldWait(externalHoldKey(taskId)) ? WAIT_FOR_SHARE : null,
];

export async function checkObstacles(engine: TasksEngine, attempt: Attempt): Promise<ClearedRun | EarlyEnd> {
  const { stop } = attempt;
  const hold = await retryUntilStored(() => keepPrompts(engine, attempt));
  if (hold) return { kind: 'early', outcome: { status: 'paused', ...hold } };

  // Until the running containers are adopted, computers count as unavailable, and the run would start without one.
  if (engine.computer) await nullOnAbort(engine.computer.ready, stop);
  if (stop.aborted) return STOPPED;

  const run = chooseHarness(engine, attempt);
  const awaited = machineFor(engine, run);
  // Chats that wait for a next message may keep the agent's computer away from a machine that is there.
  if (awaited !== null && engine.machineState(awaited) === 'there') await engine.closeIdleChats(run.agentId);
  if (stop.aborted) return STOPPED;
  for (const obstacle of OBSTACLES) {
    const end = obstacle(engine, run);
    if (end) return end;
  }
  return syncMirror(engine, run);
}

export function limitReached(engine: TasksEngine, { task, chatId }: ClearedRun): EarlyEnd {
  const { store, now } = engine;
  const hint = taskLimitText(store, ownerOnlyChat(store, chatId), now());
  return {
    ...blocked(hint, `„${task.title}“ startet nicht: ${hint}`, `${CLI_BUDGET_STOP}.`),
    runEnd: { type: 'error', message: hint, aborted: true },
  };
}

export function blocked(hint: string, systemLine?: string, obstacle?: string): EarlyEnd {
  const line = systemLine === undefined ? undefined : ({ author: 'system', text: systemLine } as const);
  return { kind: 'early', outcome: { status: 'blocked', hint, obstacle, step: null, line } };
}

/**
 * Stores the attempt's prompts until a harness receives them. If the task's mission is held at the cost limit, the
 * mission stores the new ones instead, and the reason for the pause is returned.
 */
function keepPrompts(
  { store, missions }: TasksEngine,
  { taskId, prompts, stop }: Attempt,
): PauseReason | null {
  // A cancellation has dropped all prompts, so do not store a new one.
  if (stop.aborted && store.task(taskId)?.status === 'cancelled') return null;
  const queued = prompts.filter((prompt) => !isWaitingPrompt(store, taskId, prompt));
  const hold = missions.holdStart(taskId, queued.map(({ text }) => text).join('\n\n'));
  if (hold === null) {
    store.transaction(() => {
      collectPrompts(store, taskId, prompts);
      if (!stop.aborted) markPreparing(store, taskId);
    });
  } else {
    unqueuePrompts(store, taskId, prompts);
  }
  return hold;
}

function chooseHarness(engine: TasksEngine, attempt: Attempt): ClearedRun {
  const { store, tasks, harnessOrder } = engine;
  const { taskId, agentId } = attempt;
  const found = store.agent(agentId);
  if (!found) throw new Error('Agent nicht gefunden');
  const forOwner = ownerKey(taskRunKey(engine, agentId, taskId));
  const project = projectOf(engine, taskId);
  const serverOnly = project?.location === 'external';
  const storedAgent: Agent = serverOnly ? { ...found, location: 'server' } : found;
  return {
    ...attempt,
    task: mustTask(engine, taskId),
    storedAgent,
    agent: harnessOrder.effective(storedAgent, forOwner),
    external: tasks.externalOrigin(taskId),
    forOwner,
    budgetLeftEur: engine.norvRemaining(),
    serverOnly,
    mirroredProjectId: project && isMirrored(project) ? project.id : null,
    gitRun: null,
  };
}

function noHarness(
  engine: TasksEngine,
  { task, storedAgent, external, forOwner }: ClearedRun,
): EarlyEnd | null {
  const obstacle = engine.runObstacle(storedAgent, forOwner);
  if (obstacle === null) return null;
  if (!external || storedAgent.configError) return cannotStart(task, obstacle);
  const { harnessOrder } = engine;
  const reason = harnessOrder.reason('claude', harnessOrder.settings(), false);
  return cannotStart(task, `${EXTERNAL_HARNESS_STOP} (${reason ?? 'Claude ist gerade nicht verfügbar'}).`);
}

function folderMissing(engine: TasksEngine, { task, taskId }: ClearedRun): EarlyEnd | null {
  const obstacle = engine.projectFolderMissing(projectOf(engine, taskId)?.id ?? null);
  return obstacle === null ? null : cannotStart(task, obstacle);
}

/**
 * The end of a run that has to wait for the person's machine. Null if the machine is there. Call again once the run has
 * its place, because the machine or its Docker may have been lost meanwhile.
 */
export function machineAway(engine: TasksEngine, run: ClearedRun): EarlyEnd | null {
  const { task } = run;
  const awaited = machineFor(engine, run);
  if (awaited === null) return null;
  // People are told of an interruption only if it lasts.
  if (lastMachine(engine.store, task.id) !== null) return waiting(task, 'mac', null);
  return waiting(task, 'mac', `Ich lege mit „${task.title}“ los, sobald ${conditionOf(engine, awaited)}.`);
}

function machineFor(engine: TasksEngine, { task, agent, external, serverOnly }: ClearedRun): string | null {
  return serverOnly || external ? null : awaitedMachine(engine, task.id, agent);
}

function conditionOf({ computer }: TasksEngine, deviceId: string): string {
  const machine = computer?.node(deviceId);
  if (!machine || machine.closed) return 'dein Mac verbunden ist (wach und mit offener Norvd-App)';
  return runsComputers(machine) ? 'mein Computer auf dem Server frei ist' : 'Docker auf deinem Mac läuft';
}

function harnessWithoutApprovals(
  engine: TasksEngine,
  { task, agent, external }: ClearedRun,
): EarlyEnd | null {
  if (!external || engine.checksApprovals(agent)) return null;
  return blocked(`${EXTERNAL_HARNESS_STOP}.`, `„${task.title}“ startet nicht: ${EXTERNAL_HARNESS_STOP}.`);
}

async function syncMirror(engine: TasksEngine, run: ClearedRun): Promise<ClearedRun | EarlyEnd> {
  const { store, projects, mirror } = engine;
  const { task, mirroredProjectId } = run;
  const deviceId = mirroredProjectId && store.project(mirroredProjectId)?.deviceId;
  if (!deviceId) return run;

  const device = projects.deviceName(deviceId);
  setCurrentStep(engine, task.id, `gleicht den Ordner mit ${device} ab…`);
  const { block, wait, text, git } = await mirror.beforeRun(mirroredProjectId, task.id);
  if (run.stop.aborted) return STOPPED;
  if (block) return cannotStart(task, block);
  if (wait) {
    // `task` was read before the sync, so it shows whether the person was already informed.
    const line = `Ich lege mit „${task.title}“ los, sobald ${device} verbunden ist — den Ordner habe ich noch nie gesehen.`;
    return waiting(task, 'folder', line);
  }
  if (text) postLine(engine, run, { author: 'system', text });
  store.updateTask(task.id, { step: null });
  return { ...run, gitRun: git ?? null };
}

/** The end of a run that a person has to start again once the obstacle is gone. Phones show only the line. */
export function cannotStart({ title }: Task, obstacle: string): EarlyEnd {
  const hint = `${obstacle} Danach „Fortsetzen“.`;
  return blocked(hint, `„${title}“ kann nicht starten: ${hint}`, obstacle);
}

/** Sets the task waiting. The agent announces the wait only once, even if the task is started repeatedly. */
function waiting(task: Task, waitsFor: Exclude<TaskWait, 'mission'>, text: string | null): EarlyEnd {
  const isAnnounced = task.status === 'waiting' && task.waitsFor === waitsFor;
  const line = isAnnounced || text === null ? undefined : ({ author: 'agent', text } as const);
  const step = WAIT_STEPS[waitsFor];
  return { kind: 'early', outcome: { status: 'waiting', step, waitsFor, hint: null, line } };
}
