/*
 * Tests the package reader and unpacker on real files in a temporary folder that is new for each
 * test. Most archives are built block by block with `writePackage`, so that a single header field,
 * length or padding byte can be wrong; others come from real archivers. The tests go from refusals
 * while listing, through the inspection, to unpacking, where they compare names, modes, links and
 * disk usage with what went in.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { hasPrograms } from '../../../../../test/programs.ts';
import { DEFAULT_TAR_LIMITS, extractTarGz, inspectPackage, listTarGz } from './index.ts';
import { metadataPart, paxPart, TAR_END, type TarPart, tarPart, writePackage } from './testing.ts';

let folder = '';
let file = '';
let dest = '';

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'norv-package-'));
  file = join(folder, 'package.tar.gz');
  // The parent `staging` does not exist either, so unpacking has to create both folders, and a
  // refused package must leave neither behind.
  dest = join(folder, 'staging', 'unpacked');
});
afterEach(() => rmSync(folder, { recursive: true }));

const DB: TarPart = { name: 'norv.db', content: 'db' };
const BLOCK = Buffer.alloc(512);
/**
 * Three entries are enough to reach the limit with a tiny archive. The limit for the unpacked size
 * stays at its default.
 */
const LIMITS = { ...DEFAULT_TAR_LIMITS, maxEntries: 3 };
/**
 * Builds a 12-byte size field in tar's binary form instead of octal digits. A first byte of 0x80
 * marks a positive number and 0xff a negative one; the size itself goes into the last four bytes.
 */
const binarySize = (first: number, size: number) => {
  const field = Buffer.alloc(12);
  field[0] = first;
  field.writeUInt32BE(size, 8);
  return field;
};

// `end` replaces the bytes after the parts. Raw buffers cut an entry at a chosen place:
// `tarPart(DB)` has a header of 512 bytes and 2 bytes of content, so 513 ends inside the content,
// and 514 ends where the padding begins. The record `8 =abcd` has a correct length of 8 bytes, so
// only its empty key is wrong. In the last case the size of 20 GiB is merely declared, and the 2
// bytes of the first entry push the sum over the limit.
test.each<[problem: string, parts: (TarPart | Buffer)[], end?: Buffer]>([
  ['Daten nach einem Null-Block', [DB, BLOCK, DB]],
  ['Archiv endet ohne Abschluss (zwei Null-Blöcke fehlen)', [DB], BLOCK],
  [
    'Archiv endet ohne Abschluss (zwei Null-Blöcke fehlen)',
    [tarPart(DB).subarray(0, 513)],
    BLOCK.subarray(0, 0),
  ],
  ['zu viel Füllung nach dem Archivende', [DB], Buffer.alloc(1024 + 1024 ** 2 + 1)],
  ['Daten nach dem Archivende', [DB], Buffer.concat([TAR_END, Buffer.from([1])])],
  ['Auffüllung nicht leer', [tarPart(DB).subarray(0, 514), Buffer.alloc(510, 1)]],
  ['Kopf-Prüfsumme stimmt nicht', [{ ...DB, checksum: '000001\0 ' }]],
  ['Prüfsumme ist keine Oktalzahl', [{ ...DB, checksum: '9' }]],
  ['kein ustar-Kopf', [{ ...DB, magic: 'tar' }]],
  ['negative oder ungültige Größe', [{ ...DB, size: binarySize(0xff, 2) }]],
  ['globaler PAX-Kopf nicht erlaubt', [{ flag: 'g' }]],
  ...['3', '4', '6', '7', 'S'].map((flag): [string, TarPart[]] => [
    `Eintragstyp „${flag}“ nicht erlaubt`,
    [{ name: 'x', flag }],
  ]),
  ['d/: Ordner/Link mit Daten', [paxPart({ size: '0' }), { name: 'd/', flag: '5', size: 512 }]],
  [
    'PAX-Schlüssel „LIBARCHIVE.xattr.user.test“ nicht erlaubt',
    [paxPart({ 'LIBARCHIVE.xattr.user.test': 'x' })],
  ],
  ['PAX-Datensatz ohne Länge', [{ flag: 'x', content: '12' }]],
  ['PAX-Länge ungültig', [{ flag: 'x', content: '012 path=abc\n' }]],
  ['PAX-Datensatz abgeschnitten', [{ flag: 'x', content: '99 path=abc\n' }]],
  ['PAX-Datensatz ohne Schlüssel', [{ flag: 'x', content: '8 =abcd\n' }]],
  ['PAX-Größe ungültig', [paxPart({ size: '1e3' })]],
  ['PAX-Kopf zu groß', [{ flag: 'x', size: 64 * 1024 + 1 }]],
  ['Name länger als 4096 Bytes', [paxPart({ path: 'a'.repeat(4097) })]],
  ['Name länger als 4096 Bytes', [{ flag: 'L', size: 4098 }]],
  ['doppelter Meta-Kopf', [paxPart({ path: 'a' }), paxPart({ path: 'b' })]],
  ['Ende nach einem Meta-Kopf ohne Eintrag', [DB, { flag: 'K', content: 'x\0' }]],
  ['mehr als 3 Einträge', [DB, DB, DB, DB]],
  ['ausgepackt über 20 GB', [DB, paxPart({ size: String(20 * 1024 ** 3) }), DB]],
])('an archive is refused: %s', async (problem, parts, end) => {
  writePackage(file, parts, end);
  await expect(listTarGz(file, [], LIMITS)).rejects.toThrow(`Ungültiges Paket: ${problem}`);
});

test('damaged compression and a missing file give the same kind of error', async () => {
  await expect(listTarGz(file)).rejects.toThrow(/^Ungültiges Paket: ENOENT/);
  // The first 20 bytes contain the gzip header but not the end of the stream, so the error comes
  // from decompression and not from the tar parser.
  writeFileSync(file, gzipSync(Buffer.alloc(2048)).subarray(0, 20));
  await expect(listTarGz(file)).rejects.toThrow(/^Ungültiges Paket: unexpected end of file/);
});

test('names and sizes come from the strongest header, and a folder counts once', async () => {
  // A PAX path beats a long name from an `L` header, which beats the name and prefix in the
  // entry's own header. In the same way, the PAX size 4 beats the binary size 1, and `far/away`
  // beats `near`. The padding at the end is the longest that is accepted: one more byte is refused
  // in the table above.
  writePackage(
    file,
    [
      { name: 'a/', flag: '5' },
      { name: 'a', flag: '5' },
      { flag: 'L', content: 'long/name\0' },
      { name: 'short', prefix: 'before', flag: '\0' },
      { flag: 'L', content: 'long/name\0' },
      paxPart({ path: 'ü', size: '4', mtime: '1.5' }),
      { name: 'short', content: 'abcd', size: binarySize(0x80, 1) },
      { name: 'b', prefix: 'a', content: 'xy', size: binarySize(0x80, 2) },
      { flag: 'K', content: 'far/away\0' },
      { name: 'l', flag: '2', link: 'near' },
    ],
    Buffer.alloc(1024 + 1024 ** 2),
  );
  const { entries } = await listTarGz(file);
  expect(entries.map(({ name, type, size, linkTarget }) => [name, type, size, linkTarget])).toEqual([
    ['a/', 'd', 0, null],
    ['long/name', '-', 0, null],
    ['ü', '-', 4, null],
    ['a/b', '-', 2, null],
    ['l', 'l', 0, 'far/away'],
  ]);
});

test('the inspection reports the version that wrote the package, and links that an import would skip', async () => {
  const link = { name: 'python', flag: '2', link: '/usr/bin/python3' };
  writePackage(file, [DB, { name: 'master.key', content: 'k' }, link, metadataPart('1.2.3-beta')]);
  // The 3 bytes added to this length below are the content of `norv.db` (2) and `master.key` (1).
  // The link adds nothing.
  const metadataBytes = String(metadataPart('1.2.3-beta').content).length;
  expect(await inspectPackage(file)).toEqual({
    version: '1.2.3-beta',
    stamp: expect.stringMatching(/^\d{4}-/),
    withKey: true,
    unpackedBytes: 3 + metadataBytes,
    neededBytes: 3 + metadataBytes,
    skippedLinks: [{ name: 'python', target: '/usr/bin/python3', reason: 'absolutes Ziel' }],
  });

  // Errors from reading the archive are wrapped in a German sentence, while those from the package
  // rules appear as they are. A `BACKUP.json` of one byte more than 1 MiB is reported as missing,
  // because its content is not captured.
  const refusals: [string, (TarPart | Buffer)[]][] = [
    ['Paket ist kein gültiges tar.gz (Ungültiges Paket: kein ustar-Kopf).', [{ magic: '' }]],
    ['Pfad mit „..“ im Paket: ../x', [DB, { name: '../x' }]],
    ['Das Paket hat keine BACKUP.json — ist es mit norvd export erzeugt?', [DB]],
    [
      'Das Paket hat keine BACKUP.json — ist es mit norvd export erzeugt?',
      [DB, { name: 'BACKUP.json', content: ' '.repeat(1024 ** 2 + 1) }],
    ],
    ['BACKUP.json im Paket ist kaputt (', [DB, { name: 'BACKUP.json', content: '{' }]],
    [
      'BACKUP.json im Paket nennt keine gültige Version.',
      [DB, { name: 'BACKUP.json', content: '{"version":"1.2"}' }],
    ],
  ];
  for (const [message, parts] of refusals) {
    writePackage(file, parts);
    await expect(inspectPackage(file)).rejects.toMatchObject({
      status: 400,
      message: expect.stringContaining(message),
    });
  }
});

test.each<[problem: string, parts: (TarPart | Buffer)[]]>([
  ['Pfad mit „..“ im Paket: ../x', [{ name: '../x', content: 'x' }]],
  [
    'Eintrag unterhalb eines Links im Paket: d/l/x',
    [
      { name: 'd/', flag: '5' },
      { name: 'd/l', flag: '2', link: '../d' },
      { name: 'd/l/x', content: 'x' },
    ],
  ],
  [
    'Hardlink mit master.key ist nicht erlaubt: h',
    [
      { name: 'master.key', content: 'k' },
      { name: 'h', flag: '1', link: 'master.key' },
    ],
  ],
  ['Daten nach einem Null-Block', [BLOCK, { name: 'hidden', content: 'x' }]],
])('nothing is unpacked: %s', async (problem, parts) => {
  // `DB` comes first and is valid. Unpacking in a single pass would already have written it before
  // reaching the bad entry.
  writePackage(file, [DB, ...parts]);
  await expect(extractTarGz(file, dest)).rejects.toThrow(`Ungültiges Paket: ${problem}`);
  // Not even `staging` exists, because the first pass checks the whole list before the target
  // folder is created.
  expect(readdirSync(folder)).toEqual(['package.tar.gz']);
});

test('files get plain modes, and skipped links and repositories are not created', async () => {
  // `text` has to come before the hard link, which can only refer to a file that is already
  // unpacked. The hard link's target `./text` counts from the root of the package, but the
  // symbolic link's `../text` counts from its own folder. `shared` has the execute bit for the
  // group only, so it becomes 644, and `run.sh` loses its setuid bit.
  writePackage(file, [
    DB,
    { name: 'run.sh', mode: 0o4744, content: 'run' },
    { name: 'text', mode: 0o640, content: 'text' },
    { name: 'shared', mode: 0o674, content: 'text' },
    { name: 'master.key', mode: 0o777, content: 'key' },
    { name: 'new/folder/hard', flag: '1', link: './text' },
    { name: 'new/soft', flag: '2', link: '../text' },
    { name: 'bad', flag: '2', link: '/etc/passwd' },
    { name: '.git/config', content: '[core]' },
  ]);
  const { skippedLinks, ignoredNote } = await extractTarGz(file, dest);
  const modeOf = (name: string) => (statSync(join(dest, name)).mode & 0o7777).toString(8);
  expect(readdirSync(dest).sort()).toEqual(['master.key', 'new', 'norv.db', 'run.sh', 'shared', 'text']);
  const modes = { 'run.sh': '755', text: '644', shared: '644', 'master.key': '600', new: '755' };
  expect(Object.fromEntries(Object.keys(modes).map((name) => [name, modeOf(name)]))).toEqual(modes);
  // The same inode number proves a real link; a copy would have the same content but another
  // number.
  expect(statSync(join(dest, 'new/folder/hard')).ino).toBe(statSync(join(dest, 'text')).ino);
  expect(readlinkSync(join(dest, 'new/soft'))).toBe('../text');
  expect(skippedLinks).toEqual([{ name: 'bad', target: '/etc/passwd', reason: 'absolutes Ziel' }]);
  expect(ignoredNote).toMatch('Nicht übernommen: .git (');
});

test.runIf(process.platform === 'linux')(
  'a package that is replaced between the two passes is refused',
  async () => {
    // Random bytes do not compress, so the first pass needs many reads and the file stays open
    // long enough for the loop below to notice it.
    writePackage(file, [DB, { name: 'a', content: randomBytes(5 * 1024 ** 2) }]);
    const other = join(folder, 'other');
    writePackage(other, [DB, { name: 'b', content: 'b' }]);
    // The expectation is attached before the file is replaced, so the rejection has a handler
    // whenever it comes.
    const failed = expect(extractTarGz(file, dest)).rejects.toThrow(
      'Paket hat sich während des Entpackens geändert',
    );
    // The first pass keeps reading the file that it has opened.
    while (!isOpen(file)) await new Promise(setImmediate);
    // The second pass opens the path again and gets the other package. Its first entry is the
    // same, and the difference shows at the second one, `b` instead of `a`.
    renameSync(other, file);
    await failed;
  },
);

/**
 * Linux shows each open file of the process as a link in `/proc/self/fd`. The link holds the
 * resolved path, so `path` must not lead through a symbolic link.
 */
function isOpen(path: string): boolean {
  return readdirSync('/proc/self/fd').some((fd) => {
    try {
      return readlinkSync(`/proc/self/fd/${fd}`) === path;
    } catch {
      // A descriptor can be closed between listing and reading, as the one for the listing itself
      // is.
      return false;
    }
  });
}

describe.runIf(hasPrograms('bsdtar'))('real archivers', () => {
  // The flags keep `bsdtar` from writing metadata that the parser refuses, such as the
  // `LIBARCHIVE.xattr` keys tested above, and from storing the hole in `norv.db` in a sparse
  // format.
  test.each([
    ['tar', []],
    ['bsdtar', ['--no-xattrs', '--no-acls', '--no-fflags', '--no-mac-metadata', '--no-read-sparse']],
  ])('%s writes packages that come back as they were', async (tar, flags) => {
    const source = join(folder, 'source');
    // The path has 373 characters and its last part 120, more than the name field of a tar header
    // holds, so the archivers must use their extensions for long names.
    const long = `work/${'langer Ordner mit Umlauten äöü/'.repeat(8)}${'n'.repeat(120)}`;
    const files = { 'norv.db': 'db', 'Ü\n*?[x]': 'odd', [long]: 'long', empty: '' };
    for (const [name, content] of Object.entries(files)) {
      mkdirSync(dirname(join(source, name)), { recursive: true });
      writeFileSync(join(source, name), content);
    }
    // Extends the 2 bytes to 5 MiB with zeros, so the comparison also covers a file that is
    // unpacked mostly as a hole.
    truncateSync(join(source, 'norv.db'), 5 * 1024 ** 2);
    linkSync(join(source, long), join(source, 'work/hard'));
    symlinkSync('empty', join(source, 'soft'));

    execFileSync(
      tar,
      ['-czf', file, ...flags, '-C', source, './work', './soft', './empty', './Ü\n*?[x]', 'norv.db'],
      {
        env: { ...process.env, LC_ALL: 'C.UTF-8' },
      },
    );
    await extractTarGz(file, dest);
    for (const name of Object.keys(files)) {
      expect(readFileSync(join(dest, name)).equals(readFileSync(join(source, name)))).toBe(true);
    }
    expect(lstatSync(join(dest, 'work/hard')).ino).toBe(lstatSync(join(dest, long)).ino);
    expect(readlinkSync(join(dest, 'soft'))).toBe('empty');
  });
});

test('parts with only zeros take no space, and the file has its whole length', async () => {
  // The length is not a multiple of 4096, so the file ends with a partial block of zeros, which
  // only the final truncation can restore. `data` lies within a single block, the one that starts
  // at 1,499,136.
  const sparse = Buffer.alloc(3_000_001);
  sparse.write('data', 1_500_000);
  const files = { sparse, zeros: Buffer.alloc(100_000), text: Buffer.from('a\0b') };
  const parts = Object.entries(files).map(([name, content]) => ({ name, content }));
  writePackage(file, [DB, ...parts, metadataPart()]);
  const { unpackedBytes, neededBytes } = await inspectPackage(file);
  // The three files alone have 3,100,004 bytes, but only one block of `sparse`, the 3 bytes of
  // `text` and the small other entries need space. The zero byte inside `text` does not make a
  // hole.
  expect(unpackedBytes).toBeGreaterThan(3_100_000);
  expect(neededBytes).toBeLessThan(10_000);
  await extractTarGz(file, dest);
  for (const [name, content] of Object.entries(files)) {
    expect(readFileSync(join(dest, name)).equals(content)).toBe(true);
  }
  // `blocks` counts units of 512 bytes. The limit leaves room for more than the one data block of
  // 4096 bytes, because file systems allocate differently.
  expect(statSync(join(dest, 'sparse')).blocks * 512).toBeLessThan(20_000);
});
