/*
 * These tests check which host folders visibleFolders lists for a computer and how ensure reacts
 * when those folders change. They use real files and links in a temporary shop folder, while
 * Docker is a test double that can be hooked and inspected. The first test looks only at the list;
 * the others go through ensure and then compare the containers that result.
 */
import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { takeOverComputer } from './control/takeover.ts';
import { MountSourceError } from './errors.ts';
import { readyManager } from './manager/testing.ts';
import type { ComputerConfig } from './manager/types.ts';
import { visibleFolders } from './visible-folders.ts';

/** A manager whose computers show one own folder, with the given files and the given parts that only people change. */
async function scene(files: string[], parts: string[]) {
  // The config's callbacks read this object at each call, because the shop's path is known only
  // after readyManager has returned its root.
  const facts: { shop: string; parts: string[] } = { shop: '', parts };
  const config: Partial<ComputerConfig> = {
    extraFolders: () => [facts.shop],
    personParts: (folder) => facts.parts.map((part) => join(folder, part)),
  };
  const made = await readyManager(config);
  facts.shop = join(made.root, 'shop');
  mkdirSync(facts.shop);
  const put = (file: string) => {
    mkdirSync(dirname(join(facts.shop, file)), { recursive: true });
    writeFileSync(join(facts.shop, file), '');
  };
  for (const file of files) put(file);
  // The shop itself leaves an empty string after the slice and appears as '.', so the test can
  // tell it from its parts.
  const shown = () =>
    visibleFolders(made.manager, 'ada.usr_mia')
      .filter(({ folder }) => folder.startsWith(facts.shop))
      .map(({ folder, access }) => `${folder.slice(facts.shop.length + 1) || '.'}: ${access}`);
  return { ...made, facts, put, shown };
}

test('the parts that only people change are read-only, and no folder around them can be moved away', async () => {
  const files = ['.git/config', 'libs/core/.git', 'libs/core/src/a.ts', '.husky/_/h'];
  const parts = ['.git', '.husky/_', '.norv', 'libs/core/.git', 'link/x'];
  const { shown, facts, root } = await scene(files, parts);
  symlinkSync(root, join(facts.shop, '.norv'));
  symlinkSync(root, join(facts.shop, 'link'));
  // With this folder, link/x exists when followed through the link, so the part is left out for
  // lying behind a link and not for being absent.
  mkdirSync(join(root, 'x'));
  // Walking up from libs/core/.git adds libs/core and libs as writable rows, and .husky/_ adds
  // .husky. The top-level .git adds none, since its parent is the shop.
  expect(shown()).toEqual([
    ...['.: write', '.husky: write', 'libs: write', 'libs/core: write'],
    ...['.git: read', '.husky/_: read', 'libs/core/.git: read'],
  ]);
});

test('a container is removed if a part became a link while Docker mounted it', async () => {
  const { manager, docker, facts, root } = await scene(['.git/config'], ['.git']);
  docker.before(/^run/, () => {
    rmSync(join(facts.shop, '.git'), { recursive: true });
    symlinkSync(root, join(facts.shop, '.git'));
  });
  await expect(manager.ensure('ada.usr_mia')).rejects.toThrow(MountSourceError);
  expect(docker.containers.size).toBe(0);
});

test('a new repository in a mounted folder renews the container even while a person has control', async () => {
  const { manager, docker, put, facts } = await scene(['a.txt'], ['.git']);
  await manager.ensure('ada.usr_mia');
  takeOverComputer(manager, 'ada.usr_mia', 'usr_mia');
  const first = docker.container('norv-ada.usr_mia');
  put('b.txt');
  await manager.ensure('ada.usr_mia');
  expect(docker.container('norv-ada.usr_mia')).toBe(first);

  // The part was skipped while it did not exist. Now it gets a row of its own, so the mounts
  // differ and the container must be replaced.
  put('.git/config');
  await manager.ensure('ada.usr_mia');
  const second = docker.container('norv-ada.usr_mia');
  expect(second.mounts.filter((mount) => mount.includes('/.git:'))).toEqual([expect.stringMatching(/:ro$/)]);

  // The mount of a replaced part is lost, although the arguments for it are the same.
  put('.git/HEAD');
  await manager.ensure('ada.usr_mia');
  expect(docker.container('norv-ada.usr_mia')).toBe(second);
  renameSync(join(facts.shop, '.git'), join(facts.shop, 'alt'));
  put('.git/config');
  await manager.ensure('ada.usr_mia');
  expect(docker.container('norv-ada.usr_mia')).not.toBe(second);
});
