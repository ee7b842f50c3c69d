/*
 * Runs `chooseRuntime` against a real SQLite file in a temporary folder that grows step by step:
 * no `runs` table, then only a mock run, then a run of another runtime. The order matters, since
 * each expectation builds on the rows before it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, onTestFinished, test, vi } from 'vitest';
import { chooseRuntime } from './runtime.mjs';

test('agents are played without `claude`, but never where a model has worked', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-runtime-'));
  const db = new Database(join(folder, 'norv.db'));
  const log = vi.spyOn(console, 'log').mockReturnValue();
  onTestFinished(() => {
    vi.unstubAllEnvs();
    log.mockRestore();
    db.close();
    rmSync(folder, { recursive: true });
  });
  // The folder holds no `claude`, so an installed one isn't found.
  vi.stubEnv('PATH', folder);
  vi.stubEnv('NORV_CLAUDE_BIN', undefined);
  vi.stubEnv('NORV_DATA_DIR', folder);
  const chosen = async () => {
    // `chooseRuntime` returns early once this is set, and its own 'mock' would remain from the
    // previous call.
    vi.stubEnv('NORV_RUNTIME', undefined);
    await chooseRuntime();
    return process.env.NORV_RUNTIME;
  };
  db.pragma('journal_mode = WAL');
  expect(await chosen()).toBe('mock');
  db.exec("CREATE TABLE runs (runtime TEXT); INSERT INTO runs VALUES ('mock')");
  expect(await chosen()).toBe('mock');
  db.exec("INSERT INTO runs VALUES ('claude-cli')");
  expect(await chosen()).toBeUndefined();
});
