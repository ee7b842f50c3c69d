/**
 * The shared part of the stand-ins for the agent command lines. Each of them is a small program that speaks the real
 * protocol of its CLI. The prompt controls it, with steps after the last line `---`:
 *
 *   #say TEXT            streams the text word by word
 *   #half TEXT           streams the text like a model call that then breaks off; the next steps are the second try
 *   #recite FILE         streams the file, a word every 20 ms and over and over, until the run is stopped
 *   #wait MS             stays silent for a while
 *   #while FILE          stays silent for as long as the file exists
 *   #tool NAME JSON      calls a tool: those of the run's MCP servers for real, and `Write`, `Edit` and `Bash` too;
 *                        where the CLI has a permission tool, it asks that one first
 *   #insist NAME JSON    calls a tool, and calls it again if the daemon first wanted the agent to read a person's words
 *   #tokens IN OUT       what the run reports as its usage
 *   #fail KIND [CLI]     ends as that CLI does then: quota, login, session, budget or crash, and for Codex image, after
 *                        which its whole thread fails. With a name only that CLI fails, so that the next one can take over
 *   #hang                neither answers nor obeys an interrupt
 *   #deaf                plays the remaining steps even after an interrupt
 *   #played FOLDER       lets somebody play the model, as `played-turn.mjs` describes. Only in `FAKE_SCENES`
 *
 * `{url}` in a step stands for the last web address that a tool answered.
 *
 * A task's run takes its steps from the task's details in the system prompt, because a continuation has none in its
 * prompt. Lines `#next` divide the details into one block per run of the session. A run for which no block with steps
 * is left reads its prompt as above.
 *
 * In a round the steps stand in the last message of the conversation.
 *
 * With the file `FAKE_SCENES` the texts of people stay free of steps. It holds a list of `{ system, prompt, runs }`. A
 * prompt without steps plays the first entry whose `system` stands in the system prompt and whose `prompt`, if it has
 * one, stands in the prompt. `runs` has one list of steps per run of the session, and the last one is for all later
 * runs. `{artifact}` in a step stands for the first live page that the prompt names.
 *
 * Without steps, the stand-in answers with one sentence that quotes the request, and the previous one if there is any.
 *
 * Each start appends a line of JSON to the file in `FAKE_LOG`. Sessions lie in the folder `FAKE_HOME`; without one
 * nothing is kept, and whatever is resumed is missing. A call of any other tool, such as an account's connector, is
 * appended to the file in `FAKE_CONNECTOR_LOG` with the input that ran. Every tool call is appended to the file in
 * `FAKE_TOOL_LOG` as `{ name, input, output }` when it has been answered. The output holds only the texts of the answer;
 * its pictures are appended to the file in `FAKE_PICTURE_LOG`, each as a line of base64.
 */
import { execFile, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import http from 'node:http';
import { dirname, join, resolve } from 'node:path';
import { text as readAll } from 'node:stream/consumers';
import { setImmediate as breathe, setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { playedTurn } from './played-turn.mjs';

/** @typedef {Record<string, unknown>} Input */
/** @typedef {'quota' | 'login' | 'session' | 'budget' | 'crash' | 'image'} Failure */
/** @typedef {{ name: string, value: string, prompt?: string }} Step */
/** @typedef {{ url?: string, command?: string, args?: string[], env?: Record<string, string> }} Server */
/** @typedef {{ prompts: string[], usd: number, tokensIn: number, tokensOut: number, spoilt?: 'image' | 'flagged' }} Session */

/**
 * How one CLI says what happens.
 * @typedef Cli
 * @property {string} name
 * @property {Record<string, Server>} servers The run's MCP servers. One with a command starts at its first call.
 * @property {(delta: string) => void} text
 * @property {() => void} [breakOff] Abandons the message that is being streamed.
 * @property {boolean} [notifiesCancel] Reports an interrupt to the MCP server instead of closing the connection.
 * @property {(name: string, input: Input) => string} announce Announces a call and returns its id.
 * @property {(name: string, input: Input, id: string, signal: AbortSignal) => Promise<Permission>} permit
 * @property {(id: string) => object} meta What its MCP calls carry along about the call.
 * @property {(id: string, output: string) => void} toolDone
 * @property {(kind: Failure) => boolean} fails Whether this failure can happen now.
 */

/** @typedef {{ input: Input } | { refused: string }} Permission The input may come back changed. */

/**
 * The steps of a prompt, and the usage that the run reports.
 * @param {string} prompt
 * @param {Session} session
 */
export function readScene(prompt, session) {
  const { before, own } = splitPrompt(prompt);
  const scripted = parseSteps(taskDetails().split(/^#next$/m)[session.prompts.length] ?? '');
  const steps = scripted.length > 0 ? scripted : parseSteps(own).filter(({ name }) => name !== 'next');
  if (steps.length === 0) steps.push(...sceneSteps(prompt, session));
  const [tokensIn = 100, tokensOut = 20] =
    steps
      .findLast(({ name }) => name === 'tokens')
      ?.value.split(' ')
      .map(Number) ?? [];
  if (steps.every(({ name }) => name === 'tokens')) {
    const last = session.prompts.at(-1);
    const earlier = last === undefined ? (before.trim().split('\n').at(-1) ?? '') : requestOf(last);
    const value = `Du schreibst „${requestOf(prompt)}“${earlier ? `, davor „${earlier}“` : ''}.`;
    steps.push({ name: 'say', value });
  }
  return { steps, tokensIn, tokensOut };
}

/**
 * @param {string} text
 * @returns {Step[]}
 */
function parseSteps(text) {
  return text.split('\n').flatMap((line) => {
    const [, name, value = ''] = /^#([a-z]+)(?:\s+(.*))?$/.exec(line) ?? [];
    return name ? [{ name, value }] : [];
  });
}

/**
 * @param {string} prompt
 * @param {Session} session
 */
function sceneSteps(prompt, session) {
  const { FAKE_SCENES } = process.env;
  if (!FAKE_SCENES) return [];
  /** @type {{ system: string, prompt?: string, runs: string[][] }[]} */
  const scenes = JSON.parse(readFileSync(FAKE_SCENES, 'utf8'));
  const system = systemPrompt();
  const found = scenes.find((scene) => system.includes(scene.system) && prompt.includes(scene.prompt ?? ''));
  const steps = found?.runs[session.prompts.length] ?? found?.runs.at(-1) ?? [];
  const artifact = /\(id (art_\w+)/.exec(prompt)?.[1] ?? '';
  return parseSteps(steps.join('\n').replaceAll('{artifact}', artifact)).map((step) => ({ ...step, prompt }));
}

/**
 * The last message of a person or an agent in the prompt of a round, whose further lines are indented there. Other
 * prompts stay as they are.
 * @param {string} prompt
 */
function lastOfRound(prompt) {
  const block = /<group [\s\S]*\n<\/group>(?=\nDu bist dran, weil: )/.exec(prompt)?.[0];
  if (!block) return prompt;
  const messages = block.slice(0, block.lastIndexOf('\n')).split(/\n(?=\[)/);
  const message = messages.findLast((one) => !/^\[.*?\] System: /.test(one)) ?? '';
  return message.replace(/^\[.*?\] .*?: /, '').replace(/^ {2}/gm, '');
}

/** @returns {string} */
function systemPrompt() {
  const args = process.argv.slice(2);
  const codex = args.find((arg) => arg.startsWith(CODEX_SYSTEM));
  if (codex) return JSON.parse(codex.slice(CODEX_SYSTEM.length));
  return args.find((_arg, at) => ['--system-prompt', '--rules'].includes(args[at - 1] ?? '')) ?? '';
}

/** The details of the task in the system prompt; empty when the run is no task's. */
function taskDetails() {
  return /^Auftrag \(vom .*\nDetails: ([\s\S]*?)\n\nArbeitsweise:\n/m.exec(systemPrompt())?.[1] ?? '';
}

const CODEX_SYSTEM = 'developer_instructions=';
/** How the daemon asks the agent to call a tool again. */
const HELD_BACK = 'ruf sie gleich noch einmal auf';

/** @param {string} prompt */
function splitPrompt(prompt) {
  const parts = lastOfRound(prompt).split(/^---$/m);
  return { own: parts.pop() ?? '', before: parts.join('---') };
}

/**
 * The person's own words, without steps and without the blocks that the daemon puts around them.
 * @param {string} prompt
 */
function requestOf(prompt) {
  return splitPrompt(prompt)
    .own.replace(/<(\w+)(?:\s[^>]*)?>[\s\S]*?<\/\1>/g, '')
    .replace(/^#[a-z].*$/gm, '')
    .trim();
}

/**
 * Plays the steps and returns what was said since the last tool call. Rejects when the signal aborts, except
 * during the steps `#hang` and `#deaf`.
 * @param {Step[]} steps
 * @param {Cli} cli
 * @param {AbortSignal} interrupt
 * @returns {Promise<{ text: string, failed: Failure | null }>}
 */
export async function play(steps, cli, interrupt) {
  let signal = interrupt;
  let text = '';
  let gap = '';
  // Keep the placeholder until there is an address, because a step may contain the steps of another agent.
  let url = '{url}';
  for (const step of steps) {
    const { name } = step;
    const value = step.value.replaceAll('{url}', () => url);
    signal.throwIfAborted();
    switch (name) {
      case 'say':
        for (const word of (gap + value).split(/(?<=\s)(?=\S)/)) {
          signal.throwIfAborted();
          cli.text(word);
          text += word;
          await breathe();
        }
        gap = '\n';
        break;
      case 'half':
        cli.text(value);
        cli.breakOff?.();
        break;
      case 'recite':
        return recite(value, cli, signal);
      case 'wait':
        await sleep(Number(value), undefined, { signal });
        break;
      case 'while':
        while (existsSync(value)) await sleep(20, undefined, { signal });
        break;
      case 'insist':
      case 'tool': {
        let answer = await useTool(value, cli, signal);
        if (name === 'insist' && answer.includes(HELD_BACK)) answer = await useTool(value, cli, signal);
        url = /https?:\/\/[^\s"]+/.exec(answer)?.[0] ?? url;
        text = '';
        gap = '';
        break;
      }
      case 'tokens':
        break;
      case 'fail': {
        const [kind, only = cli.name] = value.trim().split(/\s+/);
        const failed = /** @type {Failure} */ (kind);
        if (only === cli.name && cli.fails(failed)) return { text, failed };
        break;
      }
      case 'deaf':
        signal = new AbortController().signal;
        break;
      case 'hang':
        await hang();
        break;
      case 'played': {
        const request = {
          system: systemPrompt(),
          prompt: step.prompt ?? '',
          tools: await toolsOf(cli.servers),
        };
        const playOn = async (/** @type {Step[]} */ more) => {
          /** @type {string[]} */
          const answers = [];
          const toolDone = (/** @type {string} */ id, /** @type {string} */ output) => {
            answers.push(output);
            cli.toolDone(id, output);
          };
          return { ...(await play(more, { ...cli, toolDone }, signal)), answers };
        };
        return playedTurn(value, request, playOn, signal);
      }
      default:
        throw new Error(`#${name} is no step`);
    }
  }
  return { text, failed: null };
}

/**
 * Lists the tools of all servers that are reached over the network.
 * @param {Record<string, Server>} servers
 * @returns {Promise<object[]>}
 */
async function toolsOf(servers) {
  const lists = Object.entries(servers).map(async ([server, { url }]) => {
    if (!url) return [];
    const answer = await postMcp(url, { id: randomUUID(), method: 'tools/list', params: {} });
    /** @type {{ name: string }[]} */
    const tools = parsedReply(answer).result.tools;
    return tools.map((tool) => ({ ...tool, name: `mcp__${server}__${tool.name}` }));
  });
  return (await Promise.all(lists)).flat();
}

/**
 * @param {string} path
 * @param {Cli} cli
 * @param {AbortSignal} signal
 * @returns {Promise<never>}
 */
async function recite(path, cli, signal) {
  const words = readFileSync(path, 'utf8').split(/(?<=\s)(?=\S)/);
  for (;;) {
    for (const word of words) {
      cli.text(word);
      await sleep(20, undefined, { signal });
    }
  }
}

/**
 * @param {string} call
 * @param {Cli} cli
 * @param {AbortSignal} signal
 * @returns {Promise<string>}
 */
async function useTool(call, cli, signal) {
  const [, name = '', json = ''] = /^(\S+)\s*(.*)$/.exec(call) ?? [];
  /** @type {Input} */
  const input = json ? JSON.parse(json) : {};
  const id = cli.announce(name, input);
  let output = '';
  try {
    const permission = await cli.permit(name, input, id, signal);
    output =
      'refused' in permission ? permission.refused : await carryOut(name, permission.input, id, cli, signal);
  } catch (error) {
    signal.throwIfAborted();
    output = error instanceof Error ? error.message : String(error);
  }
  const { FAKE_TOOL_LOG } = process.env;
  if (FAKE_TOOL_LOG) appendFileSync(FAKE_TOOL_LOG, `${JSON.stringify({ name, input, output })}\n`);
  cli.toolDone(id, output);
  return output;
}

/**
 * @param {string} name
 * @param {Input} input
 * @param {string} id
 * @param {Cli} cli
 * @param {AbortSignal} signal
 * @returns {Promise<string>}
 */
async function carryOut(name, input, id, cli, signal) {
  const [, server = '', tool = ''] = /^mcp__(.+?)__(.+)$/.exec(name) ?? [];
  const config = cli.servers[server];
  if (config?.url) return callMcp(config.url, tool, input, cli.meta(id), signal, cli.notifiesCancel);
  if (config?.command) return callStdio(config, tool, input, signal);

  const path = resolve(String(input.file_path ?? ''));
  switch (name) {
    case 'Write':
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, String(input.content));
      return 'ok';
    case 'Edit':
      writeFileSync(
        path,
        readFileSync(path, 'utf8').replace(String(input.old_string), () => String(input.new_string)),
      );
      return 'ok';
    case 'Bash':
      return (await promisify(execFile)('/bin/sh', ['-c', String(input.command)], { signal })).stdout;
    default: {
      const { FAKE_CONNECTOR_LOG } = process.env;
      if (FAKE_CONNECTOR_LOG) appendFileSync(FAKE_CONNECTOR_LOG, `${JSON.stringify({ name, input })}\n`);
      return 'ok';
    }
  }
}

/**
 * Calls a tool like an MCP client that also takes an event stream with progress.
 * @param {string} url
 * @param {string} name
 * @param {Input} args
 * @param {object} meta
 * @param {AbortSignal} signal
 * @param {boolean} [notifiesCancel] When the signal fires, keep the connection and send `notifications/cancelled`.
 * @returns {Promise<string>} The texts of the result, or the message of the error.
 */
export async function callMcp(url, name, args, meta, signal, notifiesCancel = false) {
  const id = randomUUID();
  const params = { name, arguments: args, _meta: { progressToken: randomUUID(), ...meta } };
  const call = { id, method: 'tools/call', params };
  if (!notifiesCancel) return readReply(await postMcp(url, call, signal));

  signal.throwIfAborted();
  return new Promise((resolve, reject) => {
    const cancel = () => {
      const notification = { method: 'notifications/cancelled', params: { requestId: id } };
      postMcp(url, notification).catch(() => {});
      reject(signal.reason);
    };
    signal.addEventListener('abort', cancel);
    postMcp(url, call)
      .then(readReply)
      .then(resolve, reject)
      .finally(() => signal.removeEventListener('abort', cancel));
  });
}

/**
 * Sends a message and returns the answer's body. The first `fetch` of a process would take twice as long as all the rest
 * of a short run, because it compiles its parser.
 * @param {string} url
 * @param {object} message
 * @param {AbortSignal} [signal]
 * @returns {Promise<{ body: string, isStream: boolean }>}
 */
async function postMcp(url, message, signal) {
  /** @type {import('node:http').IncomingMessage} */
  const response = await new Promise((resolve, reject) => {
    const headers = { 'content-type': 'application/json', accept: 'application/json, text/event-stream' };
    http
      .request(url, { method: 'POST', headers, agent: false, signal }, resolve)
      .on('error', reject)
      .end(JSON.stringify({ jsonrpc: '2.0', ...message }));
  });
  const isStream = response.headers['content-type']?.startsWith('text/event-stream') ?? false;
  return { body: await readAll(response), isStream };
}

/**
 * Returns the text of an answer. In a stream that is the last event: only news of the call's progress come before it.
 * @param {Awaited<ReturnType<typeof postMcp>>} answer
 */
function readReply(answer) {
  return replyText(parsedReply(answer));
}

/** @param {Awaited<ReturnType<typeof postMcp>>} answer */
function parsedReply({ body, isStream }) {
  return JSON.parse(isStream ? (body.match(/(?<=^data: ).*$/gm)?.at(-1) ?? '') : body);
}

/** @typedef {{ error?: { message: string }, result?: { content: { text?: string, data?: string }[] } }} Reply */
/** @typedef {(method: string, params: object) => Promise<Reply>} Requester */

/** @param {Reply} reply */
function replyText({ error, result }) {
  const { FAKE_PICTURE_LOG } = process.env;
  for (const { data } of result?.content ?? []) {
    if (data && FAKE_PICTURE_LOG) appendFileSync(FAKE_PICTURE_LOG, `${data}\n`);
  }
  return error?.message ?? result?.content.map(({ text }) => text ?? '').join('') ?? '';
}

/** @type {Map<Server, Promise<Requester>>} */
const stdioServers = new Map();

/**
 * Calls a tool of a server that runs as a child process. The child sees the end of its input when this process ends.
 * @param {Server} server
 * @param {string} name
 * @param {Input} args
 * @param {AbortSignal} signal
 * @returns {Promise<string>}
 */
function callStdio(server, name, args, signal) {
  const started = stdioServers.get(server) ?? startStdio(server);
  stdioServers.set(server, started);
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason);
    signal.addEventListener('abort', abort);
    started
      .then((request) => request('tools/call', { name, arguments: args }))
      .then(replyText)
      .then(resolve, reject)
      .finally(() => signal.removeEventListener('abort', abort));
  });
}

/**
 * @param {Server} server
 * @returns {Promise<Requester>}
 */
async function startStdio({ command = '', args = [], env }) {
  const child = spawn(command, args, { env: { ...process.env, ...env }, stdio: ['pipe', 'pipe', 'ignore'] });
  child.on('error', () => {});
  child.stdin.on('error', () => {});
  /** @type {Map<string, (reply: Reply) => void>} */
  const pending = new Map();
  const ended = (async () => {
    for await (const line of lines(child.stdout)) {
      const reply = JSON.parse(line);
      pending.get(reply.id)?.(reply);
    }
    return { error: { message: 'Connection closed' } };
  })();
  /** @param {object} message */
  const send = (message) => child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  /** @type {Requester} */
  const request = (method, params) => {
    const id = randomUUID();
    send({ id, method, params });
    return Promise.race([ended, new Promise((resolve) => pending.set(id, resolve))]);
  };
  const clientInfo = { name: 'stand-in', version: '0.0.0' };
  await request('initialize', { protocolVersion: '2025-06-18', capabilities: {}, clientInfo });
  send({ method: 'notifications/initialized' });
  return request;
}

/**
 * Ignores interrupts. Ends only when it is killed or when its parent process ends, so that a failed test leaves
 * nothing behind.
 */
async function hang() {
  const parent = process.ppid;
  process.on('SIGINT', () => {});
  for (;;) {
    await sleep(500);
    if (process.ppid !== parent) process.exit(1);
  }
}

/**
 * The answer of a run that must follow a schema: the text itself where it is JSON, else the least that fits.
 * @param {Schema} schema
 * @param {string} text
 * @returns {unknown}
 */
export function structuredAnswer(schema, text) {
  try {
    return JSON.parse(text);
  } catch {
    return sampleOf(schema, text);
  }
}

/**
 * @typedef {{ type?: string | string[], enum?: unknown[], required?: string[], properties?: Record<string, Schema> }} Schema
 */

/**
 * @param {Schema} schema
 * @param {string} text
 * @returns {unknown}
 */
function sampleOf(schema, text) {
  if (Array.isArray(schema.type) && schema.type.includes('null')) return null;
  if (schema.enum) return schema.enum[0];
  switch (schema.type) {
    case 'array':
      return [];
    case 'boolean':
      return false;
    case 'integer':
    case 'number':
      return 0;
    case 'string':
      return text;
    default:
      return Object.fromEntries(
        (schema.required ?? []).map((name) => [name, sampleOf(schema.properties?.[name] ?? {}, text)]),
      );
  }
}

/**
 * Notes a start, with the content of every file that the arguments name.
 * @param {string} stdin
 */
export function logStart(stdin) {
  const { FAKE_LOG } = process.env;
  if (!FAKE_LOG) return;
  const args = process.argv.slice(2);
  const files = Object.fromEntries(args.filter(isFile).map((path) => [path, readFileSync(path, 'utf8')]));
  appendFileSync(
    FAKE_LOG,
    `${JSON.stringify({ args, env: process.env, cwd: process.cwd(), stdin, files })}\n`,
  );
}

/** @param {string} path */
function isFile(path) {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/**
 * Reads the lines of a stream. Only a line feed ends a line: `readline` also splits at other characters, which JSON
 * may contain.
 * @param {import('node:stream').Readable} stream
 */
export async function* lines(stream) {
  let begun = '';
  for await (const piece of stream.setEncoding('utf8')) {
    const [first, ...more] = piece.split('\n');
    begun += first;
    for (const next of more) {
      yield begun;
      begun = next;
    }
  }
  if (begun) yield begun;
}

/** @returns {Session} */
export function newSession() {
  return { prompts: [], usd: 0, tokensIn: 0, tokensOut: 0 };
}

/**
 * @param {string} id
 * @returns {Session | null}
 */
export function loadSession(id) {
  const path = sessionPath(id);
  return path && isFile(path) ? JSON.parse(readFileSync(path, 'utf8')) : null;
}

/**
 * @param {string} id
 * @param {Session} session
 */
export function saveSession(id, session) {
  const path = sessionPath(id);
  if (!path) return;
  mkdirSync(dirname(path), { recursive: true });
  // Write the file atomically, because some tests kill this process at any moment.
  const unfinished = `${path}.${process.pid}`;
  writeFileSync(unfinished, JSON.stringify(session));
  renameSync(unfinished, path);
}

/** @param {string} id */
function sessionPath(id) {
  return process.env.FAKE_HOME ? join(process.env.FAKE_HOME, `${id}.json`) : null;
}
