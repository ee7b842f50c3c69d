/**
 * Local git repositories that stand for those on GitHub. With `env`, the owner's git clones `owner/repo` from the folder
 * in place of the real address. A member's git ignores these variables.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { CLOSED_HOST } from '../../daemon/environment.ts';

/** The content of each file by its path. Null removes a file, and `link` makes a symbolic link. */
type RepositoryChange = Record<string, string | Buffer | null | { link: string } | { script: string }>;

export interface SkillRepositories {
  /** The variables that lead the daemon's git to these repositories. */
  env: Record<string, string>;
  /** Commits files to a repository such as `acme/skills`, which the first push creates. Returns the commit. */
  push(repository: string, change: RepositoryChange): string;
  git(repository: string, ...args: string[]): string;
  remove(): void;
}

/** A valid `SKILL.md`. */
export function skillMd(name: string, more = '', body = 'Lies zuerst alles.'): string {
  return `---\nname: ${name}\ndescription: Hilft bei ${name}\n${more}---\n${body}\n`;
}

export function createSkillRepositories(): SkillRepositories {
  const root = mkdtempSync(join(tmpdir(), 'norv-repositories-'));
  const work = (repository: string) => join(root, 'work', repository);
  const env = { PATH: process.env.PATH, HOME: root, GIT_CONFIG_NOSYSTEM: '1' };
  // The last two settings save seconds with large files.
  const settings = [
    'user.name=Mia',
    'user.email=mia@example.org',
    'core.compression=1',
    'core.bigFileThreshold=1m',
  ];
  const git = (repository: string, ...args: string[]) =>
    execFileSync('git', [...settings.flatMap((setting) => ['-c', setting]), ...args], {
      cwd: work(repository),
      env,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'pipe'],
    }).trim();

  return {
    env: {
      GIT_CONFIG_COUNT: '2',
      GIT_CONFIG_KEY_0: `url.file://${root}/public/.insteadOf`,
      GIT_CONFIG_VALUE_0: 'https://github.com/',
      // All other hosts are closed. Git prefers the longer match.
      GIT_CONFIG_KEY_1: `url.http://${CLOSED_HOST}/.insteadOf`,
      GIT_CONFIG_VALUE_1: 'https://',
    },
    git,
    push(repository, change) {
      const folder = work(repository);
      const bare = join(root, 'public', repository);
      if (mkdirSync(folder, { recursive: true })) {
        git(repository, 'init', '--quiet', '--initial-branch=main');
        git(repository, 'init', '--quiet', '--bare', '--initial-branch=main', bare);
      }
      for (const [path, content] of Object.entries(change)) {
        const file = join(folder, path);
        mkdirSync(dirname(file), { recursive: true });
        rmSync(file, { recursive: true, force: true });
        if (content === null) continue;
        if (typeof content === 'string' || Buffer.isBuffer(content)) writeFileSync(file, content);
        else if ('link' in content) symlinkSync(content.link, file);
        else {
          writeFileSync(file, content.script);
          chmodSync(file, 0o755);
        }
      }
      git(repository, 'add', '--all');
      git(repository, 'commit', '--quiet', '--allow-empty', '--message', 'Änderung');
      git(repository, 'push', '--quiet', bare, 'HEAD:main');
      return git(repository, 'rev-parse', 'HEAD');
    },
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}
