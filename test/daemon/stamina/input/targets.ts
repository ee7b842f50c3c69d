/** Lists every address of the daemon, with valid requests for many of them. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { skillMd } from '../../../fakes/skill-repositories.ts';
import type { Dice } from '../scale.ts';
import { CLAUDE_SKILL, SKILL_REPOSITORY } from './world.ts';

export interface Target {
  method: string;
  /** The path pattern. `:id` stands for a record of the kind that is named before it, and `*` for any path. */
  path: string;
  /** The name in reports. */
  name: string;
  /** A body that would be accepted. Such a target gets more requests, and has to accept some of them. */
  sample?: Sample;
  /** The fields that its handler reads by name. */
  fields?: string[];
  /** Puts the body into the message that carries it. */
  envelope?(json: string): string;
  headers?: Record<string, string>;
  socket?: boolean;
  /** Whether the handler waits for git or another child process. Such a target gets fewer requests. */
  slow?: boolean;
}

export type Sample = (sender: Sender) => unknown;

export interface Sender {
  dice: Dice;
  /** A text that marks content which only the sender may read afterwards. */
  secret: string;
  /** A name that is not used yet. */
  name: string;
  /** Returns the id of one of the sender's own records. */
  own(kind: string): string;
  /** Creates an invitation, and returns its secret. */
  invitation(): Promise<string>;
}

/**
 * Returns all targets. The routes come from the router, so new ones are included. A line in `SAMPLES` adds a valid
 * body, which gets requests further into the handler.
 */
export async function allTargets(): Promise<Target[]> {
  // Loaded on demand: the whole server takes seconds to import, and the run outside the namespace never needs it.
  const { registeredRoutes } = await import('../../../../server/src/http/server.ts');
  const { startWithPeople } = await import('../../../fakes/people.ts');
  const routes = registeredRoutes((await startWithPeople()).server).map(
    ({ method, path }) => `${method} ${path}`,
  );
  const unknown = Object.keys(SAMPLES).filter((name) => ![...routes, ...STAGES].includes(name));
  if (unknown.length > 0) throw new Error(`Samples without a route: ${unknown.join(', ')}`);
  const fields = fieldsByRoute();
  return [...routes, ...STAGES, ...SOCKETS].map((name) => {
    const [method = '', path = ''] = name.split(' ');
    return {
      name,
      method,
      path,
      sample: SAMPLES[name],
      fields: fields.get(name),
      headers: HEADERS[name],
      socket: SOCKETS.includes(name),
      slow: SLOW.test(name),
    };
  });
}

const NOWHERE = 'https://mcp.notiz.example/mcp';
const neonKey = (name: string) => ({ NEON_API_KEY: { value: `Wert für ${name}` } });
const variables = (name: string) => [
  { name: 'FARBE', value: 'rot' },
  { name: 'TOKEN', value: `Wert für ${name}`, secretId: null, secret: true, required: true },
];

/** Addresses that are answered outside the router. */
const STAGES = [
  'POST /mcp/:token',
  'POST /llm/anthropic/v1/messages',
  'POST /hook/:routines/:token',
  'POST /hook/:artifacts/:token',
  'GET /hook/:routines/:token',
  'GET /share/:artifacts/:token',
  'GET /share/:artifacts/:token/data',
  'GET /share-page/:token',
  'GET /oauth/callback',
  'POST /api/devices/pair',
  'POST /api/data/import',
  'GET /api/tasks/:id/file',
  'GET /api/files/file',
  'GET /api/projects/:id/file',
  'POST /api/chats/:id/attachments',
  'GET /api/attachments/:id',
  'GET /api/artifacts/:id/raw',
  'GET /api/screens/:id',
  'GET /file/api/attachments/:id',
  'GET /file/computer/:agent/view',
  'GET /computer/:agent/view',
  'GET /computer/:agent/core/*',
  'GET /computer/:agent/clipboard',
  'POST /computer/:agent/paste',
  'GET /*',
  'GET /assets/*',
];

const SOCKETS = [
  'GET /ws',
  'GET /node',
  'GET /file/node',
  'GET /api/agents/:id/call',
  'GET /computer/:agent/websockify',
];

const SLOW =
  /^POST \/api\/(agents|onboarding|projects)$|\/(reset|voice|accept|accept-team|git\/check|norv\/files\/:file)$/;

const HEADERS: Record<string, Record<string, string>> = {
  'POST /api/data/import': { 'x-norv-sha256': 'a'.repeat(64), 'x-norv-import-code': 'ABCD' },
  'POST /api/chats/:id/attachments': {
    'x-filename': 'bild.png',
    'content-type': 'image/png',
    'x-voice-memo': '1',
    'x-duration-ms': '1200',
  },
  'GET /api/attachments/:id': { range: 'bytes=0-99' },
  'GET /computer/:agent/clipboard': { 'x-norv-clipboard': '1' },
  'POST /computer/:agent/paste': { 'x-norv-clipboard': '1' },
};

/** Valid values for parameters that are not ids. */
export const WORDS: Record<string, string[]> = {
  file: ['AGENT.md', 'MEMORY.md', 'NORV.md', 'PROJECT.md'],
  h: ['claude', 'codex', 'grok'],
  slug: ['mail-entwurf', 'github-issue'],
};

const wish = { gender: 'female', age: 'young', character: ['calm'], language: 'de' };
const push = { level: 'all', content: 'short', quietHours: { from: '22:00', until: '07:00' } };
const pushToken = 'ExponentPushToken[0123456789]';
const directUrl = 'https://norvd.example';

const agent = ({ name }: Sender) => ({
  name,
  role: 'Rechnet',
  description: 'Rechnet gern',
  level: 'L1',
  harness: 'claude',
  visibility: 'private',
  incognito: false,
  voiceWish: wish,
});

const webLogin = ({ secret, own }: Sender) => ({
  username: secret,
  level: 'approval',
  extraHosts: ['konto.example'],
  loginUrl: 'https://konto.example/anmelden',
  agentIds: [own('agents')],
});

const serverConfig = ({ secret }: Sender) =>
  JSON.stringify({
    mcpServers: {
      notiz: { command: 'npx', args: ['-y', 'notiz', '--token', secret], env: { API_KEY: secret } },
      fern: { url: 'https://mcp.notiz.example/mcp', headers: { Authorization: `Bearer ${secret}` } },
    },
  });

/**
 * Returns an object with one or two of the fields, because one refused field would keep the handler from reading the
 * others.
 */
function some({ dice }: Sender, fields: object): object {
  return Object.fromEntries([1, 2].map(() => dice.pick(Object.entries(fields))));
}

const SAMPLES: Record<string, Sample> = {
  'POST /api/agents': agent,
  'PATCH /api/agents/:id': (sender) =>
    some(sender, {
      ...agent(sender),
      ...{ model: 'sonnet', chatModel: 'haiku', effort: 'low', computer: 'none', location: 'server' },
      ...{ connectors: ['Post'], color: '#336699', mascot: '03', heartbeat: 'alle 4h', artifactReview: true },
      ...{ departmentId: null, computerUse: 'see', computerUseApps: ['Mail'], computerUseDirs: ['~/Ablage'] },
    }),
  'PUT /api/agents/:id/files/:file': ({ name }) => ({
    text: `---\nname: ${name}\nrole: Rechnet\nmodel: sonnet\nconnectors: [Post]\n---\nRechnet gern\n`,
  }),
  'PUT /api/agents/:id/voice': (sender) =>
    some(sender, { provider: 'a', voice: 'b', model: 'c', tempo: 1.1, fallback: 'a/b', wish }),
  'POST /api/agents/:id/reset': ({ own }) => ({ hash: own('history'), note: '' }),
  'PUT /api/norv/files/:file': () => ({ text: '# Wir\n\n- Duzen\n' }),
  'PUT /api/me/memory': ({ secret }) => ({ text: `- ${secret}\n` }),
  'POST /api/onboarding': () => ({ text: 'Rechne' }),

  'POST /api/groups': ({ own, name }) => ({ title: name, memberIds: [own('agents')] }),
  'POST /api/groups/:id/members': ({ own }) => ({ agentId: own('agents') }),
  'POST /api/chats/:id/messages': ({ secret, own, dice }) => ({
    text: secret,
    attachments: dice.pick([[], [], [own('attachments')]]),
    threadId: null,
  }),
  'POST /api/chats/:id/attachments': ({ secret }) => ({ text: secret }),
  'POST /api/messages/:id/reactions': () => ({ emoji: '👍', note: '' }),
  'POST /api/messages/:id/approve': () => ({
    input: { file_path: 'b.txt', content: 'anders' },
    rationale: 'Gut',
    scope: 'once',
  }),
  'POST /api/messages/:id/reject': ({ secret }) => ({ rationale: secret }),
  'POST /api/messages/:id/accept': (sender) => ({ changes: { ...agent(sender), firstMessage: 'Hallo' } }),
  'POST /api/messages/:id/accept-team': (sender) => ({
    proposals: [{ ...agent(sender), department: 'a', leads: true }],
    departments: [],
  }),
  'POST /api/messages/:id/setting': () => ({
    decision: 'apply',
    fact: 'Mag Kaffee',
    new: { level: 'L0' },
    scope: 'person',
    section: 'Vorlieben',
  }),
  'POST /api/messages/:id/trust': () => ({ decision: 'accept' }),
  'PATCH /api/tasks/:id': ({ secret }) => ({ title: secret }),
  // The sample names no folder, because a random value in its place would never name an existing one.
  'POST /api/projects': ({ name }) => ({
    name,
    goal: 'Fertig werden',
    briefing: '',
    parentId: null,
    members: [],
  }),
  // Skills don't contain the sender's secret, because the owner may share any of them.
  'POST /api/skills': ({ name }) => ({ skillMd: skillMd(name, 'category: Büro\n'), slug: name }),
  'PUT /api/skills/:id': ({ name, dice }) =>
    dice.pick([
      { skillMd: skillMd(name), note: name },
      {
        files: [
          { path: 'SKILL.md', content: skillMd(name), encoding: 'utf8' },
          { path: 'scripts/lies.sh', content: 'bHM=', encoding: 'base64', executable: true },
        ],
      },
    ]),
  'PUT /api/skills/:id/shared': () => ({ shared: false }),
  'POST /api/skills/:id/restore': ({ own }) => ({ versionId: own('versions') }),
  'POST /api/skills/catalog/:slug': () => ({}),
  'POST /api/skills/import/claude': () => ({ paths: [CLAUDE_SKILL] }),
  'POST /api/skills/import/git/check': () => ({ url: SKILL_REPOSITORY, ref: 'main' }),
  'PUT /api/agents/:id/skills/:sid': ({ own }) => ({ active: true, versionId: own('versions') }),
  'POST /api/messages/:id/skills': () => ({ decision: 'apply', shared: false }),
  'PATCH /api/routines/:id': (sender) =>
    some(sender, { title: sender.secret, text: 'Sieh nach', maxPerDay: 5, status: 'active' }),
  'POST /api/rules': ({ secret, own }) => ({
    action: 'ask',
    effect: 'communicate',
    target: 'kunde@firma.example',
    agentId: own('agents'),
    note: secret,
  }),
  'PATCH /api/rules/:id': ({ secret }) => ({ action: 'ask', note: secret }),

  'POST /api/devices/pair': async ({ invitation }) => ({
    secret: await invitation(),
    deviceName: 'Handy',
    platform: 'web',
    pubkey: null,
    pushToken,
  }),
  'POST /api/devices/pairing-code': () => ({ directUrl }),
  'POST /api/devices/invitation-for': ({ name }) => ({ pubkey: 'ab'.repeat(32), name }),
  'PUT /api/devices/me': () => ({ pushToken, pubkey: null, push }),
  'PATCH /api/devices/:id': ({ name }) => ({ name, push }),
  'POST /api/users': ({ name }) => ({ name, directUrl }),
  'PATCH /api/users/:id': ({ name }) => ({ name }),
  'PUT /api/owner': ({ name }) => ({ name }),

  'PUT /api/view-settings': () => ({ tasks: true, costs: false }),
  'PUT /api/card-display': ({ own }) => ({ default: 'compact', agentId: own('agents'), density: null }),
  'PUT /api/ceo-approvals': () => ({ effects: ['communicate'], note: '' }),
  'PUT /api/ceo-reads': ({ own }) => ({ agentId: own('agents'), on: true }),
  'PUT /api/budget-settings': () => ({ enabled: false, monthlyEur: 500 }),
  'PUT /api/harness/order': () => ({ order: ['claude', 'codex', 'grok'], disabled: ['grok'] }),
  'PUT /api/harness/:h/api-key': () => ({ key: `sk-${'k'.repeat(30)}` }),
  'POST /api/setup/claude-token': () => ({ token: `sk-ant-oat01-${'t'.repeat(40)}`, note: '' }),
  'POST /api/vault': ({ name }) => ({
    key: name.toUpperCase().replaceAll(' ', '_'),
    value: `Wert für ${name}`,
    name,
    description: 'Für die Post',
  }),
  'PATCH /api/vault/:id': ({ name }) => ({ name, description: null }),
  'PUT /api/vault/:id/value': ({ name }) => ({ value: `Wert für ${name}` }),
  'POST /api/apps/connections': ({ dice, name }) =>
    dice.pick([
      { appId: 'neon', name, options: { read_only: false, project: 'p1' }, secrets: neonKey(name) },
      {
        name,
        url: NOWHERE,
        authHeader: { name: 'X-Key', prefix: '' },
        secrets: { TOKEN: { secretId: null } },
      },
      { name, url: NOWHERE, auth: 'oauth', oauthClient: { clientId: 'client', clientSecret: '' } },
      { name, command: { command: '/nonexistent/server', args: ['--stdio'], env: variables(name) } },
    ]),
  'PATCH /api/apps/connections/:id': ({ name }) => ({
    ...{ name, status: 'disabled', options: { project: 'p1' } },
    secrets: { TOKEN: { value: `Wert für ${name}` } },
  }),
  'PUT /api/apps/connections/:id/env': ({ name }) => ({ env: variables(name) }),
  'PUT /api/apps/connections/:id/shared': () => ({ shared: false }),
  'PUT /api/apps/connections/:id/oauth/client': () => ({ clientId: 'client', clientSecret: '' }),
  'POST /api/apps/connections/:id/oauth/start': () => ({ base: 'http://127.0.0.1:4317', desktop: false }),
  'POST /api/apps/detect': () => ({ url: 'https://127.0.0.1:9/mcp' }),
  'POST /api/web-logins': (sender) => ({
    ...webLogin(sender),
    domain: `${sender.name.replace(/\W/g, '')}.example`,
    password: `Passwort für ${sender.name}`,
  }),
  'PATCH /api/web-logins/:id': webLogin,
  'PUT /api/web-logins/:id/password': ({ name }) => ({ password: `Passwort für ${name}` }),
  'POST /api/apps/import/claude': (sender) => ({
    text: serverConfig(sender),
    resolved: { notiz: '/usr/local/bin/npx' },
  }),
  'POST /api/apps/read-config': (sender) => ({
    text: sender.dice.pick([
      serverConfig(sender),
      'https://mcp.notiz.example/sse',
      `claude mcp add notiz -e 'TOKEN=${sender.secret}' -- npx -y notiz`,
    ]),
  }),
};

/** The names of all fields, query parameters and headers that the server's sources read. */
export const NAMES = {
  fields: namesIn(/\(body, ([^)]+)\)/g),
  query: namesIn(/(?:\.get|\.has|given)\(('\w+')\)|query, ('\w+')/g),
  headers: namesIn(/(?:header\(request, |headers\[)('[\w-]+')|('x-[\w-]+'),$/gm).concat([
    'origin',
    'range',
    'accept',
    'x-api-key',
    'sec-websocket-protocol',
    'sec-websocket-extensions',
  ]),
};

function namesIn(pattern: RegExp, sources = httpSources()): string[] {
  const found = sources
    .flatMap((source) => source.match(pattern) ?? [])
    .flatMap((place) => place.match(/(?<=')[\w-]+(?=')/g) ?? []);
  return [...new Set(found)].sort();
}

/**
 * Returns the fields that each route's handler reads, either itself or in a function of the same file to which it
 * passes the body.
 */
function fieldsByRoute(): Map<string, string[]> {
  const fields = new Map<string, string[]>();
  for (const source of httpSources()) {
    const parts = source.split(/(?=^ {2}route\(|^(?:export )?function )/m);
    for (const part of parts) {
      const [, method, path] = /^ {2}route\(\s*'(\w+)',\s*'([^']+)'/.exec(part) ?? [];
      if (!path) continue;
      const helpers = parts.filter((other) => {
        const name = /^(?:export )?function (\w+)/.exec(other)?.[1];
        return name && part.includes(`${name}(body`);
      });
      fields.set(`${method} ${path}`, namesIn(/\(\s*body,\s([^)]+)\)/g, [part, ...helpers]));
    }
  }
  return fields;
}

function httpSources(): string[] {
  const folder = join(import.meta.dirname, '../../../../server/src/http');
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((file) => /(?<!\.test)\.ts$/.test(file))
    .map((file) => readFileSync(join(folder, file), 'utf8'));
}
