import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type {
  MirrorStatus,
  Project,
  ProjectDetails,
  ProjectFolderCheck,
  ProjectFolderList,
  ProjectGitInfo,
  ProjectStatus,
  SyncResult,
} from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { get, patch, post, put } from './requests.ts';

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

export interface ProjectGitChanges {
  offlineGit?: boolean;
  branch?: string | null;
  remote?: string | null;
  prefer?: 'auto' | 'deploy-key';
}

/** The machines on which a person's own project folder can lie. */
export interface FolderDevices {
  local: { name: string; mac: boolean };
  devices: { deviceId: string; name: string; platform: string }[];
  /** No other device can share its folders with this server. Older daemons leave the field out. */
  isRelayOnly?: boolean;
}

export interface ProjectStart {
  agentId?: string | null;
  text?: string;
  attachments?: string[];
  /** Creates a new chat even if the project already has one with the agent. */
  new?: boolean;
}

export const projects = {
  /** Returns a project with the person's chats in it, and their tasks in it and its sub-projects. */
  project: (projectId: string) =>
    get<ProjectDetails & { chats: Chat[]; tasks: Task[] }>(`/api/projects/${projectId}`),
  createProject: (project: NewProject) => post<Project>('/api/projects', project),
  updateProject: (projectId: string, changes: ProjectChanges) =>
    patch<Project>(`/api/projects/${projectId}`, changes),
  archiveProject: (projectId: string) =>
    post<{ ok: true; archive: string; projectIds: string[] }>(`/api/projects/${projectId}/archive`),
  checkFolder: (path: string, deviceId: string | null = null) =>
    post<ProjectFolderCheck>('/api/projects/check-folder', { path, deviceId }),
  /** Lists a folder of a device or, without a path, the folders that the device shares. */
  listFolder: (deviceId: string, path?: string | null) =>
    post<ProjectFolderList>('/api/projects/list-folder', { deviceId, path }),
  folderDevices: () => get<FolderDevices>('/api/projects/folder-devices'),
  /** Opens the system's folder dialog. Works only on the Mac that the daemon runs on. */
  chooseFolderMac: () => post<{ path: string | null; available: boolean }>('/api/projects/choose-folder', {}),
  projectGit: (projectId: string) => get<ProjectGitInfo>(`/api/projects/${projectId}/git`),
  updateProjectGit: (projectId: string, changes: ProjectGitChanges) =>
    patch<ProjectGitInfo>(`/api/projects/${projectId}/git`, changes),
  createDeployKey: (projectId: string) =>
    post<ProjectGitInfo>(`/api/projects/${projectId}/git/deploy-key`, {}),
  checkProjectGit: (projectId: string) => post<ProjectGitInfo>(`/api/projects/${projectId}/git/check`, {}),
  /**
   * Acts on a branch that agents have made. `done` needs `discard` if the branch has not been pushed, because its work
   * would be lost.
   */
  norvBranch: (projectId: string, name: string, action: 'checkout' | 'done' | 'push', discard = false) =>
    post<{ info: ProjectGitInfo; message: string }>(`/api/projects/${projectId}/git/branch`, {
      name,
      action,
      discard,
    }),
  syncProject: (projectId: string, allowDeletes = false) =>
    post<{ result: SyncResult; mirror: MirrorStatus }>(`/api/projects/${projectId}/sync`, { allowDeletes }),
  /** For `read`, see `writeFile` in `agents.ts`. */
  writeProjectFile: (projectId: string, file: 'PROJECT.md' | 'MEMORY.md', text: string, read?: string) =>
    put<Project>(`/api/projects/${projectId}/files/${file}`, { text, read }),
  projectChat: (projectId: string, start: ProjectStart = {}) =>
    post<{ chat: Chat; message: Message | null }>(`/api/projects/${projectId}/chat`, start),
  newProjectChat: (projectId: string, agentId: string) =>
    post<Chat>(`/api/projects/${projectId}/chats`, { agentId }),
  projectFileUrl: (projectId: string, path: string, download = false) =>
    `/api/projects/${projectId}/file?path=${encodeURIComponent(path)}${download ? '&download' : ''}`,
};
