import { expect, test } from 'vitest';
import { pickGithubConnection } from './access.ts';
import { compareUrl, GITHUB, keysUrl, parseRemote, stripCredentials } from './remote.ts';
import { clean, hint } from './runner.ts';

test.each([
  ['git@github.com:firma/repo.git', 'github.com firma/repo'],
  [' GitHub.com:firma/repo/ ', 'github.com firma/repo'],
  ['https://jonas:geheim@Git.Example.test:8443/a/b.git/', 'git.example.test a/b'],
  ['ssh://git@git.example.test:2222/a/b', 'git.example.test a/b'],
  ['https://git.example.test/', null],
  ['https://git.example.test/.git', null],
  ['file:///srv/repo.git', null],
  ['/srv/repo.git', null],
  ["git@host:a'; touch x", null],
  [`https://${'ä'.repeat(100_000)}/a`, null],
  ['', null],
])('the remote %.60s is %s', (url, expected) => {
  const remote = parseRemote(url);
  expect(remote && `${remote.host} ${remote.path}`).toBe(expected);
});

test.each([
  ['https://jonas:geheim@git.example.test/a.git', 'https://git.example.test/a.git'],
  ['HTTP://geheim@git.example.test/a@b', 'HTTP://git.example.test/a@b'],
  ['https:jonas:geheim@git.example.test/a', 'https://git.example.test/a'],
  ['https:\\\\geheim@git.example.test\\a', 'https://git.example.test/a'],
  ['ssh://git:geheim@git.example.test/a', 'ssh://git@git.example.test/a'],
  ['ssh://git@git.example.test:22/a', 'ssh://git@git.example.test:22/a'],
  ['git@git.example.test:a', 'git@git.example.test:a'],
  ['  ', null],
])('%s is stored as %s', (url, expected) => {
  expect(stripCredentials(url)).toBe(expected);
});

test('pages of GitHub are offered only for its repositories', () => {
  const remote = parseRemote('git@github.com:firma/repo.git');
  expect(compareUrl(remote, 'main', 'norv/writer-abcdef', GITHUB)).toBe(
    `${GITHUB.web}/firma/repo/compare/main...norv%2Fwriter-abcdef?expand=1`,
  );
  expect(keysUrl(parseRemote('git@git.example.test:firma/repo.git'), GITHUB)).toBeNull();
});

test('an error text says what to do, and never repeats credentials', () => {
  const refused =
    'git@host: Permission denied (publickey).\nfatal: Could not read from remote repository.\n\nPlease';
  expect(hint(refused, 'deploy-key')).toMatch(/^Zugriff verweigert/);
  expect(hint('ERROR: Repository not found.\nfatal: x\n\ny\nz', 'github')).toMatch(
    /^Repo nicht gefunden — für Org/,
  );
  expect(hint('fatal: unable to access https://a:b@host/x: 502', 'github')).toBe(
    'fatal: unable to access https://***@host/x: 502',
  );
  expect(clean(`eins\n\nzwei "AUTHORIZATION: basic abc" http://t@h/\ndrei`)).toBe(
    'zwei "AUTHORIZATION: ***" https://***@h/ drei',
  );
});

test.each([
  [{ a: 'read', b: 'write' }, 'b'],
  [{ a: 'none', b: 'read' }, 'b'],
  [{ a: null, b: null }, 'b'],
  [{ a: 'write', b: 'none' }, 'a'],
] as const)('among GitHub accounts with the rights %j, %s is chosen', async (rights, expected) => {
  expect(await pickGithubConnection(['a', 'b'], 'b', async (id) => rights[id as 'a' | 'b'])).toBe(expected);
});
