/** Starts the harness of a run: prepares the tools, builds the prompts and reserves the budget. */

import { COMPUTER_USE_MCP } from '@norv/shared/computer-use/tools';
import { errorText } from '@norv/shared/errors';
import { HARNESSES } from '@norv/shared/harness';
import { nullOnAbort } from '#base/async/null-on-abort.ts';
import { APPROVAL_TOOL } from '#base/mcp/redact.ts';
import { nowText } from '#base/time/berlin-time.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { madeFromText } from '#prompts/blocks.ts';
import { systemHash, withUpdate } from '#prompts/context.ts';
import { withoutDeliveryNote } from '#prompts/delivery-note.ts';
import { workSystem } from '#prompts/task.ts';
import { lines, sections } from '#prompts/text.ts';
import {
  type ExtraMcpServer,
  failedRun,
  type RunHandle,
  type RunInput,
  type RuntimeTools,
} from '#runtime/adapter.ts';
import { ownSession, withContext } from '#runtime/session-ref.ts';
import { EXTERNAL_RUN_MAX_MS, EXTERNAL_TOOL_TIMEOUT_MS } from '#services/budget/external.ts';
import { browserServerFor } from '#services/computers/browser-tools/server.ts';
import { readScope } from '#services/computers/keys.ts';
import { trustedRoots } from '#services/config/trusted-roots.ts';
import { readFolders } from '../folders.ts';
import { continuationContext, externalHoldKey, promptsToKeep, returnPrompts } from '../prompts.ts';
import type { TasksEngine } from '../state.ts';
import { writePendingSteps } from '../status.ts';
import { readSupplements, writeSupplements } from '../supplements/list.ts';
import { WORK_TOOLS } from '../tool-defs.ts';
import { extraFolders } from '../tools/index.ts';
import { copyColleaguesFiles } from './colleagues-files.ts';
import { type Equipment, equip } from './equip.ts';
import type { HarnessStart, WorkRun } from './record.ts';

/** A tool call may take this much longer than the wait for a card. */
const TOOL_TIMEOUT_MARGIN_MS = 120_000;

/** Starts the harness. If its start fails, the result is a started harness whose only event is the error. */
export async function startHarness(engine: TasksEngine, run: WorkRun): Promise<HarnessStart> {
  const { store, tasks, daemonOptions } = engine;
  const { agent, taskId, runId, context } = run;
  const equipment = await equip(engine, run);
  if (!equipment) return { kind: 'stopped' };

  const system = systemPrompt(engine, run, equipment);
  const hash = systemHash(system);
  const sessionRef = store.taskSessionRef(taskId);
  const copies =
    context.machine && !run.external
      ? await copyColleaguesFiles(
          engine,
          { agentId: agent.id, computerKey: context.computerKey, folder: context.runDir },
          lines(run.task.description, run.prompt),
        )
      : '';
  run.onRelease.push(() => void engine.ownFolders.afterRun(runId));
  // An external run only reads its project.
  const { projectId } = run.external ? { projectId: null } : run.task;
  const prepared = engine.ownFolders.beforeRun({ runId, chatId: run.chatId, taskId }, projectId);
  const madeFromIt = madeFromText(engine.missions.stepsMadeFrom(taskId));
  const input = sections(copies, madeFromIt, await promptWithMemories(engine, run, sessionRef));
  await nullOnAbort(prepared, run.stop);
  // Do not await anything between here and the start, so that no stop is missed.
  if (run.stop.aborted) return { kind: 'stopped' };

  // Reserve the share last, so that the preparation of this run does not delay other external runs.
  const budgetEur = run.external ? engine.externalBudget.reserve(externalHoldKey(taskId)) : run.budgetLeftEur;
  if (budgetEur === null) return { kind: 'no-share' };
  if (budgetEur <= 0) return { kind: 'limit-reached' };

  const now = engine.now().getTime();
  const timer = engine.runTiming(runId);
  timer.note({ spawnedMs: now, promptMs: now, systemHash: hash, toolHash: equipment.toolHash });
  const isChanged = Boolean(sessionRef) && store.systemHash('task', taskId) !== hash;
  // Claude reads the present system prompt also in a resumed session. The others keep the one with which it was created.
  const update = run.runtime.name === 'claude-cli' ? null : system;
  const harness = launch(engine, run, equipment, {
    prompt: sections(`<now>${nowText(engine.now())}</now>`, isChanged ? withUpdate(input, update) : input),
    system,
    model: agent.model || daemonOptions.defaultModel,
    effort: agent.effort,
    sessionRef,
    cwd: context.runDir,
    extraFolders: extraFolders(run),
    maxBudgetUsd: engine.maxBudgetUsd(budgetEur),
    execution: run.location.execution,
    contextWithoutSession: continuationContext(engine, taskId),
  });
  // The harness may take seconds to stop. Revoke its tools first, so that it cannot call any meanwhile.
  const cancel = () => {
    equipment.signOut();
    harness.cancel();
  };
  tasks.state.active.set(taskId, { runId, cancel, context });
  // Supplements may have arrived while the computer was starting.
  writePendingSteps(engine, context);

  markDelivered(engine, run);
  if (run.external) restrictExternalRun(engine, run, cancel);
  return { kind: 'started', handle: { events: harness.events, cancel }, timer, systemHash: hash };
}

function systemPrompt(engine: TasksEngine, run: WorkRun, equipment: Equipment): string {
  const { store, apps, skills } = engine;
  const { agent, taskId, chatId, external, project, context, location } = run;
  const computer = {
    browser: context.browser === true,
    downloads: engine.computer?.downloadsFolder(context.computerKey),
    withoutComputer: agent.computer === 'none' ? null : location.withoutComputer,
  };
  const promptContext = engine.promptContext(agent, store.principalOf(chatId));
  return workSystem(agent, run.task, context.workDir, equipment.connectors, computer, promptContext, {
    apps: equipment.appsUrl ? apps.agentAppsText(agent.id, equipment.appsPrincipal) : null,
    skills: run.externalHarness
      ? equipment.skills
      : skills.pluginCalls(agent.id, store.taskSkillUser(taskId)),
    shell: context.containerShell,
    harness: agent.harness,
    project,
    runDir: context.runDir,
    inContainer: location.execution !== undefined,
    pdfTool: context.execution !== null,
    appFiles: !external,
    readFolders: seesOtherFolders(engine, run) ? readFolders(engine, run.key, agent.id, chatId) : [],
    readScope: readScope(context.computerKey),
    ...(external && project && { outsideProject: context.readOnly.length > 0 ? 'read' : 'none' }),
    computerUse: equipment.computerUse?.prompt,
  });
}

/** Whether the run can read the work folders of the agent's colleagues. */
function seesOtherFolders({ computer }: TasksEngine, { external, location, context }: WorkRun): boolean {
  if (external) return false;
  const { execution } = location;
  return !execution || (!execution.completionAfterEnd && computer?.sharesRead(context.computerKey) === true);
}

/**
 * Returns the run's prompt, for a new session with the agent's live pages, lessons and memories. The stored prompt stays
 * without them, so that a further attempt can add them again.
 */
async function promptWithMemories(
  engine: TasksEngine,
  run: WorkRun,
  sessionRef: string | null,
): Promise<string> {
  const { store, live, memory, learning } = engine;
  const { agent, task, taskId, chatId } = run;
  const resumes = ownSession(sessionRef, run.externalHarness ? agent.harness : 'claude') !== null;
  // The hash stays when a session is reset. Without a session, the harness would not add the summary itself.
  const isReset = sessionRef === null && store.systemHash('task', taskId) !== null;
  const prompt = isReset ? withContext(run.prompt, continuationContext(engine, taskId)) : run.prompt;
  if (resumes) return sections(fallbackNote(run), prompt);
  const principal = store.principalOf(chatId);
  // The list names the pages' ids. With these, a task from outside could read data that its order does not need.
  const pages = run.external ? '' : live.promptText(agent.id, principal);
  if (agent.incognito) return sections(fallbackNote(run), pages, prompt);
  const query = `${task.title}\n${withoutDeliveryNote(task.description)}`;
  const memories = await memory.block(query, memory.scopeFor(agent.id, store.chat(chatId), task.projectId));
  const lessons = learning.block(agent.id, principal, query);
  return sections(fallbackNote(run), pages, lessons, memories?.text, prompt);
}

function fallbackNote({ agent, storedAgent }: WorkRun): string | null {
  const { harness, connectors } = storedAgent;
  if (harness !== 'claude' || agent.harness === 'claude' || !connectors?.length) return null;
  return `Hinweis: Dieser Lauf läuft über ${HARNESSES[agent.harness].name} statt Claude — diesmal ohne ${connectors.join(', ')}. Was nur damit geht, meldest du, statt es zu versuchen.`;
}

function launch(
  engine: TasksEngine,
  run: WorkRun,
  equipment: Equipment,
  input: Omit<RunInput, 'tools'>,
): RunHandle {
  try {
    run.location.execution?.serves?.(run.runId);
    return run.runtime.start({ ...input, tools: harnessTools(engine, run, equipment) });
  } catch (error) {
    return failedRun(errorText(error));
  }
}

function harnessTools(engine: TasksEngine, run: WorkRun, equipment: Equipment): RuntimeTools {
  const { norvUrl, norvAllowed, appsUrl, computerUse, connectors } = equipment;
  const hasSkills = equipment.skills.length > 0;
  const browser = browserServer(engine, run, equipment);
  const extraMcp: Record<string, ExtraMcpServer> = {
    ...(browser && { browser }),
    ...(computerUse && { [COMPUTER_USE_MCP]: { type: 'http', url: computerUse.url } }),
  };
  return {
    builtin: [
      ...WORK_TOOLS,
      ...(run.context.containerShell ? ['Bash'] : []),
      ...(hasSkills ? ['Skill'] : []),
    ],
    norvMcpUrl: norvUrl,
    norvAllowed,
    approvalTool: APPROVAL_TOOL,
    serverInstructions: true,
    // An external task never waits for a person, so its tool calls need no time for that.
    toolTimeoutMs: run.external
      ? EXTERNAL_TOOL_TIMEOUT_MS
      : engine.daemonOptions.waitMs + TOOL_TIMEOUT_MARGIN_MS,
    ...(appsUrl && { appsMcpUrl: appsUrl }),
    ...(hasSkills && { skills: true }),
    ...(connectors.length > 0 && { accountConnectors: true }),
    ...((browser || computerUse) && { extraMcp }),
  };
}

function browserServer(
  engine: TasksEngine,
  run: WorkRun,
  { browserProxyUrl }: Equipment,
): ExtraMcpServer | null {
  const { context, location, externalHarness } = run;
  // Codex and Grok get the browser only through the proxy, which is the only check of their calls.
  if (externalHarness) return browserProxyUrl ? { type: 'http', url: browserProxyUrl } : null;
  if (!location.browser) return null;
  return browserServerFor(engine.computer, {
    key: context.computerKey,
    folder: context.runDir,
    execution: location.execution,
    mountRoots: trustedRoots(engine),
  });
}

/**
 * Makes the supplements that the harness has received a part of the run's prompts, which stay stored until the model
 * has read them (`events.ts`). Later supplements are delivered with tool results.
 */
function markDelivered({ store }: TasksEngine, run: WorkRun): void {
  const { taskId, supplements } = run;
  if (supplements.length === 0) return;
  const delivered = new Set(supplements.map(({ id }) => id));
  skipDuringOutage(() =>
    store.transaction(() => {
      returnPrompts(store, taskId, promptsToKeep(run));
      const remaining = readSupplements(store, taskId).filter(({ id }) => !delivered.has(id));
      writeSupplements(store, taskId, remaining);
    }),
  );
}

function restrictExternalRun(engine: TasksEngine, run: WorkRun, cancel: () => void): void {
  const { store, tasks, publicLinks, daemonOptions } = engine;
  const { agentId, key, context } = run;
  // Delete the agent's public links, because this external run could find links that are still valid in the person's
  // project.
  publicLinks.forgetTasks((id) => store.task(id)?.agentId === agentId && tasks.key(agentId, id) === key);
  const limit = setTimeout(() => {
    context.timedOut = true;
    cancel();
  }, daemonOptions.externalRunMaxMs ?? EXTERNAL_RUN_MAX_MS).unref();
  run.onRelease.push(() => clearTimeout(limit));
}
