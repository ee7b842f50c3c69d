/*
 * Checks that the master key stays out of child processes, first with a real child and then by
 * searching the server's sources for files that import `node:child_process` without calling
 * `childEnv` or `claudeEnv`.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { childEnv } from './child-env.ts';

/** Files whose child processes get only the variables that these files list themselves. */
const OWN_VARIABLES = [
  'services/artifacts/review/child.ts',
  'services/node/project-folders/device-git.ts',
  'services/node/service/docker.ts',
];

afterEach(() => vi.unstubAllEnvs());

it('contains all variables except the master key', () => {
  vi.stubEnv('NORV_SECRETS_MASTER_KEY', 'ab'.repeat(32));
  vi.stubEnv('NORV_MODEL', 'sonnet');
  const print = 'console.log(JSON.stringify(process.env))';
  // The child prints the environment it received, so this tests what arrives and not just what
  // `childEnv` returns.
  const seen = JSON.parse(
    execFileSync(process.execPath, ['-e', print], { env: childEnv(), encoding: 'utf8' }),
  );
  expect(seen).toMatchObject({ NORV_MODEL: 'sonnet', PATH: process.env.PATH });
  expect(seen).not.toHaveProperty('NORV_SECRETS_MASTER_KEY');
});

it('is used by every file that starts processes, directly or through `claudeEnv`', () => {
  const src = join(import.meta.dirname, '../..');
  const sources = readdirSync(src, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.ts$/.test(file) && !/(\.test|testing)\.ts$/.test(file))
    .map((file) => ({ file, text: readFileSync(join(src, file), 'utf8') }));
  expect(sources.length).toBeGreaterThan(50);
  // Type imports don't count, since they can't start anything. The pattern also matches imports
  // that span several lines.
  const careless = sources.filter(
    ({ text }) =>
      /^import (?!type )[^;]*'node:child_process'/m.test(text) && !/\b(childEnv|claudeEnv)\(/.test(text),
  );
  // The lists must match exactly, so an entry has to go once its file calls one of the helpers.
  expect(careless.map(({ file }) => file).sort()).toEqual(OWN_VARIABLES);
});
