/*
 * Runs three shell scripts at once through `runWhileGrowing` and checks how each of them ends.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { runWhileGrowing } from './growth.ts';

test('a program may run for longer than the limit, as long as its file grows and there is room', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-growth-'));
  const run = (name: string, script: string, hasRoom = () => true) => {
    const file = join(folder, name);
    const options = { file, limitMs: 2000, signal: new AbortController().signal, hasRoom };
    // The second `sh` becomes `$0`, so the script finds the file's path in `$1`.
    return runWhileGrowing('sh', ['-c', script, 'sh', file], options);
  };
  // The first script writes for about 4.5 s, past the limit of 2 s, but never pauses longer than
  // 0.5 s.
  const [growing, stalled, full] = await Promise.all([
    run('growing', 'for i in 1 2 3 4 5 6 7 8 9; do echo $i >> "$1"; sleep 0.5; done'),
    run('stalled', 'echo 1 > "$1"; exec sleep 60'),
    run('full', 'while :; do echo 1 >> "$1"; sleep 0.1; done', () => false),
  ]);
  expect(growing).toMatchObject({ code: 0, ended: null });
  expect(stalled).toMatchObject({ code: 1, ended: 'stalled' });
  expect(full).toMatchObject({ code: 1, ended: 'full' });
  rmSync(folder, { recursive: true });
}, 20_000);
