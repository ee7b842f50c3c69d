/*
 * Runs packing, unpacking and clean-up against real folders and the real `tar`. Each test builds
 * its files below a fresh `top`, which also holds the staging root, so that a file that escapes
 * the synced folder would land where the test can look. The first two tests run once per root
 * form, since a path and an anchored folder take different branches.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { answerUnpack, clearStaging, listFolder, packSafely, unpackSafely } from './index.ts';

let top: string;
let stagingRoot: string;
beforeEach(() => {
  // Resolve the temporary folder, which lies behind a link on some systems, because `top` itself
  // serves as an anchor.
  top = realpathSync(mkdtempSync(join(tmpdir(), 'norv-safe-')));
  stagingRoot = join(top, 'staging');
});
afterEach(() => rmSync(top, { recursive: true, force: true }));

function write(path: string, content = path): void {
  mkdirSync(dirname(join(top, path)), { recursive: true });
  writeFileSync(join(top, path), content);
}

/** The same folder in both forms: as a path, like on the hub, and below an anchor, like on a node. */
const roots = [() => join(top, 'a/work'), () => ({ anchor: top, rel: ['a', 'work'] })];

test.each(roots)('only regular files inside the folder are packed', async (rootOf) => {
  const root = rootOf();
  write('secret/key');
  write('a/work/-C..');
  write('a/work/sub/file');
  symlinkSync(join(top, 'secret/key'), join(top, 'a/work/link'));
  symlinkSync(join(top, 'secret'), join(top, 'a/work/folder'));
  // `-C..` would be an option if tar read it as an argument. The second `sub/file` is skipped
  // because its copy already exists, and the last three names contain an empty part.
  const names = [
    '-C..',
    'sub/file',
    'sub/file',
    'sub',
    'link',
    'folder/key',
    '../../secret/key',
    'a//b',
    '/a',
    '',
  ];

  const packed = await packSafely(root, names, stagingRoot);
  expect(Object.keys(packed.files)).toEqual(['-C..', 'sub/file']);
  expect(Object.keys((await listFolder(root)).files).sort()).toEqual(['-C..', 'sub/file']);
  const { placed } = await unpackSafely(join(top, 'target'), packed.archive, { stagingRoot });
  expect(placed.map(({ name }) => name).sort()).toEqual(['-C..', 'sub/file']);
  expect(readdirSync(stagingRoot)).toEqual([]);
});

test.each(roots)('a hostile archive writes nothing outside the folder', async (rootOf) => {
  write('x/good');
  write('x/folder/evil');
  symlinkSync('/etc/passwd', join(top, 'x/link'));
  linkSync(join(top, 'x/good'), join(top, 'x/hard'));
  const archive = execFileSync('tar', ['-czf', '-', 'good', 'hard', 'link', 'folder/evil'], {
    cwd: join(top, 'x'),
  });
  write('a/work/old');
  write('outside/old');
  // An agent has replaced a folder with a link.
  symlinkSync(join(top, 'outside'), join(top, 'a/work/folder'));

  const wanted = ['good', 'hard', 'link', 'folder/evil', '../up', 'missing'];
  const toDelete = ['folder/old', 'gone', '../../outside/old', 'old'];
  const result = await unpackSafely(rootOf(), archive, { stagingRoot, wanted, toDelete });
  // Tar has extracted "good" and "hard" as one file with two names.
  expect(result.placed).toEqual([]);
  // `link` is no regular file, and `folder/evil` is one but would have to pass through the link in
  // the target folder.
  expect(result.rejected).toEqual(wanted);
  // `gone` is not listed, because a file that is already missing counts as deleted.
  expect(result.kept).toEqual(['folder/old', '../../outside/old']);
  expect(readdirSync(join(top, 'outside'))).toEqual(['old']);
  expect(existsSync(join(top, 'a/work/old'))).toBe(false);

  // `-P` keeps the `../` in the stored name, which tar then refuses to extract.
  const climbing = execFileSync('tar', ['-czPf', '-', '../x/good'], { cwd: join(top, 'x') });
  write('a/work/old');
  await expect(unpackSafely(rootOf(), climbing, { stagingRoot, toDelete: ['old'] })).rejects.toThrow('tar: ');
  // Unpacking comes before deleting, so a refused archive costs no file.
  expect(existsSync(join(top, 'a/work/old'))).toBe(true);
  expect(readdirSync(stagingRoot)).toEqual([]);
});

test('a node keeps a file that has changed since the hub listed the files', async () => {
  write('a/work/changed', 'new work');
  write('a/work/same', 'old');
  write('x/changed', 'from the hub');
  write('x/same', 'from the hub');
  const archive = execFileSync('tar', ['-czf', '-', 'changed', 'same'], { cwd: join(top, 'x') });
  const root = join(top, 'a/work');
  const { files } = await listFolder(root);
  // The hub claims 3 bytes at second 5, but `new work` has 8 bytes, so the entries differ. `same`
  // keeps its real entry and may be replaced.
  const expected = { ...files, changed: [3, 5] as const };
  const request = { archive, files: ['changed', 'same'], toDelete: ['changed'], expect: expected };
  expect(await answerUnpack(root, request, stagingRoot)).toMatchObject({
    rejected: ['changed'],
    kept: ['changed'],
  });
  expect(readFileSync(join(root, 'changed'), 'utf8')).toBe('new work');
  expect(readFileSync(join(root, 'same'), 'utf8')).toBe('from the hub');
});

test('leftovers of interrupted transfers are removed, but not a transfer that begins meanwhile', async () => {
  write('staging/p-old/sub/file');
  // An ordinary user cannot empty folders without write permission, so the clean-up has to restore
  // it and try again.
  execFileSync('chmod', ['-R', 'a-w', join(top, 'staging/p-old')]);
  // Not awaited yet: the names are read before the call returns, so `p-new` is not among them.
  const cleared = clearStaging(stagingRoot);
  mkdirSync(join(stagingRoot, 'p-new'));
  await cleared;
  expect(readdirSync(stagingRoot)).toEqual(['p-new']);
  await clearStaging(join(top, 'missing'));
});
