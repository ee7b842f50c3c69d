/*
 * Tests the replacement of a file on a real file system: the new content and mode must arrive, and
 * the unfinished file must be gone after success and failure alike.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { replaceFile, replaceFileAsync } from './durable-file.ts';

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'norv-durable-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

it('replaces a file and its mode, whatever the umask is', () => {
  // This umask would reduce a requested 0o644 to 0o600 when a file is created. It applies to the
  // whole process, so it is restored afterwards.
  const umask = process.umask(0o077);
  onTestFinished(() => void process.umask(umask));
  const folder = newFolder();
  const path = join(folder, 'file');
  // The second round replaces a file readable by all and gives no mode, so the result must be
  // 0o600 and not the old file's mode.
  for (const [text, mode] of [
    ['readable by all', 0o644],
    ['private', undefined],
  ] as const) {
    replaceFile(path, `${path}.new`, text, mode && { mode });
    expect(readFileSync(path, 'utf8')).toBe(text);
    expect(statSync(path).mode & 0o777).toBe(mode ?? 0o600);
  }
  expect(readdirSync(folder)).toEqual(['file']);
});

it('leaves no unfinished file when the replacement fails', async () => {
  const folder = newFolder();
  const path = join(folder, 'occupied');
  // A folder with content stands at the target, and a file cannot be renamed onto it.
  mkdirSync(join(path, 'content'), { recursive: true });
  expect(() => replaceFile(path, `${path}.new`, 'text')).toThrow();
  await expect(replaceFileAsync(path, `${path}.new`, 'text')).rejects.toThrow();
  expect(readdirSync(folder)).toEqual(['occupied']);
});
