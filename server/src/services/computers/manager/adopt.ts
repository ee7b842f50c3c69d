/** Takes over, at start-up, the containers that kept running while the daemon was stopped. */

import { fields, listOf, parseJson, textOf } from '@norv/shared/json';
import { INSTANCE_LABEL, ownsContainer } from '../instance.ts';
import { containerName, HELPER_LABEL, isOutsideKey } from '../keys.ts';
import { killLeftoverRuns } from '../run/execution.ts';
import { inspectContainer, readPorts } from './container.ts';
import { inspect, listContainers, removeContainer, SLOW_DOCKER_MS, stopContainer } from './docker.ts';
import { checkIdle } from './idle.ts';
import type { ComputerManager } from './index.ts';
import { PROBE_PREFIX } from './probe.ts';
import { CONFIG_LABEL, currentHash, KEY_LABEL } from './run-args.ts';
import { discard, queueEnding } from './stop.ts';

/** The limit of parallel adoptions. Runs wait for the adoption, and each container needs two docker calls. */
const ADOPTIONS_AT_ONCE = 8;

const label = (name: string) => `{{.Label "${name}"}}`;

/**
 * Adopts the running containers that are current or whose page a person needs, and discards outside computers and those
 * of deleted agents and people. Outdated containers are stopped in the background. Never fails: the next `ensure` deals
 * with a container that was missed.
 */
export async function adoptContainers(manager: ComputerManager): Promise<void> {
  const templates = [
    label(KEY_LABEL),
    '{{.State}}',
    '{{.Image}}',
    label(CONFIG_LABEL),
    label(INSTANCE_LABEL),
  ];
  const rows = await listContainers(manager.target, KEY_LABEL, templates).catch(() => []);
  const work = async () => {
    for (let row = rows.shift(); row; row = rows.shift()) await takeOver(manager, row).catch(() => {});
  };
  await Promise.all(Array.from({ length: ADOPTIONS_AT_ONCE }, work));
}

/** Removes the containers of helper runs that a crash left behind. Call it before a helper run can start. */
export async function removeHelperLeftovers(manager: ComputerManager): Promise<void> {
  const templates = ['{{.Names}}', label(INSTANCE_LABEL)];
  const rows = await listContainers(manager.target, HELPER_LABEL, templates).catch(() => []);
  const names = rows
    .filter(([, instance]) => ownsContainer(manager.instance, instance))
    .map(([name = '']) => name)
    // A folder probe that waits for macOS cannot be removed, and would only delay the start.
    .filter((name) => !name.startsWith(PROBE_PREFIX));
  if (names.length > 0) await manager.docker(['rm', '-f', ...names], SLOW_DOCKER_MS).catch(() => {});
}

async function takeOver(manager: ComputerManager, row: string[]): Promise<void> {
  const [key, status, image, config = '', instance] = row;
  if (!key || !ownsContainer(manager.instance, instance) || !(await showsOwnProjects(manager, key))) return;
  if (isOutsideKey(key)) {
    manager.outsideSeen.add(key);
    if (!manager.inUse(key)) await discard(manager, key);
  } else if (manager.cfg.ownsKey?.(key) === false || manager.cfg.keyExists?.(key) === false) {
    await removeContainer(manager.target, containerName(key, manager.instance));
  } else if (status === 'running' && !manager.endings.has(key)) {
    const isCurrent = image === manager.image && config === currentHash(manager, key);
    // A page that a person uses or is to see stays open. `ensure` decides when the container must be replaced.
    if (isCurrent || manager.needsPage(key)) await adopt(manager, key, config);
    else queueEnding(manager, key, () => stopOutdated(manager, key)).catch(() => {});
  }
}

/**
 * Whether the container mounts this daemon's projects. In the Docker of a person's machine, the computers of a daemon
 * that runs there may have the same labels. Its projects often have the same path, too, but only a node's copies lie in
 * a folder `mirror`.
 */
async function showsOwnProjects({ cfg, instance, target }: ComputerManager, key: string): Promise<boolean> {
  const { projectsFolder } = cfg;
  if (target.local || projectsFolder === undefined) return true;
  const [mounts] = await inspect(target, containerName(key, instance), ['{{json .Mounts}}']);
  const copy = `/mirror${projectsFolder}`;
  return listOf(parseJson(mounts)).some((mount) => textOf(fields(mount).Source).endsWith(copy));
}

async function adopt(manager: ComputerManager, key: string, config: string): Promise<void> {
  const state = manager.runtime(key);
  // The tasks of these runs resume by themselves. Their old processes must have ended by then.
  await killLeftoverRuns(manager, key).catch(() => {});
  state.config = config;
  await readPorts(manager, key, state).catch(() => {});
  if (state.removed) return;
  manager.setInfo(key, { status: 'running', since: new Date().toISOString(), hint: null });
  checkIdle(manager, key);
}

/** Stops an outdated container. The next `ensure` moves its files and creates a new one. */
async function stopOutdated(manager: ComputerManager, key: string): Promise<void> {
  const container = await inspectContainer(manager, key);
  // The list may show an image by its id or a shortened name, so ask the container itself.
  const isCurrent = container?.image === manager.image && container.config === currentHash(manager, key);
  if (isCurrent && container.running) await adopt(manager, key, container.config);
  else await stopContainer(manager.target, containerName(key, manager.instance));
}
