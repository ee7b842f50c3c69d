import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { checkpointScheduler, uncheckpointedPages } from './checkpoints.ts';
import { openDb } from './open.ts';

test('the write-ahead log is checkpointed between writes once it is long, before a commit has to do so', () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-log-'));
  const db = openDb(join(folder, 'norv.db'));
  vi.useFakeTimers();
  onTestFinished(() => {
    vi.useRealTimers();
    db.close();
    rmSync(folder, { recursive: true });
  });
  db.exec('CREATE TABLE ballast (pages BLOB)');
  db.pragma('wal_checkpoint(TRUNCATE)');
  const written = checkpointScheduler(db);

  let [inWrites, between] = [0, 0];
  for (let i = 0; i < 40; i++) {
    const before = uncheckpointedPages(db);
    db.exec('INSERT INTO ballast VALUES (zeroblob(50 * 4096))');
    written();
    if (uncheckpointedPages(db) <= before) inWrites += 1;
    vi.runAllTimers();
    if (uncheckpointedPages(db) === 0) between += 1;
  }
  expect({ inWrites, between }).toEqual({ inWrites: 0, between: 3 });
});
