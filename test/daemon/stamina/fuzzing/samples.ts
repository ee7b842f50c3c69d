/** Valid bodies of requests. Each is accepted, unless its record was changed or decided by an earlier request. */
import { skillMd } from '../../../fakes/services/skill-repositories.ts';
import { SERVICE_SAMPLES } from './service-samples.ts';
import { CLAUDE_SKILL, SKILL_REPOSITORY } from './setup.ts';
import type { Sample, SampleContext } from './targets.ts';

const NOWHERE = 'https://mcp.notiz.example/mcp';
const neonKey = (name: string) => ({ NEON_API_KEY: { value: `Wert für ${name}` } });
const variables = (name: string) => [
  { name: 'FARBE', value: 'rot' },
  { name: 'TOKEN', value: `Wert für ${name}`, secretId: null, secret: true, required: true },
];

const wish = { gender: 'female', age: 'young', character: ['calm'], language: 'de' };
const push = { level: 'all', content: 'short', quietHours: { from: '22:00', until: '07:00' } };
const pushToken = 'ExponentPushToken[0123456789]';
const directUrl = 'https://norvd.example';

const agent = ({ name }: SampleContext) => ({
  name,
  role: 'Rechnet',
  description: 'Rechnet gern',
  level: 'L1',
  harness: 'claude',
  visibility: 'private',
  incognito: false,
  voiceWish: wish,
});

const webLogin = ({ secret, ownId }: SampleContext) => ({
  username: secret,
  level: 'approval',
  extraHosts: ['konto.example'],
  loginUrl: 'https://konto.example/anmelden',
  agentIds: [ownId('agents')],
});

const serverConfig = ({ secret }: SampleContext) =>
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
function some({ random }: SampleContext, fields: object): object {
  return Object.fromEntries([1, 2].map(() => random.pick(Object.entries(fields))));
}

export const SAMPLES: Record<string, Sample> = {
  ...SERVICE_SAMPLES,
  'POST /api/agents': agent,
  'PATCH /api/agents/:id': (context) =>
    some(context, {
      ...agent(context),
      ...{ model: 'sonnet', chatModel: 'haiku', effort: 'low', computer: 'none', location: 'server' },
      ...{ connectors: ['Post'], color: '#336699', mascot: '03', heartbeat: 'alle 4h', artifactReview: true },
      ...{ departmentId: null, computerUse: 'see', computerUseApps: ['Mail'], computerUseDirs: ['~/Ablage'] },
    }),
  'PUT /api/agents/:id/files/:file': ({ name }) => ({
    text: `---\nname: ${name}\nrole: Rechnet\nmodel: sonnet\nconnectors: [Post]\n---\nRechnet gern\n`,
  }),
  'PUT /api/agents/:id/voice': (context) =>
    some(context, { provider: 'a', voice: 'b', model: 'c', tempo: 1.1, fallback: 'a/b', wish }),
  'POST /api/agents/:id/reset': ({ ownId }) => ({ hash: ownId('history'), note: '' }),
  'PUT /api/norv/files/:file': () => ({ text: '# Wir\n\n- Duzen\n' }),
  'PUT /api/me/memory': ({ secret }) => ({ text: `- ${secret}\n` }),
  'POST /api/onboarding': () => ({ text: 'Rechne' }),

  'POST /api/groups': ({ ownId, name }) => ({ title: name, memberIds: [ownId('agents'), ownId('team')] }),
  'POST /api/groups/:id/members': ({ ownId }) => ({ agentId: ownId('agents') }),
  'POST /api/chats/:id/messages': ({ secret, ownId, random }) => ({
    text: secret,
    attachments: random.pick([[], [], [ownId('attachments')]]),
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
  'POST /api/messages/:id/accept': (context) => ({ changes: { ...agent(context), firstMessage: 'Hallo' } }),
  'POST /api/messages/:id/accept-team': (context) => ({
    proposals: [{ ...agent(context), department: 'a', leads: true }],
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
  'PUT /api/skills/:id': ({ name, random }) =>
    random.pick([
      { skillMd: skillMd(name), note: name },
      {
        files: [
          { path: 'SKILL.md', content: skillMd(name), encoding: 'utf8' },
          { path: 'scripts/lies.sh', content: 'bHM=', encoding: 'base64', executable: true },
        ],
      },
    ]),
  'PUT /api/skills/:id/shared': () => ({ shared: false }),
  'POST /api/skills/:id/restore': ({ ownId }) => ({ versionId: ownId('versions') }),
  'POST /api/skills/catalog/:slug': () => ({}),
  'POST /api/skills/import/claude': () => ({ paths: [CLAUDE_SKILL] }),
  'POST /api/skills/import/git/check': () => ({ url: SKILL_REPOSITORY, ref: 'main' }),
  'PUT /api/agents/:id/skills/:sid': ({ ownId }) => ({ active: true, versionId: ownId('versions') }),
  'POST /api/messages/:id/skills': () => ({ decision: 'apply', shared: false }),
  'PATCH /api/routines/:id': (context) =>
    some(context, { title: context.secret, text: 'Sieh nach', maxPerDay: 5, status: 'active' }),
  'POST /api/rules': ({ secret, ownId }) => ({
    action: 'ask',
    effect: 'communicate',
    target: 'kunde@firma.example',
    agentId: ownId('agents'),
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
  'PUT /api/card-display': ({ ownId }) => ({ default: 'compact', agentId: ownId('agents'), density: null }),
  'PUT /api/ceo-approvals': () => ({ effects: ['communicate'], note: '' }),
  'PUT /api/ceo-reads': ({ ownId }) => ({ agentId: ownId('agents'), on: true }),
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
  'POST /api/apps/connections': ({ random, name }) =>
    random.pick([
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
  'POST /api/web-logins': (context) => ({
    ...webLogin(context),
    domain: `${context.name.replace(/\W/g, '')}.example`,
    password: `Passwort für ${context.name}`,
  }),
  'PATCH /api/web-logins/:id': webLogin,
  'PUT /api/web-logins/:id/password': ({ name }) => ({ password: `Passwort für ${name}` }),
  'POST /api/apps/import/claude': (context) => ({
    text: serverConfig(context),
    resolved: { notiz: '/usr/local/bin/npx' },
  }),
  'POST /api/apps/read-config': (context) => ({
    text: context.random.pick([
      serverConfig(context),
      'https://mcp.notiz.example/sse',
      `claude mcp add notiz -e 'TOKEN=${context.secret}' -- npx -y notiz`,
    ]),
  }),
};
