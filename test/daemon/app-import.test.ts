import type { AppTemplate, RegistryHit } from '@norv/shared/records/apps';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type FakeRegistry, startRegistry } from '../fakes/registry.ts';
import { type Caller, startDaemon, type TestDaemon } from './start.ts';

let registry: FakeRegistry;
let daemon: TestDaemon;
let member: Caller;

beforeAll(async () => {
  registry = await startRegistry();
  daemon = await startDaemon({ env: { NORV_MCP_REGISTRY: registry.url } });
  const invited = await daemon.api<{ code: { secret: string } }>('POST', '/api/users', { name: 'Mia' });
  member = await daemon.pair(invited.body.code);
});

afterAll(() => registry.close());

const paste = (text: string) =>
  member.api<{ templates: AppTemplate[] }>('POST', '/api/apps/read-config', { text });

it('turns what a member pastes into templates', async () => {
  const block = String.raw`{"mcpServers": { // drei Server
    "a": {"command": "npx", "args": ["x", "^\\d{3,}$",]},
    "b": {"url": "https://b.example/mcp"}, /* der letzte */
    "c": {"command": "uvx c"},
  }}`;
  const line = 'claude mcp add notiz -e TOKEN=abc \\\n  -- npx -y notiz';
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
  expect(daemon.log()).not.toContain('geheim');
});

it('searches the registry once per query', async () => {
  const { body } = await member.api<RegistryHit[]>('GET', '/api/apps/registry?q=notiz');
  expect(body).toMatchObject([
    { name: 'Notizwerk', verified: true },
    { command: { args: ['-y', '@mia/notiz-lokal@1.4.2'] } },
    { connectable: false, reason: expect.stringContaining('Nur SSE') },
  ]);
  expect((await daemon.api('GET', '/api/apps/registry?q=NOTIZ')).body).toEqual(body);
  expect(registry.requests).toHaveLength(1);
});
