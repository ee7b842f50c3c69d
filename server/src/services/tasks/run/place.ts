/** Gives a run its folders, its run record and its computer. */

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { HARNESSES } from '@norv/shared/harness';
import { nullOnAbort } from '#base/async/null-on-abort.ts';
import { mkdirInside } from '#base/safe-fs/index.ts';
import { attempt } from '#db/attempt.ts';
import { retryUntilStored, skipDuringOutage } from '#db/outage.ts';
import type { RunLocation } from '#engine/types.ts';
import { UnreadNews } from '#services/approval/unread-news.ts';
import { EXTERNAL_HARNESS_STOP } from '#services/budget/texts.ts';
import { outsideComputerKey } from '#services/computers/keys.ts';
import { hiddenFolder } from '#services/computers/run-files.ts';
import { OUTPUTS_DIR } from '#services/files/media/outputs-scan.ts';
import { replacementName } from '#services/harness/order/switch-note.ts';
import { lastMachine, noteMachine } from '#services/node/last-machines.ts';
import { runsComputers } from '#services/node/lent-machines.ts';
import { followKey, outsideProject, RUN_DIR_TAMPERED, runDirTampered } from '../folders.ts';
import { forgetLongWait } from '../machine-waits.ts';
import { OUTSIDE_WAIT, takeOutsideTurn } from '../outside-turn.ts';
import { unmarkPreparing, unmarkStopped } from '../prompts.ts';
import type { RunContext, TasksEngine } from '../state.ts';
import { addStep, setCurrentStep, writePendingSteps } from '../status.ts';
import { blocked, cannotStart, machineAway } from './obstacles.ts';
import { STOPPED, waitingFor } from './outcome.ts';
import type { ClearedRun, EarlyEnd, Holdings, WorkRun } from './record.ts';

const COMPUTER_STARTS = 'Computer startet…';
const OUTSIDE_WAIT_NOTE =
  'Wartet auf laufenden Auftrag von außen — der Computer für Aufträge von außen nimmt einen zur Zeit.';

export async function takePlace(
  engine: TasksEngine,
  run: ClearedRun,
  holdings: Holdings,
): Promise<WorkRun | EarlyEnd> {
  const { tasks, projects, store } = engine;
  const { taskId, agentId, agent, external, stop } = run;
  if (stop.aborted) return STOPPED;

  const key = tasks.key(agentId, taskId);
  const runDir = followKey(engine, agentId, taskId);
  const project = projects.context(run.task.projectId, store.principalOf(run.task.chatId), run.gitRun);
  const readOnly = external ? outsideProject(engine, taskId) : null;
  if (!makeRunFolder(engine, agentId, runDir)) return blocked(RUN_DIR_TAMPERED);
  const outputs = await prepareOutputs(engine, run, runDir);
  const startedAt = new Date().toISOString();
  const runtime = engine.runtimeFor(agent);

  const runId = await retryUntilStored(() => (stop.aborted ? null : beginRun(engine, run, runtime.name)));
  holdings.runId = runId;
  if (runId === null || stop.aborted) return STOPPED;
  const context: RunContext = {
    runId,
    taskId,
    agentId,
    computerKey: external ? outsideComputerKey(key) : key,
    workDir: project && !external ? project.folder : runDir,
    runDir,
    external,
    readOnly: readOnly ? [readOnly] : [],
    written: new Set(),
    news: new UnreadNews(),
    execution: null,
    paused: false,
    result: false,
  };

  const location = await getComputer(engine, run, context);
  holdings.location = location;
  if (!location || stop.aborted) return STOPPED;
  const { machine = null } = location;
  const away = machineAway(engine, run);
  if (away || (machine && !runsComputers(machine))) {
    const message = 'Der Rechner für diesen Lauf ist nicht mehr bereit.';
    const wait: EarlyEnd = away ?? { kind: 'early', outcome: waitingFor('mac') };
    return { ...wait, runEnd: { type: 'error', message, aborted: true } };
  }
  if (location.refused) {
    return failed(location.refused, `„${run.task.title}“ startet nicht: ${location.refused}`);
  }
  const message = project && (await hiddenFolder(engine.computer, agent.name, location, project.folder));
  if (message) return { ...cannotStart(run.task, message), runEnd: { type: 'error', message } };
  noteLocation(engine, run, context, location);
  context.machine = machine;
  skipDuringOutage(() => noteMachine(engine.store, taskId, context.machine?.deviceId ?? null));
  // Another task on the same computer may have replaced the folder while this run waited for the computer.
  if (runDirTampered(engine, agentId, runDir)) return failed(RUN_DIR_TAMPERED);

  const { execution, browser } = location;
  context.browser = browser;
  context.inContainer = execution?.location === 'container';
  if (execution && context.inContainer) context.execution = execution;
  return {
    ...run,
    runId,
    startedAt,
    context,
    key,
    project,
    outputs,
    runtime,
    externalHarness: agent.harness !== 'claude' && runtime !== engine.runtime,
    location,
    cdpUrl: (browser && engine.computer?.cdpUrl(context.computerKey)) || null,
    onRelease: holdings.onRelease,
  };
}

function failed(reason: string, systemLine?: string): EarlyEnd {
  return { ...blocked(reason, systemLine), runEnd: { type: 'error', message: reason } };
}

/** Returns false if a link or file lies on the way to the folder. */
function makeRunFolder({ tasks }: TasksEngine, agentId: string, runDir: string): boolean {
  const anchor = tasks.mountRoot(agentId, runDir);
  if (anchor) return mkdirInside(runDir, anchor);
  // Folders without a mount root are not accessible to any container, so links are no danger there.
  mkdirSync(runDir, { recursive: true });
  return true;
}

async function prepareOutputs(
  { tasks, media }: TasksEngine,
  { agentId, taskId }: ClearedRun,
  runDir: string,
): Promise<WorkRun['outputs']> {
  const dir = join(runDir, OUTPUTS_DIR);
  const anchor = tasks.mountRoot(agentId, dir);
  // If the agent has replaced the folder with a link or a file, the run still starts. Only writing to the folder fails.
  attempt('Ausgabeordner', () => mkdirInside(dir, anchor ?? runDir));
  return anchor ? { dir, anchor, before: await media.snapshotOutputs(taskId, dir, anchor) } : null;
}

/** Stores the run record, sets the task running and returns the run's id. */
function beginRun(
  engine: TasksEngine,
  { taskId, agentId, chatId, queuedAt }: ClearedRun,
  runtime: string,
): string {
  const { store, tasks } = engine;
  const runId = store.transaction(() => {
    const id = store.startRun({ agentId, chatId, kind: 'work', runtime, taskId });
    // A waiting task's step describes the wait, which is over now.
    const hasWaited = store.task(taskId)?.status === 'waiting';
    tasks.setStatus(taskId, 'running', { hint: null, ...(hasWaited && { step: null }) });
    unmarkPreparing(store, taskId);
    unmarkStopped(store, taskId);
    forgetLongWait(engine, taskId);
    return id;
  });
  engine.runTimingSafe(runId, { queuedMs: queuedAt, warm: false });
  skipDuringOutage(() => engine.updateAgentStatus(agentId));
  writePendingSteps(engine, { runId, taskId });
  return runId;
}

/** Gets a computer for the run. Returns null if the run was stopped before the computer was ready. */
async function getComputer(
  engine: TasksEngine,
  run: ClearedRun,
  context: RunContext,
): Promise<RunLocation | null> {
  const { taskId, external, stop } = run;
  const pending = engine.runLocation(run.agent, {
    key: context.computerKey,
    browser: true,
    lazyBrowser: true,
    serverOnly: run.serverOnly,
    machine: external ? null : lastMachine(engine.store, taskId),
    beforeEnsure: external ? () => reserveOutsideComputer(engine, context, stop) : undefined,
    onStart: () => {
      if (!stop.aborted) setCurrentStep(engine, taskId, COMPUTER_STARTS);
    },
  });
  // An external task waits for the complete start. Otherwise the next external task could join this start, and would
  // get a container with this task's folders.
  if (external) return pending;
  // Any other run stops waiting at once, so that the run after "Fortsetzen" does not wait for this start.
  const location = await nullOnAbort(pending, stop);
  if (!location)
    pending.then((late) => late.free()).catch((error) => console.warn('[norvd] Computer freigeben', error));
  return location;
}

async function reserveOutsideComputer(
  engine: TasksEngine,
  context: RunContext,
  stop: AbortSignal,
): Promise<boolean> {
  const { tasks } = engine;
  const { taskId, computerKey: key, runDir, readOnly } = context;
  await takeOutsideTurn(tasks.state, key, taskId, stop, () => {
    setCurrentStep(engine, taskId, OUTSIDE_WAIT);
    addStep(engine, context, 'computer', 'read', OUTSIDE_WAIT_NOTE, 'auto');
  });
  if (stop.aborted) return false;
  tasks.state.outsideMounts.set(taskId, { key, runDir, project: readOnly[0] ?? null });
  return true;
}

/** Informs the person if the run has no computer, or does not use its own harness. */
function noteLocation(
  engine: TasksEngine,
  run: ClearedRun,
  context: RunContext,
  location: RunLocation,
): void {
  const { store } = engine;
  const { taskId, agent, storedAgent } = run;
  if (store.task(taskId)?.step === COMPUTER_STARTS) setCurrentStep(engine, taskId, null);
  if (location.withoutComputer && agent.computer !== 'none') {
    addStep(engine, context, 'computer', 'read', location.withoutComputer, 'auto');
  }
  if (location.note) addStep(engine, context, 'computer', 'read', location.note, 'auto');
  const replacement = replacementName(storedAgent, agent);
  if (replacement) {
    addStep(engine, context, 'harness', 'internal', fallbackText(engine, run, replacement), 'auto');
  }
}

function fallbackText(
  { harnessOrder }: TasksEngine,
  { agent, storedAgent, external, forOwner }: ClearedRun,
  replacement: string,
): string {
  const { harness, connectors, model } = storedAgent;
  const reason =
    external && harness !== 'claude'
      ? EXTERNAL_HARNESS_STOP
      : (harnessOrder.agentReason(storedAgent, harness, harnessOrder.settings(), forOwner) ??
        harnessOrder.modelReason(harness, model) ??
        `${HARNESSES[harness].name} ist gerade nicht verfügbar`);
  const lacksConnectors = harness === 'claude' && agent.harness !== 'claude' && connectors.length > 0;
  const without = lacksConnectors ? `, diesmal ohne ${connectors.join(', ')}` : '';
  return `${reason} — läuft über ${replacement}${without}`;
}
