import type { NorvBranch, ProjectGitInfo } from '@norv/shared/records/project';
import type { GitRun } from '#services/projects/types.ts';
import { notFound } from './missing.ts';

/** Git for a project on another device, with which its tasks go on while the device is off. */
export interface ProjectGit {
  /** The clone of a task that already runs through git, or null. */
  resume(projectId: string, taskId: string): GitRun | null;
  /** A clone for a run that starts while the device is off. Null: the run works in the mirror. */
  prepareRun(projectId: string, taskId: string): Promise<GitRun | { error: string } | null>;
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

export const noProjectGit = (): ProjectGit => ({
  resume: () => null,
  prepareRun: async () => null,
  finishRun: async () => null,
  openBranches: () => [],
  info: async () => notFound(NO_PROJECT),
  change: async () => notFound(NO_PROJECT),
  createDeployKey: async () => notFound(NO_PROJECT),
  check: async () => notFound(NO_PROJECT),
  branchAction: async () => notFound(NO_PROJECT),
});

const NO_PROJECT = 'Projekt nicht gefunden';
