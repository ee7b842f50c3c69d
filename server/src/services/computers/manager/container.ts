/** Reads the state of a computer's container from Docker. */

import { fields, listOf, parseJson } from '@norv/shared/json';
import { containerName } from '../keys.ts';
import { inspect } from './docker.ts';
import type { ComputerManager } from './index.ts';
import { CDP_PORT, CONFIG_LABEL, VNC_PORT, VNC_SECRET_ENV } from './run-args.ts';
import type { RuntimeState } from './types.ts';

export interface ContainerFacts {
  running: boolean;
  image: string;
  /** The configuration hash with which the container was created. */
  config: string;
  hasSecret: boolean;
}

const RUNNING = '{{.State.Running}}';
const PORTS = '{{json .NetworkSettings.Ports}}';
const ENV = '{{json .Config.Env}}';

/** Returns null if the key has no container or Docker does not answer. */
export async function inspectContainer(
  manager: ComputerManager,
  key: string,
): Promise<ContainerFacts | null> {
  const templates = [RUNNING, '{{.Config.Image}}', `{{index .Config.Labels "${CONFIG_LABEL}"}}`, ENV];
  const values = await inspect(manager.target, containerName(key, manager.instance), templates).catch(
    () => null,
  );
  if (!values) return null;
  const [running, image = '', config = '', env] = values;
  const hasSecret = vncSecretFromEnv(parseJson(env)) !== undefined;
  return { running: running === 'true', image, config, hasSecret };
}

/** Whether the container still runs with the ports in the record. Docker publishes new ports at every start. */
export async function isStillRunning(
  manager: ComputerManager,
  key: string,
  state: RuntimeState,
): Promise<boolean> {
  const name = containerName(key, manager.instance);
  const [running, ports] = await inspect(manager.target, name, [RUNNING, PORTS]).catch(() => []);
  return running === 'true' && publishedPort(parseJson(ports), CDP_PORT) === state.publishedCdpPort;
}

/** Puts the ports and the secret of the running container into its record. */
export async function readPorts(manager: ComputerManager, key: string, state: RuntimeState): Promise<void> {
  const { target } = manager;
  const [ports, env] = (await inspect(target, containerName(key, manager.instance), [PORTS, ENV])).map(
    parseJson,
  );
  const vncPort = requirePort(ports, VNC_PORT);
  const cdpPort = requirePort(ports, CDP_PORT);
  state.cdpGuard = undefined;
  state.vncSecret = vncSecretFromEnv(env);
  state.claudeVersion = envValue(env, 'NORV_CLAUDE_VERSION');
  state.publishedCdpPort = cdpPort;
  state.vncPort = await target.hostPort(vncPort);
  state.cdpPort = await target.hostPort(cdpPort);
}

export function forgetPorts(state: RuntimeState): void {
  state.vncPort = undefined;
  state.cdpPort = undefined;
  state.publishedCdpPort = undefined;
  state.vncSecret = undefined;
}

/** The secret in a container's environment list. Containers of older versions have none. */
function vncSecretFromEnv(list: unknown): string | undefined {
  return envValue(list, VNC_SECRET_ENV);
}

function envValue(list: unknown, name: string): string | undefined {
  const prefix = `${name}=`;
  const entry = listOf(list)
    .map(String)
    .find((text) => text.startsWith(prefix));
  return entry?.slice(prefix.length) || undefined;
}

function requirePort(ports: unknown, containerPort: number): number {
  const port = publishedPort(ports, containerPort);
  if (!port) throw new Error(`Port ${containerPort} nicht veröffentlicht`);
  return port;
}

/** The host port of a container port, or 0. */
function publishedPort(ports: unknown, containerPort: number): number {
  const bindings = fields(ports)[`${containerPort}/tcp`];
  const binding = listOf(bindings)
    .map(fields)
    .find(({ HostPort }) => HostPort);
  return Number(binding?.HostPort) || 0;
}
