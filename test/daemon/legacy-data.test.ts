/*
 * Turns a fresh data folder back into one with the names of an earlier release and checks that the
 * daemon converts it. A first daemon creates an agent, a project and a fact, and after its end the
 * test rewrites their files with the daemon's own name tables, read in reverse. A second daemon
 * has to find everything again from these files alone and restore today's names. A third one must
 * find nothing left to convert.
 */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AppState } from '@norv/shared/records/state';
import { expect, test } from 'vitest';
import {
  AGENT_COMMENTS,
  AGENT_KEYS,
  AGENT_VALUES,
  MEMORY_ENTRY_KEYS,
  MEMORY_ENTRY_VALUES,
  type Names,
  PROJECT_COMMENTS,
  PROJECT_KEYS,
  PROJECT_VALUES,
  type Values,
} from '../../server/src/services/installation/legacy-data/names.ts';
import { startDaemon } from './start.ts';

test('a data folder of an earlier release starts with its agents, projects and facts', async () => {
  const first = await startDaemon();
  const { dataDir } = first;
  await first.api('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' });
  await first.api('POST', '/api/projects', { name: 'Umbau', goal: 'Ein Dach' });
  await first.api('POST', '/api/memory/facts', { text: 'Das Dach wird grün', kind: 'fact', scope: 'global' });
  const facts = join(dataDir, 'memory/facts.jsonl');
  // The fact may reach its file later than the request returns. Killing the daemon before that
  // could leave nothing to convert.
  await expect
    .poll(() => existsSync(facts) && readFileSync(facts, 'utf8'), { timeout: 20_000 })
    .toContain('grün');
  await first.kill();

  // Delete the database, so that the daemon has to read everything from the files.
  for (const name of readdirSync(dataDir).filter((name) => name.startsWith('norv.db')))
    rmSync(join(dataDir, name));
  const agent = join(dataDir, 'agents/ada/AGENT.md');
  // Kept to compare the converted file with it character by character at the end.
  const today = readFileSync(agent, 'utf8');
  const project = join(dataDir, 'projects/umbau/PROJECT.md');
  writeFileSync(agent, asBefore(today, AGENT_KEYS, AGENT_VALUES, AGENT_COMMENTS));
  writeFileSync(
    project,
    asBefore(readFileSync(project, 'utf8'), PROJECT_KEYS, PROJECT_VALUES, PROJECT_COMMENTS),
  );
  writeFileSync(facts, factsAsBefore(readFileSync(facts, 'utf8')));
  // Files come before the folders that hold them. If `projects` were renamed first, the path of
  // `PROJECT.md` would no longer exist, and the loop would silently skip it.
  const renames = [
    ['projects/umbau/PROJECT.md', 'projects/umbau/PROJEKT.md'],
    ['projects', 'projekte'],
    ['work', 'arbeit'],
    ['memory/facts.jsonl', 'memory/fakten.jsonl'],
    ['memory', 'gedaechtnis'],
  ] as const;
  for (const [now, old] of renames)
    if (existsSync(join(dataDir, now))) renameSync(join(dataDir, now), join(dataDir, old));
  // Makes sure that the old names are really in place, as the rest could otherwise pass without
  // any conversion.
  expect(readFileSync(agent, 'utf8')).toContain('\nrolle: Rechnet');

  const second = await startDaemon({ dataDir });
  expect(second.log()).toContain('[norvd] Datenordner auf englische Namen umgestellt');
  const { body } = await second.api<AppState>('GET', '/api/state');
  // The list of agents may hold others besides Ada, whereas the projects must match exactly.
  expect(body.agents.map(({ name, role }) => [name, role])).toContainEqual(['Ada', 'Rechnet']);
  expect(body.projects.map(({ name, goal }) => [name, goal])).toEqual([['Umbau', 'Ein Dach']]);
  await expect
    .poll(async () => JSON.stringify((await second.api('GET', '/api/memory/facts')).body), {
      timeout: 20_000,
    })
    .toContain('Das Dach wird grün');
  expect(readFileSync(agent, 'utf8')).toBe(today);
  await second.kill();
  const third = await startDaemon({ dataDir });
  expect(third.log()).not.toMatch(/Migration|umgestellt/);
});

/** Replaces today's names by those of earlier releases. */
function asBefore(text: string, keys: Names, values: Values, comments: Names): string {
  // Values go first, because their patterns look for today's field names, which the second loop
  // replaces. For example, `role: Rechnet` ends as `rolle: Rechnet`.
  let result = text;
  for (const [field, table] of Object.entries(values)) {
    for (const [old, now] of Object.entries(table)) {
      // The lookahead demands white space after the value, so a longer word that merely begins
      // with it stays as it is.
      result = result.replace(new RegExp(`^${field}: ${now}(?=\\s)`, 'm'), `${field}: ${old}`);
    }
  }
  for (const [old, now] of Object.entries(keys)) {
    result = result.replace(new RegExp(`^${now}:`, 'm'), `${old}:`);
  }
  for (const [old, now] of Object.entries(comments)) result = result.replace(`#${now}\n`, `#${old}\n`);
  return result;
}

function factsAsBefore(text: string): string {
  // Each line holds one entry, so all occurrences are replaced. The patterns rely on JSON without
  // spaces, as in `"kind":"fact"`, and values again precede keys.
  let result = text;
  for (const [field, table] of Object.entries(MEMORY_ENTRY_VALUES)) {
    for (const [old, now] of Object.entries(table))
      result = result.replaceAll(`"${field}":"${now}"`, `"${field}":"${old}"`);
  }
  for (const [old, now] of Object.entries(MEMORY_ENTRY_KEYS))
    result = result.replaceAll(`"${now}":`, `"${old}":`);
  return result;
}
