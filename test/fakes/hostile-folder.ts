import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';

export const MARK = 'gehört dem Rechner';

/**
 * A folder as a container mounts it, with files of the host beside it. When the test ends, those must be as they
 * were, and no handle may be open that was not open before.
 */
export function hostileFolder() {
  const base = mkdtempSync(join(tmpdir(), 'norv-hostile-'));
  const at = (...names: string[]) => join(base, ...names);
  for (const folder of ['mount/sub', 'host/sub', 'trash']) mkdirSync(at(folder), { recursive: true });
  for (const file of ['mount/a', 'mount/sub/a']) writeFileSync(at(file), 'gehört dem Agenten');
  for (const file of ['host/a', 'host/sub/a']) writeFileSync(at(file), MARK);
  const handles = openHandles();
  onTestFinished(() => {
    const found = readdirSync(at('host'), { recursive: true }).sort();
    const marks = ['a', 'sub/a'].map((file) => readFileSync(at('host', file), 'utf8'));
    rmSync(base, { recursive: true, force: true });
    expect(found).toEqual(['a', 'sub', 'sub/a']);
    expect(marks).toEqual([MARK, MARK]);
    expect(openHandles()).toBeLessThanOrEqual(handles);
  });
  return { at, mount: at('mount'), host: at('host'), trash: at('trash') };
}

function openHandles(): number {
  return readdirSync('/proc/self/fd').length;
}
