/*
 * Builds a real data folder on disk and checks which entries `findRefusedEntries` rejects. The
 * first test then hands those paths to an actual archiver, as exclusion patterns for GNU tar or as
 * omitted paths for bsdtar's list, and reads and unpacks the package with the import's own
 * functions. The second checks only the refusals and their order. Each test starts with a fresh
 * folder.
 */
import { execFileSync } from 'node:child_process';
import { linkSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { extractTarGz, listTarGz } from '#services/installation/package/index.ts';
import { hasPrograms } from '../../../../test/programs.ts';
import { entriesToPack, exclusionPattern, findRefusedEntries } from './refused-entries.ts';

let folder = '';
let dataDir = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'norv-refused-'));
  dataDir = join(folder, 'data');
  mkdirSync(join(dataDir, 'd/deep'), { recursive: true });
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Creates a file. The name has one character per byte, because some of these names are invalid text. */
const write = (name: string) => writeFileSync(Buffer.from(`${dataDir}/${name}`, 'latin1'), 'x');

test.runIf(hasPrograms('bsdtar')).each([
  ['tar', 'gnu'],
  ['bsdtar', 'bsd'],
] as const)(
  'without the refused entries, a package of %s can be imported, and nothing else is missing',
  async (tar, variant) => {
    // In each pair, only the first name is refused. If its exclusion pattern were not escaped, it would also match the
    // second.
    const pairs = [
      ['A*b', 'a-b'],
      ['A?c', 'a-c'],
      ['A[c]', 'ac'],
      ['END ', 'end'],
      ['DOLLAR$', 'dollar'],
      ['A\nb', 'a b'],
      ['back\\slash', 'backslash'],
    ] as const;
    for (const [refused, similar] of pairs) {
      write(`d/${similar}`);
      // A FIFO is neither a file, folder nor symbolic link, so its type becomes `other`. No shell
      // is involved, so `*`, `$` and the line break reach the name unchanged.
      execFileSync('mkfifo', [join(dataDir, 'd', refused)]);
    }
    // These two names are equal when decoded as text.
    for (const name of ['raw\xfe', 'raw\xff', 'd/deep/README', 'd/README', 'd/Readme']) write(name);
    symlinkSync('README', join(dataDir, 'd/soft'));
    // Both names share the symbolic link's inode. `soft` sorts first, so `soft2` becomes a hard
    // link to a symbolic link, which is refused.
    linkSync(join(dataDir, 'd/soft'), join(dataDir, 'd/soft2'));
    mkdirSync(join(dataDir, '.git'));
    write('.git/object');
    linkSync(join(dataDir, '.git/object'), join(dataDir, 'd/object'));
    write('norv.db');

    // `d` comes first, so `d/object` is stored as the file and `.git/object` as the link to it.
    const names = ['d', '.git'];
    const refused = findRefusedEntries(dataDir, names).map(({ path }) => path);
    const expected = [...pairs.map(([name]) => name), 'Readme', 'soft2'].map((name) => `d/${name}`);
    expect(refused.map(String).sort()).toEqual(expected.sort());

    // Each pattern ends its own line: `d/A\nb` becomes `./d/A[\t-\v]b`, and `d/END ` becomes
    // `./d/END[ ]`.
    writeFileSync(join(folder, 'exclude'), Buffer.concat(refused.map(exclusionPattern)));
    const file = join(folder, 'package.tar.gz');
    // The patterns begin with `./`, so GNU tar's names must too. bsdtar's list names every entry
    // itself, and recursion would bring the omitted ones back.
    const selection = {
      gnu: ['-X', join(folder, 'exclude'), '-C', dataDir, ...names.map((name) => `./${name}`)],
      bsd: ['--null', '--no-recursion', '-C', dataDir, '-T', '-', '--'],
    };
    execFileSync(tar, ['-czf', file, ...selection[variant], 'norv.db'], {
      env: { ...process.env, LC_ALL: variant === 'gnu' ? 'C' : 'C.UTF-8' },
      // GNU's tar reads no list, and may end before it could be written.
      input: variant === 'bsd' ? Buffer.concat([...entriesToPack(dataDir, names, refused)]) : '',
    });
    const { entries } = await listTarGz(file);
    const packed = entries.map(({ name }) => name.replace(/^\.\/|\/$/g, ''));
    for (const [, similar] of pairs) expect(packed).toContain(`d/${similar}`);
    expect(packed).toEqual(expect.arrayContaining(['d/README', 'd/deep/README', 'd/soft', 'd/object']));
    await extractTarGz(file, join(folder, 'unpacked'));
  },
);

test("entries that conflict with the package's own files or with each other are refused", () => {
  for (const name of ['d/raw\xfe', 'd/raw\xff', 'BACKUP.json', 'Master.key']) write(name);
  const refused = findRefusedEntries(dataDir, ['BACKUP.json', 'Master.key', 'd']);
  // Within a round, refusals keep the order of the names, so `Master.key` before `BACKUP.json`
  // shows that an earlier round refused it. Latin-1 keeps `\xfe` and `\xff` distinguishable.
  expect(refused.map(({ path }) => path.toString('latin1'))).toEqual([
    'Master.key',
    'BACKUP.json',
    'd/raw\xff',
  ]);
});
