/*
 * Tests the protection of own folders with real files in temporary folders, a test engine and,
 * where it matters, real git. Most scenes come from one helper, which writes the files first,
 * registers the folder as an external project and then wraps a change between the calls before and
 * after a run. The first call copies the current files, the second compares the folder with these
 * copies, and the tests then check the kept versions and the lines in the chats. Tests of
 * overlapping runs, kills and tool calls use the engine's methods directly, because there the
 * order or the absence of a call is the point. Where time matters, either only dates or only
 * timeouts are faked, so that file access stays real.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testAgent, testProject } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { abortedEnd } from '#runtime/adapter.ts';
import { KeptVersions } from '#services/node/project-folders/kept-versions.ts';
import { taskScene } from '#services/tasks/run/testing.ts';
import { git } from '../testing.ts';
import { FolderCopies } from './copies.ts';
import { OwnFolders } from './index.ts';

const ID = 'prj_texts';

/** A person's own folder on this machine, with an agent that works there in a chat of the project. */
function ownFolder(files: Record<string, string>) {
  // Hides the `test` of vitest within this helper.
  const test = testEngine();
  const { engine } = test;
  const { dataDir } = engine.daemonOptions;
  // A Mac stores umlauts in two parts.
  const folder = mkdtempSync(join(tmpdir(), 'norv-own-Büro-'.normalize('NFD')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const write = (path: string, text: string) => {
    // The `..` takes off the file name, so `Roman/Entwurf.txt` creates `Roman`. For a file at the
    // top, it gives the folder itself, which `recursive` accepts although it exists.
    mkdirSync(join(folder, path, '..'), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  for (const [path, text] of Object.entries(files)) write(path, text);
  mkdirSync(join(folder, '.norv'));
  // `OwnFolders` only looks at places that are stored as `external`. With another location,
  // nothing here would be copied.
  testProject(engine.store, ID, { location: 'external', path: folder });
  const { agent } = testAgent(engine.store);
  const chat = engine.store.newChat(agent.id, ID, OWNER_ID);
  let runs = 0;
  // Each run needs an id of its own: while a run works, a second begin with its id only returns
  // the promise of the first. The chat is the same for all, so their lines add up there.
  const newRun = () => ({ runId: `run_${++runs}`, chatId: chat.id, taskId: null });
  return {
    ...test,
    folder,
    write,
    chat,
    agent,
    newRun,
    /** Lets an agent work in the folder. */
    async work(change: () => void) {
      const run = newRun();
      // Has to be awaited before the change. It ends when the files as they are now have copies,
      // and only against these can the refresh in `afterRun` see what was replaced.
      await engine.ownFolders.beforeRun(run, ID);
      change();
      await engine.ownFolders.afterRun(run.runId);
    },
    /** The kept versions by their path, with their texts. */
    kept: () => keptIn(dataDir),
    lines: () => engine.store.messages(chat.id, 50).map(({ text }) => text),
    copiesHome: join(dataDir, 'own-folder-copies', ID),
  };
}

/**
 * Maps each kept file to its text, without the day and the folder below it. The part after the
 * root begins with a slash, so `/day/folder/Roman/a.txt` splits into an empty string, `day`,
 * `folder`, `Roman` and `a.txt`, and `slice(3)` leaves `Roman/a.txt`.
 */
function keptIn(home: string): Record<string, string> {
  const root = join(home, 'ersetzte-dateien');
  if (!existsSync(root)) return {};
  const files = readdirSync(root, { recursive: true, withFileTypes: true }).filter((file) => file.isFile());
  return Object.fromEntries(
    files.map(({ parentPath, name }) => {
      const path = join(parentPath, name);
      return [path.slice(root.length).split('/').slice(3).join('/'), readFileSync(path, 'utf8')];
    }),
  );
}

test('what an agent replaces, deletes or renames over is kept, and the chat names the place', async () => {
  const { folder, work, write, kept, lines } = ownFolder({
    'Roman/Kapitel 1.txt': 'one',
    'Roman/Kapitel 2.txt': 'two',
    'Roman/Entwurf.txt': 'draft',
    'moved.txt': 'moved',
    'untouched.txt': 'same',
  });
  await work(() => {
    write('Roman/Kapitel 1.txt', 'ONE');
    rmSync(join(folder, 'Roman/Kapitel 2.txt'));
    write('new.txt', 'new draft');
    // Renaming over a file replaces it without writing into it, as many programs do when they
    // save. `new.txt` came only during the run, so it leaves no version of its own.
    renameSync(join(folder, 'new.txt'), join(folder, 'Roman/Entwurf.txt'));
    // A moved file still has its content in the folder. It is therefore neither among the kept
    // versions nor in the count of 3.
    renameSync(join(folder, 'moved.txt'), join(folder, 'Roman/moved.txt'));
  });
  expect(kept()).toEqual({
    'Roman/Kapitel 1.txt': 'one',
    'Roman/Kapitel 2.txt': 'two',
    'Roman/Entwurf.txt': 'draft',
  });
  expect(lines()).toEqual([
    expect.stringMatching(
      /^3 ersetzte Fassungen liegen noch 30 Tage auf dem \w+ in \/.*ersetzte-dateien.*: Roman.* ein Mensch selbst/,
    ),
  ]);
  // The next run only finds what has changed since.
  await work(() => {});
  // `#tell` returns early if nothing was kept, is waiting, was lost or is open, so an empty run
  // adds no line.
  expect(lines()).toHaveLength(1);
});

test('the chat says each time that a program still shows the earlier version of a changed document', async () => {
  const { folder, work, write, lines } = ownFolder({ 'Angebot.docx': '1.950', 'Liste.xlsx': 'old' });
  // Word names its lock file after the document, with `~$` in place of the first two letters of a
  // longer name. So this one belongs to `Angebot.docx`, while `Liste.xlsx` counts as closed.
  write('~$gebot.docx', 'Anna');
  // The second round replaces what the first run has written. For a closed file, that would be no
  // news on the same day, but an open document is reported after each run, hence two lines.
  for (const price of ['2.050', '2.150,50']) {
    await work(() => {
      write('Angebot.docx', price);
      write('Liste.xlsx', price);
    });
    expect(lines().at(-1)).toMatch(/Noch in einem Programm geöffnet: Angebot.docx\. /);
  }
  expect(lines()).toHaveLength(2);
  rmSync(join(folder, '~$gebot.docx'));
  await work(() => write('Angebot.docx', 'next'));
  // With the lock file gone, the agent only replaces its own version, and the count stays at 2.
  expect(lines()).toHaveLength(2);
});

test('git clean and a restored commit take nothing that only the folder had', async () => {
  const { folder, work, write, kept } = ownFolder({
    'a.js': 'committed',
    '.gitignore': 'dist/\n.env\ndaten\n',
  });
  git(folder, 'init', '-q');
  git(folder, 'add', 'a.js', '.gitignore');
  git(folder, 'commit', '-qm', 'first');
  // From here on, the folder differs from the commit: git has the earlier `a.js`, but neither this
  // text nor the files that follow.
  write('a.js', 'not committed');
  write('notes/idea.md', 'only here');
  write('.env', 'secret');
  // Of the ignored entries, only `dist` needs no copy. `.env` is a file, so git lists it without a
  // slash at the end, and `daten` is not a name that counts as filled by programs. `dist/app.js`
  // is thus not among the expected versions.
  write('dist/app.js', 'built');
  write('daten/pegel.csv', 'measured');
  await work(() => {
    // `-x` deletes ignored files, too, and `-d` whole folders. `-e` spares the `.norv` folder that
    // the helper has created.
    git(folder, 'clean', '-fdxq', '-e', '.norv');
    git(folder, 'checkout', '-q', '--', 'a.js');
  });
  const versions = {
    ...{ 'a.js': 'not committed', 'notes/idea.md': 'only here' },
    ...{ '.env': 'secret', 'daten/pegel.csv': 'measured' },
  };
  expect(kept()).toEqual(versions);
  // After the checkout, `a.js` equals the commit. Git itself holds what the agent replaces now, so
  // the kept versions stay as they were.
  await work(() => write('a.js', 'by an agent'));
  expect(kept()).toEqual(versions);
});

test('what a person has not committed in a submodule is kept, too', async () => {
  const { folder, work, write, kept } = ownFolder({ 'lib/a.js': 'committed' });
  // The inner repository needs its commit first. `git add` in the outer one then records `lib` as
  // a link to that commit and not its files, so the outer index says nothing about the content of
  // `lib/a.js`.
  for (const repository of [join(folder, 'lib'), folder]) {
    git(repository, 'init', '-q');
    git(repository, 'add', '.');
    git(repository, 'commit', '-qm', 'first');
  }
  write('lib/a.js', 'not committed');
  await work(() => git(join(folder, 'lib'), 'checkout', '-q', '.'));
  expect(kept()).toEqual({ 'lib/a.js': 'not committed' });
});

test('git starts no program that an agent has put into the settings of a folder', async () => {
  const { folder, work, write } = ownFolder({ 'a.js': 'committed' });
  git(folder, 'init', '-q');
  git(folder, 'add', 'a.js');
  git(folder, 'commit', '-qm', 'first');
  // A clean filter is a command that git may run on a file's content before it compares it.
  // `.gitattributes` assigns it to all files, but its command stands only in the settings of this
  // folder. The comparison works in another repository without these settings, so the file
  // `started` must not appear.
  git(folder, 'config', 'filter.x.clean', `touch ${join(folder, 'started')}; cat`);
  write('.gitattributes', '* filter=x');
  write('a.js', 'not committed');
  await work(() => {});
  expect(existsSync(join(folder, 'started'))).toBe(false);
});

test('a chat is not told of what an editor stores in a hidden folder, unless it is deleted', async () => {
  const { folder, work, write, kept, lines } = ownFolder({ '.editor/open.json': 'a' });
  await work(() => write('.editor/open.json', 'b'));
  // The change is kept without a word. Only the deletion below leads to a line, which names
  // `open.2.json`, because `open.json` is already taken by the first version of the day.
  expect([kept(), lines()]).toEqual([{ '.editor/open.json': 'a' }, []]);
  await work(() => rmSync(join(folder, '.editor/open.json')));
  expect(lines()).toEqual([expect.stringContaining(': .editor/open.2.json.')]);
});

test('an agent’s version of an open document is kept when its person saves the earlier one over it', async () => {
  // LibreOffice puts the whole name of the document between `.~lock.` and `#`. The lock file stays
  // during the whole test, so the document counts as open in both runs.
  const { work, write, kept, lines } = ownFolder({ 'Patch.xlsx': 'v1', '.~lock.Patch.xlsx#': 'open' });
  await work(() => write('Patch.xlsx', 'by an agent'));
  // This happens between two runs, when a replaced version is otherwise not kept. The agent's
  // version must outlive it all the same and lies as `Patch.2.xlsx` beside `v1`.
  write('Patch.xlsx', 'v1, saved again');
  await work(() => {});
  expect(kept()).toEqual({ 'Patch.xlsx': 'v1', 'Patch.2.xlsx': 'by an agent' });
  expect(lines()).toEqual([
    expect.stringContaining('schon gespeichert, liegt seine Fassung noch 30 Tage in /'),
  ]);
});

test('a chat is told once a day of versions that agents have perhaps written themselves', async () => {
  const { work, write, kept, lines } = ownFolder({ 'a.txt': 'v1' });
  await work(() => write('a.txt', 'by a person, while an agent works elsewhere'));
  // Only `Date` is faked, so timers and file access go on as usual. A day later, versions go into
  // the folder of another day, and the chat may be told again.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 24 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  // The first of these runs replaces the text from the day before and is reported. The second
  // replaces only what the first has written, on the same day, and is not.
  for (const text of ['by an agent', 'by an agent again']) await work(() => write('a.txt', text));
  // The skipped entry is the line of the first day. That `others` is empty shows that the two
  // later runs have led to just one line.
  const [, line = '', ...others] = lines();
  expect(others).toEqual([]);
  expect(line).toContain(`/${new Date().toISOString().slice(0, 10)}/`);
  expect(Object.values(kept())).toContain('by a person, while an agent works elsewhere');
});

test('a chat is told at once of versions that agents have written themselves if they are deleted', async () => {
  const { folder, work, write, kept, lines } = ownFolder({ 'a.txt': 'by a person' });
  // The first run replaces the person's text, which gives the one line. The second replaces
  // `draft`, which is kept as `a.2.txt` but not reported.
  for (const text of ['draft', 'second draft']) await work(() => write('a.txt', text));
  expect([kept(), lines().length]).toEqual([{ 'a.txt': 'by a person', 'a.2.txt': 'draft' }, 1]);
  // Now no version is left in the folder, so the agent's last text is kept as `a.3.txt` and
  // reported at once, although the chat was told earlier that day.
  await work(() => rmSync(join(folder, 'a.txt')));
  expect(lines()).toEqual([expect.anything(), expect.stringContaining(': a.3.txt.')]);
});

/** Leaves less than half of the room for kept versions, until the returned function is called. */
function fillHalf({ daemonOptions }: ReturnType<typeof ownFolder>['engine']): () => void {
  const today = join(daemonOptions.dataDir, 'ersetzte-dateien', new Date().toISOString().slice(0, 10));
  mkdirSync(today, { recursive: true });
  writeFileSync(join(today, 'large'), '');
  // This sets the size without writing 2.5 GiB of data. On file systems with sparse files, it
  // takes hardly any room on the disk.
  truncateSync(join(today, 'large'), 2.5 * 1024 ** 3);
  return () => rmSync(join(today, 'large'));
}

test("agents' own drafts leave half of the room to people's files, without a word", async () => {
  const { engine, work, write, kept, lines } = ownFolder({ 'a.txt': 'by a person' });
  // Makes `draft.txt` a file that only an agent has written. When the next run replaces both files
  // with little room left, the person's `a.txt` is kept and the draft is dropped silently.
  await work(() => write('draft.txt', 'draft'));
  const removeLarge = fillHalf(engine);
  await work(() => {
    for (const name of ['a.txt', 'draft.txt']) write(name, 'by an agent');
  });
  // Has to come before `kept()`, which reads each file into a string and would fail with one of
  // 2.5 GiB.
  removeLarge();
  expect([kept(), lines()]).toEqual([{ 'a.txt': 'by a person' }, [expect.stringContaining(': a.txt.')]]);
});

test('after a kill in the middle of a run, the next start keeps the files and tells the chat', async () => {
  const { engine, folder, newRun, kept, lines } = ownFolder({ 'a.txt': 'only copy', 'b.txt': 'b' });
  // No `afterRun` follows, so the run stays in the stored state, as after a kill.
  await engine.ownFolders.beforeRun(newRun(), ID);
  rmSync(join(folder, 'a.txt'));
  // Shares the store with the first instance but none of its maps. It reads the interrupted run
  // from the settings and finds nobody working, so its refresh keeps the file, tells the chat and
  // then takes the run out of the state.
  const restarted = new OwnFolders(engine);
  await restarted.refreshAll();
  expect([kept(), lines()]).toEqual([{ 'a.txt': 'only copy' }, [expect.stringContaining(': a.txt.')]]);
  // The interrupted run is over, so this change is the person's.
  rmSync(join(folder, 'b.txt'));
  await restarted.refreshAll();
  expect(Object.keys(kept())).toEqual(['a.txt']);
});

test('what people replace themselves while no agent works is not kept', async () => {
  const { work, write, kept, lines, copiesHome } = ownFolder({ 'a.txt': 'v1' });
  // Gives `v1` a copy. Without it, the versions below would have nothing to replace.
  await work(() => {});
  for (const version of ['v2', 'v3', 'v4']) {
    write('a.txt', version);
    // The refresh at the beginning of this run finds no stored run. It takes the new version as
    // the copy and lets go of the earlier one.
    await work(() => {});
  }
  expect([kept(), lines()]).toEqual([{}, []]);
  expect(readdirSync(join(copiesHome, 'files'))).toEqual(['a.txt']);
});

test('a new version of a file that had no date is kept', async () => {
  const { engine, folder, write, work, kept } = ownFolder({ 'scan.txt': 'v1' });
  // A time of 0 has to work like any other value. `v1` and `v2` are equally long, so if the new
  // time went unnoticed, the deletion would leave `v1` among the kept versions.
  utimesSync(join(folder, 'scan.txt'), 0, 0);
  await engine.ownFolders.refreshAll();
  write('scan.txt', 'v2');
  await work(() => rmSync(join(folder, 'scan.txt')));
  expect(kept()).toEqual({ 'scan.txt': 'v2' });
});

test('a recording is kept although an agent gives its new version the same size and date', async () => {
  // All texts here have five bytes, and `setDates` gives both files the same date each time.
  // Neither size nor date can show a change.
  const { folder, write, work, kept } = ownFolder({ 'bell.wav': 'quiet', 'tower.wav': 'first' });
  const setDates = () => {
    for (const name of ['bell.wav', 'tower.wav']) utimesSync(join(folder, name), 1e9, 1e9);
  };
  setDates();
  await work(() => {});
  // Changed between the runs. The second run has to copy `again` before it begins, or `first`
  // would be kept in its place.
  write('tower.wav', 'again');
  setDates();
  await work(() => {
    write('bell.wav', 'LOUD!');
    write('tower.wav', 'AGAIN');
    setDates();
  });
  expect(kept()).toEqual({ 'bell.wav': 'quiet', 'tower.wav': 'again' });
});

test('with two runs in a folder, what a person writes between their starts is kept, too', async () => {
  const { engine, write, newRun, kept } = ownFolder({ 'a.txt': 'v1' });
  const { ownFolders } = engine;
  const [first, second] = [newRun(), newRun()];
  await ownFolders.beforeRun(first, ID);
  write('a.txt', 'v2');
  // This refresh finds the first run still at work, so it keeps `v1` and makes `v2` the new copy.
  // Without it, nothing but the folder would hold `v2` when the agent writes.
  await ownFolders.beforeRun(second, ID);
  write('a.txt', 'by an agent');
  await ownFolders.afterRun(second.runId);
  // Nothing has changed since the refresh for the second run, so this one adds no third version.
  await ownFolders.afterRun(first.runId);
  expect(kept()).toEqual({ 'a.txt': 'v1', 'a.2.txt': 'v2' });
});

/** Lets the time pass until the daemon has copied what was saved during a run. */
async function nextCopies({ ownFolders }: ReturnType<typeof ownFolder>['engine']): Promise<void> {
  // As long as `DRAFTS_MS`, so the timer fires and puts the copying into the queue. Faked time
  // does not wait for real file access, which is why `idle` follows.
  await vi.advanceTimersByTimeAsync(15_000);
  await ownFolders.idle();
}

// Both ways to end lead to the same refresh. After a kill, however, the new instance has no drafts
// in memory and finds them in the folder `drafts` on the disk.
test.each<[string, (scene: ReturnType<typeof ownFolder>, runId: string) => Promise<void>]>([
  ['the run has ended', ({ engine }, runId) => engine.ownFolders.afterRun(runId)],
  ['the daemon was killed', ({ engine }) => new OwnFolders(engine).refreshAll()],
])(
  'what a person saves while an agent works is kept, too, if the agent replaces it and %s',
  async (_, end) => {
    // Has to come before `beforeRun`, which sets the first timer for the copying.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const scene = ownFolder({ 'a.docx': 'v1' });
    const { engine, write, newRun, kept } = scene;
    const run = newRun();
    await engine.ownFolders.beforeRun(run, ID);
    write('a.docx', 'v1, and by a person');
    // Copies the person's text before the agent overwrites it. At the end, `v1` is kept first,
    // from the copies made before the run, and then this draft, which is why it gets the `.2`.
    await nextCopies(engine);
    write('a.docx', 'v1, and by an agent');
    await end(scene, run.runId);
    expect(kept()).toEqual({ 'a.docx': 'v1', 'a.2.docx': 'v1, and by a person' });
  },
);

test('what an agent creates for a moment leaves half of the room to people', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { engine, folder, write, newRun, kept } = ownFolder({});
  const run = newRun();
  await engine.ownFolders.beforeRun(run, ID);
  write('frames/1.png', 'x');
  await nextCopies(engine);
  rmSync(join(folder, 'frames'), { recursive: true });
  // Filled only after the copying, so that a draft of `frames/1.png` exists and the refresh has to
  // decide against keeping it.
  const removeLarge = fillHalf(engine);
  await engine.ownFolders.afterRun(run.runId);
  removeLarge();
  expect(kept()).toEqual({});
});

test('if a project is archived during its last run, the run loses nothing and the copying ends', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { engine, newRun, write, kept, lines, copiesHome } = ownFolder({ 'a.txt': 'a' });
  const run = newRun();
  await engine.ownFolders.beforeRun(run, ID);
  write('a.txt', 'by an agent');
  // From now on, `#places` no longer lists the project. The refresh at the end of the run finds
  // the folder through the copies in memory instead.
  await engine.projects.archive(ID);
  await engine.ownFolders.afterRun(run.runId);
  expect([kept(), lines()]).toEqual([{ 'a.txt': 'a' }, [expect.stringContaining(': a.txt.')]]);
  await engine.ownFolders.refreshAll();
  // If the copying beside the run still went on, it would create the removed folder again. Enough
  // time has to pass for that before the check.
  await nextCopies(engine);
  expect(existsSync(copiesHome)).toBe(false);
});

test('of two runs at once, the chats of both learn where a deleted file is', async () => {
  const { engine, agent, folder, newRun, lines } = ownFolder({ 'a.txt': 'a' });
  const { ownFolders, store } = engine;
  const other = store.newChat(agent.id, ID, OWNER_ID);
  const [first, second] = [newRun(), { ...newRun(), chatId: other.id }];
  for (const run of [first, second]) await ownFolders.beforeRun(run, ID);
  rmSync(join(folder, 'a.txt'));
  // The end of the first run already keeps the file and tells the chats of both stored runs. The
  // end of the second finds nothing new, so each chat has one line.
  for (const run of [first, second]) await ownFolders.afterRun(run.runId);
  expect(lines()).toEqual([expect.stringContaining(': a.txt.')]);
  expect(store.messages(other.id, 9).map(({ text }) => text)).toEqual(lines());
});

test('above the limit, the files that were changed last have copies', async () => {
  const { folder, write, copiesHome, engine } = ownFolder({});
  for (const name of ['old', 'newer', 'newest']) {
    // Each file has 10 bytes. Of the 25 allowed below, two files take 20, and a third would need
    // 30.
    write(name, name.padEnd(10));
    // Sets the modification times apart, since they decide which files get a copy.
    await wait(5);
  }
  const copies = new FolderCopies(folder, copiesHome, 25);
  await copies.update((await copies.list()) ?? new Map());
  for (const name of ['old', 'newer', 'newest']) rmSync(join(folder, name));
  // An empty map means that no file was found, so each one with a copy counts as deleted. `old`
  // never got a copy and is not in the result.
  const { kept } = await copies.keepReplaced(
    new Map(),
    new KeptVersions(engine.daemonOptions.dataDir, folder),
  );
  expect(kept.sort()).toEqual(['newer', 'newest']);
});

test('above the limit, newer photos do not take the place of an old contract', async () => {
  const { folder, write, copiesHome } = ownFolder({ 'contract.txt': 'reviewed' });
  const photo = 'x'.repeat(1_500_000);
  for (const name of ['1.jpg', '2.jpg']) write(name, photo);
  utimesSync(join(folder, 'contract.txt'), 1e9, 1e9);
  // Both photos together fill the limit of 3,000,000 bytes exactly, so the 8 bytes of the contract
  // cost one of them its place. By date alone, the contract would come last. Either photo may
  // stay, and its digit sorts before `contract.txt`.
  const copies = new FolderCopies(folder, copiesHome, 2 * photo.length);
  await copies.update((await copies.list()) ?? new Map());
  expect(readdirSync(join(copiesHome, 'files')).sort()).toEqual([expect.any(String), 'contract.txt']);
});

test('recordings that are too large for a copy outlive their deletion and replacement', async () => {
  // The sizes differ, so that the check below can tell by size which recording lies under which
  // name.
  const sizes = {
    'concert.wav': 257 * 1024 ** 2,
    'moved.wav': 258 * 1024 ** 2,
    'rehearsal.wav': 259 * 1024 ** 2,
    'overwritten.wav': 260 * 1024 ** 2,
  };
  const { folder, write, work, lines, copiesHome } = ownFolder({});
  for (const [name, size] of Object.entries(sizes)) {
    write(name, name);
    truncateSync(join(folder, name), size);
  }
  await work(() => {
    rmSync(join(folder, 'concert.wav'));
    renameSync(join(folder, 'moved.wav'), join(folder, 'Advent.wav'));
    write('cut.wav', 'cut');
    renameSync(join(folder, 'cut.wav'), join(folder, 'rehearsal.wav'));
    // Deleting a file or renaming over it only takes a name from its content, which another link
    // can keep alive. Writing into the file changes the content for all links, so this version can
    // only be reported as lost.
    write('overwritten.wav', 'noise');
  });
  const [line = ''] = lines();
  // The place ends at the first colon. The names end at the first full stop with a space behind
  // it, so the one in `.wav` does not cut them off.
  const [, place = '', names = ''] = /^2 ersetzte Fassungen .* in ([^:]*): (.*?)\. /.exec(line) ?? [];
  expect(names.split(', ').sort()).toEqual(['concert.wav', 'rehearsal.wav']);
  for (const name of ['concert.wav', 'rehearsal.wav'] as const) {
    expect(statSync(join(place, name)).size).toBe(sizes[name]);
  }
  expect(line).toContain('ohne dass die Fassung davor aufgehoben ist: overwritten.wav.');
  // Afterwards, nothing here takes the room of files that a person deletes.
  expect(readdirSync(join(copiesHome, 'files')).sort()).toEqual(['overwritten.wav', 'rehearsal.wav']);
});

test('a large scan is kept although an agent writes a smaller one into the same file', async () => {
  const { folder, write, work, kept } = ownFolder({ 'scan.tif': '600 dpi' });
  // Fills the file with zeros behind its text. The kept version is therefore compared only by its
  // first seven characters, the length of `600 dpi`.
  truncateSync(join(folder, 'scan.tif'), 51 * 1024 ** 2);
  await work(() => write('scan.tif', '72 dpi'));
  expect(kept()['scan.tif']?.slice(0, 7)).toBe('600 dpi');
});

test('a replaced version without room waits for it, and the chat says so once', async () => {
  const { engine, write, work, kept, lines } = ownFolder({ 'a.txt': 'a' });
  const blocker = join(engine.daemonOptions.dataDir, 'ersetzte-dateien');
  // A plain file where the folder should be lets every attempt to create something below it fail,
  // as if there were no room.
  writeFileSync(blocker, '');
  await work(() => write('a.txt', 'by an agent'));
  await work(() => {});
  expect(lines()).toEqual([expect.stringMatching(/^Kein Platz, um 1 ersetzte Fassung aufzuheben: a\.txt\./)]);
  // The blocker is still there. Neither this refresh nor the removal of old versions may give up
  // the one that waits.
  await engine.ownFolders.refreshAll();
  rmSync(blocker);
  // A run is needed, even an empty one: only a refresh that finds a stored run keeps versions and
  // tells the chats.
  await work(() => {});
  expect(kept()).toEqual({ 'a.txt': 'a' });
  expect(lines()).toEqual([expect.anything(), expect.stringContaining('ersetzte-dateien')]);
});

test('the owner learns once a day what agents replace for colleagues', async () => {
  const { engine, folder, agent, newRun, kept } = ownFolder({ 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' });
  const { ownFolders, store } = engine;
  const mia = store.addUser('Mia');
  const chat = store.newChat(agent.id, ID, mia);
  // Both files go into the folder of the same day. After the first, `toldOf` names this folder, so
  // the owner hears only of `a.txt`, while the colleague's chat gets a line after each run.
  for (const name of ['a.txt', 'b.txt']) {
    const run = { ...newRun(), chatId: chat.id };
    await ownFolders.beforeRun(run, ID);
    rmSync(join(folder, name));
    await ownFolders.afterRun(run.runId);
  }
  expect(store.messages(store.norvChat(null, OWNER_ID)?.id ?? '').map(({ text }) => text)).toEqual([
    expect.stringMatching(
      / auf dem \w+ im Ordner .* gelöscht \(a\.txt\)\. .*ersetzte-dateien.*: a\.txt\. .* ein Mensch selbst/,
    ),
  ]);
  expect(store.messages(chat.id, 9)).toHaveLength(2);

  // A colleague's chat outside of the project learns no names of files in it.
  const elsewhere = store.newChat(agent.id, null, mia);
  const run = { ...newRun(), chatId: elsewhere.id };
  // The folder occurs only in the text to be written. That is enough, because `beforeCall`
  // searches the whole input. The chat belongs to no project and the owner can't see it, so the
  // version is kept but this chat gets no line.
  await ownFolders.beforeCall(run, null, 'Write', { content: `Siehe ${folder}` });
  rmSync(join(folder, 'c.txt'));
  await ownFolders.afterRun(run.runId);
  expect([Object.keys(kept()), store.messages(elsewhere.id, 9)]).toEqual([
    expect.arrayContaining(['c.txt']),
    [],
  ]);
});

test('the owner learns each time that an agent has changed an open document for a colleague', async () => {
  const { engine, write, agent, newRun } = ownFolder({
    'Gagen.ods': '1.250,50',
    '.~lock.Gagen.ods#': 'open',
  });
  const { ownFolders, store } = engine;
  const chat = store.newChat(agent.id, ID, store.addUser('Mia'));
  // News of open documents goes to the owner before `toldOf` is compared, so the second run on the
  // same day is reported as well.
  for (const fee of ['1.500', '1.600,50']) {
    const run = { ...newRun(), chatId: chat.id };
    await ownFolders.beforeRun(run, ID);
    write('Gagen.ods', fee);
    await ownFolders.afterRun(run.runId);
  }
  const told = store.messages(store.norvChat(null, OWNER_ID)?.id ?? '').map(({ text }) => text);
  expect(told.filter((text) => text.includes('Noch in einem Programm geöffnet: Gagen.ods.'))).toHaveLength(2);
});

test('a folder is copied as soon as it becomes a project', async () => {
  const { engine } = testEngine();
  const folder = mkdtempSync(join(tmpdir(), 'norv-own-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  writeFileSync(join(folder, 'a.txt'), 'a');
  const { id } = engine.projects.create({ macFolder: folder });
  // The first refresh goes on in the background, so the copy can only be expected once the queue
  // is empty.
  await engine.ownFolders.idle();
  const copy = join(engine.daemonOptions.dataDir, 'own-folder-copies', id, 'files/a.txt');
  expect(existsSync(copy)).toBe(true);
});

test('a folder whose disk is away loses no copies, and archiving the project removes them', async () => {
  const { engine, folder, work, kept, copiesHome } = ownFolder({ 'a.txt': 'a' });
  await work(() => {});
  renameSync(folder, `${folder}-away`);
  // Without the folder, the refresh has to end before it updates anything. If it took the folder
  // for an empty one, the copy of `a.txt` would go, and the deletion below would leave nothing to
  // keep.
  await engine.ownFolders.refreshAll();
  renameSync(`${folder}-away`, folder);
  await work(() => rmSync(join(folder, 'a.txt')));
  expect(kept()).toEqual({ 'a.txt': 'a' });
  await engine.projects.archive(ID);
  // Removes the copies of the archived project, but not the versions that were kept before.
  await engine.ownFolders.refreshAll();
  expect([existsSync(copiesHome), kept()]).toEqual([false, { 'a.txt': 'a' }]);
});

test('a task in the project works under the same protection', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-own-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  writeFileSync(join(folder, 'a.txt'), 'a');
  const { engine, store, agent, harness } = taskScene();
  testProject(store, ID, { location: 'external', path: folder });
  mkdirSync(join(folder, '.norv'));
  const chat = store.newChat(agent.id, ID, OWNER_ID);
  engine.tasks.create(agent, chat.id, { title: 'Aufräumen' }, null, 'Nutzer: räum auf');
  const running = await harness(0);
  // The test itself never calls `beforeRun` or `afterRun`. The file can only be kept if the task's
  // run does so.
  rmSync(join(folder, 'a.txt'));
  // An aborted run has to lead to a refresh, too. It goes on in the background, so both checks
  // below repeat until the file and then the line have arrived.
  running.end(abortedEnd());
  await vi.waitFor(() => expect(keptIn(engine.daemonOptions.dataDir)).toEqual({ 'a.txt': 'a' }));
  await vi.waitFor(() =>
    expect(
      store
        .messages(chat.id, 9)
        .map(({ text }) => text)
        .join(),
    ).toContain('30 Tage'),
  );
});

test('a call that names the folder is enough, also in a chat elsewhere', async () => {
  const { engine, folder, agent, kept } = ownFolder({ 'a.txt': 'a' });
  const { store, chatRun, ownFolders } = engine;
  const chat = store.newChat(agent.id, null, OWNER_ID);
  const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
  const gate = chatRun.gate(agent, chat, () => runId);
  gate.inContainer = gate.containerShell = true;
  // Only reads, but `Bash` counts as a tool that can change files, and the path names the folder.
  // That is enough for copies before the call is allowed.
  const command = `cat ${folder}/a.txt`;
  const { signal } = new AbortController();
  expect(await chatRun.check(gate, 'Bash', { command }, signal)).toMatchObject({ behavior: 'allow' });
  // The deletion does not come from the command. Whatever changes in a prepared folder until the
  // run's end counts as the run's.
  execFileSync('rm', [join(folder, 'a.txt')]);
  await ownFolders.afterRun(runId);
  expect(kept()).toEqual({ 'a.txt': 'a' });
  expect(store.messages(chat.id, 9).at(-1)?.text).toContain('ersetzte-dateien');
});

// In the third row, the line break becomes `\n` in JSON and then a space, so the path of the outer
// folder ends there. The last two must not match: `-2` continues the folder's own name, and
// `/other` leads from the outer folder into another one.
test.each([
  ['in quotes', (folder: string) => `rm '${folder}/a.txt'`, true],
  ['with its umlauts in one part', (folder: string) => `rm ${folder}/a.txt`.normalize('NFC'), true],
  ['by the folder around it', (folder: string) => `cd ${dirname(folder)}\nrm -r *`, true],
  ['not by a longer name', (folder: string) => `ls ${folder}-2`, false],
  ['not by its neighbour', (folder: string) => `ls ${dirname(folder)}/other`, false],
])('a command can name a folder %s', async (_, command, isNamed) => {
  const { engine, folder, newRun, kept } = ownFolder({ 'a.txt': 'a' });
  const run = newRun();
  await engine.ownFolders.beforeCall(run, null, 'Bash', { command: command(folder) });
  rmSync(join(folder, 'a.txt'));
  await engine.ownFolders.afterRun(run.runId);
  // For a folder that was not named, the run prepares nothing, and `afterRun` returns at once, so
  // the deletion leaves no version.
  expect(kept()).toEqual(isNamed ? { 'a.txt': 'a' } : {});
});

test('a shell that asks nobody is noticed after its command has begun', async () => {
  const { engine, folder, newRun, kept } = ownFolder({ 'a.txt': 'a' });
  const { ownFolders } = engine;
  // Makes the copy before any run exists, since the call below comes too late for that.
  await ownFolders.refreshAll();
  rmSync(join(folder, 'a.txt'));
  const run = newRun();
  // With `hasBegun`, the run is stored without a refresh first. Such a refresh would take the
  // folder without `a.txt` as the new state and drop its copy before the end of the run could keep
  // it.
  await ownFolders.beforeCall(run, null, 'Bash', { command: `rm ${folder}/a.txt` }, true);
  await ownFolders.afterRun(run.runId);
  expect(kept()).toEqual({ 'a.txt': 'a' });
});
