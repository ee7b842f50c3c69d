import type { Connection } from '@norv/shared/records/apps';
import { expect, test, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { testAgent } from '#db/store/testing.ts';
import { agentSkills, setAgentSkill } from '#services/skills/assign.ts';
import { createSkill, setSkillShared, skillDetails } from '#services/skills/library.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

test('the fields of a connection are accepted only with their exact types', async () => {
  const calls: unknown[] = [];
  const apps = {
    create: (values: object) => calls.push(values) as never,
    setShared: (_id: string, shared: boolean) => calls.push(shared) as never,
  };
  const { engine, owner } = await startWithPeople();
  Object.assign(engine.apps, apps);
  const bare = {
    appId: null,
    name: undefined,
    url: undefined,
    options: undefined,
    secrets: undefined,
    authHeader: undefined,
  };
  await owner.api('POST', '/api/apps/connections', { auth: 'OAuth', oauthClient: 'abc', command: ['sh'] });
  await owner.api('POST', '/api/apps/connections', { auth: 'oauth', oauthClient: { clientId: 'abc' } });
  await owner.api('PUT', '/api/apps/connections/con_1/shared', { shared: 'true' });
  expect(calls).toEqual([
    { ...bare, auth: 'token', oauthClient: null, command: null },
    { ...bare, auth: 'oauth', oauthClient: { clientId: 'abc', clientSecret: null }, command: null },
    false,
  ]);
});

test("people can't use any route of a connection that they may not manage", async () => {
  const reached = vi.fn();
  const apps = {
    mustManage: () => {
      throw new HttpError(404, 'Verbindung nicht gefunden');
    },
    change: reached,
    remove: reached,
    check: reached,
    oauthStart: reached,
    oauthDeviceCheck: reached,
    signOutOauth: reached,
    setOauthClient: reached,
    setAgent: reached,
  };
  const { engine, mia } = await startWithPeople();
  Object.assign(engine.apps, apps);
  const { agent } = testAgent(engine.store);
  for (const [method, path] of [
    ['PATCH', 'apps/connections/con_1'],
    ['DELETE', 'apps/connections/con_1'],
    ['POST', 'apps/connections/con_1/check'],
    ['POST', 'apps/connections/con_1/oauth/start'],
    ['POST', 'apps/connections/con_1/oauth/device'],
    ['DELETE', 'apps/connections/con_1/oauth'],
    ['PUT', 'apps/connections/con_1/oauth/client'],
    ['PUT', `agents/${agent.id}/apps/con_1`],
  ] as const) {
    expect((await mia.api(method, `/api/${path}`, {})).status, path).toBe(404);
  }
  expect(reached).not.toHaveBeenCalled();
});

test('an agent gets only the apps and skills that the person may give it', async () => {
  const calls: unknown[][] = [];
  const apps = {
    mustManage: () => ({}) as Connection,
    setAgent: (...call: unknown[]) => void calls.push(call),
  };
  const { engine, mia, owner } = await startWithPeople();
  Object.assign(engine.apps, apps);
  const { skills } = engine;
  const add = (name: string, person: string) =>
    createSkill(skills, { skillMd: `---\nname: ${name}\ndescription: Test\n---\nText` }, person).id;
  const [first, own, hidden] = [add('a', mia.id), add('b', mia.id), add('c', owner.id)];
  const team = setSkillShared(skills, add('d', owner.id), true, owner.id).id;
  const sync = vi.spyOn(engine.requests, 'sync').mockReturnValue();
  const { id } = testAgent(engine.store).agent;
  const put = async (path: string, body: object) =>
    (await mia.api('PUT', `/api/agents/${id}/${path}`, body)).status;

  expect(await put('apps/con_1', { scope: 'read' })).toBe(200);
  expect(sync).toHaveBeenCalledWith(id, 'con_1');
  expect(await put('apps/con_1', { scope: 'write' })).toBe(200);
  expect(calls).toEqual([
    [id, 'con_1', 'read'],
    [id, 'con_1', null],
  ]);

  expect(await put(`skills/${team}`, { active: true })).toBe(403);
  expect(await put(`skills/${hidden}`, { active: false })).toBe(404);
  // Only activating a skill can give an agent its first shell.
  expect(await put(`skills/${first}`, { active: true })).toBe(403);
  setAgentSkill(skills, id, first, true);
  const versionId = skillDetails(skills, own).versions[0]?.id;
  expect(await put(`skills/${own}`, { active: true, versionId })).toBe(200);
  expect(await put(`skills/${first}`, { active: 1 })).toBe(200);
  expect(agentSkills(skills, id, mia.id).filter(({ active }) => active)).toEqual([
    { skillId: own, active: true, versionId },
  ]);
});
