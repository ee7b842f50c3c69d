/*
 * Runs the departments service on a test engine with files on disk, and compares the list in
 * memory with what `departments.yaml` and the agents' files say. Most tests start from the three
 * departments of `office`. The first group makes changes through the service, the second edits the
 * file behind its back. Such an edit needs no explicit reload before a change, because every
 * change syncs first.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import type { TestEngineOptions } from '#engine/testing.ts';
import { testFolders } from '#services/config/testing.ts';
import { testProjects } from '#services/projects/testing.ts';

// Without this, the next `spyOn` would return the same spy with its old calls, and the exact lists
// of warnings would contain those of earlier tests.
afterEach(() => vi.restoreAllMocks());

/** Creates the departments "Büro", with the sub-department "Post", and "Werkstatt". */
function office(options: TestEngineOptions = {}) {
  // The spy is set before the engine is built, so that warnings from its start are caught too.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const test = testFolders(options);
  const { departments } = test.engine;
  // The ids come from the names, and "Büro" must exist before "Post" can name `buero` as its
  // parent.
  departments.create({ name: 'Büro' });
  departments.create({ name: 'Post', parentId: 'buero' });
  departments.create({ name: 'Werkstatt' });
  return {
    ...test,
    departments,
    warnings: () => warn.mock.calls.map(([line]) => line),
    ids: () => departments.all().map(({ id }) => id),
    // This is the resolved department in the store. It is null when AGENT.md names a department
    // that does not exist.
    departmentOf: (agent: { id: string }) => test.store.agent(agent.id)?.departmentId,
    log: (count: number) =>
      execFileSync('git', ['log', `-${count}`, '--format=%an: %s'], { cwd: test.path(), encoding: 'utf8' })
        .trim()
        .split('\n'),
  };
}

describe('changes', () => {
  // A name may repeat, but its id gets a number. In the fourth row the slug is cut to 36
  // characters, which leaves 35 letters and a hyphen, and the hyphen is then trimmed.
  it.each([
    [' Büro  &\nFinanzen ', 'buero-finanzen', 'Büro & Finanzen'],
    ['Büro', 'buero-2', 'Büro'],
    ['!!!', 'department', '!!!'],
    [`${'a'.repeat(35)} bcd`, 'a'.repeat(35), `${'a'.repeat(35)} bcd`],
    [2024, '2024', '2024'],
  ])('the name %j gives the id %s', (given, id, name) => {
    const { departments, eventsOf } = office();
    const made = departments.create({ name: given });
    expect(made).toEqual({ id, name, symbol: 'folder', parentId: null });
    expect(eventsOf('departments.updated').at(-1)?.departments.at(-1)).toEqual(made);
  });

  it('refuses bad input and leaves the file as it is', () => {
    const { departments, agent, store, path, read } = office();
    // The CEO, Ida and Kim are all members of the department, so their refusals cannot come from
    // the membership check.
    const inOffice = { departmentId: 'buero' };
    const ceo = agent('Chefin', { ...inOffice, id: CEO_ID });
    const hidden = agent('Ida', { ...inOffice, visibility: 'private' }, OWNER_ID);
    const elsewhere = agent('Jon', { departmentId: 'post' });
    const archived = agent('Kim', inOffice);
    const before = read('departments.yaml');
    // A null name becomes the empty text and fails on its length. The object is refused before
    // `String` is called on it, which would throw a TypeError without a status. The row that also
    // renames "Büro" expects the old name in the message.
    const cases: [id: string, patch: object, status: number, message: string][] = [
      ['weg', {}, 404, 'Abteilung nicht gefunden'],
      ['buero', { name: null }, 400, 'Name: 1–40 Zeichen'],
      ['buero', { name: 'x'.repeat(41) }, 400, 'Name: 1–40 Zeichen'],
      ['buero', { name: { toString: 1 } }, 400, 'name muss Text sein'],
      ['buero', { symbol: 'anchor' }, 400, 'Unbekanntes Symbol „anchor“'],
      ['buero', { parentId: 'weg' }, 404, 'Abteilung nicht gefunden'],
      ['buero', { parentId: 'buero' }, 400, 'nicht ihre eigene Elternabteilung'],
      ['werkstatt', { parentId: 'post' }, 400, '„Post“ ist selbst eine Unterabteilung'],
      ['buero', { name: 'Neu', parentId: 'werkstatt' }, 400, '„Büro“ hat Unterabteilungen'],
      ['buero', { leadId: 'agt_none' }, 404, 'Agent nicht gefunden'],
      ['buero', { leadId: archived.id }, 404, 'Agent nicht gefunden'],
      ['buero', { leadId: ceo.id }, 400, 'Der CEO steht über allen Abteilungen'],
      ['buero', { leadId: hidden.id }, 400, 'Ida ist privat'],
      ['buero', { leadId: elsewhere.id }, 400, 'Jon ist nicht in dieser Abteilung'],
    ];
    store.archiveAgent(archived.id);
    rmSync(path('agents/kim'), { recursive: true });
    for (const [id, patch, status, message] of cases) {
      expect(() => departments.update(id, patch), message).toThrow(
        expect.objectContaining({ status, message: expect.stringContaining(message) }),
      );
    }
    expect(() => departments.reorder(['post', 1])).toThrow(new HttpError(400, 'ids muss eine Liste sein'));
    // Equal text shows that the refusals came before the file was written.
    expect(read('departments.yaml')).toBe(before);
  });

  it('sets and clears fields, and reorders', () => {
    const { departments, agent, ids } = office();
    const { id: leadId } = agent('Ada', { departmentId: 'post' });
    const patch = { name: 'Versand', symbol: 'plane', parentId: 'werkstatt', leadId };
    expect(departments.update('post', patch)).toEqual({ id: 'post', ...patch });
    // A null symbol means the default, and an empty `parentId` counts as null. The result is read
    // back from the file, where a cleared lead has no key.
    expect(departments.update('post', { symbol: null, parentId: '', leadId: null })).toEqual({
      id: 'post',
      name: 'Versand',
      symbol: 'folder',
      parentId: null,
    });
    // The last place of a repeated id counts: `werkstatt` ranks 2, `post` 3, and the unnamed
    // `buero` 4, the length of the list. The unknown id has no effect.
    departments.reorder(['post', 'weg', 'werkstatt', 'post']);
    expect(ids()).toEqual(['werkstatt', 'post', 'buero']);
  });

  it('moves agents up when their department is removed, and names those that cannot move', () => {
    const { departments, agent, edit, departmentOf, ids, read } = office();
    departments.create({ name: 'Lager', parentId: 'buero' });
    const ada = agent('Ada', { departmentId: 'post' });
    agent('Bo', { departmentId: 'buero' });
    // The reader refuses this duplicate but keeps it for writing. If `remove` left it in the file,
    // "Doppelt" would become the department `post` at the next reading.
    appendFileSync(departments.file, '- { id: post, name: Doppelt }\n');

    expect(departments.remove('post')).toEqual({ ok: true, agents: 1, projects: 0, skipped: [] });
    expect(read('agents/ada/AGENT.md')).toContain('department: buero');
    // The broken header makes the move of Bo throw. The removal still goes on: Ada, who arrived
    // from `post`, is moved and counted, and Bo is listed as skipped.
    edit('agents/bo/AGENT.md', (text) => text.replace('level: L1', 'level: ['));
    expect(departments.remove('buero')).toMatchObject({
      agents: 1,
      skipped: [expect.stringMatching(/^Bo: AGENT\.md ist fehlerhaft/)],
    });
    // `buero` had no parent, so its agents end up without a department, and its sub-department
    // `lager` becomes a root.
    expect(departmentOf(ada)).toBeNull();
    expect(ids()).toEqual(['werkstatt', 'lager']);
    expect(read('departments.yaml')).not.toContain('parent:');
  });

  it("moves another person's private agents without counting or naming them", () => {
    const { departments, agent, store, edit, departmentOf } = office();
    const privately = { departmentId: 'post', visibility: 'private' } as const;
    const ada = agent('Ada', privately, OWNER_ID);
    agent('Bo', privately, OWNER_ID);
    edit('agents/bo/AGENT.md', (text) => text.replace('level: L1', 'level: ['));
    // Mia cannot see the owner's private agents. Ada is therefore moved but not counted, and the
    // failure of Bo is not reported to her.
    expect(departments.remove('post', 'human', store.addUser('Mia'))).toMatchObject({
      agents: 0,
      skipped: [],
    });
    expect(departmentOf(ada)).toBe('buero');
  });

  it('moves the projects that name a removed department, and not those that inherit it', () => {
    const { engine, store, add, read } = testProjects();
    engine.departments.create({ name: 'Büro' });
    engine.departments.create({ name: 'Post', parentId: 'buero' });
    const fair = add('messe', { department: 'post' });
    // This project lies inside `messe` and names no department itself. It must not be given one of
    // its own, or it would stop following its parent.
    add('messe/stand');
    expect(engine.departments.remove('post')).toEqual({ ok: true, agents: 0, projects: 1, skipped: [] });
    expect(store.project(fair)?.departmentId).toBe('buero');
    expect(read('messe/stand/PROJECT.md')).not.toMatch(/^department: \w/m);
  });

  it('refuses to write a file that is too long to be read again', () => {
    const { departments, ids } = office();
    // This file is still short enough to be read. Writing it again adds the heading, the symbols
    // and the new item, and the long note is kept as an unknown key, so the text passes the limit.
    writeFileSync(departments.file, `- { id: a, name: A, notiz: ${'x'.repeat(15_750)} }\n`);
    expect(() => departments.create({ name: 'x'.repeat(40) })).toThrow('Zu viele Abteilungen');
    expect(ids()).toEqual(['a']);
  });
});

describe('hand edits', () => {
  // The damage is given as bytes because the second row is not valid UTF-8: in Latin-1 the "ü" is
  // a single byte. The mapping is valid YAML but no list.
  it.each([
    ['a tab', (text: string) => Buffer.from(text.replace('  name: Post', '\tname: Post'))],
    ['another encoding', (text: string) => Buffer.from(text, 'latin1')],
    ['a mapping', () => Buffer.from('id: buero\n')],
  ])('%s blocks every change until the file is mended', (_name, damage) => {
    const { departments, config, agent, read, departmentOf, warnings } = office();
    const ada = agent('Ada', { departmentId: 'post' });
    const good = read('departments.yaml');
    writeFileSync(departments.file, damage(good));
    // The empty patch and the empty order are refused as well, since the check for a broken file
    // comes before any look at the input.
    for (const change of [
      () => departments.create({ name: 'Neu' }),
      () => departments.update('post', {}),
      () => departments.reorder([]),
      () => departments.remove('post'),
    ]) {
      expect(change).toThrow(
        expect.objectContaining({
          status: 409,
          message: expect.stringMatching(/^departments\.yaml ist fehlerhaft — erst reparieren \(.+\)$/),
        }),
      );
    }
    expect(readFileSync(departments.file)).toEqual(damage(good));
    expect(departmentOf(ada)).toBeNull();
    // Every attempt syncs again, yet each warning appears once: the file's error stays the same,
    // and `resolve` remembers the places it has warned about.
    expect(warnings()).toEqual([
      expect.stringMatching(/^\[norvd\] departments\.yaml/),
      '[norvd] agents/ada/AGENT.md: Abteilung „post“ gibt es nicht — steht unter „Ohne Abteilung“',
    ]);

    writeFileSync(departments.file, good);
    config.sync();
    // AGENT.md named `post` all along, so mending the list is enough to bring Ada back.
    expect(departmentOf(ada)).toBe('post');
  });

  it('notices an unreadable file although the list stays empty', () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { departments } = testFolders().engine;
    // A folder in place of the file makes the read fail with EISDIR. The list is empty before and
    // after, so `load` reports no change, and the warning depends on the new error alone.
    mkdirSync(departments.file);
    expect(departments.load()).toBe(false);
    expect(() => departments.create({ name: 'Neu' })).toThrow('erst reparieren (EISDIR');
    expect(warn).toHaveBeenCalledOnce();
    rmSync(departments.file, { recursive: true });
    expect(departments.create({ name: 'Neu' }).id).toBe('neu');
  });

  it('keeps an edit that changes no department, without an event', () => {
    const { departments, events, read } = office();
    // The indented line continues the last item, "Werkstatt", as an unknown key. The second line
    // is an item that the reader refuses.
    appendFileSync(departments.file, '  farbe: rot\n- { id: Falsch, name: Tippfehler }\n');
    events.length = 0;
    // The empty patch still writes the file, but the list as JSON stays the same, and that
    // comparison decides whether an event is sent.
    departments.update('buero', {});
    expect(events).toEqual([]);
    departments.create({ name: 'Neu' });
    // The new department comes after the key of "Werkstatt" and before the refused item, which is
    // written last.
    expect(read('departments.yaml')).toMatch(/farbe: rot\n- id: neu\n.*\n.*\n- id: Falsch\n/);
  });

  it('commits a fresh edit before the change, each with its author', () => {
    const { departments, ids, log } = office({ git: true });
    appendFileSync(departments.file, '- { id: lager, name: Lager }\n');
    // The sync at the start of `create` commits the hand edit first. Otherwise both changes would
    // end up in one commit under one author.
    departments.create({ name: 'Verkauf' });
    expect(ids().slice(-2)).toEqual(['lager', 'verkauf']);
    expect(log(2)).toEqual([
      'Mensch: Abteilung „Verkauf“ angelegt',
      'Editor: Im Editor geändert: departments.yaml',
    ]);
  });

  it('keeps a change whose commit fails', () => {
    const { departments, path, warnings } = office({ git: true });
    // An existing lock file makes git refuse the commit. The file has been written by then, so the
    // department stays and the failure is just logged.
    writeFileSync(path('.git', 'index.lock'), '');
    expect(departments.create({ name: 'Verkauf' }).id).toBe('verkauf');
    expect(warnings()).toEqual([
      expect.stringContaining('Nicht versioniert („Abteilung „Verkauf“ angelegt“)'),
    ]);
  });
});
