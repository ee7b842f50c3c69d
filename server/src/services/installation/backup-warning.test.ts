/*
 * Checks which messages reach the owner's main chat when backups, off-site copies or the Tailscale
 * sign-in need attention. Each test puts notes, backup files or an import marker into the engine's
 * data folder, sets the clock, calls a warning and reads the chat. The warnings store what the
 * owner already knows, so the calls within a test build on each other and their order matters.
 */
import { mkdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { testEngine } from '#engine/testing.ts';
import {
  warnOfLeftOutFiles,
  warnOfMissingBackups,
  warnOfMissingCopies,
  warnOfSignInEnd,
} from './backup-warning.ts';
import { backupsDir, forgetFailure, rememberFailure, unfinishedDir } from './backups.ts';
import { importDir, writeLastImport } from './import/marker.ts';

/**
 * The note that `warnOfMissingBackups` reads. With it, a backup is overdue after a day and a half
 * instead of about a week.
 */
const FAILURE = 'backup-failure.json';
const HOUR_MS = 3_600_000;

test.each([
  ['files are missing in the newest backup', 'left-out.json', warnOfLeftOutFiles],
  ['the sign-in to Tailscale ends', 'tailscale-sign-in.json', warnOfSignInEnd],
] as const)('the owner reads once that %s, and again when the reason is another', (_what, file, warn) => {
  const { engine } = testEngine();
  const { store, daemonOptions } = engine;
  const told = () => store.messages(store.norvChat(null, OWNER_ID)?.id ?? '').length;
  // The first round has no note and stays silent. After that only the reason is compared with the
  // stored one, so the repeated "Readme" adds nothing and the longer list counts as news.
  const counts = ['', 'Readme', 'Readme', 'Readme, plan.pdf'].map((reason) => {
    if (reason) rememberFailure(daemonOptions.dataDir, file, { reason });
    warn(engine);
    return told();
  });
  expect(counts).toEqual([0, 1, 1, 2]);
});

test('the owner reads that no backup has arrived off-site for a week, and again after 30 days', () => {
  const { engine, clock } = testEngine();
  const { store, daemonOptions } = engine;
  const folder = backupsDir(daemonOptions.dataDir);
  mkdirSync(folder, { recursive: true });
  // Each pair is the start of the failures and the day of the look. After 6.5 days nothing is
  // said, after 8.5 days the first message comes. 29 days after that message is too early to
  // repeat it, 31 days is not. The last pair has a new start, so it warns only 11 days after the
  // previous message.
  const texts = [
    ['2026-12-01', '2026-12-07'],
    ['2026-12-01', '2026-12-09'],
    ['2026-12-01', '2027-01-07'],
    ['2026-12-01', '2027-01-09'],
    ['2027-01-10', '2027-01-20'],
  ].map(([since, today]) => {
    writeFileSync(join(folder, 'off-site-failure.json'), JSON.stringify({ since, reason: 'restic' }));
    clock.now = new Date(`${today}T12:00:00Z`);
    warnOfMissingCopies(engine);
    return store.messages(store.norvChat(null, OWNER_ID)?.id ?? '').map(({ text }) => text.slice(0, 15));
  });
  const [first, second] = ['Seit dem 1.12. ', 'Seit dem 10.1. '];
  expect(texts).toEqual([[], [first], [first], [first, first], [first, first, second]]);
});

test('the owner reads once per series of failures that there are no new backups', () => {
  const { engine, clock } = testEngine();
  const { store, daemonOptions } = engine;
  const chat = store.norvChat(null, OWNER_ID);
  const texts = () => store.messages(chat?.id ?? '').map(({ text }) => text);
  clock.now = new Date('2026-12-22T12:00:00Z');
  const folder = backupsDir(daemonOptions.dataDir);
  mkdirSync(folder, { recursive: true });
  // The files are empty because the name alone dates a backup: the 21.12. in the expected message
  // can only come from there.
  const add = (name: string) => writeFileSync(join(folder, name), '');
  const look = () => warnOfMissingBackups(engine);

  // One day without a backup is no reason to warn.
  add('norv-2026-12-20T02-30-00.tar.gz');
  look();
  rememberFailure(daemonOptions.dataDir, FAILURE, { reason: 'voll', noRoom: true });
  add('norv-2026-12-21T02-30-00.tar.gz');
  look();
  expect(texts()).toEqual([]);

  // An export is no backup.
  add('norv-export-2026-12-22.tar.gz');
  // Three more hours bring the newest backup past a day and a half. The second look finds the same
  // start of the failures stored and stays silent.
  clock.now = new Date(clock.now.getTime() + 3 * HOUR_MS);
  look();
  look();
  // Most computers at home have no command "sudo norvd".
  const noRoom =
    'Seit dem 21.12. gibt es kein neues Backup, weil der Platz nicht reicht. Was du tun kannst, steht hier: https://docs.norvd.example/guides/backup';
  expect(texts()).toEqual([noRoom]);

  // A note with another `since` begins a new series, so the owner is told again although the
  // newest backup is the same. The date in the message remains that of the backup, not of the
  // failure.
  forgetFailure(daemonOptions.dataDir, FAILURE);
  writeFileSync(join(folder, FAILURE), JSON.stringify({ since: '2026-12-22T11:00:00Z', reason: 'tar' }));
  vi.stubEnv('NORV_MODE', 'server');
  look();
  expect(texts()).toEqual([
    noRoom,
    'Seit dem 21.12. gibt es kein neues Backup. Den Grund zeigt auf dem Server: sudo norvd doctor',
  ]);
});

test('the owner reads once that nothing has made a backup for a week, also if the last one was killed', () => {
  const { engine, clock } = testEngine();
  const { store, daemonOptions } = engine;
  const chat = store.norvChat(null, OWNER_ID);
  const folder = backupsDir(daemonOptions.dataDir);
  const killed = unfinishedDir(daemonOptions.dataDir, 'killed');
  mkdirSync(killed, { recursive: true });
  // The folder of the killed backup dates from 1970. It must not pass for a backup that is still
  // running, because that would hold the warning back.
  utimesSync(killed, 0, 0);
  // The backup is written after the first look. On the 16th it is over six days old, but that look
  // only notes it as old. On the 18th the note is more than 24 hours old, so the owner is told,
  // and on the 19th the message is too recent to repeat.
  const counts = ['2026-12-10', '2026-12-16', '2026-12-18', '2026-12-19'].map((day, index) => {
    clock.now = new Date(`${day}T12:00:00Z`);
    warnOfMissingBackups(engine);
    mkdirSync(folder, { recursive: true });
    if (index === 0) writeFileSync(join(folder, 'norv-2026-12-10T02-30-00.tar.gz'), '');
    return store.messages(chat?.id ?? '').length;
  });
  expect(counts).toEqual([0, 0, 1, 1]);
});

test('the owner reads that there has never been a backup, and again after 30 days', () => {
  const { engine, clock } = testEngine();
  const { store } = engine;
  const begin = Date.parse(store.user(OWNER_ID)?.created ?? '');
  const texts = () => store.messages(store.norvChat(null, OWNER_ID)?.id ?? '').map(({ text }) => text);
  // Without a backup or an import, time counts from the creation of the owner's account. Day 7
  // only notes the state, and day 8 warns because exactly 24 hours are enough. Day 37 is 29 days
  // after the message, and day 38 repeats it at exactly 30.
  const counts = [0, 5, 7, 8, 37, 38, 39].map((day) => {
    clock.now = new Date(begin + day * 24 * HOUR_MS);
    warnOfMissingBackups(engine);
    return texts().length;
  });
  expect(counts).toEqual([0, 0, 0, 1, 1, 2, 2]);
  // The day of the installation would look like the day of a backup.
  expect(texts()[0]).toMatch(/^Es gibt hier noch kein Backup\. /);
});

test.each([
  ['missing', (folder: string) => symlinkSync('/mnt/hidden-from-the-container', folder)],
  // Root may read every folder, so a file takes the place of one that can't be read.
  ['unreadable', (folder: string) => writeFileSync(folder, '')],
])('the owner reads once that the daemon cannot see backups in a folder that is %s', (_what, hide) => {
  vi.stubEnv('NORV_MODE', 'server');
  const { engine, clock } = testEngine();
  const { store, daemonOptions } = engine;
  // The link or file takes the path of the backup folder itself, so that folder must not be
  // created before.
  hide(backupsDir(daemonOptions.dataDir));
  const begin = Date.parse(store.user(OWNER_ID)?.created ?? '');
  // Day 7 notes the state and day 8 warns. Day 60 is past the 30 days, but this message is not
  // repeated while the stored start is the same.
  for (const day of [0, 7, 8, 60]) {
    clock.now = new Date(begin + day * 24 * HOUR_MS);
    warnOfMissingBackups(engine);
  }
  expect(store.messages(store.norvChat(null, OWNER_ID)?.id ?? '').map(({ text }) => text)).toEqual([
    expect.stringMatching(/^Norvd kann nicht sehen, ob es neue Backups gibt, .*: sudo norvd doctor$/),
  ]);
});

test('the owner reads that nothing has made a backup since the data moved to another computer', () => {
  const { engine, clock } = testEngine();
  const { store, daemonOptions } = engine;
  const { dataDir } = daemonOptions;
  mkdirSync(importDir(dataDir));
  const at = '2026-12-10T12:00:00Z';
  // `error: null` marks the import as successful, so its time counts as the arrival of the data.
  // With an error, the creation of the owner's account would count instead.
  writeLastImport(dataDir, { id: 'imp_1', at, error: null, archive: null, warnings: [] });
  // On the 16th, an hour is missing to six days. The 18th only notes the state, and the 19th comes
  // exactly 24 hours later and warns.
  const counts = ['16', '18', '19'].map((day) => {
    clock.now = new Date(`2026-12-${day}T11:00:00Z`);
    warnOfMissingBackups(engine);
    return store.messages(store.norvChat(null, OWNER_ID)?.id ?? '').length;
  });
  expect(counts).toEqual([0, 0, 1]);
});

test('after some days off, a computer has a day to make up for the missed backup', () => {
  const { engine, clock } = testEngine();
  const { store, daemonOptions } = engine;
  const folder = backupsDir(daemonOptions.dataDir);
  mkdirSync(folder, { recursive: true });
  const looksAt = (...times: string[]) =>
    times.map((time) => {
      clock.now = new Date(`2026-${time}:00Z`);
      warnOfMissingBackups(engine);
      return store.messages(store.norvChat(null, OWNER_ID)?.id ?? '').length;
    });
  writeFileSync(join(folder, 'norv-2026-10-01T02-30-00.tar.gz'), '');
  // The first look notes the old backup, and the second comes only 11 hours later.
  expect(looksAt('10-15T09:00', '10-15T20:00')).toEqual([0, 0]);
  writeFileSync(join(folder, 'norv-2026-10-16T02-30-00.tar.gz'), '');
  // The note from the 15th belongs to the earlier backup, so the look on the 30th starts a new day
  // of grace. 23 hours later it is still silent, and after 24 it warns.
  expect(looksAt('10-16T10:00', '10-30T09:00', '10-31T08:00', '10-31T09:00')).toEqual([0, 0, 0, 1]);
});
