/*
 * These tests run the device's side of the folder mirror against real files, links and git
 * repositories in a temporary directory. Each test gets a fresh device with one released folder,
 * and an empty project folder `app` in it that most requests name. Archives are checked by
 * unpacking them, and writes by the reported outcome together with what is on the disk afterwards.
 * The cases cover which paths may be touched, what happens to a person's own versions, and when a
 * listing or a write must be refused as a whole.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { unpack } from '../folders/index.ts';
import {
  addRoot,
  deviceGitManifest,
  deviceGitPack,
  deviceManifest,
  devicePack,
  deviceWrite,
} from './index.ts';
import { listMirrorFiles, mirrorManifest } from './mirror-files.ts';
import { type DeviceFolders, deviceFolders, writeFiles } from './testing.ts';

let device: DeviceFolders;
let app: string;
beforeEach(() => {
  device = deviceFolders();
  app = join(device.code, 'app');
  mkdirSync(app);
  // On POSIX systems, Node's `homedir()` follows HOME, so code that asks for the home folder gets
  // the temporary one.
  vi.stubEnv('HOME', device.home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  device.remove();
});

const b64 = (text: string) => Buffer.from(text).toString('base64');
/** Unpacks an archive and returns the content of its files by path. */
async function contents(archive: Buffer): Promise<Record<string, string>> {
  // The random name lets one test unpack several archives without mixing their files.
  const folder = join(device.top, `unpacked-${Math.random()}`);
  await unpack(folder, archive);
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  return Object.fromEntries(
    files.map(({ name, parentPath }) => {
      const path = join(parentPath, name);
      // The extra 1 drops the separator, so the keys are relative paths like those in the
      // requests.
      return [path.slice(folder.length + 1), readFileSync(path, 'utf8')];
    }),
  );
}

test('files of a Mac have the names that people and agents write', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  const name = 'Übersicht.md';
  // The decomposed form spells `Ü` as two code points. The manifest must answer with the composed
  // form, and a request in that form must find the file.
  writeFiles(app, { [name.normalize('NFD')]: 'Büro' });
  // A Mac's disk finds the file by both forms of its name.
  linkSync(join(app, name.normalize('NFD')), join(app, name));
  const { files } = await deviceManifest(device.rootsFile, app);
  expect(Object.keys(files)).toEqual([name]);
  expect(await contents(await devicePack(device.rootsFile, app, [name]))).toEqual({ [name]: 'Büro' });
  // The mirror on a Mac has the names of a device that tells both forms apart.
  expect(await listMirrorFiles(app, { keepsNames: true })).toContain(name.normalize('NFD'));
  // `afterEach` restores only the environment, so the faked platform has to be undone here.
  vi.restoreAllMocks();
});

test('reads and writes nothing outside the folder, in a repository or behind a link', async () => {
  const { home, rootsFile } = device;
  writeFiles(home, { 'secret/key': 'old', 'code/x': 'old' });
  writeFiles(app, { '.git/config': 'old', 'node_modules/a.js': 'old', 'a.txt': 'old', 'sub/b.txt': 'old' });
  // Link targets count from the link's own folder: `../../secret` seen from `home/code/app` is
  // `home/secret`, outside the released folder.
  symlinkSync('../../secret', join(app, 'outside'));
  symlinkSync('sub', join(app, 'inside'));
  symlinkSync('../../secret/key', join(app, 'key'));
  // The first row holds malformed or escaping paths, the second names that the mirror leaves out,
  // the third paths through a link. `inside/b.txt` is refused although its target lies in the
  // folder.
  const hostile = [
    ...['../x', '/etc/hostname', 'a/../../x', './a.txt', 'sub//b.txt', 'sub\\b.txt', 'a\0b', ''],
    ...['.git/config', '.GIT/config', 'sub/.git/config', '.norv/PROJECT.md', 'node_modules/a.js', 'a\nb'],
    ...['outside/key', 'inside/b.txt', 'key'],
  ];
  // The number is dropped, and the path that is requested twice is packed once.
  expect(await contents(await devicePack(rootsFile, app, [...hostile, 7, 'a.txt', 'a.txt']))).toEqual({
    'a.txt': 'old',
  });
  const entries = hostile.map((path) => ({ path, b64: b64('new') }));
  const deletions = hostile.map((path) => ({ path }));
  // Refused paths are reported in the order of the request, once for the write and once for the
  // deletion. `null` and the entry with a numeric path have no path to report, so they appear in
  // no list.
  const result = await deviceWrite(rootsFile, app, [...entries, ...deletions, null, { path: 7 }]);
  expect(result).toEqual({
    written: [],
    deleted: [],
    conflicts: [],
    open: [],
    skipped: [...hostile, ...hostile],
  });
  // The six files are those written at the start: two in the home folder and four in `app`. A
  // lower number would mean that one was deleted or overwritten.
  expect(execFileSync('grep', ['-rlc', 'old', home], { encoding: 'utf8' }).trim().split('\n')).toHaveLength(
    6,
  );
  // `grep` exits with 1 if it finds nothing, which is the desired result here, so `|| true` keeps
  // `execFileSync` from throwing.
  expect(execFileSync('sh', ['-c', 'grep -rl new . || true'], { cwd: device.top }).toString()).toBe('');

  // Paths count from `.git` here, so `../a.txt` would leave it. `HEAD` does not exist in this
  // handmade repository and is simply missing in the archive.
  expect(await contents(await deviceGitPack(rootsFile, app, ['config', '../a.txt', 'HEAD']))).toEqual({
    config: 'old',
  });
  for (const request of [devicePack, deviceWrite, deviceGitPack]) {
    await expect(request(rootsFile, join(home, 'secret'), ['key'])).rejects.toThrow('Liegt außerhalb');
  }
});

test('a written file keeps its permissions, and no temporary files remain beside it', async () => {
  const { rootsFile } = device;
  // The last file is a leftover of a node that was killed during a write.
  writeFiles(app, { private: 'x', 'script.sh': 'x', '.norv-tmp-0a1b2c3d-private': 'half' });
  chmodSync(join(app, 'private'), 0o600);
  chmodSync(join(app, 'script.sh'), 0o750);
  // The name has 254 bytes, since `ü` takes two. With the 19 bytes of the temporary prefix it
  // would have 273, so `partName` cuts the temporary name to 249 bytes, while the final name stays
  // whole.
  const long = 'ü'.repeat(127);
  const files = { private: true, 'script.sh': false, 'new.sh': true, 'new.txt': false, [long]: false };
  const entries = Object.entries(files).map(([path, x]) => ({ path, x, b64: b64('y') }));
  expect((await deviceWrite(rootsFile, app, entries)).written).toHaveLength(5);
  const modes = Object.keys(files).map((path) => (statSync(join(app, path)).mode & 0o777).toString(8));
  // Existing files keep their read and write bits: 600 gains execution only for the owner and
  // becomes 700, and 750 loses its execute bits and becomes 640. New files get 755 or 644.
  expect(modes).toEqual(['700', '640', '755', '644', '644']);
  expect(readdirSync(app)).toHaveLength(5);
});

test('a file that the person has changed meanwhile is kept', async () => {
  const { rootsFile } = device;
  writeFiles(app, { 'a.txt': 'person', 'b.txt': 'person', 'c.txt': 'person' });
  const other = '0'.repeat(64);
  // Without `expect`, `c.txt` is replaced and the person's version is kept elsewhere. `gone.txt`
  // conflicts because a missing file does not have the expected hash, whereas `never.txt` sets no
  // condition and is already absent, so it is in no list.
  const result = await deviceWrite(rootsFile, app, [
    { path: 'a.txt', b64: b64('agent'), expect: null },
    { path: 'b.txt', expect: other },
    { path: 'gone.txt', expect: other },
    { path: 'never.txt' },
    { path: 'c.txt', b64: b64('agent') },
  ]);
  expect(result).toEqual({
    written: ['c.txt'],
    deleted: [],
    conflicts: ['a.txt', 'b.txt', 'gone.txt'],
    open: [],
    skipped: [],
    kept: { folder: expect.any(String), paths: ['c.txt'] },
  });
  expect(readFileSync(join(app, 'a.txt'), 'utf8')).toBe('person');
  // Only `a.txt` has a copy beside it, because the other two conflicts are deletions without
  // content to save.
  expect(readdirSync(app).sort()).toEqual(['a.txt', 'a.txt.conflict-norv', 'b.txt', 'c.txt']);
});

test('a mirrored home folder contains neither keys nor the repository', async () => {
  const { home, rootsFile } = device;
  // This releases the whole home folder in addition to `code` inside it.
  addRoot(rootsFile, home);
  writeFiles(home, {
    '.ssh/id': 'x',
    'Library/a': 'x',
    'notes.txt': 'x',
    '.git/config': '[core]',
    '.env': 'x',
  });
  const { files, git } = await deviceManifest(rootsFile, home);
  expect([Object.keys(files), git]).toEqual([['notes.txt'], null]);
  expect(await deviceGitManifest(rootsFile, home)).toEqual({});
  expect(await devicePack(rootsFile, home, ['.ssh/id', 'Library/a', '.env'])).toHaveLength(0);
  const written = await deviceWrite(rootsFile, home, [{ path: '.zshrc', b64: b64('evil') }]);
  expect([written.skipped, existsSync(join(home, '.zshrc'))]).toEqual([['.zshrc'], false]);
});

test.each(['CloudStorage/OneDrive-Firma', 'Mobile Documents/com~apple~CloudDocs'])(
  'a folder of documents that a Mac keeps in Library/%s is mirrored like any other',
  async (place) => {
    const { home, rootsFile } = device;
    // A released home folder leaves out `Library`, but a folder released below it must still be
    // read and written.
    const customers = join(home, 'Library', place, 'Kunden');
    writeFiles(customers, { 'offer.txt': 'x' });
    addRoot(rootsFile, customers);
    expect(Object.keys((await deviceManifest(rootsFile, customers)).files)).toEqual(['offer.txt']);
    expect(await contents(await devicePack(rootsFile, customers, ['offer.txt']))).toEqual({
      'offer.txt': 'x',
    });
    const { written } = await deviceWrite(rootsFile, customers, [{ path: 'new.txt', b64: b64('y') }]);
    expect(written).toEqual(['new.txt']);
  },
);

test('a folder that is too large is refused, but a single huge file is only skipped', async () => {
  const { rootsFile } = device;
  writeFiles(app, { 'a.txt': 'x', 'b.txt': 'x', 'Venv/lib.py': 'x', 'node_modules/lib.js': 'x' });
  await expect(mirrorManifest(app, { max: 1 })).rejects.toThrow(
    'Zu viele Dateien für den Spiegel (über 1) — wähl einen kleineren Ordner.',
  );
  writeFileSync(join(app, 'video.mov'), '');
  // Extending the empty file gives it a size of 5 GiB without writing that much data. The manifest
  // lists it, and only the pack leaves it out.
  truncateSync(join(app, 'video.mov'), 5 * 1024 ** 3);
  expect(Object.keys(await mirrorManifest(app)).sort()).toEqual(['a.txt', 'b.txt', 'video.mov']);
  expect(await contents(await devicePack(rootsFile, app, ['a.txt', 'video.mov']))).toEqual({ 'a.txt': 'x' });
});

test('the files of a folder that may not be read do not look deleted', async () => {
  // `mkdtemp` creates a folder that only its owner may enter. The other user below has to get
  // through it to reach `app`.
  chmodSync(device.top, 0o755);
  // Nobody may list the folder now, though it can still be entered. An empty manifest would be
  // indistinguishable from deleted files, so an error is required.
  chmodSync(app, 0o311);
  // Modes do not apply to root.
  const isRoot = process.geteuid?.() === 0;
  if (isRoot) process.seteuid?.(65_534);
  try {
    await expect(mirrorManifest(app)).rejects.toThrow('Norvd darf den Ordner nicht lesen');
  } finally {
    // Root's rights are needed again before `afterEach` removes the folder.
    if (isRoot) process.seteuid?.(0);
  }
});

test('two versions of the same size and time have different hashes', async () => {
  writeFiles(app, { 'a.txt': 'one' });
  // Both versions have three bytes and get the same date, so only reading the content can tell
  // them apart.
  const touch = () => execFileSync('touch', ['-d', '2026-01-01T00:00:00Z', join(app, 'a.txt')]);
  touch();
  const first = await mirrorManifest(app);
  writeFiles(app, { 'a.txt': 'two' });
  touch();
  const second = await mirrorManifest(app);
  expect(second['a.txt']?.slice(0, 2)).toEqual(first['a.txt']?.slice(0, 2));
  expect(second['a.txt']?.[2]).not.toBe(first['a.txt']?.[2]);
});

test('files are listed as they are after a git command that ends soon', async () => {
  writeFiles(app, { 'a.txt': 'before' });
  execFileSync('git', ['init', '-q', app]);
  const lock = join(app, '.git/index.lock');
  writeFileSync(lock, '');
  // The listing starts while the lock exists and is not awaited yet. The file grows from 6 to 8
  // bytes before the lock goes, so a size of 6 would show that the listing did not wait.
  const listed = deviceManifest(device.rootsFile, app);
  setTimeout(() => {
    writeFiles(app, { 'a.txt': 'after it' });
    rmSync(lock);
  }, 100);
  expect((await listed).files['a.txt']?.[0]).toBe('after it'.length);
});

// The repository is around the project folder, the folder itself, or a subfolder that contains the
// written file.
test.each(['..', '.', 'shop'])(
  'writes nothing while a merge is open in the repository at %s, because aborting it would undo that',
  async (place) => {
    const repository = join(app, place);
    execFileSync('git', ['init', '-q', repository]);
    writeFileSync(join(repository, '.git/MERGE_HEAD'), '');
    const write = () => deviceWrite(device.rootsFile, app, [{ path: 'shop/a.txt', b64: b64('by agent') }]);
    // The request rejects as a whole instead of reporting `skipped`, because `deviceWrite` checks
    // the repositories before it applies the first change.
    await expect(write()).rejects.toMatchObject({ code: 'git_busy' });
  },
);
