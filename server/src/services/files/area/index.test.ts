/*
 * These tests run the files area on real folders in a data directory: listing, opening, deleting
 * and the git history behind deletions. Each test calls `areaScene` for a fresh set of people,
 * tasks and files, then acts as the owner or as Mia through helpers that turn a refusal into a
 * short string of status and message. The tests of races and of a full disk replace single
 * functions of `safe-fs`, `free-space` or `ProjectRepository`; otherwise the real code runs. Tests
 * that look at commits wait for `idle()` first, because the commit of a deletion may come after
 * the answer.
 */
import { execFileSync } from 'node:child_process';
import {
  closeSync,
  existsSync,
  readFileSync,
  renameSync,
  symlinkSync,
  truncateSync,
  utimesSync,
} from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, test, vi } from 'vitest';
import * as freeSpace from '#base/files/free-space.ts';
import { ProjectRepository } from '#base/git/project.ts';
import type { HttpError } from '#base/http-error.ts';
import * as safeFs from '#base/safe-fs/index.ts';
import { testAgent, testRound, testTask } from '#db/store/testing.ts';
import { inviteUser } from '#engine/agents/people.ts';
import { commits, testProjects } from '#services/projects/testing.ts';
import { upload } from '../attachments/testing.ts';
import { put } from '../media/testing.ts';

// With `spy`, the modules keep their real behaviour, but their exports can be overridden in a
// single test. Without this, `vi.mocked(...)` further down would have nothing to override, since
// the exports of a module can't be replaced from outside.
vi.mock('#base/safe-fs/index.ts', { spy: true });
vi.mock('#base/files/free-space.ts', { spy: true });

/** The owner and the member Mia, each with one finished task in `work` and one in the project `p`. */
function areaScene() {
  const test = testProjects();
  const { engine, store } = test;
  const { files } = engine;
  const { agent, chat } = testAgent(store);
  const mia = inviteUser(engine, 'Mia');
  // The tasks are done, because files of a running task can't be deleted. The title is what
  // listings show as the label of the task's folder.
  const task = (chatId: string | null, title: string) => {
    const id = testTask(store, agent.id, chatId, { status: 'done' });
    store.updateTask(id, { title });
    return id;
  };
  const ownersTask = task(chat.id, 'Gehälter');
  const miasTask = task(store.chatForAgent(agent.id, mia)?.id ?? '', 'Urlaub');
  const at = (rel: string) => join(engine.daemonOptions.dataDir, rel);
  const work = `work/${agent.id}`;
  test.add('p');
  // Both tasks get a folder in the agent's work folder and in the project, so each of the two
  // places mixes files of two people. The content of each file is the id of its task: tests can
  // tell whose file they have read, and know its size.
  for (const id of [ownersTask, miasTask]) {
    for (const folder of [`${work}/tasks`, 'projects/p/.norv/tasks']) put(at(`${folder}/${id}/a.txt`), id);
  }
  put(at(`${work}/chat/a.txt`));
  put(at(`members/${mia}/${agent.id}/chat/a.txt`));
  // Gives 'ok' or, for example, '404 Nicht gefunden', so a whole table of cases can be compared as
  // strings. An error without a status gives 'undefined …' and so can't pass for a proper refusal.
  const refusal = async (act: () => unknown) => {
    try {
      await act();
      return 'ok';
    } catch (error) {
      return `${(error as HttpError).status} ${(error as HttpError).message}`;
    }
  };
  return {
    ...test,
    ...{ files, agent, chat, mia, ownersTask, miasTask, at, work },
    /** Lists a folder and returns each entry's label, or its name if it has none, sorted. */
    shown: async (rel: string, person = OWNER_ID) =>
      (await files.list(rel, person)).entries.map(({ label, name }) => label ?? name).sort(),
    listing: (rel: string, person = OWNER_ID) => refusal(() => files.list(rel, person)),
    // `openFile` hands over an open descriptor that the caller must close, so a successful opening
    // closes it at once.
    opening: (rel: string, person = OWNER_ID) => refusal(() => closeSync(files.openFile(rel, person).fd)),
    // `delete` reports refusals per path in `error` instead of throwing, so this one doesn't use
    // `refusal`. It asks for one path and takes the first entry; with no entry the deletion went
    // through.
    deleting: async (rel: string, person = OWNER_ID) =>
      (await files.delete([rel], person)).error.map(({ status, reason }) => `${status} ${reason}`)[0] ?? 'ok',
  };
}

describe('listing', () => {
  test('paths are checked', async () => {
    const { listing, opening, at, work } = areaScene();
    // The link leads to a folder that the owner may list directly. It is refused all the same, and
    // with the same answer whether or not its target has the entry ('p' or 'fehlt').
    symlinkSync(at('projects'), at(`${work}/link`));
    // Upper and lower case count for the main folders, so 'Work' is outside, while '.GIT' is
    // protected like '.git'. A NUL byte or a name of 5000 characters can't exist on the disk, and
    // must answer as not found instead of failing with a system error.
    const cases = {
      '/work/': 'ok',
      'work//x': '400 Ungültiger Pfad',
      'work/../x': '400 Ungültiger Pfad',
      '.trash': '403 Außerhalb der Dateien',
      Work: '403 Außerhalb der Dateien',
      'projects/p/.GIT/config': '403 Geschützt',
      [`${work}/link/p`]: '403 Außerhalb der Dateien (Verknüpfung)',
      [`${work}/link/fehlt`]: '403 Außerhalb der Dateien (Verknüpfung)',
      'work/a\0': '404 Nicht gefunden',
      [`work/${'a'.repeat(5000)}`]: '404 Nicht gefunden',
      'projects/p/PROJECT.md': '400 Kein Ordner',
    };
    // The second argument of `expect` names the path in the message when a case fails.
    for (const [path, answer] of Object.entries(cases)) expect(await listing(path), path).toBe(answer);
    expect([await opening(''), await opening('work')]).toEqual(['400 Pfad fehlt', '400 Keine Datei']);
  });

  test('each person sees only their own titles and counts', async () => {
    const { engine, files, shown, chat, mia, work, agent } = areaScene();
    for (const folder of [`${work}/tasks`, 'projects/p/.norv/tasks']) {
      expect([await shown(folder), await shown(folder, mia)]).toEqual([['Gehälter'], ['Urlaub']]);
    }
    expect(await shown(work)).toEqual(['Aufträge', 'Chat']);
    await upload(engine, chat.id, 'Mietvertrag.docx', 'Text');
    expect(await shown(`${work}/attachments`)).toEqual(['Mietvertrag.docx']);
    // The folder holds two tasks, but the count is 1: a count of 2 would tell Mia of the owner's
    // task. The owner's chat and attachments are missing from her list too, as `toMatchObject`
    // requires arrays of equal length.
    expect((await files.list(work, mia)).entries).toMatchObject([{ label: 'Aufträge', count: 1 }]);
    expect(await shown('members')).toEqual([]);
    expect((await files.list('', mia)).entries).toMatchObject([
      { label: 'Projekte', protected: true },
      { label: 'Agenten', name: mia, path: `members/${mia}`, protected: true },
    ]);
    // The two levels `members` and Mia's id appear as the single crumb 'Agenten', so the path of
    // four parts gives three crumbs.
    const { breadcrumbs } = await files.list(`members/${mia}/${agent.id}/chat`, mia);
    expect(breadcrumbs.map(({ name }) => name)).toEqual(['Agenten', 'Ada', 'Chat']);
  });

  test('the folders of rounds and of external runs belong to their people', async () => {
    const { shown, store, mia, agent, at } = areaScene();
    const round = testRound(store, mia, [], [agent.id]);
    store.setTopic(round, 'Wer kommt mit?');
    // 'cht_weg' has no chat in the store. Such a round falls to the owner and appears under its
    // bare folder name, while Mia's round stays hidden from the owner.
    for (const folder of [round, 'cht_weg']) put(at(`rounds/${folder}/${agent.id}/a.txt`));
    // An external run's folder is named after the agent and, behind a dot, its holder: a person or
    // `round-` with the id of a round. Both belong to Mia here, so the owner's top level below has
    // no entry for `outside`.
    for (const holder of [mia, `round-${round}`]) put(at(`outside/${agent.id}.${holder}/tasks/a.txt`));
    expect([await shown('rounds'), await shown('rounds', mia)]).toEqual([['cht_weg'], ['Runde']]);
    expect(await shown('outside', mia)).toEqual(['Ada', 'Ada · Runde']);
    expect(await shown('')).toEqual(['Agenten', 'Projekte', 'Runden']);
  });

  test('folders come first, then the newest; hidden names, links and stray project folders are left out', async () => {
    const { files, shown, at, work, ownersTask } = areaScene();
    const folder = `${work}/tasks/${ownersTask}`;
    for (const name of ['alt/.gitkeep', 'neu/b', '.DS_Store']) put(at(`${folder}/${name}`));
    symlinkSync('a.txt', at(`${folder}/link`));
    // The times are set last, since creating a file in a folder would change them again. They are
    // seconds since 1970, so 2 becomes '1970-01-01T00:00:02.000Z'. `a.txt` is far newer than both
    // folders and still comes after them.
    utimesSync(at(`${folder}/alt`), 1, 1);
    utimesSync(at(`${folder}/neu`), 2, 2);
    // The three expected entries are all there may be, so this also proves that the link and
    // `.DS_Store` are left out. The count of 'alt' is 0 because `.gitkeep` is hidden.
    expect((await files.list(folder, OWNER_ID)).entries).toMatchObject([
      { name: 'neu', count: 1, size: null, changed: '1970-01-01T00:00:02.000Z' },
      { name: 'alt', count: 0 },
      { name: 'a.txt', kind: 'file', size: ownersTask.length, protected: false, hint: 'Auftrag · done' },
    ]);
    // A folder under `projects` that is no project is left out, but a loose file is shown.
    for (const name of ['lose/a', 'notiz.txt']) put(at(`projects/${name}`));
    expect(await shown('projects')).toEqual(['P', 'notiz.txt']);
  });
});

test('a foreign path answers like a missing one, whatever else is wrong with it', async () => {
  const { listing, opening, deleting, mia, work, ownersTask, miasTask, agent, files } = areaScene();
  // Pairs of a folder and a person who may not see it. `tsk_1` doesn't exist at all and must be
  // indistinguishable from the others.
  const cases = [
    ...[
      `${work}/tasks/${ownersTask}`,
      `projects/p/.norv/tasks/${ownersTask}`,
      `${work}/chat`,
      `${work}/tasks/tsk_1`,
    ].map((folder) => [folder, mia]),
    ...[`${work}/tasks/${miasTask}`, `members/${mia}/${agent.id}/chat`].map((folder) => [folder, OWNER_ID]),
  ];
  for (const [folder, person] of cases) {
    // For a visible folder, '/.git' would answer 403 and '/../x' 400. If those checks ran before
    // the one for the person, the different answer would reveal that the folder exists.
    for (const path of ['', '/a.txt', '/.git', '/../x'].map((end) => folder + end)) {
      const answers = [
        await listing(path, person),
        await opening(path, person),
        await deleting(path, person),
      ];
      expect(answers, path).toEqual(Array(3).fill('404 Nicht gefunden'));
    }
  }
  // The counterpart: Mia can open her own file in the same `tasks` folder, so the refusals above
  // don't come from a path that is closed to everybody.
  const { fd } = files.openFile(`${work}/tasks/${miasTask}/a.txt`, mia);
  expect(readFileSync(fd, 'utf8')).toBe(miasTask);
  closeSync(fd);
});

describe('a folder that is swapped for a link after the checks', () => {
  test.each(['a foreign task', 'a folder outside the area'])('opens no file of %s', async (target) => {
    const { opening, at, work, mia, miasTask, ownersTask } = areaScene();
    const folder = at(`${work}/tasks/${miasTask}`);
    put(at('private/a.txt'));
    // The swap happens after the area has checked the path and just before the file is opened. The
    // override holds for one call only, so the inner call reaches the real function. Both link
    // targets contain an `a.txt`, so an opening that followed the link would succeed.
    vi.mocked(safeFs.openFileInside).mockImplementationOnce((...args) => {
      renameSync(folder, `${folder}-weg`);
      symlinkSync(target === 'a foreign task' ? ownersTask : at('private'), folder);
      return safeFs.openFileInside(...args);
    });
    expect(await opening(`${work}/tasks/${miasTask}/a.txt`, mia)).toBe('404 Nicht gefunden');
  });

  test('is kept in the trash instead of being deleted', async () => {
    const { deleting, at, work, store } = areaScene();
    const folder = at(`${work}/chat`);
    const beforeMove = () => {
      renameSync(folder, `${folder}-weg`);
      symlinkSync(at('projects'), folder);
    };
    // Passes the swap as a hook to the real function, which runs it before it moves the entry to
    // the trash.
    vi.mocked(safeFs.removeInside).mockImplementationOnce((path, anchor, trash) =>
      safeFs.removeInside(path, anchor, trash, { beforeMove }),
    );
    const audit = vi.spyOn(store, 'audit');
    expect(await deleting(`${work}/chat`)).toMatch(/^409 Der Ordner hat sich gerade geändert/);
    // The whole list of calls is compared, so the swap must be the only audit entry, with no
    // record of an ordinary deletion beside it.
    expect(audit.mock.calls).toEqual([
      ['human', 'file.delete_swapped', `${work}/chat`, { kept: expect.stringContaining('keep-') }],
    ]);
  });
});

describe('deleting', () => {
  test('the structure is protected', () => {
    // Path, person and the reason for the protection; null means that the person may delete it.
    // The same shared project file is free for the owner and protected for Mia, whereas she may
    // delete the folder of her own task in that project.
    const { files, add, mia, work, miasTask } = areaScene();
    add('p/sub');
    const cases: [string, string, string | null][] = [
      ['work', OWNER_ID, 'Hauptordner'],
      [`members/${mia}`, mia, 'Dein Bereich — wird gelöscht, wenn du das Team verlässt'],
      ['rounds/r', OWNER_ID, 'Ordner der Runde'],
      [work, OWNER_ID, 'Arbeitsordner des Agenten — wird mit dem Agenten gelöscht'],
      [
        `members/${mia}/a`,
        mia,
        'Arbeitsordner des Agenten — lässt sich löschen, sobald es ihn nicht mehr gibt',
      ],
      ['outside/a', OWNER_ID, 'Aufträge von außen dieses Agenten — wird mit dem Agenten gelöscht'],
      ['projects/p/sub', OWNER_ID, 'Projektordner — archivieren geht im Projektmenü'],
      ['projects/p/PROJECT.md', OWNER_ID, 'Gehört zum Projekt'],
      ['projects/p/files/a.txt', OWNER_ID, null],
      ['projects/p/files/a.txt', mia, 'Gemeinsamer Projektordner — darin löscht der Besitzer'],
      [`projects/p/.norv/tasks/${miasTask}`, mia, null],
    ];
    for (const [path, person, reason] of cases) expect(files.protected(path, person), path).toBe(reason);
  });

  test.each([
    ['running', '403 Auftrag läuft noch', '403 Auftrag läuft noch'],
    ['paused', 'ok', '403 Auftrag läuft noch'],
    ['done', 'ok', 'ok'],
  ] as const)(
    'a %s task answers "%s" for its files and "%s" for the folders',
    async (status, file, folder) => {
      const { files, store, deleting, work, ownersTask, miasTask, mia } = areaScene();
      // Mia's task has to go first. With it, the owner's deletion of the whole `tasks` folder
      // would be refused because of another person's files, whatever the status of the task.
      expect(await deleting(`${work}/tasks/${miasTask}`, mia)).toBe('ok');
      store.updateTask(ownersTask, { status });
      const { entries } = await files.list(work, OWNER_ID);
      expect(entries.find(({ name }) => name === 'tasks')?.protected).toBe(folder !== 'ok');
      // Goes from the inside outwards, so that each step still finds its target when the one
      // before succeeded. A paused task gives up single files, but neither its folder nor the one
      // above.
      expect(await deleting(`${work}/tasks/${ownersTask}/a.txt`)).toBe(file);
      expect(await deleting(`${work}/tasks/${ownersTask}`)).toBe(folder);
      expect(await deleting(`${work}/tasks`)).toBe(folder);
    },
  );

  test('the file of a live page stays until the page is deleted or no longer live', async () => {
    const { store, agent, chat, deleting, at, work } = areaScene();
    const folder = `${work}/artifacts/art_1`;
    for (const version of [1, 2]) put(at(`${folder}/v${version}.html`), '<p>');
    const file = (version: number) => ({
      path: at(`${folder}/v${version}.html`),
      bytes: 3,
      agentId: agent.id,
    });
    const page = { id: 'art_1', chatId: chat.id, title: 'Bestellungen', kind: 'html' } as const;
    store.createArtifact({ ...page, ...file(1) });
    store.newArtifactVersion('art_1', { ...page, ...file(2), version: 2, change: null });
    store.setArtifactLive('art_1', { datasets: { orders: {} } });
    // The current version protects itself and each folder above it. Version 1 is no longer
    // current, so it can be deleted even while the page is live.
    for (const path of [`${folder}/v2.html`, folder, `${work}/artifacts`]) {
      expect(await deleting(path)).toBe('403 Enthält eine Live-Seite — die löschst du im Menü der Seite');
    }
    expect(await deleting(`${folder}/v1.html`)).toBe('ok');
    store.setArtifactLive('art_1', null);
    expect(await deleting(folder)).toBe('ok');
  });

  test("a folder with another person's files, or with too many to check, is refused", async () => {
    const { files, deleting, work, mia } = areaScene();
    for (const folder of [`${work}/tasks`, 'projects/p/.norv/tasks']) {
      expect(await deleting(folder), folder).toMatch(/^403 Darin liegen Dateien anderer Menschen/);
    }
    expect(await deleting(`${work}/tasks`, mia)).toMatch(/^403 Darin liegen/);
    // With a limit of 0 the check can't get through the folder, and the answer changes from the
    // foreign files to the number of entries. A folder that can't be checked completely is
    // refused, not deleted on a partial check.
    files.deleteCheckMax = 0;
    expect(await deleting(`${work}/tasks`)).toMatch(/^403 Zu viele Einträge/);
  });

  test('a request handles 500 paths and goes on after a failure', async () => {
    const { files, at, work } = areaScene();
    // These are 501 paths: 499 that fail, one that works and one too many. The 499 errors and one
    // deletion make up the 500; the last path appears in neither list, and its folder is still
    // there. The leading slash is gone from the reported path.
    const { deleted, error } = await files.delete(
      [...Array(499).fill('x'), `/${work}/chat/a.txt`, `${work}/chat`],
      OWNER_ID,
    );
    expect([deleted, error.length, existsSync(at(`${work}/chat`))]).toEqual([
      [`${work}/chat/a.txt`],
      499,
      true,
    ]);
  });

  test('the text that an agent has got of a sent file ends with the file', async () => {
    const { engine, files, chat, at, work } = areaScene();
    const { id } = await upload(engine, chat.id, 'Vertrag.docx', 'PK');
    const file = `${work}/attachments/${id}/Vertrag.docx`;
    // The extracted text lies beside the file under the same name with `.txt` added. The answer
    // names only the file that was asked for.
    put(at(`${file}.txt`), 'Die Miete beträgt 900 €.');
    expect(await files.delete([file], OWNER_ID)).toEqual({ deleted: [file], error: [] });
    expect(existsSync(at(`${file}.txt`))).toBe(false);
  });

  test('the files of one request make one commit in their root project', async () => {
    const { files, projects, add, path, idle, eventsOf } = areaScene();
    add('p/sub');
    const paths = ['a.txt', 'files/b.txt', 'sub/c.txt', 'sub/d.txt'];
    for (const file of paths) put(path('p', file));
    await projects.commit('prj_p', 'human', 'Anfang');
    const before = eventsOf('project.updated').length;
    // The first request deletes three files, the second one, which gives the two forms of the
    // message: a count, or the path relative to the root project. `sub` is a project too, but its
    // files are committed in the repository of `p`. Waiting after each request keeps the two
    // commits apart.
    for (const some of [paths.slice(0, 3), paths.slice(3)]) {
      await files.delete(
        some.map((file) => `projects/p/${file}`),
        OWNER_ID,
      );
      await idle();
    }
    expect(commits(path('p')).slice(0, 3)).toEqual([
      'Mensch: Gelöscht: sub/d.txt',
      'Mensch: 3 Einträge gelöscht',
      'Mensch: Anfang',
    ]);
    // The events may arrive later than the commits, hence the polling. There is one for each
    // request, and both name the root project, although the second request touched only `sub`.
    await expect
      .poll(() =>
        eventsOf('project.updated')
          .slice(before)
          .map(({ project }) => project.id),
      )
      .toEqual(['prj_p', 'prj_p']);
  });

  test("a project's history has the last state of what is deleted", async () => {
    const { files, projects, path, idle } = areaScene();
    put(path('p', 'files/a.txt'), 'alt');
    await projects.commit('prj_p', 'human', 'Anfang');
    // Of the same length, and written within the same second as the commit.
    put(path('p', 'files/a.txt'), 'neu');
    put(path('p', 'neu/sub/b.txt'), 'frisch');
    const answer = await files.delete(['projects/p/files/a.txt', 'projects/p/neu'], OWNER_ID);
    expect(answer).toEqual({ deleted: ['projects/p/files/a.txt', 'projects/p/neu'], error: [] });
    await idle();
    const [deletion, before] = commits(path('p'));
    expect([deletion, before]).toEqual([
      'Mensch: 2 Einträge gelöscht',
      expect.stringContaining('Stand vor dem Löschen: 2 Einträge'),
    ]);
    // `HEAD` is the deletion, so `HEAD~` is the commit made just before it. It must contain the
    // changed file as well as the one that git had never tracked.
    const shown = (file: string) =>
      execFileSync('git', ['show', `HEAD~:${file}`], { cwd: path('p') }).toString();
    expect([shown('files/a.txt'), shown('neu/sub/b.txt')]).toEqual(['neu', 'frisch']);
  });

  test('what the history cannot take stays, except on a full disk', async () => {
    const { files, path, at } = areaScene();
    for (const name of ['a.txt', 'b.txt', 'klon/c.txt']) put(path('p', name));
    // Makes `klon` a repository of its own without any commit, which git refuses to add. The joint
    // commit of both paths therefore fails, and `saveToHistory` tries them one by one: `a.txt`
    // gets through, `klon` is refused and stays.
    execFileSync('git', ['init', '-q'], { cwd: path('p', 'klon') });
    const answer = await files.delete(['projects/p/a.txt', 'projects/p/klon'], OWNER_ID);
    expect(answer).toMatchObject({
      deleted: ['projects/p/a.txt'],
      error: [{ path: 'projects/p/klon', status: 409, reason: expect.stringContaining('Git-Verlauf') }],
    });
    expect(existsSync(at('projects/p/klon/c.txt'))).toBe(true);
    // The film would leave no room for messages.
    put(path('p', 'film.mp4'));
    // Sets the length to 4 TiB without filling the disk, since the file is sparse. `bytesToSave`
    // counts it twice, so 8 TiB stand against the spare room and the commit isn't even tried.
    truncateSync(path('p', 'film.mp4'), 2 ** 42);
    expect(await files.delete(['projects/p/film.mp4'], OWNER_ID)).toMatchObject({
      withoutHistory: ['projects/p/film.mp4'],
    });
    // The message says nothing about space and doesn't match the pattern in `commit`. Only the
    // free space, mocked as 0 and so below `COMMIT_MIN_BYTES`, shows that the disk is full. The
    // file is then deleted without history instead of being kept with a 409.
    vi.spyOn(ProjectRepository.prototype, 'commit').mockRejectedValue(
      new Error("couldn't write '.git/refs/heads/main.lock'"),
    );
    vi.mocked(freeSpace.freeBytes).mockReturnValue(0);
    expect(await files.delete(['projects/p/b.txt'], OWNER_ID)).toEqual({
      deleted: ['projects/p/b.txt'],
      error: [],
      withoutHistory: ['projects/p/b.txt'],
    });
  });
});
