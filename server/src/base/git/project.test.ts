import { execFile, execFileSync, fork } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { Git } from './index.ts';

const BROKEN = /^Das Git-Repo des Projekts lässt sich nicht lesen: „.git“/;

/** Creates a data folder with one project, as the daemon and a container see it. */
function project() {
  const data = mkdtempSync(join(tmpdir(), 'norv-project-'));
  onTestFinished(() => rmSync(data, { recursive: true, force: true }));
  const root = join(data, 'projects/buch');
  mkdirSync(root, { recursive: true });
  const git = Git.open(root, { strictConfig: true, gitFolder: join(data, 'project-git/buch') });
  if (!git) throw new Error('git fehlt');
  return {
    data,
    root,
    git,
    write(files: Record<string, string>) {
      for (const [name, text] of Object.entries(files)) {
        mkdirSync(dirname(join(root, name)), { recursive: true });
        writeFileSync(join(root, name), text);
      }
    },
    /** Runs git in the project as an agent does. */
    agent: (...args: string[]) =>
      execFileSync('git', ['-c', 'user.name=Ida', '-c', 'user.email=ida@x', ...args], {
        cwd: root,
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'pipe'],
      }),
  };
}

test("the container sees the daemon's commits, and the daemon continues from those made there", async () => {
  const { git, write, agent, root } = project();
  write({ 'a.txt': '1', 'sub/b.txt': '1', '.gitignore': 'weg/\n', 'weg/x': '1', run: '#!' });
  execFileSync('chmod', ['+x', join(root, 'run')]);
  symlinkSync('/etc/passwd', join(root, 'link'));
  expect((await git.changed()).sort()).toEqual(['.gitignore', 'a.txt', 'link', 'run', 'sub/b.txt']);
  const first = await git.commit('human', 'Anfang');
  expect(agent('status', '--porcelain')).toBe('');
  expect(agent('log', '--format=%H %an %s')).toBe(`${first} Mensch Anfang\n`);
  expect(agent('ls-files', '--stage')).toMatch(/120000 .*\tlink\n100755 .*\trun\n/);

  write({ 'a.txt': '2' });
  agent('commit', '-qam', 'Von Ida');
  const theirs = agent('rev-parse', 'HEAD').trim();
  rmSync(join(root, 'sub/b.txt'));
  write({ 'sub/c.txt': '1' });
  const second = await git.commit('Ida', 'Weiter');
  expect(agent('log', '--format=%H', '--name-status', '--no-renames')).toBe(
    `${second}\n\nD\tsub/b.txt\nA\tsub/c.txt\n${theirs}\n\nM\ta.txt\n${first}\n\nA\t.gitignore\nA\ta.txt\nA\tlink\nA\trun\nA\tsub/b.txt\n`,
  );
  expect(agent('status', '--porcelain')).toBe('');
  expect(agent('fsck', '--strict')).toBe('');
  expect(await git.commit('Ida', 'Nichts')).toBeNull();
  expect(await git.log(['sub'])).toMatchObject([
    { hash: second, author: 'Ida' },
    { hash: first, human: true },
  ]);
  expect(await git.show(theirs, ['.'])).toContain('+2');
  expect(await git.existsIn(second ?? '', 'sub/b.txt')).toBe(false);
  expect(existsSync(join(root, '.git/norvd-index'))).toBe(false);
});

test('the daemon can continue after any git command of an agent', async () => {
  const { git, write, agent, root, data } = project();
  write({ 'a.txt': '1', 'weg.txt': '1' });
  await git.commit('Ida', 'Anfang');
  agent('gc', '-q', '--prune=now');
  write({ 'b.txt': '1' });
  const packed = await git.commit('Ida', 'Nach dem Packen');
  expect(agent('log', '--format=%s')).toBe('Nach dem Packen\nAnfang\n');

  // Switch to another branch, then to none, and leave a commit that exists only in a pack.
  agent('checkout', '-q', '-b', 'neu/zweig');
  agent('commit', '-q', '--allow-empty', '-m', 'Leer');
  agent('gc', '-q', '--prune=now');
  write({ 'c.txt': '1' });
  await git.commit('Ida', 'Im Zweig');
  expect(agent('rev-parse', 'main').trim()).toBe(packed);
  agent('checkout', '-q', '--detach');
  write({ 'd.txt': '1' });
  const detached = await git.commit('Ida', 'Ohne Zweig');
  expect(agent('rev-parse', 'HEAD').trim()).toBe(detached);
  expect(agent('log', '--format=%s', 'neu/zweig')).toBe('Im Zweig\nLeer\nNach dem Packen\nAnfang\n');
  expect(agent('status', '--porcelain')).toBe('');
  expect(agent('fsck', '--strict')).toBe('');

  // The private copy may be damaged, or the whole repository deleted.
  writeFileSync(join(data, 'project-git/buch/index'), 'kaputt');
  write({ 'e.txt': '1' });
  expect(await git.commit('Ida', 'Trotzdem')).not.toBeNull();
  expect(agent('rev-list', '--count', 'HEAD')).toBe('6\n');
  expect(agent('status', '--porcelain')).toBe('');
  rmSync(join(root, '.git'), { recursive: true });
  expect(await git.log(['.'])).toEqual([]);
  expect(await git.commit('Ida', 'Neuer Anfang')).not.toBeNull();
  expect(agent('log', '--format=%s')).toBe('Neuer Anfang\n');
});

test('a commit of some files leaves others and unfinished work alone', async () => {
  const { git, write, agent } = project();
  write({ 'PROJECT.md': '1', 'a.txt': '1', '*': '1', 'Büro/ä.txt': '1' });
  await git.commit('Ida', 'Anfang');
  write({ 'PROJECT.md': '2', 'a.txt': '2', '*': '2', 'neu.txt': '1' });
  agent('add', '-A');
  write({ 'a.txt': '3' });
  const hash = await git.commit('human', 'Nur das Briefing', ['PROJECT.md']);
  expect(agent('status', '--porcelain')).toBe('M  *\nMM a.txt\nA  neu.txt\n');
  expect(agent('show', ':a.txt')).toBe('2');
  expect(await git.log(['.'], 1)).toMatchObject([{ hash, author: 'Mensch', files: ['PROJECT.md'] }]);
  expect((await git.changed()).sort()).toEqual(['*', 'a.txt', 'neu.txt']);
  await git.commit('human', 'Der Stern', ['*']);
  expect((await git.log(['.'], 1))[0]?.files).toEqual(['*']);
  write({ 'Büro/ä.txt': '2' });
  await git.commit('human', 'Das Büro', ['Büro']);
  expect((await git.log(['Büro'], 1))[0]).toMatchObject({ message: 'Das Büro', files: ['Büro/ä.txt'] });
  expect(await git.commit('human', 'Nichts', ['fehlt.txt'])).toBeNull();
  expect(await git.commit('human', 'Nichts', [])).toBeNull();
});

type Project = ReturnType<typeof project>;

/** Creates a project whose branches `main` and `side` have both changed `a.txt`. */
function diverged(): Project {
  const world = project();
  const { write, agent } = world;
  const commit = (files: Record<string, string>) => {
    write(files);
    agent('add', '-Af');
    agent('commit', '-qm', 'Stand');
  };
  agent('init', '-q', '-b', 'main');
  commit({ '.gitignore': '*.log\n', 'a.txt': '0', 'b.txt': '0', 'alt.log': '0' });
  agent('checkout', '-qb', 'side');
  commit({ 'a.txt': 'side', 'side.log': '1' });
  agent('checkout', '-q', 'main');
  commit({ 'a.txt': 'main' });
  return world;
}

function conflict({ agent }: Project, ...args: string[]): void {
  expect(() => agent(...args)).toThrow();
  expect(agent('ls-files', '--unmerged')).toContain('a.txt');
}

test.each<[string, (world: Project) => void]>([
  [
    'a mended conflict and a forced add',
    (world) => {
      conflict(world, 'merge', 'side');
      world.write({ 'a.txt': 'beide', 'neu.log': '1', 'nicht.log': '1' });
      world.agent('add', '-f', 'neu.log');
    },
  ],
  ['a merge that changes no file', ({ agent }) => agent('merge', '--no-commit', '-s', 'ours', 'side')],
  [
    'a merge without fast-forward',
    ({ agent }) => {
      agent('reset', '--hard', 'HEAD~');
      agent('merge', '--no-ff', '--no-commit', 'side');
    },
  ],
  [
    'a conflict with a deleted file',
    (world) => {
      world.agent('rm', 'a.txt');
      world.agent('commit', '-m', 'Weg');
      conflict(world, 'merge', 'side');
    },
  ],
  [
    'a cherry-pick with a mended conflict',
    (world) => {
      conflict(world, 'cherry-pick', 'main..side');
      world.write({ 'a.txt': 'beide' });
    },
  ],
  [
    'files taken out of the index, and staged ones that changed again',
    ({ agent, write, root }) => {
      agent('rm', '--cached', 'alt.log', 'b.txt');
      write({ 'weg.log': '1', 'neu.log': '1', 'bald.log': '1' });
      agent('add', '-f', 'weg.log', 'neu.log');
      agent('add', '-fN', 'bald.log');
      rmSync(join(root, 'weg.log'));
      write({ 'neu.log': '2' });
    },
  ],
  [
    'a forced add before the first commit',
    ({ agent, root }) => {
      rmSync(join(root, '.git'), { recursive: true });
      agent('init', '-q', '-b', 'main');
      agent('add', '-f', 'alt.log');
    },
  ],
])("after %s, the commit is the same as git's own", async (_, begin) => {
  const world = diverged();
  const { git, agent, root, data } = world;
  begin(world);
  const twin = join(data, 'twin');
  cpSync(root, twin, { recursive: true });
  agent('-C', twin, 'add', '-A');
  agent('-C', twin, 'commit', '-qm', 'Fertig');

  expect(await git.commit('Ida', 'Fertig')).toBe(agent('rev-parse', 'HEAD').trim());
  for (const args of [['log', '-1', '--format=%T %P'], ['ls-files', '--stage'], ['status']]) {
    expect(agent(...args)).toBe(agent('-C', twin, ...args));
  }
  agent('fsck', '--strict');
  expect(await git.commit('Ida', 'Nichts')).toBeNull();
});

test.each(['merge', 'rebase', 'cherry-pick'])(
  'no commit contains the markers of an open %s',
  async (command) => {
    const world = diverged();
    const { git, agent, write, root } = world;
    const before = agent('log', '--all', '--format=%H');
    conflict(world, command, 'side');
    write({ 'neu.txt': '1' });
    await expect(git.commit('Ida', 'Fertig')).rejects.toThrow('Konflikt in Git offen');
    expect(agent('log', '--all', '--format=%H')).toBe(before);
    agent(command, '--abort');
    expect(readFileSync(join(root, 'neu.txt'), 'utf8')).toBe('1');
    expect(await git.commit('Ida', 'Fertig')).toBe(agent('rev-parse', 'main').trim());
  },
);

test('a commit of one file is refused during a merge, and keeps other conflicts', async () => {
  const world = diverged();
  const { git, agent, write } = world;
  conflict(world, 'merge', 'side');
  write({ 'PROJECT.md': '1' });
  await expect(git.commit('human', 'Briefing', ['PROJECT.md'])).rejects.toThrow(
    'Merge oder Cherry-Pick offen',
  );
  agent('merge', '--quit');
  const conflicts = agent('ls-files', '--unmerged');
  await git.commit('human', 'Briefing', ['PROJECT.md']);
  expect(agent('status', '--porcelain')).toBe('UU a.txt\nA  side.log\n');
  expect(agent('ls-files', '--unmerged')).toBe(conflicts);
});

test('a staged change that was undone in the file is not committed, and disappears from the index', async () => {
  const { git, agent, write } = diverged();
  write({ 'b.txt': '1' });
  agent('add', 'b.txt');
  write({ 'b.txt': '0' });
  expect(await git.commit('Ida', 'Nichts')).toBeNull();
  expect(agent('status', '--porcelain')).toBe('');
});

test('a forged index brings no file of the host into a commit', async () => {
  const { git, agent, write, root, data } = diverged();
  writeFileSync(join(data, 'projects/geheim'), 'gehört dem Rechner');
  write({ 'xx/geheim': '1', 'link/geheim': '1', 'neu.log': '1' });
  agent('add', '-f', 'xx', 'link', 'neu.log');
  for (const name of ['xx', 'link']) rmSync(join(root, name), { recursive: true });
  symlinkSync('..', join(root, 'link'));
  const entries = readFileSync(join(root, '.git/index')).subarray(0, -20);
  entries.write('..', entries.indexOf('xx/geheim'));
  writeFileSync(
    join(root, '.git/index'),
    Buffer.concat([entries, createHash('sha1').update(entries).digest()]),
  );
  await git.commit('Ida', 'Gefälscht');
  expect(agent('show', '--format=', '--name-only')).toBe('link\nneu.log\n');
});

test.each<[string, string, (path: string, moved: string) => void]>([
  ['a link', '.git', (path, moved) => symlinkSync(moved, path)],
  ['a file', '.git', (path, moved) => writeFileSync(path, `gitdir: ${moved}\n`)],
  ['a link', '.git/objects', (path, moved) => symlinkSync(moved, path)],
  ['an empty folder', '.git/objects', (path) => mkdirSync(path)],
])('%s in place of %s is refused with an explanation', async (_, name, replace) => {
  const { git, root, data } = diverged();
  renameSync(join(root, name), join(data, 'moved'));
  replace(join(root, name), join(data, 'moved'));
  await expect(git.commit('Ida', 'Zwei')).rejects.toThrow(BROKEN);
  await expect(git.changed()).rejects.toThrow(BROKEN);
  await expect(git.show('abcdef0', ['.'])).rejects.toThrow(BROKEN);
  expect(await git.log(['.'])).toEqual([]);
});

test('files with any name are committed, according to the rules in `.gitattributes`', async () => {
  const { git, write, agent, root } = project();
  const umlaut = Buffer.concat([Buffer.from(`${root}/gr`), Buffer.from([0xf6]), Buffer.from('sse.txt')]);
  writeFileSync(umlaut, '1');
  write({
    'zeile\n2': '1',
    '.gitattributes': '*.txt text\n',
    'dos.txt': 'a\r\nb\r\n',
    ':weg': '1',
    '.gitignore': '/:weg\n',
  });
  await git.commit('Ida', 'Anfang');
  expect(agent('status', '--porcelain')).toBe('');
  expect(agent('ls-files', '-z').split('\0')).toHaveLength(6);
  expect(agent('cat-file', 'blob', 'HEAD:dos.txt')).toBe('a\nb\n');
  expect(await git.excluded([':weg', 'dos.txt'])).toEqual([':weg']);
  expect(await git.ignored('.')).toEqual([':weg']);
  rmSync(umlaut);
  await git.commit('Ida', 'Weg');
  expect(agent('status', '--porcelain')).toBe('');
});

test('settings and nested repositories that could start programs are refused until they are gone', async () => {
  const { git, write, agent, root } = project();
  write({ 'a.txt': '1' });
  await git.commit('Ida', 'Anfang');
  agent('config', 'core.editor', 'touch x');
  agent('config', 'include.path', '/etc/gitconfig');
  agent('config', 'url.https://ida:token@host/.insteadOf', 'x');
  write({ 'a.txt': '2' });
  const refusal = await git.commit('Ida', 'Zwei').catch((error) => error);
  expect(refusal).toMatchObject({
    name: 'GitConfigRefused',
    keys: ['core.editor', 'include.path', 'url.https://ida:token@host/.insteadof'],
  });
  await expect(git.log(['.'])).rejects.toMatchObject({ hash: refusal.hash });
  agent('config', '--unset', 'include.path');
  await expect(git.existsIn('abcdef0', 'a')).rejects.not.toMatchObject({ hash: refusal.hash });
  agent('config', '--unset', 'core.editor');
  agent('config', '--remove-section', 'url.https://ida:token@host/');

  write({ '.gitmodules': '' });
  await expect(git.changed()).rejects.toMatchObject({ keys: ['submodule: .gitmodules'] });
  rmSync(join(root, '.gitmodules'));

  agent('init', '-q', 'lib');
  writeFileSync(join(root, 'lib/b'), '1');
  await expect(git.commit('Ida', 'Zwei')).rejects.toMatchObject({ keys: ['submodule: lib'] });
  agent('-C', 'lib', 'add', 'b');
  agent('-C', 'lib', 'commit', '-qm', 'b');
  agent('add', 'lib');
  await expect(git.commit('Ida', 'Zwei')).rejects.toMatchObject({ keys: ['submodule: lib'] });
  agent('commit', '-qm', 'Mit lib');
  rmSync(join(root, 'lib/.git'), { recursive: true });
  await expect(git.commit('Ida', 'Zwei')).rejects.toMatchObject({ keys: ['submodule: lib'] });
  agent('rm', '-q', '--cached', 'lib');
  expect(await git.commit('Ida', 'Zwei')).not.toBeNull();
  expect(agent('status', '--porcelain')).toBe('');
});

test.each(['.gitignore', 'sub/.gitattributes'])(
  'a pipe in place of %s keeps nobody waiting',
  async (name) => {
    const { git, write, root } = project();
    write({ 'a.txt': '1', 'sub/b.txt': '1' });
    const hash = (await git.commit('Ida', 'Anfang')) ?? '';
    execFileSync('mkfifo', [join(root, name), join(root, '.mailmap')]);
    for (const ask of [
      () => git.commit('Ida', 'Zwei'),
      () => git.ignored('.'),
      () => git.show(hash, ['.']),
    ]) {
      await expect(ask()).rejects.toThrow(`„${name}“ ist keine gewöhnliche Datei`);
    }
    expect(await git.log(['.'])).toHaveLength(1);
  },
);

test.each([
  ['HEAD', '--exec=touch x\n'],
  ['HEAD', 'ref: refs/heads/../../../../host\n'],
  ['HEAD', 'ref: refs/heads/.invalid\n'],
  ['refs/heads/main', '--output=x\n'],
  ['packed-refs', '--output=x refs/heads/main\n'],
  ['config', '[kaputt'],
])('with a damaged %s there is no history, and nothing is committed: %j', async (name, text) => {
  const { git, write, root, data } = project();
  write({ 'a.txt': '1' });
  await git.commit('Ida', 'Anfang');
  if (name === 'packed-refs') rmSync(join(root, '.git/refs/heads/main'));
  writeFileSync(join(root, '.git', name), text);
  write({ 'a.txt': '2' });
  await expect(git.commit('Ida', 'Zwei')).rejects.toThrow(BROKEN);
  expect(await git.log(['.'])).toEqual([]);
  expect(readdirSync(data).sort()).toEqual(['project-git', 'projects']);
});

test('simultaneous commits of agents and of the daemon are all kept', async () => {
  const { git, write, agent, root } = project();
  write({ start: '1' });
  await git.commit('Ida', 'Anfang');
  const messages = ['0', '1', '2', '3', '4', '5'];
  async function commitAsAgent(): Promise<void> {
    const identity = ['-c', 'user.name=Ida', '-c', 'user.email=ida@x'];
    for (const message of messages) {
      const args = [...identity, 'commit', '-q', '--allow-empty', '-m', `Agent ${message}`];
      const attempt = () =>
        promisify(execFile)('git', args, { cwd: root }).then(
          () => true,
          () => false,
        );
      // Git fails at once if something is locked, so try again.
      for (let i = 0; i < 100 && !(await attempt()); i++);
    }
  }
  async function commitAsDaemon(): Promise<void> {
    for (const message of messages) {
      write({ [message]: '1' });
      await git.commit('Ida', `Norvd ${message}`);
    }
  }
  await Promise.all([commitAsDaemon(), commitAsAgent()]);
  const history = agent('log', '--format=%s').split('\n');
  expect(history.filter((message) => message.startsWith('Norvd'))).toHaveLength(messages.length);
  expect(history.filter((message) => message.startsWith('Agent'))).toHaveLength(messages.length);
  expect(agent('ls-files').split('\n')).toHaveLength(messages.length + 2);
  expect(agent('status', '--porcelain')).toBe('');
});

/** The number of commits. Set NORV_GIT_COMMITS=200 for a thorough run. */
const COMMITS = Number(process.env.NORV_GIT_COMMITS ?? 12);

test('no link or filter of a container reaches the host', { timeout: COMMITS * 5_000 }, async () => {
  const { git, write, agent, root, data } = project();
  const host = join(data, 'host');
  const marker = join(data, 'ran');
  const SECRET = 'gehört dem Rechner';
  mkdirSync(host);
  writeFileSync(join(host, 'marked'), SECRET);
  symlinkSync(host, join(root, 'link'));
  write({ '.gitattributes': '* filter=evil\n', 'a.txt': '0', 'sub/marked': '0', 'sub/b.txt': '0' });
  expect(await git.commit('Ida', 'Anfang')).not.toBeNull();
  mkdirSync(join(root, '.git/logs'), { recursive: true });
  for (const name of ['COMMIT_EDITMSG', 'logs/HEAD', 'index']) {
    rmSync(join(root, '.git', name), { force: true });
    symlinkSync(join(host, 'marked'), join(root, '.git', name));
  }

  const attacker = fork(join(import.meta.dirname, '../../../../test/fakes/git-attacker.mjs'), [
    root,
    host,
    marker,
  ]);
  await once(attacker, 'message');
  let done = 0;
  const refusals = new Set<string>();
  try {
    for (let i = 0; done < COMMITS && i < 50 * COMMITS; i++) {
      write({ [`new-${i}.txt`]: `${i}` });
      try {
        if (await git.commit('Ida', `Commit ${i}`)) done++;
      } catch (error) {
        refusals.add(String(error));
      }
    }
  } finally {
    attacker.disconnect();
    await once(attacker, 'exit');
  }
  expect([...refusals]).toEqual([
    'GitConfigRefused: Git-Einstellungen nicht erlaubt: filter.evil.clean, filter.evil.process',
  ]);
  expect(readFileSync(join(host, 'marked'), 'utf8')).toBe(SECRET);
  expect(readdirSync(host)).toEqual(['marked']);
  expect(existsSync(marker)).toBe(false);
  const env = { ...process.env, GIT_CONFIG_COUNT: '0' };
  const objects = execFileSync('git', ['cat-file', '--batch-all-objects', '--batch'], {
    cwd: root,
    env,
    maxBuffer: 1024 ** 3,
  });
  expect(objects.includes(SECRET)).toBe(false);
  expect(objects.includes('Anfang')).toBe(true);
  expect(Number(agent('rev-list', '--count', 'HEAD'))).toBeGreaterThan(COMMITS);
});

test('many versions of a table take little room in both repositories, while agents commit there', async () => {
  const { git, write, agent, data, root } = project();
  const rows = randomBytes(6_000_000).toString('hex').match(/.{60}/g) ?? [];
  const looseIn = (folder: string) =>
    // The daemon's git creates the empty tree only for comparisons.
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) =>
      /^..\/(?!825dc6).{38}$/.test(name),
    );
  const stored = [join(root, '.git/objects'), join(data, 'project-git/buch/objects')] as const;
  const commits = 10;
  for (let version = 1; version <= commits; version++) {
    rows[version * 100] = `changed in version ${version}`;
    write({ 'table.csv': rows.join('\n') });
    if (version % 5 === 0) agent('commit', '-qam', `Von Ida ${version}`);
    else await git.commit('human', `Stand ${version}`);
    if (version === 3) expect(await git.pack(() => false)).toBe(false);
  }
  await git.log(['.']);
  expect(looseIn(stored[0]).length).toBeGreaterThan(commits * 3 - 1);
  const single = looseIn(stored[0]);
  const [kept = ''] = single;
  const content = readFileSync(join(stored[0], kept));
  // A backup has begun meanwhile.
  expect(await git.pack(() => true)).toBe(false);
  expect(looseIn(stored[0])).toEqual(single);
  expect(await git.pack(() => false)).toBe(false);
  for (const folder of stored) expect(looseIn(folder)).toEqual([]);
  const bytes = Number(
    execFileSync('du', ['-sb', ...stored, '-c'], { encoding: 'utf8' }).match(/(\d+)\ttotal/)?.[1],
  );
  expect(bytes).toBeLessThan(20_000_000);

  // An agent's commit brings only its own objects, and none that are packed here.
  writeFileSync(join(stored[0], kept), content);
  write({ 'note.txt': 'new' });
  agent('add', '.');
  agent('commit', '-qm', 'Notiz');
  expect((await git.log(['.'], 99)).length).toBe(commits + 1);
  expect(looseIn(stored[1])).toHaveLength(3);
  expect(agent('fsck', '--full', '--strict')).toBe('');
  execFileSync('git', ['fsck', '--full', '--strict'], {
    env: { ...process.env, GIT_DIR: join(stored[1], '..') },
  });
  expect(agent('cat-file', '-t', `HEAD~${commits}:table.csv`)).toBe('blob\n');
}, 180_000);
