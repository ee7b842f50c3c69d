/**
 * Tells daemons that the command line is exchanging the data folder, through a file that is touched regularly. The
 * daemon's lock is not enough: it contains a process id, which means another process inside a server's container.
 */
import { mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { DAEMON_LOCK } from '@norv/shared/installation/package-check';
import { isLockHeld } from '#base/processes/lock.ts';
import { importDir } from './marker.ts';

const TOUCH_MS = 5000;
const STALE_MS = 30_000;

/**
 * Touches the file in a separate thread, because unpacking and deleting large folders blocks the event loop for
 * longer than the file stays valid.
 */
const TOUCH = `
  const { workerData: { file, everyMs } } = require('node:worker_threads');
  const { utimesSync } = require('node:fs');
  setInterval(() => {
    const now = new Date();
    try { utimesSync(file, now, now); } catch {}
  }, everyMs);
`;

/** Whether the command line is applying a package right now. */
export function isImportRunning(dataDir: string, now = Date.now()): boolean {
  const status = statSync(fileOf(dataDir), { throwIfNoEntry: false });
  return status !== undefined && Math.abs(now - status.mtimeMs) < STALE_MS;
}

/**
 * The lock that the command line holds during a whole restore, from the check of the package to the start of the
 * service. Like everything beside the daemon's lock, the file stays in place during an import.
 */
export function restoreLock(dataDir: string): string {
  return join(dataDir, `${DAEMON_LOCK}.restore`);
}

/** Whether another process restores a package. Call it outside of containers, where process ids are valid. */
export function isRestoring(dataDir: string): boolean {
  return isLockHeld(restoreLock(dataDir)) || isImportRunning(dataDir);
}

/** Keeps daemons from starting on this data folder until the returned function is called or this process ends. */
export function announceImport(dataDir: string): () => Promise<void> {
  const file = fileOf(dataDir);
  mkdirSync(importDir(dataDir), { recursive: true, mode: 0o700 });
  writeFileSync(file, String(process.pid), { mode: 0o600 });
  const worker = new Worker(TOUCH, { eval: true, workerData: { file, everyMs: TOUCH_MS } });
  worker.unref();
  return async () => {
    await worker.terminate();
    rmSync(file, { force: true });
  };
}

/**
 * Lets daemons start at once after the command line was killed during an import, instead of half a minute later. Call it
 * outside of containers, where the process id in the lock is valid.
 */
export function endKilledImport(dataDir: string): void {
  if (!isLockHeld(join(dataDir, DAEMON_LOCK))) rmSync(fileOf(dataDir), { force: true });
}

function fileOf(dataDir: string): string {
  return join(importDir(dataDir), 'running');
}
