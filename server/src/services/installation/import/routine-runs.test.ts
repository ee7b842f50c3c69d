import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDb } from '#db/open.ts';
import { Store } from '#db/store/index.ts';
import { triggerSlotKey } from '#db/store/live-artifact-keys.ts';
import { keepRoutineRuns } from './routine-runs.ts';

test('schedules of live pages and check-ins that were served since the backup are not due again', () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-routine-runs-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [data, archive] = [join(folder, 'data'), join(folder, 'archive')];
  for (const path of [data, archive]) mkdirSync(path);
  const open = (path: string) => new Store(openDb(join(path, 'norv.db')));
  const keys = [triggerSlotKey('art_1', 'reminders'), 'agent:agt_1'];

  const store = open(archive);
  for (const key of keys) store.writeSetting(key, '2026-01-04 09:00', '2026-01-04T08:00:00.000Z');
  store.db.prepare('VACUUM INTO ?').run(join(data, 'norv.db'));
  const served = { value: '2026-01-05 09:00', time: '2026-01-05T08:00:00.000Z' };
  for (const key of keys) store.writeSetting(key, served.value, served.time);
  store.db.close();

  keepRoutineRuns(data, archive, new Date('2026-01-05T09:00:00Z'));
  const restored = open(data);
  expect(keys.map((key) => restored.readSetting(key))).toEqual([served, served]);
  restored.db.close();
});
