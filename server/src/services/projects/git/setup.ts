/** How the owner gives a device project access to its git host: remote and branch, deploy key, check. */

import { execFile } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { ProjectGitInfo } from '@norv/shared/records/project';
import { makeTempFolder } from '#base/files/temp-folder.ts';
import { HttpError } from '#base/http-error.ts';
import { childEnv } from '#base/processes/child-env.ts';
import { slugify } from '#services/config/slug.ts';
import { accessKind, auth, deployKeyBinding, githubWrite, pickGithub } from './access.ts';
import type { ProjectGit } from './index.ts';
import { baseBranch, deviceRemote, info, isAccessProven } from './info.ts';
import { EXAMPLE_REMOTE, parseRemote, stripCredentials } from './remote.ts';
import { askOrigin, clean, type GitAccess, hint } from './runner.ts';
import type { GitConfig } from './settings.ts';

const KEYGEN_TIMEOUT_MS = 20_000;
const BRANCH_NAME = /^[\w./-]{1,100}$/;

/** Changes of the settings. A missing field stays unchanged. */
export interface GitPatch {
  offlineGit?: boolean;
  /** Null or an empty text leaves the choice to the device. */
  branch?: string | null;
  remote?: string | null;
  prefer?: 'auto' | 'deploy-key';
}

/** Changes the settings. If one field is invalid, nothing is saved. */
export function change(git: ProjectGit, projectId: string, patch: GitPatch): Promise<ProjectGitInfo> {
  return git.settings.exclusive(projectId, () => {
    const { offlineGit, remote, branch, prefer } = git.settings.mutate(projectId, (config) =>
      applyPatch(git, projectId, config, patch),
    );
    git.engine.store.audit('human', 'project.git', projectId, { offlineGit, remote, branch, prefer });
    return info(git, projectId);
  });
}

function applyPatch(git: ProjectGit, projectId: string, config: GitConfig, patch: GitPatch): void {
  if (patch.remote !== undefined) {
    const remote = stripCredentials(patch.remote);
    if (remote && !parseRemote(remote)) {
      throw new HttpError(400, `Remote nicht erkannt — z. B. ${EXAMPLE_REMOTE}`);
    }
    config.remote = remote;
    config.offlineGit = false;
  }
  if (patch.branch !== undefined) {
    if (patch.branch && !BRANCH_NAME.test(patch.branch)) throw new HttpError(400, 'Branch-Name ungültig');
    config.branch = patch.branch || null;
  }
  if (patch.prefer !== undefined) {
    config.prefer = patch.prefer;
    config.offlineGit = false;
  }
  if (patch.offlineGit !== undefined) {
    if (patch.offlineGit && !isAccessProven(config, accessKind(git, projectId, config, config.remote))) {
      throw new HttpError(409, 'Erst einen Zugang einrichten und mit „Zugang prüfen“ bestätigen.');
    }
    config.offlineGit = patch.offlineGit;
  }
}

/** Creates a new key pair, and stores the private key in the vault. */
export function createDeployKey(
  git: ProjectGit,
  projectId: string,
  projectName: string,
): Promise<ProjectGitInfo> {
  return git.settings.exclusive(projectId, async () => {
    const folder = makeTempFolder('key');
    try {
      const file = join(folder, 'key');
      await generateKey(file, `norv-${slugify(projectName)}`);
      const [privateKey, publicKey] = [file, `${file}.pub`].map((path) => readFileSync(path, 'utf8'));
      git.engine.vault.setSystem(
        ...deployKeyBinding(projectId),
        privateKey ?? null,
        `Deploy-Key ${projectName}`,
      );
      git.settings.mutate(projectId, (config) => {
        config.deployKeyPublic = publicKey?.trim() ?? null;
        config.prefer = 'deploy-key';
        config.offlineGit = false;
        // Forget the last check: the git host does not know the new key yet.
        config.checkedWith = null;
      });
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
    git.engine.store.audit('human', 'project.git.deploy_key', projectId);
    return info(git, projectId);
  });
}

function generateKey(file: string, comment: string): Promise<void> {
  const args = ['-q', '-t', 'ed25519', '-N', '', '-C', comment, '-f', file];
  return new Promise((resolve, reject) => {
    execFile('ssh-keygen', args, { env: childEnv(), timeout: KEYGEN_TIMEOUT_MS }, (error, _, stderr) => {
      if (!error) return resolve();
      const reason = clean(stderr.trim() || error.message);
      reject(new HttpError(500, `Schlüssel konnte nicht erzeugt werden (ssh-keygen): ${reason}`));
    });
  });
}

/**
 * Tests the access, and stores the remote that was tested. A failed check is a result in the settings, not an error.
 */
export function check(git: ProjectGit, projectId: string): Promise<ProjectGitInfo> {
  return git.settings.exclusive(projectId, async () => {
    const config = git.settings.load(projectId);
    const remote = config.remote ?? deviceRemote(git, projectId);
    if (!remote) {
      throw new HttpError(
        400,
        'Kein Remote gefunden — das Repo am Mac hat kein origin. Trag die URL unten ein.',
      );
    }
    let kind = accessKind(git, projectId, config, remote);
    let finding: string | null;
    try {
      if (kind === 'github') config.githubConnectionId = await pickGithub(git, config, remote);
      const access = await auth(git, projectId, config, remote);
      kind = access.kind;
      try {
        finding = await readFinding(access, baseBranch(git, projectId, config));
      } finally {
        access.remove();
      }
      if (finding === null && kind === 'github') finding = await githubWrite(git, config, remote);
    } catch (error) {
      finding = clean(errorText(error));
    }
    git.settings.mutate(projectId, (saved) => {
      saved.remote = remote;
      saved.checkedRemote = remote;
      saved.checkedWith = kind;
      saved.githubConnectionId = config.githubConnectionId;
      saved.checkedAt = git.engine.now().toISOString();
      saved.checkError = finding;
      if (finding !== null) saved.offlineGit = false;
    });
    return info(git, projectId);
  });
}

/** Returns why the base branch cannot be read, or null if it can. */
async function readFinding(access: GitAccess, branch: string): Promise<string | null> {
  const { ok, out, err } = await askOrigin(access, branch);
  if (!ok) return hint(err, access.kind);
  return out ? null : `Branch „${branch}“ gibt es auf origin nicht.`;
}
