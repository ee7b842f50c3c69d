import { afterEach, expect, test, vi } from 'vitest';
import { testAgent, testRound } from '#db/store/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

afterEach(() => {
  vi.unstubAllEnvs();
});

/** Creates a live page in a round of Olga and Mia. The services record their calls and refuse nothing. */
async function withLivePage() {
  const calls: unknown[][] = [];
  const noted = (...names: string[]) =>
    Object.fromEntries(
      names.map((name) => [
        name,
        (...args: unknown[]) => {
          calls.push([name, ...args]);
          return {};
        },
      ]),
    );
  const server = await startWithPeople();
  Object.assign(server.engine.share, noted('configure', 'createLink', 'shareDatasets', 'remove'), {
    path: (id: string) => `/hook/${id}/key`,
    status: () => ({ dataset: 'Preise', mode: 'set', today: 1, maxPerDay: 500, lastCall: null }),
  });
  Object.assign(
    server.engine.live,
    noted('setLive', 'setPinned', 'userWrite', 'instruct', 'action', 'setTriggerPaused', 'approveSource'),
  );
  Object.assign(server.engine.rules, noted('create', 'createPush'), {
    pushStatesFor: (_id: string, user: string) => [{ name: `~push:${user}` }],
  });
  const { owner, mia } = server;
  const { store } = server.engine;
  const { agent } = testAgent(store);
  const chatId = testRound(store, owner.id, [mia.id], [agent.id]);
  const values = { id: 'art_1', agentId: agent.id, chatId, title: 'Preise', path: '/1', bytes: 1 };
  store.createArtifact({ ...values, kind: 'html' });
  store.setArtifactLive('art_1', { datasets: { 'Preise & Co': {} } });
  server.engine.live.write('art_1', 'Preise & Co', 'set', 3, { origin: 'agent', actor: agent.id });
  return { ...server, calls };
}

test('everybody in a round can use a live page, but only the creator can change what runs automatically', async () => {
  const { owner, mia, calls } = await withLivePage();
  const open: [method: string, path: string, body: object, call: unknown[]][] = [
    ['PUT', 'pin', { pinned: 'ja' }, ['setPinned', 'art_1', false]],
    [
      'PUT',
      'data/Preise%20%26%20Co',
      { origin: 'agent', rev: 1.5, version: 2, gesture: 1 },
      ['userWrite', 'art_1', 'Preise & Co', null, { origin: 'user', version: 2, gesture: false }],
    ],
    ['POST', 'instruct', { text: 'Bitte neu' }, ['instruct', 'art_1', 'Bitte neu', null, mia.id]],
    [
      'POST',
      'actions/laden',
      { args: [1], confirmed: true },
      ['action', 'art_1', 'laden', [1], { confirmed: true }],
    ],
  ];
  const decided: typeof open = [
    ['PUT', 'live', { live: true }, ['setLive', 'art_1', true]],
    ['PUT', 'triggers/~u:1', { rule: 'abc' }, ['setTriggerPaused', 'art_1', '~u:1', false, 'abc']],
    ['POST', 'triggers', { when: 1 }, ['create', 'art_1', { when: 1 }, owner.id]],
    ['POST', 'push-rules', { when: 1 }, ['createPush', 'art_1', { when: 1 }, owner.id]],
    ['POST', 'sources/x/approve', { hash: 'abc' }, ['approveSource', 'art_1', 'x', 'abc', owner.id]],
    [
      'PUT',
      'hook',
      { dataset: 'Preise', mode: 'x' },
      ['configure', 'art_1', { dataset: 'Preise', mode: 'set' }, owner.id],
    ],
    ['PATCH', 'links/l1', { addDatasets: ['a', 5, 'a'] }, ['shareDatasets', 'art_1', 'l1', ['a'], owner.id]],
  ];
  for (const [method, path, body] of decided) {
    expect([path, (await mia.api(method, `/api/artifacts/art_1/${path}`, body)).status]).toEqual([path, 403]);
  }
  expect(calls).toEqual([]);
  for (const [person, asked] of [
    [mia, open],
    [owner, decided],
  ] as const) {
    for (const [method, path, body, call] of asked) {
      const { status } = await person.api(method, `/api/artifacts/art_1/${path}`, body);
      expect([status, calls.at(-1)]).toEqual([200, call]);
    }
  }
});

test('only the creator sees the addresses of the webhook and the links', async () => {
  const { owner, mia } = await withLivePage();
  const ask = async (person: typeof mia, what: string) =>
    await person.api<{ url?: string }>('GET', `/api/artifacts/art_1/${what}`);
  expect([(await ask(mia, 'hook')).status, (await ask(mia, 'links')).status]).toEqual([403, 403]);
  expect((await ask(owner, 'hook')).body).toMatchObject({
    url: expect.stringMatching(/^http:.*\/hook\/art_1\/key$/),
    dataset: 'Preise',
    local: true,
  });
  vi.stubEnv('NORV_WEBHOOK_BASE_URL', 'https://norv.example/');
  expect((await ask(owner, 'hook')).body).toMatchObject({
    url: 'https://norv.example/hook/art_1/key',
    local: false,
    hint: expect.stringContaining('schreibt in „Preise“'),
  });
  expect((await ask(mia, 'push-rules')).body).toEqual([{ name: `~push:${mia.id}` }]);
  expect((await ask(mia, 'data/Preise%20%26%20Co')).body).toMatchObject({ value: 3 });
  expect((await ask(mia, 'data/Kurse')).body).toEqual({ error: 'Datensatz „Kurse“ gibt es nicht.' });
});

test('an invisible server creates no links, because nobody could open them', async () => {
  const { owner, calls } = await withLivePage();
  const create = () => owner.api('POST', '/api/artifacts/art_1/links', { name: 'Oma' });
  expect((await create()).status).toBe(200);
  expect(calls).toEqual([['createLink', 'art_1', 'Oma', owner.id]]);
  vi.stubEnv('NORV_MODE', 'server');
  vi.stubEnv('NORV_VISIBILITY', 'invisible');
  expect(await create()).toMatchObject({
    status: 409,
    body: { error: expect.stringContaining('solange Norvd unsichtbar ist') },
  });
  expect(calls).toHaveLength(1);
});
