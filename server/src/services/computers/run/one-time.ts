/** Runs commands from the computer image that are not part of an agent's run. */

import { randomBytes } from 'node:crypto';
import type { Execution, RuntimeProcess } from '#runtime/adapter.ts';
import { explainArgumentErrors, makeRunFolder } from '#runtime/host-place.ts';
import { hostGatewayArgs } from '../host-gateway.ts';
import { INSTANCE_LABEL, instancePrefix } from '../instance.ts';
import { containerName, HELPER_LABEL, loginVolumes } from '../keys.ts';
import { killContainer } from '../manager/docker.ts';
import { ensureImage } from '../manager/image.ts';
import type { ComputerManager } from '../manager/index.ts';
import type { StdioTarget } from '../manager/types.ts';
import { daemonEnv, SIGNAL_MS, variableFlags, withCancelLadder } from './client.ts';
import { CLEAR_LOGIN_FOLDERS } from './scripts.ts';

const ON_NODE_MS = 60_000;

interface OneTimeContainer {
  command: string[];
  limits?: string[];
  /** Further `docker run` options. */
  options?: string[];
  /** The values of the variables that `options` names. */
  variables?: Record<string, string>;
}

export async function oneTimeProcess(manager: ComputerManager, command: string[]): Promise<RuntimeProcess> {
  await ensureImage(manager);
  return startContainer(manager, { command });
}

/** Like `oneTimeProcess`, on a node, which allows only these options. Returns the output when the command has ended. */
export function oneTimeOnNode(manager: ComputerManager, command: string[]): Promise<string> {
  const { instance, image } = manager;
  const label = `${INSTANCE_LABEL}=${instance}`;
  const options = ['--rm', '--name', helperName(instance), '--entrypoint', '', '--label', label];
  return manager.docker(['run', ...options, ...loginVolumes(instance), image, ...command], ON_NODE_MS);
}

export function oneTimeExecution(
  manager: ComputerManager,
  folder: string,
  login: Record<string, string>,
): Execution {
  return {
    location: 'container',
    mountRoots: [folder],
    start(bin, args, { cwd, env, secretFile }) {
      if (secretFile !== undefined) throw new Error('Hilfslauf: keine Geheimnis-Datei vorgesehen');
      makeRunFolder(cwd, [folder]);
      const variables = { ...login, ...env };
      return startContainer(manager, {
        command: [bin, ...args],
        limits: ['--memory=2g', '--cpus=2'],
        options: [
          '-v',
          `${folder}:${folder}`,
          '-w',
          cwd,
          '-e',
          'HOME=/home/norv',
          ...variableFlags(variables),
        ],
        variables,
      });
    },
  };
}

/**
 * Describes a command in the key's running computer for the daemon's MCP client. Throws on a node. `cwd` must be the
 * run folder: the browser tool server uses it as its workspace, and by default that would be the home folder with the
 * logins.
 */
export function stdioTarget(
  manager: ComputerManager,
  key: string,
  command: string,
  args: string[],
  cwd: string,
): StdioTarget {
  if (!manager.target.local)
    throw new Error('Browser-Proxy für Codex/Grok geht auf dem Mac-Knoten noch nicht');
  return {
    transport: 'stdio',
    command: manager.cfg.dockerBin,
    args: ['exec', '-i', '-w', cwd, containerName(key, manager.instance), command, ...args],
    env: dockerEnv(),
  };
}

function helperName(instance: string): string {
  return `norv-${instancePrefix(instance)}helper-${randomBytes(6).toString('hex')}`;
}

function dockerEnv(): Record<string, string> {
  return daemonEnv(['PATH', 'HOME', 'DOCKER_HOST', 'DOCKER_CONTEXT', 'DOCKER_CONFIG']);
}

/**
 * Starts the container. The name lets `cancel` reach it, and the labels let the next daemon remove it after a crash.
 */
function startContainer(
  manager: ComputerManager,
  { command, limits = [], options = [], variables }: OneTimeContainer,
): RuntimeProcess {
  const { cfg, instance, target } = manager;
  const name = helperName(instance);
  const args = [
    ...['run', '--rm', '-i', '--name', name, '--entrypoint', ''],
    ...['--label', HELPER_LABEL, '--label', `${INSTANCE_LABEL}=${instance}`],
    ...limits,
    ...loginVolumes(instance),
    ...hostGatewayArgs(cfg.hostGateway),
    ...options,
    manager.image,
    ...['/bin/sh', '-c', CLEAR_LOGIN_FOLDERS, 'sh', ...command],
  ];
  const client = explainArgumentErrors(command, () => target.start(args, { ...dockerEnv(), ...variables }));
  // Send signals to the container, because the docker client does not forward them reliably.
  const step = (flags: string[], waitMs: number) => ({
    send: () => manager.docker(['kill', ...flags, name], SIGNAL_MS).catch(() => {}),
    waitMs,
  });
  // If the container was still being created, it got neither signal. Remove it as the last step.
  return withCancelLadder(client, [step(['--signal', 'INT'], 3000), step([], 2000)], () =>
    killContainer(target, name),
  );
}
