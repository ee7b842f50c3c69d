/*
 * Checks the client of the skills directory against a fake server that records the queries it
 * gets. Each test starts its own server and client, so no cache is shared between tests. One test
 * covers filtering, ranking and matching with the library, the other covers caching, errors and
 * the limits of a query.
 */
import type { Skill } from '@norv/shared/records/skills';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  type DirectorySkill,
  startSkillsDirectory,
} from '../../../../../test/fakes/services/skills-directory.ts';
import { SkillsSh } from './directory.ts';

const entry = (source: string, skillId: string, values: Partial<DirectorySkill> = {}): DirectorySkill => ({
  ...{ id: `${source}/${skillId}`, skillId, source },
  ...values,
});

async function start(...skills: DirectorySkill[]) {
  const directory = await startSkillsDirectory(skills);
  onTestFinished(() => directory.close());
  // The client resolves `/api/search` from the root, so the path `/ignored` must drop out of the
  // request.
  return { directory, client: new SkillsSh({ baseUrl: `${directory.url}/ignored` }) };
}

const gitSkill = (id: string, slug: string, sourceLocation: string) =>
  ({ id, slug, sourceType: 'git', sourceLocation }) as Skill;

test('a search gives the most installed skills, and marks those of the library', async () => {
  // Counts are rounded and never negative: 12.6 gives 13, while -5 and null give 0. The sources
  // with one, an empty or three parts and the skill `a b` must disappear.
  const { client } = await start(
    entry('acme/skills', 'few', { installs: -5, name: '' }),
    entry('acme/skills', 'many', { installs: 12.6, name: 'Viele' }),
    entry('acme/skills', 'none', { installs: null }),
    entry('acme/skills', 'own-name', { installs: 1 }),
    ...['acme', '/skills', 'acme/skills/more'].map((source) => entry(source, 'x')),
    entry('acme/skills', 'a b'),
  );
  // `skl_1` matches by the last part of its path, whatever the case of the URL, and `skl_2` by its
  // slug. `skl_3` has the right slug but another repository, so `few` stays unmarked.
  const library = [
    gitSkill('skl_1', 'x', 'https://github.com/Acme/Skills#skills/many'),
    gitSkill('skl_2', 'own-name', 'https://github.com/acme/skills#skills/other'),
    gitSkill('skl_3', 'few', 'https://github.com/acme/skills-two#few'),
  ];
  const hits = await client.search('  PDF ', library);
  expect(hits.map(({ id, name, installs, skillId }) => [id, name, installs, skillId])).toEqual([
    ['acme/skills/many', 'Viele', 13, 'skl_1'],
    ['acme/skills/own-name', 'own-name', 1, 'skl_2'],
    ['acme/skills/few', 'few', 0, null],
    ['acme/skills/none', 'none', 0, null],
  ]);
  expect(hits[0]?.link).toBe('https://skills.sh/acme/skills/many');
});

test('answers are cached for ten minutes, and failures are not', async () => {
  const { directory, client } = await start(entry('acme/skills', 'a'));
  const now = vi.spyOn(Date, 'now');
  onTestFinished(() => now.mockRestore());
  // All three become the key `pdf`, so only the first reaches the server, in its own spelling.
  for (const query of ['PDF', ' pdf', 'Pdf']) await client.search(query, []);
  expect(directory.queries).toEqual(['PDF']);
  // Stops the clock at an age of at least 600,000 ms, at which an entry no longer counts as fresh.
  now.mockReturnValue(Date.now() + 600_000);
  await client.search('x'.repeat(90), []);
  directory.status = 503;
  await expect(client.search('pdf', [])).rejects.toThrow('skills.sh nicht erreichbar (HTTP 503).');
  directory.status = 200;
  directory.answer = { skills: [{ id: 'a' }] };
  await expect(client.search('pdf', [])).rejects.toThrow('skills.sh: unerwartete Antwort.');
  // `pdf` appears twice because the failed first attempt left nothing in the cache. The 90
  // characters were cut to 80.
  expect(directory.queries).toEqual(['PDF', 'x'.repeat(80), 'pdf', 'pdf']);
  await expect(client.search(' p ', [])).rejects.toMatchObject({ status: 400 });
});
