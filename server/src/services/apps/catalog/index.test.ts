/*
 * Checks how definition files become the catalogue, its cache, the clients' view and the logos.
 * Tests of faults write one altered definition into a temporary folder; others read the shipped
 * files, so adding an app or a logo can change the numbers and lists expected here. Two tests
 * compare generated text with a shipped file, which `vitest -u` rewrites.
 */
import { appendFileSync, cpSync, existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import * as z from 'zod';
import {
  appCatalog,
  CATALOG_APPS_DIR,
  CATALOG_CACHE_FILE,
  cachedCatalog,
  catalogDigest,
  loadCatalog,
  logoFor,
  logoForUrl,
} from './index.ts';
import { BRANDS_DIR, brandsManifest } from './logos.ts';
import { AppDefSchema } from './schema.ts';
import { catalogForUi } from './view.ts';

const SECRET = { key: 'TOKEN', label: 'Token', location: 'env', name: 'TOKEN' };
const LOCAL = { type: 'stdio', command: 'npx', args: ['notiz'] };

/**
 * Writes one valid definition with `changes` applied and loads its folder. The clean-up is
 * registered before loading, so the folder also goes when `loadCatalog` throws.
 */
function load(changes: object) {
  const dir = mkdtempSync(join(tmpdir(), 'norv-catalog-'));
  onTestFinished(() => rmSync(dir, { recursive: true }));
  const app = {
    ...{ schemaVersion: 1, id: 'notiz', name: 'Notiz', description: 'Notizen lesen.', category: 'Daten' },
    ...{ source: 'community', docs: 'https://notiz.example', secrets: [SECRET] },
    transport: { type: 'http', url: 'https://notiz.example/mcp' },
  };
  // `changes` replaces whole top-level fields: `transport: LOCAL` leaves no `url` behind, and
  // `secrets: []` removes `SECRET`. The file name stays `notiz.json`, so a changed `id` no longer
  // fits it.
  writeFileSync(join(dir, 'notiz.json'), JSON.stringify({ ...app, ...changes }));
  return loadCatalog(dir);
}

// Each row breaks just the rules named in its text. With `available: false` and no secrets, only
// the reason is missing, because the token rule asks for a secret only while the app is available.
// Faults across fields have an empty path, shown as "(wurzel)".
test.each([
  [{ id: 'anders' }, 'id „anders“ passt nicht zum Dateinamen'],
  [
    { auth: 'oauth', transport: LOCAL },
    '(wurzel): OAuth-Apps haben keine secrets (das Token kommt aus der Anmeldung); (wurzel): OAuth nur mit http- oder internem Transport',
  ],
  [
    { docs: 'http://notiz.example', secrets: [{ ...SECRET, key: 'klein' }] },
    'docs: nur https; secrets.0.key: KEY in Großbuchstaben',
  ],
  [{ available: false, secrets: [] }, '(wurzel): available: false braucht einen reason'],
  [{ secrets: [] }, '(wurzel): auth "token" braucht mindestens ein Secret'],
  [{ secrets: [SECRET, SECRET] }, '(wurzel): Secret doppelt: TOKEN'],
  [{ oauth: {} }, '(wurzel): oauth nur bei auth: "oauth"'],
  [{ transport: LOCAL, secrets: [{ ...SECRET, location: 'query' }] }, '(wurzel): stdio: Secrets nur als env'],
  [
    { transport: { type: 'internal', server: 'google-drive', api: 'https://a.example' } },
    '(wurzel): internal: feste oauth.endpoints nötig (keine Discovery)',
  ],
  [{ options: [{ id: 'a', label: 'A', kind: 'text' }] }, 'options.0: Option braucht header, query oder env'],
  [{ secrets: [{ ...SECRET, praefix: 'x' }] }, 'secrets.0: Unrecognized key: "praefix"'],
])('a file with %j is refused', (changes, faults) => {
  // An `Error` is compared by its whole message, while a string would also match a part of it. An
  // additional fault therefore fails the test.
  expect(() => load(changes)).toThrow(new Error(`Katalog notiz.json: ${faults}`));
});

test('the schema for editors is current; update it with `vitest -u`', async () => {
  // `io: 'input'` describes a file before defaults are filled in, so an editor does not demand
  // fields such as `featured` or `options`.
  const schema = `${JSON.stringify(z.toJSONSchema(AppDefSchema, { io: 'input' }), null, 2)}\n`;
  await expect(schema).toMatchFileSnapshot(join(CATALOG_APPS_DIR, '../app.schema.json'));
});

test('the cache is current; update it with `vitest -u`', async () => {
  // Reads the files through `loadCatalog`, because `appCatalog` could return the very cache that
  // is being checked. One app per line keeps the file's diffs small.
  const apps = loadCatalog().map((app) => JSON.stringify(app));
  const cache = `{"digest":"${catalogDigest()}","apps":[\n${apps.join(',\n')}\n]}\n`;
  await expect(cache).toMatchFileSnapshot(CATALOG_CACHE_FILE);
});

test('the cache is used only while every file is unchanged', () => {
  const dir = mkdtempSync(join(tmpdir(), 'norv-catalog-'));
  onTestFinished(() => rmSync(dir, { recursive: true }));
  // The digest covers file names and contents but not the folder's path, so the copy still fits
  // the shipped cache.
  cpSync(CATALOG_APPS_DIR, dir, { recursive: true });
  expect(cachedCatalog(dir)).toEqual(loadCatalog(dir));
  // The added brace makes the JSON invalid. `cachedCatalog` still returns null instead of
  // throwing, as it only hashes the definitions and never parses them.
  appendFileSync(join(dir, 'exa.json'), '}');
  expect(cachedCatalog(dir)).toBeNull();
});

test('every local app names an exact version of its package', () => {
  // The package is expected as the second argument. A local app with another order of arguments
  // fails the pattern below.
  const packages = appCatalog().flatMap(({ transport }) =>
    transport.type === 'stdio' ? [transport.args[1]] : [],
  );
  expect(packages).toHaveLength(9);
  for (const name of packages) expect(name).toMatch(/.@\d+\.\d+\.\d+(-[\w.]+)?$/);
});

test('the view for clients lists all apps with logos, but not where values are sent', () => {
  const view = catalogForUi(() => 0);
  expect(view).toHaveLength(45);
  const withoutLogo = view.filter(({ logo }) => !logo).map(({ id }) => id);
  expect(withoutLogo).toEqual(['ahrefs', 'apify', 'context7', 'monday', 'slack']);
  expect(brandsManifest().filter(({ file }) => !existsSync(join(BRANDS_DIR, file)))).toEqual([]);
  // Searches the whole serialised view, so a description or hint that contains one of these words
  // fails too.
  expect(JSON.stringify(view)).not.toMatch(
    /Authorization|Bearer|X-MCP|read:org|gmail\.readonly|production|oauth2/,
  );
});

test('an own OAuth app is required only if there is neither client registration nor a built-in client', () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  // Builds the view anew for each call, so a changed variable takes effect although the catalogue
  // itself is read only once. `undefined` means that the view holds no `oauth` for the app.
  const ownApp = (appId: string) => catalogForUi(() => 0).find(({ id }) => id === appId)?.oauth?.ownApp;
  vi.stubEnv('NORV_GITHUB_OAUTH_CLIENT_ID', 'client');
  expect(['github', 'miro', 'slack', 'linear'].map(ownApp)).toEqual([
    'optional',
    'optional',
    'required',
    undefined,
  ]);
  vi.stubEnv('NORV_GITHUB_OAUTH_CLIENT_ID', '');
  expect(ownApp('github')).toBe('required');
});

test('a logo is found by name first, then by a host at or below a known domain', () => {
  // Empty and unknown keys are passed over. The last one is normalised to `google-kalender` before
  // it is compared.
  expect(logoFor('', 'unbekannt', ' Google  Kalender ')).toBe('/brands/apps/google-calendar.svg');
  expect(logoForUrl('Arbeit', 'https://MCP.Linear.app/mcp')).toBe('/brands/apps/linear.svg');
  expect(logoForUrl('Postgres', 'https://mcp.linear.app')).toBe('/brands/apps/postgresql.svg');
  // The first host lacks the dot before the known domain, the second does not end with it, and
  // `linear` is no URL, so it yields no host. The name has no Latin letters and normalises to an
  // empty key, which must match no brand.
  for (const url of ['https://notlinear.app', 'https://linear.app.example', 'linear', null]) {
    expect(logoForUrl('Яндекс', url)).toBeNull();
  }
});
