import { execFile, spawnSync } from 'node:child_process';
import { dirname } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { childEnv } from '#base/processes/child-env.ts';
import { type Identity, SYSTEM } from './authors.ts';
import { removeOldLocks } from './locks.ts';

/**
 * Starts every git process of the daemon. Git can start other programs from its configuration, its environment and
 * nested repositories. The options here prevent that in folders that others can write.
 */

/** The repository on which a command works. */
export interface Repository {
  /** The folder with the work files, where the command also runs. */
  folder: string;
  /**
   * The repository's folder. Passing it keeps git from searching for a repository and from checking its owner. Missing
   * while the repository does not exist yet.
   */
  gitDir?: string;
  /** Whether `gitDir` is a bare repository without work files. */
  bare?: boolean;
  /** Whether commands get only the daemon's variables PATH and HOME. */
  minimalEnv?: boolean;
  /** Settings that override the repository's own configuration; see `withoutPrograms`. */
  settings?: readonly Setting[];
}

export type Setting = readonly [key: string, value: string];

export interface GitCommand {
  args: readonly string[];
  /** Missing: the system itself. */
  author?: Identity;
  input?: string;
  /** The index file to use instead of the repository's own. */
  index?: string;
  /** Settings for this command only. */
  settings?: readonly Setting[];
  /** `latin1` keeps file names that are no valid text: one character per byte. */
  encoding?: 'utf8' | 'latin1';
  /**
   * Whether the command may open network connections, for a fetch or a push. Other commands open none, not even for
   * missing objects.
   */
  network?: boolean;
  /** The command line with which a fetch or push starts `ssh`. */
  ssh?: string;
  /** Whether the command may read another local repository. For cloning one that only the daemon writes. */
  fromFolder?: boolean;
  /**
   * Whether the command takes longer in a larger repository. It gets higher limits, because nothing blocks while it
   * runs.
   */
  bulk?: boolean;
  timeout?: number;
}

/** Thrown when a git command fails, with git's error output. */
export class GitFailed extends Error {
  override readonly name = 'GitFailed';
  /** The exit code; null when git was stopped or could not be started. */
  readonly status: number | null;
  readonly stderr: string;

  constructor(args: readonly string[], status: number | null, stderr: string) {
    super(`git ${args.find((arg) => !arg.startsWith('-')) ?? args[0]}: ${stderr.trim() || `Code ${status}`}`);
    this.status = status;
    this.stderr = stderr;
  }
}

/** Thrown when git could not start because its folder was missing. A container may have moved it for a moment. */
export class FolderMissing extends GitFailed {
  constructor(args: readonly string[], folder: string) {
    super(args, null, `Der Ordner „${folder}“ fehlte in diesem Moment.`);
    this.message = this.stderr;
  }
}

const OPTIONS: readonly Setting[] = [
  ['commit.gpgsign', 'false'],
  ['tag.gpgsign', 'false'],
  ['core.hooksPath', '/dev/null'],
  ['core.fsmonitor', 'false'],
  ['core.quotepath', 'false'],
  ['diff.external', ''],
  ['log.showSignature', 'false'],
  ['log.mailmap', 'false'],
  ['diff.ignoreSubmodules', 'all'],
  ['status.submoduleSummary', 'false'],
  ['submodule.recurse', 'false'],
  ['fetch.recurseSubmodules', 'false'],
  ['protocol.file.allow', 'never'],
  // By default, git does not flush new objects. After a power cut they could be empty, and the repository unreadable.
  ['core.fsync', 'all'],
  ['core.fsyncMethod', 'batch'],
  ['user.name', SYSTEM.name],
  ['user.email', SYSTEM.address],
];

/**
 * Without these settings, git reads files in the home folder of the daemon's user, even if no configuration names them.
 */
const NO_USER_FILES: readonly Setting[] = [
  ['core.excludesFile', '/dev/null'],
  ['core.attributesFile', '/dev/null'],
];

const NO_CLEARING_UP: Setting[] = [
  ['gc.auto', '0'],
  ['maintenance.auto', 'false'],
];

const LIMITS = { timeout: 30_000, maxBuffer: 20 * 1024 * 1024 };
const BULK_LIMITS = { timeout: 10 * 60_000, maxBuffer: 400 * 1024 * 1024 };

/** Runs a command synchronously and returns its output. Only for folders that belong to the daemon. */
export function gitSync(repository: Repository, command: GitCommand): string {
  const { file, args, options, input, encoding } = prepared(repository, command);
  const { gitDir } = repository;
  const start = () => {
    const result = spawnSync(file, args, {
      ...options,
      input,
      stdio: [input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
    });
    if (result.error) throw new GitFailed(command.args, null, result.error.message);
    if (result.status !== 0) throw new GitFailed(command.args, result.status, result.stderr.toString());
    return result.stdout.toString(encoding);
  };
  try {
    return start();
  } catch (error) {
    if (!gitDir || !removeOldLocks(gitDir)) throw error;
    return start();
  }
}

/** Runs a command asynchronously and returns its output. */
export function git(repository: Repository, command: GitCommand): Promise<string> {
  const { file, args, options, input, encoding } = prepared(repository, command);
  return new Promise((resolve, reject) => {
    const child = execFile(file, args, { ...options, encoding }, (error, stdout, stderr) => {
      if (!error) return resolve(stdout);
      const status = typeof error.code === 'number' ? error.code : null;
      // Node reports a missing folder like a missing program.
      if (errorCode(error) === 'ENOENT' && gitInstalled()) {
        return reject(new FolderMissing(command.args, repository.folder));
      }
      const reason = error.killed && !errorCode(error) ? 'Zeitüberschreitung' : error.message;
      reject(new GitFailed(command.args, status, stderr || reason));
    });
    // Git may exit before it has read all of its input.
    child.stdin?.on('error', () => {});
    child.stdin?.end(input);
  });
}

/** Whether git is installed. */
export function gitInstalled(): boolean {
  if (installed) return true;
  try {
    gitSync({ folder: '/' }, { args: ['--version'], timeout: 10_000 });
    installed = true;
  } catch {
    // Check again next time: git may be installed while the daemon runs.
  }
  return installed;
}

let installed = false;

/**
 * Returns settings that disable the programs that a configuration names for reading work files or for cleaning up.
 * `keys` are the keys of that configuration. A fixed list can't cover them, because such keys contain freely chosen
 * names.
 */
export function withoutPrograms(keys: readonly string[]): Setting[] {
  return keys.flatMap((key): Setting[] => {
    if (/^filter\..*\.(clean|smudge|process)$/is.test(key)) return [[key, '']];
    // Otherwise git would fail because of the disabled filter.
    if (/^filter\..*\.required$/is.test(key)) return [[key, 'false']];
    return key.toLowerCase() === 'gc.recentobjectshook' ? NO_CLEARING_UP : [];
  });
}

function prepared(repository: Repository, command: GitCommand) {
  const { folder, gitDir, bare, minimalEnv, settings = [] } = repository;
  const { author = SYSTEM, encoding = 'utf8' } = command;
  const { maxBuffer, timeout } = command.bulk ? BULK_LIMITS : LIMITS;
  const env: NodeJS.ProcessEnv = {
    ...(minimalEnv ? { PATH: process.env.PATH, HOME: process.env.HOME } : envWithoutGit()),
    GIT_TERMINAL_PROMPT: '0',
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: '/dev/null',
    GIT_CEILING_DIRECTORIES: dirname(folder),
    // Keeps commands that only read from locking the repository for those that write.
    GIT_OPTIONAL_LOCKS: '0',
    GIT_AUTHOR_NAME: author.name,
    GIT_AUTHOR_EMAIL: author.address,
    GIT_COMMITTER_NAME: SYSTEM.name,
    GIT_COMMITTER_EMAIL: SYSTEM.address,
    // Create new repositories in the same format with every version of git.
    GIT_DEFAULT_HASH: 'sha1',
    GIT_DEFAULT_REF_FORMAT: 'files',
  };
  if (gitDir !== undefined) env.GIT_DIR = gitDir;
  if (gitDir !== undefined && !bare) env.GIT_WORK_TREE = folder;
  if (command.index !== undefined) env.GIT_INDEX_FILE = command.index;
  if (command.ssh !== undefined) env.GIT_SSH_COMMAND = command.ssh;
  if (!command.network) {
    env.GIT_ALLOW_PROTOCOL = command.fromFolder ? 'file' : 'none';
    env.GIT_NO_LAZY_FETCH = '1';
  }
  const all = [...NO_USER_FILES, ...settings, ...(command.settings ?? [])];
  env.GIT_CONFIG_COUNT = String(all.length);
  all.forEach(([key, value], i) => {
    env[`GIT_CONFIG_KEY_${i}`] = key;
    env[`GIT_CONFIG_VALUE_${i}`] = value;
  });
  return {
    file: 'git',
    args: [...OPTIONS.flatMap(([key, value]) => ['-c', `${key}=${value}`]), ...command.args],
    options: { cwd: folder, env, maxBuffer, timeout: command.timeout ?? timeout },
    input: command.input === undefined ? undefined : Buffer.from(command.input, encoding),
    encoding,
  };
}

function envWithoutGit(): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(childEnv()).filter(([name]) => !name.startsWith('GIT_')));
}
