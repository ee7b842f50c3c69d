/*
 * Runs both schedulers on real database files in temporary folders. Each test writes rows, calls
 * the function it got from the scheduler and then polls, because the work starts about 100 ms
 * later, in a thread or in a timer of this process.
 */
import { copyFileSync, existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { expect, onTestFinished, test, vi } from 'vitest';
import { checkpointScheduler, closeDb, flushScheduler, logState } from './checkpoints.ts';
import { openDb } from './open.ts';

/** Enough pages for a checkpoint, but too few for SQLite to start one inside a commit. */
const DUE_WRITES = 14;

/** Keeps the database open for a while after the checkpoint. */
const SLOW_THREAD = `
  const { parentPort, workerData } = require('node:worker_threads');
  const { driver, file, busy } = workerData;
  const db = new (require(driver))(file);
  parentPort.once('message', () => {
    db.pragma('wal_checkpoint(PASSIVE)');
    Atomics.wait(busy, 0, 1, 500);
    db.close();
    Atomics.store(busy, 0, 0);
    Atomics.notify(busy, 0);
  });
`;

function openLog() {
  const folder = mkdtempSync(join(tmpdir(), 'norv-log-'));
  const db = openDb(join(folder, 'norv.db'));
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  // Emptying the log after creating the table lets the counts below start at 0.
  db.exec('CREATE TABLE ballast (pages BLOB)');
  db.pragma('wal_checkpoint(TRUNCATE)');
  return {
    db,
    folder,
    // A good 50 pages for each call, so 14 calls give over 700: more than the 600 that make a
    // checkpoint due, and fewer than 1000.
    write: () => db.exec('INSERT INTO ballast VALUES (zeroblob(50 * 4096))'),
    uncopied: () => {
      const { log, checkpointed } = logState(db);
      return log - checkpointed;
    },
  };
}

test('a thread copies the write-ahead log, and constant writing does not make it grow without limit', async () => {
  const { db, folder, write, uncopied } = openLog();
  const written = checkpointScheduler(db);
  const pragma = vi.spyOn(db, 'pragma');
  for (let i = 0; i < DUE_WRITES; i++) write();
  written();
  await expect.poll(uncopied, { timeout: 20_000 }).toBe(0);
  // The spy sees only this connection. The thread has its own, so the log was copied without the
  // main thread.
  expect(pragma).not.toHaveBeenCalledWith('wal_checkpoint(PASSIVE)');
  // The thread's port would keep the process alive.
  expect(process.getActiveResourcesInfo()).not.toContain('MessagePort');

  let longest = 0;
  for (let i = 0; i < 800; i++) {
    write();
    written();
    longest = Math.max(longest, logState(db).log);
    // Gives the event loop a turn. Without it, neither the planned look nor the thread's messages
    // would be handled during the loop.
    await wait(1);
  }
  // 40,000 pages were written.
  expect(longest).toBeLessThan(20_000);
  closeDb(db);
  expect(readdirSync(folder)).toEqual(['norv.db']);
});

test('closing the database waits for the thread, which then leaves the folder alone', async () => {
  const { db, folder, write, uncopied } = openLog();
  const written = checkpointScheduler(db, SLOW_THREAD);
  for (let i = 0; i < DUE_WRITES; i++) write();
  written();
  // The short interval matters: the slow thread keeps its connection for only 500 ms after
  // copying, and `closeDb` has to be called within that time to have something to wait for.
  await expect.poll(uncopied, { timeout: 20_000, interval: 5 }).toBe(0);
  closeDb(db);
  expect(readdirSync(folder)).toEqual(['norv.db']);
});

test('the main thread copies the log if the thread has ended', async () => {
  const { db, write, uncopied } = openLog();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // In a worker, `process.exit` ends only the thread, here before it copies anything.
  const written = checkpointScheduler(db, 'process.exit(1)');
  const pragma = vi.spyOn(db, 'pragma');
  for (let i = 0; i < DUE_WRITES; i++) write();
  written();
  // This value is set when the thread's exit is noticed. From then on, the scheduler uses the main
  // thread.
  await expect
    .poll(() => pragma.mock.calls, { timeout: 20_000 })
    .toContainEqual(['wal_autocheckpoint = 1000']);
  expect(uncopied()).toBeGreaterThan(600);
  written();
  await expect.poll(uncopied).toBe(0);
});

test('the disk stores the log soon after a write, so a power cut leaves the row', async () => {
  const { db, folder } = openLog();
  const stored = join(folder, 'stored.db');
  // The class of file handles isn't exported, so any opened file serves to reach the prototype
  // whose `datasync` is replaced.
  const handle = await open(import.meta.filename);
  await handle.close();
  // After a power cut, the files are as they were at their last flush.
  const datasync = vi.spyOn(Object.getPrototypeOf(handle), 'datasync').mockImplementation(async () => {
    copyFileSync(db.name, stored);
    copyFileSync(`${db.name}-wal`, `${stored}-wal`);
  });
  onTestFinished(() => datasync.mockRestore());
  const rows = () => {
    const left = new Database(stored);
    const count = left.prepare('SELECT count(*) FROM ballast').pluck().get();
    left.close();
    return count;
  };
  const written = flushScheduler(db);
  for (const count of [1, 2]) {
    db.exec('INSERT INTO ballast VALUES (zeroblob(1))');
    written();
    // Opening a missing file would create an empty database, hence the check first. The second
    // round shows that a flush also follows a later write.
    await expect.poll(() => existsSync(stored) && rows()).toBe(count);
  }
});
