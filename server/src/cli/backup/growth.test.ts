import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { runWhileGrowing } from './growth.ts';

test('a program may run for longer than the limit, as long as its file grows', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-growth-'));
  const run = (name: string, script: string) => {
    const file = join(folder, name);
    const options = { file, limitMs: 2000, signal: new AbortController().signal };
    return runWhileGrowing('sh', ['-c', script, 'sh', file], options);
  };
  const [growing, stalled] = await Promise.all([
    run('growing', 'for i in 1 2 3 4 5 6 7 8 9; do echo $i >> "$1"; sleep 0.5; done'),
    run('stalled', 'echo 1 > "$1"; exec sleep 60'),
  ]);
  expect(growing).toMatchObject({ code: 0, stalled: false });
  expect(stalled).toMatchObject({ code: 1, stalled: true });
  rmSync(folder, { recursive: true });
}, 20_000);
