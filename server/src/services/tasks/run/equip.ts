/**
 * Prepares the tools of a run after it has got its computer: the daemon's own tools, skills, a shell, the browser, the
 * person's own computer and the apps. If something is unavailable, the timeline says so and the run continues without
 * it.
 */

import { helperOutdated, helperOutdatedText } from '@norv/shared/computer-use/capabilities';
import { errorText } from '@norv/shared/errors';
import { accentColor, mascotLook } from '@norv/shared/mascots/mascots';
import { isOwner } from '@norv/shared/team/people';
import { nullOnAbort } from '#base/async/null-on-abort.ts';
import { WAITS_FOR_PEOPLE } from '#base/mcp/index.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { toolHash } from '#prompts/context.ts';
import { APPS_INSTRUCTIONS } from '#services/apps/gateway/index.ts';
import type { ComputerUseDevice } from '#services/computer-use/device.ts';
import { computerUseMcp } from '#services/computer-use/index.ts';
import { mascotDataUrl } from '#services/computer-use/mascot-image.ts';
import { computerUsePrompt } from '#services/computer-use/prompt.ts';
import type { ComputerUseRun } from '#services/computer-use/run.ts';
import { browserProxy } from '#services/computers/browser-tools/proxy.ts';
import { playwrightInContainer } from '#services/computers/browser-tools/server.ts';
import { ownerKey } from '#services/computers/keys.ts';
import { sharingFiles } from '#services/computers/run-files.ts';
import { withNewer } from '#services/files/attachments/newer-files.ts';
import { NORV_ONLY } from '#services/vault/redact.ts';
import { suspendRun } from '../cards/waits.ts';
import { accessRequest } from '../check/access.ts';
import { checkGateway } from '../check/index.ts';
import type { TasksEngine } from '../state.ts';
import { addStep } from '../status.ts';
import { guarded, preApproved, runTools } from '../tools/index.ts';
import type { WorkRun } from './record.ts';

/** The tools and servers of one run. A URL is null if the run does not have that server. */
export interface Equipment {
  norvUrl: string;
  norvAllowed: string[];
  toolHash: string;
  /** The names of the skills in the run folder. */
  skills: string[];
  browserProxyUrl: string | null;
  computerUse: { url: string; prompt: string } | null;
  appsUrl: string | null;
  /** Whose apps the run can use: those of the task's person or of its round. */
  appsPrincipal: string;
  /** The connectors of the Claude account that the run may use. */
  connectors: string[];
  /**
   * Invalidates the run's access tokens and aborts its waiting tool calls. Further calls of this function do nothing.
   */
  signOut(): void;
}

/** The facts that decide whether a run may use Bash. */
export interface ShellFacts {
  externalHarness: boolean;
  externalTask: boolean;
  inContainer: boolean;
  ownersComputer: boolean;
  hasSkills: boolean;
}

/** Decides whether a run gets a shell. The first matching row counts. */
const SHELL_RULES: readonly { applies(facts: ShellFacts): boolean; shell: boolean }[] = [
  // Codex and Grok have their own shell.
  { applies: ({ externalHarness }) => externalHarness, shell: false },
  // A stranger's task could read the owner's login from the harness's memory.
  { applies: ({ externalTask }) => externalTask, shell: false },
  { applies: ({ inContainer }) => !inContainer, shell: false },
  { applies: ({ ownersComputer }) => ownersComputer, shell: true },
  // The computers of members and rounds mount whole projects, and a shell could read files that the file tools refuse.
  { applies: ({ hasSkills }) => hasSkills, shell: true },
];

export function hasShell(facts: ShellFacts): boolean {
  return SHELL_RULES.find(({ applies }) => applies(facts))?.shell ?? false;
}

interface Registration {
  token: string;
  signOut(): void;
}

/** Returns null if the run was stopped meanwhile. The end of the run revokes all access given here. */
export async function equip(engine: TasksEngine, run: WorkRun): Promise<Equipment | null> {
  const { store, mcp, webLogins } = engine;
  const { context, chatId, taskId, location } = run;
  const person = store.taskOwner(taskId);
  const userId = store.sharedRound(chatId) ? NORV_ONLY : person;

  const registrations: Registration[] = [];
  const signOut = () => {
    for (const registration of registrations.splice(0)) registration.signOut();
  };
  const urlOf = (registration: Registration) => {
    registrations.push(registration);
    return `${location.norvUrl}/mcp/${registration.token}`;
  };
  run.onRelease.push(signOut, () => webLogins.handedBack(context.computerKey));

  const tools = runTools(engine, run);
  const guardedTools = tools.map((tool) =>
    guarded(engine, context, sharingFiles(engine.computer, context.computerKey, tool)),
  );
  const norvUrl = urlOf(
    context.news.watching(mcp).register(guardedTools, { userId, progress: WAITS_FOR_PEOPLE }),
  );

  const skills = writeSkills(engine, run);
  decideShell(engine, run, skills);

  const proxy = await startBrowserProxy(engine, run, userId);
  const browserProxyUrl = proxy && urlOf(proxy);
  await waitForHelper(engine, run);
  if (run.stop.aborted) return null;

  const ownComputer = offerComputerUse(engine, run, userId);
  const computerUse = ownComputer && { url: urlOf(ownComputer.server), prompt: ownComputer.prompt };

  const appsPrincipal = store.appsPrincipal(chatId, person);
  const apps = registerApps(engine, run, appsPrincipal, userId);
  return {
    norvUrl,
    norvAllowed: preApproved(tools),
    toolHash: toolHash(tools),
    skills,
    browserProxyUrl,
    computerUse,
    appsUrl: apps && urlOf(apps),
    appsPrincipal,
    connectors: (!run.externalHarness && isOwner(appsPrincipal) && run.agent.connectors) || [],
    signOut,
  };
}

/** The note in a round's task. Everybody there reads it, so it names no skill. */
const PRIVATE_SKILLS = 'Private Skills wirken in Runden nicht, nur die für das ganze Team.';

function writeSkills(engine: TasksEngine, run: WorkRun): string[] {
  const { store, tasks, skills, config } = engine;
  const { agent, taskId, context } = run;
  const anchor = tasks.mountRoot(agent.id, context.runDir);
  if (!anchor) return [];
  const notice = (text: string) => addStep(engine, context, 'skills', 'read', text, 'auto');
  const principal = store.taskSkillUser(taskId);
  const countFor = (user: string) => skills.namesFor(agent.id, user).length;
  if (countFor(store.taskOwner(taskId)) > countFor(principal)) notice(PRIVATE_SKILLS);
  return skills.materialize(agent.id, context.runDir, agent.harness, principal, {
    anchor,
    trash: config.trashDir(),
    notice,
  });
}

function decideShell(engine: TasksEngine, run: WorkRun, skills: string[]): void {
  const { context, location, external, externalHarness } = run;
  const hasSkills = !externalHarness && skills.length > 0;
  context.containerShell = hasShell({
    externalHarness,
    externalTask: external,
    inContainer: location.execution?.location === 'container',
    ownersComputer: ownerKey(context.computerKey),
    hasSkills,
  });
  if (!hasSkills || context.containerShell) return;
  const reason = external
    ? 'Auftrag von außen'
    : (engine.claudeLocation().reason ?? location.withoutComputer ?? 'Computer nicht verfügbar');
  const text = `Keine Shell in diesem Lauf (${reason}) — Befehle aus Skills laufen nicht.`;
  addStep(engine, context, 'computer', 'read', text, 'auto');
}

/** Starts the proxy that checks the browser calls of Codex and Grok, because these harnesses have no approval tool. */
async function startBrowserProxy(
  engine: TasksEngine,
  { context, location, externalHarness }: WorkRun,
  userId: string,
): Promise<Registration | null> {
  const { computer, mcp, tasks } = engine;
  if (!externalHarness || !context.browser || location.execution?.location !== 'container' || !computer) {
    return null;
  }
  const { command, args } = playwrightInContainer(context.runDir);
  try {
    const target = computer.stdioTarget(context.computerKey, command, args, context.runDir);
    return await browserProxy(
      context.news.watching(mcp),
      target,
      (tool, input, signal) => tasks.check(context, tool, input, signal),
      userId,
    );
  } catch (error) {
    context.browser = false;
    addStep(engine, context, 'computer', 'read', `Browser nicht verfügbar: ${errorText(error)}`, 'auto');
    return null;
  }
}

/**
 * Waits for the helper on the person's own Mac. Right after a restart of the daemon it is not connected yet, and a
 * resumed task would lose its tools.
 */
async function waitForHelper(
  { store, tasks, localDevice }: TasksEngine,
  { agent, taskId, external, stop }: WorkRun,
): Promise<void> {
  if (!localDevice || external || !isOwner(store.taskOwner(taskId))) return;
  if (tasks.computerAccess(agent, taskId).level !== 'off') await nullOnAbort(localDevice.ready, stop);
}

function offerComputerUse(
  engine: TasksEngine,
  run: WorkRun,
  userId: string,
): { server: Registration; prompt: string } | null {
  const { store, tasks, mcp } = engine;
  const { agent, taskId, chatId, external, context } = run;
  const { level, apps, dirs } = tasks.computerAccess(agent, taskId);
  if (level === 'off') return null;
  const mayUse = !external && !store.sharedRound(chatId);
  const device = mayUse ? engine.computerUseDevice(store.taskOwner(taskId)) : null;
  const endpoint = context.news.watching(mcp);
  const reconnected = () => (device?.deviceId && engine.computer?.node(device.deviceId)) || null;
  const hooks = { ...computerUseHooks(engine, run), reconnected };
  const server = device && computerUseMcp(endpoint, device, { ...hooks, level, userId });
  if (device && server) return { server, prompt: computerUsePrompt(device, level, apps, dirs) };
  addStep(
    engine,
    context,
    'computer',
    'read',
    `Mein Rechner: ${noComputerUseReason(engine, run, device)}`,
    'auto',
  );
  return null;
}

function computerUseHooks(
  engine: TasksEngine,
  { agent, runId, taskId, context, stop }: WorkRun,
): Omit<ComputerUseRun, 'level' | 'userId'> {
  const { store, tasks, daemonOptions } = engine;
  const look = mascotLook(agent);
  return {
    agentName: agent.name,
    agentColor: accentColor(agent.color),
    waitMs: daemonOptions.waitMs,
    runId,
    agentMascot: { ...look, image: () => mascotDataUrl(look.id, look.color) },
    notice: (text) => addStep(engine, context, 'computer', 'internal', text, 'auto'),
    check: (tool, input, signal, force) =>
      tasks.check(
        context,
        tool,
        input,
        signal,
        force && { classification: force, rule: 'default', fresh: true },
      ),
    settings: () => tasks.computerAccess(store.agent(agent.id) ?? agent, taskId),
    request: (need, tool, signal) => accessRequest(engine, context, need, tool, signal),
    waiting: (text) => {
      // The wait may have been aborted by a stop or the run's end. It must not overwrite the status that the task has
      // now.
      if (stop.aborted || tasks.state.active.get(taskId)?.runId !== runId) return;
      skipDuringOutage(() => {
        if (text) tasks.setStatus(taskId, 'waiting', { step: text });
        else if (!tasks.hasOpenCards(taskId)) tasks.setStatus(taskId, 'running', { step: 'arbeitet weiter' });
        engine.updateAgentStatus(agent.id);
      });
    },
  };
}

function noComputerUseReason(
  { store }: Pick<Engine, 'store'>,
  { chatId, taskId, external }: WorkRun,
  device: ComputerUseDevice | null,
): string {
  if (device) {
    const { name, capabilities } = device.hello;
    return helperOutdated(capabilities)
      ? helperOutdatedText(name)
      : `der Norvd-Helfer auf ${name} bietet für diese Stufe keine Werkzeuge an`;
  }
  if (store.sharedRound(chatId)) {
    return 'in Runden mit weiteren Menschen aus — Bildschirm und Schritte sähe die ganze Runde';
  }
  if (external) return 'aus — der Auftrag kommt aus einem Lauf von außen (Webhook, Artefakt)';
  return isOwner(store.taskOwner(taskId))
    ? 'kein Rechner mit laufendem Norvd-Helfer verbunden'
    : 'kein Rechner von dir mit laufendem Norvd-Helfer verbunden';
}

function registerApps(
  engine: TasksEngine,
  { agentId, chatId, taskId, runId, context, location, project }: WorkRun,
  principal: string,
  userId: string,
): Registration | null {
  const { apps, tasks, media, mcp, computer } = engine;
  const step = (text: string) => addStep(engine, context, 'media', 'internal', text, 'auto');
  const copies = {
    dir: context.runDir,
    absolute: location.execution?.location === 'container' || project !== null,
  };
  const tools = apps.gatewayTools(
    {
      agentId,
      runId,
      taskId,
      principal,
      files: (paths) => tasks.attachmentFiles(context, paths),
      urlFile: (value) => tasks.urlFile(context, value),
      withNewer: (files, input) => withNewer(engine, { chatId, taskId }, files, input),
      syncFiles: async () => computer?.syncFiles(context.computerKey),
      step,
      outcome: (outcome) => context.news.outcome(outcome),
      giveBack(when) {
        if (!context.news.giveBack(when)) return null;
        if (when === 'now') return 'Die Freigabe gilt noch: Ruf das Werkzeug später genauso wieder auf.';
        suspendRun(context);
        return 'Die Freigabe bleibt gültig. Beende deinen Lauf jetzt mit einem kurzen Satz — nach der Anmeldung wirst du automatisch fortgesetzt.';
      },
    },
    async ({ tool, input, classification, rule, signal, files }) => {
      const approved = engine.store.taskApprovals(taskId, tool, 'approved');
      const message = tasks.newerInProject(context.workDir, files, approved);
      if (message) return { allowed: false, message };
      return checkGateway(engine, context, tool, input, classification, rule, signal, { files });
    },
    async (result, { app, fetch }) => {
      const shown = await media.fromAppResult(result, { chatId, taskId, agentId }, app, fetch, copies);
      if (shown !== result) step(`${app}: Ergebnis im Chat gezeigt`);
      return shown;
    },
  );
  if (tools.length === 0) return null;
  return context.news.watching(mcp).register(tools, {
    name: 'apps',
    instructions: APPS_INSTRUCTIONS,
    progress: WAITS_FOR_PEOPLE,
    userId,
  });
}
