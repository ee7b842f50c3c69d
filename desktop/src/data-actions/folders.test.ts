/*
 * Exercises moving, stashing and deleting a data folder on the real file system, in temporary
 * folders that are removed after each test. `fill` gives a folder the same small tree, and the
 * tests compare directory listings before, during and after an operation. The deletion tests also
 * look at the folder while the deletion is still under way, through the `releaseLock` callback or
 * by polling.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import {
  assertDeletableDataDir,
  deleteDataDir,
  isInside,
  movePath,
  removeDeleted,
  stashDataDir,
} from './folders.ts';

function newFolder(parent = tmpdir()): string {
  const folder = mkdtempSync(join(parent, 'norv-folders-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Fills a folder with a file, a nested file and a broken link. */
function fill(folder: string): void {
  mkdirSync(join(folder, 'work/ada'), { recursive: true });
  writeFileSync(join(folder, 'norv.db'), 'database');
  writeFileSync(join(folder, 'norvd.lock'), 'lock');
  writeFileSync(join(folder, 'work/ada/a.txt'), 'Hallo');
  symlinkSync('nowhere', join(folder, 'work/link'));
}

test('a folder that also contains other things than the data can’t be deleted', () => {
  const home = newFolder();
  // `..x` only looks like a step upwards: `isInside` must reject `..` and `../…`, but not a name
  // that merely begins with two dots.
  for (const name of ['.norv', '..x']) mkdirSync(join(home, name));
  symlinkSync(home, join(home, 'link'));
  expect(isInside(join(home, '..x/new'), home)).toBe(true);
  expect(isInside(home, home)).toBe(true);
  expect(isInside(join(home, '../other'), home)).toBe(false);
  expect(() => assertDeletableDataDir(join(home, '.norv'), home)).not.toThrow();
  // The link is refused because it resolves to the home folder, and the parent because the home
  // folder lies inside it.
  for (const folder of ['/', home, join(home, '..'), join(home, 'link')])
    expect(() => assertDeletableDataDir(folder, home)).toThrow('wird nicht gelöscht (zu weit oben).');
});

test('the data folder is moved aside without its lock, and never into itself', async () => {
  const home = newFolder();
  fill(join(home, '.norv'));
  const now = new Date('2026-03-04T10:15:30Z');
  // The check comes before anything is created or moved, so the same folder can be stashed in the
  // next step.
  await expect(stashDataDir(join(home, '.norv'), join(home, '.norv/stash'), now)).rejects.toThrow('Ablage');
  const stash = await stashDataDir(join(home, '.norv'), join(home, '.norv-archive'), now);
  expect(stash).toBe(join(home, '.norv-archive/2026-03-04T10-15-30'));
  expect(readdirSync(stash)).toEqual(['norv.db', 'work']);
});

test('what a lent Mac keeps for its servers stays when the data folder is moved aside', async () => {
  const home = newFolder();
  const dataDir = join(home, '.norv');
  fill(dataDir);
  mkdirSync(join(dataDir, 'node'));
  writeFileSync(join(dataDir, 'node/roots.json'), '[]');
  const stash = await stashDataDir(dataDir, join(home, '.norv-archive'));
  expect(readdirSync(stash)).toEqual(['norv.db', 'work']);
  // The whole folder is moved first, then `node` is moved back into a newly created data folder.
  expect(readdirSync(dataDir, { recursive: true })).toEqual(['node', 'node/roots.json']);
});

test('the lock is deleted last, and the files of a new daemon are kept', async () => {
  const folder = newFolder();
  fill(folder);
  let atRelease: string[] = [];
  await deleteDataDir(folder, () => {
    atRelease = readdirSync(folder);
    // Plays a daemon that starts as soon as the lock is free. The final `rmdir` then fails on the
    // non-empty folder, and that error is ignored.
    writeFileSync(join(folder, 'norv.db'), 'new');
  });
  expect(atRelease).toEqual(['norvd.lock']);
  expect(readFileSync(join(folder, 'norv.db'), 'utf8')).toBe('new');
});

test('an interrupted deletion leaves nothing that a new installation would use', async () => {
  const folder = newFolder();
  fill(folder);
  // Many files make the removal slow enough for the polling below to see the folder before it is
  // finished.
  const files = Array.from({ length: 300 }, (_, index) => join(folder, 'work/ada', `${index}`));
  for (const file of files) writeFileSync(file, '');
  const deletion = deleteDataDir(folder, () => {});
  // `work` is renamed last, after `norv.db`, so once it is gone nothing usable is left under its
  // old name.
  while (existsSync(join(folder, 'work'))) await nextTurn();
  const left = readdirSync(folder);
  await deletion;
  expect(left).toEqual([expect.stringMatching(/^\.tmp-deleted-/), 'norvd.lock']);

  // Recreates the leftover under its old name, as if the app had ended before removing it.
  mkdirSync(join(folder, left[0] ?? '', 'work'), { recursive: true });
  await removeDeleted(folder);
  expect(readdirSync(folder)).toEqual(['norvd.lock']);
});

// `/dev/shm` is a file system in memory, so a rename from the temporary folder normally fails with
// `EXDEV` and `movePath` has to copy.
test.runIf(existsSync('/dev/shm'))('a folder moves to another disk as a whole', async () => {
  const from = join(newFolder(), 'data');
  const other = newFolder('/dev/shm');
  const to = join(other, 'data');
  fill(from);
  mkdirSync(join(to, 'taken'), { recursive: true });
  await expect(movePath(from, to)).rejects.toThrow('ENOTEMPTY');
  // The original is untouched, and no `data.part` remains beside the occupied target.
  expect([existsSync(join(from, 'norv.db')), readdirSync(other)]).toEqual([true, ['data']]);
  rmSync(to, { recursive: true });
  await movePath(from, to);
  expect(existsSync(from)).toBe(false);
  // Three files or links in the tree besides the lock, plus the folders `work` and `work/ada`.
  expect(readdirSync(to, { recursive: true })).toHaveLength(6);
  expect(readFileSync(join(to, 'work/ada/a.txt'), 'utf8')).toBe('Hallo');
  expect(readlinkSync(join(to, 'work/link'))).toBe('nowhere');
});
