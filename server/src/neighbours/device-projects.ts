import type { MirrorStatus, MirrorSync, ProjectGitInfo } from '@norv/shared/records/project';
import { notFound } from './missing.ts';

/** Copies of project folders that lie on other devices. */
export interface Mirror {
  /** Null for a project without a mirror. */
  status(projectId: string): MirrorStatus | null;
  /** Failures stand in the result. */
  sync(
    projectId: string,
    mode?: 'full' | 'pull',
    options?: { allowDeletes?: boolean; forward?: boolean },
  ): Promise<MirrorSync>;
  /** Tells the device which project folders to watch now. */
  refreshWatch(deviceId: string): void;
}

/** Git for such a project, with which its tasks go on while the device is off. */
export interface ProjectGit {
  info(projectId: string): Promise<ProjectGitInfo>;
  change(
    projectId: string,
    patch: {
      offlineGit?: boolean;
      branch?: string | null;
      remote?: string | null;
      prefer?: 'auto' | 'deploy-key';
    },
  ): Promise<ProjectGitInfo>;
  /** The private half goes into the vault. */
  createDeployKey(projectId: string): Promise<ProjectGitInfo>;
  check(projectId: string): Promise<ProjectGitInfo>;
  /** `discard` gives up a branch that was never pushed. */
  branchAction(
    projectId: string,
    branch: string,
    action: 'checkout' | 'push' | 'done',
    options?: { discard?: boolean },
  ): Promise<{ info: ProjectGitInfo; message: string }>;
}

export const noMirror = (): Mirror => ({
  status: () => null,
  sync: async () => notFound(NO_PROJECT),
  refreshWatch: () => {},
});

export const noProjectGit = (): ProjectGit => ({
  info: async () => notFound(NO_PROJECT),
  change: async () => notFound(NO_PROJECT),
  createDeployKey: async () => notFound(NO_PROJECT),
  check: async () => notFound(NO_PROJECT),
  branchAction: async () => notFound(NO_PROJECT),
});

const NO_PROJECT = 'Projekt nicht gefunden';
