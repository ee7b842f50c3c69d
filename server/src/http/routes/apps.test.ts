/*
 * Exercises the routes for app connections and for an agent's apps and skills over HTTP, with the
 * clients of an owner and of Mia, another person. Each test prepares its state through the
 * services or the store, sends requests, and then checks both the answers and what is left in the
 * engine. The first test replaces two service methods in order to look at the parsed bodies alone.
 * The others run against the real services, so there the order of the requests is part of the
 * test.
 */
import { expect, test, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { setAgentConnection } from '#services/apps/gateway/enablements.ts';
import { agentSkills, setAgentSkill } from '#services/skills/assign.ts';
import { createSkill, setSkillShared, skillDetails } from '#services/skills/library.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

test('the fields of a connection are accepted only with their exact types', async () => {
  // Collects, in the order of the requests, what the routes pass to the two replaced methods.
  const calls: unknown[] = [];
  const apps = {
    create: (values: object) => calls.push(values) as never,
    setShared: (_id: string, shared: boolean) => calls.push(shared) as never,
  };
  const { engine, owner } = await startWithPeople();
  // Replaces only these two methods on the running engine, so the values arrive here after the
  // body was parsed and no connection is created.
  Object.assign(engine.apps, apps);
  // What is left of fields that the body lacks: only appId becomes null, the others stay
  // undefined.
  const bare = {
    appId: null,
    name: undefined,
    url: undefined,
    options: undefined,
    secrets: undefined,
    authHeader: undefined,
  };
  // None of the three values has the exact type: 'OAuth' is not 'oauth', so the sign-in falls back
  // to 'token', and both the text as a client and the array as a command become null.
  await owner.api('POST', '/api/apps/connections', { auth: 'OAuth', oauthClient: 'abc', command: ['sh'] });
  await owner.api('POST', '/api/apps/connections', { auth: 'oauth', oauthClient: { clientId: 'abc' } });
  // The text 'true' is not the boolean true, so the route passes on false and the connection is
  // not shared by mistake.
  await owner.api('PUT', '/api/apps/connections/con_1/shared', { shared: 'true' });
  expect(calls).toEqual([
    { ...bare, auth: 'token', oauthClient: null, command: null },
    { ...bare, auth: 'oauth', oauthClient: { clientId: 'abc', clientSecret: null }, command: null },
    false,
  ]);
});

test("people can't use any route of a connection that they may not manage", async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { agent } = testAgent(engine.store);
  const { id } = engine.apps.create({ url: 'http://127.0.0.1:9/mcp' }, owner.id);
  // The state before the refused requests, compared again at the end, because a route could change
  // something and still answer with an error.
  const before = engine.apps.connectionFor(id, owner.id);
  const audit = vi.spyOn(engine.store, 'audit');
  // Every row acts on the same connection of the owner. The last one reaches it through an agent,
  // not through the path of the connection itself.
  for (const [method, path, body] of [
    ['PATCH', `apps/connections/${id}`, { name: 'Neu' }],
    ['DELETE', `apps/connections/${id}`],
    ['POST', `apps/connections/${id}/check`],
    ['POST', `apps/connections/${id}/oauth/start`],
    ['POST', `apps/connections/${id}/oauth/device`],
    ['DELETE', `apps/connections/${id}/oauth`],
    ['PUT', `apps/connections/${id}/oauth/client`, { clientId: 'abc' }],
    ['PUT', `agents/${agent.id}/apps/${id}`, { scope: 'all' }],
  ] as const) {
    // The path is the message of the assertion, so a failure names its route. The refusal reads as
    // not found, not as forbidden.
    expect(await mia.api(method, `/api/${path}`, body ?? {}), path).toMatchObject({
      status: 404,
      body: { error: 'Verbindung nicht gefunden' },
    });
  }
  expect(engine.apps.connectionFor(id, owner.id)).toEqual(before);
  // A refused attempt must not appear in the audit log as if it had happened.
  expect(audit).not.toHaveBeenCalled();
});

test('sharing a connection answers the requests of the agents that have it', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { store, apps, requests } = engine;
  const { id } = apps.create({ url: 'https://lager.example/mcp', name: 'Lager' }, owner.id);
  // Writes the status straight into the row, so no tool server has to answer at this address.
  apps.rows.update(id, { status: 'active' });
  // Creates a new agent with the given access to the connection, lets it ask for read access in a
  // chat of Mia's, and returns the ID of the resulting card.
  const askedBy = (scope: 'read' | null) => {
    const { agent } = testAgent(store);
    setAgentConnection(apps, agent.id, id, scope);
    const where = { chatId: store.newChat(agent.id, null, mia.id).id, taskId: null };
    return requests.requests(agent, where, { service: 'Lager', scope: 'read', reason: '' }).card?.id ?? '';
  };
  const cards = [askedBy('read'), askedBy(null)];
  await owner.api('PUT', `/api/apps/connections/${id}/shared`, { shared: true });
  // Both agents asked for the same access. The one that already has 'read' gets its request
  // settled by the sharing, while the one with null still has to wait for a decision.
  expect(cards.map((card) => store.message(card)?.card)).toMatchObject([
    { status: 'done' },
    { status: 'open' },
  ]);
});

test('an agent gets only the apps and skills that the person may give it', async () => {
  const { engine, mia, owner } = await startWithPeople();
  const { skills, apps } = engine;
  const { id: connectionId } = apps.create({ url: 'https://notiz.example/mcp' }, mia.id);
  const add = (name: string, person: string) =>
    createSkill(skills, { skillMd: `---\nname: ${name}\ndescription: Test\n---\nText` }, person).id;
  // Mia may use her own two skills. The third belongs to the owner and is not shared, so to her it
  // does not exist.
  const [first, own, hidden] = [add('a', mia.id), add('b', mia.id), add('c', owner.id)];
  const team = setSkillShared(skills, add('d', owner.id), true, owner.id).id;
  const { agent } = testAgent(engine.store);
  const { id } = agent;
  apps.rows.update(connectionId, { status: 'active' });
  const where = { chatId: engine.store.newChat(id, null, mia.id).id, taskId: null };
  // The agent asks before it has any access, so the first PUT below has an open request to answer.
  const asked = engine.requests.requests(agent, where, { service: 'notiz', scope: 'read', reason: '' }).card;
  const put = async (path: string, body: object) =>
    (await mia.api('PUT', `/api/agents/${id}/${path}`, body)).status;

  const path = `/api/agents/${id}/apps/${connectionId}`;
  // 'write' is not accepted as a scope and ends as null, which also takes away the 'read' given by
  // the first row. The rows therefore have to run in this order.
  for (const [given, scope] of [
    ['read', 'read'],
    ['write', null],
  ]) {
    const answer = await mia.api('PUT', path, { scope: given });
    expect(answer).toMatchObject({ status: 200, body: { connections: [{ connectionId, scope }] } });
  }
  // This has also answered the agent's own request.
  expect(engine.store.message(asked?.id ?? '')?.card).toMatchObject({ status: 'done' });

  // Mia can see the shared skill but may not activate it, hence 403. The hidden one gives 404,
  // even for switching it off.
  expect(await put(`skills/${team}`, { active: true })).toBe(403);
  expect(await put(`skills/${hidden}`, { active: false })).toBe(404);
  // Only activating a skill can give an agent its first shell.
  expect(await put(`skills/${first}`, { active: true })).toBe(403);
  // Activates the skill through the service, past the check of the route. The agent then already
  // has an active skill, so the same kind of request that was just refused succeeds for the next
  // one.
  setAgentSkill(skills, id, first, true);
  const versionId = skillDetails(skills, own).versions[0]?.id;
  expect(await put(`skills/${own}`, { active: true, versionId })).toBe(200);
  // The number 1 is not the boolean true, so this request switches the skill off. Only the other
  // skill remains active below, with the version that was chosen for it.
  expect(await put(`skills/${first}`, { active: 1 })).toBe(200);
  expect(agentSkills(skills, id, mia.id).filter(({ active }) => active)).toEqual([
    { skillId: own, active: true, versionId },
  ]);
});
