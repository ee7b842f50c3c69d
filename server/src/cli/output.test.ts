/*
 * Checks how `table` fits its elastic column to the terminal's width, by capturing what it writes
 * to a faked standard output.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { table } from './output.ts';

/**
 * Prints a table with this name and returns its lines. `columns` is the width of the terminal; undefined simulates a
 * file.
 */
function printed(name: string, columns?: number): string[] {
  const { stdout } = process;
  const before = { isTTY: stdout.isTTY, columns: stdout.columns };
  const write = vi.spyOn(stdout, 'write').mockReturnValue(true);
  onTestFinished(() => void Object.assign(stdout, before));
  Object.assign(stdout, { isTTY: columns !== undefined, columns });
  table(['ID', 'NAME', 'STATUS'], [['dev_325d012ae1b64adc', name, 'aktiv']], 1);
  // Each call holds one string, so joining the calls gives the whole output. Read it before
  // `mockRestore`, which also clears the recorded calls.
  const text = write.mock.calls.join('');
  write.mockRestore();
  return text.split('\n');
}

test('a table shortens names to fit the terminal, but not in a file', () => {
  const name = 'MacBook Pro von Annemarie';
  // The full row needs 20 + 25 + 6 columns plus two gaps of 2, so 55. The excess of 5 leaves 20
  // for the name: 19 characters and the ellipsis.
  expect(printed(name, 50)).toEqual([
    'ID                    NAME                  STATUS',
    'dev_325d012ae1b64adc  MacBook Pro von Ann…  aktiv ',
    '',
  ]);
  expect(printed(name)[1]).toContain(name);
  expect(printed('Handy', 50)[1]).toBe('dev_325d012ae1b64adc  Handy  aktiv ');
});
