import { afterEach, expect, type Mock, test, vi } from 'vitest';
import { testAgent, testRound } from '#db/store/testing.ts';
import { instruct, startAction } from '#services/live/actions.ts';
import { userWrite, writeDataset } from '#services/live/datasets/write.ts';
import { createPush, pushStatesFor } from '#services/live/rules/push.ts';
import { createRule } from '#services/live/rules/triggers.ts';
import { configureHook, hookPath, hookStatus } from '#services/live/share/hook.ts';
import { createLink, shareDatasets } from '#services/live/share/links.ts';
import { approveSource } from '#services/live/sources/approve.ts';
import { goOnWithoutLostSources } from '#services/live/sources/lost.ts';
import { setLive, setPinned } from '#services/live/switch.ts';
import { setTriggerPaused } from '#services/live/triggers/approval.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

vi.mock(import('#services/live/actions.ts'), { spy: true });
vi.mock(import('#services/live/datasets/write.ts'), { spy: true });
vi.mock(import('#services/live/rules/push.ts'), { spy: true });
vi.mock(import('#services/live/rules/triggers.ts'), { spy: true });
vi.mock(import('#services/live/share/hook.ts'), { spy: true });
vi.mock(import('#services/live/share/links.ts'), { spy: true });
vi.mock(import('#services/live/sources/approve.ts'), { spy: true });
vi.mock(import('#services/live/sources/lost.ts'), { spy: true });
vi.mock(import('#services/live/switch.ts'), { spy: true });
vi.mock(import('#services/live/triggers/approval.ts'), { spy: true });

afterEach(() => {
  vi.unstubAllEnvs();
});

/** The operations that routes call, each with the service as its first argument. */
const CALLED = {
  ...{ setLive, setPinned, userWrite, instruct, startAction, setTriggerPaused, approveSource },
  ...{ createRule, createPush, configureHook, createLink, shareDatasets, goOnWithoutLostSources },
};

/** Creates a live page in a round of Olga and Mia. What the routes call is recorded, and refuses nothing. */
async function withLivePage() {
  const calls: unknown[][] = [];
  for (const [name, called] of Object.entries(CALLED)) {
    (called as unknown as Mock).mockImplementation((_service: unknown, ...args: unknown[]) => {
      calls.push([name, ...args]);
      return {};
    });
  }
  vi.mocked(hookPath).mockImplementation((_share, id) => `/hook/${id}/key`);
  vi.mocked(hookStatus).mockReturnValue({
    dataset: 'Preise',
    mode: 'set',
    today: 1,
    maxPerDay: 500,
    lastCall: null,
    isMissing: false,
    refused: [],
  });
  (pushStatesFor as Mock).mockImplementation((_rules, _id, user) => [{ name: `~push:${user}` }]);
  const server = await startWithPeople();
  const { owner, mia } = server;
  const { store } = server.engine;
  const { agent } = testAgent(store);
  const chatId = testRound(store, owner.id, [mia.id], [agent.id]);
  const values = { id: 'art_1', agentId: agent.id, chatId, title: 'Preise', path: '/1', bytes: 1 };
  store.createArtifact({ ...values, kind: 'html' });
  store.setArtifactLive('art_1', { datasets: { 'Preise & Co': {} } });
  writeDataset(server.engine.live, 'art_1', 'Preise & Co', 'set', 3, { origin: 'agent', actor: agent.id });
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
      ['userWrite', 'art_1', 'Preise & Co', null, { origin: 'user', by: mia.id, version: 2, gesture: false }],
    ],
    [
      'POST',
      'instruct',
      { text: 'Bitte neu', messageId: 'msg_0123456789abcdef' },
      ['instruct', 'art_1', 'Bitte neu', null, mia.id, { messageId: 'msg_0123456789abcdef', ageMs: 0 }],
    ],
    [
      'POST',
      'actions/laden',
      { args: [1], confirmed: true },
      ['startAction', 'art_1', 'laden', [1], { confirmed: true }],
    ],
  ];
  const decided: typeof open = [
    ['PUT', 'live', { live: true }, ['setLive', 'art_1', true]],
    ['PUT', 'triggers/~u:1', { rule: 'abc' }, ['setTriggerPaused', 'art_1', '~u:1', false, 'abc']],
    ['POST', 'triggers', { when: 1 }, ['createRule', 'art_1', { when: 1 }, owner.id]],
    ['POST', 'push-rules', { when: 1 }, ['createPush', 'art_1', { when: 1 }, owner.id]],
    ['POST', 'sources/x/approve', { hash: 'abc' }, ['approveSource', 'art_1', 'x', 'abc', owner.id]],
    [
      'DELETE',
      'lost-sources',
      {},
      ['goOnWithoutLostSources', expect.objectContaining({ id: 'art_1' }), owner.id],
    ],
    [
      'PUT',
      'hook',
      { dataset: 'Preise', mode: 'x' },
      ['configureHook', 'art_1', { dataset: 'Preise', mode: 'set' }, owner.id],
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

test('an instruction is sent once, also if the page has another maintainer by now, and never after hours', async () => {
  const { engine, owner, calls } = await withLivePage();
  const { chat } = testAgent(engine.store);
  const id = 'msg_0123456789abcdef';
  const wish = { id: 'w1', until: Date.now() + 60_000, age: 3 * 3_600_000 };
  const send = () =>
    owner.api('POST', '/api/artifacts/art_1/instruct', { text: 'Neue Spalte', messageId: id, wish });
  expect(await send()).toMatchObject({ status: 409 });
  engine.store.addMessage({ id, chatId: chat.id, author: 'human', text: 'Neue Spalte', userId: owner.id });
  expect(await send()).toMatchObject({ status: 200, body: { id, chatId: chat.id } });
  expect(calls).toEqual([]);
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
  const create = () => owner.api('POST', '/api/artifacts/art_1/links', { name: 'Oma', datasets: [] });
  expect((await create()).status).toBe(200);
  expect(calls).toEqual([['createLink', 'art_1', 'Oma', owner.id, []]]);
  vi.stubEnv('NORV_MODE', 'server');
  vi.stubEnv('NORV_VISIBILITY', 'invisible');
  expect(await create()).toMatchObject({
    status: 409,
    body: { error: expect.stringContaining('solange Norvd unsichtbar ist') },
  });
  expect(calls).toHaveLength(1);
});
