/*
 * Checks `fileKind` with names and media types, including cases where the two disagree.
 */
import { expect, test } from 'vitest';
import { fileKind } from './files.ts';

test('the kind of a file follows from the first rule that matches its name or media type', () => {
  // `seite.md` is `html` because that rule comes before the one for Markdown and matches the media
  // type.
  const cases: [string, string | undefined, string | undefined][] = [
    ['Report.PDF', undefined, 'pdf'],
    ['notes.txt', undefined, 'code'],
    ['Makefile', undefined, 'code'],
    ['photo', 'image/png', 'image'],
    ['seite.md', 'text/html', 'html'],
    ['daten', 'application/ld+json', 'code'],
    ['archive.tar', undefined, undefined],
  ];
  for (const [name, type, kind] of cases) expect(fileKind(name, type), name).toBe(kind);
});
