/*
 * Checks when attachments can be removed, when new voices are proposed, and how a change is merged
 * into an agent's voice settings. Each test starts its own engine with people and calls the routes
 * as the owner or as Mia. The voice tests replace methods of the engine with ones that record
 * their arguments, and compare these records at the end.
 */
import { existsSync } from 'node:fs';
import type { Agent } from '@norv/shared/records/agent';
import { expect, test, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

test('an attachment can be removed with its file until it has been sent', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { store, attachments } = engine;
  const { chat } = testAgent(store);
  const upload = async () => {
    const data = Buffer.from('Hallo');
    const file = { name: 'a.txt', mime: 'text/plain', data, voice: false, durationMs: null };
    const { id } = await attachments.upload(chat.id, file);
    return { id, path: attachments.path(id).path };
  };
  // Two uploads of the same content. One stays a draft, the other is sent with a message, so that
  // the difference in the answers comes only from the sending.
  const [draft, sent] = [await upload(), await upload()];
  await owner.api('POST', `/api/chats/${chat.id}/messages`, { text: 'Hier', attachments: [sent.id] });

  const remove = async (person: typeof mia, id: string) =>
    (await person.api('DELETE', `/api/attachments/${id}`)).status;
  // Mia gets a 404 because the chat is not hers, and the owner gets a 409 because the message
  // already refers to the file.
  expect([await remove(mia, draft.id), await remove(owner, sent.id)]).toEqual([404, 409]);
  expect([await remove(owner, 'att_none'), await remove(owner, draft.id)]).toEqual([404, 200]);
  expect([existsSync(draft.path), existsSync(sent.path)]).toEqual([false, true]);
  expect((await owner.api('GET', `/api/attachments/${draft.id}/meta`)).status).toBe(404);
  expect((await owner.api('GET', `/api/attachments/${sent.id}/meta`)).body).toMatchObject({ name: 'a.txt' });
  // The message above can still set off work in the chat's queue. Waiting for it keeps that work
  // from running on after the test.
  await whenIdle(engine);
});

test('new voices are proposed in the background, and a failure does not matter', async () => {
  const keys: unknown[] = [];
  const { engine, owner } = await startWithPeople();
  vi.spyOn(engine.voices, 'setKey').mockImplementation((...call) => void keys.push(call));
  const cards: unknown[] = [];
  engine.voicesBulkCard = (options) => {
    cards.push(options);
    // Each proposal fails, and still the key requests must answer with 200.
    return Promise.reject(new Error('Der Anbieter antwortet nicht'));
  };
  // The first key is trimmed to "abc". The second is empty after the trim and reaches setKey as
  // null, which removes the key.
  for (const key of [' abc ', '  ']) {
    expect((await owner.api('PUT', '/api/voices/elevenlabs/key', { key })).status).toBe(200);
  }
  await owner.api('PUT', '/api/voices/language', { language: 'fr' });
  expect(keys).toEqual([
    ['elevenlabs', 'abc'],
    ['elevenlabs', null],
  ]);
  // Three requests lead to two proposals: one without options for the new key, none for the
  // removed key, and one with replace for the language.
  expect(cards).toEqual([undefined, { replace: true }]);
});

test("a change of an agent's voice keeps the fields that it does not contain", async () => {
  const wishes: unknown[] = [];
  const { engine, owner, mia } = await startWithPeople();
  vi.spyOn(engine.voices, 'proposals').mockImplementation(async (_id, config) => {
    wishes.push(config);
    return [];
  });
  // The name and role matter at the end, where the wish has to be derived from them.
  const made = { name: 'Ada', role: 'Buchhaltung' };
  const { agent } = (await owner.api<{ agent: Agent }>('POST', '/api/agents', made)).body;
  const path = `/api/agents/${agent.id}/voice`;
  const after = async (change: object) => {
    // Mia makes the changes to show that this route does not need the owner.
    expect(await mia.api('PUT', path, change)).toMatchObject({ status: 200 });
    return (await mia.api<{ config: object }>('GET', path)).body.config;
  };
  const voice = { provider: 'openai', voice: 'alloy' };
  expect(await after({ ...voice, wish: { gender: 'female' } })).toMatchObject(voice);
  // The change names only the tempo, so the provider, voice and wish from the change before must
  // still be there. In the next one, null removes the wish and leaves the rest.
  expect(await after({ tempo: 1.1 })).toMatchObject({ ...voice, tempo: 1.1, wish: { gender: 'female' } });
  expect(await after({ wish: null })).toEqual({ ...voice, tempo: 1.1 });
  // Without a wish, the voice is chosen by the agent's name and role.
  expect(wishes.at(-1)).toMatchObject({ wish: { gender: 'female', character: ['factual', 'calm'] } });
});
