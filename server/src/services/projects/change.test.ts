/*
 * Checks how a project is changed, saved and archived, and follows each action to the file, the
 * index, the events and the Git history. Changes write the file at once, while their commits are
 * queued, so the tests await `idle()` before they read the log. Several tests let people and
 * agents write to one folder at the same time, and check that each commit names the right author
 * for the right text.
 */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { basename, join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { ProjectRepository } from '#base/git/project.ts';
import { HttpError } from '#base/http-error.ts';
import { testAgent, testTask } from '#db/store/testing.ts';
import { commits, git, testProjects } from './testing.ts';
import type { ProjectPatch } from './types.ts';

describe('a change', () => {
  test('is written to the file, the index and one commit, and repeating it does nothing', async () => {
    const { projects, store, add, read, path, idle, events } = testProjects();
    const { agent } = testAgent(store);
    // The project file refers to agents by this folder name, so it must be known before `ada` can
    // be found.
    store.setSlug(agent.id, 'ada');
    const id = add('a', { lead: 'ada' }, 'Alt');
    // The values are untidy on purpose. `ADA` and the id mean the same agent, so one member
    // remains, and the line break in the goal becomes a single space.
    const patch = {
      briefing: 'Neu\r\n',
      members: ['ADA', agent.id],
      lead: null,
      goal: ' Geld\n sparen',
      name: ' B ',
    };
    expect(projects.change(id, patch)).toMatchObject({
      name: 'B',
      goal: 'Geld sparen',
      lead: null,
      members: [agent.id],
    });
    // Members are written by folder name even if the patch gave an id, and a lead of null removes
    // its line.
    expect(read('a/PROJECT.md')).toBe(
      '---\nid: prj_a\nname: B\ngoal: Geld sparen\nmembers: [ada] # weitere Agenten, z. B. [nora]\n---\n\nNeu\n',
    );
    events.length = 0;
    // The comparison has to use the tidied values, or the spaces and `\r\n` would count as a
    // change again.
    projects.change(id, patch);
    expect(events).toEqual([]);
    // Pinning is announced but not committed: the log below still has one entry.
    projects.change(id, { pinned: true, name: 'B' });
    expect(events).toMatchObject([{ type: 'project.updated', project: { pinned: true } }]);
    await idle();
    // The message lists the fields in a fixed order, not in that of the patch.
    expect(commits(path('a'))).toEqual(['Mensch: B: name, goal, lead, members, Briefing geändert']);
  });

  test('can leave out the commit', async () => {
    const { projects, add, path, idle } = testProjects();
    // Both projects share the repository of `a`. The next commit must not pick up this uncommitted
    // file, so the log shows only `b/PROJECT.md`.
    projects.change(add('a'), { status: 'done' }, 'CEO', { commit: false });
    projects.change(add('a/b'), { inherits: false }, 'CEO');
    await idle();
    expect(git(path('a'), 'log', '--name-only', '--format=%an')).toBe('CEO\n\nb/PROJECT.md');
  });

  test('is refused with a reason when it is invalid, and leaves the file unchanged', () => {
    const { projects, store, add, write, read, path } = testProjects();
    // The agent belongs to someone else, so naming it as lead must fail as if it did not exist.
    testAgent(store, { name: 'Geheim', visibility: 'private' }, 'usr_owner');
    const id = add('a');
    // The goal is a YAML alias of the name's anchor. The text is valid, but a new name would
    // remove the anchor that the goal needs.
    const text = '---\nid: prj_a\nname: &n A\ngoal: *n\n---\n';
    write('a/PROJECT.md', text);
    const cases: [ProjectPatch, string][] = [
      [{ name: ' ' }, 'Name: 1–60 Zeichen'],
      [{ name: 'A\u202E' }, 'Name: keine Steuer-, Richtungs- oder unsichtbaren Zeichen.'],
      [{ name: null }, 'name muss Text sein'],
      [{ goal: 5 }, 'goal muss Text sein'],
      [{ lead: {} }, 'lead muss Text sein'],
      [{ briefing: null }, 'briefing muss Text sein'],
      [{ status: 'archived' }, 'Status: active, paused oder done'],
      [{ departmentId: 'x' }, 'Abteilung „x“ gibt es nicht'],
      [{ lead: 'Geheim' }, 'Agent „Geheim“ nicht gefunden'],
      [{ members: 'alle' }, 'members muss eine Liste sein'],
    ];
    for (const [patch, message] of cases)
      expect(() => projects.change(id, patch)).toThrow(new HttpError(400, message));
    expect(() => projects.change(id, { name: 'Ohne Anker' })).toThrow('Verweise mit „*“');
    // Compared after all the refusals, so a partial write by any of them would show.
    expect(read('a/PROJECT.md')).toBe(text);

    write('a/PROJECT.md', '---\nid: prj_a\n---\n');
    // The sync lets the index learn that the file is broken.
    projects.sync({ commitAs: null });
    expect(() => projects.change(id, { goal: 'x' })).toThrow(
      'erst reparieren (projects/a/PROJECT.md — name: fehlt)',
    );
    rmSync(path('a/PROJECT.md'));
    expect(() => projects.change(id, { goal: 'x' })).toThrow('PROJECT.md fehlt oder ist eine Verknüpfung.');
  });

  test('never rewrites a file that is not UTF-8', () => {
    const { projects, add, write, path } = testProjects();
    const id = add('a');
    // In Latin-1, the ü is the single byte 0xFC, which is not valid UTF-8. Decoding it and writing
    // it back would lose the letter for good.
    const bytes = Buffer.from('---\nid: prj_a\nname: Küche\n---\n', 'latin1');
    write('a/PROJECT.md', bytes);
    expect(() => projects.change(id, { goal: 'x' })).toThrow('nicht als UTF-8');
    expect(() => projects.writeFile(id, 'PROJECT.md', bytes.toString())).toThrow('nicht als UTF-8');
    // Compares raw bytes, because decoded text could hide a difference.
    expect(readFileSync(path('a/PROJECT.md'))).toEqual(bytes);
  });
});

test('a whole file is saved with the id of its project and within its limit', async () => {
  const { projects, add, read, path, idle } = testProjects();
  const id = add('a');
  // Returns a function, so that a save can be handed to `toThrow` or called directly.
  const save = (file: 'PROJECT.md' | 'MEMORY.md', text: string) => () => projects.writeFile(id, file, text);
  expect(save('PROJECT.md', '---\nid: prj_b\nname: B\n---\n')).toThrow(
    'Die id im Kopf darf nicht geändert werden.',
  );
  expect(save('PROJECT.md', 'Text')).toThrow('Der Kopf fehlt');
  expect(save('MEMORY.md', 'x'.repeat(8001))).toThrow('Gedächtnis zu lang (8001 Zeichen, max. 8000).');

  // The header leaves out the id, which is allowed: the project's own id is added, and line ends
  // become `\n`.
  expect(save('PROJECT.md', '---\r\nname: B\r\n---\r\n\r\nText')().name).toBe('B');
  await idle();
  save('MEMORY.md', '- Eins')();
  await idle();
  expect([read('a/PROJECT.md'), read('a/MEMORY.md')]).toEqual([
    '---\nid: prj_a\nname: B\n---\n\nText\n',
    '- Eins\n',
  ]);
  // The newest commit comes first. The older message still says A, because the save itself changed
  // the name to B. The refused saves left no commit.
  expect(commits(path('a'))).toEqual(['Mensch: B: MEMORY.md bearbeitet', 'Mensch: A: PROJECT.md bearbeitet']);
});

test('the history names each person only for their own change, also while others work in the folder', async () => {
  const { projects, add, write, path, idle } = testProjects();
  const id = add('a');
  await projects.commit(id, 'norv', 'Start');
  // Nobody commits this file, so it must stay untracked and not end up under the name of Anna or
  // Ben.
  write('a/files/rechnung.md', 'DE02');
  projects.change(id, { status: 'done' }, 'usr_anna');
  projects.writeFile(id, 'MEMORY.md', '- Eins', 'usr_ben');
  projects.create({ name: 'Sub', parentId: id }, 'usr_anna');
  await idle();
  expect(git(path('a'), 'status', '--porcelain')).toBe('?? files/');
  // Skips the newest commit, which belongs to the new sub-project.
  const log = git(path('a'), 'log', '-2', '--skip=1', '--name-only', '--format=%ae');
  expect(log).toBe('usr_ben@people.norv.invalid\n\nMEMORY.md\nusr_anna@people.norv.invalid\n\nPROJECT.md');
});

test('two people who save the same file one right after the other are each named for their own text', async () => {
  const { projects, add, path, idle } = testProjects();
  const id = add('a');
  await projects.commit(id, 'norv', 'Start');
  projects.writeFile(id, 'MEMORY.md', '- Konto DE01', 'usr_anna');
  // Nothing is awaited between the saves, so the file may already hold Ben's text when Anna's
  // commit is made. Her commit must contain the text she saved, not what is on the disk.
  projects.writeFile(id, 'MEMORY.md', '- Konto DE02', 'usr_ben');
  await idle();
  const [anna, ben] = ['HEAD~1', 'HEAD'].map((at) => [
    git(path('a'), 'log', '-1', '--format=%ae', at),
    git(path('a'), 'show', `${at}:MEMORY.md`),
  ]);
  expect(anna).toEqual(['usr_anna@people.norv.invalid', '- Konto DE01']);
  expect(ben).toEqual(['usr_ben@people.norv.invalid', '- Konto DE02']);
  // The last commit matches the disk, so nothing is left over.
  expect(git(path('a'), 'status', '--porcelain')).toBe('');
});

test('people who save while an agent’s full commit waits or has begun are named for their own text', async () => {
  const { projects, add, write, path, idle } = testProjects();
  const id = add('a');
  await projects.commit(id, 'norv', 'Start');
  // Kept so that the replacement below can still make real commits.
  const { commit } = ProjectRepository.prototype;
  // A list, so that `pop` gives the save out only once, even if Paula's commit is attempted again.
  const saves = [() => projects.change(id, { status: 'done' }, 'usr_ben')];
  // Ben saves at the moment when Paula's commit begins, which is too late for any check made while
  // queueing. It must be a `function`, because the real method needs its `this`.
  const spy = vi.spyOn(ProjectRepository.prototype, 'commit').mockImplementation(function (
    this: ProjectRepository,
    ...args
  ) {
    if (args[0] === 'Paula') saves.pop()?.();
    return commit.apply(this, args);
  });
  write('a/plan.md', 'Plan');
  write('a/MEMORY.md', '- Eins\n');
  // Paula's commit names no paths and so covers the whole folder, including the text that Anna's
  // commit behind it is waiting to store.
  const hashes = await Promise.all([
    projects.commit(id, 'Paula', 'Plan'),
    projects.commit(id, 'usr_anna', 'Eins', ['MEMORY.md'], { text: '- Eins\n' }),
  ]);
  await idle();
  spy.mockRestore();
  // Although Paula was first in the queue, her commit is the newest: those of Anna and Ben go
  // before it, and only `plan.md` is left for her.
  expect(git(path('a'), 'log', '-3', '--name-only', '--format=%ae').split(/\n+/)).toEqual([
    ...['paula@agents.norv.invalid', 'plan.md'],
    ...['usr_ben@people.norv.invalid', 'PROJECT.md'],
    ...['usr_anna@people.norv.invalid', 'MEMORY.md'],
  ]);
  // Each caller gets the hash of their own commit, despite the changed order.
  expect(hashes).toEqual(['HEAD', 'HEAD~2'].map((at) => git(path('a'), 'rev-parse', at)));
});

test('an agent is named for its own files, also if they wait behind the full commit of another one', async () => {
  const { projects, add, write, path, idle } = testProjects();
  const id = add('a');
  await projects.commit(id, 'norv', 'Start');
  write('a/dienstplan.md', 'Montag: Anna');
  void projects.commit(id, 'Paula', 'Auftrag');
  // The only changed file belongs to Dora. Nothing remains for Paula's full commit, so the log has
  // no entry for it.
  void projects.commit(id, 'Dora', 'Chat', ['dienstplan.md']);
  await idle();
  expect(commits(path('a'))).toEqual(['Dora: Chat', 'Norvd: Start']);
});

describe('archiving', () => {
  test('commits the removal of a sub-project from its root, and numbers equal names in the archive', async () => {
    const { projects, add, write, path, idle, eventsOf } = testProjects();
    // `a/b-2` starts with the same letters as `a/b` but is not inside it, so it must not be
    // archived along with it.
    for (const folder of ['a', 'a/b', 'a/b/c', 'a/b-2', 'b']) add(folder);
    await projects.commit('prj_a', 'norv', 'Start');
    write('a/offen.md', 'x');
    const sub = await projects.archive('prj_a-b', 'CEO');
    const root = await projects.archive('prj_b');
    await idle();
    // Both folders are called `b` and are archived in the same minute of the test's clock. The
    // name in the archive has no seconds, so the second one gets a number.
    expect([sub, root].map(({ archive }) => basename(archive))).toEqual([
      'b-2026-09-23-10-00',
      'b-2026-09-23-10-00-2',
    ]);
    expect(eventsOf('project.removed').map(({ projectIds }) => projectIds)).toEqual([
      ['prj_a-b', 'prj_a-b-c'],
      ['prj_b'],
    ]);
    expect(existsSync(join(sub.archive, 'c/PROJECT.md'))).toBe(true);
    expect(commits(path('a'))[0]).toBe('CEO: Unterprojekt „A/B“ archiviert');
    // The commit covers only the path of the sub-project, so the unrelated open file stays
    // untracked.
    expect(git(path('a'), 'status', '--porcelain')).toBe('?? offen.md');
  });

  test('waits for all queued commits, even later ones, and is done only once', async () => {
    const { projects, add, idle } = testProjects();
    const id = add('a');
    void projects.commit(id, 'norv', 'Start');
    const both = Promise.allSettled([projects.archive(id), projects.archive(id)]);
    // Lets both calls start waiting, so that the next change queues its commit behind them.
    await new Promise(setImmediate);
    projects.change(id, { status: 'done' });
    const [first, second] = await both;
    // When its turn comes, the second call looks the project up again and finds it archived.
    expect(second).toMatchObject({ reason: { status: 404 } });
    const archive = first.status === 'fulfilled' ? first.value.archive : '';
    // The late change is in the history that moved along, so the archive has waited for its commit
    // too.
    expect(git(archive, 'show', 'HEAD:PROJECT.md')).toContain('status: done');
    await idle();
    expect([readdirSync(projects.root), readdirSync(join(projects.dataDir, 'project-git'))]).toEqual([
      [],
      [],
    ]);
  });

  test('is refused while a task of the project or its sub-projects is busy or waits for a card', async () => {
    const { engine, projects, store, add } = testProjects();
    add('a');
    const task = testTask(store, null, null, { status: 'waiting' });
    store.moveTaskToProject(task, add('a/b'), []);
    // The task's status is only `waiting`. What counts is whether it is busy, and a busy task in a
    // sub-project also blocks the parent.
    engine.tasks.busy = (id) => id === task;
    await expect(projects.archive('prj_a')).rejects.toThrow(
      'In „A/B“ läuft gerade ein Auftrag — erst anhalten.',
    );
    expect(store.projects()).toHaveLength(2);
  });

  test('changes nothing if the path contains a link', async () => {
    const { projects, store, add, path } = testProjects();
    add('a');
    const id = add('a/b');
    const outside = join(projects.dataDir, 'draussen');
    renameSync(path('a'), outside);
    // The path of `a/b` now leads through a link to a folder outside the projects.
    symlinkSync(outside, path('a'));
    await expect(projects.archive(id)).rejects.toMatchObject({ status: 409 });
    // The row is marked before the folder is moved, so the failed move must also undo the mark.
    expect([store.projectArchived(id), existsSync(join(outside, 'b'))]).toEqual([false, true]);
  });

  test('leaves the project in place if the disk is too full to store it', async () => {
    const { projects, store, add, path } = testProjects();
    const id = add('a');
    const execute = store.db.exec.bind(store.db);
    const exec = vi.spyOn(store.db, 'exec').mockImplementation((sql) => {
      // Fails at the last possible moment: the folder has already been moved when the transaction
      // commits, so it must be put back.
      if (sql === 'COMMIT') throw Object.assign(new Error('full'), { code: 'SQLITE_FULL' });
      return execute(sql);
    });
    await expect(projects.archive(id)).rejects.toThrow('Nicht gespeichert: Die Platte ist voll.');
    // The sync below has to be able to commit again.
    exec.mockRestore();
    expect(existsSync(path('a/PROJECT.md'))).toBe(true);
    // A sync archives projects whose folder is gone, so this also proves that the folder is back
    // in its place.
    projects.sync({ commitAs: null });
    expect(store.projectArchived(id)).toBe(false);
  });

  test('leaves an own folder in place', async () => {
    const { projects, store, addExternal } = testProjects();
    const { id, folder, meta } = addExternal('prj_own');
    // Nothing is moved, so the returned archive path is the project's own folder.
    expect(await projects.archive(id)).toEqual({ ok: true, archive: folder, projectIds: [id] });
    expect([store.projectArchived(id), readdirSync(meta)]).toEqual([true, ['PROJECT.md']]);
  });
});
