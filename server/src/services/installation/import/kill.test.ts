import { cpSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { applyPendingImport, lastImport } from './index.ts';
import { readMarker, writeMarker } from './marker.ts';
import { filesIn, newDatabase, newMasterKey, packageWith, writeFiles } from './testing.ts';

/** Simulates a killed process: from call number `endsAt` on, every change of the file system fails. */
const { life } = vi.hoisted(() => ({ life: { calls: 0, endsAt: Number.POSITIVE_INFINITY } }));

vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const mortal = <Args extends unknown[], Result>(change: (...args: Args) => Result) => {
    return (...args: Args): Result => {
      if (life.calls >= life.endsAt) throw new Error('Killed');
      life.calls++;
      return change(...args);
    };
  };
  return {
    ...fs,
    copyFileSync: mortal(fs.copyFileSync),
    mkdirSync: mortal(fs.mkdirSync as (path: string, options?: object) => string | undefined),
    renameSync: mortal(fs.renameSync),
    rmdirSync: mortal(fs.rmdirSync),
    rmSync: mortal(fs.rmSync),
    writeFileSync: mortal(fs.writeFileSync),
  };
});

const folder = mkdtempSync(join(tmpdir(), 'norv-kill-'));
afterAll(() => rmSync(folder, { recursive: true }));

const OLD = {
  'norv.db': 'old',
  'norv.db-wal': 'old wal',
  'master.key': newMasterKey(),
  'agents/a/AGENT.md': 'old agent',
  'only-old/file': 'old',
  '.git/HEAD': 'old history',
  'norv.env': 'NORV_PORT=1',
  'relay/.secret': 'relay key',
};
/** Archived work, in the data folder and in the package. */
const OWN_ARCHIVE = { 'archive/ben-1/work/a': 'own', 'archive/projects/house-1/b': 'own' };
const PACKED_ARCHIVE = {
  'archive/ada-1/work/contract.pdf': 'packed',
  'archive/ben-1/work/a': 'packed',
  'archive/projects/house-1/b': 'packed',
  'archive/projects/roof-1/invoice.pdf': 'packed',
  'archive/before-import-1/master.key': 'packed',
  'archive/norv.env': 'packed',
};
const NEW = {
  'norv.db': newDatabase(),
  'master.key': newMasterKey(),
  'agents/a/AGENT.md': 'new agent',
  'only-new/file': 'new',
};
const KEPT = ['norv.env', 'relay/.secret'];
const WORK_FOLDERS = ['archive', 'import-pending'];

const template = join(folder, 'template');
writeFiles(template, { ...OLD, ...OWN_ARCHIVE });
writeMarker(template, {
  id: 'imp_1',
  at: '2026-03-01T08:00:00.000Z',
  sha256: '',
  packageVersion: null,
  withKey: true,
  device: { name: 'Mac', platform: 'mac', pubkey: null, tokenHash: 'a'.repeat(64) },
  by: 'dev_1',
  state: 'staged',
});
packageWith(join(template, 'import-pending/package.tar.gz'), { ...NEW, ...PACKED_ARCHIVE });
const old = filesIn(template, WORK_FOLDERS);
const ownArchive = filesIn(join(template, 'archive'));

function copyOfTemplate(): string {
  const dataDir = mkdtempSync(join(folder, 'data-'));
  cpSync(template, dataDir, { recursive: true });
  return dataDir;
}

/** Applies the import until the simulated kill, and returns whether it reached the end before. */
async function startThatDiesAt(endsAt: number, dataDir: string): Promise<boolean> {
  Object.assign(life, { calls: 0, endsAt });
  await applyPendingImport(dataDir).catch(() => {});
  const hasLived = life.calls < endsAt;
  life.endsAt = Number.POSITIVE_INFINITY;
  return hasLived;
}

/** Runs an undisturbed start, and checks that the folder then has either all old or all new content. */
async function expectWhole(dataDir: string): Promise<void> {
  await applyPendingImport(dataDir);
  const found = filesIn(dataDir, WORK_FOLDERS);
  const left = readdirSync(join(dataDir, 'import-pending')).sort();
  if (lastImport(dataDir)?.error) {
    expect(found).toEqual(old);
    expect(left).toEqual(['last.json', 'marker.json']);
    expect(filesIn(join(dataDir, 'archive'))).toEqual(ownArchive);
    expect(readdirSync(join(dataDir, 'archive'))).toEqual(['ben-1', 'projects']);
    return;
  }
  expect(left).toEqual(['last.json']);
  expect(Object.keys(found).sort()).toEqual([...Object.keys(NEW), ...KEPT].sort());
  expect(found['master.key']).not.toBe(old['master.key']);
  const archive = lastImport(dataDir)?.archive ?? '';
  const { 'norv.env': _env, 'relay/.secret': _relay, ...archived } = old;
  expect(filesIn(archive)).toEqual(archived);
  // Files that both folders have stay as they were here. All others are added once.
  expect(filesIn(join(dataDir, 'archive'), [basename(archive)])).toEqual({
    ...ownArchive,
    'ada-1/work/contract.pdf': expect.any(String),
    'projects/roof-1/invoice.pdf': expect.any(String),
  });
}

test('wherever a start is killed, the next one leaves either all old or all new data', async () => {
  const outcomes = new Set<boolean>();
  for (let at = 0, hasLived = false; !hasLived; at++) {
    const dataDir = copyOfTemplate();
    hasLived = await startThatDiesAt(at, dataDir);
    await expectWhole(dataDir);
    outcomes.add(lastImport(dataDir)?.error === null);
    rmSync(dataDir, { recursive: true });
  }
  expect(outcomes).toEqual(new Set([true, false]));
}, 60_000);

test('the same holds when the rollback is killed, too', async () => {
  const undisturbed = copyOfTemplate();
  await startThatDiesAt(Number.POSITIVE_INFINITY, undisturbed);
  const { calls } = life;
  let rollbacks = 0;
  for (let first = 0; first < calls; first += 7) {
    for (let second = 1, hasLived = false; !hasLived; second += 3) {
      const dataDir = copyOfTemplate();
      await startThatDiesAt(first, dataDir);
      if (!readMarker(dataDir)?.swap) break;
      rollbacks++;
      hasLived = await startThatDiesAt(second, dataDir);
      await expectWhole(dataDir);
      rmSync(dataDir, { recursive: true });
    }
  }
  expect(rollbacks).toBeGreaterThan(20);
}, 120_000);
