import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

const MARK = '__PATH__';
const SHELL_MS = 5000;

/**
 * Completes the search path for programs, which all child processes inherit. When the app is started from the Finder,
 * the path contains only the system's own folders, but Docker and the agents' command lines are elsewhere.
 */
export function fixPath(env: NodeJS.ProcessEnv = process.env): void {
  if (process.platform === 'win32') return;
  const inHome = (path: string) => join(env.HOME || homedir(), path);
  const usual = [
    '/opt/homebrew/bin',
    '/usr/local/bin',
    inHome('.orbstack/bin'),
    inHome('.local/bin'),
    inHome('.npm-global/bin'),
    inHome('.bun/bin'),
    '/usr/bin',
    '/bin',
    '/usr/sbin',
    '/sbin',
  ].filter((folder) => existsSync(folder));
  const all = [...folders(env.PATH), ...folders(loginPath(env)), ...usual];
  env.PATH = [...new Set(all)].join(delimiter);
}

/** The first file of that name on the search path. */
export function findBin(name: string, env: NodeJS.ProcessEnv = process.env): string | null {
  const candidates = folders(env.PATH).map((folder) => join(folder, name));
  return candidates.find((path) => existsSync(path)) ?? null;
}

/** The folders of a search path, without empty entries, which would stand for the current folder. */
export function folders(path: string | undefined): string[] {
  return (path ?? '').split(delimiter).filter(Boolean);
}

/** The search path of the person's login shell; empty if it can't be read. */
function loginPath(env: NodeJS.ProcessEnv): string {
  // A program prints the variable, because some shells would put blanks between its folders.
  const script = `printf ${MARK}; /usr/bin/env printenv PATH; printf ${MARK}`;
  try {
    const output = execFileSync(env.SHELL || '/bin/zsh', ['-ilc', script], {
      env,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: SHELL_MS,
      // An interactive shell ignores the usual signal.
      killSignal: 'SIGKILL',
    });
    return output.split(MARK)[1]?.trim() ?? '';
  } catch {
    return '';
  }
}
