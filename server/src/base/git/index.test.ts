import { execFileSync } from 'node:child_process';
import {
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { patchHeader } from '#services/config/agent-file.ts';
import { met } from '../../../../test/programs.ts';
import { GITIGNORE, Git, gitConfigWarning, maskedGitKey } from './index.ts';

function folder(files: Record<string, string> = {}): string {
  const root = mkdtempSync(join(tmpdir(), 'norv-git-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  write(root, files);
  return root;
}

function write(root: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), text);
  }
}

function opened(root: string): Git {
  const git = Git.open(root);
  if (!git) throw new Error('git fehlt');
  return git;
}

test('only configuration is versioned, with the author of each change', () => {
  const root = folder({
    '.gitignore': GITIGNORE,
    'NORV.md': 'a',
    'norv.db': 'x',
    'secrets.env': 'x',
    'agents/ida/AGENT.md': 'a',
    'agents/ida/skills/mail/SKILL.md': 'a',
    'agents/ida/skills/mail/master.key': 'x',
    'agents/ida/work.txt': 'x',
    'memory/facts.jsonl': 'a',
    'memory/index.db': 'x',
  });
  const git = opened(root);
  expect(git.changed()).toHaveLength(5);
  const first = git.commit('norv', 'Anfang');
  expect(git.commit('norv', 'Nichts')).toBeNull();

  write(root, { 'NORV.md': 'b' });
  git.commit('human', 'Von Hand');
  write(root, { 'NORV.md': 'c', 'MEMORY.md': 'c' });
  const last = git.commit('Änne: Büro', 'Von ihr');
  expect(git.log(['NORV.md'])).toMatchObject([
    { hash: last, author: 'Änne: Büro', human: false, message: 'Von ihr', files: ['NORV.md'] },
    { author: 'Mensch', human: true, message: 'Von Hand' },
    { hash: first, author: 'Norvd', human: false, message: 'Anfang' },
  ]);
  expect(git.run(['log', '-1', '--format=%ae %cn'])).toBe('-nne-b-ro@agents.norv.invalid Norvd\n');
  expect(git.show(last ?? '', ['NORV.md'])).toContain('-b\n\\ No newline at end of file\n+c');
});

test('changing the effort of a hand-written agent file changes one line', () => {
  const file = 'agents/ida/AGENT.md';
  const text =
    '---\n# Buchhaltung\nmodel:  opus\nconnectors: [ Gmail,Drive ]\neffort: low # reicht\nname: Ida\nrole: Zahlen\n---\n\nHallo\n';
  const root = folder({ [file]: text });
  const git = opened(root);
  git.commit('norv', 'Anfang');
  write(root, { [file]: patchHeader(text, { effort: 'high' }) });
  expect(git.run(['diff', '--numstat'])).toBe(`1\t1\t${file}\n`);
});

test('a commit of some files does not include others, even staged ones', () => {
  const root = folder({ a: '1', b: '1', ':c*': '1', c2: '1' });
  const git = opened(root);
  git.run(['add', 'b']);
  git.commit('human', 'a', ['a', ':c*']);
  expect(git.log(['.'])[0]?.files).toEqual([':c*', 'a']);
  expect(git.changed().sort()).toEqual(['b', 'c2']);
  expect(git.commit('human', 'a', ['a'])).toBeNull();
  expect(git.commit('human', 'nichts', [])).toBeNull();
});

test("neither the person's nor the folder's git settings can start a program", () => {
  const marker = join(folder(), 'ran');
  const home = folder({
    '.gitconfig': `[core]\n\thooksPath = ${tmpdir()}\n[commit]\n\tgpgsign = true\n[gpg]\n\tprogram = touch ${marker}\n`,
    '.config/git/ignore': '*.md\n',
  });
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', join(home, '.config'));
  vi.stubEnv('GIT_DIR', '/nirgends');
  vi.stubEnv('GIT_CONFIG_PARAMETERS', "'alias.status=!touch'");
  onTestFinished(() => void vi.unstubAllEnvs());

  const root = folder({ 'a.md': '1', '.gitattributes': '* filter=evil\n' });
  opened(root);
  const evil = ['clean', 'smudge', 'process'].map((name) => `\t${name} = touch ${marker}; cat\n`).join('');
  writeFileSync(
    join(root, '.git/config'),
    `[core]\n\tbare = false\n\tworktree = /etc\n[filter "evil"]\n\trequired\n${evil}`,
  );
  write(root, { '.git/hooks/post-commit': `#!/bin/sh\ntouch ${marker}\n` });
  execFileSync('chmod', ['+x', join(root, '.git/hooks/post-commit')]);
  const git = opened(root);
  const first = git.commit('norv', 'Anfang') ?? '';
  write(root, { 'a.md': '2' });
  git.run(['checkout', first, '--', 'a.md']);
  expect(readFileSync(join(root, 'a.md'), 'utf8')).toBe('1');
  expect(git.changed()).toEqual([]);
  expect(existsSync(marker)).toBe(false);
});

test('a missing object is not fetched', async () => {
  const marker = join(folder(), 'ran');
  const root = folder({ a: '1' });
  const hash = opened(root).commit('norv', 'Anfang') ?? '';
  rmSync(join(root, '.git/objects', hash.slice(0, 2), hash.slice(2)));
  const remote = `[remote "origin"]\n\turl = ssh://x/y\n\tpromisor = true\n\tpartialclonefilter = blob:none\n`;
  const core = `[core]\n\trepositoryformatversion = 1\n\tsshCommand = touch ${marker}\n[extensions]\n\tpartialClone = origin\n`;
  writeFileSync(join(root, '.git/config'), core + remote);
  expect(await Git.exists(root)?.log(['.'])).toEqual([]);
  expect(existsSync(marker)).toBe(false);
});

test("a folder's history is only read from its own repository, even if an agent links another one", async () => {
  const other = folder({ a: '1' });
  opened(other).commit('norv', 'Geheim');
  const root = folder({ a: '1' });
  opened(root).commit('norv', 'Eigen');
  const own = join(root, '.git');
  const messages = async () => (await Git.exists(root)?.log(['.']))?.map(({ message }) => message);
  execFileSync('mkfifo', [join(root, '.mailmap')]);
  expect(await messages()).toEqual(['Eigen']);

  const borrow = (name: string) => {
    rmSync(join(own, name), { recursive: true });
    symlinkSync(join(other, '.git', name), join(own, name));
  };
  for (const name of ['objects', 'refs/heads/main']) borrow(name);
  expect(await messages()).toEqual([]);
  rmSync(own, { recursive: true });
  writeFileSync(own, `gitdir: ${join(other, '.git')}\n`);
  expect(await messages()).toEqual([]);
  rmSync(own);
  symlinkSync(join(other, '.git'), own);
  expect(await messages()).toEqual([]);
});

test.runIf(met(process.getuid?.() === 0, 'folders of other users need root'))(
  'a folder of another user is versioned like any other',
  () => {
    const root = folder({ a: '1' });
    chownSync(root, 12345, 12345);
    opened(root);
    chownSync(join(root, '.git'), 12345, 12345);
    const git = opened(root);
    expect(git.commit('norv', 'Anfang')).toMatch(/^[0-9a-f]{40}$/);
    expect(git.log(['a'])).toHaveLength(1);
  },
);

test.each(['index.lock', 'refs/heads/main.lock'])(
  'a killed process left %s: only an old one goes',
  (name) => {
    const root = folder({ a: '1' });
    const git = opened(root);
    const lock = join(root, '.git', name);
    writeFileSync(lock, '');
    expect(() => git.commit('norv', 'Anfang')).toThrow(name);
    const before = Date.now() / 1000 - 3600;
    utimesSync(lock, before, before);
    expect(git.commit('norv', 'Anfang')).not.toBeNull();
  },
);

test('ignored paths are found, whatever their names are', () => {
  const root = folder({
    '.gitignore': '/:odd\n/weg/\n*.log\n',
    ':odd': '1',
    'weg/a': '1',
    'da/b.log': '1',
    'da/c': '1',
  });
  const git = opened(root);
  expect(git.excluded([':odd', 'weg/', 'da/', 'da/b.log'])).toEqual([':odd', 'weg/', 'da/b.log']);
  expect(git.excluded(['da/c'])).toEqual([]);
  expect(git.ignored('.').sort()).toEqual([':odd', 'da/b.log', 'weg/']);
});

test.each(['ABCDEF1', 'abcdef', '--help', ''])('„%s“ is not accepted as a commit', (hash) => {
  const git = opened(folder());
  expect(() => git.show(hash, ['a'])).toThrow('Ungültiger Commit');
  expect(git.existsIn(hash, 'a')).toBe(false);
});

test('the warning about a project lists the refused settings without their secrets', () => {
  expect(maskedGitKey('url.https://ida:token@host/.insteadof')).toBe('url.….insteadof');
  expect(maskedGitKey('branch.main.remote')).toBe('branch.main.remote');
  const keys = ['core.editor', 'filter.lfs.clean', 'a.b', 'c.d', 'submodule: lib', 'submodule: .gitmodules'];
  expect(gitConfigWarning(keys)).toBe(
    'Der automatische Commit ist gestoppt: die Git-Einstellungen dieses Projekts enthalten „core.editor“, „filter.lfs.clean“, „a.b“ und 1 weitere. Norvd-Projekte erlauben keine eigenen Git-Einstellungen — entferne die genannten aus .git/config. Git LFS geht in Norvd-Projekten nicht. Dazu enthält das Projekt ein verschachteltes Repo (Submodul: „lib“, „.gitmodules“). Das geht in Norvd-Projekten nicht — lösch den .git-Ordner darin (oder trag den Ordner in .gitignore ein), entferne .gitmodules und nimm den Ordner mit git rm --cached <ordner> aus dem Index.',
  );
});
