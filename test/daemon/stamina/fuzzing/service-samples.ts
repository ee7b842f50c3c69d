/** Valid bodies for the routes of projects, pages, rounds, missions, memory, voices and the other services. */
import type { GitCheck } from '@norv/shared/records/skills';
import { SKILL_REPOSITORY } from './setup.ts';
import type { Sample, SampleContext } from './targets.ts';

const rule = ({ ownId, secret }: SampleContext) => ({
  label: 'Neue Belege',
  when: { dataset: 'notiz', changed: true },
  agent: ownId('agents'),
  instruction: secret,
});

const project = ({ name, ownId }: SampleContext) => ({
  name,
  goal: 'Fertig werden',
  briefing: '## Ziel\n',
  lead: ownId('team'),
  members: [ownId('team')],
  departmentId: null,
});

const wish = ({ secret }: SampleContext) => ({
  wish: { id: secret, until: Date.now() + 60_000, age: 1000 },
});

export const SERVICE_SAMPLES: Record<string, Sample> = {
  // Cards
  'POST /api/messages/:id/answer': ({ secret }) => ({ answer: secret }),
  'POST /api/messages/:id/app-request': ({ ownId, secret, random }) => ({
    decision: random.pick(['grant', 'reject']),
    connectionId: ownId('connections'),
    scope: 'read',
    rationale: secret,
  }),
  'POST /api/messages/:id/plan': ({ secret, random }) => ({
    decision: random.pick(['apply', 'change', 'reject']),
    text: secret,
  }),
  'POST /api/messages/:id/mission': ({ secret, random }) => ({
    decision: random.pick(['continue', 'change', 'retry', 'stop']),
    text: secret,
  }),
  'POST /api/messages/:id/round': ({ secret, ownId }) => ({
    decision: 'create',
    title: secret,
    members: [ownId('agents'), ownId('team')],
    leadId: ownId('agents'),
    kickoff: secret,
  }),
  // Projects have no secret, because everybody sees them.
  'POST /api/messages/:id/project': (context) => ({
    ...project(context),
    decision: 'create',
    kickoff: 'Los',
    parentId: null,
  }),
  'POST /api/messages/:id/routine': ({ secret }) => ({
    decision: 'create',
    title: secret,
    schedule: 'täglich 9:00',
    text: secret,
    alsoAtNight: false,
  }),
  'POST /api/messages/:id/voices': ({ ownId }) => ({ agentIds: [ownId('agents')], dismiss: false }),
  'POST /api/routines/:id/test': ({ secret }) => ({ content: secret }),
  'DELETE /api/agents/:id/grants': ({ ownId }) => ({ key: ownId('grants') }),

  // Live pages
  'PATCH /api/artifacts/:id': ({ secret }) => ({ title: secret }),
  'PUT /api/artifacts/:id/members': ({ ownId }) => ({ add: [ownId('agents')], remove: [] }),
  'PUT /api/artifacts/:id/maintainer': ({ ownId }) => ({ agentId: ownId('agents') }),
  'PUT /api/artifacts/:id/live': () => ({ live: true }),
  'PUT /api/artifacts/:id/pin': () => ({ pinned: true }),
  'PUT /api/artifacts/:id/instructions': ({ secret }) => ({ text: secret }),
  'POST /api/artifacts/:id/instruct': ({ secret, ownId }) => ({ text: secret, agentId: ownId('agents') }),
  'POST /api/artifacts/:id/actions/:name': ({ secret }) => ({
    args: { notiz: secret },
    version: 1,
    confirmed: true,
  }),
  'PUT /api/artifacts/:id/data/:name': ({ secret, random }) => ({
    value: random.pick([secret, [{ nummer: 1, text: secret }], { summe: 5 }]),
    origin: random.pick(['user', 'page']),
    gesture: true,
  }),
  'POST /api/artifacts/:id/sources/:name/approve': () => ({ hash: 'a'.repeat(64) }),
  'POST /api/artifacts/:id/kept/:name': ({ random }) => ({
    into: random.pick(['notiz', null]),
    updated: new Date(0).toISOString(),
  }),
  'POST /api/artifacts/:id/triggers': rule,
  'PATCH /api/artifacts/:id/triggers/:name': rule,
  'PUT /api/artifacts/:id/triggers/:name': () => ({ paused: true }),
  'POST /api/artifacts/:id/push-rules': ({ random }) => ({
    label: 'Belege',
    when: random.pick([
      { dataset: 'notiz', changed: true },
      { dataset: 'notiz', path: 'summe', op: '>', value: 3 },
    ]),
  }),
  'PATCH /api/artifacts/:id/push-rules/:name': () => ({
    label: 'Belege',
    when: { dataset: 'notiz', changed: true },
  }),
  'PUT /api/artifacts/:id/hook': ({ random }) => ({ dataset: 'notiz', mode: random.pick(['set', 'append']) }),
  'POST /api/artifacts/:id/links': ({ secret }) => ({ name: secret, datasets: ['notiz'] }),
  'PATCH /api/artifacts/:id/links/:linkId': () => ({ addDatasets: ['notiz'] }),
  'POST /hook/:hooks': ({ secret, random }) => ({
    text: secret,
    summe: random.between(1, 9),
    liste: [1, { a: 2 }],
  }),

  // Rounds and conversations
  'POST /api/dms': ({ ownId }) => ({ userId: ownId('people') }),
  'PATCH /api/groups/:id': ({ name, ownId }) => ({
    title: name,
    leadId: ownId('agents'),
    limits: {},
  }),
  'PATCH /api/groups/:id/members/:agentId': () => ({ muted: true }),
  'POST /api/groups/:id/people': ({ ownId }) => ({ userId: ownId('people') }),
  'POST /api/groups/:id/resume': () => ({ action: 'lead' }),
  'POST /api/seen': ({ ownId }) => ({ seen: { [ownId('chats')]: new Date().toISOString() } }),
  'POST /api/chats/:id/typing': () => ({ on: true }),
  'POST /api/groups/:id/pause': wish,
  'POST /api/chats/:id/stop': wish,
  'POST /api/chats/:id/round': ({ ownId }) => ({ agentId: ownId('team') }),
  'PATCH /api/chats/:id': ({ secret }) => ({ topic: secret, pinned: true, archived: false }),
  'POST /api/tasks/:id/message': ({ secret }) => ({ text: secret }),
  'POST /api/tasks/:id/resume': (context) => ({
    ...wish(context),
    isDone: context.random.pick([true, false]),
  }),
  'POST /api/tasks/:id/pause': wish,
  'POST /api/tasks/:id/cancel': wish,

  // Projects and departments
  'PATCH /api/projects/:id': project,
  'PUT /api/projects/:id/files/:file': ({ name }) => ({ text: `---\nname: ${name}\n---\n## Ziel\n` }),
  'POST /api/projects/:id/chats': ({ ownId }) => ({ agentId: ownId('team') }),
  'POST /api/projects/:id/chat': ({ ownId, secret }) => ({
    agentId: ownId('team'),
    text: secret,
    attachments: [],
    new: true,
  }),
  'POST /api/projects/:id/sync': () => ({ allowDeletes: false, undoDeletes: false }),
  'PATCH /api/projects/:id/git': () => ({
    offlineGit: true,
    branch: 'main',
    remote: 'https://git.example/a/b.git',
    prefer: 'auto',
  }),
  'POST /api/projects/:id/git/branch': () => ({ name: 'norv/a', action: 'done', discard: false }),
  'POST /api/projects/check-folder': () => ({ path: '/tmp', deviceId: null }),
  'POST /api/projects/list-folder': ({ ownId }) => ({ path: null, deviceId: ownId('devices') }),
  'POST /api/departments': ({ name }) => ({ name, symbol: 'briefcase', parentId: null }),
  'POST /api/departments/order': ({ ownId }) => ({ ids: [ownId('departments')] }),
  'PATCH /api/departments/:id': ({ name, ownId }) => ({ name, symbol: 'home', leadId: ownId('team') }),

  // Memory and files
  'PUT /api/memory/settings': () => ({
    model: 'auto',
    harvest: false,
    check: false,
    retro: false,
    weights: null,
  }),
  'POST /api/memory/split': () => ({ shared: ['Duzen'] }),
  'POST /api/memory/goldset/generate': () => ({ overwrite: true }),
  'POST /api/memory/facts': ({ secret, ownId }) => ({
    text: secret,
    scope: 'agent',
    agentId: ownId('agents'),
    kind: 'fact',
    importance: 3,
  }),
  'POST /api/memory/facts/:id/mark-wrong': ({ secret }) => ({ text: secret }),
  'POST /api/memory/import/extract': ({ secret }) => ({ text: `- ${secret}\n- Mag Tee\n` }),
  'POST /api/memory/import/apply': ({ secret }) => ({ facts: [{ text: secret, always: false }] }),
  'POST /api/norv/reset': ({ ownId }) => ({ hash: ownId('commits') }),
  'POST /api/files/delete': ({ ownId }) => ({ paths: [ownId('files')] }),

  // Settings
  'PUT /api/public-links': () => ({
    endpoint: 'https://s3.example',
    region: 'eu',
    bucket: 'eimer',
    prefix: 'norvd/',
    pathStyle: true,
    accessKeyId: 'schluessel',
    secret: 'geheim-geheim',
  }),
  'PUT /api/public-links/enabled': () => ({ enabled: false }),
  'PUT /api/mac-downloads': () => ({ enabled: false }),
  'PUT /api/mac-folders': () => ({ id: 'downloads', enabled: false }),
  'PUT /api/speech/key': () => ({ key: `sk-${'s'.repeat(30)}` }),
  'PUT /api/voices/language': () => ({ language: 'de' }),
  'PUT /api/voices/default': () => ({ default: 'openai/alloy' }),
  'PUT /api/voices/:provider/key': () => ({ key: `sk-${'v'.repeat(30)}` }),
  'POST /api/voices/custom': ({ random }) =>
    random.pick([
      {
        ...{ kind: 'openai-compatible', name: 'klang', baseUrl: 'http://127.0.0.1:4/v1', model: 'm' },
        ...{ format: 'wav', pricePer1kChars: 0 },
      },
      {
        ...{
          kind: 'template',
          name: 'vorlage',
          url: 'http://127.0.0.1:4/speak',
          header: { 'x-key': '{{key}}' },
        },
        ...{ body: '{"text":"{{text}}"}', format: 'wav', pricePer1kChars: 0 },
      },
    ]),
  'POST /api/voices/preview': () => ({ provider: 'openai', voice: 'alloy', text: 'Hallo', tempo: 1 }),
  'POST /api/voices/for-proposal': ({ name }) => ({ name, role: 'Rechnet', wish: { gender: 'female' } }),
  'POST /api/users/:id/pairing-code': () => ({ directUrl: 'https://norvd.example' }),
  'POST /api/devices/requests/:id': () => ({ approve: false }),
  'POST /api/computer-use/control': () => ({ action: 'pause' }),
  'POST /api/computer/:agent/hand-back': ({ secret }) => ({ note: secret }),

  // Apps and skills
  'PATCH /api/apps/tools/:id': () => ({ rule: 'ask', effect: 'read', status: 'active' }),
  'PUT /api/agents/:id/apps/:vid': () => ({ scope: 'read' }),
  'POST /api/skills/import/git': async ({ request }) => {
    const found = await request<GitCheck>('POST', '/api/skills/import/git/check', { url: SKILL_REPOSITORY });
    // The check refuses members, because the repository has no public address.
    return { token: found.token ?? 'unbekannt', paths: found.finds?.map(({ path }) => path) ?? ['post'] };
  },
  'POST /api/skills/import/skills-sh': () => ({ id: 'acme/skills/post' }),
};
