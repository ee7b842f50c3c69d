/*
 * Pins down which entry lists the package rules accept, and the exact German messages for those
 * they refuse. Small helpers build the lists in memory, so no archive is read. The lists go
 * through the exported functions, and the tests compare the errors, skipped links, ignored
 * positions and sums that come back. Positions count from 0 in the list handed in, so a leading
 * database entry shifts the others by one.
 */
import { expect, test } from 'vitest';
import {
  analyzePackage,
  checkPackageEntries,
  describeSkippedLinks,
  refusedEntries,
  summarizeEntries,
  type TarEntry,
} from './package-check.ts';

/**
 * A file counts one byte and everything else none, so expected totals can be added up by hand.
 * `more` is spread last and therefore overrides these defaults.
 */
const entry = (name: string, type = '-', more: Partial<TarEntry> = {}): TarEntry => ({
  name,
  type,
  size: type === '-' ? 1 : 0,
  linkTarget: null,
  ...more,
});
const link = (name: string, linkTarget: string) => entry(name, 'l', { linkTarget });
const hardLink = (name: string, linkTarget: string) => entry(name, 'h', { linkTarget });
const DB = entry('norv.db');
/**
 * One byte over the limit for a path segment. Used as an entry name and as a link target, since
 * both pass the same length check.
 */
const long = 'n'.repeat(256);

// Order matters in some rows. The hard link `h` precedes `f` and is refused, because a hard link
// may only name a file that came earlier. `d/l` resolves to the folder `d` and would be created,
// so `d/l/x` below it is an error.
test.each<[error: string | null, entries: TarEntry[]]>([
  [null, [entry('./', 'd'), entry('.', 'd'), entry('docs', 'd'), entry('DOCS/', 'd')]],
  ['Ungültiger Eintrag im Paket: ./', [entry('./')]],
  ['Name mit \\ nicht unterstützt: a\\b', [entry('a\\b')]],
  ['Absoluter Pfad im Paket: C:x', [entry('C:x')]],
  ['Absoluter Pfad im Paket: /x', [entry('/x')]],
  ['Unzulässiger Name im Paket („.“ oder leeres Segment): a//b', [entry('a//b')]],
  ['Unzulässiger Name im Paket („.“ oder leeres Segment): ././a', [entry('././a')]],
  ['Pfad mit „..“ im Paket: a/../b', [entry('a/../b')]],
  [`Name Namensteil länger als 255 Bytes: ${'n'.repeat(120)}…`, [entry(long)]],
  [`Name tiefer als 256 Ebenen: ${'a/'.repeat(60)}…`, [entry(`${'a/'.repeat(256)}a`)]],
  [`Name länger als 4096 Bytes: ${'ü/'.repeat(60)}…`, [entry('ü/'.repeat(1400))]],
  ['Nicht erlaubter Eintrag (Gerät, FIFO o. Ä.) im Paket: f', [entry('f', 'p')]],
  ['Name täuscht einen geschützten Namen vor (master.key): Master.key', [entry('Master.key')]],
  ['Name täuscht einen geschützten Namen vor (norv.db): NORV.DB', [entry('NORV.DB')]],
  ['master.key muss im Paket eine gewöhnliche Datei sein: master.key/', [entry('master.key/', 'd')]],
  [
    'Eintrag doppelt im Paket (auch Groß-/Kleinschreibung und Unicode-Form zählen): agents/u\u0308',
    [entry('Agents/Ü'), entry('agents/u\u0308')],
  ],
  [
    'BACKUP.json kommt im Paket doppelt vor — der Datenordner enthielt eine eigene BACKUP.json. Diese Datei entfernen und neu exportieren.',
    [entry('./BACKUP.json'), entry('BACKUP.json')],
  ],
  ['Name ist zugleich Datei und Ordner im Paket: a', [entry('a/b/c'), entry('a')]],
  ['Eintrag unterhalb eines Links im Paket: d/l/x', [entry('d', 'd'), link('d/l', '../d'), entry('d/l/x')]],
  ['Hardlink auf etwas außerhalb des Pakets: h -> f', [hardLink('h', 'f'), entry('f')]],
  ['Hardlink auf etwas außerhalb des Pakets: h -> ../f', [hardLink('h', '../f')]],
  ['Hardlink mit master.key ist nicht erlaubt: h', [entry('master.key'), hardLink('h', 'master.key')]],
  ['Ungültige Größe im Paket: a', [entry('a', '-', { size: -1 })]],
  ['Paket ausgepackt zu groß (21.5 GB, höchstens 20 GB).', [entry('a', '-', { size: 20 * 1024 ** 3 })]],
])('%s', (error, entries) => {
  // The database leads each list, so its absence never becomes the error. Its single byte also
  // pushes the last row over the limit: 20 * 1024 ** 3 + 1 bytes, shown as 21.5 GB because the
  // total is divided by 1e9.
  expect(checkPackageEntries([DB, ...entries])).toBe(error);
});

test('a package needs a database, and only an upload is limited in its size', () => {
  expect(checkPackageEntries([entry('a')])).toBe('Das ist kein Norvd-Paket (norv.db fehlt).');
  const large = [DB, entry('a', '-', { size: 2 ** 40 })];
  expect(analyzePackage(large, Number.POSITIVE_INFINITY).error).toBeNull();
});

test('only links whose target is plain, inside the package and not protected are created', () => {
  // Targets resolve from the folder of the link: `../e` in `d` becomes `e`, which exists only as
  // the parent of `e/file`. `archive/ada/tool/cli` is allowed for a link within `archive/ada/` but
  // protected for one in `d`.
  const reasons: [name: string, target: string, reason: string | null][] = [
    ['d/to-file', 'file', null],
    ['d/to-implied-folder', '../e', null],
    ['d/empty', '', 'leeres Ziel'],
    ['d/absolute', '/etc/passwd', 'absolutes Ziel'],
    ['d/long', long, 'Ziel Namensteil länger als 255 Bytes'],
    ['d/dot', './file', 'Ziel nicht in einfacher Form (nur ../ und ASCII-Namen)'],
    ['d/up-again', '../e/../d', 'Ziel nicht in einfacher Form (nur ../ und ASCII-Namen)'],
    ['d/umlaut', 'ü', 'Ziel nicht in einfacher Form (nur ../ und ASCII-Namen)'],
    ['out', '..', 'Ziel außerhalb des Pakets'],
    ['d/chain', 'to-file', 'Weg über einen anderen Link'],
    ['d/missing', 'nothing', 'Ziel ist kein Eintrag dieses Pakets'],
    ['archive/ada/bin/tool', '../tool/cli', null],
    ...[
      '..',
      '../norv.db-wal',
      '../master.key',
      '../RELAY/x',
      '../secrets.env',
      '../norvd.lock',
      '../archive/ada/tool/cli',
    ].map((target, index): [string, string, string] => [
      `d/protected-${index}`,
      target,
      'Ziel ist eine geschützte Datei (z. B. master.key, cli.token, relay/, .git, *.env)',
    ]),
  ];
  // The links keep the order of the table, because the skipped ones are compared as an ordered
  // list.
  const entries = [
    DB,
    entry('d/file'),
    entry('e/file'),
    entry('archive/ada/tool/cli'),
    ...reasons.map(([name, target]) => link(name, target)),
  ];
  const { error, skippedLinks, skipIndices } = analyzePackage(entries);
  expect(error).toBeNull();
  const skipped = reasons.filter(([, , reason]) => reason !== null);
  expect(skippedLinks).toEqual(skipped.map(([name, target, reason]) => ({ name, target, reason })));
  expect([...skipIndices].map((index) => entries[index]?.name)).toEqual(skipped.map(([name]) => name));

  const notice = describeSkippedLinks(skippedLinks);
  // 19 links minus the 3 accepted ones leave 16. The two spaces surround the empty target of
  // `d/empty`.
  expect(notice).toMatch(/^16 Verknüpfungen wurden nicht übernommen: d\/empty -> {2}\(leeres Ziel\); .* …$/);
  expect(notice?.split('; ')).toHaveLength(5);
});

test('a repository at the top is ignored regardless of its content, and only its size counts', () => {
  const entries = [
    DB,
    entry('.GIT/a', '-', { size: 9 }),
    entry('.git/A'),
    entry('.git/a'),
    entry('master.key'),
  ];
  // The two `.git` names with equal keys would count as duplicates if they were compared at all.
  // The note keeps each spelling once.
  expect(analyzePackage(entries)).toMatchObject({
    error: null,
    ignoredIndices: new Set([1, 2, 3]),
    ignoredNote: 'Nicht übernommen: .GIT, .git (die Versionsgeschichte der Konfiguration beginnt neu)',
  });
  // 1 + 9 + 1 + 1 + 1 bytes: ignored files are included.
  expect(summarizeEntries(entries)).toEqual({ unpackedBytes: 13, withKey: true, hasDb: true });
});

test('of two names that are equal on a Mac, only the later one is refused', () => {
  const entries = [DB, entry('a'), entry('A', 'd'), entry('A/b'), entry('f', 'p')];
  const refused = (from: TarEntry[]) => refusedEntries(from).map(({ index }) => from[index]?.name);
  // The type of `f` breaks the first rule, so the duplicate check doesn't run yet.
  expect(refused(entries)).toEqual(['f']);
  expect(refused(entries.slice(0, 4))).toEqual(['A']);
});
