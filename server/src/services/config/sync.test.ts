/*
 * Checks that the database follows agents' folders that were renamed, swapped, copied, removed or
 * edited directly on disk. A test sets up a data folder, changes files in it as another program
 * would, lets a sync run and compares records, files, events or warnings. An agent is recognised
 * by the id in its file, and by its former folder name only if the id is missing. A second sync
 * that reports no change shows that the first one left nothing open.
 */
import { cpSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { afterEach, describe, expect, it, test, vi } from 'vitest';
import { testFolders } from './testing.ts';

// Two tests compare the complete list of warnings, so a spy must not carry its calls into the next
// test.
afterEach(() => vi.restoreAllMocks());

/**
 * It has no id, so a sync takes its folder for a new agent. Tests that need a fixed id insert one
 * before the first `name`.
 */
const BY_HAND = `---
name: Buchhaltung
role: Rechnet
model: opus
---

Prüft Rechnungen.
`;

describe.each(['running', 'stopped'])('folders changed while the daemon is %s', (state) => {
  // In the stopped case nothing here calls `sync`: the new engine on the same store has to compare
  // the folders while it starts.
  function edited(change: (folders: ReturnType<typeof testFolders>) => void) {
    const folders = testFolders();
    for (const name of ['Ada', 'Ben', 'Cleo', 'Dora', 'Eva']) {
      const agent = folders.agent(name);
      folders.config.remember('agent', agent, `Ich bin ${name}`, 'human', 'Gemerkt');
    }
    // Noted before the change, so that `named` finds the same record whatever its folder is called
    // afterwards.
    const ids = new Map(folders.store.agents().map((agent) => [agent.name, agent.id]));
    change(folders);
    const config = state === 'running' ? folders.config : folders.restarted().config;
    if (state === 'running') config.sync();
    return { ...folders, config, named: (name: string) => folders.store.agent(ids.get(name) ?? '')! };
  }

  it('keep each agent with its memory, and every agent with a valid file can be changed', () => {
    const { config, store, named, read } = edited(({ path, edit }) => {
      renameSync(path('agents/ada'), path('agents/ada-neu'));
      // Without its id line, the folder still goes to Ben, who had it before and whose id is in no
      // other folder.
      edit('agents/ben/AGENT.md', (text) => text.replace(/^id: .*\n/m, ''));
      // Cleo and Dora swap folders through `x`. Folder names are unique in the database, so the
      // sync has to clear both stored names before it sets the new ones.
      renameSync(path('agents/cleo'), path('agents/x'));
      renameSync(path('agents/dora'), path('agents/cleo'));
      renameSync(path('agents/x'), path('agents/dora'));
      edit('agents/eva/AGENT.md', (text) => text.replace('level: L1', 'level: L5'));
    });
    expect(store.agents()).toHaveLength(5);
    const slugs = { Ada: 'ada-neu', Ben: 'ben', Cleo: 'dora', Dora: 'cleo', Eva: 'eva' };
    for (const [name, slug] of Object.entries(slugs)) {
      expect(named(name).slug).toBe(slug);
      expect(config.memory('agent', named(name))).toContain(`Ich bin ${name}`);
      expect(store.chatForAgent(named(name).id, 'usr_owner')).not.toBeNull();
    }
    expect(read('agents/ben/AGENT.md')).toContain(`\nid: ${named('Ben').id}\n`);
    // An invalid level sets only the error; the record keeps its last valid L1.
    expect(named('Eva')).toMatchObject({
      level: 'L1',
      configError: 'agents/eva/AGENT.md — Zeile 7: level: L0, L1, L2 oder L3',
    });
    expect(config.change(named('Ada').id, { effort: 'high' }, 'human')).toMatchObject({
      agent: { effort: 'high', configError: null },
    });
  });

  it('can reuse the folder name of an agent whose own folder is gone', () => {
    const { store, named } = edited(({ path }) => {
      renameSync(path('agents/ada'), path('agents/ben-alt'));
      rmSync(path('agents/ben'), { recursive: true });
      mkdirSync(path('agents/ben'));
      writeFileSync(path('agents/ben/AGENT.md'), BY_HAND.replace('name', 'id: agt_neu\nname'));
    });
    expect(store.agent('agt_neu')).toMatchObject({ slug: 'ben', name: 'Buchhaltung', configError: null });
    expect(named('Ada')).toMatchObject({ slug: 'ben-alt', configError: null });
    // The stored name `ben` is cleared because `agt_neu` holds that folder now. The record itself
    // remains.
    expect(named('Ben').slug).not.toBe('ben');
  });
});

describe('an agent made in an editor', () => {
  it('gets an id, a memory and a chat, and is committed in the name of the editor', () => {
    const { config, store, path, read, eventsOf } = testFolders({ git: true });
    mkdirSync(path('agents/buchhaltung'));
    writeFileSync(path('agents/buchhaltung/AGENT.md'), BY_HAND);
    const { changed } = config.sync();
    const [agent] = store.agents();
    expect(agent).toMatchObject({
      id: changed[0],
      slug: 'buchhaltung',
      model: 'opus',
      description: 'Prüft Rechnungen.',
    });
    // Only the id line is added, at the end of the header; the rest stays as typed.
    expect(read('agents/buchhaltung/AGENT.md')).toBe(BY_HAND.replace('opus\n', `opus\nid: ${agent!.id}\n`));
    expect(read('agents/buchhaltung/MEMORY.md')).toContain('Gedächtnis von Buchhaltung');
    expect(config.git?.log(['.'], 1)).toMatchObject([
      {
        author: 'Editor',
        message: 'Im Editor geändert: agents/buchhaltung/AGENT.md, agents/buchhaltung/MEMORY.md',
      },
    ]);
    // The agent is both in `changed` and among the committed files, yet it is announced only once.
    expect(eventsOf('agent.updated').map((event) => event.agent.id)).toEqual(changed);
    expect(eventsOf('chat.updated').map((event) => event.chat.agentId)).toEqual(changed);
    expect(config.sync()).toEqual({ changed: [] });
    expect(config.git?.changed()).toEqual([]);
  });

  it('is not created from an invalid file', () => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    const { config, store, path } = testFolders();
    mkdirSync(path('agents/buchhaltung'));
    writeFileSync(path('agents/buchhaltung/AGENT.md'), BY_HAND.replace('model: opus\n', ''));
    config.sync();
    expect(store.agents()).toEqual([]);
    // There is no record yet that could hold the error, so it is only logged.
    expect(warn.mock.calls).toEqual([['[norvd] agents/buchhaltung/AGENT.md: model: fehlt']]);
  });
});

test('clients are told about changed files that the database does not index', () => {
  const { config, edit, agent, events } = testFolders({ git: true });
  const ada = agent('Ada');
  agent('Ben');
  const seen = events.length;
  edit('agents/ada/MEMORY.md', (text) => `${text}- Mag Tee\n`);
  edit('NORV.md', (text) => `${text}Duzt alle\n`);
  config.sync();
  // No record changed: Ada is found through the path of the memory file, and `NORV.md`, which lies
  // outside `agents/`, causes the memory event. An event for Ben would fail the test, because the
  // lengths must match too.
  expect(events.slice(seen)).toMatchObject([
    { type: 'agent.updated', agent: { id: ada.id } },
    { type: 'chat.updated' },
    { type: 'memory.updated' },
  ]);
});

test('an agent without its folder has a configuration error until the folder is back', () => {
  const { config, store, path, agent } = testFolders();
  const ada = agent('Ada');
  for (const folder of ['agents/ada', 'agents']) {
    renameSync(path(folder), path('weg'));
    config.sync();
    expect(store.agent(ada.id)?.configError).toBe('Ordner agents/ada/ oder AGENT.md fehlt');
    // The same error isn't written twice, so the agent isn't reported again.
    expect(config.sync().changed).toEqual([]);
    renameSync(path('weg'), path(folder));
    expect(config.sync().changed).toEqual([ada.id]);
    expect(store.agent(ada.id)?.configError).toBeNull();
  }
});

test('a copied agent stays in its original folder, and moves to the first copy when that is gone', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { config, store, path, agent } = testFolders();
  const ada = agent('Ada');
  for (const copy of ['Kopie', 'ada-kopie']) {
    cpSync(path('agents/ada'), path('agents', copy), { recursive: true });
  }
  config.sync();
  expect(store.agents()).toMatchObject([{ id: ada.id, slug: 'ada' }]);
  expect(warn.mock.calls).toEqual(
    ['Kopie', 'ada-kopie'].map((copy) => [
      `[norvd] agents/${copy}: id ${ada.id} ist schon vergeben — Ordner wird ignoriert`,
    ]),
  );
  // No folder is the former one now, so `Kopie`, which is read first, gets the id.
  rmSync(path('agents/ada'), { recursive: true });
  config.sync();
  expect(store.agents()).toMatchObject([{ id: ada.id, slug: 'Kopie' }]);
});

test("only the CEO may have the reception's name, also with invisible characters in it", () => {
  const { config, store, edit, agent } = testFolders();
  const ada = agent('Ada');
  const ceo = agent('CEO', { id: 'agt_ceo' });
  for (const slug of ['ada', 'ceo']) {
    // The file contains the escape itself, which the double-quoted value turns into a zero-width
    // space. The dot in the pattern below matches that character.
    edit(`agents/${slug}/AGENT.md`, (text) => text.replace(/^name: .*/m, 'name: "No\\u200brvd"'));
  }
  config.sync();
  expect(store.agent(ada.id)).toMatchObject({
    name: 'Ada',
    configError: expect.stringMatching(
      /^agents\/ada\/AGENT.md — „No.rvd“ ist der Name des Empfangs \(Norvd\)/,
    ),
  });
  expect(store.agent(ceo.id)?.configError).toBeNull();
});

test('comparing 200 unchanged agents neither parses nor writes any of them again', () => {
  const { config, store, path } = testFolders();
  for (let i = 0; i < 200; i++) {
    mkdirSync(path(`agents/a${i}`));
    writeFileSync(path(`agents/a${i}/AGENT.md`), BY_HAND.replace('name', `id: agt_${i}\nname`));
  }
  config.sync();
  // Set only now, because the first sync writes all 200 records.
  const write = vi.spyOn(store, 'setAgentConfig');
  expect(config.sync()).toEqual({ changed: [] });
  expect(write).not.toHaveBeenCalled();
});
