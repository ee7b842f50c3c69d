/*
 * Checks the agent routes with requests from the owner and two other people: creating, reading,
 * changing and archiving agents, and listing and cancelling their commitments. The expected status
 * tells apart what a person can't see (404), what they see but may not do (403), and what they may
 * do with invalid values (400). The engine is used directly to prepare data and to confirm that
 * refused requests changed nothing.
 */
import type { Agent } from '@norv/shared/records/agent';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

test('people can create and change only the agents that they may', async () => {
  const { engine, owner, mia, tom } = await startWithPeople();
  const create = (person: typeof mia, body: object) =>
    person.api<{ agent: Agent }>('POST', '/api/agents', body);
  // A missing role, an empty name and a name that is not a text all get the same answer.
  for (const body of [{ name: 'Ada' }, { name: '', role: 'Rechnet' }, { name: 5, role: 'Rechnet' }]) {
    expect(await create(mia, body)).toMatchObject({
      status: 400,
      body: { error: 'name und role sind Pflicht' },
    });
  }
  expect(engine.store.agents()).toEqual([]);

  const { agent: mias } = (await create(mia, { name: 'Ada', role: 'Rechnet' })).body;
  const { agent: shared } = (await create(owner, { name: 'Bo', role: 'Schreibt' })).body;
  expect([mias.visibility, shared.visibility]).toEqual(['private', 'norv']);
  // Even the owner can't see a private agent of someone else, so it is answered like a missing
  // one.
  for (const person of [owner, tom]) {
    expect(await person.api('GET', `/api/agents/${mias.id}`)).toMatchObject({
      status: 404,
      body: { error: 'Agent nicht gefunden' },
    });
  }

  const path = `/api/agents/${shared.id}`;
  expect((await owner.api('GET', path)).body).toEqual(shared);
  // Mia may change a shared agent. That is why the invalid level gives a 400 and not a 403.
  expect(await mia.api('PATCH', path, { level: 'L4' })).toMatchObject({
    status: 400,
    body: { error: 'Ungültige Stufe' },
  });
  // The request succeeds in form, but the 5 is not taken over: the answer says 0.
  expect((await owner.api('PATCH', path, { monthlyBudgetEur: 5 })).body).toMatchObject({
    monthlyBudgetEur: 0,
  });
  expect((await mia.api('PATCH', path, { description: 'Briefe' })).body).toMatchObject({
    description: 'Briefe',
  });
  // Makes the configuration service throw a plain `Error`, which the route must turn into a 400
  // with the same message.
  const change = vi.spyOn(engine.config, 'change').mockImplementation(() => {
    throw new Error('effort: unbekannt');
  });
  expect(await owner.api('PATCH', path, { effort: 'max' })).toMatchObject({
    status: 400,
    body: { error: 'effort: unbekannt' },
  });
  // The deletions below need the real method again.
  change.mockRestore();

  // For each agent, the refused person comes before the permitted one, because the permitted
  // request archives it.
  for (const [person, agent, status] of [
    [mia, shared, 403],
    [owner, mias, 404],
    [mia, mias, 200],
    [owner, shared, 200],
  ] as const) {
    // The losses are asked for before the deletion, while the agent still exists. Both routes must
    // give the same status.
    const losses = await person.api('GET', `/api/agents/${agent.id}/losses`);
    expect([losses.status, (await person.api('DELETE', `/api/agents/${agent.id}`)).status]).toEqual([
      status,
      status,
    ]);
    expect(engine.store.archived(agent.id) !== null).toBe(status === 200);
  }
});

test("an agent's commitments are shown only to the people they were made to", async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const promise = (chatId: string, text: string) =>
    store.createCommitment({
      workspaceId: engine.workspaceId,
      agentId: agent.id,
      chatId,
      text,
      trigger: 'time',
    });
  const { id } = promise(chat.id, 'für Olga');
  // The same agent gets a second chat that belongs to Mia, so the two promises differ in whom they
  // were made to.
  promise(store.newChat(agent.id, null, mia.id).id, 'für Mia');
  const heartbeat = async (person: typeof mia) =>
    (await person.api<{ commitments: { text: string }[] }>('GET', `/api/agents/${agent.id}/heartbeat`)).body;

  // `toEqual` on the rest also proves that the answer has no further fields.
  const { commitments, ...info } = await heartbeat(owner);
  expect(info).toEqual({ schedule: 'off', last: null, next: null, paused: false });
  expect(commitments.map(({ text }) => text)).toEqual(['für Olga']);
  expect((await heartbeat(mia)).commitments.map(({ text }) => text)).toEqual(['für Mia']);

  // Mia tries while the commitment is still open, so the 404 comes from her not seeing the chat.
  // After the owner has cancelled it, a second cancellation is a conflict.
  expect((await mia.api('POST', `/api/commitments/${id}/cancel`)).status).toBe(404);
  expect((await owner.api('POST', `/api/commitments/${id}/cancel`)).body).toMatchObject({
    status: 'cancelled',
  });
  expect((await owner.api('POST', `/api/commitments/${id}/cancel`)).status).toBe(409);
  expect((await heartbeat(owner)).commitments).toEqual([]);
  expect(store.chatOwner(chat.id)).toBe(OWNER_ID);
});
