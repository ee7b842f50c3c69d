/**
 * Builds the context in which the approval policy judges a task's tool calls: what they may read, write and operate.
 */

import { type ComputerUseSettings, SELECTABLE_LEVELS } from '@norv/shared/computer-use/settings';
import type { Agent } from '@norv/shared/records/agent';
import { isOwner } from '@norv/shared/team/people';
import type { Engine } from '#engine/index.ts';
import { connectorPrefixes } from '#services/approval/policy/connector.ts';
import { FILES_ON_DISK } from '#services/approval/policy/paths.ts';
import type { ClassificationContext } from '#services/approval/policy/record.ts';
import { isOutsideKey, readScope } from '#services/computers/keys.ts';
import { trustedRoots } from '#services/config/trusted-roots.ts';
import {
  foreignProjectTask,
  outsideProject,
  projectOf,
  runFolder,
  taskRunKey,
  workFolder,
} from './folders.ts';
import type { RunContext, TasksEngine } from './state.ts';

/**
 * The part of the context that depends on folders and can be cached by run. Connectors and
 * computer access are worked out anew for each call.
 */
type FileRules = Pick<
  ClassificationContext,
  'workDir' | 'runDir' | 'readRoots' | 'readScope' | 'mountRoots' | 'foreignTask' | 'protected'
>;

/** The work folder for a call without a task. The folder does not exist. */
const NOWHERE = '/nowhere';

/** The rules about files, cached by run, because they take several queries and every tool call needs them twice. */
const fileRulesByRun = new WeakMap<RunContext, FileRules>();

/**
 * Looks for the task's active run first and takes the file rules from it. Without one, the rules
 * are derived from the stored task, so a call can also be judged before or after a run.
 */
export function classContext(
  engine: TasksEngine,
  agentId: string | null,
  taskId: string | null,
): ClassificationContext {
  // `appsPrincipal` settles whose apps count. The agent's connectors are added only if that is the
  // owner, whereas those of the runtime are added in any case.
  const { store, apps, runtime } = engine;
  const run = taskId === null ? undefined : engine.tasks.state.active.get(taskId)?.context;
  const agent = agentId === null ? null : store.agent(agentId);
  const appsPrincipal = store.appsPrincipal(store.taskChat(taskId), store.taskOwner(taskId));
  const access = agent && computerAccess(engine, agent, taskId);
  return {
    ...FILES_ON_DISK,
    ...(run ? fileRulesOfRun(engine, run) : fileRulesWithoutRun(engine, agentId, taskId)),
    containerShell: run?.containerShell === true,
    onHost: !run?.inContainer,
    connectorPrefixes: connectorPrefixes([
      ...((isOwner(appsPrincipal) && agent?.connectors) || []),
      ...(runtime.ownConnectors ?? []),
    ]),
    appTool: (name, input) =>
      agentId === null ? null : apps.classification(agentId, name, input, appsPrincipal),
    ...(access && {
      computerUse: access.level,
      computerUseApps: access.apps,
      computerUseDirs: access.dirs,
      computerUseAutonomy: access.autonomy,
    }),
  };
}

/**
 * Combines the agent's settings with what was granted for this task. A grant can raise the level
 * but not lower it, and folders are joined without duplicates: `['/a']` and `['/a', '/b']` give
 * `['/a', '/b']`. The autonomy comes from the settings alone.
 */
export function computerAccess(
  { store, tasks }: Pick<Engine, 'store' | 'tasks'>,
  agent: Agent,
  taskId: string | null,
): ComputerUseSettings {
  const base = store.computerUseFor(agent, store.taskOwner(taskId));
  const extra = taskId === null ? undefined : tasks.state.taskAccess.get(taskId);
  // When computer use is off, a grant counts only if it was given with `whileOff`.
  if (base.level === 'off' && !extra?.whileOff) return base;
  const extraLevel = extra?.level ?? 'off';
  return {
    level:
      SELECTABLE_LEVELS.indexOf(extraLevel) > SELECTABLE_LEVELS.indexOf(base.level) ? extraLevel : base.level,
    apps: [...new Set([...base.apps, ...(extra?.apps ?? [])])],
    dirs: [...new Set([...base.dirs, ...(extra?.dirs ?? [])])],
    autonomy: base.autonomy,
  };
}

function fileRulesOfRun(engine: TasksEngine, run: RunContext): FileRules {
  // The key is the run object itself, so a new run of the same task gets new rules. Folders that
  // are changed on a run after its first call have no effect on the cached rules.
  const rules = fileRulesByRun.get(run) ?? fileRules(engine, run);
  fileRulesByRun.set(run, rules);
  return rules;
}

function fileRulesWithoutRun(engine: TasksEngine, agentId: string | null, taskId: string | null): FileRules {
  // Without an agent there is no folder to read from, only the mount roots remain.
  if (agentId === null) return { workDir: NOWHERE, readRoots: [], mountRoots: trustedRoots(engine) };
  if (taskId === null) {
    return {
      workDir: NOWHERE,
      // The owner's computer key is the agent's id itself.
      readRoots: [engine.config.keyReadRoot(agentId)],
      readScope: readScope(agentId),
      mountRoots: trustedRoots(engine),
    };
  }
  // An outside project becomes the only read-only folder, which `fileRules` expects as the first
  // entry.
  const project = outsideProject(engine, taskId);
  return fileRules(engine, {
    taskId,
    computerKey: taskRunKey(engine, agentId, taskId),
    workDir: workFolder(engine, agentId, taskId),
    runDir: runFolder(engine, agentId, taskId),
    readOnly: project ? [project] : [],
  });
}

/**
 * Serves both active runs and tasks without one, so both are judged alike. For an outside key with
 * `readOnly` set to `['/p']`, `/p` is the read root and also the project folder. With an empty
 * list there is no read root, and the work folder takes the project's place.
 */
function fileRules(
  engine: TasksEngine,
  run: Pick<RunContext, 'taskId' | 'computerKey' | 'workDir' | 'runDir' | 'readOnly'>,
): FileRules {
  const { taskId, computerKey, workDir, runDir, readOnly } = run;
  const isOutside = isOutsideKey(computerKey);
  // An external task works in its run folder, but the task folders of others are in the project that it may read.
  const projectFolder = (isOutside && readOnly[0]) || workDir;
  return {
    workDir,
    runDir,
    readRoots: isOutside ? readOnly : [engine.config.keyReadRoot(computerKey)],
    readScope: readScope(computerKey),
    mountRoots: trustedRoots(engine),
    ...(projectOf(engine, taskId) && {
      // Both functions ask the engine when a path is judged, so their answers stay current even if
      // the rules come from the cache.
      foreignTask: (path) => foreignProjectTask(engine, projectFolder, taskId, path),
      protected: (path) => engine.projects.protected(path),
    }),
  };
}
