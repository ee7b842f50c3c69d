import { execFileSync } from 'node:child_process';
import {
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Connection } from '@norv/shared/records/apps';
import { afterEach, beforeEach, expect, test as plainTest, vi } from 'vitest';
import { shortTimeText } from '#base/time/berlin-time.ts';
import { testAgent, testDevice, testProject, testTask } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { filesIn } from '#services/installation/import/testing.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { type DeviceFolders, deviceFolders, writeFiles } from '#services/node/project-folders/testing.ts';
import { FakeComputers } from '../../../../../test/fakes/computers.ts';
import { FakeDevice } from '../../../../../test/fakes/device.ts';
import { type GitHost, type HostFile, startGitHost } from '../../../../../test/fakes/services/git-host.ts';
import { hasPrograms } from '../../../../../test/programs.ts';
import { git } from '../testing.ts';
import { emptyOldClones } from './emptied-clones.ts';
import { ProjectGit } from './index.ts';
import { prepareRun } from './prepare.ts';

const test = plainTest.runIf(hasPrograms('ssh-keygen', 'ps'));

const ID = 'prj_app';
const REPO = 'firma/app';
const TOKEN = 'gho_s3cr3t-token';

let folders: DeviceFolders;
let host: GitHost;
beforeEach(async () => {
  folders = deviceFolders();
  host = await startGitHost();
  vi.stubEnv('HOME', folders.home);
  vi.stubEnv('PATH', `${host.bin}:${process.env.PATH}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  host.close();
  folders.remove();
});

/**
 * Creates a device project whose repository also exists at the git host. Both have the same state, and the device is
 * online.
 */
async function scene(
  files: Record<string, HostFile> = { 'a.txt': 'v1' },
  remote = `git@git.example.test:${REPO}.git`,
) {
  host.push(REPO, files);
  const app = join(folders.code, 'app');
  execFileSync('git', ['clone', '-q', `git@git.example.test:${REPO}.git`, app]);
  git(app, 'remote', 'set-url', 'origin', remote);

  const device = new FakeDevice(folders.rootsFile);
  const computer = new FakeComputers();
  computer.nodes.push(device as unknown as NodeConnection);
  const run = testEngine({ with: { computer } });
  const { engine } = run;
  const projectGit = new ProjectGit(engine, { web: host.url, api: host.url });
  Object.assign(engine, { projectGit });
  testDevice(engine.store, device.deviceId);
  testProject(engine.store, ID, { name: 'App', location: 'external', deviceId: device.deviceId, path: app });
  const busy = new Set<string>();
  engine.tasks.busy = (id) => busy.has(id);
  const { agent, chat } = testAgent(engine.store, { name: 'Ada' });
  expect((await engine.mirror.sync(ID)).error).toBeNull();

  return {
    ...run,
    app,
    device,
    busy,
    projectGit,
    home: join(engine.projects.deviceRoot, ID),
    newTask: () => testTask(engine.store, agent.id, chat.id),
    /** Gives the project a deploy key that the host knows, and lets tasks use it. */
    async allow() {
      const { access } = await projectGit.createDeployKey(ID);
      host.addKey(REPO, access.deployKey ?? '');
      expect(await projectGit.check(ID)).toMatchObject({ checkError: null, access: { using: 'deploy-key' } });
      await projectGit.change(ID, { offlineGit: true });
    },
    /** Turns the device off, and starts a run that has to work in a clone. */
    async startOffline(taskId: string) {
      device.closed = true;
      const { git: started, text } = await engine.mirror.beforeRun(ID, taskId);
      if (!started) throw new Error(`Kein Klon: ${text}`);
      return started;
    },
    branch: (name: string) => projectGit.info(ID).branches.find((record) => record.name === name),
  };
}

/** The files that a branch changes, with their mode. */
const changes = (branch: string) => host.git(REPO, 'diff', '--raw', '--abbrev=4', 'main', branch).split('\n');
const keyFolders = () =>
  readdirSync(tmpdir()).filter((name) => new RegExp(`^norv-(ssh|key|index)-${process.pid}-`).test(name));

test('while the device is off, a task’s result is pushed as one commit to a separate branch', async () => {
  const files = {
    'a.txt': 'v1',
    'run.sh': 'echo hi',
    link: { link: '/etc/passwd' },
    'node_modules/dep/index.js': 'tracked',
    '.gitignore': 'out/\n__pycache__/\n',
    module: { commit: '1'.repeat(40) },
  };
  const { allow, startOffline, newTask, projectGit, home, branch, engine } = await scene(files);
  await allow();
  host.push(REPO, { 'a.txt': 'v2' });
  const main = host.push(REPO, { 'b.txt': 'v1' });

  // Leftover folders of a daemon that was killed.
  for (const name of ['.prep-0a1b2c3d', '.snap-0a1b2c3d']) writeFiles(join(home, name), { x: '' });
  const taskId = newTask();
  const run = await startOffline(taskId);
  expect(run).toMatchObject({ base: 'main', branch: expect.stringMatching(/^norv\/[\w-]+-[0-9a-f]{6}$/) });
  expect(projectGit.resume(ID, taskId)).toEqual(run);
  expect(git(run.folder, 'remote')).toBe('');
  expect(git(run.folder, 'status', '--porcelain', '--branch')).toBe(`## ${run.branch}`);
  expect(keyFolders()).toEqual([]);
  const secret = engine.vault.systemResolve(`project-git:${ID}`, 'DEPLOY_KEY')?.split('\n')[2] ?? '';
  expect(secret).toHaveLength(70);
  expect(execFileSync('sh', ['-c', `grep -rlF '${secret}' . || true`], { cwd: home }).toString()).toBe('');

  // The deploy key of another project must not be used.
  testProject(engine.store, 'prj_b', {
    location: 'external',
    deviceId: 'dev_mac',
    path: join(folders.code, 'b'),
  });
  await projectGit.createDeployKey('prj_b');
  // Hooks, filters and commits of the agent must be ignored.
  writeFiles(run.folder, {
    'b.txt': 'by agent',
    'node_modules/new/index.js': 'installed',
    'out/x': 'ignored',
    '.git/hooks/pre-commit': `#!/bin/sh\ntouch ${home}/ran\n`,
  });
  for (const command of ['clean', 'smudge'])
    git(run.folder, 'config', `filter.x.${command}`, `touch ${home}/ran`);
  writeFileSync(join(run.folder, '.git/info/attributes'), '* filter=x\n');
  expect(await projectGit.finishRun(ID, taskId)).toBe(
    `MacBook ist offline — Ergebnis liegt auf Branch ${run.branch} (gepusht).`,
  );
  expect(changes(run.branch)).toEqual([expect.stringMatching(/^:100644 100644 .* M\tb.txt$/)]);
  expect(host.git(REPO, 'rev-parse', 'main', `${run.branch}^`)).toBe(`${main}\n${main}`);
  expect(host.git(REPO, 'log', '-1', '--format=%an|%cn|%B', run.branch)).toBe(
    `Ada|Norvd|Ada · ${taskId}\n\nAuftrag ${taskId}`,
  );
  expect(existsSync(join(home, 'ran'))).toBe(false);
  expect(readdirSync(home).filter((name) => /^\.(prep|snap)-/.test(name))).toEqual([]);
  expect(keyFolders()).toEqual([]);
  expect(projectGit.openBranches(ID)).toMatchObject([{ name: run.branch, error: null }]);
  for (const call of host.sshCalls())
    expect(call).toMatch(/^600 -F \/dev\/null -i \S+\/key -o IdentitiesOnly=yes/);

  // A second run continues in the same clone, on top of the first commit.
  const first = branch(run.branch)?.commitSha;
  expect(await startOffline(taskId)).toEqual(run);
  rmSync(join(run.folder, 'a.txt'));
  await projectGit.finishRun(ID, taskId);
  expect(host.git(REPO, 'rev-parse', `${run.branch}^`)).toBe(first);

  expect((await projectGit.branchAction(ID, run.branch, 'done')).message).toBe(`${run.branch} abgehakt.`);
  expect([existsSync(run.folder), projectGit.resume(ID, taskId)]).toEqual([false, null]);
  expect((await startOffline(taskId)).branch).toBe(`${run.branch}-2`);
  writeFiles(run.folder, { 'a.txt': 'set aside' });
  git(run.folder, 'stash', '-q');
  expect(await projectGit.finishRun(ID, taskId)).toContain('liegt aber noch ein Stash');
  git(run.folder, 'stash', 'drop', '-q');
  writeFiles(run.folder, { 'out/report.pdf': 'ignored', '__pycache__/a.pyc': 'ignored' });
  expect(await projectGit.finishRun(ID, taskId)).toMatch(/ kein Push\. Bleibt auf .*: out\/report\.pdf\.$/);
  rmSync(join(run.folder, 'out'), { recursive: true });
  expect(await projectGit.finishRun(ID, taskId)).toBe(
    `Keine Änderungen — Branch ${run.branch}-2 wurde nicht angelegt.`,
  );
  expect(host.git(REPO, 'branch', '--format=%(refname:short)')).toBe(`main\n${run.branch}`);
});

test('a week after its push, a clone keeps only the files of the cards, until the task goes on', async () => {
  const files = { 'a.txt': 'v1', '.gitignore': 'out/\n' };
  const { allow, startOffline, newTask, projectGit, branch, engine, clock } = await scene(files);
  const { store } = engine;
  await allow();
  host.push(REPO, { 'a.txt': 'v2' });
  const work = async () => {
    const taskId = newTask();
    const run = await startOffline(taskId);
    writeFiles(run.folder, { 'b.txt': 'by agent', 'out/report.pdf': 'ignored', 'out/build': 'ignored' });
    await projectGit.finishRun(ID, taskId);
    store.db.prepare("UPDATE tasks SET project_id = ?, status = 'done' WHERE id = ?").run(ID, taskId);
    return { taskId, ...run };
  };
  const [done, changed, branched, stashed] = [await work(), await work(), await work(), await work()];
  const card = { taskId: done.taskId, title: '', content: '', links: [] };
  const named = ['a.txt', 'out/report.pdf', '../../x'].map((path) => ({ name: path, path }));
  store.addMessage({
    chatId: store.taskChat(done.taskId)!,
    author: 'agent',
    card: { ...card, type: 'result', status: 'new', files: named },
  });
  writeFiles(changed.folder, { 'late.txt': 'after the push' });
  // The files of these clones are as they were pushed, but git has more in them.
  writeFiles(branched.folder, { 'idea.txt': 'another way' });
  git(branched.folder, 'switch', '-qc', 'idea');
  git(branched.folder, 'add', 'idea.txt');
  git(branched.folder, 'commit', '-qm', 'Idee');
  git(branched.folder, 'switch', '-q', branched.branch);
  writeFiles(stashed.folder, { 'a.txt': 'set aside' });
  git(stashed.folder, 'stash', '-q');
  const filesOf = ({ folder }: { folder: string }) => Object.keys(filesIn(folder, ['.git']));

  await emptyOldClones(projectGit);
  expect(filesOf(done)).toHaveLength(5);
  clock.now = new Date(clock.now.getTime() + 8 * 86_400_000);
  await emptyOldClones(projectGit);
  expect(filesOf(done)).toEqual(['a.txt', 'out/report.pdf']);
  expect(existsSync(join(done.folder, '.git'))).toBe(false);
  expect(filesOf(changed)).toContain('late.txt');
  expect(git(branched.folder, 'show', 'idea:idea.txt')).toBe('another way');
  expect(git(stashed.folder, 'stash', 'show', '-p')).toContain('+set aside');
  const started = shortTimeText(new Date(branch(done.branch)!.created));
  expect(projectGit.resume(ID, done.taskId)).toMatchObject({
    folder: done.folder,
    note: expect.stringContaining(`beim Stand von origin/main vom ${started}`),
  });

  // Ticking off a branch removes its clone. The daemon refuses that if a stash or another branch exists only there, but
  // not for commits on the ticked branch, whose files were pushed.
  git(changed.folder, 'add', 'b.txt');
  git(changed.folder, 'commit', '-qm', 'Von Hand');
  const tickOff = ({ branch: name }: { branch: string }, discard = false) =>
    projectGit.branchAction(ID, name, 'done', { discard }).then(({ message }) => message);
  for (const clone of [branched, stashed])
    await expect(tickOff(clone)).rejects.toThrow('noch ein Stash oder');
  expect(existsSync(stashed.folder)).toBe(true);
  expect([await tickOff(changed), await tickOff(stashed, true)]).toEqual([
    `${changed.branch} abgehakt.`,
    `${stashed.branch} abgehakt.`,
  ]);

  const pushed = host.git(REPO, 'rev-parse', done.branch);
  expect((await projectGit.branchAction(ID, done.branch, 'push')).message).toContain('(gepusht)');
  expect(host.git(REPO, 'rev-parse', done.branch)).toBe(pushed);

  expect(await startOffline(done.taskId)).toMatchObject({ branch: done.branch, folder: done.folder });
  expect(filesOf(done)).toEqual(['.gitignore', 'a.txt', 'b.txt', 'out/report.pdf']);
  expect(git(done.folder, 'status', '--porcelain', '--branch')).toBe(`## ${done.branch}`);
  writeFiles(done.folder, { 'b.txt': 'more' });
  await projectGit.finishRun(ID, done.taskId);
  expect(host.git(REPO, 'rev-parse', `${done.branch}^`)).toBe(pushed);
  expect(changes(done.branch)).toEqual([expect.stringMatching(/A\tb.txt$/)]);
  expect(branch(done.branch)?.emptied).toBeNull();
  await expect(tickOff(done)).rejects.toThrow('ignoriert: out/report.pdf — ');
});

test('a run works in the mirror unless the device was clean and origin has moved on', async () => {
  const { allow, projectGit, newTask, device, engine, app, busy } = await scene();
  const taskId = newTask();
  const prepare = () => prepareRun(projectGit, ID, taskId);
  await allow();
  const sync = () => engine.mirror.sync(ID);
  expect(await prepare()).toBeNull();
  host.push(REPO, { 'a.txt': 'v2' });

  await projectGit.change(ID, { offlineGit: false });
  expect(await prepare()).toBeNull();
  await projectGit.change(ID, { offlineGit: true });

  writeFiles(app, { 'a.txt': 'by person' });
  await sync();
  expect(await prepare()).toBeNull();
  git(app, 'commit', '-qam', 'Lokal');
  await sync();
  expect(await prepare()).toBeNull();
  git(app, 'reset', '-q', '--hard', 'HEAD^');
  await sync();

  device.closed = true;
  writeFiles(engine.projects.folder(engine.projects.mustProject(ID)), { 'a.txt': 'by agent' });
  await sync();
  expect(await prepare()).toBeNull();
  writeFiles(engine.projects.folder(engine.projects.mustProject(ID)), { 'a.txt': 'v1' });
  await sync();

  const other = newTask();
  engine.store.taskIdsInProject = () => [taskId, other];
  busy.add(taskId).add(other);
  expect(await prepare()).toBeNull();
  busy.delete(other);

  // The names come from the device.
  const status = engine.mirror.status(ID);
  const real = engine.mirror.status.bind(engine.mirror);
  for (const odd of [
    { head: '--all' },
    { upstream: null, branch: '--upload-pack=x' },
    { upstream: 'origin/a b' },
  ]) {
    engine.mirror.status = () => status && { ...status, git: status.git && { ...status.git, ...odd } };
    expect(await prepare()).toBeNull();
  }
  engine.mirror.status = real;
  renameSync(join(host.bin, 'ssh'), join(host.bin, 'away'));
  vi.stubEnv('PATH', `${host.bin}:/usr/bin:/bin`);
  writeFileSync(join(host.bin, 'ssh'), '#!/bin/sh\necho "kein Netz" >&2; exit 1\n', { mode: 0o755 });
  expect(await prepare()).toEqual({ error: expect.stringContaining('fetch: ') });
  renameSync(join(host.bin, 'away'), join(host.bin, 'ssh'));
  expect(await prepare()).toMatchObject({ base: 'main' });
});

test('after a refused push the commit is kept and pushed later, and the message contains no token', async () => {
  const { startOffline, newTask, projectGit, engine, home, branch, busy } = await scene(
    { 'a.txt': 'v1' },
    `${host.url}/${REPO}.git`,
  );
  const connection = { id: 'con_1', appId: 'github', userId: null, oauth: { signedIn: true } };
  engine.apps.connections = () => [connection as Connection];
  engine.apps.oauth.accessToken = async () => TOKEN;
  host.accounts.set(TOKEN, 'read');
  expect(await projectGit.check(ID)).toMatchObject({
    checkError: 'Dein GitHub-Konto darf in dieses Repo nicht pushen.',
    access: { using: 'github', keysUrl: `${host.url}/${REPO}/settings/keys/new` },
  });
  host.accounts.set(TOKEN, 'write');
  await projectGit.check(ID);
  await projectGit.change(ID, { offlineGit: true });
  host.push(REPO, { 'a.txt': 'v2' });

  const credentials = Buffer.from(`x-access-token:${TOKEN}`).toString('base64');
  const commandLines: string[] = [];
  host.onRequest = () => commandLines.push(execFileSync('ps', ['-ax', '-ww', '-o', 'args']).toString());
  const taskId = newTask();
  const { folder, branch: name } = await startOffline(taskId);
  expect(commandLines.join()).toContain(' fetch -q ');
  expect(commandLines.join()).not.toMatch(new RegExp(`${TOKEN}|${credentials}`));
  host.onRequest = null;
  writeFiles(folder, { 'a.txt': 'by agent' });
  host.refuse(`AUTHORIZATION: basic ${credentials} und ${TOKEN} und ${credentials} abgelehnt`);
  const sentence = await projectGit.finishRun(ID, taskId);
  expect(sentence).toMatch(
    new RegExp(`^Branch ${name} konnte nicht gepusht werden: push: .* Die Arbeit liegt auf`),
  );
  const stored = readFileSync(join(home, 'git.json'), 'utf8');
  for (const text of [sentence, stored]) expect(text).not.toMatch(new RegExp(`${TOKEN}|${credentials}`));

  const commit = branch(name)?.commitSha;
  await expect(projectGit.branchAction(ID, name, 'done')).rejects.toMatchObject({ status: 409 });
  await expect(projectGit.branchAction(ID, name, 'checkout')).rejects.toMatchObject({ status: 409 });
  busy.add(taskId);
  await expect(projectGit.branchAction(ID, name, 'push')).rejects.toThrow('Der Auftrag läuft gerade');
  busy.clear();
  host.refuse(null);
  const compare = `${host.url}/${REPO}/compare/main...${encodeURIComponent(name)}?expand=1`;
  expect(await projectGit.branchAction(ID, name, 'push')).toMatchObject({
    message: `MacBook ist offline — Ergebnis liegt auf Branch ${name} (gepusht). PR anlegen: ${compare}`,
    info: { branches: [{ name, compareUrl: compare, error: null }] },
  });
  expect(host.git(REPO, 'rev-parse', name)).toBe(commit);

  // If the files of a second run cannot be copied from the clone, the branch counts as not pushed.
  writeFiles(folder, { [`${'a/'.repeat(250)}x`]: 'too deep' });
  expect(await projectGit.finishRun(ID, taskId)).toContain('nicht sicher übernehmen');
  await expect(projectGit.branchAction(ID, name, 'done')).rejects.toThrow('würde die Arbeit verwerfen');
  expect((await projectGit.branchAction(ID, name, 'done', { discard: true })).message).toBe(
    `${name} verworfen.`,
  );
});

test('a task goes on under another branch name after somebody else has added a commit to its branch', async () => {
  const { allow, startOffline, newTask, projectGit, branch } = await scene();
  await allow();
  host.push(REPO, { 'a.txt': 'v2' });
  const taskId = newTask();
  const { folder, branch: name } = await startOffline(taskId);
  const work = (text: string) => {
    writeFiles(folder, { 'a.txt': text });
    git(folder, 'commit', '-qam', text);
    return projectGit.finishRun(ID, taskId);
  };
  await work('first');
  const first = branch(name)?.pushedSha;
  const theirs = host.git(REPO, 'commit-tree', `${name}^{tree}`, '-p', name, '-m', 'Review');
  host.git(REPO, 'update-ref', `refs/heads/${name}`, theirs);

  // The next run has changed nothing.
  expect(await projectGit.finishRun(ID, taskId)).toContain(`Branch ${name} (gepusht).`);
  expect(projectGit.openBranches(ID)).toMatchObject([{ name, error: null }]);

  const next = `${name}-2`;
  expect(await work('second')).toContain(
    `Branch ${next} (gepusht), weil auf ${name} inzwischen andere Commits`,
  );
  expect(host.git(REPO, 'rev-parse', name, `${next}^`)).toBe(`${theirs}\n${first}`);
  expect(projectGit.openBranches(ID)).toMatchObject([
    { name, commitSha: first, error: null },
    { name: next, error: null },
  ]);
  expect(await work('third')).toContain(`Branch ${next} (gepusht).`);
  await projectGit.branchAction(ID, name, 'done');
  expect(existsSync(folder)).toBe(true);
  await projectGit.branchAction(ID, next, 'done');
  expect(existsSync(folder)).toBe(false);
});

test('an agent that replaces or deletes its clone cannot reach other files or lose earlier work', async () => {
  const { allow, startOffline, newTask, projectGit, engine, branch } = await scene();
  await allow();
  host.push(REPO, { 'a.txt': 'v2' });
  const taskId = newTask();
  const { folder, branch: name } = await startOffline(taskId);
  writeFiles(folder, { 'a.txt': 'first' });
  await projectGit.finishRun(ID, taskId);
  const commit = branch(name)?.commitSha;

  rmSync(folder, { recursive: true });
  symlinkSync(engine.projects.dataDir, folder);
  expect(projectGit.resume(ID, taskId)).toBeNull();
  expect(await projectGit.finishRun(ID, taskId)).toMatch(/durch einen Link ersetzt — nichts übernommen\.$/);
  // The branch was pushed, but not what the second run has done.
  expect(branch(name)).toMatchObject({ commitSha: commit, pushed: null });
  await expect(projectGit.branchAction(ID, name, 'done')).rejects.toMatchObject({ status: 409 });
  const pushAgain = async () => {
    host.git(REPO, 'branch', '-D', name);
    await projectGit.branchAction(ID, name, 'push');
    expect(host.git(REPO, 'rev-parse', name)).toBe(commit);
  };
  await pushAgain();
  rmSync(folder);
  writeFileSync(folder, 'no clone');
  await pushAgain();

  // The next run gets a clone of its own, and the earlier branch can still be delivered and ticked off.
  const next = await startOffline(taskId);
  expect(next.branch).toBe(`${name}-2`);
  expect(existsSync(join(engine.projects.dataDir, 'device-projects'))).toBe(true);
  writeFiles(next.folder, { 'b.txt': 'second' });
  await pushAgain();
  await projectGit.branchAction(ID, name, 'done');
  expect(projectGit.resume(ID, taskId)?.branch).toBe(next.branch);
  await projectGit.finishRun(ID, taskId);
  expect(changes(next.branch)).toEqual([expect.stringContaining('A\tb.txt')]);
});

test('a branch that the person has checked out becomes the base, and no fetch undoes the daemon’s commit', async () => {
  const { allow, startOffline, newTask, projectGit, device, app, engine, branch } = await scene();
  await allow();
  host.push(REPO, { 'a.txt': 'v2' });
  const first = newTask();
  const { folder, branch: name } = await startOffline(first);
  writeFiles(folder, { 'a.txt': 'first' });
  await projectGit.finishRun(ID, first);

  device.closed = false;
  writeFiles(app, { 'a.txt': 'open change' });
  await expect(projectGit.branchAction(ID, name, 'checkout')).rejects.toMatchObject({
    status: 409,
    message: 'Am Mac nicht ausgecheckt: offene Änderungen — erst committen oder stashen',
  });
  git(app, 'checkout', '-q', '.');
  git(app, 'remote', 'set-url', 'origin', `git@git.example.test:${REPO}.git`);
  expect((await projectGit.branchAction(ID, name, 'checkout')).message).toBe(
    `${name} ist am Mac ausgecheckt.`,
  );
  expect(git(app, 'branch', '--show-current')).toBe(name);
  await engine.mirror.sync(ID);
  expect(projectGit.info(ID).branch).toBe(name);

  writeFiles(folder, { 'a.txt': 'second' });
  host.refuse('später');
  expect(await projectGit.finishRun(ID, first)).toContain('konnte nicht gepusht werden');
  const commit = branch(name)?.commitSha;
  expect(await prepareRun(projectGit, ID, newTask())).toBeNull();
  host.refuse(null);
  // The device is back.
  expect((await projectGit.branchAction(ID, name, 'push')).message).toMatch(/^Ergebnis liegt auf Branch/);
  expect(host.git(REPO, 'rev-parse', name)).toBe(commit);
});

test('offline work can be switched on only after a successful check of the current remote and access', async () => {
  const { allow, projectGit, engine, home } = await scene();
  const switchOn = () => projectGit.change(ID, { offlineGit: true });
  expect(projectGit.info(ID)).toMatchObject({
    remotePinned: false,
    repo: REPO,
    branch: 'main',
    offlineGit: false,
  });
  await expect(switchOn()).rejects.toMatchObject({ status: 409 });
  expect(await projectGit.check(ID)).toMatchObject({
    checkError: 'Kein Zugang eingerichtet',
    remotePinned: true,
  });

  await projectGit.createDeployKey(ID);
  expect((await projectGit.check(ID)).checkError).toBe(
    'Zugriff verweigert — Deploy-Key beim Repo eintragen (mit Schreibrecht).',
  );
  await allow();

  host.push(REPO, {});
  host.git(REPO, 'branch', 'rel/dev', 'main');
  await projectGit.change(ID, { branch: 'dev' });
  expect(await projectGit.check(ID)).toMatchObject({
    checkError: 'Branch „dev“ gibt es auf origin nicht.',
    offlineGit: false,
  });
  await projectGit.change(ID, { branch: '' });
  await projectGit.check(ID);
  await switchOn();

  const remote = 'https://jonas:geheim@git.example.test/firma/anders.git';
  await expect(projectGit.change(ID, { remote: 'file:///etc', branch: 'x' })).rejects.toThrow(
    'Remote nicht erkannt',
  );
  expect(projectGit.info(ID)).toMatchObject({ branch: 'main', offlineGit: true });
  expect(await projectGit.change(ID, { remote })).toMatchObject({
    offlineGit: false,
    checkedAt: null,
    host: 'git.example.test',
  });
  await expect(switchOn()).rejects.toMatchObject({ status: 409 });
  expect(readFileSync(join(home, 'git.json'), 'utf8')).not.toContain('geheim');

  testProject(engine.store, 'prj_c');
  expect(() => projectGit.info('prj_c')).toThrow('Git-Zugang gibt es nur für Projekte');
});
