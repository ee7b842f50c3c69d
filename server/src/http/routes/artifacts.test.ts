/*
 * Checks which pages people find in the list of artifacts, how its filters treat odd values, and
 * who may open a single page. All tests start from the same three pages: Ada and Bo belong to the
 * owner, Cem to Mia. Because each title equals the name of the agent that made the page, the
 * results can be compared as short texts.
 */
import type { Artifact } from '@norv/shared/records/artifact';
import type { LiveSummary } from '@norv/shared/records/live';
import { expect, test } from 'vitest';
import { testAgent, testProject } from '#db/store/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

/** Creates a server on which each agent has made a page with its own name, in a project. The last one is Mia's. */
async function withPages() {
  const server = await startWithPeople();
  // The pages below refer to this department as 'einkauf', the ID that results from the name.
  server.engine.departments.create({ name: 'Einkauf' });
  const { store } = server.engine;
  const page = (name: string, person: string, departmentId: string) => {
    const { agent } = testAgent(store, { name });
    const projectId = testProject(store, `prj_${name}`, { departmentId });
    const chatId = store.newChat(agent.id, projectId, person).id;
    const values = { id: `art_${name}`, agentId: agent.id, chatId, title: name, path: `/${name}`, bytes: 1 };
    store.createArtifact({ ...values, kind: 'html' });
  };
  page('Ada', server.owner.id, 'einkauf');
  // No department has this ID, so Bo stands for a page whose department no longer counts.
  page('Bo', server.owner.id, 'dep_gone');
  page('Cem', server.mia.id, 'einkauf');
  return server;
}

test('people can find only their own pages, by department and title', async () => {
  const { owner, mia } = await withPages();
  const titles = async (person: typeof mia, query = '') =>
    (await person.api<Artifact[]>('GET', `/api/artifacts?${query}`)).body.map(({ title }) => title).join(' ');
  // The newest page comes first: Ada was created before Bo and is listed after it.
  expect([await titles(owner), await titles(mia)]).toEqual(['Bo Ada', 'Cem']);
  expect(await titles(owner, 'departmentId=einkauf')).toBe('Ada');
  // A project with an unknown department is found under 'none', so its pages don't vanish from
  // every filter.
  expect(await titles(owner, 'departmentId=none')).toBe('Bo');
  // Unusable values act as if they were missing: x is not a number, only '1' asks for live pages,
  // and a blank agentId is trimmed to nothing. The negative offset still starts at the first page.
  expect(await titles(owner, 'departmentId=all&limit=x&offset=-5&live=true&agentId=%20')).toBe('Bo Ada');
  expect(await titles(owner, 'live=1')).toBe('');
  // The query is trimmed to 'a' and ignores case, so it finds Ada but not Bo.
  expect(await titles(owner, 'q=%20a&limit=1')).toBe('Ada');
  expect(await titles(owner, 'offset=1')).toBe('Ada');
});

test('a page with its versions, and the list of live pages, are available only to those who may see them', async () => {
  const { owner, mia, engine } = await withPages();
  for (const name of ['Ada', 'Bo', 'Cem']) engine.live.enable(`art_${name}`, { datasets: {} });
  expect((await owner.api('GET', '/api/artifacts/art_Ada')).body).toMatchObject({
    artifact: { id: 'art_Ada', version: 1 },
    versions: [{ version: 1, bytes: 1 }],
  });
  const refusal = async (person: typeof mia, id: string) =>
    (await person.api<{ error: string }>('GET', `/api/artifacts/${id}`)).body.error;
  // The two texts differ on purpose of the test: a page of someone else is refused with another
  // message than an ID that doesn't exist.
  expect(await refusal(mia, 'art_Ada')).toBe('Nicht gefunden');
  expect(await refusal(owner, 'art_none')).toBe('Artefakt nicht gefunden');

  const live = async (person: typeof mia) =>
    (await person.api<LiveSummary[]>('GET', '/api/live-artifacts')).body.map(({ artifactId }) => artifactId);
  expect([await live(owner), await live(mia)]).toEqual([['art_Bo', 'art_Ada'], ['art_Cem']]);
});
