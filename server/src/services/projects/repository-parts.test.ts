/*
 * Checks the search for the parts of a repository that decide which programs git runs, mostly
 * against repositories that real git creates in a temporary folder. The tests change a repository
 * step by step and ask for its parts again after a change, so a stale remembered result would fail
 * them as well as a wrong search. Two tests also create the missing hooks folders and look at what
 * appears on disk. The last one gives texts straight to the settings parser.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createHooksFolders, repositoryParts, settingsIn } from './repository-parts.ts';
import { git } from './testing.ts';

/**
 * Git refuses by default to clone a submodule from a local path.
 */
const LOCAL = ['-c', 'protocol.file.allow=always'];

function workshop() {
  // The temporary folder may lie behind a symlink, while git records resolved paths. Without the
  // real path, the two would not match.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'norv-parts-')));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const repository = (name: string) => {
    const folder = join(root, name);
    mkdirSync(folder, { recursive: true });
    git(folder, 'init', '-q');
    // Adding a submodule or a worktree needs a commit to check out, and an empty one is enough.
    git(folder, 'commit', '-q', '--allow-empty', '-m', 'Anfang');
    return folder;
  };
  const parts = (folder: string) => repositoryParts(folder).map((path) => relative(folder, path));
  return { root, repository, parts };
}

test('finds what decides about the programs that the real git runs, and notices each change', () => {
  const { root, repository, parts } = workshop();
  const [lib, deep] = [repository('lib'), repository('deep')];
  git(lib, ...LOCAL, 'submodule', '--quiet', 'add', deep, 'deep');
  git(lib, 'commit', '-q', '-m', 'Tief');
  const shop = join(root, 'shop');
  mkdirSync(shop);
  // A missing repository counts too, because an agent must not create one through the file tools.
  expect(parts(shop)).toEqual(['.git']);
  repository('shop');
  // The name differs from the path and holds a slash, so the search has to go down to
  // `.git/modules/libs/mein` and learn the place `libs/core` from the settings there.
  git(shop, ...LOCAL, 'submodule', '--quiet', 'add', '--name', 'libs/mein', lib, 'libs/core');
  expect(parts(shop)).toEqual(['.git', 'libs/core/.git']);
  git(shop, ...LOCAL, 'submodule', '--quiet', 'update', '--init', '--recursive');
  expect(parts(shop)).toEqual(['.git', 'libs/core/.git', 'libs/core/deep/.git']);
  // A relative hooks path counts from each working folder, so this one setting yields `.husky/_`
  // and `neben/.husky/_`.
  git(shop, 'config', 'core.hooksPath', '.husky/_');
  git(shop, 'worktree', 'add', '-q', 'neben');
  const modules = ['libs/core/.git', 'libs/core/deep/.git'];
  const all = ['.git', '.husky/_', ...modules, 'neben/.git', 'neben/.husky/_'];
  expect(parts(shop)).toEqual(all);

  // A part of the repository and a linked worktree are repositories as well.
  expect(parts(join(shop, 'libs'))).toEqual(['.git', 'core/.git', 'core/deep/.git']);
  expect(parts(join(shop, 'neben'))).toEqual(['.git', '.husky/_']);
  git(shop, 'config', '--unset', 'core.hooksPath');
  expect(parts(shop)).toEqual(['.git', ...modules, 'neben/.git']);
});

test('a repository beside the entry ".git" is a part, and files that are no settings are ignored', () => {
  const { root, repository, parts } = workshop();
  const shop = repository('shop');
  git(shop, 'init', '-q', '--separate-git-dir', join(shop, 'verlauf'));
  expect(parts(shop)).toEqual(['.git', 'verlauf']);
  // The text is 22 bytes over the limit of 1,048,576, so its hooks path must not become a part.
  writeFileSync(join(shop, 'verlauf/config'), `[core]\n hooksPath = "${'x'.repeat(2 ** 20)}"`);
  expect(parts(shop)).toEqual(['.git', 'verlauf']);
  mkdirSync(join(root, 'kaputt'));
  // Without a `gitdir: ` line the file leads to no repository, but the entry itself still counts.
  writeFileSync(join(root, 'kaputt/.git'), 'nichts');
  expect(parts(join(root, 'kaputt'))).toEqual(['.git']);
});

test('settings that a repository includes are parts, and so are the hooks that they name', () => {
  const { root, repository, parts } = workshop();
  const shop = repository('shop');
  git(shop, 'config', 'include.path', '../.gitconfig');
  // The condition is not evaluated, so the file counts on whatever branch the repository is.
  git(shop, 'config', 'includeIf.onbranch:main.path', '../ci/git.inc');
  expect(parts(shop)).toEqual(['.git', '.gitconfig', 'ci/git.inc']);
  writeFileSync(join(shop, '.gitconfig'), '[core]\nhooksPath = .hooks/git');
  expect(parts(shop)).toEqual(['.git', '.gitconfig', '.hooks/git', 'ci/git.inc']);

  // An agent could create a missing folder with hooks, so it is created before.
  createHooksFolders(shop);
  expect(statSync(join(shop, '.hooks/git')).isDirectory()).toBe(true);
  expect(git(shop, 'status', '--porcelain')).toBe('?? .gitconfig');
  rmSync(join(shop, '.hooks'), { recursive: true });
  // The link leads out of the project. Following it would create a folder `git` beside `shop`.
  symlinkSync(root, join(shop, '.hooks'));
  createHooksFolders(shop);
  expect(readdirSync(root)).toEqual(['shop']);
});

test('settings that include each other or a file of the kernel hold nothing up', () => {
  const { repository, parts } = workshop();
  const shop = repository('shop');
  // Each file gets 3,000 include lines, but a file is read once per working folder. The kernel's
  // file reports no size and is never opened.
  const includes = ['a', 'b', '/proc/kmsg'].map((path) => `path = ${path}\n`.repeat(1000)).join('');
  for (const name of ['a', 'b']) writeFileSync(join(shop, name), `[include]\n${includes}`);
  git(shop, 'config', 'include.path', '../a');
  expect(parts(shop)).toEqual(['.git', 'a', 'b']);
});

test('no folder for hooks appears in the place of a submodule or worktree that is not there', () => {
  const { repository } = workshop();
  const [lib, shop] = [repository('lib'), repository('shop')];
  git(shop, ...LOCAL, 'submodule', '--quiet', 'add', lib, 'lib');
  git(join(shop, 'lib'), 'config', 'core.hooksPath', 'hooks');
  git(shop, 'submodule', '--quiet', 'deinit', '-f', 'lib');
  git(shop, 'config', 'core.hooksPath', 'hooks');
  git(shop, 'worktree', 'add', '-q', 'neben');
  // Git still lists the worktree below `.git/worktrees`, so its hooks folder is known although
  // `neben` is gone.
  rmSync(join(shop, 'neben'), { recursive: true });
  createHooksFolders(shop);
  expect(readdirSync(shop).sort()).toEqual(['.git', '.gitmodules', 'hooks', 'lib']);
  expect(readdirSync(join(shop, 'lib'))).toEqual([]);
});

// A semicolon in quotes belongs to the value, a subsection such as `[core "x"]` is another
// section, and a backslash at the end of a line joins `a` and `b` to `ab`.
test.each([
  ['[core]\n\thooksPath = a b ; Hinweis', ['a b']],
  ['[CORE] HooksPath = "a;b" # x\n[core "x"]\nhooksPath = c', ['a;b']],
  ['[core]\nhooksPath = a\\\nb\nhooksPath = "q\\"\\\\"', ['ab', 'q"\\']],
  ['[user]\nhooksPath = a\n[core]\nhooksPathX = b', []],
])('reads the settings of %j', (text, values) => {
  expect(settingsIn(text, 'core', 'hookspath')).toEqual(values);
});
