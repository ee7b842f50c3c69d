import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type {
  Project,
  ProjectDecision,
  ProjectDetails,
  ProjectFolderCheck,
  ProjectFolderList,
} from '@norv/shared/records/project';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { foldName } from '#base/safe-fs/index.ts';
import { missing, notFound } from './missing.ts';

/** Folders with a briefing and a memory, in which people and agents work on one thing. */
export interface Projects {
  /** The folder of all projects in the data folder. */
  readonly root: string | null;
  init(): void;
  /** Follows changes that are made in the folders. */
  watch(): void;
  stop(): void;
  /** Reads all project files anew; returns whose records changed. Null commits nothing. */
  sync(options?: { commitAs?: string | null }): { changed: string[] };

  /** The project, or 404 when it is unknown or archived. */
  mustProject(projectId: string): Project;
  details(projectId: string): ProjectDetails;
  /** The project and everything below it, in the order of the tree. */
  descendants(projectId: string): Project[];
  /** Its absolute folder. */
  folder(project: Project): string | null;
  /** The run folder of a task in the project. */
  taskFolder(project: Project, taskId: string): string | null;
  /** The name of the device on which a project's folder lies, for messages. */
  deviceName(deviceId: string): string;
  /** Commits the changes in the project's repository. Returns the hash, or null if nothing was committed. */
  commit(projectId: string, author: string, message: string): string | null;
  /** Folders of projects that lie outside the data folder, on this machine. */
  externalFolders(): string[];
  /** What a run in the project reads and where it works. */
  context(projectId: string | null | undefined, run?: GitRun): ProjectContext | null;
  /** Why agents may not write this file, or null. */
  protected(path: string): string | null;
  /** Opens a file for a person; the caller closes the descriptor. */
  openFile(projectId: string, path: string, userId: string): { path: string; fd: number };

  create(values: NewProject, author?: string): Project;
  createOnDevice(
    values: NewProject & { macFolder: string; deviceId: string },
    author?: string,
  ): Promise<Project>;
  change(projectId: string, patch: ProjectPatch, author?: string): Project;
  writeFile(projectId: string, file: 'PROJECT.md' | 'MEMORY.md', text: string): Project;
  /** With everything below it. `archive` is the folder it went to. */
  archive(projectId: string): { ok: true; archive: string; projectIds: string[] };

  /** What would happen with this folder; null is this machine. */
  folderInfo(path: string, deviceId: string | null): Promise<ProjectFolderCheck>;
  /** The folders that a device has released, or those inside one of them. */
  listFolder(deviceId: string, path: string | null): Promise<ProjectFolderList>;
  /** Whether a folder of the daemon's own Mac can become a project. */
  macFolderPossible(): boolean;

  /** The tool `project_note`, with which agents add to the project's memory. */
  noteTool(projectId: string, agent: Agent): McpToolDef[];
}

export interface ProjectContext {
  project: Project;
  /** Where the run works: the project's folder, or the run's own clone. */
  folder: string;
  /** From the root down to the project. */
  chain: Project[];
  /** Briefings and memory, ready for the prompt. */
  text: string;
  /** Only for a run in its own clone. */
  gitNote?: string;
}

/** The clone in which a run of a device's project works while the device is off. */
export interface GitRun {
  folder: string;
  note: string;
}

/** As it comes from a person or a card; the service checks it. */
export interface NewProject {
  name?: string;
  goal?: string;
  parentId?: string | null;
  lead?: string | null;
  members?: string[];
  briefing?: string;
  /** A person's own folder in place of a new one. */
  macFolder?: string;
  deviceId?: string;
  departmentId?: string | null;
}

export interface ProjectPatch {
  name?: unknown;
  goal?: unknown;
  status?: unknown;
  lead?: unknown;
  members?: unknown;
  inherits?: unknown;
  briefing?: unknown;
  pinned?: unknown;
  departmentId?: string | null;
}

/** Agents propose a project, and a person decides. */
export interface ProjectProposals {
  tool(agent: Agent, chat: Chat, options?: { external?: boolean }): McpToolDef[];
  decide(messageId: string, decision: ProjectDecision): Promise<Message>;
}

/** The folded id of the outermost task run folder (`.norv/tasks/<id>`) in a relative path, or null. */
export function norvTaskIn(path: string): string | null {
  const names = path.split('/').map(foldName);
  const at = names.findIndex(
    (name, index) => name === '.norv' && names[index + 1] === 'tasks' && names[index + 2],
  );
  return at < 0 ? null : (names[at + 2] ?? null);
}

export const noProjects = (): Projects => ({
  root: null,
  init: () => {},
  watch: () => {},
  stop: () => {},
  sync: () => ({ changed: [] }),

  mustProject: () => notFound(NO_PROJECT),
  details: () => notFound(NO_PROJECT),
  descendants: () => [],
  folder: () => null,
  taskFolder: () => null,
  deviceName: () => notFound(NO_PROJECT),
  commit: () => null,
  externalFolders: () => [],
  context: () => null,
  protected: () => null,
  openFile: () => notFound(NO_PROJECT),

  create: () => missing('Projekte'),
  createOnDevice: async () => missing('Projekte'),
  change: () => notFound(NO_PROJECT),
  writeFile: () => notFound(NO_PROJECT),
  archive: () => notFound(NO_PROJECT),

  folderInfo: async () => missing('Projekte'),
  listFolder: async () => missing('Projekte'),
  macFolderPossible: () => false,

  noteTool: () => [],
});

export const noProjectProposals = (): ProjectProposals => ({
  tool: () => [],
  decide: async () => notFound('Kein Projekt-Vorschlag gefunden'),
});

const NO_PROJECT = 'Projekt nicht gefunden';
