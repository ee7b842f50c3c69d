/*
 * Runs `MacFiles` against a temporary home folder with real files, links and a pipe, so paths,
 * sorting and refusals are checked on the file system itself. The last test swaps in a first read
 * that it settles by hand, which stands for the moment when macOS asks the person. There the order
 * of steps matters, because each settled read lets the next waiting request proceed.
 */
import { execFileSync } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { MacFiles } from './mac-files.ts';

/**
 * Creates only Downloads with one subfolder. Other permitted folders stay absent, which the
 * refusal test needs for its "Nicht gefunden" case.
 */
function macHome(): { home: string; downloads: string } {
  const home = mkdtempSync(join(tmpdir(), 'norv-mac-home-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const downloads = join(home, 'Downloads');
  mkdirSync(join(downloads, 'Rechnungen'), { recursive: true });
  return { home, downloads };
}

/**
 * `seconds` counts from 1970, so the sort order and the ISO times in the answers are predictable.
 */
function write(file: string, seconds: number, content = 'x'): void {
  writeFileSync(file, content);
  utimesSync(file, seconds, seconds);
}

test('lists the newest entries and fetches a file', async () => {
  const { home, downloads } = macHome();
  write(join(downloads, 'Rechnungen/2026.pdf'), 1, 'Betrag');
  // With `Rechnungen` and `link`, 252 entries are visible: 200 are returned and `more` is 52.
  // `.hidden` is not counted, although its time would place it before all the numbered files.
  for (let count = 0; count < 250; count++) write(join(downloads, `${count}.txt`), 1000 + count);
  write(join(downloads, '.hidden'), 5000);
  symlinkSync('Rechnungen', join(downloads, 'link'));
  const files = new MacFiles(home);
  const list = await files.handle({ op: 'list', folder: 'downloads', path: '/' });
  expect(list).toMatchObject({ state: 'list', path: '', more: 52 });
  const entries = list.state === 'list' ? list.entries : [];
  expect(entries).toHaveLength(200);
  expect(entries.find(({ name }) => name === 'link')).toMatchObject({ dir: true, link: true, size: 0 });
  // The folder and the link carry the current time and take the first two places. The newest file
  // follows: 1000 + 249 = 1249 seconds, or 20 minutes 49 seconds.
  expect(entries[2]).toEqual({ name: '249.txt', dir: false, size: 1, modified: '1970-01-01T00:20:49.000Z' });
  expect(await files.handle({ op: 'fetch', folder: 'downloads', path: 'Rechnungen\\2026.pdf' })).toEqual({
    ...{ state: 'file', path: 'Rechnungen/2026.pdf', size: 6, modified: '1970-01-01T00:00:01.000Z' },
    content: Buffer.from('Betrag'),
  });
});

test('refuses all other requests with a text for the agent', async () => {
  const { home, downloads } = macHome();
  mkdirSync(join(downloads, '.git'));
  write(join(downloads, '.git/config'), 1);
  write(join(home, 'secret'), 1);
  write(join(downloads, 'large'), 1);
  truncateSync(join(downloads, 'large'), 30 * 1024 ** 2);
  symlinkSync('.git/config', join(downloads, 'to-hidden'));
  symlinkSync('../secret', join(downloads, 'out'));
  // Opening a pipe without a writer would block, so the refusal has to come from the file's type
  // before it is opened.
  execFileSync('mkfifo', [join(downloads, 'pipe')]);
  const files = new MacFiles(home);
  // Names are checked before the disk is read, so `Rechnungen/.ssh/x` is refused as hidden
  // although it does not exist. The two links have harmless names and are refused only once their
  // targets are resolved.
  const cases: [op: string, path: unknown, refusal: string][] = [
    ['delete', 'x', 'op ist list oder fetch.'],
    ['fetch', undefined, 'Für fetch den Dateinamen angeben.'],
    ['list', '~/x', 'Pfad relativ zum Ordner angeben'],
    ['list', '/etc', 'Pfad relativ zum Ordner angeben'],
    ['list', 'a\\..\\..', 'Pfad darf den Ordner nicht verlassen.'],
    ['list', 'Rechnungen/.ssh/x', 'Versteckte Dateien'],
    ['fetch', 'to-hidden', 'Versteckte Dateien'],
    ['fetch', 'out', 'zeigt aus dem Ordner hinaus'],
    ['fetch', 'Rechnungen', '„Rechnungen“ ist ein Ordner'],
    ['list', 'large', '„large“ ist eine Datei'],
    ['fetch', 'pipe', '„pipe“ ist keine normale Datei.'],
    ['fetch', 'large', '„large“ ist 30 MB groß — mehr als 25 MB holt Norvd nicht.'],
    ['fetch', 'missing', 'Nicht gefunden: missing.'],
  ];
  for (const [op, path, refusal] of cases) {
    await expect(files.handle({ op, folder: 'downloads', path }), `${op} ${path}`).rejects.toThrow(refusal);
  }
  await expect(files.handle({ op: 'list', folder: 'music' })).rejects.toThrow(
    'downloads, documents, desktop.',
  );
  await expect(files.handle({ op: 'list', folder: 'desktop' })).rejects.toThrow(
    'Nicht gefunden: Schreibtisch.',
  );
});

test('answers "waiting" while macOS asks the person, with only one blocked read', async () => {
  const { home } = macHome();
  const reads: { resolve(): void; reject(error: Error): void }[] = [];
  const readFolder = () => new Promise<void>((resolve, reject) => reads.push({ resolve, reject }));
  const files = new MacFiles(home, 1000, readFolder);
  const list = () => files.handle({ op: 'list', folder: 'downloads' });
  const nextRead = (count: number) => expect.poll(() => reads.length, { interval: 5 }).toBe(count);
  // The first request starts the read and the other two wait for it. Nothing settles, so all three
  // time out after a second with one read begun.
  expect(await Promise.all([list(), list(), list()])).toEqual(Array(3).fill({ state: 'waiting' }));

  // Both requests wait for the read that is still blocked. Its failure wakes them, but only the
  // first starts read 2, and the second waits again. After that refusal, the second starts read 3
  // itself.
  const refused = [list(), list()];
  reads[0]?.reject(Object.assign(new Error('not permitted'), { code: 'EPERM' }));
  await nextRead(2);
  reads[1]?.reject(Object.assign(new Error('not permitted'), { code: 'EPERM' }));
  expect(await refused[0]).toEqual({ state: 'denied' });
  await nextRead(3);
  reads[2]?.resolve();
  expect(await refused[1]).toMatchObject({ state: 'list' });

  // The folder now counts as readable, so both requests read at once: 3 + 2 = 5.
  const later = [list(), list()];
  await nextRead(5);
  for (const read of reads) read.resolve();
  expect(await Promise.all(later)).toMatchObject([{ state: 'list' }, { state: 'list' }]);
});
