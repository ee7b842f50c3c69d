/*
 * Checks the macOS folder dialog with a fake in place of the program runner, so that no window
 * opens.
 */
import { expect, test } from 'vitest';
import { macFolderDialog } from './mac-dialog.ts';

test('opens the folder dialog on a Mac', async () => {
  const calls: unknown[] = [];
  const choose = macFolderDialog('darwin', async (...call) => {
    calls.push(call);
    // The first output loses its line break and final slash. The second is empty after trimming
    // and becomes null, like a cancelled dialog.
    return calls.length === 1 ? '/Users/olga/Fotos 2026/\n' : '\n';
  });
  expect([await choose?.(), await choose?.()]).toEqual(['/Users/olga/Fotos 2026', null]);
  expect(calls[0]).toEqual([
    'osascript',
    ['-e', 'POSIX path of (choose folder with prompt "Ordner für das Norvd-Projekt wählen")'],
    300_000,
  ]);
  const cancelled = macFolderDialog('darwin', () => Promise.reject(new Error('User canceled. (-128)')));
  expect(await cancelled?.()).toBeNull();
  expect(macFolderDialog('linux')).toBeNull();
});
