/*
 * Checks opening, reading, writing and folder creation against real links, FIFOs, hard links and
 * device nodes. Most calls pass `mount` as both root and anchor; a narrower root shows that the
 * two limits are separate. The tests also fix how failure is reported: some functions return null
 * or false, while others let the error of the file system through. The last tests need no files,
 * because the platform and the names are passed in.
 */
import { execFileSync } from 'node:child_process';
import {
  closeSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { hostileFolder } from '../../../../test/fakes/hostile-folder.ts';
import {
  confirmedPath,
  foldName,
  mkdirInside,
  noSymlinks,
  openedRelative,
  openFileInside,
  openInside,
  overwriteFile,
  readAll,
  readInside,
  statInside,
  writeAtAnchor,
  writeInside,
} from './open.ts';

describe('reading', () => {
  // `.` fails because its path relative to the root is empty. The folder and the FIFO can be
  // opened and are turned down only by the check for a regular file. `O_NONBLOCK` matters for the
  // FIFO, since opening it would otherwise wait for a writer.
  test.each([
    ['the anchor itself', '.'],
    ['a way out through ..', '../host/a'],
    ['a link as the file', 'link'],
    ['a link to a folder outside on the way', 'out/a'],
    ['a folder', 'sub'],
    ['a FIFO', 'fifo'],
    ['a device', 'device'],
    ['nothing', 'none/a'],
  ])('returns null for %s', (_, name) => {
    const { at, mount } = hostileFolder();
    symlinkSync(at('mount/a'), at('mount/link'));
    symlinkSync(at('host'), at('mount/out'));
    execFileSync('mkfifo', [at('mount/fifo')]);
    // Creating a device node needs root. For other users this row tests a name that doesn't exist.
    if (process.getuid?.() === 0) execFileSync('mknod', [at('mount/device'), 'c', '1', '5']);
    expect(openFileInside(join(mount, name), mount, mount)).toBeNull();
    expect(readInside(join(mount, name), mount, mount, 1_000)).toBeNull();
  });

  test('refuses a file that is too large or outside the given root', () => {
    const { at, mount } = hostileFolder();
    writeFileSync(at('mount/ten'), '0123456789');
    writeFileSync(at('mount/empty'), '');
    // The limit is inclusive: ten bytes pass with `max` 10. With 9 the result is null and not a
    // shortened content.
    expect(readInside(at('mount/ten'), mount, mount, 10)?.toString()).toBe('0123456789');
    expect(readInside(at('mount/ten'), mount, mount, 9)).toBeNull();
    expect(readInside(at('mount/empty'), mount, mount, 9)).toHaveLength(0);
    // The file is below the anchor but not below the root `mount/sub`, and both are required.
    expect(readInside(at('mount/ten'), at('mount/sub'), mount, 10)).toBeNull();

    const handle = openFileInside(at('mount/ten'), mount, mount)!;
    // Writing by path truncates and refills the same file, so the open handle sees the change.
    // `readAll` then returns two bytes, not ten padded with zeros, and of the 13 bytes written
    // next it returns the first ten. It passes explicit positions, so the second call starts at 0
    // again.
    writeFileSync(at('mount/ten'), '01');
    expect(readAll(handle, 10).toString()).toBe('01');
    writeFileSync(at('mount/ten'), '0123456789ABC');
    expect(readAll(handle, 10).toString()).toBe('0123456789');
    closeSync(handle);
  });

  test('reports the real place of a file that was reached through a link inside the root', () => {
    const { at, mount } = hostileFolder();
    mkdirSync(at('mount/files'));
    // The target is relative to the folder of the link, so `files/x/a` is really `mount/sub/a`.
    // That is inside `mount` but outside `mount/files`, which is why the same path is refused with
    // the narrower root.
    symlinkSync('../sub', at('mount/files/x'));
    const path = at('mount/files/x/a');
    const handle = openFileInside(path, mount, mount)!;
    expect(openedRelative(handle, path, mount)).toBe('sub/a');
    expect(openFileInside(path, at('mount/files'), mount)).toBeNull();
    expect(confirmedPath(handle, path)).toBe(at('mount/sub/a'));
    renameSync(at('mount/sub/a'), at('mount/sub/b'));
    writeFileSync(at('mount/sub/a'), 'ein anderer');
    // The path now leads to another file, so `confirmedPath` can't vouch for it. `openedRelative`
    // asks the kernel about the handle on Linux and therefore follows the rename to `sub/b`, until
    // the file is deleted.
    expect(confirmedPath(handle, path)).toBeNull();
    expect(openedRelative(handle, path, mount)).toBe('sub/b');
    rmSync(at('mount/sub/b'));
    expect(openedRelative(handle, path, mount)).toBeNull();
    closeSync(handle);
  });

  test('resolves the anchor, throws the errors of opening, and recognises a FIFO by its status', () => {
    const { at, mount } = hostileFolder();
    symlinkSync(mount, at('anchor'));
    symlinkSync('a', at('mount/link'));
    execFileSync('mkfifo', [at('mount/fifo')]);
    // The anchor may itself be a link, because `locate` resolves it before it appends the rest of
    // the path.
    expect(readInside(at('anchor/sub/a'), at('anchor/sub'), at('anchor'), 99)).not.toBeNull();
    // On Linux, `O_PATH` with `O_NOFOLLOW` opens the link itself. ELOOP comes only when that
    // handle is opened again for reading.
    expect(() => openInside(at('mount/link'), mount, mount)).toThrow('ELOOP');
    expect(() => openInside(at('mount/none'), mount, mount)).toThrow('ENOENT');
    expect(statInside(at('mount/fifo'), mount, mount)?.isFIFO()).toBe(true);
    expect(statInside(at('mount/sub'), mount, mount)?.isDirectory()).toBe(true);
  });
});

describe('writing', () => {
  test('replaces a file or a link and sets the exact mode', () => {
    const { at, mount } = hostileFolder();
    symlinkSync(at('host/a'), at('mount/link'));
    // 127 letters of two bytes make 254 bytes, which is valid as a name but leaves no room for the
    // 18 bytes of the temporary ending. `partName` cuts it to 118 letters: 236 + 18 = 254, within
    // the limit of 255.
    const long = 'ü'.repeat(127);
    for (const name of ['link', 'a', 'new', long]) {
      expect(writeInside(at('mount', name), mount, mount, 'neu', 0o777)).toBe(true);
      expect(readFileSync(at('mount', name), 'utf8')).toBe('neu');
      // The leading 0o100000 marks a regular file, so `link` is no longer a link. The mode is
      // exact because `fchmod`, unlike `open`, ignores the umask.
      expect(lstatSync(at('mount', name)).mode).toBe(0o100777);
    }
    expect(readdirSync(mount).sort()).toEqual(['a', 'link', 'new', 'sub', long]);
  });

  test('leaves no temporary file when writing is refused or fails', () => {
    const { at, mount } = hostileFolder();
    symlinkSync(at('host'), at('mount/out'));
    expect(writeInside(at('mount/out/new'), mount, mount, 'x')).toBe(false);
    expect(writeInside(at('host/new'), mount, mount, 'x')).toBe(false);
    // Here the temporary file does get written. Renaming it over a folder fails, and it must be
    // deleted before the error is passed on, or the listing below would show it.
    expect(() => writeInside(at('mount/sub'), mount, mount, 'x')).toThrow();
    expect(writeAtAnchor(at('mount/out/deep/new'), mount, 'x')).toBe(false);
    expect(writeAtAnchor(at('mount/a/new'), mount, 'x')).toBe(false);
    expect(readdirSync(mount).sort()).toEqual(['a', 'out', 'sub']);
  });

  test('creates the folders above a file, including the anchor', () => {
    const { at } = hostileFolder();
    expect(writeAtAnchor(at('later/x/y/file'), at('later'), 'da')).toBe(true);
    expect(readFileSync(at('later/x/y/file'), 'utf8')).toBe('da');
  });

  test('in place refuses a file with several hard links, a FIFO and a link', () => {
    const { at } = hostileFolder();
    linkSync(at('host/a'), at('mount/hard'));
    // Both names share one file, so its link count is 2. The refusal comes before truncation;
    // otherwise `host/a` would lose its content. On Linux `writeInside` replaces files instead, so
    // the function is called directly.
    expect(overwriteFile(at('mount/hard'), noSymlinks('linux', '')!, 'x')).toBe(false);
    rmSync(at('mount/hard'));
    symlinkSync(at('host/a'), at('mount/link'));
    execFileSync('mkfifo', [at('mount/fifo')]);
    // `O_NOFOLLOW` rejects the link. A FIFO without a reader fails at once when opened for writing
    // with `O_NONBLOCK`, instead of waiting.
    for (const name of ['link', 'fifo']) {
      expect(() => overwriteFile(at('mount', name), noSymlinks('linux', '')!, 'x')).toThrow();
    }
    expect(overwriteFile(at('mount/a'), noSymlinks('linux', '')!, 'kurz', 0o755)).toBe(true);
    expect(readFileSync(at('mount/a'), 'utf8')).toBe('kurz');
  });
});

test('folders are never created through a link, a file or a FIFO', () => {
  const { at, mount } = hostileFolder();
  symlinkSync(at('host'), at('mount/out'));
  symlinkSync(at('host/none'), at('mount/dangling'));
  execFileSync('mkfifo', [at('mount/fifo')]);
  // `mount/a/new` and `mount/fifo` contain no link, so `symlinkOnPath` lets them pass and they are
  // refused only when the folders are entered.
  for (const path of ['mount/out/new', 'mount/dangling/new', 'host/new', 'mount/a/new', 'mount/fifo']) {
    expect(mkdirInside(at(path), mount), path).toBe(false);
  }
  // The anchor itself is allowed here, although `liesInside` is false for its empty relative path.
  expect(mkdirInside(mount, mount)).toBe(true);
  expect(mkdirInside(at('mount/x/y'), mount)).toBe(true);
  expect(existsSync(at('mount/x/y'))).toBe(true);
});

test('a system that cannot refuse links opens no files', () => {
  // Only the number before the first dot counts: 20 is accepted and 19 is not. For Windows the
  // version plays no part.
  expect(noSymlinks('darwin', '20.1.0')).toBe(0x20000000);
  expect(noSymlinks('darwin', '19.6.0')).toBeNull();
  expect(noSymlinks('win32', '10.0.22631')).toBeNull();
});

test('names are compared as on a disk that ignores case', () => {
  for (const name of ['.Git', '.GIT', '.git', '.g\u200cit\ufeff']) expect(foldName(name)).toBe('.git');
  // Lower case alone keeps the long s; the NFKC step turns it into an ordinary s.
  expect(foldName('taſKs')).toBe('tasks');
});
