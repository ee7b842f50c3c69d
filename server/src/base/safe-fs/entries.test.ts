/*
 * Runs the entry operations against a real folder tree whose links point out of the mount, and
 * checks that nothing outside is read, changed or removed. The main suite runs once for each way
 * of reaching folders and passes it explicitly, so both are tested whichever one `folderAccess`
 * selects. The tests after it cover what a single call can't show: an entry swapped while it is
 * open, and the restored working folder. That folder belongs to the whole process, so tests that
 * change it must put it back.
 */
import { execFileSync } from 'node:child_process';
import {
  closeSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { hostileFolder } from '../../../../test/fakes/hostile-folder.ts';
import {
  createInSafely,
  mkdirSafely,
  moveIntoSafely,
  moveOutSafely,
  openFileSafely,
  placeSafely,
  readDirSafely,
  rmdirSafely,
  unlinkSafely,
} from './entries.ts';
import { handleAccess, openDirSafely, workingFolderAccess } from './handles.ts';

describe.each([
  ['by handle', handleAccess],
  ['by working folder', workingFolderAccess],
])('%s', (_, access) => {
  function start() {
    const world = hostileFolder();
    const { at } = world;
    const cwd = process.cwd();
    // `workingFolderAccess` changes the folder of the whole process, so each test of the suite
    // also checks that it is restored, even after operations that fail midway.
    onTestFinished(() => expect(process.cwd()).toBe(cwd));
    symlinkSync(at('host'), at('mount/out'));
    symlinkSync(at('host/none'), at('mount/dangling'));
    writeFileSync(at('ready'), 'vorbereitet');
    return world;
  }

  // The names are blocked for different reasons: `out` and `dangling` are links, `a` is a file,
  // and `..` is rejected by `assertSingleName` before it is used.
  test.each([['out'], ['dangling'], ['a'], ['..']])('no operation follows %s', (name) => {
    const { at, mount } = start();
    const rel = [name, 'a'];
    expect(mkdirSafely(mount, rel, access)).toBe(false);
    expect(readDirSafely(mount, [name], access)).toBeNull();
    expect(() => createInSafely(mount, rel, { data: 'x', mode: 0o644 }, access)).toThrow();
    // False matters for `dangling`: if the link were followed, the missing target would give
    // ENOENT, which `unlinkSafely` reports as true.
    expect(unlinkSafely(mount, rel, access)).toBe(false);
    expect(rmdirSafely(mount, [name, 'sub'], access)).toBe(false);
    expect(moveIntoSafely(at('ready'), mount, rel, access)).toBe(false);
    expect(moveOutSafely(mount, rel, at('taken'), access)).toBe(false);
    expect(() => placeSafely(at('ready'), mount, rel, access)).toThrow();
    expect(existsSync(at('ready'))).toBe(true);
  });

  test('a link at the end of the path is treated as a link', () => {
    const { at, mount } = start();
    for (const name of ['1', '2', '3', '4']) symlinkSync(at('host/a'), at('mount', name));
    expect(unlinkSafely(mount, ['1'], access)).toBe(true);
    // The old link is unlinked first and the file is then created with `O_EXCL`, so the text can't
    // end up in the link's target.
    createInSafely(mount, ['2'], { data: 'neu', mode: 0o600 }, access);
    expect(moveIntoSafely(at('ready'), mount, ['3'], access)).toBe(true);
    expect(moveOutSafely(mount, ['4'], at('taken'), access)).toBe(true);
    expect(existsSync(at('mount/1'))).toBe(false);
    expect(readFileSync(at('mount/2'), 'utf8')).toBe('neu');
    expect(readFileSync(at('mount/3'), 'utf8')).toBe('vorbereitet');
    expect(readlinkSync(at('taken'))).toBe(at('host/a'));
  });

  test('creates files and links with their folders, but not over a folder', () => {
    const { at, mount } = start();
    createInSafely(mount, ['x', 'y', 'file'], { data: 'da', mode: 0o755 }, access);
    createInSafely(mount, ['x', 'link'], { link: '../a' }, access);
    expect(readFileSync(at('mount/x/y/file'), 'utf8')).toBe('da');
    // Only the execute bits are compared, because the umask of the process may clear others.
    expect(statSync(at('mount/x/y/file')).mode & 0o111).toBe(0o111);
    // The link text is stored unchanged and resolved from `mount/x`, so `../a` leads to `mount/a`.
    expect(readFileSync(at('mount/x/link'), 'utf8')).toBe('gehört dem Agenten');
    expect(() => createInSafely(mount, ['sub'], { data: '', mode: 0o644 }, access)).toThrow();
    expect(() => createInSafely(mount, [], { data: '', mode: 0o644 }, access)).toThrow('Kein Name');
  });

  test('lists each entry by its own kind', () => {
    const { at, mount } = start();
    execFileSync('mkfifo', [at('mount/fifo')]);
    const { size, mtimeMs } = statSync(at('mount/a'));
    // The order of a folder listing isn't guaranteed, so it is sorted before the comparison.
    const entries = readDirSafely(mount, [], access)?.sort((one, other) =>
      one.name.localeCompare(other.name),
    );
    // `out` points to a folder but counts as `other`, because the kind comes from `lstat`. That
    // call also doesn't open the FIFO, which could block.
    expect(entries).toEqual([
      { name: 'a', kind: 'file', size, mtimeMs },
      { name: 'dangling', kind: 'other' },
      { name: 'fifo', kind: 'other' },
      { name: 'out', kind: 'other' },
      { name: 'sub', kind: 'dir' },
    ]);
    expect(readDirSafely(mount, ['none'], access)).toBeNull();
  });

  test('removes existing entries, and succeeds for missing ones', () => {
    const { at, mount } = start();
    expect(rmdirSafely(mount, ['sub'], access)).toBe(false);
    expect(unlinkSafely(mount, ['sub'], access)).toBe(false);
    expect(unlinkSafely(mount, ['sub', 'a'], access)).toBe(true);
    expect(unlinkSafely(mount, ['sub', 'a'], access)).toBe(true);
    // A missing parent folder also gives ENOENT, so the entry counts as gone. An empty path fails
    // without that code and gives false.
    expect(unlinkSafely(mount, ['none', 'a'], access)).toBe(true);
    expect(unlinkSafely(mount, [], access)).toBe(false);
    expect(rmdirSafely(mount, ['sub'], access)).toBe(true);
    // Unlike `unlinkSafely`, a missing folder is a failure here, since `tryTo` turns every error
    // into false.
    expect(rmdirSafely(mount, ['sub'], access)).toBe(false);
    expect(existsSync(at('mount/sub'))).toBe(false);
  });

  test('moves folders in and out, and leaves them on another file system', () => {
    const { at, mount } = start();
    expect(moveOutSafely(mount, ['sub'], at('taken'), access)).toBe(true);
    expect(moveIntoSafely(at('taken'), mount, ['x', 'y'], access)).toBe(true);
    expect(readdirSync(at('mount/x/y'))).toEqual(['a']);
    // `/dev/shm` is a file system in memory. A rename can't cross file systems and there is no
    // fallback that copies, so the source must stay.
    const far = mkdtempSync('/dev/shm/norv-far-');
    onTestFinished(() => rmSync(far, { recursive: true }));
    expect(moveIntoSafely(far, mount, ['far'], access)).toBe(false);
    expect(existsSync(far)).toBe(true);
  });
});

test('an open folder stays the same when a link replaces it', () => {
  for (const access of [handleAccess, workingFolderAccess]) {
    const { at, mount } = hostileFolder();
    access.withFolder(mount, ['sub'], false, (folder) => {
      renameSync(at('mount/sub'), at('mount/away'));
      symlinkSync(at('host'), at('mount/sub'));
      // The path `mount/sub` now leads to `host`, but `at` still addresses the renamed folder,
      // through its handle or as the working folder.
      writeFileSync(folder.at('a'), 'geschrieben');
      expect(folder.names()).toHaveLength(1);
    });
    expect(readFileSync(at('mount/away/a'), 'utf8')).toBe('geschrieben');
  }
});

test('the working folder is restored, or the root if it no longer exists', () => {
  const { at, mount } = hostileFolder();
  const cwd = process.cwd();
  onTestFinished(() => process.chdir(cwd));
  mkdirSync(at('here'));
  process.chdir(at('here'));
  // The process has already entered `mount` when the file `a` stops it, so this checks the
  // restoration after an error.
  expect(mkdirSafely(mount, ['a', 'x'], workingFolderAccess)).toBe(false);
  expect(basename(process.cwd())).toBe('here');
  // The current folder now has no path to return to, so `workingFolder` falls back to `/`.
  rmSync(at('here'), { recursive: true });
  expect(mkdirSafely(mount, ['x'], workingFolderAccess)).toBe(true);
  expect(process.cwd()).toBe('/');
});

test("a handle's path leads to exactly the opened file", () => {
  const { at, mount } = hostileFolder();
  symlinkSync(at('host/a'), at('mount/sub/link'));
  const folder = openDirSafely(mount, ['sub']);
  const file = openFileSafely(folder, 'a')!;
  rmSync(at('mount/sub/a'));
  symlinkSync(at('host/a'), at('mount/sub/a'));
  // The open handle keeps the deleted file alive, so its path still gives the old content although
  // the name is now a link.
  expect(readFileSync(`/proc/self/fd/${file}`, 'utf8')).toBe('gehört dem Agenten');
  for (const name of ['link', 'none', '..', '../a']) expect(openFileSafely(folder, name)).toBeNull();
  expect(lstatSync(at('mount/sub/a')).isSymbolicLink()).toBe(true);
  closeSync(file);
  closeSync(folder);
  expect(() => openDirSafely(mount, ['sub', 'link'])).toThrow();
});
