/*
 * Runs the system's tar on real files in a temporary folder, which is new for each test, and
 * compares the manifests taken before packing and after unpacking.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { manifest, pack, sameEntry, unpack } from './index.ts';

let top: string;
beforeEach(() => {
  top = mkdtempSync(join(tmpdir(), 'norv-folders-'));
});
afterEach(() => rmSync(top, { recursive: true, force: true }));

test('packs and unpacks files with hostile names unchanged, and no other files', async () => {
  const source = join(top, 'source');
  mkdirSync(join(source, 'sub', 'node_modules'), { recursive: true });
  writeFileSync(join(top, 'outside.txt'), 'outside');
  // Leading hyphens look like options to tar, the line break would split a list that is not
  // separated by NUL, and `__proto__` needs a manifest without a prototype. Each file contains its
  // own name.
  const names = [
    '-notes.md',
    '-C..',
    '--checkpoint-action=exec=false',
    'zwei\nZeilen',
    '__proto__',
    'sub/ä.txt',
  ];
  for (const name of names) writeFileSync(join(source, name), name);
  writeFileSync(join(source, '.DS_Store'), '');
  writeFileSync(join(source, 'sub/node_modules/a.js'), '');
  symlinkSync('../outside.txt', join(source, 'link'));
  utimesSync(join(source, '-notes.md'), 1000, 1000.9);

  const before = await manifest(source);
  expect(Object.keys(before).sort()).toEqual([...names].sort());
  // The name has 9 bytes, and 1000.9 seconds are rounded down to 1000.
  expect(before['-notes.md']).toEqual([9, 1000]);

  const target = join(top, 'target');
  await unpack(target, await pack(source, Object.keys(before)));
  const after = await manifest(target);
  expect(Object.keys(after).sort()).toEqual([...names].sort());
  for (const name of names) expect(sameEntry(before[name], after[name])).toBe(true);
  // The manifest has no prototype, so `constructor` is undefined here and counts as a missing
  // entry.
  expect(sameEntry(before['-notes.md'], after.constructor as never)).toBe(false);
});

test("an empty list gives an empty archive, and a damaged archive fails with tar's message", async () => {
  // An empty list returns before tar starts, so the missing folder does not matter.
  expect(await pack(join(top, 'missing'), [])).toHaveLength(0);
  expect(await manifest(join(top, 'missing'))).toEqual({});
  await unpack(join(top, 'fresh'), Buffer.alloc(0));
  expect(readdirSync(join(top, 'fresh'))).toEqual([]);
  // Tar may exit before it has read all 5 MB. The error must still carry its message, not the
  // broken pipe.
  await expect(unpack(join(top, 'fresh'), Buffer.alloc(5_000_000, 'x'))).rejects.toThrow(/^tar: .+/);
});
