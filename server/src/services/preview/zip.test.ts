/*
 * Checks how ZIP archives are listed, unpacked and refused. Most tests share one small packed
 * archive and break it by overwriting a single field of a header. Refusals are compared by code
 * and message together, so an archive that fails for the wrong reason is noticed. The last test
 * goes through the whole preview and checks its limits.
 */
import { expect, test } from 'vitest';
import { renderPreview } from './render.ts';
import { pack, patch } from './testing.ts';
import { readZipEntries, readZipFile, readZipPrefix, ZipError } from './zip.ts';

const MIB = 1024 * 1024;
const TEXT = 'Straße '.repeat(1000);
/**
 * Sizes in a ZIP count bytes. The ß takes two in UTF-8, so 7,000 characters make 8,000 bytes.
 */
const TEXT_BYTES = Buffer.byteLength(TEXT);
const archive = pack({ 'größe.txt': TEXT, 'b.bin': 'xy', 'ordner/': '' });

/**
 * Rethrows other errors, so that a read outside the buffer can't pass as a refusal.
 */
function failureOf(work: () => unknown): string {
  try {
    work();
  } catch (error) {
    if (error instanceof ZipError) return `${error.code}: ${error.message}`;
    throw error;
  }
  throw new Error('Nothing was thrown');
}

test('lists and unpacks members, also in an archive with the longest possible comment', () => {
  // With 65,535 bytes behind it, the end record starts at the very first position that is
  // searched.
  const entries = readZipEntries(Buffer.concat([archive, Buffer.alloc(65_535, 'x')]));
  expect(entries.map(({ path, size, dir }) => [path, size, dir])).toEqual([
    ['größe.txt', TEXT_BYTES, false],
    ['b.bin', 2, false],
    ['ordner/', 0, true],
  ]);
  // Offsets count from the start of the archive, so these entries also fit the one without the
  // comment.
  expect(entries.slice(0, 2).map((entry) => readZipFile(archive, entry, TEXT_BYTES).toString())).toEqual([
    TEXT,
    'xy',
  ]);
});

test.each<[string, Buffer]>([
  ['a Mac', Buffer.from('Größe über 8.txt')],
  ['Windows', Buffer.from('Gr\x94\xe1e \x81ber 8.txt', 'latin1')],
])('reads umlauts in a name that %s has packed without declaring its encoding', (_, name) => {
  // The placeholder is as long as the real name in bytes, so replacing it shifts nothing.
  const packed = pack({ ['x'.repeat(name.length)]: '' });
  // The end record is the last 22 bytes and holds the directory's offset at byte 16, hence 6 from
  // the end.
  const directory = packed.readUInt32LE(packed.length - 6);
  // Clears the flags, among them the one that declares UTF-8.
  packed.writeUInt16LE(0, directory + 8);
  packed.set(name, directory + 46);
  expect(readZipEntries(packed)[0]?.path).toBe('Größe über 8.txt');
});

// Cutting 23 bytes removes the end record and one byte more. With a count of 4, the reader looks
// for a fourth header behind the three real ones.
test.each<[string, Buffer, string]>([
  ['is empty', Buffer.alloc(0), 'invalid: Kein ZIP (Verzeichnis fehlt)'],
  ['is cut', archive.subarray(0, -23), 'invalid: Kein ZIP (Verzeichnis fehlt)'],
  ['is ZIP64', patch(archive, 'end', 10, 0xffff), 'unsupported: ZIP64 wird nicht unterstützt'],
  ['has a ZIP64 size', patch(archive, 1, 24, 0xffffffff), 'unsupported: ZIP64 wird nicht unterstützt'],
  ['has many entries', patch(archive, 'end', 10, 20_001), 'too-large: Zu viele Einträge (20001)'],
  ['counts too many', patch(archive, 'end', 10, 4), 'invalid: Verzeichnis beschädigt'],
  ['points behind itself', patch(archive, 'end', 16, 99_999_999), 'invalid: Verzeichnis außerhalb der Datei'],
])('refuses an archive that %s', (_, broken, failure) => {
  expect(failureOf(() => readZipEntries(broken))).toBe(failure);
});

// The numbers are the member's index, a byte offset in its directory header, and the new value: 10
// is the method, 20 the packed size, 24 the unpacked size and 42 the position of the local header.
test.each<[string, number, number, number, string]>([
  ['declares more than the limit', 0, 24, MIB + 1, 'too-large: größe.txt: entpackt zu groß'],
  ['unpacks to more than it declares', 0, 24, 10, 'too-large: größe.txt: entpackt zu groß'],
  ['is damaged', 0, 20, 9, 'invalid: größe.txt: nicht lesbar'],
  ['has no header', 1, 42, 3, 'invalid: b.bin: Kopf fehlt'],
  ['is shorter than declared', 1, 24, 3, 'invalid: b.bin: abgeschnitten'],
  ['uses another method', 1, 10, 99, 'unsupported: b.bin: Kompression 99 nicht unterstützt'],
])('refuses a member that %s', (_, member, offset, value, failure) => {
  const broken = patch(archive, member, offset, value);
  const entry = readZipEntries(broken)[member];
  expect(failureOf(() => entry && readZipFile(broken, entry, MIB))).toBe(failure);
});

test('reads the beginning of a member that is much larger than the limit', () => {
  // This packs so well that the input must be halved about five times (30 MiB to roughly 0.94)
  // before the output fits.
  const large = pack({ 'a.xml': Buffer.alloc(30 * MIB, 'abc') });
  const [entry] = readZipEntries(large);
  const { data, cut } = readZipPrefix(large, entry!, MIB);
  expect(cut).toBe(true);
  expect(data.length).toBeGreaterThan(MIB / 4);
  expect(data.equals(Buffer.alloc(data.length, 'abc'))).toBe(true);
});

test('the preview of an archive counts all files and lists the first 2,000 entries', async () => {
  // Each path has over 600 characters and is cut to 512. The folder comes first and takes one of
  // the 2,000 places, but adds nothing to the count or the total of 2000 × 3 bytes.
  const names = Array.from({ length: 2000 }, (_, index) => `${'tief/'.repeat(120)}${index}`);
  const parts = Object.fromEntries(['ordner/', ...names].map((name) => [name, 'abc']));
  const preview = await renderPreview('Archiv.ZIP', pack(parts));
  expect(preview).toMatchObject({ kind: 'zip', count: 2000, totalSize: 6000, truncated: true });
  expect(preview).toHaveProperty('entries.length', 2000);
  expect(preview).toHaveProperty('entries.1.path', `${names[0]?.slice(0, 512)}…`);
});
