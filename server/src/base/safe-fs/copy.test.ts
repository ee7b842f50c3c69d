/*
 * Runs the same tests of copying and removing a tree against both kinds of folder access. Each
 * test gets a fresh hostile folder in which `mount` holds the tree and `host` lies outside,
 * reachable only through links that must not be followed. Some tests change the tree while it is
 * being worked on, either from the `onFile` callback or by wrapping the folder access. The
 * expected results therefore cover both what is copied or deleted and what stays untouched.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { describe, expect, onTestFinished, test } from 'vitest';
import { hostileFolder } from '../../../../test/fakes/hostile-folder.ts';
import { copyTreeSafely, removeSafely, TreeChanged, TreeTooLarge } from './copy.ts';
import { type FolderAccess, handleAccess, workingFolderAccess } from './handles.ts';

/**
 * A filter that skips no entry.
 */
const nothing = () => false;

describe.each([
  ['by handle', handleAccess],
  ['by working folder', workingFolderAccess],
])('%s', (_, access) => {
  /**
   * Creates a tree with every kind of entry. Next to it are a link to a folder outside and a file, through which no
   * path may lead.
   */
  function start() {
    const world = hostileFolder();
    const { at } = world;
    const cwd = process.cwd();
    // A working folder that was changed must be restored, even when the call throws.
    onTestFinished(() => expect(process.cwd()).toBe(cwd));
    mkdirSync(at('mount/tree/sub/.git'), { recursive: true });
    writeFileSync(at('mount/tree/sub/ö'), '12345');
    writeFileSync(at('mount/tree/sub/.git/config'), 'x');
    writeFileSync(at('mount/tree/run'), '', { mode: 0o755 });
    symlinkSync(at('host'), at('mount/tree/link'));
    // A pipe is neither folder, file nor link. Opening one for reading would normally block until
    // somebody writes to it.
    execFileSync('mkfifo', [at('mount/tree/fifo')]);
    symlinkSync(at('host'), at('mount/out'));
    return world;
  }

  test('`copyTreeSafely` lists all entries and copies folders and files', () => {
    const { at, mount } = start();
    const skipped = (path: string) => path === 'sub/.git';
    const entries = copyTreeSafely(mount, ['tree'], skipped, { dest: at('copy') }, access);
    // The link is listed but not copied, and the pipe isn't even listed. Skipping `sub/.git`
    // leaves out its content, too. Sorting is needed because the order of folder entries isn't
    // fixed.
    expect(entries.sort((one, other) => one.path.localeCompare(other.path))).toEqual([
      { path: 'link', kind: 'link', size: 0 },
      { path: 'run', kind: 'file', size: 0 },
      { path: 'sub', kind: 'dir', size: 0 },
      { path: 'sub/ö', kind: 'file', size: 5 },
    ]);
    expect(readdirSync(at('copy'), { recursive: true }).sort()).toEqual(['run', 'sub', 'sub/ö']);
    // The program must stay executable for its owner.
    expect(statSync(at('copy/run')).mode & 0o100).toBe(0o100);
  });

  test.each([
    ['a link', ['out']],
    ['a way through a link', ['out', 'sub']],
    ['a file', ['a']],
    ['nothing', ['none']],
  ])('%s can not be copied as a tree', (_name, rel) => {
    const { at, mount } = start();
    expect(() => copyTreeSafely(mount, rel, nothing, {}, access)).toThrow();
    expect(existsSync(at('copy'))).toBe(false);
  });

  test('an existing destination is not changed', () => {
    const { at, mount } = start();
    // The destination must not exist yet, not even as an empty folder.
    expect(() => copyTreeSafely(mount, ['tree'], nothing, { dest: at('trash') }, access)).toThrow('EEXIST');
    expect(readdirSync(at('trash'))).toEqual([]);
  });

  test('the limits are exact to the entry and the byte', () => {
    const { mount } = start();
    const walk = (options: object) => copyTreeSafely(mount, ['tree'], nothing, options, access);
    // The six entries are `sub`, `sub/ö`, `sub/.git`, `sub/.git/config`, `run` and `link`; the
    // pipe doesn't count. The six bytes are five in `sub/ö` and one in `config`.
    expect(walk({ maxEntries: 6, maxBytes: 6 })).toHaveLength(6);
    expect(() => walk({ maxEntries: 5 })).toThrow(new TreeTooLarge('mehr als 5 Einträge'));
    expect(() => walk({ maxBytes: 5 })).toThrow(new TreeTooLarge('mehr als 5 Bytes'));
    // `truncate` sets the size without writing data, so the limit is tested against the stated
    // size of 300 MB at hardly any cost.
    execFileSync('truncate', ['-s', '300M', `${mount}/tree/sparse`]);
    // 268,435,456 bytes are 256 times 1024 times 1024, which the message gives in MB, unlike the
    // small limit above.
    expect(() => walk({ maxBytes: 268_435_456 })).toThrow(new TreeTooLarge('mehr als 256 MB'));
  });

  test.each([
    ['grows', (file: string) => appendFileSync(file, 'mehr')],
    ['shrinks', (file: string) => writeFileSync(file, '1')],
  ])('a file that %s during the copy makes it fail', (_name, change) => {
    const { at, mount } = start();
    // The file has five bytes at first. The callback makes it nine or one while the copy is under
    // way.
    const onFile = (path: string) => path === 'sub/ö' && change(at('mount/tree/sub/ö'));
    expect(() => copyTreeSafely(mount, ['tree'], nothing, { dest: at('copy'), onFile }, access)).toThrow(
      new TreeChanged('eine Datei hat sich beim Kopieren geändert'),
    );
    // The failed copy leaves its partial file behind, which must not contain any of the appended
    // bytes.
    expect(statSync(at('copy/sub/ö')).size).toBeLessThanOrEqual(5);
  });

  test('nothing is copied through links that replace folders and files during the copy', () => {
    const { at, mount } = start();
    writeFileSync(at('mount/tree/sub/a'), 'gehört dem Agenten');
    const onFile = (path: string) => {
      // Swap only once, at the first file in `sub`: afterwards `away` exists, and a second round
      // would work on the link to `host`.
      if (!path.startsWith('sub/') || existsSync(at('mount/away'))) return;
      rmSync(at('mount/tree/sub/a'));
      symlinkSync(at('host/a'), at('mount/tree/sub/a'));
      // The real folder stays reachable under another name, so a handle that is already open
      // remains valid while the old path now leads outside.
      renameSync(at('mount/tree/sub'), at('mount/away'));
      symlinkSync(at('host'), at('mount/tree/sub'));
    };
    // Both outcomes are allowed, a finished copy or this one error. What matters is checked below:
    // no copied file has text from outside.
    try {
      copyTreeSafely(mount, ['tree'], nothing, { dest: at('copy'), onFile }, access);
    } catch (error) {
      // Only leaving a folder by its name can reveal that the folder was moved.
      expect(String(error)).toContain('Ordner liegt nicht, wo er soll');
    }
    const copied = readdirSync(at('copy'), { recursive: true, withFileTypes: true });
    for (const file of copied.filter((entry) => entry.isFile())) {
      expect(readFileSync(`${file.parentPath}/${file.name}`, 'utf8')).not.toContain('Rechner');
    }
  });

  test('a removal deletes the tree with its links, but not their targets', () => {
    const { at, mount } = start();
    expect(removeSafely(mount, ['tree'], access)).toBe(true);
    // Removing what is already gone succeeds, and so does a path whose parent folder is missing.
    expect(removeSafely(mount, ['tree'], access)).toBe(true);
    expect(removeSafely(mount, ['none', 'tree'], access)).toBe(true);
    // An empty path would mean `mount` itself, which must not be removed.
    expect(removeSafely(mount, [], access)).toBe(false);
    // A link on the way is refused, but a link at the end is itself deleted, as the next line
    // shows.
    expect(removeSafely(mount, ['out', 'sub'], access)).toBe(false);
    expect(removeSafely(mount, ['out'], access)).toBe(true);
    expect(readdirSync(at('mount')).sort()).toEqual(['a', 'sub']);
  });

  test('a tree that is 3,000 folders deep is refused by the copy, and removed', () => {
    const { at, mount } = start();
    // Create the tree from the innermost folder outwards, because its path exceeds the system's limit.
    const chain = Array<string>(500).fill('d').join('/');
    // Each round moves the present tree below 500 new folders and gives the result its old name,
    // so six rounds make 3,000 while no path used here spans more than one chain.
    for (let i = 0; i < 6; i++) {
      mkdirSync(at(`mount/next/${chain}`), { recursive: true });
      renameSync(at('mount/tree'), at(`mount/next/${chain}/tree`));
      renameSync(at('mount/next'), at('mount/tree'));
    }
    const refusal = new TreeTooLarge('mehr als 200 Ordnerebenen');
    expect(() => copyTreeSafely(mount, ['tree'], nothing, {}, access)).toThrow(refusal);
    // The limit of 200 levels holds for copying only. A removal must cope with any depth that
    // somebody can create.
    expect(removeSafely(mount, ['tree'], access)).toBe(true);
    expect(existsSync(at('mount/tree'))).toBe(false);
  });

  test('a removal reports when another process creates something in the tree meanwhile', () => {
    const { at, mount } = start();
    // Passes everything on to the real access, except that a folder opened as an entry gets a new
    // file at the worst moment. The wrapping covers one level: `held` keeps its own `entry`, so
    // `tree` gets the file, but `sub` below it doesn't.
    const busy: FolderAccess = {
      ...access,
      withFolder: (trusted, rel, make, work) =>
        access.withFolder(trusted, rel, make, (folder) =>
          work({
            ...folder,
            entry: (name, look) =>
              folder.entry(name, (entry) =>
                look({
                  ...entry,
                  folder: (inner) =>
                    entry.folder((held) => {
                      // Read the names before creating `late`, so that the removal works from a
                      // list that lacks it and finds the folder not empty at the end.
                      const names = held.names();
                      writeFileSync(held.at('late'), '');
                      return inner({ ...held, names: () => names });
                    }),
                }),
              ),
          }),
        ),
    };
    expect(removeSafely(mount, ['tree'], busy)).toBe(false);
    // The entries known before are gone all the same; only the new file has kept the folder.
    expect(readdirSync(at('mount/tree'))).toEqual(['late']);
  });
});
