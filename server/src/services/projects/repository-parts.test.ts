import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { repositoryParts, settingsIn } from './repository-parts.ts';
import { git } from './testing.ts';

const LOCAL = ['-c', 'protocol.file.allow=always'];

function workshop() {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'norv-parts-')));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const repository = (name: string) => {
    const folder = join(root, name);
    mkdirSync(folder, { recursive: true });
    git(folder, 'init', '-q');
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
  git(shop, ...LOCAL, 'submodule', '--quiet', 'add', '--name', 'libs/mein', lib, 'libs/core');
  expect(parts(shop)).toEqual(['.git', 'libs/core/.git']);
  git(shop, ...LOCAL, 'submodule', '--quiet', 'update', '--init', '--recursive');
  expect(parts(shop)).toEqual(['.git', 'libs/core/.git', 'libs/core/deep/.git']);
  git(shop, 'config', 'core.hooksPath', '.husky/_');
  git(shop, 'worktree', 'add', '-q', 'neben');
  const all = ['.git', '.husky/_', 'libs/core/.git', 'libs/core/deep/.git', 'neben/.git'];
  expect(parts(shop)).toEqual(all);

  // A part of the repository and a linked worktree are repositories as well.
  expect(parts(join(shop, 'libs'))).toEqual(['.git', 'core/.git', 'core/deep/.git']);
  expect(parts(join(shop, 'neben'))).toEqual(['.git', '.husky/_']);
  git(shop, 'config', '--unset', 'core.hooksPath');
  expect(parts(shop)).toEqual(all.filter((part) => part !== '.husky/_'));
});

test('a repository beside the entry ".git" is a part, and files that are no settings are ignored', () => {
  const { root, repository, parts } = workshop();
  const shop = repository('shop');
  git(shop, 'init', '-q', '--separate-git-dir', join(shop, 'verlauf'));
  expect(parts(shop)).toEqual(['.git', 'verlauf']);
  writeFileSync(join(shop, 'verlauf/config'), `[core]\n hooksPath = "${'x'.repeat(2 ** 20)}"`);
  expect(parts(shop)).toEqual(['.git', 'verlauf']);
  mkdirSync(join(root, 'kaputt'));
  writeFileSync(join(root, 'kaputt/.git'), 'nichts');
  expect(parts(join(root, 'kaputt'))).toEqual(['.git']);
});

test.each([
  ['[core]\n\thooksPath = a b ; Hinweis', ['a b']],
  ['[CORE] HooksPath = "a;b" # x\n[core "x"]\nhooksPath = c', ['a;b']],
  ['[core]\nhooksPath = a\\\nb\nhooksPath = "q\\"\\\\"', ['ab', 'q"\\']],
  ['[user]\nhooksPath = a\n[core]\nhooksPathX = b', []],
])('reads the settings of %j', (text, values) => {
  expect(settingsIn(text, 'core', 'hookspath')).toEqual(values);
});
