import { expect, onTestFinished, test, vi } from 'vitest';
import { findInstallation } from '#services/installation/record.ts';
import { restoreCommand } from './index.ts';

const { askYesNo, restoreBackup } = vi.hoisted(() => ({ askYesNo: vi.fn(), restoreBackup: vi.fn() }));
vi.mock('../setup/dialog.ts', () => ({ askYesNo }));
vi.mock('./restore.ts', () => ({ restoreBackup }));

test('only a restore on a terminal asks before it rolls everything back', async () => {
  const streams = [process.stdin, process.stdout];
  const before = streams.map(({ isTTY }) => isTTY);
  onTestFinished(() => {
    for (const [i, stream] of streams.entries()) Object.assign(stream, { isTTY: before[i] });
  });
  const restores = async (command: string, isTTY: boolean, answer: boolean) => {
    for (const stream of streams) Object.assign(stream, { isTTY });
    askYesNo.mockResolvedValue(answer);
    restoreBackup.mockClear();
    const pos = [command, import.meta.filename];
    await restoreCommand(findInstallation({}), { pos, opt: new Map(), given: [] });
    return restoreBackup.mock.calls.length === 1;
  };
  expect(await restores('restore', true, false)).toBe(false);
  expect(await restores('restore', true, true)).toBe(true);
  expect(await restores('restore', false, false)).toBe(true);
  expect(await restores('import', true, false)).toBe(true);
});
