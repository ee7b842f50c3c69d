/*
 * Runs McpRegistry against a fake registry server and checks ranking, limits, caching and the
 * texts of failures. Each test starts its own server and a registry with an empty cache, so one
 * test's cached queries cannot answer another's. The tests steer the server through its entries
 * and its fault, and read from its recorded requests what was really sent.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type FakeRegistry, startRegistry } from '../../../../../test/fakes/services/registry.ts';
import { McpRegistry } from './index.ts';

const NOBODY = { catalog: [], connections: [] };
const remote = (name: string, title: string, host = 'fremd.example') => ({
  name,
  title,
  remotes: [{ type: 'streamable-http', url: `https://${host}/mcp` }],
});

let fake: FakeRegistry;
let registry: McpRegistry;

beforeEach(async () => {
  fake = await startRegistry();
  // The extra path must vanish: the request path begins with a slash, so resolving it against this
  // base replaces "/ersetzt".
  registry = new McpRegistry({ baseUrl: `${fake.url}/ersetzt` });
});

afterEach(() => {
  fake.close();
  vi.restoreAllMocks();
});

it('ranks the hits, and uses the later of two entries with the same name', async () => {
  fake.entries.push(
    remote('a/notiz1', 'Veraltet'),
    remote('a/notiz1', 'Zettel'),
    remote('a/notiz2', 'Ärger'),
    remote('a/notiz3', 'No-Tiz'),
    remote('a/notiz4', 'Zuletzt', 'katalog.example'),
  );
  const catalog = [{ id: 'app', transport: 'http' as const, target: 'https://katalog.example/mcp' }];
  const hits = await registry.search('notiz', { catalog, connections: [] });
  // "No-Tiz" normalises to "notiz" and so counts as the exact name, ahead of Ärger and Zettel.
  // Those two show the German collation: by code point, Ä would come after Z.
  expect(hits.map(({ name }) => name).join()).toBe(
    'Zuletzt,Notizwerk,No-Tiz,Ärger,Zettel,notiz-lokal,Altnotiz',
  );
  // The same query now comes from the cache, yet no hit keeps the appId from the earlier
  // catalogue.
  expect((await registry.search('notiz', NOBODY)).filter(({ appId }) => appId)).toEqual([]);
});

it('limits the length of the query and the number of hits', async () => {
  await expect(registry.search(' a ', NOBODY)).rejects.toMatchObject({ status: 400 });
  // Exactly 80 characters, the maximum, so "zu lang" must be cut off. The & also has to survive as
  // part of the search parameter.
  const query = 'A&'.repeat(40);
  fake.entries = Array.from({ length: 30 }, (_, index) => ({ name: query + index }));
  expect(await registry.search(` ${query}zu lang`, NOBODY)).toHaveLength(24);
  expect(fake.requests.map((url) => Object.fromEntries(url.searchParams))).toEqual([
    { search: query, limit: '50', version: 'latest' },
  ]);
});

it('caches 200 queries for ten minutes, ignoring upper and lower case', async () => {
  const requestsFor = async (query: string) => {
    const before = fake.requests.length;
    await registry.search(query, NOBODY);
    return fake.requests.length - before;
  };
  expect([await requestsFor('notiz'), await requestsFor('NOTIZ')]).toEqual([1, 0]);
  // The entry is now at least 600,000 ms old, which is no longer below the limit.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 600_000);
  expect(await requestsFor('notiz')).toBe(1);
  for (let index = 0; index < 200; index++) await requestsFor(`q${index}`);
  // Reloading "notiz" kept its first place in the map, so the 201st entry evicted it. Ask for q0
  // first: loading "notiz" again evicts q0.
  expect([await requestsFor('q0'), await requestsFor('notiz')]).toEqual([0, 1]);
});

it.each([
  ['status', 'MCP-Registry nicht erreichbar (HTTP 503).'],
  ['html', 'MCP-Registry nicht erreichbar (Antwort ist kein gültiges JSON).'],
  ['huge', 'MCP-Registry nicht erreichbar (Antwort zu groß (über 4000 kB)).'],
  ['shape', 'MCP-Registry: unerwartete Antwort.'],
] as const)('reports the fault "%s" and caches nothing', async (fault, message) => {
  fake.fault = fault;
  await expect(registry.search('notiz', NOBODY)).rejects.toMatchObject({ status: 502, message });
  // The registry instance stays the same, so a cached failure would show up in the next search.
  fake.fault = null;
  expect(await registry.search('notiz', NOBODY)).toHaveLength(3);
});

it('reports an answer that never ends and a refused connection', async () => {
  fake.fault = 'stall';
  const hasty = new McpRegistry({ baseUrl: fake.url, timeoutMs: 300 });
  await expect(hasty.search('notiz', NOBODY)).rejects.toThrow('(Zeitüberschreitung)');
  const closed = new McpRegistry({ baseUrl: 'http://127.0.0.1:4' });
  await expect(closed.search('notiz', NOBODY)).rejects.toThrow('(ECONNREFUSED)');
});
