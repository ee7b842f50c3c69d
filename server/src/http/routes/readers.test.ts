/*
 * Checks that what people are told about who can read something agrees with what the routes really
 * give them. The first test goes through many kinds of things, derives the names from the reader
 * text and compares them with the answers that each person gets. The others follow cases in which
 * readers change or differ within one answer: an agent that becomes private or shared, a round
 * that gains and loses a person, a branch whose task is hidden, and a sentence that remains after
 * it was forgotten. They use real requests, and set up directly in the store what needs no route.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { MemoryEntry, MemoryHit } from '@norv/shared/records/memory';
import type { Department, NorvBranch, Project, ProjectGitInfo } from '@norv/shared/records/project';
import type { User } from '@norv/shared/records/state';
import { type Readable, readersOf, readersText } from '@norv/shared/team/readers';
import { expect, test } from 'vitest';
import { testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { createLink, listLinks } from '#services/live/share/links.ts';
import { saveLivePage } from '#services/live/testing.ts';
import { type Caller, startWithPeople } from '../../../../test/fakes/people.ts';

/** A thing that Mia has made, and whether a person gets it from the routes. */
interface Thing {
  /**
   * Written by hand for each thing, independent of the route, so a difference between the two
   * shows up as a failure.
   */
  readable: Readable;
  /**
   * Sends a real request as this person, so true means that the thing was in fact handed out.
   */
  reads: (person: Caller) => Promise<boolean>;
}

test('what people are told about readers is what the routes give out', async () => {
  const { engine, url, owner, mia, tom, stranger } = await startWithPeople({ git: true });
  const { store, config, memory } = engine;
  // The texts name people, so the owner needs a name that can be searched for.
  await owner.api('PUT', '/api/owner', { name: 'Olga' });
  const make = async (maker: Caller, name: string) =>
    (await maker.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', { name, role: 'Hilft' })).body;
  const paula = (await make(owner, 'Paula')).agent;
  // Mia isn't the owner, and an agent that she makes is private to her at first. Paula, made by
  // the owner, is there for everybody.
  const steuer = (await make(mia, 'Steuer')).agent;
  const chat = store.chatForAgent(paula.id, mia.id)?.id ?? '';
  const round = testRound(store, mia.id, [owner.id], [paula.id]);
  // Tom shares a round with Paula too, but a different one. This way the test notices if being in
  // any round with an agent were enough to read Mia's.
  testRound(store, owner.id, [tom.id], [paula.id]);
  // Describes the same two places as the chat and the round above. If the people of the round
  // change there, they have to change here as well.
  const people = { private: { owner: mia.id }, round: { owner: mia.id, others: new Set([owner.id]) } };
  const { id: project } = (await mia.api<Project>('POST', '/api/projects', { name: 'Bewerbung' })).body;
  await mia.api('PUT', `/api/projects/${project}/files/MEMORY.md`, { text: '- Will weg\n' });
  const department = (await mia.api<Department>('POST', '/api/departments', { name: 'Ausstieg' })).body;
  // The department holds only a private agent. Its name is still readable for everybody, which the
  // list below expects.
  await mia.api('PATCH', `/api/agents/${steuer.id}`, { departmentId: department.id });

  const gets = (path: string) => async (person: Caller) => (await person.api('GET', path)).status === 200;
  const page = (chatId: string) => {
    const values = { title: 'Seite', kind: 'html', path: 'x', bytes: 1 } as const;
    // The end of the chat's id goes into the page's id, so the page of the chat and that of the
    // round don't collide.
    return store.createArtifact({ id: `art_${chatId.slice(-8)}`, agentId: paula.id, chatId, ...values }).id;
  };
  // Stores the sentence at once and returns the check for it. The id in the text keeps the
  // sentences apart: fact(null) gives 'Verdient null', and fact(null, paula.id) ends in Paula's
  // id. A round's id can stand in the place of a person's, and the sentence then belongs to the
  // round.
  const fact = (userId: string | null, agentId: string | null = null) => {
    const text = `Verdient ${userId ?? agentId}`;
    const scope = agentId ? 'agent' : 'norv';
    memory.createFact({ scope, agentId, kind: 'fact', text, sourceType: 'remember', userId });
    // The list answers everybody with whatever they may see, so the status says nothing here and
    // the text has to be searched for.
    return async (person: Caller) =>
      JSON.stringify((await person.api('GET', '/api/memory/facts')).body).includes(text);
  };
  // The folders are created by hand because no file was sent in these chats, and the file routes
  // need something to show.
  for (const folder of [`members/${mia.id}`, `rounds/${round}`]) {
    mkdirSync(join(config.root, folder), { recursive: true });
  }
  config.remember('agent', paula, 'Mag Tee', 'human', 'Gemerkt');

  // The keys are only labels. They're compared along with the results so that a failure names the
  // thing.
  const things: Record<string, Thing> = {
    'a project': { readable: { type: 'project' }, reads: gets(`/api/projects/${project}`) },
    'the department of a private agent': {
      readable: { type: 'department' },
      // The route gives a list, so only the department's name in it shows whether this person gets
      // it.
      reads: async (person) =>
        JSON.stringify((await person.api('GET', '/api/departments')).body).includes('Ausstieg'),
    },
    'a chat': {
      readable: { type: 'chat', chat: people.private },
      reads: gets(`/api/chats/${chat}/messages`),
    },
    'a round': {
      readable: { type: 'chat', chat: people.round },
      reads: gets(`/api/chats/${round}/messages`),
    },
    'a file of a project': {
      readable: { type: 'project' },
      reads: gets('/api/files?path=projects/bewerbung'),
    },
    'a file from a chat': {
      readable: { type: 'chat', chat: people.private },
      reads: gets(`/api/files?path=members/${mia.id}`),
    },
    'a file from a round': {
      readable: { type: 'chat', chat: people.round },
      reads: gets(`/api/files?path=rounds/${round}`),
    },
    'a page of a chat': {
      readable: { type: 'chat', chat: people.private },
      reads: gets(`/api/artifacts/${page(chat)}`),
    },
    'a page of a round': {
      readable: { type: 'chat', chat: people.round },
      reads: gets(`/api/artifacts/${page(round)}`),
    },
    'a sentence for oneself': { readable: { type: 'memory', person: mia.id }, reads: fact(mia.id) },
    'a sentence for everybody': { readable: { type: 'memory', person: null }, reads: fact(null) },
    'a sentence of a round': { readable: { type: 'chat', chat: people.round }, reads: fact(round) },
    'a sentence that an agent remembers': {
      readable: { type: 'agent', privateTo: null },
      reads: fact(null, paula.id),
    },
    "an agent's memory file": {
      readable: { type: 'agent', privateTo: null },
      reads: gets(`/api/agents/${paula.id}/files`),
    },
    "a private agent's history": {
      readable: { type: 'agent', privateTo: mia.id },
      reads: gets(`/api/agents/${steuer.id}/history`),
    },
  };

  const team = (await mia.api<Pick<User, 'id' | 'name'>[]>('GET', '/api/people')).body;
  for (const [name, { readable, reads }] of Object.entries(things)) {
    // Mia has to read everything first. Otherwise a wrong path would refuse everybody and look
    // like a well-kept secret.
    expect([name, await reads(mia)]).toEqual([name, true]);
    // Written for Mia as the reader. When there is no text, the empty string names nobody.
    const text = readersText(readersOf(readable), mia.id, team) ?? '';
    const told = ['Olga', 'Tom'].filter((other) => text.includes(other));
    // Same order as the names above, so the lists can be compared directly. For the round, the
    // owner reads and Tom doesn't: ['Olga', false] becomes ['Olga'].
    const given = [(await reads(owner)) && 'Olga', (await reads(tom)) && 'Tom'].filter(Boolean);
    expect([name, told]).toEqual([name, given]);
    // A stranger gets none of these things, not even those that are open to the whole team.
    expect([name, await reads(stranger)]).toEqual([name, false]);
  }

  const live = await saveLivePage(engine, { datasets: { preis: {} } });
  createLink(engine.share, live.id, '', owner.id);
  const [link] = listLinks(engine.share, live.id, url);
  // Fetched without any person's session, so holding the address is enough, as the text below
  // says.
  expect((await fetch(link?.url ?? '')).status).toBe(200);
  expect(readersText(readersOf({ type: 'link' }), owner.id, team)).toContain('Wer den Link hat');
});

test('a remembered sentence has the readers that its agent or round has today', async () => {
  const { engine, owner, mia, tom } = await startWithPeople({ git: true });
  const { store, config, memory } = engine;
  const make = async (maker: Caller, name: string) =>
    (await maker.api<{ agent: Agent }>('POST', '/api/agents', { name, role: 'Hilft' })).body.agent;
  // A remembered sentence lives in two places, the agent's memory file and the list of facts. Both
  // are filled here, because the end of this test checks that forgetting clears the file too.
  const remember = (agent: Agent, text: string) => {
    config.remember('agent', agent, text, 'human', 'Gemerkt');
    memory.fromRemember('agent', agent, text, 'msg_1', null);
  };
  // Adds only a fact and leaves the memory file alone. The userId ties the sentence to one person,
  // or to a round when it's a round's id.
  const say = (userId: string, text: string, agent?: Agent) => {
    const place = agent ? ({ scope: 'agent', agentId: agent.id } as const) : ({ scope: 'norv' } as const);
    memory.createFact({ ...place, kind: 'fact', text, sourceType: 'agent', userId });
  };
  // Uses rat, which is declared further down. That works because the function is first called
  // after that line; an earlier call would throw.
  const idOf = async (word: string) =>
    memory.factsAt({ scope: 'agent', agent: rat }).find(({ text }) => text.includes(word))?.id ?? '';
  /** The names of the people who find a sentence with this word in the list of facts and with the search. */
  const readers = async (word: string) => {
    const people = { Olga: owner, Mia: mia, Tom: tom };
    const read: string[] = [];
    for (const [name, { api }] of Object.entries(people)) {
      const list = (await api<MemoryEntry[]>('GET', '/api/memory/facts')).body;
      const hits = (await api<MemoryHit[]>('GET', `/api/memory/search?q=${word}`)).body;
      const listed = list.find(({ text }) => text.includes(word));
      const found = hits.find(({ text }) => text.includes(word));
      // The list and the search have to agree on the same entry for each person. If neither has
      // it, both ids are undefined and the comparison still holds.
      expect([name, found?.sourceId]).toEqual([name, listed?.id]);
      if (listed) read.push(name);
    }
    return read.join(' ');
  };

  const kasse = await make(owner, 'Kasse');
  remember(kasse, 'Tom wird entlassen');
  expect(await readers('entlassen')).toBe('Olga Mia Tom');
  // The sentence itself isn't touched. Its readers follow from the agent's visibility at the time
  // of the request, so they change at once and come back with the next change.
  await owner.api('PATCH', `/api/agents/${kasse.id}`, { visibility: 'private' });
  expect(await readers('entlassen')).toBe('Olga');
  await owner.api('PATCH', `/api/agents/${kasse.id}`, { visibility: 'norv' });
  expect(await readers('entlassen')).toBe('Olga Mia Tom');

  const rat = await make(mia, 'Rat');
  remember(rat, 'Mia hat Schulden');
  // Belongs to Mia herself and not just to her agent, so it has to stay hers when the agent is
  // shared later.
  say(mia.id, 'Mia ist krank', rat);
  // A correction stays in the memory of the agent.
  await mia.api('POST', `/api/memory/facts/${await idOf('Schulden')}/mark-wrong`, { text: 'Mia hat Sorgen' });
  expect([await readers('Sorgen'), await readers('krank')]).toEqual(['Mia', 'Mia']);
  // In a round, no agent recalls what a private agent knows, even before others have joined.
  const round = testRound(store, mia.id, [], [kasse.id]);
  // The scope is that of another agent in a round where Mia is still alone. Her private agent's
  // sentence must be missing from it all the same.
  const scope = memory.scopeFor(kasse.id, store.chat(round));
  expect(await memory.search('Sorgen', { scope })).toEqual([]);
  await mia.api('PATCH', `/api/agents/${rat.id}`, { visibility: 'norv' });
  // Sharing the agent opens the sentence that it remembers, but not the one that is tied to Mia.
  expect([await readers('Sorgen'), await readers('krank')]).toEqual(['Olga Mia Tom', 'Mia']);
  // The sentence that Mia had corrected before stays hidden from all others.
  const former = async ({ api }: Caller) =>
    (await api<MemoryEntry[]>('GET', '/api/memory/facts?old=1')).body.some(({ text }) =>
      text.includes('Schulden'),
    );
  expect([await former(mia), await former(tom)]).toEqual([true, false]);
  // The agent now belongs to everybody, so only the owner may change its memory file. Mia can't forget the sentence.
  const path = `/api/memory/facts/${await idOf('Sorgen')}`;
  expect((await mia.api('DELETE', path)).status).toBe(403);
  expect((await owner.api('DELETE', path)).status).toBe(200);
  // Deleting the entry also has to remove the sentence from the file, or the agent would go on
  // knowing it.
  expect(config.memory('agent', rat)).not.toContain('Sorgen');

  // Here the round's id takes the place of a person, so the people in the round are the readers.
  // The owner isn't in it and doesn't see the sentence.
  say(round, 'Die Runde plant ein Fest');
  expect(await readers('Fest')).toBe('Mia');
  store.setRoundPerson(round, tom.id, true);
  expect(await readers('Fest')).toBe('Mia Tom');
  // Leaving takes the right to read away again, also for a sentence that Tom could read a moment
  // ago.
  store.setRoundPerson(round, tom.id, false);
  expect(await readers('Fest')).toBe('Mia');
});

test('a branch names its task only to those who see the task, also in prompts', async () => {
  const { engine, owner, mia, tom } = await startWithPeople({ git: true });
  const { store, projects, projectGit, mirror } = engine;
  const { agent } = testAgent(store);
  // The task hangs on Mia's chat with the agent, which is why only she may see its title.
  const taskId = testTask(store, agent.id, store.chatForAgent(agent.id, mia.id)?.id ?? null);
  const branch = { name: 'norv/ada-1', taskId, agent: 'Ada', title: 'Bewerbung' } as NorvBranch;
  // The route and the prompt get their branches from different functions, so both are replaced
  // with the same branch. No repository or connected device is needed then.
  projectGit.info = () => ({ branches: [branch] }) as ProjectGitInfo;
  projectGit.openBranches = () => [branch];
  mirror.status = () => null;
  const id = testProject(store, 'prj_code', { location: 'external', path: '/code', deviceId: 'dev_1' });
  const named = [];
  for (const person of [owner, mia, tom]) {
    const { body } = await person.api<ProjectGitInfo>('GET', `/api/projects/${id}/git`);
    // Each pair has the title from the route first, then the one from the prompt, cut out between
    // the German quotation marks in front of the agent's name.
    named.push([body.branches[0]?.title, projects.context(id, person.id)?.text.match(/„(.*?)“, Ada/)?.[1]]);
  }
  const hidden = ['privater Auftrag', 'privater Auftrag'];
  // The order is owner, Mia, Tom. Being the owner doesn't open the title either.
  expect(named).toEqual([hidden, ['Bewerbung', 'Bewerbung'], hidden]);
});

test('a person who forgets a sentence of theirs reads that a shared agent still has it', async () => {
  const { engine, owner, mia } = await startWithPeople({ git: true });
  const values = { name: 'Paula', role: 'Hilft' };
  const { agent } = (await owner.api<{ agent: Agent }>('POST', '/api/agents', values)).body;
  // The file has the sentence without a full stop, the fact below has one. The note still has to
  // appear, so the comparison can't be letter for letter.
  engine.config.remember('agent', agent, 'Mia zieht um', 'human', 'Gemerkt');
  const { id } = engine.memory.createFact({
    scope: 'agent',
    agentId: agent.id,
    kind: 'fact',
    text: 'Mia zieht um.',
    sourceType: 'agent',
    userId: mia.id,
  });
  // Mia may delete the fact because it's tied to her, but the shared agent's memory file keeps its
  // line. The note tells her so, and names the agent.
  expect((await mia.api('DELETE', `/api/memory/facts/${id}`)).body).toMatchObject({
    note: 'Vergessen. Im Gedächtnis von Paula steht der Satz noch.',
  });
});
