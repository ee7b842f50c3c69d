/** The tools of a running agent, as targets. */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { HELPER_FEATURES } from '@norv/shared/computer-use/capabilities';
import type { ComputerUseStatus } from '@norv/shared/computer-use/settings';
import { COMPUTER_USE_TOOLS } from '@norv/shared/computer-use/tool-table';
import type { ServerEvent } from '@norv/shared/events';
import type { Card } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import { expect, onTestFinished } from 'vitest';
import type { WebSocket } from 'ws';
import { FakeNode } from '../../../fakes/node.ts';
import { startToolServer } from '../../../fakes/services/tool-server.ts';
import { delegateStep } from '../../../fakes/steps.ts';
import { ok } from '../../requests.ts';
import { NODE_ANSWERS } from './messages.ts';
import { firstId, type Person, type Setup } from './setup.ts';
import type { SampleContext, Target } from './targets.ts';

interface Schema {
  type?: string | string[];
  enum?: unknown[];
  items?: Schema;
  required?: string[];
  properties?: Record<string, Schema>;
}

/** Each call starts an office writer, which parses outside the daemon and may take ten seconds. */
const SLOW_TOOLS = /^create_(document|spreadsheet|presentation)$/;

/**
 * Restarts the daemon with the stand-in for the Claude command line, which logs the address of its tools. The requests
 * also make many agents answer. These say a word, because quoting a long text back would take most of the test's time.
 */
export function restartWithClaude(setup: Setup, more: Record<string, string> = {}): Promise<void> {
  const scenes = join(setup.daemon.dataDir, '../scenes.json');
  writeFileSync(scenes, JSON.stringify([{ system: '', runs: [['#say Gut']] }]));
  return setup.restart({
    ...more,
    // Only then can a computer connect as a node. There is no Docker, so the daemon starts no containers.
    NORV_COMPUTER: 'on',
    NORV_RUNTIME: 'claude',
    NORV_CLAUDE_BIN: join(import.meta.dirname, '../../../fakes/claude.mjs'),
    CLAUDE_CODE_OAUTH_TOKEN: 'token',
    FAKE_LOG: startsFile(setup),
    FAKE_SCENES: scenes,
  });
}

/** Starts a long turn. Returns one target for each of its tools, and some for the protocol around them. */
export async function toolsOfRun(setup: Setup, person: Person, chatId: string): Promise<Target[]> {
  const { norv: path = '' } = await startRun(setup, 'chat', (step) =>
    ok(setup.callerOf(person), 'POST', `/api/chats/${chatId}/messages`, { text: `Warte\n---\n${step}` }),
  );
  const call = { jsonrpc: '2.0', id: 1, method: 'tools/call' };
  const target = (name: string, more: Partial<Target>): Target => ({
    name: `mcp ${name}`,
    method: 'POST',
    path,
    ...more,
  });
  return [
    target('initialize', {
      sample: () => ({ ...call, method: 'initialize', params: { protocolVersion: '1' } }),
    }),
    target('batch', { sample: () => [{ ...call, method: 'ping' }, { method: 'notifications/initialized' }] }),
    target('call', {
      headers: { accept: 'text/event-stream' },
      sample: () => ({ ...call, params: { name: 'commit', arguments: {}, _meta: { progressToken: 1 } } }),
    }),
    ...(await toolsAt(setup, 'norv', path)),
  ];
}

/**
 * Starts a long run of each other kind that has tools of its own: a turn of the CEO, the turn of a work round's lead,
 * and a task in a project, which can also use an app and the person's own computer. Returns the tools that `known`
 * lacks. The browser tools of Codex and Grok are missing, because they need a container.
 */
export async function toolsOfOtherRuns(
  setup: Setup,
  known: Target[],
): Promise<{ person: Person; tools: Target[] }[]> {
  const names = new Set(known.map(({ name }) => name));
  const found: { person: Person; tools: Target[] }[] = [];
  await shareApp(setup);
  // Some tools exist only in the runs of the owner.
  for (const person of [setup.member, setup.owner]) {
    const tools: Target[] = [];
    for (const [server, path] of (await startOtherRuns(setup, person)).flatMap(Object.entries<string>)) {
      for (const tool of await toolsAt(setup, server, path)) {
        if (!names.has(tool.name)) tools.push(tool);
        names.add(tool.name);
      }
    }
    found.push({ person, tools });
  }
  return found;
}

async function startOtherRuns(setup: Setup, person: Person): Promise<Record<string, string>[]> {
  const caller = setup.callerOf(person);
  const { agents, chats = [], projects } = person.changeableIds[0] ?? {};
  const agentId = firstId(agents);
  const write = (chatId = '') => {
    return (step: string) =>
      ok(caller, 'POST', `/api/chats/${chatId}/messages`, { text: `Warte\n---\n${step}` });
  };
  await connectMac(setup, person);
  await ok(caller, 'PATCH', `/api/agents/${setup.sharedAgent}`, { computerUse: 'full' });
  const memberIds = [agentId, setup.sharedAgent];
  const values = { title: 'Runde', memberIds, leadId: agentId, mode: 'work', goal: 'Fertig werden' };
  const round = await ok<Chat>(caller, 'POST', '/api/groups', values);
  const lead = await startRun(setup, 'chat', write(round.id));
  const ceo = await startRun(setup, 'chat', write(chats.at(-1)));
  const { norv: task = '', ...others } = await startRun(setup, 'tasks', (step) => {
    const text = `Los\n---\n${delegateStep('Ada', 'Suche', step)}`;
    return ok(caller, 'POST', `/api/projects/${firstId(projects)}/chat`, { agentId, text, new: true });
  });
  // Tools that chats have too do their work differently in a task, so they get names of their own here.
  return [ceo, lead, { task, ...others }];
}

/** Connects a node that takes itself for the person's Mac, with a helper that obeys. */
async function connectMac({ daemon, callerOf }: Setup, person: Person): Promise<void> {
  const capabilities = {
    helper: { running: true },
    permissions: { accessibility: true, screenRecording: true },
    tools: COMPUTER_USE_TOOLS.map(({ name }) => name),
    features: HELPER_FEATURES,
  };
  const node = new FakeNode(`${daemon.url.replace('http', 'ws')}/node`, join(daemon.dataDir, '../node'), {
    hello: { platform: 'mac', docker: false, macFiles: true, capabilities },
    headers: { authorization: `Bearer ${person.token}` },
  });
  onTestFinished(() => node.socket.terminate());
  node.answer = ({ t }) => ({ ...NODE_ANSWERS[t as keyof typeof NODE_ANSWERS] });
  const status = () => ok<ComputerUseStatus>(callerOf(person), 'GET', '/api/computer-use/status');
  await expect.poll(async () => (await status()).device).toBeTruthy();
}

/** Connects an app for all agents, and lets the shared agent use it. */
async function shareApp({ sharedAgent, owner, callerOf }: Setup): Promise<void> {
  const properties = { text: { type: 'string' }, file: { type: 'string', format: 'uri' } };
  const server = await startToolServer({
    tools: [{ name: 'senden', inputSchema: { type: 'object', properties }, run: () => 'Gesendet' }],
  });
  onTestFinished(() => server.close());
  const caller = callerOf(owner);
  const values = { name: 'Notizen', url: server.url };
  const { id } = await ok<{ id: string }>(caller, 'POST', '/api/apps/connections', values);
  await ok(caller, 'POST', `/api/apps/connections/${id}/check`);
  await ok(caller, 'PUT', `/api/apps/connections/${id}/shared`, { shared: true });
  await ok(caller, 'PUT', `/api/agents/${sharedAgent}/apps/${id}`, { scope: 'all' });
}

let runCount = 0;

/**
 * Starts a run that waits for a day, in the agent's folder for chats or tasks. `start` gets the step with which the
 * run waits. Returns the paths of the run's tool servers by their names.
 */
async function startRun(
  setup: Setup,
  folder: 'chat' | 'tasks',
  start: (text: string) => Promise<unknown>,
): Promise<Record<string, string>> {
  const step = `#wait ${86_400_000 + runCount++}`;
  await start(step);
  const servers = () => {
    const starts = readFileSync(startsFile(setup), { encoding: 'utf8', flag: 'a+' }).split('\n');
    // Other runs quote the step, such as the one that chooses the chat's title.
    const isIn = new RegExp(`"cwd":"[^"]*/${folder}\\b`);
    const line = starts.find((line) => line.includes(step) && isIn.test(line));
    const found = (line ?? '').matchAll(/\\"(\w+)\\":\{[^{}]*?(\/mcp\/[\w-]+)/g);
    return Object.fromEntries([...found].map(([, name, path]) => [name, path]));
  };
  await expect.poll(servers).toHaveProperty('norv');
  return servers();
}

/** Returns one target for each tool of a run's tool server. */
async function toolsAt({ daemon }: Setup, server: string, path: string): Promise<Target[]> {
  type Listed = { result: { tools: { name: string; inputSchema: Schema }[] } };
  const { result } = await ok<Listed>(daemon, 'POST', path, { id: 1, method: 'tools/list' });
  return result.tools.map(({ name, inputSchema }) => ({
    name: server === 'norv' ? `mcp ${name}` : `mcp ${server} ${name}`,
    method: 'POST',
    path,
    slow: SLOW_TOOLS.test(name),
    sample: (context) =>
      name === 'request_approval' ? permissionRequest(context) : valueFor(inputSchema, '', context),
    envelope: (json) => `{"id":1,"method":"tools/call","params":{"name":"${name}","arguments":${json}}}`,
  }));
}

/** The decisions on the cards for which a tool call waits, by the card's type. */
const DECISIONS: { [Type in Card['type']]?: [route: string, body: object] } = {
  approval: ['approve', {}],
  setting: ['setting', {}],
  question: ['answer', { answer: 'Ja' }],
  'app-request': ['app-request', { decision: 'reject' }],
};

/** Decides every card that a tool creates, so that no call waits and its malformed input takes effect. */
export function approveAllCards(setup: Setup, person: Person, events: WebSocket): void {
  events.on('message', (data) => {
    const event: ServerEvent = JSON.parse(String(data));
    if (event.type !== 'message.new') return;
    const { id, card } = event.message;
    const [route, body] = (card && DECISIONS[card.type]) ?? [];
    // Ignore a failed request here. Faults are found in the log.
    if (route)
      setup
        .callerOf(person)
        .api('POST', `/api/messages/${id}/${route}`, body)
        .catch(() => {});
  });
}

function startsFile({ daemon }: Setup): string {
  return join(daemon.dataDir, '../starts.jsonl');
}

/** Returns a permission request of the command line. */
function permissionRequest({ random, secret }: SampleContext): object {
  const file_path = 'notiz.txt';
  const [tool_name, input] = random.pick([
    ['Read', { file_path }],
    ['Write', { file_path, content: secret }],
    ['Edit', { file_path, old_string: 'a', new_string: 'b' }],
    ['MultiEdit', { file_path, edits: [{ old_string: 'a', new_string: 'b' }] }],
    ['Glob', { pattern: '*.txt', path: '.' }],
    ['Bash', { command: 'ls' }],
    ['WebFetch', { url: 'https://firma.example', prompt: 'Lies' }],
    ['mcp__claude_ai_Post__send_email', { to: ['a@firma.example'], subject: 'Hallo', body: secret }],
  ]);
  return { tool_name, input };
}

/** Returns valid texts for arguments of tools, by the argument's name. */
function argumentValues({ ownId, name, secret, random }: SampleContext): Record<string, string> {
  const tomorrow = new Date(Date.now() + 86_400_000).toISOString();
  return {
    when: tomorrow,
    deadline: tomorrow,
    model: 'haiku',
    chat_model: 'haiku',
    heartbeat: 'alle 4h',
    schedule: 'alle 4h',
    computer_use_dirs: '~/Ablage',
    cwd: '~/Ablage',
    target: random.pick(['firma.example', ownId('projects')]),
    site: 'firma.example',
    app: 'Mail',
    agent: 'Ada',
    to: 'Ada',
    lead: 'Ada',
    agents: 'Ada',
    add: 'Ada',
    remove: 'Ada',
    department: `Abteilung von ${ownId('agents')}`,
    project: ownId('projects'),
    source: ownId('projects'),
    ref: `installed:${secret.toLowerCase()}`,
    id: ownId(random.pick(['artifacts', 'routines'])),
    name: random.pick([name, 'notiz']),
  };
}

/** Returns a value that fits the schema. */
function valueFor(schema: Schema, name: string, context: SampleContext): unknown {
  const { pick, fraction } = context.random;
  if (schema.enum) return pick(schema.enum);
  switch ([schema.type].flat()[0]) {
    case 'object': {
      const given = Object.entries(schema.properties ?? {}).filter(
        ([key]) => fraction() < 0.4 || schema.required?.includes(key),
      );
      return Object.fromEntries(given.map(([key, inner]) => [key, valueFor(inner, key, context)]));
    }
    case 'array':
      // Each person has an agent whose name is the person's secret.
      return name === 'members' ? ['Ada', context.secret] : [valueFor(schema.items ?? {}, name, context)];
    case 'boolean':
      return pick([true, false]);
    case 'integer':
    case 'number':
      return 5;
    default:
      return name.includes('task') ? context.ownId('tasks') : (argumentValues(context)[name] ?? context.name);
  }
}
