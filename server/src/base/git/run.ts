import { execFile, spawnSync } from 'node:child_process';
import { dirname } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { childEnv } from '#base/child-env.ts';
import { type Identity, SYSTEM } from './authors.ts';
import { removeOldLocks } from './locks.ts';

/*
 * Every git process of the daemon starts here. Git can start other programs from its configuration, from the
 * environment and from nested repositories; none of that may happen in folders that others write.
 */

/** What a command works on. */
export interface Repository {
  /** The folder with the work files, where the command also runs. */
  folder: string;
  /** Naming it keeps git from looking for a repository, and from asking whose it is. Missing while there is none. */
  gitDir?: string;
  /** `gitDir` is all there is: the folder holds no work files. */
  bare?: boolean;
  /** Commands get no variables of the daemon but PATH and HOME. */
  minimalEnv?: boolean;
  /** Holds whatever the local configuration says; see `withoutPrograms`. */
  settings?: readonly Setting[];
}

export type Setting = readonly [key: string, value: string];

export interface GitCommand {
  args: readonly string[];
  /** The system itself when missing. */
  author?: Identity;
  input?: string;
  /** Another index file than the repository's own. */
  index?: string;
  /** `latin1` keeps file names that are no valid text: one character per byte. */
  encoding?: 'utf8' | 'latin1';
  /** For a fetch or push. Nothing else opens a connection, not even for missing objects. */
  network?: boolean;
  /** The command line with which a fetch or push starts `ssh`. */
  ssh?: string;
  /** For cloning a repository that only the daemon writes. */
  fromFolder?: boolean;
  /** The work grows with the repository, and nobody waits for it. */
  bulk?: boolean;
  timeout?: number;
}

/** A command that failed, with what git said. */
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
  ['user.name', SYSTEM.name],
  ['user.email', SYSTEM.address],
];

/** Without them git reads files of the daemon's user, even though no configuration names them. */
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

/** Runs a command in a folder of the daemon's own while the whole process waits, and returns what it wrote. */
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

/** Runs a command beside everything else. */
export function git(repository: Repository, command: GitCommand): Promise<string> {
  const { file, args, options, input, encoding } = prepared(repository, command);
  return new Promise((resolve, reject) => {
    const child = execFile(file, args, { ...options, encoding }, (error, stdout, stderr) => {
      if (!error) return resolve(stdout);
      const status = typeof error.code === 'number' ? error.code : null;
      const reason = error.killed && !errorCode(error) ? 'Zeitüberschreitung' : error.message;
      reject(new GitFailed(command.args, status, stderr || reason));
    });
    // Git may end before it has read everything.
    child.stdin?.on('error', () => {});
    child.stdin?.end(input);
  });
}

/** Whether git can be started at all. */
export function gitInstalled(): boolean {
  if (installed) return true;
  try {
    gitSync({ folder: '/' }, { args: ['--version'], timeout: 10_000 });
    installed = true;
  } catch {
    // It may be installed while the daemon runs.
  }
  return installed;
}

let installed = false;

/**
 * Settings that switch off whatever program the keys of a configuration name for reading work files or for
 * clearing up. The forced options can't, since such keys carry names of their own.
 */
export function withoutPrograms(keys: readonly string[]): Setting[] {
  return keys.flatMap((key): Setting[] => {
    if (/^filter\..*\.(clean|smudge|process)$/is.test(key)) return [[key, '']];
    // Else an empty filter counts as a failed one.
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
    // A command that only looks must not get in the way of one that writes.
    GIT_OPTIONAL_LOCKS: '0',
    GIT_AUTHOR_NAME: author.name,
    GIT_AUTHOR_EMAIL: author.address,
    GIT_COMMITTER_NAME: SYSTEM.name,
    GIT_COMMITTER_EMAIL: SYSTEM.address,
    // New repositories look the same whatever the version of git.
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
  const all = [...NO_USER_FILES, ...settings];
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
