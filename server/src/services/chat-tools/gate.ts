/** What the tools of one chat know about their run: where it works, what it may reach, how its turn stands. */

import { join } from 'node:path';
import { isOwner, OWNER_ID } from '@norv/shared/people';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Engine } from '#engine/index.ts';
import type { RunLocation } from '#engine/types.ts';
import type { ChatToolsInfo } from '#prompts/work-rules.ts';
import type { Execution } from '#runtime/adapter.ts';
import { connectorPrefixes } from '#services/approval/policy/connector.ts';
import { FILES_ON_DISK, isWithin } from '#services/approval/policy/paths.ts';
import type { ClassificationContext } from '#services/approval/policy/record.ts';
import { ownerKey, readScope } from '#services/computers/keys.ts';
import { MAC_FOLDER_PATH } from '#services/computers/mac-folders.ts';
import { trustedRoots } from '#services/config/trusted-roots.ts';
import { WORK_TOOLS } from '#services/tasks/tool-defs.ts';

export const PAUSE =
  'PAUSE: Der Nutzer hat noch nicht entschieden. Beende deinen Turn jetzt mit einem kurzen Satz — sobald er entschieden hat, bekommst du eine Nachricht und führst die Aktion dann erneut aus.';
export const TAKEOVER_PAUSE =
  'PAUSE: Der Nutzer hat den Bildschirm noch nicht zurückgegeben. Beende deinen Turn jetzt mit einem kurzen Satz — sobald er zurückgibt, bekommst du eine Nachricht und machst dort weiter.';
export const NO_BROWSER =
  'Du hast in diesem Chat gerade keinen Browser (Computer nicht verfügbar) — sag dem Nutzer das in einem Satz.';

/** The harness's own tools in every chat with tools. */
export const CHAT_TOOLS = WORK_TOOLS;

/** Lives for one turn, or for all turns of a process that stays; then `runKey` tells which one is running. */
export interface ChatGate {
  readonly chatId: string;
  readonly agentId: string;
  /** The computer key. */
  readonly key: string;
  /** The chat folder: where the harness works, and all that it may write outside a writable project. */
  readonly folder: string;
  /** For whom apps count: a person, or the round. */
  readonly appsPrincipal: string;
  /** The run of the turn that is running; null when it isn't known. */
  runKey(): string | null;

  /** The folders that a connected Mac reads for the owner. Settled when the gate is made. */
  readonly macNode: { id: string; label: string }[];
  /** That Mac's name; empty without one. */
  readonly macDevice: string;
  /** The labels of those that the owner switched off there. */
  readonly macNodeOff: string[];

  // Known once the run's place stands.

  inContainer: boolean;
  /** Bash is allowed. */
  containerShell: boolean;
  browser: boolean;
  /** The container on this machine, in which a PDF is made. */
  execution: Execution | null;
  /** The Mac's folders that can be read in the container. */
  macFolders: { id: string; label: string; mount: string }[];
  /** The labels of those that are offered but not mounted. */
  macPending: string[];

  // How the turn stands.

  /** The turn to which what follows belongs. */
  turn: string | null;
  /** As the turn found it: a project's record counts tasks and costs, too much work for each call. */
  project: ChatProject | null;
  /** It has fetched something from the network. */
  web: boolean;
  /** It has read in the person's Mac folders. */
  downloads: boolean;
  /** A wait ran out: every further call of this turn is refused. */
  paused: boolean;
  /** The same for the engine, which ends the process after the turn. */
  timedOut: boolean;
}

export interface ChatProject {
  id: string;
  folder: string;
  /** The mirror of another device's folder is changed by tasks alone, which write the changes back. */
  writable: boolean;
  /** It is the person's own folder. */
  external: boolean;
}

export function makeGate(engine: Engine, agent: Agent, chat: Chat, runKey: () => string | null): ChatGate {
  const key = engine.computerKeyFor(agent.id, chat.id, chatPerson(engine, chat.id));
  const mac = engine.macFilesNode(key);
  return {
    chatId: chat.id,
    agentId: agent.id,
    key,
    folder: join(engine.config.keyWorkDir(key), 'chat'),
    appsPrincipal: engine.chatAppsPrincipal(chat.id),
    runKey,
    macNode: mac?.folders ?? [],
    macDevice: mac?.node.hello.name ?? '',
    macNodeOff: mac?.off ?? [],
    inContainer: false,
    containerShell: false,
    browser: false,
    execution: null,
    macFolders: [],
    macPending: [],
    turn: null,
    project: null,
    web: false,
    downloads: false,
    paused: false,
    timedOut: false,
  };
}

/** Completes the gate once the place of the run is known. */
export function located(engine: Engine, gate: ChatGate, { execution, browser }: RunLocation): void {
  gate.inContainer = execution?.location === 'container';
  gate.browser = browser;
  // Members and rounds have folders mounted for everybody, where a shell would reach what the file tools deny.
  gate.containerShell = gate.inContainer && ownerKey(gate.key);
  // One on a connected node reports back only after its end.
  gate.execution = execution && gate.inContainer && !execution.completionAfterEnd ? execution : null;

  const offered = gate.execution ? engine.macFoldersOffered(gate.key) : [];
  const mounted = offered.length ? engine.macFoldersFor(gate.key).map(({ id }) => id) : [];
  gate.macFolders = offered
    .filter(({ id }) => mounted.includes(id))
    .map(({ id, label, mount }) => ({ id, label, mount }));
  gate.macPending = offered.filter(({ id }) => !mounted.includes(id)).map(({ label }) => label);
}

/** Begins the marks anew when another turn is running than before. */
export function refresh(gate: ChatGate): void {
  const turn = gate.runKey();
  if (turn === gate.turn) return;
  Object.assign(gate, { turn, project: null, web: false, downloads: false, paused: false });
}

/** A wait ran out: the turn has to end. */
export function pause(gate: ChatGate): void {
  gate.paused = true;
  gate.timedOut = true;
}

/** Notes whether a call reads in the person's Mac folders, by the paths that its input names. */
export function noteTool(gate: ChatGate, input: unknown): void {
  if (!gate.macFolders.length && !gate.macNode.length) return;
  refresh(gate);
  if (MAC_FOLDER_PATH.test(JSON.stringify(input) ?? '')) gate.downloads = true;
}

/** The person of the chat. */
export function chatPerson({ store }: Pick<Engine, 'store'>, chatId: string): string {
  return store.chatOwner(chatId) ?? OWNER_ID;
}

/** The folder of the chat's project; null in a chat without one. */
export function projectOf({ store, projects }: Engine, gate: ChatGate): ChatProject | null {
  refresh(gate);
  gate.project ??= findProject({ store, projects }, gate.chatId);
  return gate.project && !store.projectArchived(gate.project.id) ? gate.project : null;
}

function findProject(
  { store, projects }: Pick<Engine, 'store' | 'projects'>,
  chatId: string,
): ChatProject | null {
  const id = store.chat(chatId)?.projectId;
  const project = id ? store.project(id) : null;
  if (!project) return null;
  const folder = projects.folder(project);
  const external = project.location === 'external';
  return { id: project.id, folder, writable: !(external && project.deviceId), external };
}

/** The agent's connectors that are on here: those of the owner's account are for the owner alone. */
export function connectorsOf(gate: ChatGate, agent: Agent | null): string[] {
  return (isOwner(gate.appsPrincipal) && agent?.connectors) || [];
}

/** What the policy has to know about a call of this chat. */
export function classContext(engine: Engine, gate: ChatGate, agent: Agent | null): ClassificationContext {
  const project = projectOf(engine, gate);
  const mounts = gate.macFolders.map(({ mount }) => mount);
  return {
    ...FILES_ON_DISK,
    // The mounts exist only in the container.
    realpath: (path) => (mounts.some((mount) => isWithin(mount, path)) ? path : FILES_ON_DISK.realpath(path)),
    workDir: project?.writable ? project.folder : gate.folder,
    runDir: gate.folder,
    readRoots: [engine.config.keyReadRoot(gate.key), ...(project ? [project.folder] : []), ...mounts],
    readScope: readScope(gate.key),
    containerShell: gate.containerShell,
    onHost: !gate.inContainer,
    mountRoots: trustedRoots(engine),
    connectorPrefixes: connectorPrefixes([
      ...connectorsOf(gate, agent),
      ...(engine.runtime.ownConnectors ?? []),
    ]),
    appTool: (name, input) => engine.apps.classification(gate.agentId, name, input, gate.appsPrincipal),
    ...(project && {
      foreignTask: (path) =>
        engine.tasks.foreignProjectTask(project.folder, null, path, engine.workPrincipal(gate.chatId)),
      protected: (path) => engine.projects.protected(path),
    }),
  };
}

/** What the system prompt says about the tools. */
export function promptInfo(engine: Engine, gate: ChatGate): ChatToolsInfo {
  const { macNode, macNodeOff } = gate;
  return {
    folder: gate.folder,
    shell: gate.containerShell,
    noShellAnywhere: !gate.inContainer,
    macFolders: gate.macFolders.map(({ label, mount }) => ({ label, mount })),
    macPending: gate.macPending,
    ...(macNode.length > 0 && { macNode: macNode.map(({ label }) => label), macDevice: gate.macDevice }),
    ...(macNodeOff.length > 0 && { macNodeOff }),
    project: projectOf(engine, gate),
    browser: gate.browser,
    pdf: gate.execution !== null,
    apps: Boolean(engine.apps.agentAppsText(gate.agentId, gate.appsPrincipal)),
    connectors: connectorsOf(gate, engine.store.agent(gate.agentId)),
  };
}
