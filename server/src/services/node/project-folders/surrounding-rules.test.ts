/*
 * Runs `ignoredElsewhere` against real git repositories built in temporary folders and checks
 * which of the given paths it returns. Nearly all of these paths are mere names that no test
 * creates as files, since the rules decide by name. Where a test asks twice, the second answer
 * depends on the state left by the first part.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { git } from '#services/projects/testing.ts';
import { ignoredElsewhere } from './surrounding-rules.ts';

// In the last row, `shop` ignores `keys`, so `shop/keys`, then `shop/keys/deep` and finally the
// file in it count as ignored, although the two inner repositories have no such rule. A leading
// colon is special pathspec syntax in git, so `shop/:odd` must be taken literally.
test.each([
  [['a.txt'], []],
  [['a.txt', 'dist/b.js'], ['dist/b.js']],
  [['shop/a.txt'], []],
  [['shop/:odd', 'shop/a.txt'], ['shop/:odd']],
  [['shop/keys/deep/a.txt', 'shop/theme/a.txt'], ['shop/keys/deep/a.txt']],
])('of %j, the repositories around and inside a folder ignore %j', async (paths, ignored) => {
  const top = mkdtempSync(join(tmpdir(), 'norv-rules-'));
  onTestFinished(() => rmSync(top, { recursive: true }));
  for (const [repository, rules] of [
    [top, 'dist\n'],
    [join(top, 'app/shop'), ':odd\nkeys\n'],
    [join(top, 'app/shop/keys'), ''],
    [join(top, 'app/shop/keys/deep'), ''],
    [join(top, 'app/shop/theme'), ''],
  ] as const) {
    execFileSync('git', ['init', '-q', repository]);
    writeFileSync(join(repository, '.gitignore'), rules);
  }
  expect(await ignoredElsewhere(join(top, 'app'), paths)).toEqual(ignored);
});

// With `.` the folder is itself the repository; with `..` the repository lies around it, so paths
// are asked as `app/.env`.
test.each(['.', '..'])('the person’s own ignore rules also count in the repository at %s', async (place) => {
  const home = mkdtempSync(join(tmpdir(), 'norv-rules-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', '');
  const app = join(home, 'code/app');
  mkdirSync(app, { recursive: true });
  execFileSync('git', ['init', '-q', join(app, place)]);
  const paths = ['.env', 'a.txt', 'key.pem'];
  mkdirSync(join(home, '.config/git'), { recursive: true });
  writeFileSync(join(home, '.config/git/ignore'), '.env\n');
  expect(await ignoredElsewhere(app, paths)).toEqual(['.env']);
  // `core.excludesFile` replaces git's default personal ignore file, so `.env` is no longer
  // ignored afterwards.
  writeFileSync(join(home, '.gitconfig'), '[core]\nexcludesFile = ~/rules\n');
  writeFileSync(join(home, 'rules'), '*.pem\n');
  expect(await ignoredElsewhere(app, paths)).toEqual(['key.pem']);
});

test('after a switch to an older branch, the rules of newer ones still count for what is not committed', async () => {
  const app = mkdtempSync(join(tmpdir(), 'norv-rules-'));
  onTestFinished(() => rmSync(app, { recursive: true }));
  const commit = (rules: string) => {
    writeFileSync(join(app, '.gitignore'), rules);
    // Needs `-f`, because the rule `*` on `website` also matches `.gitignore` itself.
    git(app, 'add', '-f', '.gitignore');
    git(app, 'commit', '-qm', 'rules');
  };
  git(app, 'init', '-q', '-b', 'main');
  writeFileSync(join(app, 'committed.env'), '');
  git(app, 'add', '.');
  commit('*.pdf\n');
  git(app, 'branch', 'old');
  commit('*.pdf\n*.env\n!keep.env\n/dumps/\n');
  git(app, 'switch', '-q', '--orphan', 'website');
  commit('*\n!index.html\n');
  git(app, 'switch', '-q', 'old');
  const paths = ['.env', 'committed.env', 'dumps/a.sql', 'keep.env', 'new.txt', 'offer.pdf'];
  // `committed.env` is tracked and `!keep.env` exempts `keep.env`. The bare `*` of `website` is
  // dropped, or `new.txt` would be listed too.
  expect(await ignoredElsewhere(app, paths)).toEqual(['.env', 'dumps/a.sql', 'offer.pdf']);

  // The person no longer wants this rule, although other branches still have it.
  commit('');
  expect(await ignoredElsewhere(app, paths)).toEqual(['.env', 'dumps/a.sql']);
  git(app, 'switch', '-q', '--orphan', 'new');
  // `HEAD` has no commit yet, which `--ignore-missing` tolerates.
  expect(await ignoredElsewhere(app, paths)).toContain('.env');
});

test('the rules around a folder still count if another branch ignores the whole folder', async () => {
  const top = mkdtempSync(join(tmpdir(), 'norv-rules-'));
  onTestFinished(() => rmSync(top, { recursive: true }));
  git(top, 'init', '-q');
  for (const [branch, rules] of [
    ['main', '.env\n'],
    ['other', '.env\n/app/\n'],
  ] as const) {
    git(top, 'switch', '-qC', branch);
    writeFileSync(join(top, '.gitignore'), rules);
    git(top, 'add', '.');
    git(top, 'commit', '-qm', 'rules');
  }
  git(top, 'switch', '-q', 'main');
  mkdirSync(join(top, 'app'));
  // `/app/` matches the folder itself, so the answers from the other branch's rules are discarded,
  // and `.env` comes from the checked-out `.gitignore`.
  expect(await ignoredElsewhere(join(top, 'app'), ['.env', 'a.txt'])).toEqual(['.env']);
});
