/** The state behind a chat's tools: where they run, what they may access, and what has happened in the current turn. */

import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { joinNames } from '@norv/shared/text';
import type { Engine } from '#engine/index.ts';
import type { RunLocation } from '#engine/types.ts';
import type { ChatToolsInfo } from '#prompts/work-rules.ts';
import type { Execution } from '#runtime/adapter.ts';
import { connectorPrefixes } from '#services/approval/policy/connector.ts';
import { FILES_ON_DISK, isWithin } from '#services/approval/policy/paths.ts';
import type { ClassificationContext } from '#services/approval/policy/record.ts';
import { UnreadNews } from '#services/approval/unread-news.ts';
import { newReader, type Reader } from '#services/approval/unread-words.ts';
import { ownerKey, readScope } from '#services/computers/keys.ts';
import { MAC_FOLDER_PATH } from '#services/computers/mac-folders.ts';
import { trustedRoots } from '#services/config/trusted-roots.ts';
import { noteWritten } from '#services/projects/written-files.ts';
import { WORK_TOOLS } from '#services/tasks/tool-defs.ts';

export type ChatToolsEngine = Pick<
  Engine,
  | 'approvalRules'
  | 'apps'
  | 'browserUses'
  | 'daemonOptions'
  | 'chatAgent'
  | 'chatAppsPrincipal'
  | 'chatRun'
  | 'computer'
  | 'computerKeyFor'
  | 'config'
  | 'emit'
  | 'emitProject'
  | 'emitMessage'
  | 'harnessOrder'
  | 'lastWords'
  | 'macFilesNodes'
  | 'macFoldersFor'
  | 'macFoldersOffered'
  | 'macNodeSeen'
  | 'maskUserFor'
  | 'mcp'
  | 'media'
  | 'memory'
  | 'mirror'
  | 'now'
  | 'ownFolders'
  | 'projects'
  | 'runningCalls'
  | 'runtime'
  | 'store'
  | 'tasks'
  | 'waiting'
  | 'webLogins'
  | 'workKey'
  | 'workPrincipal'
>;

export const PAUSE =
  'PAUSE: Der Nutzer hat noch nicht entschieden. Beende deinen Turn jetzt mit einem kurzen Satz — sobald er entschieden hat, bekommst du eine Nachricht und führst die Aktion dann erneut aus.';
export const TAKEOVER_PAUSE =
  'PAUSE: Der Nutzer hat den Bildschirm noch nicht zurückgegeben. Beende deinen Turn jetzt mit einem kurzen Satz — sobald er zurückgibt, bekommst du eine Nachricht und machst dort weiter.';
export const NO_BROWSER =
  'Du hast in diesem Chat gerade keinen Browser, weil dein Computer nicht läuft. Sag dem Nutzer das in einem Satz.';

/** The harness's built-in tools that every chat with tools gets. */
export const CHAT_TOOLS = WORK_TOOLS;

/** Lives for one turn, or for all turns of a warm process. `runKey` identifies the current turn. */
export interface ChatGate {
  readonly chatId: string;
  readonly agentId: string;
  /** The computer key. */
  readonly key: string;
  /** The chat folder. The harness works here and may write nowhere else, except in a writable project. */
  readonly folder: string;
  /** The principal whose apps are available: a person or a round. */
  readonly appsPrincipal: string;
  /** The id of the current turn's run; null if it is unknown. */
  runKey(): string | null;

  /** The folders that connected Macs read for the owner. Fixed when the gate is created. */
  readonly macNode: { id: string; label: string }[];
  /** The names of these Macs; empty if there is none. */
  readonly macDevice: string;
  /** The labels of the Macs' folders that the owner has disabled. */
  readonly macNodeOff: string[];

  // These fields are set by `completeGate`, once the run's location is known.

  inContainer: boolean;
  /** Whether the agent may use Bash. */
  containerShell: boolean;
  browser: boolean;
  /** The container in which PDFs are created. */
  execution: Execution | null;
  /** The Mac folders that are mounted in the container. */
  macFolders: { id: string; label: string; mount: string }[];
  /** The labels of the available Mac folders that are not mounted. */
  macPending: string[];

  // The state of the current turn, which `refresh` resets.

  /** The run that the following fields belong to. */
  turn: string | null;
  /** The chat's project, cached for the turn. Loading its record counts tasks and costs, which is too slow per call. */
  project: ChatProject | null;
  /** The absolute paths that the agent has written with file and office tools since the last commit of its project. */
  readonly written: Set<string>;
  /** The turn has fetched something from the network. */
  web: boolean;
  /** The turn has read from the person's Mac folders. */
  downloads: boolean;
  /** A wait for a person has timed out, so this turn may only do what was approved on other cards. */
  paused: boolean;
  /** A wait has timed out in any turn. The engine then closes the process after the turn. */
  timedOut: boolean;
  /** How much the agent knows of what people have said. Each turn sets it when it begins. */
  readonly reader: Reader;
  /** The answers with which calls were refused, until the model has read them. */
  readonly news: UnreadNews;
}

export interface ChatProject {
  id: string;
  folder: string;
  /** False for the mirror of a folder on another device. Agents are told to change it in tasks. */
  writable: boolean;
  /** The project lies in the person's own folder. */
  external: boolean;
}

export function makeGate(
  engine: ChatToolsEngine,
  agent: Agent,
  chat: Chat,
  runKey: () => string | null,
): ChatGate {
  const key = engine.computerKeyFor(agent.id, chat.id, chatPerson(engine, chat.id));
  const mac = engine.macFilesNodes(key);
  return {
    chatId: chat.id,
    agentId: agent.id,
    key,
    folder: join(engine.config.keyWorkDir(key), 'chat'),
    appsPrincipal: engine.chatAppsPrincipal(chat.id),
    runKey,
    macNode: mac?.folders ?? [],
    macDevice: joinNames(mac?.nodes.map(({ hello }) => hello.name) ?? []),
    macNodeOff: mac?.off ?? [],
    inContainer: false,
    containerShell: false,
    browser: false,
    execution: null,
    macFolders: [],
    macPending: [],
    turn: null,
    project: null,
    written: new Set(),
    web: false,
    downloads: false,
    paused: false,
    timedOut: false,
    reader: newReader(),
    news: new UnreadNews(),
  };
}

export function completeGate(
  engine: ChatToolsEngine,
  gate: ChatGate,
  { execution, browser }: RunLocation,
): void {
  gate.inContainer = execution?.location === 'container';
  gate.browser = browser;
  // Containers of members and rounds mount shared folders. A shell could read what the file tools refuse there.
  gate.containerShell = gate.inContainer && ownerKey(gate.key);
  gate.execution = (gate.inContainer && execution) || null;

  // Containers on a node mount no folders of this machine.
  const isLocal = gate.execution !== null && !gate.execution.completionAfterEnd;
  const offered = isLocal ? engine.macFoldersOffered(gate.key) : [];
  const mounted = offered.length ? engine.macFoldersFor(gate.key).map(({ id }) => id) : [];
  gate.macFolders = offered
    .filter(({ id }) => mounted.includes(id))
    .map(({ id, label, mount }) => ({ id, label, mount }));
  gate.macPending = offered.filter(({ id }) => !mounted.includes(id)).map(({ label }) => label);
}

/** Resets the turn's state if another turn has started since the last call. */
export function refresh(gate: ChatGate): void {
  const turn = gate.runKey();
  if (turn === gate.turn) return;
  gate.news.clear();
  Object.assign(gate, {
    turn,
    project: null,
    web: false,
    downloads: false,
    paused: false,
  });
}

/** Call when a wait for a person has timed out. Makes the turn end. */
export function pause(gate: ChatGate): void {
  gate.paused = true;
  gate.timedOut = true;
}

export function noteTool(gate: ChatGate, input: unknown, name = ''): void {
  noteWritten(gate.written, name, input);
  if (!gate.macFolders.length && !gate.macNode.length) return;
  refresh(gate);
  if (MAC_FOLDER_PATH.test(JSON.stringify(input) ?? '')) gate.downloads = true;
}

/** The chat's owner. */
export function chatPerson({ store }: Pick<Engine, 'store'>, chatId: string): string {
  return store.chatOwner(chatId) ?? OWNER_ID;
}

/** The chat's project; null if it has none or the project is archived. */
export function projectOf({ store, projects }: ChatToolsEngine, gate: ChatGate): ChatProject | null {
  refresh(gate);
  gate.project ??= findProject({ store, projects }, gate.chatId);
  return gate.project && !store.projectArchived(gate.project.id) ? gate.project : null;
}

export function findProject(
  { store, projects }: Pick<Engine, 'store' | 'projects'>,
  chatId: string,
): ChatProject | null {
  const id = store.chatProject(chatId);
  const project = id ? store.project(id) : null;
  if (!project) return null;
  const folder = projects.folder(project);
  const external = project.location === 'external';
  return { id: project.id, folder, writable: !(external && project.deviceId), external };
}

/** The agent's account connectors that are available here. They use the owner's accounts, so others get none. */
export function connectorsOf(gate: ChatGate, agent: Agent | null): string[] {
  return (isOwner(gate.appsPrincipal) && agent?.connectors) || [];
}

/** The context for classifying a call of this chat. */
export function classContext(
  engine: ChatToolsEngine,
  gate: ChatGate,
  agent: Agent | null,
): ClassificationContext {
  const project = projectOf(engine, gate);
  const mounts = gate.macFolders.map(({ mount }) => mount);
  return {
    ...FILES_ON_DISK,
    // The mounts exist only inside the container, so their paths can't be resolved here.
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

/** The description of the tools for the system prompt. */
export function promptInfo(engine: ChatToolsEngine, gate: ChatGate, hasApps: boolean): ChatToolsInfo {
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
    downloads: engine.computer?.downloadsFolder(gate.key),
    pdf: gate.execution !== null,
    apps: hasApps,
    connectors: connectorsOf(gate, engine.store.agent(gate.agentId)),
  };
}
