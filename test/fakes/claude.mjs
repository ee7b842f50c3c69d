#!/usr/bin/env node
/**
 * Stands in for the Claude CLI: one-shot with the prompt on standard input, or one turn per line of stream-JSON for
 * as long as standard input stays open. `scenario.mjs` describes how prompts control it.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { text as readAll } from 'node:stream/consumers';
import {
  callMcp,
  lines,
  loadSession,
  logStart,
  newSession,
  play,
  readScene,
  saveSession,
  structuredAnswer,
} from './scenario.mjs';

const args = process.argv.slice(2);

/** @param {string} name */
function option(name) {
  const at = args.indexOf(name);
  return at < 0 ? undefined : args[at + 1];
}

/** @param {string} name */
function list(name) {
  return option(name)?.split(',').filter(Boolean) ?? [];
}

const model = option('--model') ?? 'sonnet';
const resumed = option('--resume');
const sessionId = resumed ?? option('--session-id') ?? randomUUID();
const schema = option('--json-schema');
const config = option('--mcp-config');
/** @type {Record<string, import('./scenario.mjs').Server>} */
const servers = config ? JSON.parse(readFileSync(config, 'utf8')).mcpServers : {};

/** @type {AbortController | null} */
let current = null;
/** Whether a model call is running. Text after a tool's result belongs to the next call. */
let calling = false;
/** The text of the present model call. */
let said = '';
let messageId = '';
/**
 * The session as a long-lived process remembers it, also when sessions are not stored.
 * @type {import('./scenario.mjs').Session | null}
 */
let kept = null;
let usage = { tokensIn: 0, tokensOut: 0 };

/** @param {object} line */
function print(line) {
  process.stdout.write(`${JSON.stringify({ ...line, session_id: sessionId })}\n`);
}

/** @param {object} event */
function stream(event) {
  if (args.includes('--include-partial-messages')) print({ type: 'stream_event', event });
}

/** @param {object[]} content */
function assistant(content) {
  print({ type: 'assistant', message: { id: messageId, role: 'assistant', model, content } });
}

/**
 * Ends a turn with an error of the model's interface, which the CLI first prints as a message of its own making.
 * @param {import('./scenario.mjs').Session} session
 * @param {string} text
 * @param {{ error: string } & Record<string, unknown>} details
 */
function apiError(session, text, details) {
  const message = {
    id: randomUUID(),
    role: 'assistant',
    model: '<synthetic>',
    content: [{ type: 'text', text }],
  };
  print({ type: 'assistant', message, ...details });
  result(session, { error: text });
}

function endMessage() {
  if (said) assistant([{ type: 'text', text: said }]);
  said = '';
}

function modelCall() {
  if (calling) return;
  calling = true;
  const counts = { input_tokens: usage.tokensIn, output_tokens: 1 };
  messageId = `msg_${randomUUID()}`;
  stream({ type: 'message_start', message: { id: messageId, model, usage: counts } });
}

/** @type {import('./scenario.mjs').Cli} */
const cli = {
  name: 'claude',
  servers,
  text(delta) {
    modelCall();
    said += delta;
    stream({ type: 'content_block_delta', delta: { type: 'text_delta', text: delta } });
  },
  breakOff() {
    said = '';
    calling = false;
  },
  notifiesCancel: true,
  announce(name, input) {
    modelCall();
    endMessage();
    const id = `toolu_${randomUUID()}`;
    stream({ type: 'content_block_start', content_block: { type: 'tool_use', id, name } });
    assistant([{ type: 'tool_use', id, name, input }]);
    return id;
  },
  async permit(name, input, id, signal) {
    if (!offered(name)) return { refused: `No such tool available: ${name}` };
    if (list('--allowedTools').some((allowed) => name === allowed || name.startsWith(`${allowed}__`))) {
      return { input };
    }
    const [, server = '', tool = ''] =
      /^mcp__(.+?)__(.+)$/.exec(option('--permission-prompt-tool') ?? '') ?? [];
    const url = servers[server]?.url;
    if (!url) return { refused: `${name} has not been granted` };
    const question = { tool_name: name, input, tool_use_id: id };
    const answer = JSON.parse(await callMcp(url, tool, question, cli.meta(id), signal, true));
    return answer.behavior === 'allow' ? { input: answer.updatedInput } : { refused: answer.message };
  },
  meta: (id) => ({ 'claudecode/toolUseId': id }),
  toolDone(id, output) {
    print({
      type: 'user',
      message: { content: [{ type: 'tool_result', tool_use_id: id, content: output }] },
    });
    calling = false;
  },
  fails(kind) {
    if (kind === 'session') return resumed !== undefined;
    if (kind === 'image') return false;
    if (kind === 'login') return Boolean(process.env.CLAUDE_CODE_OAUTH_TOKEN) || !hasOwnLogin();
    return true;
  },
};

/** @param {string} name */
function offered(name) {
  if (list('--disallowedTools').includes(name)) return false;
  if (!name.startsWith('mcp__')) return list('--tools').includes(name);
  // The connectors of the person's account are available without an entry in the configuration.
  if (name.startsWith('mcp__claude_ai_')) return !args.includes('--strict-mcp-config');
  return Object.keys(servers).some((server) => name.startsWith(`mcp__${server}__`));
}

function hasOwnLogin() {
  const folder = process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude');
  return existsSync(join(folder, '.credentials.json'));
}

/**
 * The line that ends a turn.
 * @param {import('./scenario.mjs').Session} session
 * @param {{ text?: string, error?: string, subtype?: string }} end
 */
function result(session, { text = '', error, subtype = error ? 'error_during_execution' : 'success' }) {
  print({
    type: 'result',
    subtype,
    is_error: error !== undefined,
    ...(error ? { errors: [error] } : { result: text }),
    ...(schema && !error && { structured_output: structuredAnswer(JSON.parse(schema), text) }),
    // The cost of the whole session, including the time before it was resumed.
    total_cost_usd: session.usd,
    usage: { input_tokens: usage.tokensIn, output_tokens: usage.tokensOut },
    modelUsage: { [model]: {} },
  });
}

const MISSING = `No conversation found with session ID: ${sessionId}`;

/**
 * @param {string} prompt
 * @returns {Promise<boolean>} Whether the turn ended well.
 */
async function turn(prompt) {
  const session = loadSession(sessionId) ?? kept ?? (resumed ? null : newSession());
  if (!session) {
    result(newSession(), { error: MISSING });
    return process.exit(1);
  }
  kept = session;
  const scene = readScene(prompt, session);
  usage = scene;
  session.prompts.push(prompt);
  session.usd += (usage.tokensIn * 3 + usage.tokensOut * 15) / 1_000_000;
  saveSession(sessionId, session);

  calling = false;
  said = '';
  current = new AbortController();
  const { signal } = current;
  try {
    const { text, failed } = await play(scene.steps, cli, signal);
    endMessage();
    if (calling) stream({ type: 'message_delta', usage: { output_tokens: usage.tokensOut } });
    if (failed) return fail(failed, session);
    result(session, { text });
    return true;
  } catch (error) {
    if (!signal.aborted) throw error;
    result(session, { error: 'Request was aborted' });
    return false;
  } finally {
    current = null;
  }
}

/**
 * @param {import('./scenario.mjs').Failure} kind
 * @param {import('./scenario.mjs').Session} session
 */
function fail(kind, session) {
  switch (kind) {
    case 'quota': {
      const limit = {
        status: 'rejected',
        resetsAt: Math.round(Date.now() / 1000) + 3600,
        rateLimitType: 'five_hour',
      };
      print({ type: 'rate_limit_event', rate_limit_info: limit });
      const params = { rate_limit_info: limit };
      apiError(session, 'You have reached your usage limit', {
        error: 'rate_limit',
        api_error: 'usage_limit_reached',
        api_error_params: params,
      });
      return false;
    }
    case 'login':
      apiError(session, 'Failed to authenticate: 401 OAuth token has been revoked', {
        error: 'authentication_failed',
      });
      return false;
    case 'session':
      result(session, { error: MISSING });
      return false;
    case 'budget':
      result(session, {
        error: `Reached maximum budget ($${option('--max-budget-usd') ?? 0})`,
        subtype: 'error_max_budget_usd',
      });
      return false;
    case 'image':
    case 'crash':
      process.stderr.write('Segmentation fault\n');
      return process.exit(139);
  }
}

async function main() {
  if (args[0] === '--version') {
    logStart('');
    process.stdout.write('0.0.0 (stand-in)\n');
    return;
  }
  if (!resumed && loadSession(sessionId)) {
    process.stderr.write(`Session ID ${sessionId} is already in use\n`);
    process.exit(1);
  }
  let leaving = false;
  process.on('SIGINT', () => {
    leaving = true;
    if (current) current.abort();
    else process.exit(130);
  });

  if (option('--input-format') !== 'stream-json') {
    const prompt = await readAll(process.stdin);
    logStart(prompt);
    print({ type: 'system', subtype: 'init', model });
    return exit(await turn(prompt));
  }

  let turns = Promise.resolve(true);
  let started = false;
  for await (const line of lines(process.stdin)) {
    if (!started) logStart(line);
    started = true;
    const message = JSON.parse(line);
    if (message.type === 'control_request') {
      const { request_id } = message;
      print({ type: 'control_response', response: { subtype: 'success', request_id } });
      current?.abort();
      continue;
    }
    const prompt = message.message.content.at(-1).text;
    turns = turns.then(async () => {
      print({ type: 'system', subtype: 'init', model });
      const well = await turn(prompt);
      if (leaving) process.exit(130);
      return well;
    });
  }
  await exit(await turns);
}

/**
 * Ends the process after the pipe has taken all output. `process.exit` would drop the rest of a long line.
 * @param {boolean} endedWell
 */
async function exit(endedWell) {
  await new Promise((resolve) => process.stdout.write('', resolve));
  process.exit(endedWell ? 0 : 1);
}

await main();
