/*
 * Runs `putDataAside` on real files in a temporary home whose stash path is taken by a regular
 * file, so moving the data fails.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { putDataAside } from './move.ts';

test('if the data can’t be moved aside, the daemon still no longer starts by itself', async () => {
  const home = mkdtempSync(join(tmpdir(), 'norv-aside-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const dataDir = join(home, '.norv');
  const serviceFile = join(home, 'norvd.plist');
  const blocked = join(home, '.norv-archive');
  mkdirSync(dataDir);
  for (const file of [blocked, serviceFile]) writeFileSync(file, '');
  const { archive, hint } = await putDataAside(dataDir, blocked, serviceFile);
  expect([archive, hint]).toEqual([null, expect.stringContaining(`liegen weiter unter ${dataDir} (`)]);
  // With no archive folder, the service file moves to its own path plus a time stamp, so nothing
  // is left under the old name.
  expect([existsSync(dataDir), existsSync(serviceFile)]).toEqual([true, false]);
});
