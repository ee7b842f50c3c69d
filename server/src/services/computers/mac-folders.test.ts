/*
 * Covers which Mac folders are offered, how their switches are stored and audited, what the
 * settings page gets, and how a hanging read is shared. The folder tests use one temporary home
 * that contains only `Documents`, so the other two folders count as missing. The settings tests
 * each build their own store in memory, so no switch or audit entry carries over. The last test
 * checks the pattern that finds these folders in a command.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import {
  MAC_FOLDER_PATH,
  MAC_FOLDERS,
  macFolderEnabled,
  macFolderReadableByNorvd,
  macFolderState,
  macFoldersAvailable,
  updateMacFolder,
} from './mac-folders.ts';

const home = mkdtempSync(join(tmpdir(), 'norv-mac-'));
mkdirSync(join(home, 'Documents'));
afterAll(() => rmSync(home, { recursive: true }));

function testStore() {
  const entries = new Map<string, string | null>();
  const audits: unknown[] = [];
  return {
    entries,
    audits,
    // A key that was never written gives null, while a key stored with null gives a record whose
    // value is null.
    readSetting: (key: string) => (entries.has(key) ? { value: entries.get(key) ?? null, time: '' } : null),
    writeSetting: (key: string, value: string | null = null) => void entries.set(key, value),
    audit: (...entry: unknown[]) => void audits.push(entry),
  };
}

test('folders are offered only on a personal Mac, and only if they exist', () => {
  const offered = (env: object) => macFoldersAvailable({ home, ...env }).map((folder) => folder.id);
  expect(offered({ platform: 'darwin', mode: 'local' })).toEqual(['documents']);
  expect(offered({ platform: 'linux', mode: 'local' })).toEqual([]);
  expect(offered({ platform: 'darwin', mode: 'server' })).toEqual([]);
});

test('each folder has its own setting, and a damaged setting counts as on', () => {
  const store = testStore();
  expect(updateMacFolder(store, { id: 'desktop', enabled: false })).toBe(false);
  expect(macFolderEnabled(store, 'desktop')).toBe(false);
  expect(macFolderEnabled(store, 'downloads')).toBe(true);
  // Downloads has a key without an id suffix, unlike `settings:mac-folder:desktop`. The cut-off
  // JSON yields no `enabled`, and only an explicit false turns a folder off.
  store.entries.set('settings:mac-downloads', '{"enabled":');
  expect(macFolderEnabled(store, 'downloads')).toBe(true);
  expect(() => updateMacFolder(store, { id: 'music', enabled: true })).toThrow('Unbekannter Ordner');
  expect(() => updateMacFolder(store, { id: 'desktop', enabled: 1 })).toThrow('Wahrheitswert');
  // Both rejected updates throw before anything is written or audited, so only the first call
  // leaves an entry.
  expect(store.audits).toEqual([['human', 'settings.mac-folder', null, { id: 'desktop', enabled: false }]]);
});

test('an unreadable folder has a hint with the reason, and a disabled one has none', () => {
  const store = testStore();
  const [, documents] = MAC_FOLDERS;
  const probe = { readable: false, waiting: true, detail: 'macOS fragt' };
  expect(macFolderState(store, documents!, probe, '/d')).toMatchObject({
    readable: false,
    waiting: true,
    hint: 'macOS fragt',
  });
  // Without a `detail` from the probe, the hint is the general text with the folder's German
  // label.
  expect(macFolderState(store, documents!, { readable: false }, '/d').hint).toContain('(Dokumente-Ordner)');
  updateMacFolder(store, { id: 'documents', enabled: false });
  // Being off outweighs the probe: `readable` becomes null instead of false, and `hint` and
  // `waiting` depend on false.
  expect(macFolderState(store, documents!, probe, '/d')).toEqual({
    id: 'documents',
    label: 'Dokumente',
    mount: '/home/norv/Mac-Dokumente',
    enabled: false,
    available: true,
    readable: null,
    host: '/d',
  });
});

test('calls share a read that hangs, and get null until it ends', async () => {
  let reads = 0;
  let answer = () => {};
  const list = () => {
    reads++;
    return new Promise<void>((resolve) => {
      answer = resolve;
    });
  };
  // The 1 ms limit ends this call but not the read, which stays registered under its path.
  expect(await macFolderReadableByNorvd('/hanging', 1, list)).toBeNull();
  // Joins the registered read, so `list` does not run again and `answer` still settles the first
  // promise.
  const second = macFolderReadableByNorvd('/hanging', 60_000, list);
  answer();
  expect(await second).toBe(true);
  expect(reads).toBe(1);
  expect(await macFolderReadableByNorvd(join(home, 'missing'))).toBe(false);
});

test.each([
  ['cat /home/norv/Mac-Dokumente/x', true],
  ['ls ~/Mac-S*', true],
  ['ls ~/Mac-{Downloads,x}', true],
  ['ls ~/Macintosh', false],
])('%s reaches the folders: %s', (command, expected) => {
  // The mounts yield the letters D and S, so a match needs `Mac-` followed by D, S or one of
  // `*?[{`. `Macintosh` has no hyphen there.
  expect(MAC_FOLDER_PATH.test(command)).toBe(expected);
});
