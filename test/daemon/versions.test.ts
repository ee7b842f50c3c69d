/*
 * Changes one data folder both through the daemon's routes and directly with Git and file calls,
 * and checks that neither side destroys the other's work. The steps build on each other: the first
 * commit is the target of the later reset and the source of the diff. A nested repository, a
 * locked branch and a copied agent folder stand for what people may leave there.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { HistoryEntry } from '@norv/shared/records/agent';
import type { AppState } from '@norv/shared/records/state';
import { expect, test } from 'vitest';
import { hire, ok } from './requests.ts';
import { startDaemon } from './start.ts';

test('a data folder that people also work in by hand loses nothing', async () => {
  const daemon = await startDaemon();
  const path = (...names: string[]) => join(daemon.dataDir, ...names);
  await hire(daemon, 'Ada', { level: 'L0' });
  const { agent } = await hire(daemon, 'Ben', { level: 'L0' });
  const ben = `/api/agents/${agent.id}`;
  mkdirSync(path('agents/ada/skills/mail'), { recursive: true });
  // A repository inside the data folder must not keep the daemon from committing Ben's file below.
  execFileSync('git', ['init', '-q', path('agents/ada/skills/mail')]);
  const write = (text: string) =>
    ok<{ commit: string | null }>(daemon, 'PUT', `${ben}/files/MEMORY.md`, { text });

  const { commit } = await write('- Erster Text');
  expect(await ok<HistoryEntry[]>(daemon, 'GET', `${ben}/history`)).toContainEqual(
    expect.objectContaining({ hash: commit }),
  );

  // No commit can be made while the branch is locked.
  writeFileSync(path('.git/refs/heads/main.lock'), '');
  expect((await write('- Zweiter Text')).commit).toBeNull();
  // The second text is saved but in no commit, so a reset would lose it for good. It must be
  // refused, and the file must stay as it is.
  expect((await daemon.api('POST', `${ben}/reset`, { hash: commit })).status).toBe(409);
  expect(readFileSync(path('agents/ben/MEMORY.md'), 'utf8')).toBe('- Zweiter Text\n');
  expect((await ok<{ diff: string }>(daemon, 'GET', `${ben}/history/${commit}`)).diff).toContain(
    '+- Erster Text',
  );

  cpSync(path('agents/ben'), path('agents/ben-kopie'), { recursive: true });
  await ok(daemon, 'DELETE', ben);
  await hire(daemon, 'Cleo', { level: 'L0' });
  const { agents } = await ok<AppState>(daemon, 'GET', '/api/state');
  // The copied folder must not turn up as an agent, and Ben must stay deleted.
  expect(agents.map(({ name }) => name).sort()).toEqual(['Ada', 'CEO', 'Cleo']);
});
