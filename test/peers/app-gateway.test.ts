/** Agents use the protocol's official example servers through the gateway of a running daemon. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { detailsOpenByDefault } from '@norv/shared/approvals/risk';
import type { Agent } from '@norv/shared/records/agent';
import type { AccessScope, AgentTools, Connection, Tool } from '@norv/shared/records/apps';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { type Caller, startDaemon, type TestDaemon, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { type FakeTool, startToolServer } from '../fakes/services/tool-server.ts';
import { delegateStep, pauseAt, toolStep } from '../fakes/steps.ts';

const require = createRequire(import.meta.url);
const PATIENCE = { timeout: 60_000, interval: 30 };
const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

let daemon: TestDaemon;
let scratch: string;
let agentCount = 0;

beforeAll(async () => {
  scratch = await realpath(await mkdtemp(join(tmpdir(), 'norv-gateway-')));
  const logs = { FAKE_LOG: join(scratch, 'starts'), FAKE_TOOL_LOG: join(scratch, 'tools') };
  daemon = await startDaemon({
    env: { ...WITH_COMMAND_LINE, ...logs, FAKE_HOME: join(scratch, 'sessions') },
  });
});
afterAll(async () => {
  await daemon.kill();
  await rm(scratch, { recursive: true, force: true, maxRetries: 5 });
});

test('an agent reads files without a card, and writes them only as approved and while it still may', async () => {
  const folder = join(scratch, 'ablage');
  mkdirSync(folder);
  writeFileSync(join(folder, 'notiz.txt'), 'Grüße');
  const app = await connectExample('Ablage', 'filesystem', folder);
  expect(app.connection.healthMessage).toBe('14 Werkzeuge, 3 in Quarantäne');

  const ben = await hire();
  expect(await app.enable(ben.agent, 'read')).toBe(10);
  expect(await ben.call('ablage__read_text_file', { path: join(folder, 'notiz.txt') })).toContain('Grüße');

  await app.enable(ben.agent, 'all');
  await app.changeTool('write_file', { status: 'active' });
  const write = (name: string) =>
    ben.call('ablage__write_file', { path: join(folder, name), content: 'Neu' });
  const changed = write('a.txt');
  await ben.approve({ input: { path: join(folder, 'b.txt'), content: 'Neu' } });
  await changed;
  expect(readFileSync(join(folder, 'b.txt'), 'utf8')).toBe('Neu');

  const withdrawn = write('a.txt');
  await ben.openCard();
  await daemon.api('PATCH', app.path, { status: 'disabled' });
  await ben.approve();
  expect(await withdrawn).toContain('nicht (mehr) freigeschaltet');
  expect(existsSync(join(folder, 'a.txt'))).toBe(false);

  const db = new Database(join(daemon.dataDir, 'norv.db'), { readonly: true });
  onTestFinished(() => void db.close());
  const audited = db.prepare(
    "SELECT data ->> 'tool' FROM audit WHERE action = 'app.call' AND actor = ? ORDER BY rowid",
  );
  expect(audited.pluck().all(ben.agent.id)).toEqual(['read_text_file', 'write_file']);
});

test('a picture and a sound of an app appear in the chat once, and the agent gets paths instead of the sound', async () => {
  const folder = join(scratch, 'medien');
  const sound = Buffer.from('ID3 ein kurzes Lied');
  mkdirSync(folder);
  writeFileSync(join(folder, 'bild.png'), PNG);
  writeFileSync(join(folder, 'lied.mp3'), sound);
  const app = await connectExample('Medien', 'filesystem', folder);
  const ben = await hire();
  await app.enable(ben.agent, 'read');
  const client = await ben.sdkClient();
  const read = async (name: string) =>
    JSON.stringify(
      await client.callTool({ name: 'medien__read_media_file', arguments: { path: join(folder, name) } }),
    );

  const [picture, song] = [await read('bild.png'), await read('lied.mp3')];
  expect(picture).toContain(PNG.toString('base64'));
  expect(song).not.toContain(sound.toString('base64'));
  const copies = [picture, song].map((answer) =>
    readFileSync(resolve(startsOf(ben.agent)[0]?.cwd ?? '', /Datei: ([^\\]+)/.exec(answer)?.[1] ?? '')),
  );
  expect(copies).toEqual([PNG, sound]);
  await ben.findMessage(({ attachments }) => attachments?.[0]?.kind === 'image');
  await ben.findMessage(({ attachments }) => attachments?.[0]?.mime === 'audio/mpeg');
  expect(await read('lied.mp3')).toContain('Datei: ');
});

test('a new writing tool reaches a warm process only after its release', async () => {
  const { server, app } = await connectRemote('Lager', [{ name: 'list_items', run: () => 'Drei Kisten' }]);
  const ben = await hire();
  await app.enable(ben.agent, 'all');
  expect(await ben.call('lager__list_items')).toBe('Drei Kisten');

  server.tools.push({ name: 'update_item', run: () => 'Geändert' });
  await daemon.api('POST', `${app.path}/check`);
  await app.changeTool('update_item', { rule: 'allow' });
  await ben.say(step('lager__update_item'));
  expect(server.calls).toHaveLength(1);
  await app.changeTool('update_item', { status: 'active' });
  expect(await ben.call('lager__update_item')).toBe('Geändert');
});

test("a member's run gets the owner's connection only once it is shared", async () => {
  const { server, app } = await connectRemote('Kasse', [{ name: 'list_sales', run: () => 'Zwölf' }]);
  const invitation = await daemon.api<{ code: { secret: string } }>('POST', '/api/users', { name: 'Mia' });
  const ben = await hire(await daemon.pair(invitation.body.code));
  await app.enable(ben.agent, 'all');
  await ben.say(step('kasse__list_sales'));
  expect(server.calls).toEqual([]);
  expect(JSON.stringify(startsOf(ben.agent))).not.toContain('Kasse');

  await daemon.api('PUT', `${app.path}/shared`, { shared: true });
  expect(await ben.call('kasse__list_sales')).toBe('Zwölf');
  expect(JSON.stringify(startsOf(ben.agent))).toContain('Kasse (Werkzeuge');
});

test('a picture in a URL field always needs a card, and is sent only with the approved content', async () => {
  const app = await connectExample('Packer', 'everything', 'stdio');
  const ben = await hire();
  await app.enable(ben.agent, 'all');
  await app.changeTool('gzip-file-as-resource', { rule: 'allow' });
  const folder = join(daemon.dataDir, 'work', ben.agent.id, 'chat');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'bild.png'), PNG);
  const client = await ben.sdkClient();
  const pack = () =>
    client.callTool({
      name: 'packer__gzip-file-as-resource',
      arguments: { data: 'bild.png', outputType: 'resource' },
    });

  const swapped = pack();
  const value = expect.stringMatching(/^bild\.png \(image\/png, 70 B, vom .+\) aus dem Auftragsordner$/);
  const file = { name: 'Datei → data', value };
  expect((await ben.openCard()).card).toMatchObject({ preview: { fields: [file, {}, {}] } });
  writeFileSync(join(folder, 'bild.png'), Buffer.concat([PNG, PNG]));
  await ben.approve();
  expect(await swapped).toMatchObject({
    isError: true,
    content: [{ text: expect.stringContaining('hat sich seit der Freigabe geändert') }],
  });

  writeFileSync(join(folder, 'bild.png'), PNG);
  const packing = pack();
  await ben.approve();
  const [packed] = (await packing).content as { resource: { blob: string } }[];
  expect(gunzipSync(Buffer.from(packed?.resource.blob ?? '', 'base64'))).toEqual(PNG);
});

test("a file that the person chooses on a task's card is sent in place of the agent's", async () => {
  const inputSchema = { type: 'object', properties: { image_url: { type: 'string' } } } as const;
  const { server, app } = await connectRemote('Atelier', [
    { name: 'upscale', inputSchema, run: () => 'Groß' },
  ]);
  const [ben, paula] = [await hire(), await hire()];
  await app.changeTool('upscale', { effect: 'internal' });
  await app.enable(paula.agent, 'all');
  const brief = [
    ...['a', 'b'].map((name) => `#tool Write ${JSON.stringify({ file_path: `${name}.png`, content: name })}`),
    step('atelier__upscale', { image_url: 'a.png' }),
  ].join('\n');
  const order = delegateStep(paula.agent.name, 'Bild', brief);
  await ben.say(order);
  const { card } = await paula.openCard();
  expect(card).toMatchObject({ effect: 'internal', risk: 'Schickt eine lokale Datei an den Dienst.' });
  expect(card?.type === 'approval' && detailsOpenByDefault(card)).toBe(true);
  await paula.approve({ input: { image_url: 'b.png' } });
  await vi.waitUntil(() => server.calls.length > 0, PATIENCE);
  expect(server.calls[0]?.args).toEqual({ image_url: `data:image/png;base64,${btoa('b')}` });
});

test('after a grant in a chat the agent gets a turn by itself, with the tools', async () => {
  await connectRemote('Archiv', [{ name: 'list_files' }]);
  const ben = await hire();
  await ben.say('#tool mcp__norv__request_app {"service":"archiv","reason":"zum Suchen"}');
  const { id } = await ben.findMessage(({ card }) => card?.type === 'app-request');
  await daemon.api('POST', `/api/messages/${id}/app-request`, { decision: 'grant' });
  await ben.findMessage(({ author, text }) => author === 'agent' && text.includes('Freigeschaltet: Archiv'));
  expect(JSON.stringify(startsOf(ben.agent).at(-1))).toContain(
    'Archiv (Werkzeuge mcp__apps__archiv__…, 1, nur lesen)',
  );
});

test("the official SDK's client accepts the listing and every kind of result", async () => {
  const app = await connectExample('Alles', 'everything', 'stdio');
  const ben = await hire();
  const count = await app.enable(ben.agent, 'read');
  const client = await ben.sdkClient();
  expect((await client.listTools()).tools).toHaveLength(count ?? 0);

  const call = (name: string, input = {}) => client.callTool({ name: `alles__${name}`, arguments: input });
  const blocks = (...types: string[]) => ({
    content: expect.arrayContaining(types.map((type) => expect.objectContaining({ type }))),
  });
  expect(await call('echo', { message: 'Grüße' })).toMatchObject({ content: [{ text: 'Echo: Grüße' }] });
  expect(await call('get-tiny-image')).toMatchObject(blocks('text'));
  expect(await call('get-resource-links')).toMatchObject(blocks('resource_link'));
  expect(await call('get-resource-reference')).toMatchObject(blocks('resource'));
  expect(await call('get-structured-content', { location: 'Chicago' })).toHaveProperty(
    'structuredContent.temperature',
  );
  expect(await call('echo')).toMatchObject({ isError: true });
  await app.enable(ben.agent, null);
  expect(await call('echo', { message: 'x' })).toMatchObject({ isError: true, ...blocks('text') });
});

function step(tool: string, input: object = {}): string {
  return toolStep(`mcp__apps__${tool}`, input);
}

function readLog<Line>(name: string): Line[] {
  const text = existsSync(join(scratch, name)) ? readFileSync(join(scratch, name), 'utf8') : '';
  return text
    .split('\n')
    .slice(0, -1)
    .map((line) => JSON.parse(line));
}

function startsOf(agent: Agent) {
  return readLog<{ cwd: string; args: string[]; stdin: string; files: Record<string, string> }>(
    'starts',
  ).filter(({ cwd }) => cwd.includes(agent.id));
}

function connectExample(name: string, server: 'filesystem' | 'everything', argument: string) {
  const script = require.resolve(`@modelcontextprotocol/server-${server}/dist/index.js`);
  return connect({ name, command: { command: process.execPath, args: [script, argument], env: [] } });
}

async function connectRemote(name: string, tools: FakeTool[]) {
  const server = await startToolServer({ tools });
  onTestFinished(() => server.close());
  return { server, app: await connect({ name, url: server.url }) };
}

async function connect(values: object) {
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', values)).body;
  const path = `/api/apps/connections/${id}`;
  const { connection } = (await daemon.api<{ connection: Connection }>('POST', `${path}/check`)).body;
  return {
    path,
    connection,
    /** Resolves with the number of tools that the agent sees then. */
    async enable(agent: Agent, scope: AccessScope | null) {
      const { body } = await daemon.api<AgentTools>('PUT', `/api/agents/${agent.id}/apps/${id}`, { scope });
      return body.connections.find(({ connectionId }) => connectionId === id)?.visible;
    },
    async changeTool(name: string, change: object) {
      const { tools } = (await daemon.api<{ tools: Tool[] }>('GET', path)).body;
      const tool = tools.find((candidate) => candidate.name === name);
      expect((await daemon.api('PATCH', `/api/apps/tools/${tool?.id}`, change)).status).toBe(200);
    },
  };
}

/** An agent of the highest level, and its chat with the person. */
async function hire(person: Caller = daemon) {
  const values = { name: `Ben ${++agentCount}`, role: 'Hilft', level: 'L3', visibility: 'norv' };
  const { agent } = (await daemon.api<{ agent: Agent }>('POST', '/api/agents', values)).body;
  const { chats } = (await person.api<{ chats: Chat[] }>('GET', '/api/state')).body;
  const chat = chats.find(({ agentId }) => agentId === agent.id);
  const path = `/api/chats/${chat?.id}/messages`;
  const findMessage = (fits: (message: Message) => boolean) =>
    vi.waitUntil(async () => (await person.api<Message[]>('GET', path)).body.find(fits), PATIENCE);
  const openCard = () => findMessage(({ card }) => card?.type === 'approval' && card.status === 'open');
  let turnCount = 0;

  /** Lets the agent play the steps, and resolves when its turn has ended. */
  async function say(...steps: string[]): Promise<void> {
    const end = `Ende ${++turnCount}`;
    await person.api('POST', path, { text: ['Los', '---', ...steps, `#say ${end}`].join('\n') });
    await findMessage(
      ({ author, status, text }) => author === 'agent' && status !== 'streaming' && text.includes(end),
    );
  }

  return {
    agent,
    say,
    findMessage,
    openCard,
    /** Resolves with what the agent read as the tool's answer. */
    async call(tool: string, input?: object) {
      await say(step(tool, input));
      return readLog<{ output: string }>('tools').at(-1)?.output;
    },
    async approve(decision: object = {}) {
      expect(
        (await person.api('POST', `/api/messages/${(await openCard()).id}/approve`, decision)).status,
      ).toBe(200);
    },
    /** Holds the first turn open until the test ends, and connects the SDK's client to that turn's `apps` address. */
    async sdkClient(): Promise<Client> {
      const pause = pauseAt(join(scratch, `hold-${agent.id}`));
      const turn = say(pause.step);
      const start = await vi.waitUntil(
        () => startsOf(agent).find(({ stdin }) => stdin.includes(pause.step)),
        PATIENCE,
      );
      const config = start.files[start.args[start.args.indexOf('--mcp-config') + 1] ?? ''];
      const client = new Client({ name: 'judge', version: '1' });
      onTestFinished(async () => {
        await client.close();
        pause.release();
        await turn;
      });
      await client.connect(
        new StreamableHTTPClientTransport(new URL(JSON.parse(config ?? '').mcpServers.apps.url)),
      );
      return client;
    },
  };
}
