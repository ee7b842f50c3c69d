/*
 * Checks when people are told that a backup was restored, and in which words. A test engine holds
 * two people, and real packages are staged and applied in its data folder, so tellOfRestore reads
 * what an import has left there. Messages are counted again after each import.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { VERSION } from '@norv/shared/version';
import { expect, test } from 'vitest';
import { testEngine } from '#engine/testing.ts';
import { ensureCeo } from '../ceo/index.ts';
import { applyPendingImport, stageLocalPackage } from './import/index.ts';
import { newDatabase } from './import/testing.ts';
import { inspectPackage } from './package/index.ts';
import { writePackage } from './package/testing.ts';
import { tellOfRestore } from './restore-notice.ts';

test('each person reads once from when restored data are, but nothing after a move', async () => {
  const { engine } = testEngine();
  const { store, daemonOptions } = engine;
  const { dataDir } = daemonOptions;
  const mia = store.addUser('Mia');
  ensureCeo(engine);
  const told = () =>
    [OWNER_ID, mia].map((person) => store.messages(store.norvChat(null, person)?.id ?? '').length);
  const imports = async (ageMinutes: number) => {
    const stamp = new Date(Date.now() - ageMinutes * 60_000).toISOString();
    const file = join(dataDir, 'backups', `${ageMinutes}.tar.gz`);
    mkdirSync(join(dataDir, 'backups'), { recursive: true });
    writePackage(file, [
      { name: 'norv.db', content: newDatabase() },
      { name: 'BACKUP.json', content: JSON.stringify({ version: VERSION, stamp }) },
    ]);
    stageLocalPackage(dataDir, file, await inspectPackage(file));
    expect(await applyPendingImport(dataDir)).toBe('applied');
    // Two starts follow an import: the second finds the import's id in the settings and must add
    // no message.
    for (let start = 0; start < 2; start++) tellOfRestore(engine);
    return told();
  };
  tellOfRestore(engine);
  // The elements are evaluated from left to right. Data 5 minutes old stay below the limit of 10
  // minutes and pass as a move; data 600 minutes old bring one message per person.
  expect([told(), await imports(5), await imports(600)]).toEqual([
    [0, 0],
    [0, 0],
    [1, 1],
  ]);
  const [line] = store.messages(store.norvChat(null, mia)?.id ?? '');
  expect(line?.text).toMatch(
    /^Norvd ist wieder auf dem Stand vom \w\w\., \d+\.\d+\., \d\d:\d\d\. Was danach kam.* nicht mehr geteilt.* „Immer erlauben“, tu auch das noch einmal\..* Sieh nach, bevor du es erlaubst\.$/,
  );
});
