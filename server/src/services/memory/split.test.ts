import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { statement } from '#db/statements.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { initMemorySplit } from './split.ts';

test('the owner decides once which parts of the former memory are for everybody', async () => {
  const { engine, store, owner, mia } = await (async () => {
    const test = await startWithPeople();
    return { ...test, store: test.engine.store };
  })();
  const { config, memory } = engine;
  const header = config.memory('norv', null);
  const split = { shared: ['line:1', 'x'] };
  expect((await owner.api('POST', '/api/memory/split', split)).status).toBe(409);

  config.writeNorvFile('MEMORY.md', `${header}- Mag Tee\n* Firma in Kiel\n-\n`, 'human');
  const add = (text: string) =>
    memory.createFact({ scope: 'norv', kind: 'fact', text, sourceType: 'pelko', userId: OWNER_ID }).id;
  const [shared, own] = [add('Die Firma heißt Nord.'), add('Ist verheiratet.')];
  statement(store.db, 'UPDATE memory_entries SET review = 1').run();
  store.deleteHeartbeat('memory:split');
  initMemorySplit(engine);

  const sharedMemory = () => config.norvContext(mia.id).norvMemory;
  expect(sharedMemory()).toBe('');
  const { body } = await owner.api<{ items: { id: string; text: string }[] }>('GET', '/api/memory/split');
  expect(body).toMatchObject({ pending: true });
  expect(body.items.map(({ id, text }) => [id, text])).toEqual([
    ['line:0', 'Mag Tee'],
    ['line:1', 'Firma in Kiel'],
    [own, 'Ist verheiratet.'],
    [shared, 'Die Firma heißt Nord.'],
  ]);
  expect((await mia.api('POST', '/api/memory/split', split)).status).toBe(403);

  const applied = await owner.api('POST', '/api/memory/split', { shared: ['line:1', shared] });
  expect(applied.body).toEqual({ shared: 2, private: 1 });
  expect([sharedMemory(), config.memory('person', null, OWNER_ID)]).toEqual([
    '- Firma in Kiel',
    expect.stringContaining('- Mag Tee\n'),
  ]);
  expect(config.memory('norv', null)).toBe(`${header}- Firma in Kiel\n`);
  expect(memory.facts({ userId: mia.id }).map(({ id }) => id)).toEqual([shared]);
  expect(await memory.search('Firma verheiratet', { userId: mia.id })).toHaveLength(1);
  expect((await owner.api('POST', '/api/memory/split', split)).status).toBe(409);
});
