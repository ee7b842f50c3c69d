import { mkdirSync, mkdtempSync, openSync, readdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { copyWorkFiles } from './work-files.ts';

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

  for (const [paths, left] of [
    [['way', 'way/planted'], ['way']],
    [['way/planted', 'way'], ['way']],
  ] as const) {
    const list = paths.map((path) => Buffer.from(path));
    expect(await copyWorkFiles({ openWorkFile }, list, 0, join(base, 'copy'))).toBe(2);
    expect(readdirSync(join(base, 'host'))).toEqual([]);
    expect(readdirSync(join(base, 'copy'))).toEqual(left);
    expect(readdirSync(join(base, 'copy/way'))).toEqual(['planted']);
    rmSync(join(base, 'copy/way'), { recursive: true });
  }
  expect(await copyWorkFiles({ openWorkFile }, [Buffer.from('way')], 0, join(base, 'copy'))).toBe(1);
  expect(readlinkSync(join(base, 'copy/way'))).toBe(join(base, 'host'));
});
