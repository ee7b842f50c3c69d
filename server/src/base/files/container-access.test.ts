/*
 * Tests the grants against the real `setfacl` and reads the resulting entries back with `getfacl`.
 * Each grant test calls `setUp` for its own temporary root, and imports the module only after
 * `PATH` points at a counting wrapper. The tests then compare the entries, the number of `setfacl`
 * calls and the logged lines. Without a Linux user that needs grants, or without `setfacl`, only
 * the platform table runs.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { hasPrograms } from '../../../../test/programs.ts';
import { needsContainerAccess } from './container-access.ts';

test.each([
  ['linux', 0, true],
  ['linux', 1000, false],
  ['darwin', 501, false],
] as const)('a daemon on %s as uid %i needs grants: %s', (platform, uid, needed) => {
  expect(needsContainerAccess(platform, uid)).toBe(needed);
});

/** A fresh copy of the module, a root with these files, and a setfacl that counts its calls. */
async function setUp(...files: string[]) {
  // The module remembers granted roots and a missing tool for its whole life, so without a reset
  // one test would change the next.
  vi.resetModules();
  const folder = mkdtempSync(join(tmpdir(), 'norv-acl-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  });
  const root = join(folder, 'root');
  // The secret lands beside the root, not in it. Any entry that appears on it shows that a grant
  // has left the root.
  for (const file of [...files, '../secret/key']) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), '');
  }
  const calls = join(folder, 'calls');
  // The script has the old `PATH` written into it. With the stubbed one, `exec setfacl` would find
  // this script again and never end.
  const counter = `#!/bin/sh\necho $# >> ${calls}\nPATH='${process.env.PATH}' exec setfacl "$@"\n`;
  writeFileSync(join(folder, 'setfacl'), counter, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  return {
    ...(await import('./container-access.ts')),
    root,
    log: vi.fn(),
    /** The number of arguments of each call. */
    calls: () => (existsSync(calls) ? readFileSync(calls, 'utf8').trim().split('\n').map(Number) : []),
    /** The entries of the containers' user. */
    acl: (path: string) =>
      execFileSync('getfacl', ['-cnpE', join(root, path)], { encoding: 'utf8' })
        .split('\n')
        .filter((line) => line.includes(':1000:')),
  };
}

/**
 * The grant asks for `rwX`, and the capital X gives the execute bit to folders but not to plain
 * files. Hence `rwx` here and `rw-` for a file.
 */
const FOLDER = ['user:1000:rwx', 'default:user:1000:rwx'];
const FILE = ['user:1000:rw-'];

describe.runIf(needsContainerAccess() && hasPrograms('setfacl'))('grants', () => {
  test('a root is granted once, without following links, and later folders inherit the access', async () => {
    const { grantContainerAccess, root, acl, calls, log } = await setUp('a/file');
    symlinkSync('../secret', join(root, 'link'));
    // Not awaited on purpose: the next call must find this pass still running and wait for it
    // instead of starting a second one.
    void grantContainerAccess([root], log);
    await grantContainerAccess([join(root, 'a'), `${root}/`], log);
    mkdirSync(join(root, 'later'));
    expect(['a', 'a/file', 'later', '../secret', '../secret/key'].map(acl)).toEqual([
      FOLDER,
      FILE,
      FOLDER,
      [],
      [],
    ]);
    expect(calls()).toHaveLength(1);

    // `root2` begins with the granted root's name but does not lie below it, so it needs a pass of
    // its own, which also creates the folder.
    await grantContainerAccess([`${root}2`], log);
    expect([acl('../root2'), log.mock.calls]).toEqual([FOLDER, []]);
  });

  test('a tree is granted at each call, and a failure is only logged', async () => {
    const { grantTree, grantTreeSync, root, acl, log } = await setUp('a/file', 'b/file');
    await grantTree(join(root, 'a'), log);
    grantTreeSync(join(root, 'b'), log);
    // Unlike `grantContainerAccess`, this does not create a missing folder, so `setfacl` fails and
    // its message reaches the log.
    grantTreeSync(join(root, 'missing'), log);
    expect(['a/file', 'b/file', ''].map(acl)).toEqual([FILE, FILE, []]);
    expect(log.mock.calls).toEqual([
      [expect.stringMatching(/^Schreibrechte .* unvollständig: setfacl: .*missing/)],
    ]);
  });

  test('single files are granted with their folders, never through a link', async () => {
    const { grantFiles, root, acl, log } = await setUp('a/b/c.txt', 'a/other');
    symlinkSync('../secret', join(root, 'link'));
    symlinkSync('../secret/key', join(root, 'key'));
    // Only the first name is granted, as its double slash is dropped. The others lead through a
    // link, contain a dot part or name a folder that does not exist, and are skipped without a log
    // line.
    await grantFiles(root, ['a//b/c.txt', 'link/key', 'key', '../secret/key', 'a/./other', 'gone/file'], log);
    expect(['a', 'a/b', 'a/b/c.txt'].map(acl)).toEqual([FOLDER, FOLDER, FILE]);
    expect([['', 'a/other', '../secret', '../secret/key'].flatMap(acl), log.mock.calls]).toEqual([[], []]);
  });

  test('450 files take three calls', async () => {
    const names = Array.from({ length: 450 }, (_, index) => `file${index}`);
    const { grantFiles, root, calls, acl } = await setUp(...names);
    await grantFiles(root, names);
    // 450 files are split into 200, 200 and 50. Each call has three more arguments: `-m`, the
    // entry and `--`.
    expect([calls(), acl('file449')]).toEqual([[203, 203, 53], FILE]);
  });

  test('a missing setfacl is reported once', async () => {
    const { grantContainerAccess, grantFiles, grantTreeSync, root, log } = await setUp('a/file');
    // The root holds no programs, so starting `setfacl` fails with ENOENT. The first failure is
    // logged, and the later calls return early.
    vi.stubEnv('PATH', root);
    await grantFiles(root, ['a/file'], log);
    await grantContainerAccess([root], log);
    grantTreeSync(root, log);
    expect(log.mock.calls).toEqual([[expect.stringContaining('setfacl fehlt (Paket „acl“)')]]);
  });
});
