/*
 * Tests the memory routes through requests of different people: who may see and change a fact,
 * whom a new one belongs to, when it counts as being in a memory file, how search parameters are
 * read, and what a refused settings request leaves behind. Most tests replace single methods of
 * the memory with fakes and compare the arguments that arrive there; the one about memory files
 * uses the engine's own memory. Requests within a test build on each other, so their order counts.
 */
import { ENTERED_BY_PERSON, type MemoryEntry } from '@norv/shared/records/memory';
import { expect, test, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { testAgent } from '#db/store/testing.ts';
import { markPromoted } from '#services/memory/facts/promotion.ts';
import type { Memory } from '#services/memory/index.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

test('people can change only their own facts, and the owner the shared ones', async () => {
  // Null as the owner marks a shared fact. The fake below checks with `in`, so a fact with a null
  // owner is still found, and only an id that is not listed counts as missing.
  const owners: Record<string, string | null> = { fct_shared: null };
  const forgotten: string[] = [];
  const memory: Partial<Memory> = {
    fact: (id) => (id in owners ? ({ id, userId: owners[id] } as MemoryEntry) : null),
    chain: () => [],
    forget: (id) => {
      forgotten.push(id);
      return { ok: true };
    },
  };
  const { owner, mia } = await startWithPeople({ memory });
  // Mia's id exists only after the start. The fake looks into `owners` at each call, so the entry
  // can be added now.
  owners.fct_mia = mia.id;
  const ask = async (person: typeof mia, method: string, id: string) =>
    (await person.api(method, `/api/memory/facts/${id}`)).status;
  expect([await ask(mia, 'GET', 'fct_shared'), await ask(mia, 'DELETE', 'fct_shared')]).toEqual([200, 403]);
  // The owner of the installation has no access to Mia's fact either. The answer is 404 and not
  // 403, the same as for a fact that does not exist.
  expect([await ask(owner, 'GET', 'fct_mia'), await ask(owner, 'DELETE', 'fct_mia')]).toEqual([404, 404]);
  expect([await ask(mia, 'DELETE', 'fct_mia'), await ask(owner, 'DELETE', 'fct_shared')]).toEqual([200, 200]);
  // Only the two permitted deletions reached `forget`; the refused ones stopped before it.
  expect([await ask(owner, 'GET', 'fct_none'), forgotten]).toEqual([404, ['fct_mia', 'fct_shared']]);
});

test('a new fact belongs to the person who writes it, unless the owner shares it', async () => {
  const createFact = vi.fn(() => ({}) as MemoryEntry);
  const { owner, mia } = await startWithPeople({ memory: { createFact } });
  const create = async (person: typeof mia, body: object) =>
    (await person.api('POST', '/api/memory/facts', { text: 'Mag Tee', ...body })).status;
  // A member who shares gets 403, an unknown kind gets 400, and neither request may reach the
  // memory.
  expect([await create(mia, { shared: true }), await create(mia, { kind: 'rumour' })]).toEqual([403, 400]);
  expect(createFact).not.toHaveBeenCalled();
  // Each field here falls back: the string 'true' does not count as sharing, a lesson without an
  // agent becomes a 'fact', the unknown scope becomes 'norv', and the missing importance becomes
  // 3.
  await create(mia, { shared: 'true', kind: 'lesson', scope: 'private' });
  await create(owner, { shared: true, kind: 'lesson', agentId: 'agt_1', importance: 5 });
  expect(createFact.mock.calls).toMatchObject([
    [{ userId: mia.id, kind: 'fact', scope: 'norv', importance: 3, viewer: mia.id }],
    [{ userId: null, kind: 'lesson', agentId: 'agt_1', importance: 5, viewer: owner.id }],
  ]);
});

test('a fact is in a memory file only while its line is there, not when it was merely proposed', async () => {
  const { engine, mia } = await startWithPeople();
  const fact = engine.memory.createFact({
    scope: 'norv',
    kind: 'fact',
    text: 'Mag Tee',
    sourceType: ENTERED_BY_PERSON,
    userId: mia.id,
  });
  // Promotion alone must not count. The state turns true only after the request to `/memory`
  // further down.
  markPromoted(engine, fact.id);
  // Checks all three routes that add the file state, the list, the search and the single fact, so
  // that they cannot drift apart.
  const expectInFile = async (inMemoryFile: boolean) => {
    const get = async (path: string) => (await mia.api('GET', `/api/memory/${path}`)).body;
    expect(await get('facts')).toMatchObject([{ inMemoryFile }]);
    expect(await get('search?q=Tee')).toMatchObject([{ memoryEntry: { inMemoryFile } }]);
    expect(await get(`facts/${fact.id}`)).toMatchObject({ fact: { inMemoryFile } });
  };
  await expectInFile(false);
  await mia.api('POST', `/api/memory/facts/${fact.id}/memory`);
  await expectInFile(true);
});

test('a search includes the whole first and last day', async () => {
  const search = vi.fn(async () => []);
  const { engine, mia, tom } = await startWithPeople({ memory: { search } });
  const { id } = testAgent(engine.store, { visibility: 'private' }, tom.id).agent;
  const find = async (query: string) => (await mia.api('GET', `/api/memory/search?${query}`)).body;
  // A blank text, an agent that Mia may not see and an unknown kind each give an empty list
  // without asking the memory.
  for (const query of ['q=%20%20', `q=tee&agent=${id}`, 'q=tee&kind=rumour'])
    expect(await find(query)).toEqual([]);
  expect(search).not.toHaveBeenCalled();

  // The unknown area becomes 'all', and `k=x` is not a number, so the default of 20 applies.
  await find('q=%20tee&area=everywhere&from=2026-03-01&until=2026-03-01&k=x');
  // An unreadable date is dropped, and a date that comes with a time is kept to the second instead
  // of being stretched to the end of the day.
  await find('q=tee&area=facts&from=gestern&until=2026-03-01T10:00:00Z&old=1&k=5');
  // The day is meant at +01:00, so it runs from 2026-02-28T23:00:00.000Z to
  // 2026-03-01T22:59:59.999Z.
  const day = (time: string) => new Date(`2026-03-01T${time}+01:00`).toISOString();
  expect(search.mock.calls).toMatchObject([
    ['tee', { area: 'all', from: day('00:00:00.000'), until: day('23:59:59.999'), k: 20, userId: mia.id }],
    ['tee', { area: 'facts', from: undefined, until: '2026-03-01T10:00:00.000Z', withOld: true, k: 5 }],
  ]);
});

test('the settings of learning are stored even if the memory refuses its own', async () => {
  const learning = { configure: vi.fn(() => ({ check: false, retro: true })) };
  const configure = vi.fn(() => {
    throw new HttpError(400, 'Ungültige Gewichte');
  });
  const { owner, mia } = await startWithPeople({
    learning,
    memory: { configure },
  });
  expect((await mia.api('PUT', '/api/memory/settings', { check: false })).status).toBe(403);
  expect((await owner.api('PUT', '/api/memory/settings', { check: false, weights: null })).status).toBe(400);
  // `toEqual` ignores undefined properties, so the fields that were not sent need no mention. The
  // single call also shows that Mia's refused request changed nothing.
  expect(learning.configure.mock.calls).toEqual([[{ check: false }]]);
  expect(configure.mock.calls).toEqual([[{ weights: null }]]);
});
