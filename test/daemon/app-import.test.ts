/*
 * Sends pasted texts, desktop configurations and registry searches to one running daemon, partly
 * as its owner and partly as an invited member. The daemon, the fake registry and the member's
 * session are set up once and shared, so connections, log lines and registry requests of one test
 * are still there in the next. Pastes come back as templates. Configurations come back as entries
 * with a status, and the template of such an entry can be posted as a connection.
 */
import { join } from 'node:path';
import type {
  AppTemplate,
  CatalogApp,
  Connection,
  McpImportEntry,
  RegistryHit,
} from '@norv/shared/records/apps';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type FakeRegistry, startRegistry } from '../fakes/services/registry.ts';
import { type Caller, startDaemon, type TestDaemon } from './start.ts';

let registry: FakeRegistry;
let daemon: TestDaemon;
let member: Caller;

beforeAll(async () => {
  // The registry comes first because the daemon gets its address through the environment at the
  // start.
  registry = await startRegistry();
  daemon = await startDaemon({ env: { NORV_MCP_REGISTRY: registry.url } });
  const invited = await daemon.api<{ code: { secret: string } }>('POST', '/api/users', { name: 'Mia' });
  member = await daemon.pair(invited.body.code);
});

afterAll(() => registry.close());

const paste = (text: string) =>
  member.api<{ templates: AppTemplate[] }>('POST', '/api/apps/read-config', { text });

/**
 * Takes the caller as a parameter because the owner and a member get different answers, while
 * `paste` is for the member alone.
 */
const importDesktop = (caller: Caller, request: object) =>
  caller.api<{ entries: McpImportEntry[] }>('POST', '/api/apps/import/claude', request);

it('turns what a member pastes into templates', async () => {
  // `String.raw` keeps both backslashes in the text, and reading it as JSON turns them into the
  // one that the expected pattern has. The comments and the trailing commas are on purpose: strict
  // JSON allows neither.
  const block = String.raw`{"mcpServers": { // drei Server
    "a": {"command": "npx", "args": ["x", "^\\d{3,}$",]},
    "b": {"url": "https://b.example/mcp"}, /* der letzte */
    "c": {"command": "uvx c"},
  }}`;
  // In the sent text this is a backslash before a line break, as in a shell command that continues
  // on the next line.
  const line = 'claude mcp add notiz -e TOKEN=abc \\\n  -- npx -y notiz';
  // `Promise.all` keeps the order of the pastes, so the six templates can be compared in sequence:
  // one, three, one and one.
  const answers = await Promise.all(
    ['https://mcp.notiz.example/sse', block, '"d": {"command": "d"}', line].map(paste),
  );
  expect(answers.flatMap(({ body }) => body.templates)).toMatchObject([
    { name: 'Notiz', url: 'https://mcp.notiz.example/mcp' },
    { name: 'a', command: { args: ['x', '^\\d{3,}$'] } },
    { name: 'b', kind: 'url' },
    { name: 'c', command: { command: 'uvx' } },
    { name: 'd' },
    { name: 'notiz', command: { command: 'npx', env: [{ name: 'TOKEN', value: 'abc', secret: true }] } },
  ]);
});

it('refuses broken and hostile pastes without repeating them', async () => {
  const runs = [' ', '"', '://', '/*', '['].map((lead) => lead.repeat(99_990 / lead.length));
  for (const text of [
    '{"key": geheim}',
    '{"key": "geheim" 1}',
    ...runs,
    ...runs.map((run) => `{"a":${run}`),
  ]) {
    const { status, body } = await paste(text);
    expect(status).toBe(400);
    expect(JSON.stringify(body)).not.toContain('geheim');
  }
  // The log covers everything since the daemon's start, so the broken texts must not have been
  // written there either.
  expect(daemon.log()).not.toContain('geheim');
});

it('offers only the owner the servers of a desktop configuration', async () => {
  // Each line serves as the server's name and as its command, so an entry can be traced back to
  // its case by position.
  const lines = [
    'npx -y notiz',
    'env FOO=1 node x.js',
    'bash -lc x',
    'docker run -v /:/host x',
    'npx --registry=r x',
    './server',
    'mcp-remote https://a.example/mcp',
  ];
  // `resolved` gives every line a path made from its first word, such as `/usr/bin/npx`. Even
  // `./server` gets one and is blocked all the same.
  const request = {
    text: JSON.stringify({ mcpServers: Object.fromEntries(lines.map((command) => [command, { command }])) }),
    resolved: Object.fromEntries(lines.map((line) => [line, `/usr/bin/${line.split(' ')[0]}`])),
  };
  const { entries } = (await importDesktop(daemon, request)).body;
  // Shows the reason if there is one and otherwise the review note, so `null` means that an entry
  // has neither.
  expect(entries.map(({ status, reason, review }) => [status, reason ?? review])).toEqual([
    ['ready', null],
    ['blocked', expect.stringContaining('unter "env" eintragen')],
    ['ready', expect.stringContaining('Shell-Befehl')],
    ['ready', expect.stringContaining('außerhalb der bekannten Formen')],
    ['ready', expect.stringContaining('laden: --registry')],
    ['blocked', expect.stringContaining('relativer Pfad')],
    ['remote', null],
  ]);
  expect((await importDesktop(member, request)).status).toBe(403);
});

it('shows no access value of an imported server that prints its arguments and fails', async () => {
  // The server prints all of its arguments and fails, which brings the access values into the
  // health message, where they must be masked.
  const script = 'console.error(process.argv.join(" ")); process.exit(1)';
  const args = ['-e', script, '--', '--token', 'abc123geheim', 'postgres://mia:pw-geheim@db/x'];
  const request = { text: JSON.stringify({ mcpServers: { Laut: { command: process.execPath, args } } }) };
  const [entry] = (await importDesktop(daemon, request)).body.entries;
  const created = await daemon.api<Connection>('POST', '/api/apps/connections', entry?.template);
  const checked = await daemon.api('POST', `/api/apps/connections/${created.body.id}/check`);
  const listed = await daemon.api<{ connections: Connection[] }>('GET', '/api/apps');
  // Reads the audit table directly from the database file, read-only because the daemon is still
  // using it.
  const db = new Database(join(daemon.dataDir, 'norv.db'), { readonly: true });
  const audit = db.prepare('SELECT * FROM audit').all();
  db.close();

  // The value after `--token` and the password in the address are masked, while the user name
  // `mia` stays readable.
  expect(listed.body.connections[0]?.healthMessage).toContain('--token ••• postgres://mia:•••@db/x');
  expect(JSON.stringify(audit)).toContain('--token •••');
  const shown = [entry?.display, created.body, checked.body, listed.body.connections, audit, daemon.log()];
  expect(JSON.stringify(shown)).not.toMatch(/abc123geheim|pw-geheim/);
  // The same configuration is now recognised as existing, because its connection was made above.
  expect((await importDesktop(daemon, request)).body.entries).toMatchObject([{ exists: true }]);
});

it('searches the registry once per query, and puts a catalogued server first', async () => {
  const { catalog } = (await member.api<{ catalog: CatalogApp[] }>('GET', '/api/apps')).body;
  const app = catalog.find(({ transport }) => transport === 'http');
  // The entry is added at the end but carries the address of a catalogue app, so it must come
  // first in the result, under that app's id.
  registry.entries.push({ name: 'a/zettel-notiz', remotes: [{ type: 'streamable-http', url: app?.target }] });
  const { body } = await member.api<RegistryHit[]>('GET', '/api/apps/registry?q=notiz');
  expect(body).toMatchObject([
    { appId: app?.id },
    { name: 'Notizwerk', verified: true },
    { command: { args: ['-y', '@mia/notiz-lokal@1.4.2'] } },
    { connectable: false, reason: expect.stringContaining('Nur SSE') },
  ]);
  // Another person and other capitals still get the same answer, and the registry has seen one
  // request in all.
  expect((await daemon.api('GET', '/api/apps/registry?q=NOTIZ')).body).toEqual(body);
  expect(registry.requests).toHaveLength(1);
});
