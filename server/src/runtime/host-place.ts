import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { relative } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { childEnv } from '#base/child-env.ts';
import { behind, closing } from '#base/safe-fs/handles.ts';
import { anchoredCopy, mkdirInside, openDirSafely, realPath, symlinkOnPath } from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import { writingFiles } from '#db/outage.ts';
import {
  type Execution,
  hostSecretFile,
  type RuntimeProcess,
  rootAbove,
  type SecretFile,
  withSecretPath,
} from './adapter.ts';
import { PLAYWRIGHT_MCP_ENV } from './browser-mcp.ts';
import { noteProcess } from './leftovers.ts';

/** How long an interrupted command line may take to end in order. */
const ORDERLY_END_MS = 3000;
/** How long its output may stay open after its end. */
const LAST_WORDS_MS = 1000;

export interface HostPlaceOptions {
  /** What the process begins with; the variables of the run come on top. */
  env?: NodeJS.ProcessEnv;
  /** The roots of which one must lie above a run folder that the daemon writes into. */
  mountRoots?: string[];
}

/**
 * The daemon's own host as the place of one run. The command line stays in the daemon's process group, so that the
 * interrupt key of a terminal reaches both.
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
          return launch(bin, command, folder, { ...env, ...ofRun }, secret);
        } catch (error) {
          secret?.remove();
          throw error;
        }
      });
    },
  };
}

/**
 * Refuses a folder in whose place an agent has put a link from its container: on the host a command line would work
 * wherever that leads.
 */
export function mustBeReal(folder: string, mountRoots: readonly string[]): void {
  const root = rootAbove(folder, mountRoots);
  if (root !== undefined && symlinkOnPath(folder, root)) throw replaced(folder);
}

/**
 * Creates a run folder, and throws if a link lies on the way from its mount root. Returns that root, or undefined for
 * a folder outside all roots, which no agent can change.
 */
export function makeRunFolder(folder: string, mountRoots: readonly string[]): string | undefined {
  const root = rootAbove(folder, mountRoots);
  if (root === undefined) writingFiles(() => mkdirSync(folder, { recursive: true }));
  else if (!writingFiles(() => mkdirInside(folder, root))) throw replaced(folder);
  return root;
}

/** Makes the run folder and hands over a path to it that leads to this very folder, whatever takes its place. */
function inRunFolder<T>(folder: string, mountRoots: readonly string[], start: (cwd: string) => T): T {
  const root = makeRunFolder(folder, mountRoots);
  if (root === undefined || !anchoredCopy) return start(folder);
  const held = openDirSafely(realPath(root), names(relative(root, folder)));
  return closing(held, () => start(behind(held)));
}

function replaced(folder: string): Error {
  return new Error(
    `An der Stelle von „${folder}“ liegt eine Verknüpfung. Entferne sie, dann geht es weiter.`,
  );
}

/** What ends each running command line at once. */
const running = new Set<() => void>();

/** For the end of the daemon, which no command line may outlive: it would go on working for nobody. */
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
  const child = explainingLongArguments(args, () => spawn(bin, args, { cwd, env, stdio: 'pipe' }));
  // First of the listeners, so that all others report the explained error. The run folder exists, so the program is missing.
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
      // Something it has started may still hold its pipes, and the process would never count as closed.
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

/** Starts a process. If the system refuses `args` as too long, the error tells the person what to shorten. */
export function explainingLongArguments<T>(args: string[], start: () => T): T {
  try {
    return start();
  } catch (error) {
    if (errorCode(error) === 'E2BIG') {
      throw new Error(tooLong(args), { cause: error });
    }
    throw error;
  }
}

/** The system takes no argument over 128 KiB, and the instructions are one. */
function tooLong(args: string[]): string {
  const longest = Math.max(...args.map((arg) => Buffer.byteLength(arg)));
  return `Die Anweisungen des Agenten sind mit ${Math.round(longest / 1024)} KB zu lang für einen Start. Kürze seine Stellenbeschreibung, die Anweisungen für alle (NORV.md) oder das Gedächtnis.`;
}

function notInstalled(bin: string): string {
  return `„${bin}“ ist auf diesem Rechner nicht installiert. Installiere die CLI, oder starte Docker und hinterlege den Login unter Einstellungen › Modelle & Anmeldung.`;
}

/** What a session of the Claude command line leaves in the environment of whatever it starts. */
const SESSION_ENV =
  /^(CCR_.*|CLAUDECODE|CLAUDE_ADDITIONAL_DIRECTORIES|CLAUDE_CODE_(SESSION_ID|REMOTE_SESSION_ID|ENTRYPOINT|ADDITIONAL_DIRECTORIES_CLAUDE_MD))$/;

/**
 * The environment of the Claude command line: the daemon's own without what could loosen a run, which is the mode of
 * a Claude session from which the daemon was started, and settings of the browser server, which inherits all this.
 * The API key goes too, unless it is wanted, so that the subscription is used.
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
