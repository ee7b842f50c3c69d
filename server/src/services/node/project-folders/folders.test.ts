/*
 * Exercises the released folders, the git operations and the watcher on real files, with real git
 * commands and real time. A new temporary home is made for each test, in which `code` is released
 * from the start, and `HOME` points to it, so that paths with `~` and the person's git
 * configuration are found there. The git tests let a second clone push commits and then compare
 * what the device's working copy has become. The watcher tests pass short times to the
 * constructor, change files and wait for the callback, and they close the watcher even after a
 * failure.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { git } from '#services/projects/testing.ts';
import {
  addRoot,
  deviceCheckout,
  deviceFastForward,
  FolderWatcher,
  folderInfo,
  folderList,
  readRoots,
  removeRoot,
  resolveInside,
} from './index.ts';
import { type DeviceFolders, deviceFolders, writeFiles } from './testing.ts';

/**
 * Replaced before each test, so a test can damage the list of released folders or its repositories
 * without affecting the next one.
 */
let device: DeviceFolders;
beforeEach(() => {
  device = deviceFolders();
  // The git functions read `HOME` when they run a command, so the stub has to be in place before a
  // test calls them.
  vi.stubEnv('HOME', device.home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  device.remove();
});

/**
 * Returns the `code` of the error that `work` throws, or "none" if it returns. It does not await,
 * so it fits only synchronous functions.
 */
const codeOf = (work: () => unknown) => {
  try {
    work();
  } catch (error) {
    return (error as { code?: string }).code;
  }
  return 'none';
};

test('the list of released folders has no folder inside another one, and a damaged list releases nothing', () => {
  const { home, code, rootsFile } = device;
  mkdirSync(join(code, 'app'));
  // The folder is already covered by `code`, so the call succeeds and returns its path, but the
  // list gets no second entry.
  expect(addRoot(rootsFile, '~/code/app')).toBe(join(code, 'app'));
  expect(readRoots(rootsFile)).toEqual([code]);
  // The reverse case: the home folder contains `code` and therefore takes the place of its entry.
  expect(addRoot(rootsFile, '~')).toBe(home);
  expect(JSON.parse(readFileSync(rootsFile, 'utf8'))).toEqual([home]);
  // The mask leaves the permission bits, which must let nobody but the owner read or write the
  // list.
  expect(statSync(rootsFile).mode & 0o777).toBe(0o600);
  // `code` is no entry of its own any more, so there is nothing to remove, although it is still
  // covered by the home folder.
  expect([removeRoot(rootsFile, code), removeRoot(rootsFile, home)]).toEqual([false, true]);

  expect(() => addRoot(rootsFile, '/usr')).toThrow('Zu weit oben zum Freigeben: /usr');
  expect(codeOf(() => addRoot(rootsFile, '~/none'))).toBe('not_found');
  // A number, a relative path and a folder that does not exist are skipped one by one, and the
  // valid entry beside them still counts.
  writeFileSync(rootsFile, JSON.stringify([7, 'code', join(home, 'gone'), code]));
  expect(readRoots(rootsFile)).toEqual([code]);
  writeFileSync(rootsFile, '[');
  expect(readRoots(rootsFile)).toEqual([]);
});

test('a folder on an unplugged disk stays released when others are added and removed, and can be withdrawn', () => {
  const { home, code, rootsFile } = device;
  const [disk, unplugged] = [join(home, 'disk'), join(home, 'unplugged')];
  const customers = join(disk, 'customers');
  for (const folder of [customers, join(home, 'letters')]) mkdirSync(folder, { recursive: true });
  addRoot(rootsFile, customers);
  // Renaming the parent stands for unplugging the disk: the released path is gone, but its content
  // is kept for later.
  renameSync(disk, unplugged);
  addRoot(rootsFile, join(home, 'letters'));
  removeRoot(rootsFile, code);
  // The list is written twice while the disk is away. The missing folder is not reported as
  // released, but its entry must survive both writes, as the next lines show.
  expect(readRoots(rootsFile)).toEqual([join(home, 'letters')]);
  renameSync(unplugged, disk);
  expect(readRoots(rootsFile)).toEqual([customers, join(home, 'letters')]);

  renameSync(disk, unplugged);
  // Withdrawing has to work by the stored path, because the folder cannot be looked up now.
  // Otherwise it would be released again as soon as the disk returns.
  expect(removeRoot(rootsFile, customers)).toBe(true);
  renameSync(unplugged, disk);
  expect(readRoots(rootsFile)).toEqual([join(home, 'letters')]);
});

test('the refusal of a path outside the released folders does not reveal whether the path exists', () => {
  const { home, code, rootsFile } = device;
  writeFiles(home, { 'secret/a.txt': 'x', 'code/file.txt': 'x' });
  // The link lies in a released folder but leads to `~/secret`, so the place it leads to has to
  // decide.
  symlinkSync('../secret', join(code, 'link'));
  // `~/secret` exists and `~/nothing` does not, yet both give the same code. "not_found" and
  // "not_a_folder" appear only below `code`. The path ending in "-other" begins with the same
  // characters as the released folder, which must not be enough.
  for (const [path, expected] of [
    [join(code, 'link'), 'outside_roots'],
    ['~/secret', 'outside_roots'],
    ['~/nothing', 'outside_roots'],
    ['~/code/../secret', 'outside_roots'],
    [`${code}-other`, 'outside_roots'],
    ['~/code/nothing', 'not_found'],
    ['~/code/file.txt', 'not_a_folder'],
    ['code', 'invalid'],
    ['', 'invalid'],
    ['~/code', 'none'],
  ] as const) {
    // The path is part of both sides, so that a failure shows which case it was.
    expect([path, codeOf(() => resolveInside(rootsFile, path))]).toEqual([path, expected]);
  }
});

test('the list of folders contains no hidden folders and no links that lead outside', async () => {
  const { home, code, rootsFile } = device;
  // Only `app` and `docs` of these may appear. The `.git` inside `app` is what marks it as a
  // repository in the result.
  for (const name of ['.hidden', 'node_modules', 'Library', 'app/.git', 'docs']) {
    mkdirSync(join(code, name), { recursive: true });
  }
  mkdirSync(join(home, 'secret'));
  symlinkSync('../secret', join(code, 'outside'));
  symlinkSync('docs', join(code, 'inside'));
  const list = await folderList(rootsFile, code);
  expect(list.entries.map(({ name, git }) => [name, git])).toEqual([
    ['app', true],
    ['docs', false],
    ['inside', false],
  ]);
  // A released folder has no parent in the answer, because the folder above it is not released.
  // For `app`, the parent is `code`.
  expect([list.parent, (await folderList(rootsFile, join(code, 'app'))).parent]).toEqual([null, code]);
  // Without a path, the list begins with the released folders themselves.
  expect((await folderList(rootsFile)).entries).toEqual([{ name: 'code', path: code, git: false }]);
});

test('the summary of a repository runs no program from its configuration and contains no credentials', async () => {
  const { code, rootsFile, top } = device;
  const app = join(code, 'app');
  // The attributes assign a filter to all files, which has no effect until a program is configured
  // for it below.
  writeFiles(app, { 'a.txt': 'one', '.gitattributes': '* filter=evil', '.norv/PROJECT.md': '# App' });
  writeFileSync(join(top, 'key'), 'private');
  // The link leads out of the project to a private file, so the summary must give null for it
  // instead of its text.
  symlinkSync(join(top, 'key'), join(app, '.norv/MEMORY.md'));
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', 'a.txt');
  git(app, 'commit', '-qm', 'first');
  // The password contains an "@" itself. Cutting at the first one would leave "en@" in the
  // address.
  git(app, 'remote', 'add', 'origin', 'https://user:tok@en@git.example.test/app.git');
  // Both programs would create the file `ran`. They are configured after the commit, because the
  // test's own `git add` would start them otherwise.
  git(app, 'config', 'filter.evil.clean', `touch ${join(top, 'ran')}; cat`);
  git(app, 'config', 'core.fsmonitor', `touch ${join(top, 'ran')}`);
  // The new text is as long as the old one, so git cannot tell the change from the size and has to
  // compare the content, for which it would normally run the clean filter.
  writeFileSync(join(app, 'a.txt'), 'two');

  // The three changes are the edited `a.txt` and two untracked entries, `.gitattributes` and
  // `.norv/`.
  expect(await folderInfo(rootsFile, app)).toEqual({
    path: app,
    name: 'app',
    git: { remote: 'https://git.example.test/app.git', branch: 'main', changes: 3 },
    projectMd: '# App',
    memoryMd: null,
    identity: expect.any(String),
  });
  expect(existsSync(join(top, 'ran'))).toBe(false);
});

test("a working copy moves forward only if none of the person's work could be lost", async () => {
  const { code, rootsFile, top } = device;
  const [origin, app, colleague] = [join(top, 'origin.git'), join(code, 'app'), join(top, 'colleague')];
  git(top, 'init', '-q', '--bare', '-b', 'main', origin);
  git(top, 'clone', '-q', origin, colleague);
  // Commits on top of whatever the colleague has, and pushes that to the given branch. The
  // branches therefore build on each other, and a later push to `main` can include what was pushed
  // to an agent's branch before.
  const push = (branch: string, files: Record<string, string>) => {
    writeFiles(colleague, files);
    git(colleague, 'add', '.');
    git(colleague, 'commit', '-qm', 'more');
    git(colleague, 'push', '-q', 'origin', `HEAD:${branch}`);
  };
  push('main', { 'a.txt': 'one' });
  git(top, 'clone', '-q', origin, app);
  push('main', { 'a.txt': 'two' });
  push('main', { 'a.txt': 'three' });

  // An untracked file is enough to make the working copy dirty. The fetch happens before that
  // check, which is why the state already says that two commits are missing.
  writeFileSync(join(app, 'draft.txt'), 'mine');
  expect(await deviceFastForward(rootsFile, app)).toMatchObject({
    forwarded: 0,
    reason: 'offene Änderungen',
    state: { branch: 'main', upstream: 'origin/main', behind: 2, ahead: 0, dirty: true },
  });
  rmSync(join(app, 'draft.txt'));
  expect(await deviceFastForward(rootsFile, app)).toMatchObject({ forwarded: 2, state: { behind: 0 } });
  expect(readFileSync(join(app, 'a.txt'), 'utf8')).toBe('three');

  push('norv/fix-1', { 'a.txt': 'by the agent' });
  // The name is checked before any git command runs, so `main` is refused although it exists.
  expect(await deviceCheckout(rootsFile, app, 'main')).toEqual({ ok: false, reason: 'kein Norvd-Branch' });
  // The device has no local branch of this name yet, so it is created from the fetched one. The
  // second checkout below finds it and has to move it forward with a merge.
  expect(await deviceCheckout(rootsFile, app, 'norv/fix-1')).toEqual({ ok: true, reason: null });
  expect(readFileSync(join(app, 'a.txt'), 'utf8')).toBe('by the agent');
  git(app, 'checkout', '-q', 'main');
  push('norv/fix-1', { 'a.txt': 'by the agent, again' });
  expect(await deviceCheckout(rootsFile, app, 'norv/fix-1')).toEqual({ ok: true, reason: null });
  expect(readFileSync(join(app, 'a.txt'), 'utf8')).toBe('by the agent, again');

  // Git itself would replace ignored files without asking.
  git(app, 'checkout', '-q', 'main');
  // This ignores `.env` on the device alone. The person's file is then invisible to `git status`,
  // so the working copy counts as clean and only `--no-overwrite-ignore` protects the file.
  writeFileSync(join(app, '.git/info/exclude'), '.env');
  writeFileSync(join(app, '.env'), 'of the person');
  // `norv/fix-1` exists locally, so its checkout succeeds and the merge fails. `norv/fix-2` is
  // new, so its checkout fails already. Both ways must leave the person's file alone.
  for (const branch of ['norv/fix-1', 'norv/fix-2']) {
    push(branch, { '.env': `for ${branch}` });
    expect(await deviceCheckout(rootsFile, app, branch)).toMatchObject({ ok: false });
    // Needed after `norv/fix-1`, where the refused merge leaves the device on that branch.
    git(app, 'checkout', '-q', 'main');
  }
  // The colleague's commits contain `.env`, so moving `main` forward now meets the same obstacle.
  git(colleague, 'push', '-q', 'origin', 'HEAD:main');
  expect(await deviceFastForward(rootsFile, app)).toMatchObject({ reason: 'Vorspulen nicht möglich' });
  expect(readFileSync(join(app, '.env'), 'utf8')).toBe('of the person');

  // An agent's ignore rules must not reveal ignored files either.
  writeFileSync(join(app, '.git/info/exclude'), '');
  rmSync(join(app, '.env'));
  git(colleague, 'rm', '-q', '.env');
  // From here on, `key` is ignored by a rule in the repository itself, which a pushed branch can
  // change.
  push('main', { '.gitignore': 'key\n' });
  git(app, 'pull', '-q');
  writeFileSync(join(app, 'key'), 'of the person');
  const main = git(app, 'rev-parse', 'HEAD');
  push('norv/fix-3', { 'b.txt': 'good' });
  expect(await deviceCheckout(rootsFile, app, 'norv/fix-3')).toMatchObject({ ok: true });
  const good = git(app, 'rev-parse', 'HEAD');
  // The emptied rules make `key` an untracked file after the checkout, which has to be undone.
  push('norv/fix-3', { '.gitignore': '' });
  // Starting on the branch itself, the way back is a reset to the earlier commit. Starting on
  // `main`, it is a checkout of `main`.
  for (const [branch, head] of [
    ['norv/fix-3', good],
    ['main', main],
  ] as const) {
    git(app, 'checkout', '-q', branch);
    const { ok, reason } = await deviceCheckout(rootsFile, app, 'norv/fix-3');
    expect([ok, reason]).toEqual([false, expect.stringContaining('bisher ignorierte Dateien')]);
    // Branch and commit must both be as before. The branch name alone would not show that
    // `norv/fix-3` had stayed on the refused commit.
    expect([git(app, 'branch', '--show-current'), git(app, 'rev-parse', 'HEAD')]).toEqual([branch, head]);
  }

  // A damaged index makes `git status` fail.
  writeFileSync(join(app, '.git/index'), 'damaged');
  // A failed command gives null, which differs from the empty output of a clean working copy and
  // so counts as dirty.
  expect((await deviceFastForward(rootsFile, app)).state?.dirty).toBe(true);
  // With a `.git` in the home folder and the folder released, neither a missing repository nor a
  // missing release can be the reason for the refusal.
  writeFiles(device.home, { '.git/HEAD': 'ref: refs/heads/main' });
  addRoot(rootsFile, '~');
  expect((await deviceFastForward(rootsFile, '~')).reason).toBe('Home-Ordner — Git bleibt dort unberührt');
});

test('a clean working copy moves forward although its large files are loaded with the sign-in of the person', async () => {
  const { code, home, rootsFile, top } = device;
  const [origin, app, colleague] = [join(top, 'origin.git'), join(code, 'app'), join(top, 'colleague')];
  git(top, 'init', '-q', '--bare', '-b', 'main', origin);
  git(top, 'clone', '-q', origin, colleague);
  const push = (files: Record<string, string>) => {
    writeFiles(colleague, files);
    git(colleague, 'add', '.');
    git(colleague, 'commit', '-qm', 'more');
    git(colleague, 'push', '-q', 'origin', 'HEAD:main');
  };
  push({ 'a.txt': 'one', '.gitattributes': '*.mov filter=large' });
  git(top, 'clone', '-q', origin, app);
  push({ 'a.txt': 'two', 'film.mov': 'film' });
  // The smudge command, which git runs when it writes a file, fails without `SSH_AUTH_SOCK`, and
  // `required` turns that into a failure of the whole merge. The clean command needs no sign-in,
  // because `git status` runs without one.
  const filter = '[filter "large"]\nclean = cat\nsmudge = "test -n \\"$SSH_AUTH_SOCK\\" && cat"\nrequired\n';
  writeFileSync(join(home, '.gitconfig'), filter);
  // No socket exists at this path. The filter tests only that the variable is not empty, and the
  // origin is a local folder.
  vi.stubEnv('SSH_AUTH_SOCK', join(top, 'agent'));
  expect(await deviceFastForward(rootsFile, app)).toMatchObject({
    ...{ forwarded: 1, reason: null },
    state: { dirty: false, behind: 0 },
  });
  expect(readFileSync(join(app, 'film.mov'), 'utf8')).toBe('film');
});

test('a watched folder is reported once after many changes, and not at all for ignored files', async () => {
  const { code, rootsFile } = device;
  mkdirSync(join(code, 'app/node_modules'), { recursive: true });
  const changed = vi.fn();
  const watcher = new FolderWatcher(rootsFile, changed, 500);
  try {
    // `/etc` is not released and 7 is no path. They must not prevent the first folder from being
    // watched.
    await watcher.set(['~/code/app', '/etc', 7]);
    writeFiles(code, { 'app/node_modules/a.js': 'x', 'app/.norv/tasks/a': 'x', 'app/.DS_Store': 'x' });
    // Longer than the 500 ms given to the watcher, so that a report of the ignored files would
    // have arrived by now.
    await new Promise((resolve) => setTimeout(resolve, 800));
    expect(changed).not.toHaveBeenCalled();

    for (let i = 0; i < 10; i++) writeFiles(code, { [`app/new/folder/${i}.txt`]: 'x' });
    // This matches only a call with the path as its sole argument, so it does not end at the
    // earlier report that has `true` as well.
    await vi.waitFor(() => expect(changed).toHaveBeenCalledWith('~/code/app'), { timeout: 10_000 });
    // Ten files give two calls: one with `true` while changes go on, and one without it at the
    // end. The path is spelled as it was passed to `set`.
    expect(changed.mock.calls).toEqual([['~/code/app', true], ['~/code/app']]);
    changed.mockClear();
    writeFiles(code, { 'app/new/folder/1.txt': 'changed' });
    await vi.waitFor(() => expect(changed).toHaveBeenCalledWith('~/code/app'), { timeout: 10_000 });
  } finally {
    watcher.close();
  }
});

test('changes are reported while a log goes on growing, and after the folder was replaced by a new one', async () => {
  const { code, rootsFile } = device;
  writeFiles(code, { 'app/log': 'x' });
  const changed = vi.fn();
  const watcher = new FolderWatcher(rootsFile, changed, 700, 1_500);
  // The log changes every 50 ms, so the folder is not quiet for 700 ms at a time. A watcher that
  // waited for such a pause would report nothing.
  const growing = setInterval(() => writeFiles(code, { 'app/log': `${performance.now()}` }), 50);
  try {
    await watcher.set(['~/code/app']);
    await vi.waitFor(() => expect(changed).toHaveBeenCalledWith('~/code/app'), { timeout: 20_000 });
    // A further write would also create the folder again after its removal below.
    clearInterval(growing);

    const reportAfter = async (work: () => void) => {
      // After this time, the watcher has reported all earlier changes.
      await new Promise((resolve) => setTimeout(resolve, 1_200));
      // Cleared after the pause, because a late report of the step before would otherwise satisfy
      // the next wait.
      changed.mockClear();
      work();
      await vi.waitFor(() => expect(changed).toHaveBeenCalledWith('~/code/app'), { timeout: 20_000 });
    };
    await reportAfter(() => rmSync(join(code, 'app'), { recursive: true }));
    await reportAfter(() => writeFiles(code, { 'app/a.txt': 'x' }));
    // Shows that the new folder is being watched, and not just that its appearance was noticed.
    await reportAfter(() => writeFiles(code, { 'app/a.txt': 'changed' }));
  } finally {
    clearInterval(growing);
    watcher.close();
  }
});

test('a commit and a push are reported, although they change no file of the folder', async () => {
  const { home, code, rootsFile } = device;
  const app = join(code, 'app');
  writeFiles(app, { 'a.txt': 'x' });
  git(home, 'init', '-q', '--bare', 'origin.git');
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'remote', 'add', 'origin', join(home, 'origin.git'));
  // Staged before the watch begins, so that the index is not among the changes to be reported.
  git(app, 'add', '.');
  const changed = vi.fn();
  const watcher = new FolderWatcher(rootsFile, changed, 100);
  try {
    await watcher.set(['~/code/app']);
    // The commit moves the local `main`, and the push updates `origin/main`. Both are recorded
    // inside `.git`, while `a.txt` stays the same.
    for (const args of [
      ['commit', '-qm', 'x'],
      ['push', '-q', 'origin', 'main'],
    ]) {
      changed.mockClear();
      git(app, ...args);
      await vi.waitFor(() => expect(changed).toHaveBeenCalledWith('~/code/app'), { timeout: 20_000 });
    }
  } finally {
    watcher.close();
  }
});

test('a folder whose disk is unplugged and plugged in again is reported both times, and watched again', async () => {
  const { home, code, rootsFile } = device;
  writeFiles(code, { 'app/a.txt': 'x' });
  const changed = vi.fn();
  const watcher = new FolderWatcher(rootsFile, changed, 100, 300);
  try {
    await watcher.set(['~/code/app']);
    // The steps build on each other: the released folder disappears, comes back, and then a file
    // in it changes, which is noticed only if the watch was set up again.
    for (const work of [
      () => renameSync(code, join(home, 'unplugged')),
      () => renameSync(join(home, 'unplugged'), code),
      () => writeFiles(code, { 'app/a.txt': 'changed' }),
    ]) {
      changed.mockClear();
      work();
      await vi.waitFor(() => expect(changed).toHaveBeenCalledWith('~/code/app'), { timeout: 20_000 });
      // The code is not "outside_roots", because the entry remains in the list while its folder is
      // away.
      if (!existsSync(code)) expect(codeOf(() => resolveInside(rootsFile, '~/code/app'))).toBe('not_found');
      // After this time, the watcher has reported all earlier changes.
      await new Promise((resolve) => setTimeout(resolve, 1_000));
    }
  } finally {
    watcher.close();
  }
});

test('a folder on another disk is reported from time to time, because colleagues may change it there', async () => {
  const { code, rootsFile } = device;
  mkdirSync(join(code, 'app'));
  // On Linux, `/dev/shm` is a file system of its own in memory, so this folder counts as being on
  // another disk than the home.
  const drive = mkdtempSync('/dev/shm/norv-drive-');
  addRoot(rootsFile, drive);
  const changed = vi.fn();
  const watcher = new FolderWatcher(rootsFile, changed, 100, 300, 1_000);
  try {
    await watcher.set(['~/code/app', drive]);
    await vi.waitFor(() => expect(changed).toHaveBeenCalled(), { timeout: 20_000 });
    // Nothing has changed in either folder. The report comes from the passing of time alone, and
    // the folder on the home's disk gets none.
    expect(changed.mock.calls).toEqual([[drive]]);
  } finally {
    watcher.close();
    // The folder lies outside the temporary home, so the test has to remove it itself.
    rmSync(drive, { recursive: true });
  }
});

test('a folder that was away when the watch was requested is reported once it is there, and then watched', async () => {
  const { code, rootsFile } = device;
  const changed = vi.fn();
  const watcher = new FolderWatcher(rootsFile, changed, 100, 300);
  try {
    // The folder does not exist yet. The watcher has to remember it without an error and without
    // reporting its absence.
    await watcher.set(['~/code/ssd']);
    await new Promise((resolve) => setTimeout(resolve, 1_000));
    expect(changed).not.toHaveBeenCalled();
    // The first value creates the folder and tests that its arrival is reported. The second
    // changes the file in it and tests that it is watched from then on.
    for (const price of ['12', '13']) {
      changed.mockClear();
      writeFiles(code, { 'ssd/preise.csv': price });
      await vi.waitFor(() => expect(changed).toHaveBeenCalledWith('~/code/ssd'), { timeout: 20_000 });
      // After this time, the watcher has reported all earlier changes.
      await new Promise((resolve) => setTimeout(resolve, 1_000));
    }
  } finally {
    watcher.close();
  }
});
