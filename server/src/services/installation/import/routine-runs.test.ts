/*
 * Checks on real database files what `keepRoutineRuns` carries over from replaced data. Each test
 * fills a store, copies it with `VACUUM INTO` at the moment the backup is meant to be written, and
 * goes on writing to one side. What is written before the copy is in both databases, and what
 * follows is in one only. The stores are closed before the call, and the result is read from a
 * reopened `data`.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDb } from '#db/open.ts';
import { Store } from '#db/store/index.ts';
import { triggerSlotKey } from '#db/store/live-artifact-keys.ts';
import { testAgent } from '#db/store/testing.ts';
import { keepRoutineRuns, UNKNOWN_ROUTINES_KEY } from './routine-runs.ts';

const DAILY = {
  title: 'Bericht',
  kind: 'message',
  text: 'Der Bericht',
  schedule: 'täglich 09:00',
  alsoAtNight: false,
  messageId: null,
} as const;

const open = (path: string) => new Store(openDb(join(path, 'norv.db')));

/** Creates a folder for the new data, and one for each state that an import has replaced. */
function folders(): { data: string; archive: string; later: string } {
  const folder = mkdtempSync(join(tmpdir(), 'norv-routine-runs-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const at = (name: string) => {
    mkdirSync(join(folder, name), { recursive: true });
    return join(folder, name);
  };
  // The two states lie side by side in `archive`, so that a call with the later one can also find
  // the earlier.
  return { data: at('data'), archive: at('archive/before-import-1'), later: at('archive/before-import-2') };
}

test('schedules of live pages and check-ins that were served since the backup are not due again', () => {
  const { data, archive } = folders();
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

test('routines may have run on another server since the backup, also if its data once came from here', () => {
  const { data, archive } = folders();
  const store = open(archive);
  const { agent, chat } = testAgent(store);
  const place = { workspaceId: agent.workspaceId, agentId: agent.id, chatId: chat.id };
  store.createRoutine({ ...DAILY, ...place });
  store.audit('norv', 'test', null);
  store.db.prepare('VACUUM INTO ?').run(join(data, 'norv.db'));
  store.db.close();
  const moved = open(data);
  // Only the moved copy has this entry. Its newest audit id is therefore missing from the archive,
  // whose routines no longer count as completely known, although both share the first entry.
  moved.audit('norv', 'test', null);
  moved.db.close();

  keepRoutineRuns(data, archive, new Date('2026-01-06T09:00:00Z'));
  const restored = open(data);
  expect(restored.readSetting(UNKNOWN_ROUTINES_KEY)).not.toBeNull();
  restored.db.close();
});

test('routines stay served although a backup was tried first that is older than they are', () => {
  const { data, archive, later } = folders();
  const store = open(archive);
  const { agent, chat } = testAgent(store);
  // Copied before the routine exists, so this state knows neither the routine nor its anchor.
  store.db.prepare('VACUUM INTO ?').run(join(later, 'norv.db'));

  const place = { workspaceId: agent.workspaceId, agentId: agent.id, chatId: chat.id };
  const { id } = store.createRoutine({ ...DAILY, ...place });
  // Becomes the newest audit entry of the backup. The first archive has it and the later one
  // doesn't, so only the first can vouch for the routine.
  store.audit('norv', 'test', null);
  const key = `routine:${id}`;
  store.writeSetting(key, '2026-01-04 09:00', '2026-01-04T08:00:00.000Z');
  store.db.prepare('VACUUM INTO ?').run(join(data, 'norv.db'));
  const served = { value: '2026-01-05 09:00', time: '2026-01-05T08:00:00.000Z' };
  store.writeSetting(key, served.value, served.time);
  store.addRoutineRun(id, { slot: served.value, plannedAt: served.time, status: 'ok' });
  store.db.close();

  // Passes only the later state; the served slot and the run have to come from the first one.
  keepRoutineRuns(data, later, new Date('2026-01-06T09:00:00Z'));
  const restored = open(data);
  expect(restored.readSetting(key)).toEqual(served);
  expect(restored.routineRuns(id).map(({ slot }) => slot)).toEqual([served.value]);
  expect(restored.readSetting(UNKNOWN_ROUTINES_KEY)).toBeNull();
  restored.db.close();
});
