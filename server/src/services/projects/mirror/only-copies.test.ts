/*
 * Runs the mirroring between a person's project folder on a laptop and its copy on the server
 * against real folders and real git, and checks that no version which exists in one place only
 * gets lost. A test typically fills the laptop's folder, syncs, changes one or both sides, and
 * then compares the files with the German text that the agent's chat or the owner's main chat
 * receives. The scene from `mirrored` holds both sides, a device that can be closed to play an
 * absent laptop, and `busy`, the set of tasks at work in the mirror. Runs of agents are played by
 * `beforeRun` and `afterRun`, so order matters: what is written between two syncs decides which
 * side counts as changed. Folders and environment are replaced for each test.
 */
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { putMessage, testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { archiveProject } from '#engine/chats/archive-project.ts';
import { TRANSFER_MAX_BYTES } from '#services/node/folders/index.ts';
import { unreadNotes } from '#services/node/hub/run-files.ts';
import { type DeviceFolders, deviceFolders, writeFiles } from '#services/node/project-folders/testing.ts';
import { waitingPrompts } from '#services/tasks/prompts.ts';
import { git } from '../testing.ts';
import { PROJECT_ID as ID, mirroredProject } from './testing.ts';
import { filesNotInGit } from './transfer.ts';

/**
 * Set anew before each test and read by the helpers below when they are called, so neither
 * `mirrored` nor `breakGit` may run while the module loads.
 */
let folders: DeviceFolders;
beforeEach(() => {
  folders = deviceFolders();
  vi.stubEnv('HOME', folders.home);
});
// This also takes back the PATH from `breakGit` and the HOME that one test points to another disk,
// so neither reaches the next test, even if an expectation failed halfway.
afterEach(() => {
  vi.unstubAllEnvs();
  folders.remove();
});
const mirrored = (files?: Record<string, string>) => mirroredProject(folders, files);

/**
 * Read once while the module loads, before any test stubs it. Tests put it back to get a working
 * git again, and `breakGit` can run before every request without adding its folder to PATH over
 * and over.
 */
const { PATH } = process.env;

/** Makes git end as on a Mac after an upgrade, where it only prints that developer tools are missing. */
function breakGit() {
  const bin = join(folders.top, 'bin');
  writeFiles(bin, { git: '#!/bin/sh\nexit 1\n' });
  // Without the execute bit, the search through PATH would pass over this file and find the real
  // git behind it.
  chmodSync(join(bin, 'git'), 0o755);
  // The real PATH stays behind the new folder, so other programs are still found and git alone is
  // replaced.
  vi.stubEnv('PATH', `${bin}:${PATH}`);
}

test('work that exists only on the laptop outlives what an agent does with git, and the chat names its place', async () => {
  const { app, sync, mirror, inMirror, onDevice, device } = mirrored({ 'a.js': 'v0', 'b.js': 'v0' });
  git(app, 'init', '-q');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first');
  // Three cases for the stash below: `b.js` has a committed version and a newer one that git
  // lacks, `notizen.md` has never been in git, and `alt.md` will turn up again elsewhere with the
  // same contents.
  writeFiles(app, { 'b.js': 'uncommitted', 'notizen.md': 'only here', 'alt.md': 'moved' });
  await sync();
  // With `-u`, the stash also takes untracked files. In the mirror, `b.js` falls back to `v0`,
  // while `notizen.md` and `alt.md` vanish, which looks like an agent's edit and two deletions.
  git(inMirror, 'stash', '-u');
  writeFiles(inMirror, { 'a.js': 'by agent', 'neu/alt.md': 'moved' });
  const text = await mirror.afterRun(ID);
  // Either order of the two names is fine, but nothing else may be listed. `a.js` is missing
  // because its `v0` is committed, and `alt.md` because its contents live on in `neu/alt.md`. The
  // captured group is the folder on the laptop that holds the replaced versions.
  const [, kept = ''] = / in (\/\S+): (?:b\.js, notizen\.md|notizen\.md, b\.js)\. /.exec(text ?? '') ?? [];
  expect([onDevice('a.js'), onDevice('b.js'), readdirSync(app).sort()]).toEqual([
    'by agent',
    'v0',
    ['.git', 'a.js', 'b.js', 'neu'],
  ]);
  expect(readFileSync(join(kept, 'b.js'), 'utf8')).toBe('uncommitted');
  expect(readdirSync(kept).sort()).toEqual(['b.js', 'notizen.md']);

  // A second version of the same day has a name of its own, and the chat knows it.
  writeFiles(app, { 'notizen.md': 'second' });
  await sync();
  // The folder of kept versions already has a `notizen.md` with the text `only here`. The deletion
  // must not overwrite it with `second`, hence the number in the new name.
  rmSync(join(inMirror, 'notizen.md'));
  expect(await mirror.afterRun(ID)).toContain(`${kept}: notizen.2.md.`);
  expect(readFileSync(join(kept, 'notizen.2.md'), 'utf8')).toBe('second');

  // Without room for the person's version, it stays where it is.
  writeFiles(app, { 'b.js': 'again' });
  await sync();
  writeFiles(inMirror, { 'b.js': 'agent' });
  chmodSync(kept, 0o500);
  rmSync(kept, { recursive: true });
  // A plain file now sits where the folder of kept versions would have to be, so `again` cannot be
  // put aside. The sync must then not write over it: it reports a conflict, leaves `again` in
  // place and puts the agent's version beside it.
  writeFileSync(kept, 'in the way');
  expect((await sync()).conflicts).toEqual(['b.js']);
  expect([onDevice('b.js'), onDevice('b.js.conflict-norv')]).toEqual(['again', 'agent']);
  expect(device.closed).toBe(false);
});

test('a deleted file is kept if the person has filled in its only copy meanwhile', async () => {
  const { app, sync, inMirror } = mirrored({ 'Vorlage.txt': 'template', 'Meier.txt': 'template' });
  await sync();
  rmSync(join(inMirror, 'Vorlage.txt'));
  // When the agent deleted `Vorlage.txt`, its text still existed in `Meier.txt`, so no copy seemed
  // necessary. This edit removes that second copy before the sync. The comparison therefore has to
  // use the folder as it is now, not as it was at the last sync.
  writeFiles(app, { 'Meier.txt': 'offer' });
  // The one pulled file is the filled-in `Meier.txt`, and the one pushed change is the deletion of
  // `Vorlage.txt`.
  expect(await sync()).toMatchObject({ pulled: 1, pushed: 1, kept: { paths: ['Vorlage.txt'] } });
});

test('a template that an agent fills in is kept, although the person has a copy that is still empty', async () => {
  const { sync, mirror, inMirror } = mirrored({ 'Vorlage.txt': 'template', 'Meier.txt': 'template' });
  await sync();
  writeFiles(inMirror, { 'Vorlage.txt': 'offer' });
  // `Meier.txt` still holds the same text as the replaced version, and yet a copy is kept. An
  // identical file elsewhere spares the copy when a file is moved or deleted, but not when its
  // contents are replaced.
  expect(await mirror.afterRun(ID)).toMatch(/ 1 ersetzte Fassung liegt .*: Vorlage\.txt\.$/);
});

test('people read once a day that an agent has replaced or deleted files for a colleague, and where they are kept', async () => {
  const { sync, mirror, inMirror, engine } = mirrored({ 'a.md': 'a', 'b.md': 'b', 'c.md': 'c' });
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const mia = store.addUser('Mia');
  const hers = testTask(store, agent.id, store.newChat(agent.id, null, mia).id);
  const main = store.norvChat(null, OWNER_ID)?.id ?? '';
  // Plays one run that replaces a single file, and returns what the owner's main chat holds
  // afterwards. The run's own report has to name the folder of kept versions in any case, whoever
  // ordered the task.
  const replace = async (path: string, taskId: string) => {
    await mirror.beforeRun(ID, taskId);
    writeFiles(inMirror, { [path]: 'by agent' });
    expect(await mirror.afterRun(ID, taskId)).toContain('ersetzte-dateien');
    return store.messages(main).map(({ text }) => text);
  };
  await sync();
  // Their own task names the place in its chat.
  expect(await replace('a.md', testTask(store, agent.id, chat.id))).toEqual([]);
  // The list in this message ends after `b.md`. The same expectation serves for the third run, so
  // replacing `c.md` on the same day neither adds a second message nor changes the first.
  const told = [expect.stringMatching(/ Dateien ersetzt\. .* 30 Tage .*ersetzte-dateien.*: b\.md\. /)];
  expect(await replace('b.md', hers)).toEqual(told);
  expect(await replace('c.md', hers)).toEqual(told);
});

test('a chat names the place of a replaced version even if the lid closes right after the replacement', async () => {
  const { sync, mirror, inMirror, device, engine, onDevice } = mirrored({ 'a.md': 'only here' });
  const { agent, chat } = testAgent(engine.store);
  const taskId = testTask(engine.store, agent.id, chat.id);
  await sync();
  await mirror.beforeRun(ID, taskId);
  writeFiles(inMirror, { 'a.md': 'first' });
  // The hook looks at the last request but one, so it closes the device once a write has gone
  // through and the next request is due. The replacement is then done on the laptop, but the rest
  // of the sync fails. The report must be built from what the write itself returned or what was
  // noted before.
  device.beforeRequest = () => {
    if (device.requests.at(-2) === 'mirrorWrite') device.closed = true;
  };
  const text = await mirror.afterRun(ID, taskId);
  expect([onDevice('a.md'), text]).toEqual([
    'first',
    expect.stringMatching(/^1 Datei in MacBook zurückgeschrieben · 1 ersetzte Fassung liegt .*: a\.md\.$/),
  ]);

  // The chat also names the place if the changes had to wait for the device.
  writeFiles(inMirror, { 'a.md': 'second' });
  await mirror.afterRun(ID, taskId);
  // The hook is still set, so the lid may close again right after the late write. The place of
  // `first` has to reach the chat all the same.
  device.closed = false;
  await mirror.sync(ID);
  expect([onDevice('a.md'), engine.store.messages(chat.id, 9).at(-1)?.text]).toEqual([
    'second',
    expect.stringContaining('ersetzte-dateien'),
  ]);
});

test('an agent’s stash and branch outlive the update of the mirror’s repository', async () => {
  const { app, sync, mirror, inMirror } = mirrored({ 'a.js': 'v0' });
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first');
  await sync();
  // Each stash puts `a.js` back to `v0`, so the next text is a new change. The result is two
  // entries in the stash, and the older one is no longer reachable through the stash's ref alone,
  // but only through its log.
  for (const text of ['first try', 'second try']) {
    writeFiles(inMirror, { 'a.js': text });
    git(inMirror, 'stash', '-q');
  }
  git(inMirror, 'switch', '-qc', 'test');
  writeFiles(inMirror, { 'a.js': 'on a branch' });
  git(inMirror, 'commit', '-qam', 'x');
  git(inMirror, 'switch', '-q', 'main');
  // The files of a merged branch arrive, so it is not put aside.
  git(inMirror, 'switch', '-qc', 'merged');
  // The commit is empty and `main` has not moved, so the merge below is a fast-forward. Afterwards
  // the tip of `merged` is part of `main`, and nothing would be lost with the branch.
  git(inMirror, 'commit', '-q', '--allow-empty', '-m', 'x');
  git(inMirror, 'switch', '-q', 'main');
  git(inMirror, 'merge', '-q', 'merged');
  // The report lists the refs between the colon and the opening bracket, separated by commas. They
  // must be usable in git as they are written there, since the chat is where people find them.
  const refs = /zurückgeholt: (.*) \(/.exec((await mirror.afterRun(ID)) ?? '')?.[1]?.split(', ') ?? [];
  await sync();
  // Read after one more sync, because the refs have to survive later updates of the repository,
  // too. Sorting makes the check independent of the order in which the report names them.
  expect(refs.map((ref) => git(inMirror, 'show', `${ref}:a.js`)).sort()).toEqual([
    'first try',
    'on a branch',
    'second try',
  ]);
  expect(git(inMirror, 'stash', 'list')).toBe('');
  // Nothing is left to tell: what was put aside has been named once, and a later run without
  // changes gives no text.
  expect(await mirror.afterRun(ID)).toBeNull();
});

test('a branch that an agent leaves while the laptop is away is named in the chat', async () => {
  const { app, sync, mirror, inMirror, device } = mirrored({ 'a.js': 'v0' });
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first');
  // The person's own branch is not the work of an agent. It must not be put aside, which the list
  // of refs at the end shows.
  git(app, 'branch', 'mine');
  await sync();
  device.closed = true;
  // Git's manifest has whole seconds.
  await wait(1_000);
  git(inMirror, 'switch', '-qc', 'night');
  writeFiles(inMirror, { 'a.js': 'all night' });
  git(inMirror, 'commit', '-qam', 'x');
  git(inMirror, 'switch', '-q', 'main');
  const [ref = ''] = /refs\/norv\/\S+/.exec((await mirror.afterRun(ID)) ?? '') ?? [];
  device.closed = false;
  await sync();
  expect(git(inMirror, 'show', `${ref}:a.js`)).toBe('all night');
  // Exactly one ref, the one that the chat has named. The laptop's return neither removes it nor
  // adds a second one for the same commit, and `mine` has none.
  expect(git(inMirror, 'for-each-ref', '--format=%(refname)', 'refs/norv')).toBe(ref);
});

test('what waits for a closed laptop outlives what later agents do with git, or its chat reads where it is', async () => {
  const { app, sync, mirror, inMirror, device, engine, onDevice } = mirrored({ 'a.js': 'v0', 'b.js': 'v0' });
  const { chat, agent } = testAgent(engine.store);
  const { chat: other } = testAgent(engine.store, { name: 'Ada' });
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first');
  // Both kinds of the person's unfinished work: `b.js` is changed but not staged, and `staged.md`
  // is staged. The mirror commits what waits for the laptop, and that commit must not swallow
  // either of them.
  writeFiles(app, { 'b.js': 'uncommitted', 'staged.md': 'new' });
  git(app, 'add', 'staged.md');
  await sync();
  device.closed = true;
  // Git's manifest has whole seconds.
  await wait(1_000);
  const offers = Array.from({ length: 51 }, (_, i) => `angebote/${i}.md`);
  writeFiles(inMirror, { 'a.js': 'night', ...Object.fromEntries(offers.map((path) => [path, path])) });
  const taskId = testTask(engine.store, agent.id, chat.id);
  expect(await mirror.afterRun(ID, taskId)).toContain('52 Dateien warten');
  // The person's own changes still count as not committed.
  expect(git(inMirror, 'status', '--short')).toBe('M b.js\nA  staged.md');
  // These commands throw away uncommitted edits and untracked files. The waiting work survives
  // because it is committed: `checkout` restores `a.js` with the text `night`, and `clean` finds
  // no offers to remove.
  for (const args of [
    ['checkout', '-q', 'a.js'],
    ['clean', '-fdq'],
  ])
    git(inMirror, ...args);
  const later = testTask(engine.store, agent.id, other.id);
  // The run of another chat still counts 51 offers and `a.js`, so the commands have taken nothing
  // away.
  expect(await mirror.afterRun(ID, later)).toContain('52 Dateien warten');
  device.closed = false;
  await sync();
  expect([onDevice('a.js'), onDevice('b.js'), onDevice('angebote/50.md')]).toEqual([
    'night',
    'uncommitted',
    'angebote/50.md',
  ]);
  // The copies in git do not count as the person's.
  rmSync(join(app, 'angebote'), { recursive: true });
  // The person's deletion has to lead to a question, although git in the mirror has had commits
  // with these files. Those commits were made by the mirror, so they prove nothing about what the
  // person has stored in git.
  expect((await mirror.sync(ID)).error).toContain('51 Dateien fehlen im Ordner auf MacBook');
  // The answer to that question: the files go back to the laptop, and both sides are equal again
  // before the second night begins.
  await sync({ undoDeletes: true });

  device.closed = true;
  await wait(1_000);
  writeFiles(inMirror, { 'a.js': 'second night' });
  await mirror.afterRun(ID, taskId);
  // This drops the commit that held the waiting work, together with its files. Only the next look
  // at the mirror can notice it, which here is the end of a run from another chat.
  git(inMirror, 'reset', '-q', '--hard', 'HEAD~1');
  await mirror.afterRun(ID, later);
  // The message belongs in the chat whose task wrote `second night`, not in the one whose run has
  // noticed the loss. It names a ref under which the version can still be read.
  const text = engine.store.messages(chat.id, 9).at(-1)?.text ?? '';
  const [ref = ''] = /refs\/norv\/wartend-\w+/.exec(text) ?? [];
  expect(git(inMirror, 'show', `${ref}:a.js`)).toBe('second night');
});

/** A repository on a closed laptop. An agent has changed `a.js` in the mirror, which waits for the laptop. */
async function waitingOverNight() {
  const scene = mirrored({ 'a.js': 'v0', 'b.js': 'v0' });
  const { app, sync, mirror, inMirror, device, engine } = scene;
  const { chat, agent } = testAgent(engine.store);
  const { chat: other } = testAgent(engine.store, { name: 'Ada' });
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first');
  await sync();
  device.closed = true;
  writeFiles(inMirror, { 'a.js': 'night' });
  // After this, the waiting change is a commit on top of the person's `first`. The tests that use
  // this scene rely on it when they go back with `HEAD~1`.
  await mirror.afterRun(ID, testTask(engine.store, agent.id, chat.id));
  // `later` is a task in another chat. Its runs do the damage or notice it, while `chat` is where
  // the message has to arrive.
  return { ...scene, chat, later: testTask(engine.store, agent.id, other.id) };
}

test('a chat reads that waiting changes were put aside only if they are gone, and also after a merge or a kill', async () => {
  const { mirror, inMirror, engine, chat, later } = await waitingOverNight();
  // Maps every message, so an unexpected one without such a name would show up as `undefined` and
  // also fail the comparison with an empty list.
  const told = () => engine.store.messages(chat.id, 9).map(({ text }) => /wartend-\w+/.exec(text)?.[0]);
  // A reset without `--hard` removes the commit but leaves `night` in the file. The amended commit
  // below likewise has a new hash with the same contents. In both cases nothing is gone, so the
  // missing commit alone must not trigger a message.
  git(inMirror, 'reset', '-q', 'HEAD~1');
  await mirror.afterRun(ID, later);
  git(inMirror, 'commit', '-q', '--amend', '-m', 'mine');
  await mirror.afterRun(ID, later);
  expect(told()).toEqual([]);

  // While a merge is open, nothing can be committed.
  writeFiles(inMirror, { '.git/MERGE_HEAD': git(inMirror, 'rev-parse', 'HEAD~1') });
  await mirror.afterRun(ID, later);
  git(inMirror, 'reset', '-q', '--hard', 'HEAD~1');
  // The run was killed, so the next one begins.
  await mirror.beforeRun(ID, later);
  const [ref] = told();
  expect(git(inMirror, 'show', `refs/norv/${ref}:a.js`)).toBe('night');
});

test('a chat reads that waiting changes were put aside, also if the laptop came back with a new commit meanwhile', async () => {
  const { app, sync, mirror, inMirror, device, engine, busy, chat, later } = await waitingOverNight();
  // With a task at work, the sync brings the laptop's new commit into the mirror but sends nothing
  // back. The loss thus has to be remembered across an update of the repository until the run
  // ends.
  busy.add(later);
  git(inMirror, 'reset', '-q', '--hard', 'HEAD~1');
  writeFiles(app, { 'b.js': 'by the person' });
  git(app, 'commit', '-qam', 'on the train');
  device.closed = false;
  await sync();
  busy.clear();
  await mirror.afterRun(ID, later);
  // Other messages may have been added by then, so the right one is found by its wording and not
  // by its position.
  const text = engine.store.messages(chat.id, 9).find(({ text }) => text.includes('beiseitegelegt'))?.text;
  const [ref = ''] = /refs\/norv\/wartend-\w+/.exec(text ?? '') ?? [];
  expect(git(inMirror, 'show', `${ref}:a.js`)).toBe('night');
});

test('changes that arrived just before the lid closed again do not count as put aside', async () => {
  const { app, sync, mirror, mirrorHas, device, engine, busy, chat } = await waitingOverNight();
  device.closed = false;
  // `night` reaches the laptop, but the sync breaks off right after the write, so its end is
  // missing on the server.
  device.beforeRequest = () => {
    if (device.requests.at(-2) === 'mirrorWrite') device.closed = true;
  };
  await mirror.sync(ID);
  device.beforeRequest = null;
  device.closed = false;
  writeFiles(app, { 'a.js': 'by the person' });
  // While another task works, the sync only fetches. The mirror's `night` gives way to the
  // person's newer text, and from the mirror alone this looks the same as waiting work that
  // somebody has thrown away.
  busy.add('tsk_other');
  await sync();
  expect(mirrorHas('a.js')).toBe('by the person');
  busy.clear();
  await sync();
  // `night` had arrived before the person replaced it, so a message about work put aside would be
  // wrong here.
  expect(engine.store.messages(chat.id, 9).filter(({ text }) => text.includes('beiseitegelegt'))).toEqual([]);
});

test('agents cannot push what waits for a closed laptop, but their own commits', async () => {
  const { app, sync, mirror, inMirror, device, engine } = mirrored({ 'a.js': 'v0', 'b.js': 'v0' });
  const { agent, chat } = testAgent(engine.store);
  const origin = join(folders.top, 'origin.git');
  git(folders.top, 'init', '-q', '--bare', origin);
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first');
  git(app, 'remote', 'add', 'origin', origin);
  git(app, 'push', '-q', 'origin', 'main');
  // A branch that the mirror writes in the same second counts as unchanged.
  utimesSync(join(app, '.git/refs/heads/main'), 1, 1);
  // Such a folder is ignored, and therefore exists only on the laptop.
  git(app, 'config', 'core.hooksPath', '.husky/_');
  await sync();
  device.closed = true;
  // Marks the person's last commit, before the mirror adds its own. It contains nothing that
  // waits, so it must remain pushable.
  git(inMirror, 'branch', 'before');
  writeFiles(inMirror, { 'a.js': 'draft' });
  await mirror.afterRun(ID, testTask(engine.store, agent.id, chat.id));
  // This commit of the agent sits on top of the mirror's commit with `draft`. Pushing `main` would
  // therefore publish both.
  writeFiles(inMirror, { 'b.js': 'fix' });
  git(inMirror, 'commit', '-qam', 'fix');

  const push = (...args: string[]) => git(inMirror, 'push', '-q', 'origin', ...args);
  // The refusal has to tell the agent a way out, which the next steps follow literally: a worktree
  // at the remote's state, with nothing but the agent's own commit picked onto it.
  expect(() => push('main')).toThrow('Push nur deinen eigenen Commit: git worktree add');
  push('before');
  const own = join(folders.top, 'own');
  git(inMirror, 'worktree', 'add', '-q', '--detach', own, 'origin/main');
  // Picks the tip of `main`, that is the change of `b.js`. The commit with `draft` lies below it
  // and stays behind.
  git(own, 'cherry-pick', 'main');
  git(own, 'push', '-q', 'origin', 'HEAD:refs/heads/fix');
  // Two commits in the whole remote repository: the person's and the agent's. The mirror's commit
  // has not slipped in through any branch.
  expect(git(origin, 'log', '--format=%s', '--all', '--topo-order')).toBe('fix\nfirst');
  // Deleting a remote branch sends no commits, so it must not be refused either.
  push('--delete', 'before');

  device.closed = false;
  await sync();
  // The person's setting points to a folder that the mirror lacks. It must neither switch off the
  // refusal while work waits nor be lost afterwards.
  expect(git(inMirror, 'config', 'core.hooksPath')).toBe('.husky/_');
  // This commit would fail if there were nothing to commit. It passes because the delivered
  // changes are ordinary uncommitted edits again, and `main` no longer contains a commit that
  // blocks the push.
  git(inMirror, 'commit', '-qam', 'all');
  push('main');
});

test('a partial clone knows which contents its history has', async () => {
  const { app, inMirror } = mirrored({ 'a.js': 'v0' });
  git(app, 'init', '-q');
  for (const text of ['v1', 'v2']) {
    writeFiles(app, { 'a.js': text });
    git(app, 'add', '.');
    git(app, 'commit', '-qm', text);
  }
  git(app, 'config', 'uploadpack.allowFilter', 'true');
  git(app, 'clone', '-q', '--filter=blob:none', `file://${app}`, inMirror);
  writeFiles(inMirror, { 'b.js': 'new' });
  // The clone has the commits and trees of its history, but not the contents of older versions.
  // `a.js` must still be recognised as committed, and the new `b.js` as missing from git.
  expect(await filesNotInGit(inMirror, ['a.js', 'b.js'])).toEqual(['b.js']);
});

test('without a working git on the laptop no file arrives, and what an earlier release brought is removed', async () => {
  const { app, sync, mirror, inMirror, device } = mirrored({
    '.gitignore': '.env\n',
    'a.txt': 'v0',
    '.env': 'SECRET',
  });
  git(app, 'init', '-q');
  // Breaks git just before the first request reaches the device, so the laptop's side can no
  // longer tell which files are ignored. Sending no file at all is the only answer that does not
  // leak `.env`.
  device.beforeRequest = breakGit;
  expect((await mirror.sync(ID)).error).toContain('Git auf MacBook startet nicht');
  expect(existsSync(join(inMirror, 'a.txt'))).toBe(false);

  // A device of an earlier release lists all files instead.
  const { mirrorManifest } = device;
  const everything = { files: Object.create(null), git: { branch: null, head: null } as never };
  for (const name of ['a.txt', '.env']) everything.files[name] = [6, 1, 'a'.repeat(64), false];
  // This manifest names `.env` like any other file and gives no hint that git has failed. The
  // server has to notice that itself and refuse the list.
  device.mirrorManifest = async () => everything;
  expect((await mirror.sync(ID)).error).toContain('startet nicht');

  vi.stubEnv('PATH', PATH);
  device.beforeRequest = null;
  device.mirrorManifest = mirrorManifest;
  // With an empty rule file, `.env` travels like any other file. This brings the mirror into the
  // state that the next step has to clear up.
  writeFileSync(join(app, '.gitignore'), '');
  await sync();
  expect(existsSync(join(inMirror, '.env'))).toBe(true);
  writeFileSync(join(app, '.gitignore'), '.env\n');
  rmSync(join(inMirror, '.gitignore'));
  writeFileSync(join(inMirror, '.gitignore'), '.env\n');
  await sync();
  // `.env` leaves the mirror because it is ignored again. This must not be taken for an agent's
  // deletion and passed on, or the person would lose the file on the laptop.
  expect([existsSync(join(inMirror, '.env')), existsSync(join(app, '.env'))]).toEqual([false, true]);

  // A file also leaves the mirror if an agent writes the rule that ignores it.
  writeFileSync(join(app, '.gitignore'), '');
  await sync();
  writeFileSync(join(inMirror, '.gitignore'), '.env\n');
  await sync();
  // Here the rule comes from the mirror and first has to reach the laptop. Again the file vanishes
  // on the server only.
  expect([existsSync(join(inMirror, '.env')), existsSync(join(app, '.env'))]).toEqual([false, true]);
});

test('an agent’s work waits until a rebase on the laptop is over, and its chat reads that it has arrived', async () => {
  const { app, sync, mirror, inMirror, onDevice, mirrorHas, engine, device } = mirrored({ 'a.txt': '0' });
  const { chat, agent } = testAgent(engine.store);
  const taskId = testTask(engine.store, agent.id, chat.id);
  git(app, 'init', '-q', '-b', 'main');
  const commit = (text: string) => {
    writeFiles(app, { 'a.txt': text });
    git(app, 'add', '.');
    git(app, 'commit', '-qm', text);
  };
  commit('0');
  git(app, 'switch', '-qc', 'side');
  commit('side');
  git(app, 'switch', '-q', 'main');
  commit('main');
  await sync();
  // `side` and `main` have both changed the one line of `a.txt`, so the rebase stops with a
  // conflict and git ends with an error. The repository stays in the middle of the rebase, which
  // is the state under test.
  expect(() => git(app, 'rebase', 'side')).toThrow();
  writeFiles(inMirror, { 'angebot.md': 'by agent' });
  expect(await mirror.afterRun(ID, taskId)).toMatch(/^1 Datei wartet, bis in Git auf MacBook kein Rebase/);
  await mirror.afterRun(ID, testTask(engine.store, agent.id, chat.id));
  // Only the way back to the laptop is blocked. The other direction goes on, so agents see the
  // file with its conflict markers as the person does.
  expect(mirrorHas('a.txt')).toContain('<<<<<<<');
  expect(existsSync(join(app, 'angebot.md'))).toBe(false);
  git(app, 'rebase', '--abort');
  await sync();
  expect([onDevice('angebot.md'), mirrorHas('a.txt')]).toEqual(['by agent', 'main']);
  // Two runs of this chat ended while the file waited, but its arrival is told once.
  expect(engine.store.messages(chat.id).map(({ text }) => text)).toEqual([
    'Nachgetragen: 1 Datei in MacBook zurückgeschrieben.',
  ]);

  // In the mirror, too, the rebase is over, so what waits for the closed laptop can be committed there.
  device.closed = true;
  writeFiles(inMirror, { 'nacht.md': 'night' });
  await mirror.afterRun(ID, taskId);
  // `clean` would delete an untracked file. `nacht.md` survives because the mirror could commit
  // it, which git refuses while a rebase with conflicts is open.
  git(inMirror, 'clean', '-fdq');
  expect(mirrorHas('nacht.md')).toBe('night');
});

test('a chat reads once that its files did not arrive when the laptop came back, and then that they have', async () => {
  const { app, sync, mirror, device, inMirror, engine } = mirrored({ 'a.txt': '0' });
  const { chat, agent } = testAgent(engine.store);
  await sync();
  device.closed = true;
  writeFiles(inMirror, { 'angebot.md': 'by agent' });
  const taskId = testTask(engine.store, agent.id, chat.id);
  expect(await mirror.afterRun(ID, taskId)).toContain('geht beim nächsten Verbinden zurück');
  device.closed = false;
  // The laptop is back, but the project's folder is not at its path. The connection alone
  // therefore does not deliver the file that the chat was promised.
  renameSync(app, `${app}-neu`);
  await mirror.sync(ID);
  // A second failure for the same reason must not post the message again, as the list below shows.
  await mirror.sync(ID);
  renameSync(`${app}-neu`, app);
  await sync();
  expect(engine.store.messages(chat.id).map(({ text }) => text)).toEqual([
    expect.stringMatching(
      /^Zurückschreiben nach MacBook fehlgeschlagen: Ordner nicht gefunden: .+ Wurde er umbenannt oder verschoben, wähl ihn /,
    ),
    'Nachgetragen: 1 Datei in MacBook zurückgeschrieben.',
  ]);
  // Only the failure counts as new in the lists.
  expect(engine.store.chat(chat.id)?.lastMessage?.text).toMatch(
    /^Zurückschreiben nach MacBook fehlgeschlagen/,
  );
});

test('a chat promises no arrival with the next connection after a sync that a person has to repair', async () => {
  const { app, sync, mirror, device, inMirror } = mirrored({ 'a.txt': '0' });
  await sync();
  renameSync(app, `${app}-neu`);
  // This sync fails while the laptop is connected. The server has to remember that, because once
  // the lid is closed, it can no longer tell that the folder is missing.
  await mirror.sync(ID);
  device.closed = true;
  writeFiles(inMirror, { 'quiz.md': 'by agent' });
  expect(await mirror.afterRun(ID)).toMatch(
    /^MacBook ist offline — 1 Datei wartet auf den nächsten Abgleich\. Der letzte ging nicht: Ordner nicht gefunden: /,
  );
  expect(mirror.answer(ID)?.delivery).toBe('warten auf den nächsten gelungenen Abgleich');
});

test('after a conflict, agents read that the person’s version counts, and the lists show a late one', async () => {
  const { app, sync, mirror, inMirror, device, engine } = mirrored({ 'angebot.docx': '12 €' });
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const { agent: ada, chat: orderedFrom } = testAgent(store, { name: 'Ada' });
  await sync();
  // The person may have deleted the file, and the next sync also brings the agent's version into the project.
  const note = expect.stringMatching(
    /^\w\w\., [\d.]{8}, \d\d:\d\d: Nicht auf .* gelöscht: angebot\.docx\. Im Projekt gilt jetzt der Stand von MacBook.* liegt auf MacBook daneben/,
  );
  // First the conflict comes up during the run itself, then only when the laptop returns. The note
  // has to be the same in both cases.
  for (const isAway of [false, true]) {
    const taskId = testTask(store, agent.id, chat.id, { delegatedBy: ada.id });
    const card = { type: 'task', taskId };
    // The task was ordered from Ada's chat, and this card is what links the two. The note has to
    // reach the chat that gave the order as well as the one that did the work.
    putMessage(store, orderedFrom.id, { author: 'agent', agentId: ada.id, taskId, card });
    await mirror.beforeRun(ID, taskId);
    device.closed = isAway;
    // The pass is part of both texts, so the second round is a new change on both sides and not a
    // repetition of the first.
    writeFiles(inMirror, { 'angebot.docx': `14 € ${isAway}` });
    writeFiles(app, { 'angebot.docx': `13 € ${isAway}` });
    // Taken just before the run ends, so the note of the first pass does not count in the second.
    // Each chat must have exactly one new note per pass.
    const since = new Date(Date.now() - 1).toISOString();
    await mirror.afterRun(ID, taskId);
    device.closed = false;
    if (isAway) {
      await sync();
      expect(store.chat(chat.id)?.lastMessage?.text).toMatch(/^Nachgetragen: 1 Konflikt/);
    }
    for (const { id } of [chat, orderedFrom]) expect(unreadNotes(store, id, since)).toEqual([note]);
    // The running task gets the note, too, since its agent would otherwise go on with a version
    // that no longer counts.
    expect(waitingPrompts(store, taskId).map(({ text }) => text)).toEqual([note]);
  }
});

test('the note about a conflict reaches no round with other people', async () => {
  const { app, sync, mirror, inMirror, engine } = mirrored({ 'angebot.docx': '12 €' });
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const round = testRound(store, OWNER_ID, [store.addUser('Mia')], [agent.id]);
  // The same agent also works in the round, so the note could get there through the agent. It must
  // stay in the chat of the task, as it is about one person's folder.
  testTask(store, agent.id, round, { status: 'done' });
  putMessage(store, chat.id, { text: 'Mach das Angebot neu' });
  const taskId = testTask(store, agent.id, chat.id);
  await sync();
  await mirror.beforeRun(ID, taskId);
  writeFiles(inMirror, { 'angebot.docx': '14 €' });
  writeFiles(app, { 'angebot.docx': '13 €' });
  await mirror.afterRun(ID, taskId);
  expect([chat.id, round].map((id) => unreadNotes(store, id, null).length)).toEqual([1, 0]);
});

test('a chat reads that a contract lacks the person’s changes where an agent has moved it meanwhile', async () => {
  const { app, sync, mirror, inMirror, onDevice, engine } = mirrored({ 'Entwurf.docx': '300.000 €' });
  await sync();
  mkdirSync(join(inMirror, 'Fertig'));
  renameSync(join(inMirror, 'Entwurf.docx'), join(inMirror, 'Fertig/Vertrag.docx'));
  // The person edits the file at its old place after the agent has moved it. Deleting it there
  // would lose the new price, and copying it over `Vertrag.docx` would change the agent's contract
  // without asking. So both remain, and the chat says which change is missing where.
  writeFiles(app, { 'Entwurf.docx': '305.000 €' });
  expect(await mirror.afterRun(ID)).toMatch(
    /^1 Datei in MacBook zurückgeschrieben · Vom Agenten verschoben .*: Entwurf\.docx\. Die Fassung dort bleibt\. .* fehlt am neuen Ort die Änderung\.$/,
  );
  expect([onDevice('Entwurf.docx'), onDevice('Fertig/Vertrag.docx')]).toEqual(['305.000 €', '300.000 €']);
  // The folder's person reads it, too, if only a colleague sees that chat.
  const { store } = engine;
  const told = store.messages(store.norvChat(null, OWNER_ID)?.id ?? '').map(({ text }) => text);
  expect(told).toEqual([expect.stringContaining('verschoben oder gelöscht: Entwurf.docx.')]);
});

test('a laptop that was restored from its backup does not take newer work away from the server', async () => {
  const { app, sync, inMirror, onDevice, engine } = mirrored({ 'angebot.txt': 'v0' });
  await sync();
  // Keeps the folder as it was at the first sync. Once it takes the place of the current one,
  // `angebot.txt` is back at `v0` and `neu.txt` is missing.
  cpSync(app, `${app}-backup`, { recursive: true });
  writeFiles(app, { 'angebot.txt': 'v1', 'neu.txt': 'newer' });
  await sync();
  rmSync(app, { recursive: true });
  renameSync(`${app}-backup`, app);
  // Seen from the last sync, the person seems to have changed one file and deleted the other.
  // Taking that at its word would remove `v1` and `newer` from the server, where their last copies
  // are. So `v0` stays in the folder with `v1` beside it, and `neu.txt` is brought back.
  expect(await sync()).toMatchObject({ deleted: 0, conflicts: ['angebot.txt'] });
  expect([onDevice('neu.txt'), onDevice('angebot.txt.conflict-norv')]).toEqual(['newer', 'v1']);
  expect(existsSync(join(inMirror, 'neu.txt'))).toBe(true);
  const { store } = engine;
  const told = store.messages(store.norvChat(null, OWNER_ID)?.id ?? '').map(({ text }) => text);
  expect(told).toEqual([
    expect.stringContaining('andere Fassungen als auf dem Server: angebot.txt.'),
    expect.stringContaining('Sie liegen jetzt auch dort: neu.txt.'),
  ]);
});

test("after a backup, a chat does not call the person's own newer version an agent's", async () => {
  const { app, sync, mirror, inMirror, device, engine } = mirrored({ 'pegel.csv': 'of Sunday' });
  const { store } = engine;
  await sync();
  cpSync(app, `${app}-backup`, { recursive: true });
  writeFiles(app, { 'pegel.csv': 'of Monday' });
  const { agent, chat } = testAgent(store);
  const taskId = testTask(store, agent.id, chat.id);
  await mirror.beforeRun(ID, taskId);
  device.closed = true;
  // The agent writes another file and leaves `pegel.csv` alone. The later conflict is thus between
  // two versions of the person's own, Sunday's from the backup and Monday's from the server.
  writeFiles(inMirror, { 'bericht.txt': 'by agent' });
  await mirror.afterRun(ID, taskId);
  rmSync(app, { recursive: true });
  renameSync(`${app}-backup`, app);
  device.closed = false;
  await sync();
  expect(store.chat(chat.id)?.lastMessage?.text).toMatch(
    /1 Konflikt \(die Fassung im Ordner bleibt, .* Backup ist die vom Server meist neuer: .*: pegel\.csv\./,
  );
  // The agent learns of the differing file in neutral words. A second note, which blames its own
  // work for the conflict, must not appear.
  expect(waitingPrompts(store, taskId).map(({ text }) => text)).toEqual([
    expect.stringContaining('andere Fassungen als auf dem Server: pegel.csv.'),
  ]);
});

test('a new folder at the path of a renamed one is not filled with the earlier files', async () => {
  const { app, sync, mirror, inMirror, onDevice } = mirrored({
    'rechnung.txt': 'of 2025',
    'mahnung.txt': 'of 2025',
    'vorlage.txt': 'for 2025',
  });
  await sync();
  // The path stays the same while its contents are gone, so for the sync all three files look
  // deleted.
  renameSync(app, `${app} 2025`);
  writeFiles(app, { 'neu.txt': 'x' });
  expect((await mirror.sync(ID)).error).toContain('3 Dateien fehlen im Ordner auf MacBook');
  // A template with the name of an earlier file changes nothing about the question, and both versions stay.
  writeFiles(app, { 'vorlage.txt': 'for 2026' });
  expect((await mirror.sync(ID)).error).toContain('2 Dateien fehlen im Ordner auf MacBook');
  // While the question is open, nothing moves in either direction: even `neu.txt` has not come to
  // the server.
  expect([readdirSync(app), readdirSync(inMirror)]).toEqual([
    ['neu.txt', 'vorlage.txt'],
    ['mahnung.txt', 'rechnung.txt', 'vorlage.txt'],
  ]);
  // The confirmation covers the two missing files, which now leave the mirror. `vorlage.txt`
  // exists on both sides with different texts, so it is a conflict, and the version of 2025 is put
  // beside the new one.
  await sync({ allowDeletes: true });
  expect(readdirSync(app)).toEqual(['neu.txt', 'vorlage.txt', 'vorlage.txt.conflict-norv']);
  expect([onDevice('vorlage.txt'), readdirSync(inMirror)]).toEqual(['for 2026', ['neu.txt', 'vorlage.txt']]);
});

test('a repository that is cloned again gets back only what git does not have', async () => {
  const { app, sync, mirror, inMirror, onDevice } = mirrored({
    'a.txt': 'v0',
    'old.txt': 'old',
    'c.txt': 'v0',
  });
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first');
  writeFiles(app, { 'notes.txt': 'never committed', 'c.txt': 'not committed' });
  await sync();
  const origin = `${app}-origin`;
  git(app, 'clone', '-q', '.', origin);
  // The deletion of `old.txt` and the new `a.txt` become part of a commit. After the fresh clone,
  // git can show that the person has given up the earlier versions on purpose.
  rmSync(join(origin, 'old.txt'));
  writeFiles(origin, { 'a.txt': 'v1' });
  git(origin, 'add', '.');
  git(origin, 'commit', '-qm', 'second');
  writeFiles(inMirror, { 'agent.txt': 'by agent' });
  rmSync(app, { recursive: true });
  git(origin, 'clone', '-q', '.', app);

  // A task works in the mirror when the laptop comes back.
  await mirror.sync(ID, 'pull');
  // The one waiting change is `agent.txt`. It cannot go back because a task is at work, and the
  // status says so.
  expect(mirror.status(ID)).toMatchObject({ changing: true, held: 'task', waiting: 1 });
  // `a.txt` simply takes `v1`, since its `v0` is in the history, and `old.txt` vanishes for the
  // same reason. The text `not committed` was never in git, so `c.txt` is a conflict, and
  // `notes.txt` returns to the laptop.
  expect((await sync()).conflicts).toEqual(['c.txt']);
  const files = ['.git', 'a.txt', 'agent.txt', 'c.txt', 'notes.txt'];
  expect(readdirSync(inMirror).sort()).toEqual(files);
  expect(readdirSync(app).sort()).toEqual([...files, 'c.txt.conflict-norv'].sort());
  expect([onDevice('a.txt'), onDevice('c.txt.conflict-norv')]).toEqual(['v1', 'not committed']);
});

test('moving many files or switching to a smaller branch needs no confirmation', async () => {
  const offers = Object.fromEntries(
    Array.from({ length: 60 }, (_, i) => [`angebote/${i}.txt`, `offer ${i}`]),
  );
  const { app, sync, mirror, inMirror } = mirrored({ ...offers, 'a.txt': 'a' });
  await sync();
  renameSync(join(app, 'angebote'), join(app, '2025'));
  // 60 files vanish at once, but each of their contents turns up under the new folder. Nothing is
  // lost, so the sync does not stop to ask.
  expect(await sync()).toMatchObject({ pulled: 60, deleted: 60 });
  renameSync(join(inMirror, '2025'), join(inMirror, 'archiv'));
  expect(await sync()).toMatchObject({ pushed: 60, kept: null });
  // An agent who tidies up may move every file to another folder.
  mkdirSync(join(inMirror, 'neu'));
  // Afterwards none of the 61 old paths exists in the mirror, which could look like an emptied
  // folder.
  for (const name of ['archiv', 'a.txt']) renameSync(join(inMirror, name), join(inMirror, 'neu', name));
  expect(await sync()).toMatchObject({ pushed: 61, kept: null });
  for (const name of ['archiv', 'a.txt']) renameSync(join(app, 'neu', name), join(app, name));
  await sync();

  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', 'a.txt');
  git(app, 'commit', '-qm', 'small');
  git(app, 'switch', '-qc', 'large');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'large');
  await sync();
  git(app, 'switch', '-q', 'main');
  // `main` has just `a.txt`, so the switch removes the 60 offers from the folder. They are
  // committed on `large`, which is why this passes without a question.
  expect(await sync()).toMatchObject({ deleted: 60 });
  git(app, 'switch', '-q', 'large');
  await sync();
  // The counterpart: the same 60 files are missing, but without the repository there is no proof
  // that they are stored anywhere else.
  rmSync(join(app, '.git'), { recursive: true });
  rmSync(join(app, 'archiv'), { recursive: true });
  expect((await mirror.sync(ID)).error).toContain('60 Dateien fehlen im Ordner auf MacBook');
  const { isCurrent, state } = mirror.answer(ID) ?? {};
  expect([isCurrent, state]).toEqual([false, expect.stringContaining('Der Abgleich mit MacBook steht')]);
  // An agent that starts now gets the same sentence, so it knows that its files may be out of
  // date.
  expect((await mirror.beforeRun(ID)).text).toBe(state);
});

test('a chat names what the laptop does not take, what waits for another task and what never travels', async () => {
  const { app, sync, mirror, busy, inMirror } = mirrored({ '.gitignore': 'dist/\n', 'a.txt': 'v0' });
  git(app, 'init', '-q');
  // Enters a submodule into the index without cloning one: 160000 is git's mode for such an entry,
  // and the commit id is made up because nothing resolves it.
  git(app, 'update-index', '--add', '--cacheinfo', `160000,${'1'.repeat(40)},theme`);
  await sync();
  const since = new Date(Date.now() - 1000).toISOString();
  // A folder on the laptop with the name of the agent's file. The file cannot be written there,
  // but this comes to light only when it is sent.
  mkdirSync(join(app, 'foto.jpg'));
  const inTheme = { 'theme/a.css': 'x' };
  git(inMirror, 'init', '-q', 'lib');
  writeFiles(inMirror, {
    'lib/b.js': 'x',
    'foto.jpg': 'x',
    'dist/app.js': 'x',
    'node_modules/x.js': 'x',
    ...inTheme,
  });
  busy.add('tsk_other');
  // One sentence for each fate. `foto.jpg` is the single file that can travel, so it waits for the
  // other task. The three others stay on the server for the reasons named, and `node_modules` is
  // not mentioned at all, as it would only be noise.
  expect(await mirror.afterRun(ID, 'tsk_1', since)).toBe(
    '1 Datei wartet, bis im Ordner kein anderer Auftrag mehr arbeitet, und geht dann zurück. Bleibt auf dem Server, weil Git es ignoriert oder es in einem Submodul oder geklonten Repo liegt: dist/app.js, lib/b.js, theme/a.css.',
  );
  busy.clear();
  expect(await mirror.afterRun(ID, 'tsk_1')).toMatch(/^Nicht übernommen \(.*\): foto\.jpg\.$/);
});

test('a chat reads on which branch the work has landed if the person has switched meanwhile', async () => {
  const { app, sync, mirror, inMirror, busy } = mirrored({ 'a.txt': 'v0' });
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first');
  await mirror.beforeRun(ID, 'tsk_1');
  // The task itself is still marked as working, so the sync below fetches the new branch but holds
  // the agent's file back until the run ends.
  busy.add('tsk_1');
  writeFiles(inMirror, { 'a.txt': 'by agent' });
  git(app, 'switch', '-q', '-c', 'entwurf');
  await sync();
  expect(await mirror.afterRun(ID, 'tsk_1')).toBe(
    '1 Datei in MacBook zurückgeschrieben · Achtung, anderer Branch: gearbeitet wurde auf main, und auf MacBook liegen die Änderungen jetzt auf entwurf.',
  );
  // A commit without a branch is not another branch.
  busy.clear();
  git(app, 'switch', '-q', '--detach');
  await sync();
  git(app, 'commit', '-qam', 'second');
  writeFiles(inMirror, { 'a.txt': 'again' });
  // The laptop has a commit but no branch now. The warning compares names of branches, and here
  // there is none to name.
  expect(await mirror.afterRun(ID, 'tsk_1')).toBe('1 Datei in MacBook zurückgeschrieben.');
});

test('a chat reads that the work of an agent on another branch has landed on the branch of the laptop', async () => {
  const { app, sync, mirror, inMirror } = mirrored({ 'a.txt': 'v0' });
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first');
  await sync();
  git(inMirror, 'switch', '-qc', 'fix/preise');
  writeFiles(inMirror, { 'a.txt': 'on the branch' });
  expect(await mirror.afterRun(ID)).toContain(
    'gearbeitet wurde auf fix/preise, und auf MacBook liegen die Änderungen jetzt auf main.',
  );
  writeFiles(inMirror, { 'a.txt': 'on main' });
  // The work has already been reported with its branch. The next change is made on the laptop's
  // own branch and must not repeat the warning.
  expect(await mirror.afterRun(ID)).not.toContain('Branch');
});

test('a file that the laptop cannot read for a while stays in the mirror, and is named', async () => {
  const { app, device, sync, mirror, mirrorHas, onDevice, inMirror } = mirrored({
    'a.txt': 'v0',
    'b.txt': 'v0',
  });
  await sync();
  for (const name of ['a.txt', 'b.txt']) chmodSync(join(app, name), 0o000);
  const { mirrorManifest } = device;
  // The tests may run as root, for whom unreadable files do not exist. Just for this call, the
  // process takes on an unprivileged user, and `finally` gives root back even if the call fails,
  // as everything after it needs those rights.
  device.mirrorManifest = async (path) => {
    // Modes do not apply to root.
    const isRoot = process.geteuid?.() === 0;
    if (isRoot) process.seteuid?.(65_534);
    return await mirrorManifest.call(device, path).finally(() => isRoot && process.seteuid?.(0));
  };
  // That user still has to reach the folder and read the list of roots. Otherwise the whole
  // manifest would fail instead of two files.
  chmodSync(folders.top, 0o755);
  chmodSync(folders.rootsFile, 0o644);
  writeFiles(inMirror, { 'b.txt': 'by agent' });
  // A file that cannot be read is not a deleted one, so nothing leaves the mirror. Nothing is
  // pushed either, because nobody can tell which version the agent's `b.txt` would replace.
  expect(await sync()).toMatchObject({ deleted: 0, pushed: 0, conflicts: [] });
  expect([mirrorHas('a.txt'), mirrorHas('b.txt')]).toEqual(['v0', 'by agent']);
  // `b.txt` comes first, ahead of the alphabet, because an agent's change depends on it.
  expect(mirror.answer(ID)).toMatchObject({
    isCurrent: true,
    refused: expect.stringContaining('b.txt, a.txt'),
  });

  for (const name of ['a.txt', 'b.txt']) chmodSync(join(app, name), 0o644);
  expect(await sync()).toMatchObject({ pushed: 1, conflicts: [] });
  expect([mirror.answer(ID)?.refused, onDevice('b.txt')]).toEqual([null, 'by agent']);
});

test('a chat reads that a file waits although the folder also holds one that is too large', async () => {
  const { app, sync, mirror, inMirror, device, engine } = mirrored({ 'film.mp4': '' });
  // Extends the file to one byte over the limit without writing contents, so the test stays quick.
  truncateSync(join(app, 'film.mp4'), TRANSFER_MAX_BYTES + 1);
  await sync();
  const { agent, chat } = testAgent(engine.store);
  const taskId = testTask(engine.store, agent.id, chat.id);
  await mirror.beforeRun(ID, taskId);
  device.closed = true;
  writeFiles(inMirror, { 'angebot.txt': 'by agent' });
  // The exact text matters: the film is the person's own file and has nothing to do with this run,
  // so the report neither counts nor names it.
  expect(await mirror.afterRun(ID, taskId)).toBe(
    'MacBook ist offline — 1 Datei wartet und geht beim nächsten Verbinden zurück.',
  );
  device.closed = false;
  await sync();
  expect(engine.store.messages(chat.id, 9).at(-1)?.text).toMatch(/^Nachgetragen: 1 Datei in MacBook/);
});

test('a chat names the archive that an agent has made too large, also beside many large files of the laptop', async () => {
  const { app, mirror, inMirror, engine } = mirrored({ 'text.txt': 'v0' });
  const large = (folder: string, name: string) => {
    writeFiles(folder, { [name]: '' });
    truncateSync(join(folder, name), TRANSFER_MAX_BYTES + 1);
  };
  for (let page = 1; page <= 6; page++) large(app, `Seite ${page}.psd`);
  const { agent, chat } = testAgent(engine.store);
  const taskId = testTask(engine.store, agent.id, chat.id);
  await mirror.beforeRun(ID, taskId);
  large(inMirror, 'Verlag.zip');
  // Seven files are too large, six pages and the agent's archive. The text names five and counts
  // two, so in alphabetical order `Verlag.zip` would be hidden among the rest. It has to come
  // first because this run has made it.
  expect(await mirror.afterRun(ID, taskId)).toMatch(/^Nicht übernommen .*: Verlag\.zip, .* und 2 weitere\.$/);
});

test('agents get no old version of a plan that has become too large, and the new one stays on the laptop', async () => {
  const { app, sync, mirror, inMirror, onDevice } = mirrored({ 'modell.pln': 'v1', 'a.txt': 'v1' });
  await sync();
  truncateSync(join(app, 'modell.pln'), TRANSFER_MAX_BYTES + 2);
  await sync();
  // `v1` is removed from the mirror, because an agent would otherwise take it for the current
  // plan.
  expect(readdirSync(inMirror)).toEqual(['a.txt']);
  expect(mirror.answer(ID)).toMatchObject({
    isCurrent: true,
    refused: expect.stringContaining('modell.pln'),
  });
  // The file is now missing in the mirror but not on the laptop. A further sync must not read this
  // as an agent's deletion and carry it over.
  expect(await sync()).toMatchObject({ pushed: 0, deleted: 0 });
  expect(readdirSync(app)).toEqual(['a.txt', 'modell.pln']);

  writeFiles(app, { 'modell.pln': 'v3' });
  expect(await sync()).toMatchObject({ pulled: 1, conflicts: [] });
  expect([onDevice('modell.pln'), mirror.answer(ID)?.refused]).toEqual(['v3', null]);
});

test('a chat reads that files will not arrive once the laptop was revoked, or their project was archived', async () => {
  const { app, device, engine, mirror, inMirror, sync } = mirrored({ 'a.txt': 'v0' });
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const taskId = testTask(store, agent.id, chat.id);
  const last = () => store.messages(chat.id).at(-1)?.text;
  await sync();
  device.closed = true;
  writeFiles(inMirror, { 'angebot.md': 'by agent' });
  expect(await mirror.afterRun(ID, taskId)).toContain(
    '1 Datei wartet und geht beim nächsten Verbinden zurück',
  );
  await archiveProject(engine, ID);
  // The message is posted some time after the archiving or the revocation has returned, hence the
  // polling here and below.
  await expect.poll(last).toContain('Das Projekt ist archiviert, und 1 Datei ist noch nicht');
  // The page no longer shows the files, and a laptop that is gone for good never fetches them.
  expect(last()).toContain(`liegt auf dem Server in ${inMirror} `);

  // Adds the project again under the same id, because the revocation has to be tested on one that
  // is not archived.
  testProject(store, ID, { location: 'external', deviceId: device.deviceId, path: app });
  await mirror.afterRun(ID, taskId);
  engine.devices.revoked(device.deviceId);
  await expect.poll(last).toContain('1 Datei kommt auf MacBook nicht mehr an');
  const { state, delivery } = mirror.answer(ID) ?? {};
  expect([state, delivery]).toEqual([
    expect.stringContaining('MacBook ist nicht mehr gekoppelt'),
    'kommen auf MacBook nicht mehr an',
  ]);
  expect((await mirror.beforeRun(ID, taskId)).text).toBe(state);
});

test('a folder inside a larger repository keeps the files that this repository ignores', async () => {
  const { app, sync, inMirror, mirror } = mirrored({ 'a.txt': 'v0', '.env': 'SECRET' });
  // The repository lies one level above the project's folder. Its rules keep `.env` on the laptop,
  // although the project itself has no `.git`.
  git(dirname(app), 'init', '-q');
  writeFileSync(join(dirname(app), '.gitignore'), '.env*\ndist\n');
  await sync();
  expect(readdirSync(inMirror)).toEqual(['a.txt']);

  // An agent's own file travels, and stays on both sides.
  writeFiles(inMirror, { 'dist/a.js': 'v1' });
  await mirror.afterRun(ID);
  await sync();
  // The outer rules ignore `dist`, too, and yet the agent's file arrives. The second sync is the
  // real check: now that the laptop has the file and ignores it, it must not be removed from the
  // mirror.
  expect([inMirror, app].map((folder) => readFileSync(join(folder, 'dist/a.js'), 'utf8'))).toEqual([
    'v1',
    'v1',
  ]);
  expect(readFileSync(join(app, '.env'), 'utf8')).toBe('SECRET');
});

test('a folder with several repositories keeps the files that each of them ignores', async () => {
  const { app, sync, mirror, inMirror, mirrorHas, device } = mirrored({
    'notiz.txt': 'v0',
    '.env': 'for no repository',
  });
  // The project's folder itself is not a repository. Its own `.env` is covered by no rule and
  // therefore travels, while those of the two shops stay behind.
  for (const name of ['shop', 'kunden/web']) {
    writeFiles(app, { [`${name}/a.js`]: 'v0', [`${name}/.gitignore`]: '.env\n', [`${name}/.env`]: 'SECRET' });
    git(join(app, name), 'init', '-q');
  }
  breakGit();
  expect((await mirror.sync(ID)).error).toContain('startet nicht');
  expect(readdirSync(inMirror)).toEqual([]);
  vi.stubEnv('PATH', PATH);

  // A device of an earlier release also sends the ignored files. They leave the mirror after its update.
  const { mirrorManifest } = device;
  // Leaves out the two fields that tell what is ignored, so the server cannot know that
  // `shop/.env` should not be there.
  device.mirrorManifest = async (folder) => {
    const { ignored: _ignored, listsAll: _listsAll, ...earlier } = await mirrorManifest.call(device, folder);
    return earlier;
  };
  await sync();
  expect(mirrorHas('shop/.env')).toBe('SECRET');
  device.mirrorManifest = mirrorManifest;
  await sync();
  expect(readdirSync(inMirror).sort()).toEqual(['.env', 'kunden', 'notiz.txt', 'shop']);
  expect(readdirSync(join(inMirror, 'kunden/web')).sort()).toEqual(['.gitignore', 'a.js']);

  // An agent's rules reveal nothing either.
  writeFiles(inMirror, { 'shop/.gitignore': 'dist\n' });
  // If the agent's rule counted, `.env` would no longer be ignored and would be sent. The person's
  // rule stays instead, and the next sync brings it back to the mirror.
  expect(await sync()).toMatchObject({ conflicts: ['shop/.gitignore'] });
  await sync();
  expect(mirrorHas('shop/.gitignore')).toBe('.env\n');
  expect(existsSync(join(inMirror, 'shop/.env'))).toBe(false);
});

test('what waited for a folder arrives when the person chooses the archived project again', async () => {
  const { app, device, engine, mirror, inMirror, sync } = mirrored({ 'a.txt': 'v0' });
  const { agent, chat } = testAgent(engine.store);
  await sync();
  device.closed = true;
  writeFiles(inMirror, { 'angebot.md': 'by agent', 'a.txt': 'by agent' });
  await mirror.afterRun(ID, testTask(engine.store, agent.id, chat.id));
  await archiveProject(engine, ID);
  device.closed = false;
  testProject(engine.store, ID, { location: 'external', deviceId: device.deviceId, path: app });
  // Adding the project has to start the delivery on its own, since no sync is called here. The
  // archived project and the new one share the id, and through it the files that waited.
  mirror.projectAdded(ID);
  await expect.poll(() => existsSync(join(app, 'angebot.md'))).toBe(true);
  // Only the chat can name the place of the replaced version.
  await expect
    .poll(() => engine.store.messages(chat.id).at(-1)?.text)
    .toMatch(/^Nachgetragen: 2 Dateien in MacBook .*ersetzte-dateien.*: a\.txt\.$/);
});

test('a chat names the files that an agent has deleted, but not those that it has renamed', async () => {
  const { sync, mirror, inMirror } = mirrored({
    '1.txt': 'one',
    '2.txt': 'two',
    '4.txt': 'four',
    'copy.txt': 'four',
  });
  await sync();
  rmSync(join(inMirror, '1.txt'));
  rmSync(join(inMirror, 'copy.txt'));
  renameSync(join(inMirror, '2.txt'), join(inMirror, '3.txt'));
  // Three numbers for four changes: `3.txt` is written, and `1.txt` and `copy.txt` are deleted.
  // The renamed `2.txt` is not listed as deleted. Only `one` needs a kept version, because `four`
  // still exists in `4.txt`.
  expect(await mirror.afterRun(ID)).toMatch(
    /^1 Datei in MacBook zurückgeschrieben · 2 Dateien auf MacBook gelöscht: 1\.txt, copy\.txt · 1 ersetzte Fassung/,
  );
});

test('a file that an agent has moved stays where it was until it has arrived', async () => {
  const { app, sync, mirror, inMirror } = mirrored({ 'angebot.txt': '12 €' });
  await sync();
  // A folder stands where the moved file should go, so the write fails. If the old file were
  // deleted anyway, the laptop would have no copy of it at all.
  mkdirSync(join(app, '2026/angebot.txt'), { recursive: true });
  mkdirSync(join(inMirror, '2026'));
  renameSync(join(inMirror, 'angebot.txt'), join(inMirror, '2026/angebot.txt'));
  expect(await sync()).toMatchObject({ pushed: 0 });
  expect(readdirSync(app)).toEqual(['2026', 'angebot.txt']);
  expect(mirror.answer(ID)).toMatchObject({
    refused: expect.stringContaining('2026/angebot.txt'),
    waiting: null,
  });

  rmSync(join(app, '2026/angebot.txt'), { recursive: true });
  // Once the way is free, the new file is written and the old one removed. No version has to be
  // kept, as the contents are at the new place.
  expect(await sync()).toMatchObject({ pushed: 1, kept: null });
  expect(readdirSync(app, { recursive: true })).toEqual(['2026', '2026/angebot.txt']);
});

test('a document that is open in Word gets the agent’s changes once it is closed, and the chat says so', async () => {
  const [name, other] = ['Kunde/Angebot.docx', 'Kunde/Preise.xlsx'];
  const { app, sync, mirror, inMirror, onDevice, mirrorHas, engine } = mirrored({
    [name]: '12 €',
    [other]: '12',
  });
  const { agent, chat } = testAgent(engine.store);
  const taskId = testTask(engine.store, agent.id, chat.id);
  await mirror.beforeRun(ID, taskId);
  // Word's lock file replaces the first two letters of a longer name, whereas the one for the
  // Excel file below has them in front of the full name. Both forms have to be matched to their
  // documents.
  const lock = join(app, 'Kunde/~$gebot.docx');
  writeFileSync(lock, 'Jonas');
  writeFileSync(join(app, 'Kunde/~$Preise.xlsx'), 'left behind by a crash');
  // A lock that is older than the start of the computer cannot belong to an open program. The
  // table is therefore written, although a lock lies beside it.
  utimesSync(join(app, 'Kunde/~$Preise.xlsx'), 1, 1);
  writeFiles(inMirror, { [name]: '14 €', [other]: '14' });
  expect(await mirror.afterRun(ID, taskId)).toBe(
    '1 Datei in MacBook zurückgeschrieben · 1 ersetzte Fassung liegt noch 30 Tage auf MacBook in ' +
      `${join(folders.top, 'node/ersetzte-dateien', new Date().toISOString().slice(0, 10), 'app')}: ${other}. ` +
      `1 Datei ist auf MacBook gerade geöffnet und geht zurück, sobald sie geschlossen ist: ${name}. ` +
      'Ist ein Dokument nirgends offen, ist ein Programm abgestürzt: Lösche dann die versteckte Datei daneben, deren Name mit „~$“ oder „.~lock“ beginnt und sonst dem des Dokuments gleicht.',
  );
  await sync();
  expect([onDevice(name), mirrorHas(name), onDevice(other)]).toEqual(['12 €', '14 €', '14']);
  // An agent that reads the new price in the mirror must not say that the person's document has it, too.
  const { text = '' } = engine.projects.context(ID, engine.store.principalOf(chat.id)) ?? {};
  expect(text).toContain(`gerade geöffnet und geht zurück, sobald sie geschlossen ist: ${name}.`);
  // Another chat's task says itself what it has changed.
  const others = testTask(engine.store, agent.id, engine.store.newChat(agent.id, null, OWNER_ID).id);
  // The waiting document belongs to the first chat. A run of another one reports just its own
  // `Plan.txt`, and the first chat hears nothing as long as its document is open.
  await mirror.beforeRun(ID, others);
  writeFiles(inMirror, { 'Plan.txt': 'x' });
  expect(await mirror.afterRun(ID, others)).toMatch(/^1 Datei in MacBook zurückgeschrieben/);
  expect(engine.store.messages(chat.id)).toEqual([]);

  rmSync(lock);
  await sync();
  expect([onDevice(name), mirror.answer(ID)?.waiting]).toEqual(['14 €', null]);
  expect(engine.store.messages(chat.id).map(({ text }) => text)).toEqual([
    expect.stringMatching(/^Nachgetragen: 1 Datei in MacBook zurückgeschrieben/),
  ]);
});

test('a document on a network drive counts as open, even if a colleague opened it before this computer’s start', async () => {
  const { app, sync, mirror, inMirror, onDevice } = mirrored({ 'Liste.xlsx': 'v1' });
  await sync();
  const lock = join(app, '~$Liste.xlsx');
  writeFileSync(lock, 'Jonas');
  // As old as the leftover lock in the test before, which did not count. On a network drive it has
  // to, because another computer may have been running for longer.
  utimesSync(lock, 1, 1);
  writeFiles(inMirror, { 'Liste.xlsx': 'by agent' });
  // With the home folder on another disk, the project's folder counts as a network drive.
  vi.stubEnv('HOME', '/dev');
  await sync();
  expect([onDevice('Liste.xlsx'), mirror.status(ID)?.open]).toEqual(['v1', ['Liste.xlsx']]);
});

test('a document that is still open in an agent’s LibreOffice reaches the folder, without its lock', async () => {
  const { app, sync, inMirror, onDevice } = mirrored({ 'angebot.odt': '12 €' });
  await sync();
  // The lock shows that an agent's program has the document open on the server. This is no reason
  // to hold it back, and the lock itself must not travel, or the document would seem open on the
  // laptop.
  writeFiles(inMirror, { 'angebot.odt': '14 €', '.~lock.angebot.odt#': 'agent' });
  await sync();
  expect([readdirSync(app), onDevice('angebot.odt')]).toEqual([['angebot.odt'], '14 €']);
});

test('what an agent changes with its shell in a chat arrives in the folder, and the chat says so', async () => {
  const { engine, inMirror, sync, onDevice, device } = mirrored({ 'termine.html': 'Berlin', 'a.txt': 'a' });
  await sync();
  const { agent } = testAgent(engine.store);
  const chat = engine.store.newChat(agent.id, ID, OWNER_ID);
  const gate = engine.chatRun.gate(agent, chat, () => null);
  gate.containerShell = true;
  // Writes the files as a shell command would, ends the chat's answer, and returns just the
  // messages that this has added.
  const lineAfter = async (files: Record<string, string>) => {
    const before = engine.store.messages(chat.id, 9).length;
    writeFiles(inMirror, files);
    await engine.chatRun.commitProject(gate);
    return engine.store
      .messages(chat.id, 9)
      .slice(before)
      .map(({ text }) => text);
  };
  expect(await lineAfter({})).toEqual([]);
  const [line] = await lineAfter({ 'termine.html': 'Hamburg' });
  expect(line).toMatch(/^1 Datei in \S+ zurückgeschrieben · 1 ersetzte Fassung liegt noch 30 Tage /);
  expect(onDevice('termine.html')).toBe('Hamburg');
  device.closed = true;
  expect(await lineAfter({ 'a.txt': 'b' })).toEqual([expect.stringContaining('1 Datei wartet')]);
  // `a.txt` still waits, but this answer has changed nothing, so the chat does not repeat it.
  expect(await lineAfter({})).toEqual([]);
});

test("people read what a colleague's chat has replaced in their folder, and that chat of a late conflict", async () => {
  const { app, engine, inMirror, sync, device } = mirrored({ 'termine.html': 'Berlin', 'a.txt': 'a' });
  const { store } = engine;
  await sync();
  const { agent } = testAgent(store);
  const chatOf = (person: string) => store.newChat(agent.id, ID, person);
  const [hers, other] = [chatOf(store.addUser('Mia')), chatOf(store.addUser('Tom'))];
  const answer = async (chat: typeof hers, files: Record<string, string>) => {
    const gate = engine.chatRun.gate(agent, chat, () => null);
    gate.containerShell = true;
    writeFiles(inMirror, files);
    await engine.chatRun.commitProject(gate);
  };
  const textsIn = (chatId = '') => store.messages(chatId).map(({ text }) => text);
  await answer(hers, { 'termine.html': 'Hamburg' });
  expect(textsIn(store.norvChat(null, OWNER_ID)?.id)).toEqual([
    expect.stringMatching(/ für jemand anderen .* Dateien ersetzt\. .*: termine\.html\. /),
  ]);

  device.closed = true;
  await answer(hers, { 'a.txt': 'by agent' });
  // Tom's chat ends an answer while `a.txt` waits, without having changed anything. It must not be
  // taken for the origin of the waiting file, and thus hears nothing of the conflict.
  await answer(other, {});
  device.closed = false;
  writeFiles(app, { 'a.txt': 'by person' });
  await sync();
  // The chat that wrote the file learns of the conflict in two ways: as a message for the person,
  // and as a note for the agent. The owner of the folder is told separately, since Mia's chat is
  // not theirs.
  expect(textsIn(hers.id).at(-1)).toMatch(/^Nachgetragen: 1 Konflikt .*: a\.txt\.$/);
  expect(unreadNotes(store, hers.id, null).join()).toContain('geändert oder gelöscht: a.txt');
  expect(textsIn(other.id)).toEqual([]);
  expect(textsIn(store.norvChat(null, OWNER_ID)?.id).at(-1)).toContain(
    'andere Fassungen als auf dem Server: a.txt.',
  );
});

test("a person's own changes do not count as a colleague's because they had to wait for the colleague's task", async () => {
  const { engine, inMirror, sync, mirror, busy, onDevice } = mirrored({ 'punkte.csv': '3,42' });
  const { store } = engine;
  await sync();
  const { agent, chat } = testAgent(store);
  const own = testTask(store, agent.id, chat.id);
  const other = testTask(store, agent.id, store.newChat(agent.id, ID, store.addUser('Mia')).id);
  busy.add(other);
  writeFiles(inMirror, { 'punkte.csv': '3,61' });
  expect(await mirror.afterRun(ID, own)).toContain('1 Datei wartet');
  busy.clear();
  // The run of Mia's task is the one that carries the file to the laptop. What counts is who wrote
  // it: the arrival is told in the owner's chat, and the main chat does not report a replacement
  // for somebody else.
  await mirror.afterRun(ID, other);
  expect(onDevice('punkte.csv')).toBe('3,61');
  expect(store.messages(chat.id).at(-1)?.text).toMatch(/^Nachgetragen: 1 Datei .*: punkte\.csv\.$/);
  expect(store.messages(store.norvChat(null, OWNER_ID)?.id ?? '')).toEqual([]);
});
