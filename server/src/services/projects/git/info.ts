/** The git access of a device project, as its page shows it. */

import type { NorvBranch, ProjectGitInfo } from '@norv/shared/records/project';
import type { Principal } from '@norv/shared/team/people';
import type { Store } from '#db/store/index.ts';
import { agentNamesFor } from '#services/people/authors.ts';
import { accessKind, githubConnection } from './access.ts';
import type { ProjectGit } from './index.ts';
import { compareUrl, isOnGitHub, keysUrl, parseRemote, stripCredentials } from './remote.ts';
import type { AccessKind } from './runner.ts';
import type { GitConfig } from './settings.ts';

export function info(git: ProjectGit, projectId: string): ProjectGitInfo {
  const config = git.settings.load(projectId);
  const onDevice = deviceRemote(git, projectId);
  const remote = config.remote ?? onDevice;
  const parsed = parseRemote(remote);
  const using = accessKind(git, projectId, config, remote);
  const isChecked = isCheckCurrent(config, using);
  return {
    remote,
    remotePinned: config.remote !== null,
    remoteOnMac: config.remote !== null && onDevice !== config.remote ? onDevice : null,
    host: parsed?.host ?? null,
    repo: parsed?.path ?? null,
    branch: baseBranch(git, projectId, config),
    offlineGit: config.offlineGit,
    access: {
      using,
      prefer: config.prefer,
      githubConnected: githubConnection(git, config) !== null,
      githubPossible: isOnGitHub(parsed, git.github),
      deployKey: config.deployKeyPublic,
      keysUrl: keysUrl(parsed, git.github),
    },
    checkedAt: isChecked ? config.checkedAt : null,
    checkError: isChecked ? config.checkError : null,
    branches: config.branches
      .filter(({ done }) => !done)
      .map((record) => ({ ...record, compareUrl: compareUrlOf(git, projectId, config, record) })),
  };
}

/**
 * The branches without the tasks' titles and the agents' names that the reader doesn't see: a title says what somebody
 * has ordered in a private chat.
 */
export function branchesFor(store: Store, branches: readonly NorvBranch[], reader: Principal): NorvBranch[] {
  if (branches.length === 0) return [];
  const agentName = agentNamesFor(store, reader);
  return branches.map((branch) => ({
    ...branch,
    agent: agentName(branch.agent),
    ...(!store.inContext(store.taskChat(branch.taskId), reader) && { title: 'privater Auftrag' }),
  }));
}

/** The remote that the device reported with its last sync. Never read from the mirror, which agents can write. */
export function deviceRemote({ engine }: ProjectGit, projectId: string): string | null {
  return stripCredentials(engine.mirror.status(projectId)?.git?.remote ?? null);
}

/** The branch from which tasks start. Unless the owner has set it, the device decides: check the name before use. */
export function baseBranch({ engine }: ProjectGit, projectId: string, config: GitConfig): string {
  if (config.branch) return config.branch;
  const { upstream, branch } = engine.mirror.status(projectId)?.git ?? {};
  const slash = upstream?.indexOf('/') ?? -1;
  return (slash >= 0 && upstream?.slice(slash + 1)) || branch || 'main';
}

/** Whether the last check was made with the remote and the access that count now. */
function isCheckCurrent(config: GitConfig, kind: AccessKind | null): boolean {
  return config.remote !== null && config.checkedRemote === config.remote && config.checkedWith === kind;
}

/** Whether tasks may use git: there is an access, and its last check passed. */
export function isAccessProven(config: GitConfig, kind: AccessKind | null): boolean {
  return kind !== null && isCheckCurrent(config, kind) && config.checkedAt !== null && !config.checkError;
}

function compareUrlOf(
  git: ProjectGit,
  projectId: string,
  config: GitConfig,
  { name, base, pushed, remote }: NorvBranch,
): string | null {
  if (!pushed) return null;
  const parsed = parseRemote(remote ?? config.remote ?? deviceRemote(git, projectId));
  return compareUrl(parsed, base ?? baseBranch(git, projectId, config), name, git.github);
}
