/*
 * Checks which built-in OAuth client each environment yields, how the Google secret is read from a
 * file, and how redirect and loopback addresses are judged. Most cases pass their environment as
 * an argument, so the process stays untouched. The file cases need a stubbed root and a fresh
 * import, because the module keeps its path and secret.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { defaultApp, isLoopbackUrl, redirectUriOf } from './defaults.ts';

const GOOGLE_ID = { NORV_GOOGLE_OAUTH_CLIENT_ID: ' id ' };
const GITHUB_ID = { NORV_GITHUB_OAUTH_CLIENT_ID: ' id ' };
const GOOGLE = { ...GOOGLE_ID, NORV_GOOGLE_OAUTH_SECRET: ' secret ' };

// Only the exact value `0` switches the clients off, so `false` still yields the GitHub one.
it.each([
  ['google', GOOGLE, { clientId: 'id', clientSecret: 'secret', issuer: 'https://accounts.google.com' }],
  ['google', { NORV_GOOGLE_OAUTH_SECRET: 'secret' }, null],
  ['google', { ...GOOGLE, NORV_OAUTH_DEFAULTS: '0' }, null],
  ['github', { ...GITHUB_ID, NORV_OAUTH_DEFAULTS: '0' }, null],
  ['github', { ...GITHUB_ID, NORV_OAUTH_DEFAULTS: 'false' }, { clientId: 'id', flow: 'device' }],
  // The shipped client id is still a placeholder.
  ['github', {}, null],
  ['other', GOOGLE, null],
])('the built-in client %s with %j', (id, env, expected) => {
  // Null must match exactly, while an expected object may omit fields such as the endpoints.
  expect(defaultApp(id, env)).toEqual(expected && expect.objectContaining(expected));
});

it.each([
  ['{"googleSecret":" shipped "}', 'shipped'],
  ['{"googleSecret":" "}', undefined],
  ['{"googleSecret":1}', undefined],
  ['{', undefined],
])('reads the Google secret once from the defaults file %s', async (content, secret) => {
  const root = mkdtempSync(join(tmpdir(), 'norv-root-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true });
  });
  const file = join(root, 'server/catalog/oauth-defaults.local.json');
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, content);
  // The path is computed on import, so the root must be set and the module cache emptied first.
  vi.stubEnv('NORV_ROOT', root).resetModules();
  const fresh = await import('./defaults.ts');

  expect(fresh.defaultApp('google', GOOGLE_ID)?.clientSecret).toBe(secret);
  // An empty result is cached too: `??=` keeps `''`, so the client stays null although the file
  // now holds a secret.
  writeFileSync(file, '{"googleSecret":"later"}');
  expect(fresh.defaultApp('google', GOOGLE_ID)?.clientSecret).toBe(secret);
});

it('builds the redirect URI from the base or its variable', () => {
  expect(redirectUriOf(' https://a.example/norv///?x#y ', {})).toBe('https://a.example/norv/oauth/callback');
  expect(redirectUriOf('', { NORV_OAUTH_BASE_URL: 'http://b.example' })).toBe(
    'http://b.example/oauth/callback',
  );
  expect(() => redirectUriOf('', {})).toThrow('Ursprung der App fehlt (base).');
  expect(() => redirectUriOf('ftp://a.example', {})).toThrow('base: nur http(s)');
});

it('accepts only plain http on the three local host names as loopback', () => {
  const local = ['http://127.0.0.1:1/x', 'http://localhost', 'http://[::1]:2'];
  // These fail by protocol, by host (twice, as whole names are compared) and by not parsing.
  const others = ['https://127.0.0.1', 'http://127.0.0.2', 'http://localhost.example', 'x'];
  expect([...local, ...others].filter(isLoopbackUrl)).toEqual(local);
});
