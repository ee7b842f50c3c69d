#!/usr/bin/env node
/**
 * Stands in for the Grok CLI: one-shot with the prompt in a file and the MCP servers in the run folder, or `agent
 * stdio` for one prompt after the other. `scenario.mjs` describes how prompts control it.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { notify, serve } from './json-rpc.mjs';
import {
  loadSession,
  logStart,
  newSession,
  play,
  readScene,
  saveSession,
  structuredAnswer,
} from './scenario.mjs';

/** @typedef {import('./scenario.mjs').Session} Session */
/** @typedef {import('./scenario.mjs').Cli} Cli */
/** @typedef {import('./scenario.mjs').Input} Input */
/** @typedef {Record<string, { url?: string }>} Servers */

const args = process.argv.slice(2);

/** @param {string} name */
function option(name) {
  const at = args.indexOf(name);
  return at < 0 ? undefined : args[at + 1];
}

const QUOTA = 'You hit your weekly limit. Purchase credits to continue.';
const LOGIN = 'To sign in, open this URL in your browser: https://accounts.example.com/device\n';

/** Grok's own names for tools. It calls the tools of MCP servers through its tool `use_tool`. */
const NAMES = /** @type {Record<string, string>} */ ({
  Bash: 'run_terminal_command',
  Write: 'write',
  Edit: 'search_replace',
  WebSearch: 'web_search',
});

/**
 * @param {string} name
 * @param {Input} input
 * @returns {{ name: string, input: Input }}
 */
function ownCall(name, input) {
  if (!name.startsWith('mcp__')) return { name: NAMES[name] ?? name, input };
  return { name: 'use_tool', input: { tool_name: name.replace('mcp__', ''), tool_input: input } };
}

/**
 * The steps of a prompt, which its session keeps.
 * @param {string} id
 * @param {Session} session
 * @param {string} prompt
 */
function sceneOf(id, session, prompt) {
  const scene = readScene(prompt, session);
  session.prompts.push(prompt);
  saveSession(id, session);
  return scene;
}

function crash() {
  process.stderr.write('Segmentation fault\n');
  return process.exit(139);
}

/** Prints the request to sign in, and waits forever, because nobody signs in. */
function waitForLogin() {
  process.on('SIGINT', () => process.exit(130));
  process.stderr.write(LOGIN);
  return new Promise(() => setInterval(() => {}, 1000));
}

/** @returns {Servers} */
function projectServers() {
  /** @type {Servers} */
  const found = {};
  let name = '';
  for (const line of readFileSync('.grok/config.toml', 'utf8').split('\n')) {
    name = /^\[mcp_servers\.(\w+)\]$/.exec(line)?.[1] ?? name;
    const url = /^url = (".*")$/.exec(line)?.[1];
    if (url) found[name] = { url: JSON.parse(url) };
  }
  return found;
}

async function oneShot() {
  logStart('');
  const prompt = readFileSync(option('--prompt-file') ?? '', 'utf8');
  const servers = projectServers();
  const resumed = option('-r');
  const id = resumed ?? option('-s') ?? randomUUID();
  const model = option('-m');
  const session = resumed ? loadSession(resumed) : newSession();
  if (!session) {
    process.stderr.write(`Session ${id} not found locally, restoring it from your account\n`);
    return waitForLogin();
  }
  const abort = new AbortController();
  process.on('SIGINT', () => abort.abort());

  /** @param {object} line */
  const print = (line) => process.stdout.write(`${JSON.stringify({ ...line, session_id: id })}\n`);
  /** @param {object} event */
  const stream = (event) => print({ type: 'stream_event', event });
  let calling = false;
  const modelCall = () => {
    if (!calling) stream({ type: 'message_start', message: { model } });
    calling = true;
  };
  const chat = option('--tools') !== undefined;
  /** @type {Cli} */
  const cli = {
    name: 'grok',
    servers,
    text(delta) {
      modelCall();
      stream({ type: 'content_block_delta', delta: { type: 'text_delta', text: delta } });
    },
    announce(name, input) {
      modelCall();
      const call = { type: 'tool_use', id: randomUUID(), ...ownCall(name, input) };
      stream({ type: 'content_block_start', content_block: { ...call, input: {} } });
      print({ type: 'assistant', message: { content: [call] } });
      return call.id;
    },
    permit: async (name, input) =>
      chat && !name.startsWith('mcp__') ? { refused: `Unknown tool: ${name}` } : { input },
    meta: () => ({}),
    toolDone() {
      calling = false;
    },
    fails: (kind) => kind !== 'budget' && kind !== 'image' && (kind !== 'session' || resumed !== undefined),
  };
  print({ type: 'system', subtype: 'init', model });
  const { steps, tokensIn, tokensOut } = sceneOf(id, session, prompt);
  const { text, failed } = await play(steps, cli, abort.signal).catch((error) => {
    if (!abort.signal.aborted) throw error;
    return process.exit(130);
  });
  if (failed === 'crash') return crash();
  if (failed === 'login') return waitForLogin();
  const error = failed && { quota: QUOTA, session: `Session ${id} not found`, budget: '', image: '' }[failed];
  const schema = option('--json-schema');
  print({
    type: 'result',
    subtype: error ? 'error_during_execution' : 'success',
    is_error: Boolean(error),
    ...(error ? { errors: [error] } : { result: text }),
    ...(schema && !error && { structured_output: structuredAnswer(JSON.parse(schema), text) }),
    total_cost_usd: 0,
    usage: { input_tokens: tokensIn, output_tokens: tokensOut },
  });
  process.exit(error ? 1 : 0);
}

async function agent() {
  /** @type {Map<string, { session: Session, servers: Servers }>} */
  const open = new Map();
  /** @type {AbortController | null} */
  let current = null;
  let leaving = false;
  /** @param {{ name: string, url: string }[]} servers */
  const byName = (servers) => Object.fromEntries(servers.map(({ name, url }) => [name, { url }]));
  const profile = readFileSync(option('--agent-profile') ?? '', 'utf8');

  process.on('SIGINT', () => {
    if (!current) process.exit(130);
    leaving = true;
    current.abort();
  });
  await serve({
    initialize: () => ({ protocolVersion: 1 }),
    'session/new': ({ mcpServers }) => {
      const sessionId = randomUUID();
      open.set(sessionId, { session: newSession(), servers: byName(mcpServers) });
      return { sessionId };
    },
    'session/resume': ({ sessionId, mcpServers }) => {
      const session = loadSession(sessionId);
      if (!session) throw new Error('Resource not found');
      open.set(sessionId, { session, servers: byName(mcpServers) });
    },
    'session/set_model': () => {},
    'session/cancel': () => current?.abort(),
    'session/prompt': async ({ sessionId, prompt }) => {
      const { session, servers } = open.get(sessionId) ?? {};
      if (!session || !servers) throw new Error('Session not found');
      current = new AbortController();
      const { signal } = current;
      /** @param {object} update */
      const tell = (update) => notify('session/update', { sessionId, update });
      /** @type {Cli} */
      const cli = {
        name: 'grok',
        servers,
        text: (text) => tell({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } }),
        announce(name, input) {
          const call = ownCall(name, input);
          tell({ sessionUpdate: 'tool_call_delta_chunk', name: call.name });
          tell({ sessionUpdate: 'tool_call', title: call.name, rawInput: call.input });
          return randomUUID();
        },
        permit: async (name, input) =>
          /^tools: /m.test(profile) && !name.startsWith('mcp__')
            ? { refused: `Unknown tool: ${name}` }
            : { input },
        meta: () => ({}),
        toolDone: () => {},
        fails: (kind) => !['budget', 'session', 'image'].includes(kind),
      };
      const {
        steps,
        tokensIn: inputTokens,
        tokensOut: outputTokens,
      } = sceneOf(sessionId, session, prompt[0].text);
      const _meta = { usage: { inputTokens, cachedReadTokens: 0, outputTokens } };
      try {
        const { failed } = await play(steps, cli, signal);
        if (failed === 'crash') return crash();
        if (failed) throw new Error(failed === 'quota' ? QUOTA : 'Not signed in');
        return { stopReason: 'end_turn', _meta };
      } catch (error) {
        if (!signal.aborted) throw error;
        return { stopReason: 'cancelled', _meta };
      } finally {
        current = null;
        if (leaving) process.exit(130);
      }
    },
  });
  process.exit(0);
}

if (args[0] === 'agent' && args.at(-1) === 'stdio') await agent();
else if (args[0] === '--version') process.stdout.write('0.0.0 (stand-in)\n');
else await oneShot();
