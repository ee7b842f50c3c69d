/**
 * Runs commands in containers. This file starts a run in an agent's running computer, and `one-time.ts` starts
 * containers that live for one command.
 *
 * A run is one `docker exec`: a start script, then a reaper in a session of its own, and the CLI as the reaper's
 * child (`scripts.ts`). No secret is ever an argument, and no process outlives its run. Killing the docker client
 * ends nothing in the container, so a cancel signals the reaper, and every end is followed by a sweep.
 *
 * Keep in mind:
 * - Secrets travel in the docker client's environment, never as arguments, and a start script moves them into a file
 *   and onto descriptors.
 * - Killing the docker client ends nothing in the container, so always use the process's `cancel()`.
 * - Scripts that the daemon sends into a container are constants, because the daemon is one bundle.
 * - Whatever answers on a browser's remote-control port may be the agent's own program: talk to it only through
 *   `base/cdp-client.ts`.
 */

import { randomBytes } from 'node:crypto';
import { childEnv } from '#base/processes/child-env.ts';
import type { Execution, RuntimeProcess } from '#runtime/adapter.ts';
import { PLAYWRIGHT_MCP_ENV } from '#runtime/browser-mcp.ts';
import { explainArgumentErrors, makeRunFolder } from '#runtime/host-place.ts';
import { withSecretPath } from '#runtime/secret-file.ts';
import { LLM_ENV_PATTERN } from '#services/harness/llm-proxy/index.ts';
import { containerName, isOutsideKey } from '../keys.ts';
import type { TargetProcess } from '../manager/docker.ts';
import type { ComputerManager } from '../manager/index.ts';
import { mountFolders, syncedFolders } from '../manager/mounts.ts';
import { daemonEnv, SIGNAL_MS, variableFlags, withCancelLadder } from './client.ts';
import {
  CLEAR_LOGIN_FOLDERS,
  ENTER_FOLDER,
  KILL_LEFTOVER_RUNS,
  killGroupScript,
  RUN_REAPER,
  RUN_SECRET_ENV,
  RUN_SHIM,
  runEndScript,
  runPidPath,
  runSecretPath,
  runTag,
  signalReaperScript,
} from './scripts.ts';

const CLIENT_VARIABLES = ['PATH', 'HOME', 'DOCKER_HOST', 'DOCKER_CONTEXT'];
const HOME_FLAGS = ['-e', 'HOME=/home/norv', '-e', 'CLAUDE_CONFIG_DIR=/home/norv/.claude'];
/**
 * The programs around a run, with their places in the image. The agent can write into a folder that stands first on the
 * search path, and a program there would get the run's login.
 */
const SH = '/bin/sh';
const SETSID = '/usr/bin/setsid';
const PYTHON = '/usr/bin/python3';
/** The harnesses whose login folders all of the owner's agents share. */
const SHARED_LOGIN: ReadonlySet<string> = new Set(['codex', 'grok']);
const PROGRAMS: ReadonlyMap<string, string> = new Map([
  ['python3', PYTHON],
  ...['claude', ...SHARED_LOGIN].map((name): [string, string] => [name, `/usr/local/bin/${name}`]),
]);
/**
 * Long, because no caller waits for this clean-up. If a slow Docker made it time out, the run's files would stay
 * behind.
 */
const RUN_END_MS = 60_000;

/**
 * The place for runs in the key's computer, which the caller has ensured. With `forwardedLogin`, the model proxy holds
 * the Claude login, and no variable of the daemon may bring a login or another model address into the container.
 */
export function computerExecution(
  manager: ComputerManager,
  key: string,
  login: Record<string, string>,
  { forwardedLogin = false } = {},
): Execution {
  const { cfg, target } = manager;
  const isOutside = isOutsideKey(key);
  const mountRoots = mountFolders(manager, key);
  const container = containerName(key, manager.instance);
  let runId: string | undefined;
  return {
    location: 'container',
    completionAfterEnd: !target.local,
    privateDir: isOutside ? undefined : cfg.privateDir?.(key),
    mountRoots,
    claudeVersion: manager.computer.get(key)?.claudeVersion,
    serves(id) {
      runId = id;
    },
    start(bin, args, { cwd, env, secretFile, readsOnly = false }) {
      makeRunFolder(cwd, mountRoots);
      const run = randomBytes(6).toString('hex');
      const hasSecret = secretFile !== undefined;
      const variables = {
        ...login,
        ...env,
        ...passedThrough(cfg.passThrough ?? [], forwardedLogin),
        ...(hasSecret && { [RUN_SECRET_ENV]: secretFile }),
      };
      const command = [
        ...['exec', '-i', ...(target.local ? ['-w', cwd] : [])],
        ...[...HOME_FLAGS, ...variableFlags(variables), container],
        ...(target.local ? [] : [SH, '-c', ENTER_FOLDER, cwd]),
        ...[SH, '-c', RUN_SHIM, run],
        ...(SHARED_LOGIN.has(bin) ? [SH, '-c', CLEAR_LOGIN_FOLDERS, run] : []),
        // Without `-I`, Python would load modules that the agent has installed.
        ...[SETSID, '-w', PYTHON, '-I', '-c', RUN_REAPER, runTag(run)],
        ...[PROGRAMS.get(bin) ?? bin, ...withSecretPath(args, hasSecret ? runSecretPath(run) : null)],
      ];
      const files = readsOnly ? {} : { folder: syncedFolders(manager, key), runId };
      const client = explainArgumentErrors(args, () =>
        target.start(command, { ...daemonEnv(CLIENT_VARIABLES), ...variables }, files),
      );
      return supervise(manager, container, run, client);
    },
  };
}

/** Ends the runs that an earlier daemon left in the key's container. */
export async function killLeftoverRuns(manager: ComputerManager, key: string): Promise<void> {
  await manager.docker(['exec', containerName(key, manager.instance), SH, '-c', KILL_LEFTOVER_RUNS]);
}

/**
 * The daemon's values of the named variables. Leaves out those that configure the browser tool server, which inherits
 * the CLI's environment. With `forwardedLogin`, also leaves out logins and model addresses.
 */
function passedThrough(names: string[], forwardedLogin: boolean): Record<string, string> {
  const env = childEnv();
  const variables: Record<string, string> = {};
  for (const name of names) {
    const value = env[name];
    const isBarred = PLAYWRIGHT_MCP_ENV.test(name) || (forwardedLogin && LLM_ENV_PATTERN.test(name));
    if (typeof value === 'string' && !isBarred) variables[name] = value;
  }
  return variables;
}

/** Adds `cancel`, and the clean-up after the client's end. */
function supervise(
  manager: ComputerManager,
  container: string,
  run: string,
  client: TargetProcess,
): RuntimeProcess {
  const exec = (command: string[], timeoutMs: number) =>
    manager.docker(['exec', container, ...command], timeoutMs).catch(() => {});
  const step = (script: string, waitMs: number) => ({
    send: () => exec([SH, '-c', script], SIGNAL_MS),
    waitMs,
  });
  const sweep = async () => {
    await exec([SH, '-c', runEndScript(run)], RUN_END_MS);
    await exec(['/bin/rm', '-f', runPidPath(run)], RUN_END_MS);
  };
  client.on('close', () => void sweep());
  return withCancelLadder(client, [
    step(signalReaperScript(run, 'INT'), 3000),
    step(signalReaperScript(run, 'TERM'), 5000),
    step(killGroupScript(run), 2000),
  ]);
}
