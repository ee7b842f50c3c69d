/*
 * Checks text cleaning, the hyperlink filter, the ZIP writer and the package checker, from single
 * strings up to a whole package. Strings and links are compared with literal results, and archives
 * are read back by the real `unzip`. The checker first gets a small sound package and then copies
 * of it with one part changed, to show that it notices each fault. Tests that need `unzip` or
 * `xmllint` are skipped where the program is missing.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { hasPrograms } from '../../../../../test/programs.ts';
import { linkTarget } from './link.ts';
import { CORE_CONTENT_TYPE, contentTypes, core, FIXED_DATE, REL, rel, rels, rootRels, xml } from './parts.ts';
import { checkPackage } from './testing.ts';
import { clean, esc, short } from './text.ts';
import { zipFiles, zipFilesAsync } from './zip.ts';

describe('text', () => {
  test('`clean` removes only characters that XML forbids', () => {
    // The letter `b` separates two surrogate halves, so both count as unpaired and go, while the
    // real pair in the emoji stays.
    expect(clean('a\0\b\v\f\x1f\ufffe\uffff\ud83db\ude00\t\n\r\x7f\x9f😀')).toBe('ab\t\n\r\x7f\x9f😀');
    // Both halves go in the same pass as the NUL. Removing only the NUL would join them into an
    // emoji.
    expect(clean('\ud83d\0\ude00')).toBe('');
  });

  test('`short` counts characters after cleaning and never leaves half a surrogate pair', () => {
    expect(short(`\0${'a'.repeat(300)}`)).toBe('a'.repeat(255));
    // The emoji takes two code units, so the text has 256. The cut at 255 leaves its first half,
    // which the second `clean` removes, and 254 remain.
    expect(short(`${'a'.repeat(254)}😀`)).toBe('a'.repeat(254));
  });

  test('`esc` escapes markup but no apostrophe', () => {
    // The `&amp;` in the input is escaped again, which is why `esc` may run only once on a text.
    expect(esc(`<&>"'\0&amp;`)).toBe(`&lt;&amp;&gt;&quot;'&amp;amp;`);
  });
});

describe('linkTarget', () => {
  // `%62` decodes to `b`, so the field counts as `body`, but the returned link keeps the encoded
  // spelling.
  test.each([
    ['https://EXAMPLE.org', 'https://example.org/'],
    ['https:\\\\example.org\\a b?x=1&y=2', 'https://example.org/a%20b?x=1&y=2'],
    ['https://bücher.example/', 'https://xn--bcher-kva.example/'],
    ['https://[::1]:8443/', 'https://[::1]:8443/'],
    ['mailto:ada@example.org?Subject=Hallo&%62ody=Text', 'mailto:ada@example.org?Subject=Hallo&%62ody=Text'],
  ])('normalises %s', (raw, target) => expect(linkTarget(raw)).toBe(target));

  // The mail cases hide a second recipient or field behind encoding: `%42cc` is read as `Bcc`, and
  // `%3F` becomes a question mark before the address is matched. `%E4` is not valid UTF-8, so
  // decoding throws and the link is refused.
  test.each([
    '/relative',
    'https://ada@example.org/',
    'https://:secret@example.org/',
    'https://a_b.example/',
    'javascript:alert(1)',
    'file:///etc/passwd',
    'data:text/html,a',
    'sip:ada@example.org',
    'mailto:ada@example.org?subject=a&%42cc=eve@example.org',
    'mailto:ada@example.org,eve@example.org',
    'mailto:ada@example.org%3Fbcc=eve',
    'mailto:ada@example.org%0D%0Aeve',
    'mailto:ada@example.org#&bcc=eve@example.org',
    'mailto:%E4@example.org',
    'mailto:',
  ])('refuses %s', (raw) => expect(linkTarget(raw, { http: true })).toBeUndefined());

  test('allows http only on request', () => {
    expect(linkTarget('http://example.org/')).toBeUndefined();
    expect(linkTarget('http://example.org/', { http: true })).toBe('http://example.org/');
  });

  test('limits the length of the normalised form', () => {
    const longest = 'https://example.org/'.padEnd(2048, 'a');
    expect(linkTarget(longest)).toBe(longest);
    // The raw text still has 2048 characters, but `ä` becomes `%C3%A4`, which makes the normalised
    // form 2053 long.
    expect(linkTarget(`${longest.slice(0, -1)}ä`)).toBeUndefined();
  });
});

describe('zipFiles', () => {
  // The names are deliberately unsorted. The repeated text shrinks when deflated, whereas the
  // empty and the random entry do not and must be stored.
  const files = [
    { name: 'z/Übersicht 😀.txt', data: Buffer.from('Grüße '.repeat(500)) },
    { name: 'leer', data: new Uint8Array() },
    { name: 'a.bin', data: randomBytes(4000) },
  ];

  test.runIf(hasPrograms('unzip'))('unzip restores order, names, date and content', () => {
    const cwd = mkdtempSync(join(tmpdir(), 'norv-zip-'));
    onTestFinished(() => rmSync(cwd, { recursive: true, force: true }));
    // Month 11 is December. The seconds are even because a ZIP entry holds time in steps of two
    // seconds.
    const archive = zipFiles(files, new Date(2031, 11, 24, 18, 45, 58));
    writeFileSync(join(cwd, 'a.zip'), archive);
    const env = { PATH: process.env.PATH, LANG: 'C.UTF-8' };
    const unzip = (...args: string[]) => execFileSync('unzip', [...args, 'a.zip'], { cwd, env }).toString();

    expect(unzip('-Z', '-T').match(/(defN|stor) .*/g)).toEqual([
      'defN 20311224.184558 z/Übersicht 😀.txt',
      'stor 20311224.184558 leer',
      'stor 20311224.184558 a.bin',
    ]);
    // unzip does not need the flag for UTF-8 names, but Windows and the preview reader do.
    expect(archive.readUInt16LE(6)).toBe(0x0800);
    unzip('-q');
    for (const { name, data } of files) {
      expect(readFileSync(join(cwd, name))).toEqual(Buffer.from(data));
      // No execute bit may be set for owner, group or others.
      expect(statSync(join(cwd, name)).mode & 0o111).toBe(0);
    }
  });

  test('`zipFilesAsync` gives the same archive without blocking the event loop', async () => {
    const large = [...files, { name: 'groß.txt', data: Buffer.from(randomBytes(1_000_000).toString('hex')) }];
    let hasTurned = false;
    // This callback runs only if the event loop turns before the archive is ready. Work done in
    // one synchronous stretch would leave the flag false.
    setImmediate(() => {
      hasTurned = true;
    });
    const archive = await zipFilesAsync(large, FIXED_DATE);
    expect(hasTurned).toBe(true);
    expect(archive.equals(zipFiles(large, FIXED_DATE))).toBe(true);
  });

  test('throws for more entries than the format can count', () => {
    // The entry count is a 16-bit field, so 65,535 is the most it can hold.
    expect(() => zipFiles(Array(65_536).fill(files[1]))).toThrow(RangeError);
  });
});

describe.runIf(hasPrograms('xmllint'))('checkPackage', () => {
  // The first three keys must keep this order, because `checkPackage` compares it and
  // `Object.entries` preserves it.
  const sound = {
    '[Content_Types].xml': contentTypes([
      { name: 'docProps/core.xml', contentType: CORE_CONTENT_TYPE },
      { name: 'a/main.xml', contentType: 'text/main+xml' },
    ]),
    '_rels/.rels': rootRels('a/main.xml'),
    'docProps/core.xml': core('', 'A & B'),
    'a/main.xml': `<w:rPr xmlns:w="urn:w" xmlns:r="${REL}" r:id="one"><w:b/><w:i/></w:rPr>`,
    'a/_rels/main.xml.rels': rels(rel('one', 'hyperlink', 'https://example.org/', true)),
  };
  const pack = (parts: Record<string, string>) =>
    zipFiles(Object.entries(parts).map(([name, markup]) => ({ name, data: xml(markup) })));

  test('accepts the shared frame', () => {
    expect(checkPackage(pack(sound)).get('docProps/core.xml')).toContain(
      '<dc:title></dc:title><dc:creator>A &amp; B</dc:creator><dc:language>de-DE</dc:language>',
    );
  });

  // The first value must occur in the error message. The doubled relationship points to the
  // existing `main.xml`, so the check for missing targets passes and the duplicate `Id` is what
  // fails. In the last case `i` has position 3 and the following `b` position 2, so `b` is
  // reported.
  test.each<[string, Record<string, string>]>([
    ['xmllint', { 'a/main.xml': '<w:p/>' }],
    ['content types', { 'a/other.xml': '<a/>' }],
    ['points to', { '_rels/.rels': rootRels('a/missing.xml') }],
    ['without a relationship', { 'a/_rels/main.xml.rels': rels('') }],
    ['Id of Relationship', { 'a/_rels/main.xml.rels': rels(rel('one', 'styles', 'main.xml').repeat(2)) }],
    ['out of order', { 'a/main.xml': '<w:rPr xmlns:w="urn:w"><w:i/><w:b/></w:rPr>' }],
  ])('reports the fault "%s"', (message, changed) => {
    // A replaced part keeps its place and a new one is appended, so the check of the first three
    // names still passes.
    expect(() => checkPackage(pack({ ...sound, ...changed }))).toThrow(message);
  });
});
