/**
 * Tasks that work on a person's own machine, while that machine is away.
 *
 * Such a task waits (`waitsFor: 'mac'`), whether the machine was missing at its start or was lost in the middle of a
 * run, and `resumeWaiting` starts it again. A task whose machine is gone for ever goes on on the server.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { NodeInfo } from '@norv/shared/records/devices';
import { skipDuringOutage } from '#db/outage.ts';
import { awaitsFiles } from '#services/node/hub/run-files.ts';
import { lastMachine, noteMachine, ON_SERVER, UNKNOWN_MACHINE } from '#services/node/last-machines.ts';
import { runsComputers } from '#services/node/lent-machines.ts';
import { GO_ON_WHERE_CUT_OFF } from './prompts.ts';
import type { TasksEngine } from './state.ts';
import { type AssignedTask, isAssigned, postLine } from './status.ts';

/** People are told of an interruption that lasts longer than this. */
const LONG_MS = 5 * 60_000;
const TOLD = 'task:machine-told:';
const continueOn = (place: string) =>
  `Du arbeitest jetzt auf ${place} weiter, nicht mehr auf dem Rechner von eben. Was du dort zuletzt geschrieben hast, kann hier fehlen: Sieh nach, und mach da weiter, wo du aufgehört hast.`;
const CONTINUE_ON_SERVER = continueOn('dem Server');

/**
 * The id of the machine for which the task's next run has to wait. Null if the run can start, on a machine or on the
 * server. An agent that may work anywhere waits for a machine that is away only if the task's files are still there.
 */
export function awaitedMachine(engine: TasksEngine, taskId: string, agent: Agent): string | null {
  const { store, tasks } = engine;
  const last = lastMachine(store, taskId);
  const awaited = engine.awaitedMachine(agent, tasks.key(agent.id, taskId), last);
  if (awaited === null || agent.location !== 'auto' || isReady(engine, awaited)) return awaited;
  // Version 0.40 did not store which runs had files on a machine either.
  return last === UNKNOWN_MACHINE || awaitsFiles(store, taskId) ? awaited : null;
}

/**
 * Starts the tasks that no longer have to wait, and tells people of those that wait for long. Call it each minute, and
 * whenever a machine or an agent's workplace has changed. A task starts only if it is still waiting.
 */
export function resumeWaiting(engine: TasksEngine): void {
  const { computer, store, tasks } = engine;
  for (const task of store.waitingTasks('mac')) {
    const agent = task.agentId && store.agent(task.agentId);
    if (!agent || !isAssigned(task) || tasks.busy(task.id)) continue;
    const awaited = awaitedMachine(engine, task.id, agent);
    if (awaited !== null) {
      if (isReady(engine, awaited)) void engine.closeIdleChats(agent.id);
      else tellOfLongWait(engine, task, agent, awaited);
      continue;
    }
    const key = tasks.key(agent.id, task.id);
    const next = agent.location === 'server' ? null : computer?.nextNode(key, lastMachine(store, task.id));
    if (next && !computer?.node(next.deviceId)?.isSettled) continue;
    tasks.start(task.id, promptFor(engine, task.id, next ?? null), { onlyIfWaitingFor: 'mac' });
  }
}

/**
 * Lets a task that waits for a machine go on on the server, because its person doesn't want to wait. Returns the prompt
 * for its next run; null if it waits for no machine.
 */
export function stopWaiting({ store }: Pick<TasksEngine, 'store'>, taskId: string): string | null {
  if (store.task(taskId)?.waitsFor !== 'mac' || lastMachine(store, taskId) === null) return null;
  noteMachine(store, taskId, ON_SERVER);
  return CONTINUE_ON_SERVER;
}

/** Call when a run of the task begins. */
export function forgetLongWait({ store }: Pick<TasksEngine, 'store'>, taskId: string): void {
  store.deleteSetting(TOLD + taskId);
}

function isReady({ computer }: TasksEngine, deviceId: string): boolean {
  const machine = computer?.node(deviceId);
  return !!machine && runsComputers(machine) && !computer?.isPreparing(deviceId);
}

function promptFor(
  { store }: TasksEngine,
  taskId: string,
  machine: Pick<NodeInfo, 'deviceId' | 'name'> | null,
): string {
  const last = lastMachine(store, taskId);
  if (last === null) {
    return machine === null
      ? 'Leg mit dem Auftrag los.'
      : `Dein Mac (${machine.name}) ist wieder da. Leg mit dem Auftrag los.`;
  }
  if (machine === null) return CONTINUE_ON_SERVER;
  return last !== machine.deviceId && last !== UNKNOWN_MACHINE
    ? continueOn(machine.name)
    : `Die Verbindung zu ${machine.name} war unterbrochen und ist wieder da. ${GO_ON_WHERE_CUT_OFF}`;
}

function tellOfLongWait(
  engine: TasksEngine,
  task: AssignedTask,
  { location }: Agent,
  deviceId: string,
): void {
  const { now, store } = engine;
  const { id: taskId, chatId, agentId, title, updated } = task;
  if (lastMachine(store, taskId) === null || now().getTime() - Date.parse(updated) < LONG_MS) return;
  if (store.readSetting(TOLD + taskId) !== null) return;
  const machine = engine.projects.deviceName(deviceId);
  const advice =
    location === 'auto' ? ' Eilt es, öffne den Auftrag und klick auf „Auf dem Server weiter“.' : '';
  const text = `Ich mache mit „${title}“ weiter, sobald ${machine} verbunden ist (wach und mit offener Norvd-App) und Docker dort läuft.${advice}`;
  skipDuringOutage(() =>
    store.transaction(() => {
      store.writeSetting(TOLD + taskId);
      postLine(engine, { taskId, chatId, agentId }, { author: 'agent', text });
    }),
  );
}
