import type { MirrorStatus, MirrorSync, NorvBranch, ProjectGitInfo } from '@norv/shared/records/project';
import type { GitRun } from '#services/projects/types.ts';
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
  /** Syncs the mirror before a run of a task, and says whether and where the run can work. */
  beforeRun(projectId: string, taskId: string): Promise<MirrorBeforeRun>;
  /** Writes the mirror back to the device. Returns a sentence for the task's chat, or null. */
  afterRun(projectId: string, taskId: string): Promise<string | null>;
}

export interface MirrorBeforeRun {
  /** Why the run cannot start. */
  block?: string | null;
  /** The folder was never mirrored and the device is away. */
  wait?: boolean;
  /** A sentence for the task's chat. */
  text?: string | null;
  /** The run works in its own clone instead of the mirror. */
  git?: GitRun | null;
}

/** Git for such a project, with which its tasks go on while the device is off. */
export interface ProjectGit {
  /** The clone of a task that already runs through git, or null. */
  resume(projectId: string, taskId: string): GitRun | null;
  /** Commits the task's clone and pushes its branch. Returns a sentence for the task's chat, or null. */
  finishRun(projectId: string, taskId: string): Promise<string | null>;
  /** The project's branches that are pushed and not yet marked as done. */
  openBranches(projectId: string): NorvBranch[];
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
  beforeRun: async () => ({ block: 'Geräte-Projekte gibt es in diesem norvd noch nicht.' }),
  afterRun: async () => null,
});

export const noProjectGit = (): ProjectGit => ({
  resume: () => null,
  finishRun: async () => null,
  openBranches: () => [],
  info: async () => notFound(NO_PROJECT),
  change: async () => notFound(NO_PROJECT),
  createDeployKey: async () => notFound(NO_PROJECT),
  check: async () => notFound(NO_PROJECT),
  branchAction: async () => notFound(NO_PROJECT),
});

const NO_PROJECT = 'Projekt nicht gefunden';
