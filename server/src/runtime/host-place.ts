import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { relative } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { childEnv } from '#base/processes/child-env.ts';
import { closing, handlePath, Misplaced } from '#base/safe-fs/handles.ts';
import { anchoredCopy, mkdirInside, openDirSafely, realPath, symlinkOnPath } from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import { guardFileWrite } from '#db/outage.ts';
import { type Execution, type RuntimeProcess, rootAbove } from './adapter.ts';
import { PLAYWRIGHT_MCP_ENV } from './browser-mcp.ts';
import { noteProcess } from './leftovers.ts';
import { hostSecretFile, type SecretFile, withSecretPath } from './secret-file.ts';

/** How long an interrupted command line may take to end by itself. */
const ORDERLY_END_MS = 3000;
/** How long the output of a command line may stay open after its end. */
const LAST_WORDS_MS = 1000;
/** The command line tells the model the day. The images of the agents' computers set the same zone. */
const BERLIN_TIME = { TZ: 'Europe/Berlin' };

export interface HostPlaceOptions {
  /** The initial environment of the process. The run's variables are added to it. */
  env?: NodeJS.ProcessEnv;
  /** The trusted folders above the run folders. The daemon writes into a run folder only if one of them is above it. */
  mountRoots?: string[];
}

/**
 * Runs one command line on the daemon's host. It stays in the daemon's process group, so that Ctrl-C in a terminal
 * reaches both.
 */
export function hostPlace({ env = childEnv(), mountRoots }: HostPlaceOptions = {}): Execution {
  return {
    location: 'host',
    mountRoots,
    start(bin, args, { cwd, env: ofRun, secretFile }) {
      return inRunFolder(cwd, mountRoots ?? [], (folder) => {
        const secret = secretFile === undefined ? null : hostSecretFile(secretFile);
        try {
          const command = withSecretPath(args, secret?.path ?? null);
          return launch(bin, command, folder, { ...env, ...BERLIN_TIME, ...ofRun }, secret);
        } catch (error) {
          secret?.remove();
          throw error;
        }
      });
    },
  };
}

/**
 * Throws if an agent has replaced the folder by a link from inside its container. A command line on the host would work
 * wherever the link leads.
 */
export function assertRealFolder(folder: string, mountRoots: readonly string[]): void {
  const root = rootAbove(folder, mountRoots);
  if (root !== undefined && symlinkOnPath(folder, root)) throw replaced(folder);
}

/**
 * Creates a run folder, and throws if a link or file lies on the path from its mount root. Returns that root, or
 * undefined for a folder outside all roots, which no agent can change.
 */
export function makeRunFolder(folder: string, mountRoots: readonly string[]): string | undefined {
  const root = rootAbove(folder, mountRoots);
  if (root === undefined) guardFileWrite(() => mkdirSync(folder, { recursive: true }));
  else if (!guardFileWrite(() => mkdirInside(folder, root))) throw replaced(folder);
  return root;
}

/**
 * Creates the run folder and calls `start` with a path that leads to exactly this folder, even if an agent replaces it
 * meanwhile.
 */
function inRunFolder<T>(folder: string, mountRoots: readonly string[], start: (cwd: string) => T): T {
  const root = makeRunFolder(folder, mountRoots);
  if (root === undefined || !anchoredCopy) return start(folder);
  return closing(openRunFolder(folder, root), (held) => start(handlePath(held)));
}

function openRunFolder(folder: string, root: string): number {
  try {
    return openDirSafely(realPath(root), names(relative(root, folder)));
  } catch (error) {
    // An agent has moved the folder away or put a link in its place since it was created.
    const isGone = error instanceof Misplaced || ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '');
    throw isGone ? replaced(folder) : error;
  }
}

function replaced(folder: string): Error {
  return new Error(
    `An der Stelle von „${folder}“ liegt eine Verknüpfung oder Datei. Entferne sie, dann geht es weiter.`,
  );
}

/** The functions that terminate the running command lines. */
const running = new Set<() => void>();

/** Terminates all command lines. Call this when the daemon ends, because they would otherwise continue without it. */
export function endHostProcesses(): void {
  for (const end of running) end();
}

function launch(
  bin: string,
  args: string[],
  cwd: string,
  env: NodeJS.ProcessEnv,
  secret: SecretFile | null,
): RuntimeProcess {
  const child = explainArgumentErrors(args, () => spawn(bin, args, { cwd, env, stdio: 'pipe' }));
  // Register this listener first, so that all others get the explained error. The run folder exists, so a missing file
  // can only be the program.
  child.once('error', (error) => {
    if (errorCode(error) === 'ENOENT') error.message = notInstalled(bin);
  });
  const end = () => {
    child.kill('SIGTERM');
    secret?.remove();
  };
  running.add(end);
  const removeNote = noteProcess(child.pid);
  child.once('exit', () => {
    removeNote();
    setTimeout(() => {
      // A process that the command line has started may still hold its pipes. Without this, `close` would never be
      // emitted.
      child.stdout.destroy();
      child.stderr.destroy();
    }, LAST_WORDS_MS).unref();
  });
  child.once('close', () => {
    running.delete(end);
    secret?.remove();
  });
  child.once('error', () => secret?.remove());
  const cancel = () => {
    child.kill('SIGINT');
    setTimeout(() => {
      if (child.exitCode === null && child.signalCode === null) child.kill('SIGKILL');
    }, ORDERLY_END_MS).unref();
  };
  return Object.assign(child, { cancel });
}

/** Starts a process. If `args` are too long for the system, the error tells the person what to shorten. */
export function explainArgumentErrors<T>(args: string[], start: () => T): T {
  try {
    return start();
  } catch (error) {
    if (errorCode(error) === 'E2BIG') {
      throw new Error(tooLong(args), { cause: error });
    }
    throw error;
  }
}

/**
 * The error message for an argument over 128 KiB, the system's limit. The longest argument is the agent's instructions.
 */
function tooLong(args: string[]): string {
  const longest = Math.max(...args.map((arg) => Buffer.byteLength(arg)));
  return `Die Anweisungen des Agenten sind mit ${Math.round(longest / 1024)} KB zu lang für einen Start. Kürze seine Stellenbeschreibung, die Anweisungen für alle (NORV.md) oder das Gedächtnis.`;
}

function notInstalled(bin: string): string {
  return `„${bin}“ ist auf diesem Rechner nicht installiert. Installiere es, oder starte Docker und hinterlege den Login unter Einstellungen › Modelle & Anmeldung.`;
}

/** Variables that a session of the Claude command line sets for the programs that it starts. */
const SESSION_ENV =
  /^(CCR_.*|CLAUDECODE|CLAUDE_ADDITIONAL_DIRECTORIES|CLAUDE_CODE_(SESSION_ID|REMOTE_SESSION_ID|ENTRYPOINT|ADDITIONAL_DIRECTORIES_CLAUDE_MD))$/;

/**
 * The environment for the Claude command line: the daemon's own without variables that could weaken a run's limits.
 * These are the variables of a Claude session from which the daemon was started, and settings of the browser server,
 * which inherits this environment. The API key is removed, too, unless `keepApiKey` is set, so that the subscription is
 * used.
 */
export function claudeEnv(keepApiKey: boolean): NodeJS.ProcessEnv {
  const kept = Object.entries(childEnv()).filter(
    ([name]) =>
      !SESSION_ENV.test(name) &&
      !PLAYWRIGHT_MCP_ENV.test(name) &&
      (keepApiKey || name !== 'ANTHROPIC_API_KEY'),
  );
  return Object.fromEntries(kept);
}
