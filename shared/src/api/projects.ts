import type { HistoryEntry } from '../records/agent.ts';
import type { Chat } from '../records/chat.ts';
import type { Message } from '../records/message.ts';
import type {
  MirrorStatus,
  Project,
  ProjectDetails,
  ProjectFolderCheck,
  ProjectFolderList,
  ProjectGitInfo,
  ProjectStatus,
  SyncResult,
} from '../records/project.ts';
import type { Task } from '../records/task.ts';
import type { Losses } from './chats.ts';

/** Projects with their folders, git access and chats. */
export interface ProjectRoutes {
  'GET /api/projects': { answer: Project[] };
  'POST /api/projects': { body: NewProject; answer: Project };

  'POST /api/projects/check-folder': { body: CheckedFolder; answer: ProjectFolderCheck };
  /** Lists a folder of a device or, without a path, the folders that the device shares. */
  'POST /api/projects/list-folder': {
    body: { deviceId: string; path?: string | null };
    answer: ProjectFolderList;
  };
  'GET /api/projects/folder-devices': { answer: FolderDevices };
  /** Opens the system's folder dialog. Works only on the Mac that the daemon runs on. */
  'POST /api/projects/choose-folder': { answer: { path: string | null; available: boolean } };

  /** The project with the person's chats in it, and their tasks in it and its sub-projects. */
  'GET /api/projects/:id': { answer: ProjectDetails & { chats: Chat[]; tasks: Task[] } };
  'PATCH /api/projects/:id': { body: ProjectChanges; answer: Project };
  /** `read` is the text on which an edit of `MEMORY.md` is based. The answer is 412 if the file has changed since. */
  'PUT /api/projects/:id/files/:file': { body: { text: string; read?: string }; answer: Project };
  /** Returns the newest `last` changes of the project's files. */
  'GET /api/projects/:id/history': { query: { last: number }; answer: HistoryEntry[] };
  'POST /api/projects/:id/archive': { answer: ArchivedProject };
  /** Lists the work that would end or pause if the project were archived. */
  'GET /api/projects/:id/losses': { answer: Losses };
  /**
   * Syncs a project whose folder lies on a device. Its person may confirm that many files are deleted, or want them
   * back.
   */
  'POST /api/projects/:id/sync': {
    body: { allowDeletes: boolean; undoDeletes: boolean };
    answer: { result: SyncResult; mirror: MirrorStatus | null };
  };

  'GET /api/projects/:id/git': { answer: ProjectGitInfo };
  'PATCH /api/projects/:id/git': { body: ProjectGitChanges; answer: ProjectGitInfo };
  'POST /api/projects/:id/git/deploy-key': { answer: ProjectGitInfo };
  'POST /api/projects/:id/git/check': { answer: ProjectGitInfo };
  /** `done` needs `discard` if something would be lost: an unpushed branch, or other commits in its clone. */
  'POST /api/projects/:id/git/branch': {
    body: { name: string; action: BranchAction; discard?: boolean };
    answer: { info: ProjectGitInfo; message: string };
  };

  'POST /api/projects/:id/chats': { body: { agentId: string }; answer: Chat };
  /** Opens the person's chat with an agent in the project, with a first message if there is one. */
  'POST /api/projects/:id/chat': { body: ProjectStart; answer: { chat: Chat; message: Message | null } };
}

export interface NewProject {
  name: string;
  goal?: string;
  parentId?: string | null;
  lead?: string | null;
  members?: string[];
  briefing?: string;
  /**
   * Makes a person's own folder the project. The folder lies on the device `deviceId` or, without one, on the daemon's
   * machine.
   */
  macFolder?: string | null;
  deviceId?: string | null;
}

export interface ProjectChanges {
  name?: string;
  goal?: string;
  status?: ProjectStatus;
  lead?: string | null;
  members?: string[];
  inherits?: boolean;
  briefing?: string;
  pinned?: boolean;
  departmentId?: string | null;
}

/** A folder on a device or, without one, on the daemon's machine. */
interface CheckedFolder {
  path: string;
  deviceId?: string | null;
}

/** The machines on which a person's own project folder can lie. */
export interface FolderDevices {
  local: { name: string; mac: boolean };
  devices: { deviceId: string; name: string; platform: string }[];
  /** No other device can share its folders with this server. Older daemons leave the field out. */
  isRelayOnly?: boolean;
}

export interface ArchivedProject {
  ok: true;
  /** The folder to which the project went; for an own folder or a device project, its unchanged path. */
  archive: string;
  /** The project and its sub-projects. */
  projectIds: string[];
}

export interface ProjectGitChanges {
  offlineGit?: boolean;
  branch?: string | null;
  remote?: string | null;
  prefer?: 'auto' | 'deploy-key';
}

/** An action on a branch that agents have made. */
export type BranchAction = 'checkout' | 'done' | 'push';

export interface ProjectStart {
  agentId?: string | null;
  text?: string;
  attachments?: string[];
  /** Creates a new chat even if the project already has one with the agent. */
  new?: boolean;
  /** The id that the page gives to the message, so that a repeated request starts nothing twice. */
  messageId?: string;
}
