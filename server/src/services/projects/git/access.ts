/**
 * The daemon's access to a project's git host: the owner's GitHub connection or the project's deploy key. Credentials go
 * only to the daemon's own git processes, never into an agent's container, onto a command line or into a repository.
 */

import { chmodSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fields } from '@norv/shared/json';
import type { Connection } from '@norv/shared/records/apps';
import { isOwner } from '@norv/shared/team/people';
import { makeTempFolder } from '#base/files/temp-folder.ts';
import type { ProjectGit } from './index.ts';
import { isOnGitHub, parseRemote, type Remote } from './remote.ts';
import { type AccessKind, type GitAccess, REPOSITORY_NOT_FOUND } from './runner.ts';
import type { GitConfig } from './settings.ts';

const DEPLOY_KEY = 'DEPLOY_KEY';
const API_TIMEOUT_MS = 10_000;

/** The rights of a GitHub account in a repository. Null when GitHub did not say. */
export type GitHubRight = 'write' | 'read' | 'none' | null;

/** Where the vault keeps a project's deploy key. */
export function deployKeyBinding(projectId: string): [target: string, key: string] {
  return [`project-git:${projectId}`, DEPLOY_KEY];
}

/** The signed-in GitHub connections that serve projects, oldest first. A member's own connection never does. */
function githubConnections({ engine }: ProjectGit): Connection[] {
  return engine.apps
    .connections()
    .filter(
      ({ appId, oauth, userId }) => appId === 'github' && oauth?.signedIn && (!userId || isOwner(userId)),
    );
}

export function githubConnection(git: ProjectGit, config: GitConfig): Connection | null {
  const usable = githubConnections(git);
  return usable.find(({ id }) => id === config.githubConnectionId) ?? usable[0] ?? null;
}

/** Returns which kind of access the project currently uses for a remote; null if it has none. */
export function accessKind(
  git: ProjectGit,
  projectId: string,
  config: GitConfig,
  remote: string | null,
): AccessKind | null {
  const hasDeployKey = git.engine.vault.systemSet(...deployKeyBinding(projectId));
  if (hasDeployKey && config.prefer === 'deploy-key') return 'deploy-key';
  if (isOnGitHub(parseRemote(remote), git.github) && githubConnection(git, config)) return 'github';
  return hasDeployKey ? 'deploy-key' : null;
}

/**
 * Returns the credentials for git commands over the network. The caller must call `remove` afterwards, also after a
 * failure.
 */
export async function auth(
  git: ProjectGit,
  projectId: string,
  config: GitConfig,
  address: string,
): Promise<GitAccess> {
  const remote = parseRemote(address);
  if (!remote) throw new Error('Remote nicht erkannt');
  const kind = accessKind(git, projectId, config, address);
  const connection = kind === 'github' && githubConnection(git, config);
  if (connection) return githubAccess(git, connection, remote);
  if (kind === 'deploy-key') return deployKeyAccess(git, projectId, remote);
  throw new Error('Kein Zugang eingerichtet');
}

async function githubAccess(git: ProjectGit, connection: Connection, remote: Remote): Promise<GitAccess> {
  const { web } = git.github;
  const token = await git.engine.apps.oauth.accessToken(connection.id);
  const credentials = Buffer.from(`x-access-token:${token}`).toString('base64');
  return {
    kind: 'github',
    url: `${web}/${remote.path}.git`,
    settings: [[`http.${web}/.extraheader`, `AUTHORIZATION: basic ${credentials}`]],
    secrets: [token, credentials],
    remove() {},
  };
}

function deployKeyAccess({ engine }: ProjectGit, projectId: string, remote: Remote): GitAccess {
  const key = engine.vault.systemResolve(...deployKeyBinding(projectId), { actorType: 'system' });
  if (!key) throw new Error('Deploy-Key fehlt im Tresor');
  const folder = makeTempFolder('ssh');
  const remove = () => rmSync(folder, { recursive: true, force: true });
  const file = join(folder, 'key');
  try {
    writeFileSync(file, key.endsWith('\n') ? key : `${key}\n`, { mode: 0o600 });
    chmodSync(file, 0o600);
  } catch (error) {
    remove();
    throw error;
  }
  const options = [
    'IdentitiesOnly=yes',
    'BatchMode=yes',
    'StrictHostKeyChecking=accept-new',
    `UserKnownHostsFile=${shellQuoted(join(engine.projects.dataDir, 'known_hosts'))}`,
  ];
  return {
    kind: 'deploy-key',
    url: `git@${remote.host}:${remote.path}.git`,
    settings: [],
    ssh: ['ssh -F /dev/null -i', shellQuoted(file), ...options.map((option) => `-o ${option}`)].join(' '),
    secrets: [],
    remove,
  };
}

/**
 * Chooses a GitHub connection: one that may push to the remote, else one that may read it, else the stored or the first
 * one.
 */
export async function pickGithub(
  git: ProjectGit,
  config: GitConfig,
  address: string,
): Promise<string | null> {
  const ids = githubConnections(git).map(({ id }) => id);
  const remote = parseRemote(address);
  if (ids.length < 2 || !remote) return ids[0] ?? null;
  return pickGithubConnection(ids, config.githubConnectionId, (id) => githubRight(git, id, remote));
}

export async function pickGithubConnection(
  ids: readonly string[],
  current: string | null,
  access: (id: string) => Promise<GitHubRight>,
): Promise<string | null> {
  const ordered = [...ids.filter((id) => id === current), ...ids.filter((id) => id !== current)];
  let readOnly: string | null = null;
  for (const id of ordered) {
    const right = await access(id);
    if (right === 'write') return id;
    if (right === 'read') readOnly ??= id;
  }
  return readOnly ?? ordered[0] ?? null;
}

/** Returns why the project's GitHub account cannot push to the remote. Null if it can, or if GitHub did not say. */
export async function githubWrite(
  git: ProjectGit,
  config: GitConfig,
  address: string,
): Promise<string | null> {
  const connection = githubConnection(git, config);
  const remote = parseRemote(address);
  const right = connection && remote && (await githubRight(git, connection.id, remote));
  if (right === 'none') return REPOSITORY_NOT_FOUND;
  return right === 'read' ? 'Dein GitHub-Konto darf in dieses Repo nicht pushen.' : null;
}

async function githubRight(git: ProjectGit, connectionId: string, remote: Remote): Promise<GitHubRight> {
  try {
    const token = await git.engine.apps.oauth.accessToken(connectionId);
    const answer = await fetch(`${git.github.api}/repos/${remote.path}`, {
      headers: { authorization: `Bearer ${token}`, accept: 'application/vnd.github+json' },
      signal: AbortSignal.timeout(API_TIMEOUT_MS),
    });
    const body = await answer.text();
    if (answer.status === 404) return 'none';
    if (!answer.ok) return null;
    return fields(fields(JSON.parse(body)).permissions).push === false ? 'read' : 'write';
  } catch {
    return null;
  }
}

function shellQuoted(path: string): string {
  return `'${path.replaceAll("'", "'\\''")}'`;
}
