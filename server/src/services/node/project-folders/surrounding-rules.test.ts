import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ignoredElsewhere } from './surrounding-rules.ts';

test.each([
  [['a.txt'], []],
  [['a.txt', 'dist/b.js'], ['dist/b.js']],
  [['shop/a.txt'], []],
  [['shop/:odd', 'shop/a.txt'], ['shop/:odd']],
  [['shop/keys/deep/a.txt', 'shop/theme/a.txt'], ['shop/keys/deep/a.txt']],
])('of %j, the repositories around and inside a folder ignore %j', async (paths, ignored) => {
  const top = mkdtempSync(join(tmpdir(), 'norv-rules-'));
  onTestFinished(() => rmSync(top, { recursive: true }));
  for (const [repository, rules] of [
    [top, 'dist\n'],
    [join(top, 'app/shop'), ':odd\nkeys\n'],
    [join(top, 'app/shop/keys'), ''],
    [join(top, 'app/shop/keys/deep'), ''],
    [join(top, 'app/shop/theme'), ''],
  ] as const) {
    execFileSync('git', ['init', '-q', repository]);
    writeFileSync(join(repository, '.gitignore'), rules);
  }
  expect(await ignoredElsewhere(join(top, 'app'), paths)).toEqual(ignored);
});
