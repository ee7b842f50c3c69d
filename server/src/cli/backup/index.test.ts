/*
 * Checks when `restoreCommand` and `moveCommand` ask before they start. The dialog and the work
 * itself are mocks, so a run counts as started if its mock was called once.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { findInstallation } from '#services/installation/record.ts';
import { moveCommand, restoreCommand } from './index.ts';

/**
 * Vitest moves `vi.mock` above the imports, so the mocks its factories use must be created just as
 * early.
 */
const { askYesNo, migrate, restoreBackup } = vi.hoisted(() => ({
  askYesNo: vi.fn(),
  migrate: vi.fn(),
  restoreBackup: vi.fn(),
}));
vi.mock('../setup/dialog.ts', () => ({ askYesNo }));
vi.mock('./move.ts', () => ({ migrate }));
vi.mock('./restore.ts', () => ({ restoreBackup }));

test('a restore and a move ask on a terminal before they replace everything', async () => {
  const streams = [process.stdin, process.stdout];
  const before = streams.map(({ isTTY }) => isTTY);
  onTestFinished(() => {
    for (const [i, stream] of streams.entries()) Object.assign(stream, { isTTY: before[i] });
  });
  const runs = async (command: string, isTTY: boolean, answer: boolean) => {
    for (const stream of streams) Object.assign(stream, { isTTY });
    askYesNo.mockResolvedValue(answer);
    const [run, work] = command === 'move' ? [moveCommand, migrate] : [restoreCommand, restoreBackup];
    work.mockClear();
    // `restore` asks only if the file exists, so this test file stands in for a backup.
    const pos = [command, import.meta.filename];
    await run(findInstallation({}), { pos, opt: new Map(), given: [] });
    return work.mock.calls.length === 1;
  };
  for (const command of ['restore', 'move']) {
    expect(await runs(command, true, false)).toBe(false);
    expect(await runs(command, true, true)).toBe(true);
    // Without a terminal the prepared "no" is never asked for, and the work starts.
    expect(await runs(command, false, false)).toBe(true);
  }
  expect(await runs('import', true, false)).toBe(true);
});
