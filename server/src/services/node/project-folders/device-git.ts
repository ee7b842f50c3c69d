/**
 * Reads the state of the person's repository, and contains the only two operations that change it: moving a clean
 * working copy forward to its upstream, and checking out a branch that an agent has pushed.
 *
 * Git uses the person's own configuration here, because it needs their sign-in and file filters. Hooks and the
 * file-system monitor are disabled, so nothing from the repository is executed.
 */

import { execFile } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isGitBusy } from '#base/git/unfinished.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { withoutCredentials } from './remote.ts';
import { isHomeFolder, resolveInside } from './roots.ts';
import type { Checkout, FastForward, GitState } from './types.ts';

const HOME_GIT = 'Home-Ordner — Git bleibt dort unberührt';
const NO_REPOSITORY = 'kein Git-Repo';
const FETCH_FAILED = 'fetch fehlgeschlagen';

/** The names of branches that the daemon creates. A device checks out no other branch for it. */
export const NORV_BRANCH = /^norv\/[\w.-]{1,80}$/;

/**
 * Keeps ignored files, such as the person's `.env`. Otherwise git would replace them when a commit contains a file of
 * the same name.
 */
const KEEP_IGNORED = '--no-overwrite-ignore';

/** Git's line for a tracked file. Submodules are left out, because this repository has none of their files. */
const TRACKED_FILE = /^H (?!160000)\d+ \w+ \d\t(.+)$/s;

const OPTIONS = ['core.fsmonitor=false', 'core.hooksPath=/dev/null', 'core.pager=cat'];
const MAX_OUTPUT = 16 * 1024 * 1024;
const TIMEOUT_MS = 15_000;
const NETWORK_TIMEOUT_MS = 60_000;
/** A command that is stopped while it writes files leaves the working copy half old and half new. */
const FILES_TIMEOUT_MS = 10 * 60_000;
const BUSY_LOOKS = 4;
const BUSY_PAUSE_MS = 250;

/** Returns the state of a folder's repository, or null if the folder has none. `wasBusy` is a recent `isBusy`. */
export async function gitState(folder: string, wasBusy = false): Promise<GitState | null> {
  if (!existsSync(join(folder, '.git'))) return null;
  const [branch, head, upstream, status] = await Promise.all([
    run(folder, ['symbolic-ref', '--short', '-q', 'HEAD']),
    run(folder, ['rev-parse', 'HEAD']),
    run(folder, ['rev-parse', '--abbrev-ref', '@{upstream}']),
    run(folder, ['status', '--porcelain', '--untracked-files=normal']),
  ]);
  const remote = upstream?.includes('/') ? upstream.slice(0, upstream.indexOf('/')) : 'origin';
  const [url, counts] = await Promise.all([
    run(folder, ['config', '--get', `remote.${remote}.url`]),
    upstream ? run(folder, ['rev-list', '--left-right', '--count', 'HEAD...@{upstream}']) : null,
  ]);
  const [ahead, behind] = (counts ?? '').split(/\s+/).map((count) => Number(count) || 0);
  return {
    branch: branch || null,
    head: head || null,
    upstream: upstream || null,
    ahead: ahead ?? 0,
    behind: behind ?? 0,
    // Treat an unknown state as dirty, because a clean working copy may be replaced.
    dirty: status !== '',
    remote: withoutCredentials(url ?? ''),
    busy: wasBusy || (await isBusy(folder)),
  };
}

/**
 * Whether a git command or an unfinished operation, such as a rebase, is open in the folder's repository. Waits a moment
 * for commands that end soon, because editors run some all the time.
 */
export async function isBusy(folder: string): Promise<boolean> {
  const gitDir = gitDirOf(folder);
  if (gitDir === null) return false;
  const changedMs = (name: string) => {
    const status = statusOf(join(gitDir, name));
    return status ? Number(status.mtimeMs) : null;
  };
  for (let look = 1; isGitBusy(changedMs); look++) {
    if (look === BUSY_LOOKS) return true;
    await wait(BUSY_PAUSE_MS);
  }
  return false;
}

/**
 * Returns the files that are the same in the newest commit. Empty if there is none, or if git does not answer. Files
 * whose changes git was told to overlook are left out. `ask` runs a git command and returns its whole output.
 */
export async function committedFiles(
  folder: string,
  ask = (args: string[]) => run(folder, args, { raw: true }),
): Promise<ReadonlySet<string>> {
  if (!existsSync(join(folder, '.git'))) return new Set();
  const [tracked, changed] = await Promise.all([
    ask(['ls-files', '-v', '--stage', '-z']),
    // Git would otherwise obey the settings of submodules, which agents may have created.
    ask(['status', '--porcelain', '-z', '--untracked-files=no', '--no-renames', '--ignore-submodules=all']),
  ]);
  if (tracked === null || changed === null) return new Set();
  const committed = new Set(tracked.split('\0').flatMap((line) => TRACKED_FILE.exec(line)?.[1] ?? []));
  for (const line of changed.split('\0')) committed.delete(line.slice(3));
  return committed;
}

/** Returns the file with the rules by which the person ignores files in all of their repositories, or null. */
export async function personalIgnoreFile(folder: string): Promise<string | null> {
  const { HOME = '', XDG_CONFIG_HOME } = process.env;
  const named = await run(folder, ['config', '--type=path', '--get', 'core.excludesFile']);
  const path = named || join(XDG_CONFIG_HOME || join(HOME, '.config'), 'git/ignore');
  return statusOf(path) ? path : null;
}

/** Moves a clean working copy forward to its upstream. Throws `FolderError`. */
export async function deviceFastForward(rootsFile: string, path: string): Promise<FastForward> {
  const folder = resolveInside(rootsFile, path);
  const stays = (state: GitState | null, reason: string | null) => ({ forwarded: 0, state, reason });
  if (isHomeFolder(folder)) return stays(null, HOME_GIT);
  const before = await gitState(folder);
  if (!before) return stays(null, NO_REPOSITORY);
  if (!before.upstream || !before.branch) return stays(before, 'kein Upstream');

  const fetched = await run(folder, ['fetch', '--quiet', '--no-tags'], { network: true });
  const state = (await gitState(folder)) ?? before;
  if (fetched === null) return stays(state, FETCH_FAILED);
  if (state.behind === 0) return stays(state, null);
  if (state.dirty) return stays(state, 'offene Änderungen');
  if (state.busy) return stays(state, 'Git ist beschäftigt');
  if (state.ahead > 0) return stays(state, 'eigene Commits');

  const args = ['merge', '--ff-only', '--quiet', KEEP_IGNORED, '@{upstream}'];
  const merged = await run(folder, args, { writesFiles: true });
  const after = (await gitState(folder)) ?? state;
  if (merged === null) return stays(after, 'Vorspulen nicht möglich');
  return { forwarded: state.behind, state: after, reason: null };
}

/** Checks out a branch that an agent has pushed to `origin`. Throws `FolderError`. */
export async function deviceCheckout(rootsFile: string, path: string, branch: unknown): Promise<Checkout> {
  const folder = resolveInside(rootsFile, path);
  const refuse = (reason: string) => ({ ok: false, reason });
  if (typeof branch !== 'string' || !NORV_BRANCH.test(branch)) return refuse('kein Norvd-Branch');
  if (isHomeFolder(folder)) return refuse(HOME_GIT);
  const state = await gitState(folder);
  if (!state) return refuse(NO_REPOSITORY);
  if (state.busy) return refuse('Git ist beschäftigt');
  if (state.dirty) return refuse('offene Änderungen — erst committen oder stashen');

  const tracking = `refs/remotes/origin/${branch}`;
  const refspec = `+refs/heads/${branch}:${tracking}`;
  const fetched = await run(folder, ['fetch', '--quiet', '--no-tags', 'origin', refspec], { network: true });
  if (fetched === null) return refuse(FETCH_FAILED);

  const isLocal = await run(folder, ['show-ref', '--verify', '--quiet', `refs/heads/${branch}`]);
  const steps =
    isLocal === null
      ? [['checkout', '--quiet', KEEP_IGNORED, '-b', branch, '--track', `origin/${branch}`]]
      : [
          ['checkout', '--quiet', KEEP_IGNORED, branch, '--'],
          ['merge', '--ff-only', '--quiet', KEEP_IGNORED, tracking],
        ];
  for (const step of steps) {
    if ((await run(folder, step, { writesFiles: true })) === null) return refuse('auschecken nicht möglich');
  }
  if (!(await hasVisibleFiles(folder))) return { ok: true, reason: null };
  // There were no such files before the checkout. The agent's ignore rules would therefore reveal files such as `.env`
  // to the mirror.
  const before = state.branch ?? state.head ?? '';
  const back =
    before === branch
      ? ['reset', '--quiet', '--keep', state.head ?? '']
      : ['checkout', '--quiet', KEEP_IGNORED, before, '--'];
  await run(folder, back, { writesFiles: true });
  return refuse('der Branch macht bisher ignorierte Dateien sichtbar — erst seine .gitignore prüfen');
}

/** Whether the folder contains files that git neither tracks nor ignores. */
async function hasVisibleFiles(folder: string): Promise<boolean> {
  const status = await run(folder, ['status', '--porcelain', '--untracked-files=normal']);
  return status === null || /^\?\?/m.test(status);
}

/** Returns the folder with the repository's own state. A linked working tree has a file that names it. */
function gitDirOf(folder: string): string | null {
  const path = join(folder, '.git');
  try {
    if (!statusOf(path)?.isFile()) return path;
    const target = /^gitdir: (.+)$/m.exec(readFileSync(path, 'utf8'))?.[1];
    return target === undefined ? null : resolve(folder, target);
  } catch {
    return null;
  }
}

/**
 * Runs a git command in exactly this folder's repository. Returns its output, without surrounding white space unless
 * `raw` is set, or null if it failed. Set `writesFiles` for a command that changes the working copy: the person's file
 * filters may load large files over the network then.
 */
function run(
  folder: string,
  args: string[],
  { network = false, writesFiles = false, raw = false } = {},
): Promise<string | null> {
  const { PATH, HOME } = process.env;
  const env = {
    PATH,
    HOME,
    GIT_DIR: join(folder, '.git'),
    GIT_WORK_TREE: folder,
    GIT_CEILING_DIRECTORIES: dirname(folder),
    GIT_OPTIONAL_LOCKS: '0',
    GIT_TERMINAL_PROMPT: '0',
    ...((network || writesFiles) && networkEnv()),
  };
  const options = {
    cwd: folder,
    env,
    maxBuffer: MAX_OUTPUT,
    timeout: writesFiles ? FILES_TIMEOUT_MS : network ? NETWORK_TIMEOUT_MS : TIMEOUT_MS,
  };
  return new Promise((done) => {
    execFile('git', [...OPTIONS.flatMap((option) => ['-c', option]), ...args], options, (error, stdout) =>
      done(error ? null : raw ? stdout : stdout.trim()),
    );
  });
}

/** The environment for commands that use the network. A password prompt fails at once, because nobody would see it. */
function networkEnv(): NodeJS.ProcessEnv {
  const { SSH_AUTH_SOCK, GIT_ASKPASS, SSH_ASKPASS, GIT_SSH_COMMAND } = process.env;
  const given = Object.entries({ SSH_AUTH_SOCK, GIT_ASKPASS, SSH_ASKPASS }).filter(([, value]) => value);
  return { ...Object.fromEntries(given), GIT_SSH_COMMAND: GIT_SSH_COMMAND || 'ssh -o BatchMode=yes' };
}
