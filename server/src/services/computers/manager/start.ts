/** The start of a computer: reuses, restarts or replaces its container. A key has one start at a time. */

import { randomBytes } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { errorText } from '@norv/shared/errors';
import type { Computer } from '@norv/shared/records/computer';
import { truncate } from '@norv/shared/text';
import { FOLDER_MODE } from '#base/safe-fs/handles.ts';
import { MountSourceError } from '../errors.ts';
import { containerName, isOutsideKey } from '../keys.ts';
import { BROWSER_START_MS, startChrome, startChromeLater } from './browser.ts';
import { type ContainerFacts, inspectContainer, readPorts } from './container.ts';
import { dockerWithEnv, killContainer, removeContainer, SLOW_DOCKER_MS } from './docker.ts';
import { ensureImage } from './image.ts';
import type { ComputerManager } from './index.ts';
import { mountsShrink } from './lost-mounts.ts';
import { migrateFiles, migrateProfileVolume } from './migrate.ts';
import { checkOutsideSources, createdSourceProblem } from './mounts.ts';
import { configHash, currentHash, runArgs, runCommand, VNC_SECRET_ENV } from './run-args.ts';
import type { EnsureOptions, RuntimeState } from './types.ts';

const CREATE_MS = 60_000;

/** Podman keeps the ports of a stopped container, and another program may have taken them since. */
const PORT_TAKEN = /address already in use/;

const FILES_NOT_MOVED =
  'Downloads und Schreibtisch ließen sich nicht übernehmen — läuft vorerst im alten Computer';
const REPLACED_FOR_SECRET =
  'Neu gestartet, während du gesteuert hast: Der Live-Ansicht fehlte der Schutz (Geheimnis) — Sicherheit geht vor';
const REPLACED_FOR_MOUNTS =
  'Neu gestartet, während du gesteuert hast: Der Computer hätte sonst Ordner oder Zugänge behalten, die er nicht mehr haben darf — Sicherheit geht vor';

/** The data that the steps of one start share. */
interface Start {
  manager: ComputerManager;
  key: string;
  state: RuntimeState;
  /** Fires when the computer is stopped, reset or removed. That operation then deals with the container. */
  signal: AbortSignal;
}

/** Begins the start and holds it in the record until it ends. Call only while no start or stop is pending. */
export function beginStart(
  manager: ComputerManager,
  key: string,
  state: RuntimeState,
  options: EnsureOptions,
): Promise<Computer> {
  state.startAbort = new AbortController();
  state.start = runStart({ manager, key, state, signal: state.startAbort.signal }, options).finally(() => {
    state.start = undefined;
    state.startAbort = undefined;
  });
  return state.start;
}

async function runStart(start: Start, { browser = true, lazyBrowser }: EnsureOptions): Promise<Computer> {
  const { manager, key, state, signal } = start;
  try {
    manager.setInfo(key, { status: 'starting', hint: null });
    await untilAborted(ensureImage(manager), signal);
    const hint = await runContainer(start);
    signal.throwIfAborted();
    if (isOutsideKey(key)) manager.outsideSeen.add(key);
    await readPorts(manager, key, state);
    if (browser && lazyBrowser) startChromeLater(manager, key, state, BROWSER_START_MS);
    else if (browser) await startChrome(manager, key, state, BROWSER_START_MS, signal);
    signal.throwIfAborted();
    return manager.setInfo(key, {
      status: 'running',
      since: new Date().toISOString(),
      hint: manager.filesMigrationFailed.has(key) ? FILES_NOT_MOVED : hint,
    });
  } catch (error) {
    signal.throwIfAborted();
    manager.setInfo(key, { status: 'error', hint: truncate(errorText(error), 200) });
    throw error;
  }
}

/**
 * Makes sure that a container is running, and stores its hash in the record. Returns the hint for a person whose
 * session was ended by a new container.
 */
async function runContainer(start: Start): Promise<string | null> {
  const { manager, key, state, signal } = start;
  const name = containerName(key, manager.instance);
  const old = await inspectContainer(manager, key);
  if (old && (await keepsContainer(start, old)) && (old.running || (await startsAgain(start, name)))) {
    if (!old.running) manager.cfg.pagesClosed?.(key);
    // Keep an outdated container's old hash, so that a later `ensure` notices the difference.
    state.config = old.config;
    return null;
  }
  signal.throwIfAborted();
  if (old) await removeContainer(manager.target, name);
  await createContainer(start);
  manager.cfg.pagesClosed?.(key);
  if (!old || state.info.control !== 'human') return null;
  if (!old.hasSecret) return REPLACED_FOR_SECRET;
  return old.running ? REPLACED_FOR_MOUNTS : null;
}

/** Starts a stopped container. Returns false if it needs a new one, because its ports are taken. */
async function startsAgain({ manager, key }: Start, name: string): Promise<boolean> {
  await createMountSources(manager, key);
  try {
    await manager.docker(['start', name], SLOW_DOCKER_MS);
    return true;
  } catch (error) {
    // A container whose files could not be moved into volumes must not be replaced.
    if (!PORT_TAKEN.test(errorText(error)) || manager.filesMigrationFailed.has(key)) throw error;
    return false;
  }
}

/** Whether the existing container can be kept. If not, moves the container's files into volumes first. */
async function keepsContainer({ manager, key, state }: Start, old: ContainerFacts): Promise<boolean> {
  const name = containerName(key, manager.instance);
  // If no run uses the container, it belonged to an earlier sender and could not be discarded then.
  if (isOutsideKey(key)) return old.running && state.active + state.claimed > 0;
  if (old.hasSecret && old.image === manager.image && old.config === currentHash(manager, key)) return true;
  if (old.running && state.active > 0) return true;
  const isPageNeeded = old.running && old.hasSecret && manager.needsPage(key);
  if (isPageNeeded && !(await mountsShrink(manager, key, name))) return true;
  if (!manager.filesMigrationFailed.has(key) && (await migrateFiles(manager, key, name))) return false;
  manager.filesMigrationFailed.add(key);
  return true;
}

async function createContainer({ manager, key, state, signal }: Start): Promise<void> {
  signal.throwIfAborted();
  await createMountSources(manager, key);
  await migrateProfileVolume(manager, key);
  signal.throwIfAborted();

  const args = runArgs(manager, key);
  checkOutsideSources(manager, key);
  const secret = { [VNC_SECRET_ENV]: randomBytes(32).toString('base64url') };
  await dockerWithEnv(manager.target, runCommand(manager, key, args), secret, CREATE_MS);
  // An agent may have replaced a source by a link while Docker was mounting it.
  const problem = createdSourceProblem(manager, key, args);
  if (problem) {
    await killContainer(manager.target, containerName(key, manager.instance));
    throw new MountSourceError(problem, isOutsideKey(key));
  }
  state.config = configHash(manager.image, args);
}

/**
 * The mount sources are created here, because Docker would create missing ones as root, and Podman would not start. A
 * restored backup lacks some of them, although their container is still there. The task creates the run folder of an
 * outside computer.
 */
async function createMountSources({ cfg }: ComputerManager, key: string): Promise<void> {
  const ownFolders = isOutsideKey(key) ? [] : [cfg.workDir?.(key), cfg.privateDir?.(key)];
  for (const folder of [...ownFolders, cfg.projectsFolder]) {
    if (folder) await mkdir(folder, { recursive: true, mode: FOLDER_MODE });
  }
}

/** Waits for `work`, or rejects with the signal's reason. `work` itself is not cancelled. */
function untilAborted(work: Promise<void>, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    work.then(resolve, reject);
  });
}
