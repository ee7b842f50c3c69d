/*
 * Drives the HTTP routes for instruction and memory files as several people, and checks who may
 * write, restore and read what. Each test starts a server with `startWithPeople` and sends
 * requests through its people; some also look into the engine, for what no route shows. The two
 * tests that read a history pass `git: true`. Histories are listed newest first, which the
 * expected lists and the picked entries rely on.
 */
import type { Agent, AgentFiles, HistoryEntry } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { MemoryEntry } from '@norv/shared/records/memory';
import type { Project, ProjectDetails } from '@norv/shared/records/project';
import { expect, test } from 'vitest';
import { whenIdle } from '#engine/chats/queue.ts';
import { DONE, scripted } from '#engine/turn/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

interface Made {
  agent: Agent;
  chat: Chat;
}

// Both edits start from the same `agentMd`, so the second one replaces the sentence of the first
// instead of adding to it. After the restore, the agent must therefore be told about Äpfel and no
// longer about Birnen.
test('restores an earlier job description, which the next answer follows', async () => {
  const runtime = scripted([DONE]);
  const { engine, owner, mia } = await startWithPeople({ git: true, runtime });
  const { agent, chat } = (await owner.api<Made>('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' }))
    .body;
  const path = `/api/agents/${agent.id}`;
  const { agentMd } = (await owner.api<AgentFiles>('GET', `${path}/files`)).body;
  // The route takes the text of the whole file, so the new sentence is put after the existing
  // content. The returned commit is what a reset needs as `hash`.
  const write = async (text: string) =>
    (await owner.api<{ commit: string }>('PUT', `${path}/files/AGENT.md`, { text: `${agentMd}\n${text}\n` }))
      .body.commit;
  const first = await write('Rechne nur mit Äpfeln.');
  await write('Rechne nur mit Birnen.');
  const hash = first;
  // Mia can see this agent, so she gets a 403 and not a 404. Her attempt comes first, because the
  // owner's reset succeeds and changes the history.
  expect((await mia.api('POST', `${path}/reset`, { hash })).status).toBe(403);
  expect((await owner.api('POST', `${path}/reset`, { hash })).status).toBe(200);

  const history = (await mia.api<HistoryEntry[]>('GET', `${path}/history`)).body;
  // Only the newest three entries are compared, because the creation of the agent is also in the
  // history.
  expect(history.slice(0, 3).map(({ human, message }) => [human, message])).toEqual([
    [true, expect.stringMatching(/^Ada: zurück auf Stand/)],
    [true, 'Ada: AGENT.md bearbeitet'],
    [true, 'Ada: AGENT.md bearbeitet'],
  ]);
  // The newest entry is the reset itself, so its diff removes the sentence of the second edit.
  const { diff } = (await mia.api<{ diff: string }>('GET', `${path}/history/${history[0]?.hash}`)).body;
  expect(diff).toMatch(/^-Rechne nur mit Birnen\.$/m);

  await owner.api('POST', `/api/chats/${chat.id}/messages`, { text: 'Was rechnest du?' });
  // The answer is produced after the request has returned. Without this wait, the run may not be
  // recorded yet.
  await whenIdle(engine);
  // If no run has this prompt, `system` is undefined and the next expectation fails.
  const { system } = runtime.runs.find(({ prompt }) => prompt.includes('Was rechnest du?')) ?? {};
  expect(system).toContain('Rechne nur mit Äpfeln.');
  expect(system).not.toContain('Birnen');
});

test("the owner edits the memory of a shared agent, and a private one's person edits its memory", async () => {
  const { owner, mia } = await startWithPeople();
  const make = async (person: typeof mia, name: string) =>
    (await person.api<Made>('POST', '/api/agents', { name, role: 'Rechnet' })).body.agent.id;
  // An agent made by the owner is shared, while one made by another person is private to them.
  const [shared, mias] = [await make(owner, 'Ada'), await make(mia, 'Bo')];
  const write = async (person: typeof mia, agentId: string) =>
    (await person.api('PUT', `/api/agents/${agentId}/files/MEMORY.md`, { text: '- Mag Tee' })).status;
  expect([await write(mia, mias), await write(mia, shared)]).toEqual([200, 403]);
  // The owner gets a 404 for Mia's agent, because the router hides agents that a person can't see
  // before the handler checks any permission.
  expect([await write(owner, mias), await write(owner, shared)]).toEqual([404, 200]);
  // The file was sent without a final newline and is stored with one.
  expect((await mia.api<AgentFiles>('GET', `/api/agents/${mias}/files`)).body.memory).toBe('- Mag Tee\n');
  // A reset also restores the memory, so it needs the same permission. The 400 means that only the commit is missing.
  const reset = async (agentId: string) => (await mia.api('POST', `/api/agents/${agentId}/reset`, {})).status;
  expect([await reset(mias), await reset(shared)]).toEqual([400, 403]);
});

test('refuses an edited memory if the file has changed since it was read', async () => {
  const { owner } = await startWithPeople();
  const { agent } = (await owner.api<Made>('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' })).body;
  // The three memories have separate routes but must follow the same rule.
  for (const path of [
    `/api/agents/${agent.id}/files/MEMORY.md`,
    '/api/norv/files/MEMORY.md',
    '/api/me/memory',
  ]) {
    // Without `read`, the property is missing from the JSON body, and the write is accepted
    // unconditionally.
    const write = async (text: string, read?: string) =>
      (await owner.api('PUT', path, { text, read })).status;
    expect(await write('- Mag Tee')).toBe(200);
    // The stored text is now "- Mag Tee\n". A `read` of "- Mag Kaffee\n" differs, so the write is
    // refused and the file stays as it was. The next write names the stored text exactly,
    // including the newline, and succeeds.
    expect(await write('- Mag Saft', '- Mag Kaffee\n')).toBe(412);
    expect(await write('- Mag Saft', '- Mag Tee\n')).toBe(200);
  }
});

test('refusals reveal nothing that the person may not know', async () => {
  const { owner, mia } = await startWithPeople();
  const { agent } = (await owner.api<Made>('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' })).body;
  const files = `/api/agents/${agent.id}/files`;
  // The rows fix the order of the checks: first the file name, then the permission, then the text.
  // Every request sends the number 5 as text, so a row with a 400 proves that the person passed
  // the permission check, as Mia does for AGENT.md of a shared agent.
  const cases = [
    [mia, `${files}/OTHER.md`, 404, 'Unbekannte Datei'],
    [mia, `${files}/MEMORY.md`, 403, 'Das darf nur der Besitzer.'],
    [mia, `${files}/AGENT.md`, 400, 'text fehlt'],
    [mia, '/api/norv/files/AGENT.md', 404, 'Unbekannte Datei'],
    [mia, '/api/norv/files/NORV.md', 403, 'Das darf nur der Besitzer.'],
    [owner, '/api/norv/files/NORV.md', 400, 'text fehlt'],
    [mia, '/api/me/memory', 400, 'text fehlt'],
  ] as const;
  for (const [person, path, status, error] of cases) {
    expect(await person.api('PUT', path, { text: 5 })).toMatchObject({ status, body: { error } });
  }
});

test('people can read and empty the memory about themselves', async () => {
  const { engine, mia, tom } = await startWithPeople();
  const own = async (person: typeof mia) => (await person.api('GET', '/api/me/memory')).body;
  expect(await own(mia)).toEqual({ text: '' });
  await mia.api('PUT', '/api/me/memory', { text: '- Mag Tee' });
  expect([await own(mia), await own(tom)]).toEqual([{ text: '- Mag Tee\n' }, { text: '' }]);
  // Trimming leaves open whether an emptied memory keeps a final newline.
  expect((await mia.api<{ text: string }>('PUT', '/api/me/memory', { text: '' })).body.text.trim()).toBe('');

  // Writes straight into the engine's memory, because the facts have to exist before the route can
  // list them.
  const note = (userId: string, kind: MemoryEntry['kind'], text: string) =>
    engine.memory.createFact({ scope: 'norv', kind, text, sourceType: 'pelko', userId });
  note(mia.id, 'fact', 'Mag Tee');
  note(mia.id, 'lesson', 'Tabellen erst prüfen');
  note(tom.id, 'fact', 'Mag Saft');
  const known = async () =>
    (await mia.api<MemoryEntry[]>('GET', '/api/me/facts')).body.map(({ text }) => text);
  // The lesson about Mia and the fact about Tom are both left out.
  expect(await known()).toEqual(['Mag Tee']);
  // 400 newer facts must not push the oldest one out of the answer.
  for (let day = 1; day <= 400; day++) note(mia.id, 'fact', `War am Tag ${day} im Lager`);
  expect(await known()).toContain('Mag Tee');
});

test('the histories of an agent and of a project name whoever changed them, also after a restore and a departure', async () => {
  const { engine, owner, mia, tom } = await startWithPeople({ git: true });
  await owner.api('PUT', '/api/owner', { name: 'Olga' });
  const { agent } = (await owner.api<Made>('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' })).body;
  const project = (await owner.api<Project>('POST', '/api/projects', { name: 'Preise' })).body.id;
  // Each person writes a different account, so that every write really changes the file and gets
  // an entry of its own. Mia, for example, writes DE22 over the owner's DE11.
  const accounts = ['DE11', 'DE22', 'DE33'];
  for (const [index, person] of [owner, mia, tom].entries()) {
    const description = `Überweise an ${accounts[index]}.`;
    await person.api('PATCH', `/api/agents/${agent.id}`, { description });
    await person.api('PUT', `/api/projects/${project}/files/MEMORY.md`, {
      text: `- Konto ${accounts[index]}\n`,
    });
    // The history waits for the commit. A later change would otherwise become part of it.
    await person.api('GET', `/api/projects/${project}`);
  }
  const historyOf = async () =>
    (await mia.api<HistoryEntry[]>('GET', `/api/agents/${agent.id}/history`)).body;
  // The list starts with Tom's change, then Mia's, so the second entry is hers. Resetting to it
  // undoes only Tom's change.
  const [, mias] = await historyOf();
  await owner.api('POST', `/api/agents/${agent.id}/reset`, { hash: mias?.hash });
  // Tom leaves after his changes are committed, so his name must still be found for the old
  // entries.
  await owner.api('DELETE', `/api/users/${tom.id}`);

  const names = (entries: readonly HistoryEntry[]) => entries.map(({ author, userId }) => [author, userId]);
  const three = [
    ['Tom (nicht mehr im Team)', tom.id],
    ['Mia', mia.id],
    ['Olga', owner.id],
  ];
  // From the newest: Olga's reset, the three changes, and Olga's creation of the agent. The
  // project was not reset, so its history starts directly with the three changes.
  expect(names(await historyOf())).toEqual([['Olga', owner.id], ...three, ['Olga', owner.id]]);
  const { history } = (await mia.api<ProjectDetails>('GET', `/api/projects/${project}`)).body;
  expect(names(history).slice(0, 3)).toEqual(three);
  // `pluck` makes the query return bare actor ids instead of row objects. The rows come oldest
  // first, so the people appear in the order of the loop, the reverse of the histories.
  const noted = engine.store.db.prepare('SELECT actor FROM audit WHERE action = ? ORDER BY rowid').pluck();
  expect(noted.all('user.removed')).toEqual([owner.id]);
  expect(noted.all('project.changed')).toEqual([owner.id, mia.id, tom.id]);
});
