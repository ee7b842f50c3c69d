import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeTempFolder, removeTempFoldersOf } from './temp-folder.ts';

test('the next start removes the folders of a killed daemon, and no others', () => {
  const own = makeTempFolder('ssh');
  // No process has such a high id.
  const killed = own.replace(`-${process.pid}-`, '-99999999-');
  writeFileSync(join(own, 'key'), 'private');
  renameSync(own, killed);
  const other = makeTempFolder('ssh');
  removeTempFoldersOf(99_999_999);
  expect([existsSync(killed), existsSync(other)]).toEqual([false, true]);
  rmSync(other, { recursive: true });
});
