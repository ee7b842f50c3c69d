/*
 * Walks one installation through the whole split over HTTP: refused when nothing is pending,
 * listed, refused for a stale choice, applied, and refused again. The steps share one engine and
 * build on each other, so their order matters. Both the memory file and the fact rows are checked
 * from the owner's and from Mia's side.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { statement } from '#db/statements.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { listFacts } from './facts/rows.ts';
import { initMemorySplit } from './split.ts';

test('the owner decides once which parts of the former memory are for everybody', async () => {
  const { engine, store, owner, mia } = await (async () => {
    const test = await startWithPeople();
    return { ...test, store: test.engine.store };
  })();
  const { config, memory } = engine;
  const header = config.memory('norv', null);
  const split = { shared: ['x'] };
  expect((await owner.api('POST', '/api/memory/split', split)).status).toBe(409);

  config.writeNorvFile('MEMORY.md', `${header}- Mag Tee\n* Firma in Kiel\n-\n`, 'human');
  const add = (text: string) =>
    memory.createFact({ scope: 'norv', kind: 'fact', text, sourceType: 'pelko', userId: OWNER_ID }).id;
  const [shared, own] = [add('Die Firma heißt Nord.'), add('Ist verheiratet.')];
  statement(store.db, 'UPDATE memory_entries SET review = 1').run();
  // A stored setting makes initMemorySplit return at once, so it has to go before the new lines
  // and facts can turn the state to pending.
  store.deleteSetting('memory:split');
  initMemorySplit(engine);

  const sharedMemory = () => config.norvContext(mia.id).norvMemory;
  expect(sharedMemory()).toBe('');
  const { body } = await owner.api<{ items: { id: string; text: string }[] }>('GET', '/api/memory/split');
  expect(body).toMatchObject({ pending: true });
  // Lines come before facts, and the facts newest first, so the later "own" precedes "shared".
  const [tea = '', company = '', ...facts] = body.items.map(({ id }) => id);
  expect(body.items.map(({ text }) => text)).toEqual([
    'Mag Tee',
    'Firma in Kiel',
    'Ist verheiratet.',
    'Die Firma heißt Nord.',
  ]);
  expect(facts).toEqual([own, shared]);
  expect((await mia.api('POST', '/api/memory/split', split)).status).toBe(403);

  // Another line now stands where the marked one was. The marked line is still found, and a changed one is refused.
  const text = config.memory('norv', null);
  // A line's id is a hash of its text, so the longer line gets another id and the marked one is
  // unknown. The refusal comes before anything is written.
  config.writeNorvFile('MEMORY.md', text.replace('Firma in Kiel', 'Firma in Kiel pleite'), 'human');
  const refused = await owner.api('POST', '/api/memory/split', { shared: [company, shared] });
  expect(refused).toMatchObject({
    status: 409,
    body: { error: 'Das Gedächtnis wurde inzwischen geändert — sieh es dir neu an.' },
  });
  expect(sharedMemory()).toBe('');
  config.writeNorvFile('MEMORY.md', text.replace('- Mag Tee', '- Mag Kaffee\n- Mag Tee'), 'human');
  expect(tea).not.toBe(company);
  const applied = await owner.api('POST', '/api/memory/split', { shared: [company, shared] });
  // Shared are the Kiel line and the Nord fact. Private counts only lines, here tea and coffee,
  // not the fact that stays with the owner.
  expect(applied.body).toEqual({ shared: 2, private: 2 });
  expect([sharedMemory(), config.memory('person', null, OWNER_ID)]).toEqual([
    '- Firma in Kiel',
    expect.stringContaining('- Mag Tee\n'),
  ]);
  expect(config.memory('norv', null)).toBe(`${header}- Firma in Kiel\n`);
  expect(listFacts(engine, { userId: mia.id }).map(({ id }) => id)).toEqual([shared]);
  expect(await memory.search('Firma verheiratet', { userId: mia.id })).toHaveLength(1);
  expect((await owner.api('POST', '/api/memory/split', split)).status).toBe(409);
});
