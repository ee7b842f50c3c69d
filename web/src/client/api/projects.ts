/*
 * Maps the project calls to their routes: the project itself, its folder, its Git settings, sync,
 * files and chats. Plain calls go straight to the helpers of `requests.ts`. Starting a chat with a
 * text goes through `wish` instead, with the project's id as the key and a fresh message id in the
 * body. The file address is only built, without a request.
 */
import type {
  BranchAction,
  NewProject,
  ProjectChanges,
  ProjectGitChanges,
  ProjectStart,
} from '@norv/shared/api/projects';
import { wish } from '../wishes/index.ts';
import { randomId } from '../wishes/kept.ts';
import { fileAddress, get, patch, post, put } from './requests.ts';

export const projects = {
  project: (id: string) => get('/api/projects/:id', { id }),
  // `last` has no placeholder in the route, so it is handed over as an extra value next to the id.
  projectHistory: (id: string, last: number) => get('/api/projects/:id/history', { id, last }),
  createProject: (project: NewProject) => post('/api/projects', project),
  updateProject: (id: string, changes: ProjectChanges) => patch('/api/projects/:id', { id }, changes),
  archiveProject: (id: string) => post('/api/projects/:id/archive', { id }),
  projectLosses: (id: string) => get('/api/projects/:id/losses', { id }),
  // Without a device, the body carries an explicit null for `deviceId` instead of leaving it out.
  checkFolder: (path: string, deviceId: string | null = null) =>
    post('/api/projects/check-folder', { path, deviceId }),
  listFolder: (deviceId: string, path?: string | null) =>
    post('/api/projects/list-folder', { deviceId, path }),
  folderDevices: () => get('/api/projects/folder-devices'),
  chooseFolderMac: () => post('/api/projects/choose-folder'),
  projectGit: (id: string) => get('/api/projects/:id/git', { id }),
  updateProjectGit: (id: string, changes: ProjectGitChanges) =>
    patch('/api/projects/:id/git', { id }, changes),
  createDeployKey: (id: string) => post('/api/projects/:id/git/deploy-key', { id }),
  checkProjectGit: (id: string) => post('/api/projects/:id/git/check', { id }),
  // `discard` has to be asked for: a caller that leaves it out sends false.
  norvBranch: (id: string, name: string, action: BranchAction, discard = false) =>
    post('/api/projects/:id/git/branch', { id }, { name, action, discard }),
  /** `deletes` says what becomes of many deletions. Without it, they stop the sync. */
  syncProject: (id: string, deletes?: 'allow' | 'undo') =>
    post(
      '/api/projects/:id/sync',
      { id },
      { allowDeletes: deletes === 'allow', undoDeletes: deletes === 'undo' },
    ),
  // The file name becomes part of the path, and its type admits just these two files.
  writeProjectFile: (id: string, file: 'PROJECT.md' | 'MEMORY.md', text: string, read?: string) =>
    put('/api/projects/:id/files/:file', { id, file }, { text, read }),
  projectChat: (id: string, start: ProjectStart = {}) => post('/api/projects/:id/chat', { id }, start),
  /** Starts a new chat with the agent. A text that can't be sent returns to the project's field. */
  startInProject: (id: string, agentId: string, text: string) =>
    wish(id, 'Nachricht')(
      '/api/projects/:id/chat',
      { id },
      { agentId, text, new: true, messageId: `msg_${randomId()}` },
    ),
  newProjectChat: (id: string, agentId: string) => post('/api/projects/:id/chats', { id }, { agentId }),
  // Returns an address for an image, a frame or a link, so it can be used while rendering.
  projectFileUrl: (id: string, path: string, download = false) =>
    fileAddress('/api/projects/:id/file', { id, path, download }),
};
