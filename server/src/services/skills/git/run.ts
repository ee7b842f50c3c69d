/**
 * Runs git for the import of skills. `base/git` cannot serve here: it hides the owner's configuration, with which the
 * owner reaches private repositories, and it forbids what a clone needs.
 *
 * Each git runs in a process group of its own, because its helpers go on waiting for a stalled server when only `git`
 * itself ends. The group is ended as a whole at the limits and at the daemon's shutdown.
 */

import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { devNull } from 'node:os';
import { errorText } from '@norv/shared/errors';
import { truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { childEnv } from '#base/processes/child-env.ts';
import { signalGroup } from '#base/processes/group.ts';
import { ulimitBlockBytes } from './ulimit.ts';

/** The restrictions under which git runs for a member. */
export interface MemberGit {
  /** Arguments that bind the connection to the addresses that were checked. */
  pin: readonly string[];
  /** An empty home folder. */
  home: string;
}

export interface GitLimits {
  /** The largest file that git may write, in bytes. */
  fileCap?: number;
  maxOutputBytes?: number;
  timeoutMs?: number;
}

const MIB = 1024 * 1024;
const GIT_TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 4 * MIB;
const STDERR_KEEP = 16_000;
const MESSAGE_MAX = 300;

const SHELL = '/bin/sh';
/** Ignoring the signal turns a write beyond the limit into an ordinary error, which git reports. */
const CAPPED_GIT = 'trap "" XFSZ; ulimit -f "$1"; shift; exec git "$@"';

const settings = (...values: string[]) => values.flatMap((value) => ['-c', value]);

/**
 * Settings for all git processes: links are checked out as small text files, and no file is fetched from an address
 * that the repository names.
 */
const EVERYBODY = settings(
  'core.symlinks=false',
  'filter.lfs.process=',
  'filter.lfs.smudge=',
  'filter.lfs.required=false',
);

/**
 * Settings for members: no redirects, which would avoid the address check, only https, and no configuration of the
 * daemon's user.
 */
const MEMBER_GIT: readonly string[] = settings(
  'http.followRedirects=false',
  'protocol.allow=never',
  'protocol.https.allow=always',
  'credential.helper=',
  `core.hooksPath=${devNull}`,
  'http.proxy=',
  'filter.lfs.process=',
  'filter.lfs.smudge=',
  'filter.lfs.clean=',
  'filter.lfs.required=false',
);

const NO_QUESTIONS = { GIT_TERMINAL_PROMPT: '0', GIT_ASKPASS: 'true', GIT_LFS_SKIP_SMUDGE: '1' };

/** The ids of the running process groups. */
const groups = new Set<number>();

/** Ends every running git with its helpers. Call at shutdown. */
export function endSkillGits(): void {
  for (const group of groups) signalGroup(group, 'SIGKILL');
}

/**
 * Runs git and returns its output. Throws `HttpError` with a German message that begins with `failure` and never holds
 * the command line.
 */
export async function git(
  args: readonly string[],
  failure: string,
  member: MemberGit | null,
  { fileCap, maxOutputBytes = MAX_OUTPUT_BYTES, timeoutMs = GIT_TIMEOUT_MS }: GitLimits = {},
): Promise<string> {
  const all = [...EVERYBODY, ...(member ? [...MEMBER_GIT, ...member.pin] : []), ...args];
  const command = fileCap === undefined ? { file: 'git', args: all } : await capped(all, fileCap);
  const end = await run(command, { env: gitEnv(member), maxOutputBytes, timeoutMs });

  if (end.stoppedBy === 'output') {
    const limit = Math.round(maxOutputBytes / MIB);
    throw new HttpError(413, `${failure}: zu viel Ausgabe (über ${limit} MB) — Repo zu groß`);
  }
  if (end.stoppedBy === 'time') {
    throw new HttpError(400, `${failure}: Zeitlimit (${Math.round(timeoutMs / 1000)} s)`);
  }
  if (end.code === 0) return end.stdout;
  const isTooLarge = end.signal === 'SIGXFSZ' || /File too large|unable to write file/i.test(end.stderr);
  if (fileCap !== undefined && isTooLarge) {
    throw new HttpError(413, `${failure}: Repo zu groß (eine Datei über ${Math.round(fileCap / MIB)} MB)`);
  }
  const lastLine = end.stderr.trim().split('\n').at(-1);
  throw new HttpError(
    400,
    `${failure}: ${truncate(lastLine || 'git hat ohne Meldung abgebrochen', MESSAGE_MAX)}`,
  );
}

/** The environment of a member's git, without variables, configuration and tokens of the daemon's user. */
function memberGitEnv(environment: NodeJS.ProcessEnv, home: string): NodeJS.ProcessEnv {
  const isPersonal = (name: string) => /^(?:GIT_.*|NETRC|CURL_HOME|XDG_CONFIG_HOME)$/is.test(name);
  return {
    ...Object.fromEntries(Object.entries(environment).filter(([name]) => !isPersonal(name))),
    HOME: home,
    USERPROFILE: home,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: devNull,
    ...NO_QUESTIONS,
  };
}

function gitEnv(member: MemberGit | null): NodeJS.ProcessEnv {
  const env = member ? memberGitEnv(childEnv(), member.home) : { ...childEnv(), ...NO_QUESTIONS };
  // The detection of errors reads English messages.
  return { ...env, LC_ALL: 'C' };
}

interface Command {
  file: string;
  args: string[];
}

async function capped(args: string[], fileCap: number): Promise<Command> {
  if (!existsSync(SHELL)) return { file: 'git', args };
  const blocks = Math.ceil(fileCap / (await ulimitBlockBytes()));
  return { file: SHELL, args: ['-c', CAPPED_GIT, 'sh', String(blocks), ...args] };
}

interface End {
  code: number | null;
  signal: NodeJS.Signals | null;
  stoppedBy: 'output' | 'time' | null;
  stdout: string;
  stderr: string;
}

function run(
  { file, args }: Command,
  { env, maxOutputBytes, timeoutMs }: { env: NodeJS.ProcessEnv; maxOutputBytes: number; timeoutMs: number },
): Promise<End> {
  return new Promise((resolve) => {
    // Run in the root folder: git would read the configuration of a repository in the daemon's working folder.
    const child = spawn(file, args, { cwd: '/', env, detached: true, stdio: ['ignore', 'pipe', 'pipe'] });
    const { pid } = child;
    if (pid !== undefined) groups.add(pid);
    let stoppedBy: End['stoppedBy'] = null;
    const stop = (reason: 'output' | 'time') => {
      stoppedBy ??= reason;
      if (pid !== undefined) signalGroup(pid, 'SIGKILL');
      // A process that has left the group may keep the pipes open.
      child.stdout.destroy();
      child.stderr.destroy();
    };
    const timer = setTimeout(() => stop('time'), timeoutMs);

    const output: Buffer[] = [];
    let outputBytes = 0;
    child.stdout.on('data', (piece: Buffer) => {
      outputBytes += piece.length;
      if (outputBytes > maxOutputBytes) stop('output');
      else output.push(piece);
    });
    let stderr = '';
    child.stderr.setEncoding('utf8').on('data', (piece: string) => {
      stderr = (stderr + piece).slice(-STDERR_KEEP);
    });

    const finish = (code: number | null, signal: NodeJS.Signals | null) => {
      clearTimeout(timer);
      if (pid !== undefined) {
        signalGroup(pid, 'SIGKILL');
        groups.delete(pid);
      }
      resolve({ code, signal, stoppedBy, stdout: Buffer.concat(output).toString(), stderr });
    };
    child.on('error', (error) => {
      stderr = errorText(error);
      finish(null, null);
    });
    child.on('close', finish);
  });
}
