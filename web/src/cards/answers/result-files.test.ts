/*
 * Checks which files remain: the attached Liste.xlsx drops out, Notiz.txt stays because it isn't
 * attached, and both Mahnung.pdf stay because their shared name is ambiguous.
 */
import { expect, test } from 'vitest';
import { filesToList } from './result-files.ts';

test('files of the same name in several folders are listed although one of them is attached', () => {
  const file = (path: string) => ({ name: path, path });
  const letters = ['Huth/Mahnung.pdf', 'Krause/Mahnung.pdf'].map(file);
  const files = [file('outputs/Liste.xlsx'), ...letters, file('Notiz.txt')];
  const attachments = [{ name: 'Liste.xlsx' }, { name: 'Mahnung.pdf' }];
  expect(filesToList(files, attachments)).toEqual([...letters, file('Notiz.txt')]);
});
