/** The tools of a running agent, as targets. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ServerEvent } from '@norv/shared/events';
import { expect } from 'vitest';
import type { WebSocket } from 'ws';
import { ok } from '../../requests.ts';
import type { Person, Setup } from './setup.ts';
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

/** Restarts the daemon with the stand-in for the Claude command line, which logs the address of its tools. */
export function restartWithClaude(setup: Setup, more: Record<string, string> = {}): Promise<void> {
  return setup.restart({
    ...more,
    NORV_RUNTIME: 'claude',
    NORV_CLAUDE_BIN: join(import.meta.dirname, '../../../fakes/claude.mjs'),
    CLAUDE_CODE_OAUTH_TOKEN: 'token',
    FAKE_LOG: startsFile(setup),
  });
}

/** Starts a long turn. Returns one target for each of its tools, and some for the protocol around them. */
export async function toolsOfRun(setup: Setup, person: Person, chatId: string): Promise<Target[]> {
  const caller = setup.callerOf(person);
  await ok(caller, 'POST', `/api/chats/${chatId}/messages`, { text: 'Warte\n---\n#wait 86400000' });
  const address = () => {
    const starts = readFileSync(startsFile(setup), { encoding: 'utf8', flag: 'a+' }).split('\n');
    // Tasks that the restart interrupted start the command line as well, in their own folders.
    const ofChat = starts.find((line) => /"cwd":"[^"]*\/chat"/.test(line) && line.includes('#wait 86400000'));
    return /norv\\":.*?(\/mcp\/[\w-]+)/.exec(ofChat ?? '')?.[1];
  };
  await expect.poll(address).toBeDefined();
  const path = address() ?? '';

  type Listed = { result: { tools: { name: string; inputSchema: Schema }[] } };
  const { result } = await ok<Listed>(caller, 'POST', path, { id: 1, method: 'tools/list' });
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
    ...result.tools.map(({ name, inputSchema }) =>
      target(name, {
        slow: SLOW_TOOLS.test(name),
        sample: (context) =>
          name === 'request_approval' ? permissionRequest(context) : valueFor(inputSchema, '', context),
        envelope: (json) => `{"id":1,"method":"tools/call","params":{"name":"${name}","arguments":${json}}}`,
      }),
    ),
  ];
}

/** Approves every card that a tool creates, so that no call waits and its malformed input takes effect. */
export function approveAllCards(setup: Setup, person: Person, events: WebSocket): void {
  events.on('message', (data) => {
    const event: ServerEvent = JSON.parse(String(data));
    if (event.type !== 'message.new') return;
    const { id, card } = event.message;
    if (card?.type !== 'approval' && card?.type !== 'setting') return;
    // Ignore a failed request here. Faults are found in the log.
    setup
      .callerOf(person)
      .api('POST', `/api/messages/${id}/${card.type === 'approval' ? 'approve' : 'setting'}`, {})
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

/** Valid texts for arguments of tools, by the argument's name. */
const ARGUMENT_VALUES: Record<string, string> = {
  when: new Date(Date.now() + 86_400_000).toISOString(),
  model: 'haiku',
  chat_model: 'haiku',
  heartbeat: 'alle 4h',
  schedule: 'alle 4h',
  computer_use_dirs: '~/Ablage',
  target: 'firma.example',
  site: 'firma.example',
};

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
      return [valueFor(schema.items ?? {}, name, context)];
    case 'boolean':
      return pick([true, false]);
    case 'integer':
    case 'number':
      return 5;
    default:
      return name.includes('task') ? context.ownId('tasks') : (ARGUMENT_VALUES[name] ?? context.name);
  }
}
