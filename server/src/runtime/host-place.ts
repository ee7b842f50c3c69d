import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { PLAYWRIGHT_MCP_ENV } from '../approval/browser-tools.ts';
import { childEnv } from '../child-env.ts';
import { type Execution, hostSecretFile, type RuntimeProcess, withSecretPath } from './adapter.ts';

/** How long an interrupted command line may take to end in order. */
const ORDERLY_END_MS = 3000;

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
      mkdirSync(cwd, { recursive: true });
      const secret = secretFile === undefined ? null : hostSecretFile(secretFile);
      try {
        const started = launch(bin, withSecretPath(args, secret?.path ?? null), cwd, { ...env, ...ofRun });
        started.on('close', () => secret?.remove());
        started.on('error', () => secret?.remove());
        return started;
      } catch (error) {
        secret?.remove();
        throw error;
      }
    },
  };
}

const running = new Set<ChildProcess>();

/** For the end of the daemon, which no command line may outlive: it would go on working for nobody. */
export function endHostProcesses(): void {
  for (const child of running) child.kill('SIGTERM');
}

function launch(bin: string, args: string[], cwd: string, env: NodeJS.ProcessEnv): RuntimeProcess {
  const child = spawnOrExplain(bin, args, cwd, env);
  running.add(child);
  child.once('close', () => running.delete(child));
  const cancel = () => {
    child.kill('SIGINT');
    setTimeout(() => {
      if (child.exitCode === null && child.signalCode === null) child.kill('SIGKILL');
      // Something it has started may still hold its pipes, and the process would never count as closed.
      child.stdout.destroy();
      child.stderr.destroy();
    }, ORDERLY_END_MS).unref();
  };
  return Object.assign(child, { cancel });
}

function spawnOrExplain(bin: string, args: string[], cwd: string, env: NodeJS.ProcessEnv) {
  try {
    return spawn(bin, args, { cwd, env, stdio: 'pipe' });
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'E2BIG') {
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
