#!/usr/bin/env node
/**
 * Stands in for the Codex CLI: `exec` for one turn with the prompt on standard input, `app-server` for one after the
 * other. `scenario.mjs` describes how prompts control it.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { text as readAll } from 'node:stream/consumers';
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
/** @typedef {{ type: string } & Record<string, unknown>} Item */

const args = process.argv.slice(2);

const SERVER =
  /^mcp_servers\.(\w+)=\{url=("(?:[^"\\]|\\.)*"),startup_timeout_sec=30,tool_timeout_sec=\d+,default_tools_approval_mode="approve"\}$/;

/** @type {Record<string, { url?: string }>} */
const servers = {};
for (const [at, arg] of args.entries()) {
  const [, name, url] = SERVER.exec(arg) ?? [];
  if (args[at - 1] === '-c' && name && url) servers[name] = { url: JSON.parse(url) };
}

const MESSAGES = {
  quota: "You've hit your usage limit. Try again at 3:14 PM.",
  login: '401 Unauthorized',
  image: 'Invalid image in your last message. Please remove it and try again.',
  flagged: 'Invalid prompt: your prompt was flagged as potentially violating our usage policy.',
};
const CODES = { quota: 'usageLimitExceeded', login: 'unauthorized', image: 'badRequest', flagged: 'other' };
/** The vendor refuses every request that contains this word. */
const FORBIDDEN = 'Verboten';

/** One turn, which reports its events through the given function. */
class Turn {
  #said = '';
  /** @type {Map<string, Item>} */
  #edits = new Map();

  /**
   * @param {(moment: 'started' | 'completed', item: Item) => void} report
   * @param {{ mayWrite: boolean, delta?: (delta: string) => void, fails: import('./scenario.mjs').Cli['fails'] }} how
   */
  constructor(report, { mayWrite, delta, fails }) {
    this.report = report;
    /** @type {import('./scenario.mjs').Cli} */
    this.cli = {
      name: 'codex',
      servers,
      text: (piece) => {
        if (!this.#said) report('started', { type: 'agent_message', text: '' });
        this.#said += piece;
        delta?.(piece);
      },
      breakOff: () => {
        this.#said = '';
      },
      announce: (name, input) => {
        this.endMessage();
        const id = randomUUID();
        const [, server, tool] = /^mcp__(.+?)__(.+)$/.exec(name) ?? [];
        if (server) report('started', { type: 'mcp_tool_call', server, tool, arguments: input });
        else if (name === 'Bash') report('started', { type: 'command_execution', command: input.command });
        else this.#edits.set(id, { type: 'file_change', changes: [{ path: input.file_path }] });
        return id;
      },
      permit: async (name, input) =>
        mayWrite || name.startsWith('mcp__') ? { input } : { refused: 'The sandbox is read-only' },
      meta: () => ({}),
      toolDone: (id) => {
        const edit = this.#edits.get(id);
        if (edit) report('completed', edit);
      },
      fails,
    };
  }

  /** Reports the text so far as one message. Codex reports a message only once another item follows it. */
  endMessage(text = this.#said) {
    if (text) this.report('completed', { type: 'agent_message', text });
    this.#said = '';
  }
}

/**
 * Plays a prompt. Its thread keeps it, with all the tokens used so far. After a broken image or a forbidden word, the
 * thread always fails.
 * @param {string} thread
 * @param {Session} session
 * @param {string} prompt
 * @param {Turn} turn
 * @param {AbortSignal} signal
 */
async function playTurn(thread, session, prompt, turn, signal) {
  const spoil = (/** @type {'image' | 'flagged'} */ spoilt) =>
    saveSession(thread, Object.assign(session, { spoilt }));
  if (prompt.includes(FORBIDDEN)) spoil('flagged');
  if (session.spoilt) return { text: '', failed: session.spoilt };
  const played = await play(stepsOf(thread, session, prompt), turn.cli, signal);
  if (played.failed === 'image') spoil('image');
  return played;
}

/**
 * @param {string} thread
 * @param {Session} session
 * @param {string} prompt
 */
function stepsOf(thread, session, prompt) {
  const { steps, tokensIn, tokensOut } = readScene(prompt, session);
  session.prompts.push(prompt);
  session.tokensIn += tokensIn;
  session.tokensOut += tokensOut;
  saveSession(thread, session);
  return steps;
}

function crash() {
  process.stderr.write('Segmentation fault\n');
  return process.exit(139);
}

/** @param {object} line */
function print(line) {
  process.stdout.write(`${JSON.stringify(line)}\n`);
}

/** @param {string} thread */
function missing(thread) {
  process.stderr.write(`Error: no rollout found for thread id ${thread}\n`);
  return process.exit(1);
}

async function exec() {
  const prompt = await readAll(process.stdin);
  logStart(prompt);
  const resumed = args.at(-3) === 'resume';
  const thread = (resumed && args.at(-2)) || randomUUID();
  const session = resumed ? loadSession(thread) : newSession();
  if (!session) return missing(thread);
  const abort = new AbortController();
  process.on('SIGINT', () => abort.abort());

  print({ type: 'thread.started', thread_id: thread });
  let begun = false;
  const turn = new Turn(
    (moment, item) => {
      if (!begun) print({ type: 'turn.started' });
      begun = true;
      print({ type: `item.${moment}`, item });
    },
    {
      mayWrite: args.includes('--dangerously-bypass-approvals-and-sandbox'),
      fails: (kind) => kind !== 'budget' && (kind !== 'session' || (resumed && !begun)),
    },
  );
  try {
    const { text, failed } = await playTurn(thread, session, prompt, turn, abort.signal);
    if (failed === 'session') return missing(thread);
    if (failed === 'crash') return crash();
    if (failed === 'quota' || failed === 'login' || failed === 'image' || failed === 'flagged') {
      turn.endMessage();
      if (!begun && (failed === 'image' || failed === 'flagged')) print({ type: 'turn.started' });
      const message = MESSAGES[failed];
      print({ type: 'error', message });
      print({ type: 'turn.failed', error: { message } });
      return process.exit(1);
    }
    const at = args.indexOf('--output-schema') + 1;
    const schema = at > 0 ? JSON.parse(readFileSync(args[at] ?? '', 'utf8')) : null;
    turn.endMessage(schema ? JSON.stringify(structuredAnswer(schema, text)) : undefined);
  } catch (error) {
    if (!abort.signal.aborted) throw error;
    return process.exit(130);
  }
  const { tokensIn, tokensOut } = session;
  const usage = { input_tokens: tokensIn, cached_input_tokens: 0, output_tokens: tokensOut };
  print({ type: 'turn.completed', usage });
  process.exit(0);
}

/** The `app-server` spells the types of items differently than `exec`. */
const SPELLING = /** @type {Record<string, string>} */ ({
  agent_message: 'agentMessage',
  mcp_tool_call: 'mcpToolCall',
  command_execution: 'commandExecution',
  file_change: 'fileChange',
});

async function appServer() {
  let mayWrite = false;
  /** @type {{ id: string, session: Session } | null} */
  let thread = null;
  /** @type {{ id: string, abort: AbortController } | null} */
  let current = null;
  let leaving = false;

  /**
   * @param {string} turnId
   * @param {string} prompt
   */
  async function run(turnId, prompt) {
    if (!thread) throw new Error('No thread');
    const { id: threadId, session } = thread;
    const abort = new AbortController();
    current = { id: turnId, abort };
    /** @type {(method: string, params: object) => void} */
    const tell = (method, params) => notify(method, { threadId, turnId, ...params });
    /** @type {(end: object) => void} */
    const end = (rest) => notify('turn/completed', { threadId, turn: { id: turnId, error: null, ...rest } });
    const turn = new Turn(
      (moment, { type, ...item }) => tell(`item/${moment}`, { item: { type: SPELLING[type], ...item } }),
      {
        mayWrite,
        delta: (delta) => tell('item/agentMessage/delta', { delta }),
        fails: (kind) => kind !== 'budget' && kind !== 'session',
      },
    );
    tell('turn/started', {});
    try {
      const { failed } = await playTurn(threadId, session, prompt, turn, abort.signal);
      turn.endMessage();
      if (failed === 'crash') return crash();
      if (failed === 'quota' || failed === 'login' || failed === 'image' || failed === 'flagged') {
        const error = { message: MESSAGES[failed], codexErrorInfo: CODES[failed] };
        return end({ status: 'failed', error });
      }
      const { tokensIn: inputTokens, tokensOut: outputTokens } = session;
      const total = { inputTokens, cachedInputTokens: 0, outputTokens };
      tell('thread/tokenUsage/updated', { tokenUsage: { total } });
      end({ status: 'completed' });
    } catch (error) {
      if (!abort.signal.aborted) throw error;
      end({ status: 'interrupted' });
    } finally {
      current = null;
      if (leaving) process.exit(130);
    }
  }

  process.on('SIGINT', () => {
    if (!current) process.exit(130);
    leaving = true;
    current.abort.abort();
  });
  await serve({
    initialize: () => ({ userAgent: 'stand-in' }),
    initialized: () => {},
    'thread/start': ({ sandbox }) => {
      mayWrite = sandbox === 'danger-full-access';
      thread = { id: randomUUID(), session: newSession() };
      return { thread: { id: thread.id } };
    },
    'thread/resume': ({ threadId, sandbox }) => {
      const session = loadSession(threadId);
      if (!session) throw new Error(`no rollout found for thread id ${threadId}`);
      mayWrite = sandbox === 'danger-full-access';
      thread = { id: threadId, session };
      return { thread: { id: threadId } };
    },
    'turn/start': ({ input }) => {
      const turnId = randomUUID();
      // Start the turn after the answer is sent, because its notifications refer to the id in that answer.
      setImmediate(() => void run(turnId, input[0].text));
      return { turn: { id: turnId, status: 'inProgress' } };
    },
    'turn/interrupt': ({ turnId }) => {
      if (current?.id === turnId) current?.abort.abort();
    },
  });
  process.exit(0);
}

if (args[0] === 'exec') await exec();
else if (args[0] === 'app-server') await appServer();
else if (args[0] === '--version') process.stdout.write('codex-cli 0.0.0 (stand-in)\n');
else process.exit(2);
