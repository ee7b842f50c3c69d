/*
 * Checks both ways of copying work files, with real files in temporary folders. The first test
 * passes its own `openWorkFile`, which reports a link and a file below the same path. The second
 * copies a prepared tree and then tries source paths that must be refused.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { hostileFolder } from '../../../../test/fakes/hostile-folder.ts';
import { copyWorkFiles, copyWorkTree } from './work-files.ts';

test('a file is never written through a link that has just replaced a folder', async () => {
  const base = mkdtempSync(join(tmpdir(), 'norv-work-'));
  onTestFinished(() => rmSync(base, { recursive: true }));
  for (const name of ['host', 'copy']) mkdirSync(join(base, name));
  writeFileSync(join(base, 'file'), 'gepflanzt');
  // A container replaces `way` between the two accesses.
  const openWorkFile = (path: Buffer) =>
    path.toString() === 'way'
      ? { link: Buffer.from(join(base, 'host')) }
      : { handle: openSync(join(base, 'file'), 'r'), size: 9, mode: 0o644 };

  // Both orders end alike. The link `way` is only queued, so `way/planted` first creates a real
  // folder, and the late link finds its name taken and is dropped. Created at once in the first
  // order, it would lead `planted` into `host`.
  for (const [paths, left] of [
    [['way', 'way/planted'], ['way']],
    [['way/planted', 'way'], ['way']],
  ] as const) {
    const list = paths.map((path) => Buffer.from(path));
    expect(await copyWorkFiles({ openWorkFile }, list, 0, join(base, 'copy'))).toBe(2);
    expect(readdirSync(join(base, 'host'))).toEqual([]);
    expect(readdirSync(join(base, 'copy'))).toEqual(left);
    expect(readdirSync(join(base, 'copy/way'))).toEqual(['planted']);
    // The name must be free again, because the call after the loop expects a link there and a link
    // can't replace a folder.
    rmSync(join(base, 'copy/way'), { recursive: true });
  }
  expect(await copyWorkFiles({ openWorkFile }, [Buffer.from('way')], 0, join(base, 'copy'))).toBe(1);
  expect(readlinkSync(join(base, 'copy/way'))).toBe(join(base, 'host'));
});

test('a copied tree has files and links, but not the targets of links', async () => {
  const { at, mount } = hostileFolder();
  mkdirSync(at('mount/tree/sub/.git'), { recursive: true });
  writeFileSync(at('mount/tree/sub/ö'), '12345');
  // Above the limit of 262,144 bytes, so this file is copied only after its folder has been
  // closed.
  writeFileSync(at('mount/tree/large'), 'x'.repeat(300_000));
  writeFileSync(at('mount/tree/run'), '', { mode: 0o755 });
  symlinkSync(at('host'), at('mount/tree/link'));
  execFileSync('mkfifo', [at('mount/tree/fifo')]);
  await copyWorkTree(mount, ['tree'], at('copy'), (name) => name === '.git');
  expect(readdirSync(at('copy')).sort()).toEqual(['large', 'link', 'run', 'sub']);
  expect(readdirSync(at('copy/sub'))).toEqual(['ö']);
  expect(readFileSync(at('copy/sub/ö'), 'utf8')).toBe('12345');
  expect(statSync(at('copy/large')).size).toBe(300_000);
  expect(readlinkSync(at('copy/link'))).toBe(at('host'));
  expect(statSync(at('copy')).mode & 0o777).toBe(0o700);
  expect(statSync(at('copy/run')).mode & 0o100).toBe(0o100);

  symlinkSync(at('host'), at('mount/out'));
  for (const rel of [['out'], ['out', 'sub'], ['a'], ['none']]) {
    await expect(
      copyWorkTree(mount, rel, at('other'), () => false),
      rel.join('/'),
    ).rejects.toThrow();
    // The target is created only while the source folder is open, so a refused source leaves
    // nothing behind.
    expect(existsSync(at('other'))).toBe(false);
  }
});
