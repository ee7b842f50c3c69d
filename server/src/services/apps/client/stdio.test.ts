/*
 * Runs the client against real child processes and checks the messages it sends, its size limit,
 * its error texts, its restarts and the end of the processes. Each test gets its client from
 * `start`, which also registers the closing, and most then use `call` to trigger one behaviour of
 * the inline server by name. Process states come from `/proc`, so the tests that close or kill a
 * server behind a shell need Linux.
 */
import { readFileSync } from 'node:fs';
import { expect, it, onTestFinished } from 'vitest';
import { McpClient } from './index.ts';
import type { StdioTarget } from './types.ts';

const TOKEN = 'q7Zr2mXv9LpT4wKd8NbY3hFs';

/**
 * A test server that also logs to standard output, sends requests with the same ids as the client, and has tools that
 * fail in different ways.
 */
const SERVER = String.raw`
const send = (message) => console.log(JSON.stringify(message));
const received = [];
setInterval(() => {}, 1000);
require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  received.push(JSON.parse(line));
  if (method === 'initialize') return send({ id, result: {} });
  if (method !== 'tools/call') return;
  const answer = (structuredContent) => send({ id, result: { structuredContent } });
  process.stdout.write('\n{kein json\nLadebalken\r');
  ({
    pid: () => answer(process.pid),
    ping: () => (send({ id, method: 'ping' }), send({ id, method: 'roots/list' }), answer('pong')),
    received: () => answer(received),
    large: () => answer('ä'.repeat(600)),
    hang: () => {},
    stubborn: () => (process.on('SIGTERM', () => {}), answer(process.pid)),
    deaf: () => (process.stdin.destroy(), require('fs').closeSync(0), answer('taub')),
    die: () => process.stderr.write(params.arguments.text, () => process.exit(1)),
  })[params.name]();
});`;

/**
 * Starts no process yet; the first call or `connect` does. Fields of `target` replace the defaults
 * as a whole, so `THROUGH_SHELL` changes the command and its arguments but keeps the secrets.
 */
function start(target: Partial<StdioTarget> = {}): McpClient {
  const client = new McpClient({
    transport: 'stdio',
    command: process.execPath,
    args: ['-e', SERVER],
    env: {},
    secrets: [TOKEN],
    ...target,
  });
  onTestFinished(() => client.close());
  return client;
}

/** Starts the server through a shell, which stays its parent and does not pass signals on. */
const THROUGH_SHELL = { command: 'sh', args: ['-c', '"$0" -e "$1"; true', process.execPath, SERVER] };

async function call(client: McpClient, name: string): Promise<unknown> {
  return (await client.invoke(name)).structuredContent;
}

/** The state and the parent of a process; nothing once it is gone. */
function processStatus(pid: unknown): string[] {
  try {
    // The line reads like `42 (node) S 41 …`. Splitting after the parenthesis skips the command
    // name, which leaves the state `S` and the parent `41`.
    return readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ', 2);
  } catch {
    return [];
  }
}

function isRunning(pid: unknown): boolean {
  // A zombie has ended and merely waits for its parent to collect it, so it counts as gone, like a
  // missing entry.
  return (processStatus(pid)[0] ?? 'Z') !== 'Z';
}

it('answers pings, and cancels an aborted call but not one that timed out', async () => {
  const client = start();
  expect(await call(client, 'ping')).toBe('pong');
  // The 10 ms limit is rounded to whole seconds, hence `0 s`.
  await expect(client.invoke('hang', {}, undefined, 10)).rejects.toThrow(
    'Zeitüberschreitung nach 0 s (tools/call)',
  );
  const stop = new AbortController();
  const aborted = client.invoke('hang', {}, stop.signal);
  // This round trip ensures that `hang` has been sent. A call aborted before that would fail
  // without any cancellation to observe.
  await call(client, 'pid');
  stop.abort();
  await expect(aborted).rejects.toThrow('abgebrochen');

  // The ids run: initialise 1, ping 2, the timed-out call 3, the aborted call 4. So the
  // cancellation names 4, and there is none for 3. The server's `roots/list` gets no reply.
  const received = (await call(client, 'received')) as { method?: string }[];
  expect(received.filter(({ method }) => method !== 'tools/call')).toEqual([
    {
      jsonrpc: '2.0',
      id: 1,
      method: 'initialize',
      params: {
        protocolVersion: '2025-06-18',
        capabilities: {},
        clientInfo: { name: 'norv-gateway', version: '0.8.0' },
      },
    },
    { jsonrpc: '2.0', method: 'notifications/initialized' },
    { jsonrpc: '2.0', id: 2, result: {} },
    { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: 4, reason: 'abgebrochen' } },
  ]);
});

it('refuses an answer above the size limit', async () => {
  // Each `ä` is one character but two bytes in UTF-8. The 600 make 1,200 bytes, so the limit of
  // 1,000 is exceeded only if bytes are counted.
  await expect(start().invoke('large', {}, undefined, undefined, 1000)).rejects.toThrow(
    'Antwort zu groß (über 1 kB)',
  );
});

// Of five lines the last three remain, joined by spaces, and a stack trace shrinks to its error
// line. The last two texts have 8,012 and 3,012 characters with the token in front, and not even a
// part of it may show.
it.each([
  ['nothing', '', ''],
  ['five lines', `1\n2\n3\nSchlüssel ${TOKEN}\n5\n`, ' 3 Schlüssel ••• 5'],
  [
    'a stack trace',
    "node:internal/loader:1\n  throw err;\n  ^\n\nError: Cannot find module 'x'\n    at a (b:1)\n    at c {\n  code: 'X',\n  requireStack: []\n}\n\nNode.js v20\n",
    " Error: Cannot find module 'x'",
  ],
  [
    'where its log lies',
    'Los\nnpm error code E404\nnpm error 404 @x/y is not in this registry.\nnpm error A complete log of this run can be found in: /x\n',
    ' npm error code E404 npm error 404 @x/y is not in this registry.',
  ],
  ['a token at the start of the retained part', `${TOKEN}${' '.repeat(7984)}Ende`, ' Ende'],
  ['a token at the start of the shown part', `${TOKEN} ${'x'.repeat(2987)}`, ` ••• ${'x'.repeat(2987)}`],
])('reports a server that prints %s and dies, and starts it again', async (_name, text, tail) => {
  const client = start();
  // `toMatchObject` compares the whole message. `toThrow` would accept a longer one, and the row
  // with an empty tail would prove nothing.
  await expect(client.invoke('die', { text })).rejects.toMatchObject({
    message: `Server beendet (Code 1).${tail}`,
  });
  expect(client.open).toBe(false);
  expect(await call(client, 'ping')).toBe('pong');
});

// The first command fails through an event after `spawn`, the second through an exception from it.
// Node's text for a null byte goes on to quote the argument in shortened form, which could show
// part of the token, so the expected message ends before it.
it.each<[Partial<StdioTarget>, string]>([
  [{ command: `/fehlt/${TOKEN}` }, 'spawn /fehlt/••• ENOENT'],
  [{ args: [`${'x'.repeat(115)}${TOKEN}\0`] }, "The argument 'args[0]' must be a string without null bytes."],
])('reports a server that cannot start', async (target, reason) => {
  await expect(start(target).connect()).rejects.toMatchObject({
    message: `Server konnte nicht gestartet werden: ${reason}`,
  });
});

it('reports a server that has closed its input, and starts a new one for the next call', async () => {
  const client = start();
  await call(client, 'deaf');
  // The server's interval keeps it running, so the client has to notice the closed input rather
  // than an exit.
  await expect(call(client, 'ping')).rejects.toThrow('Server beendet');
  expect(await call(client, 'ping')).toBe('pong');
});

it.each(['pid', 'stubborn'])('closing the client ends a server behind a shell (%s)', async (tool) => {
  const client = start(THROUGH_SHELL);
  const pid = await call(client, tool);
  const waiting = client.invoke('hang');
  // Its answer shows that `hang`, sent earlier on the same stream, is already waiting when the
  // client closes.
  await call(client, 'ping');
  expect(isRunning(pid)).toBe(true);
  // The `stubborn` server ignores SIGTERM, so its row passes only if closing goes beyond that
  // signal.
  void client.close();
  await expect(waiting).rejects.toThrow('geschlossen');
  await expect.poll(() => isRunning(pid)).toBe(false);
});

it('ends the server when its launcher is killed, and fails the waiting call', async () => {
  const client = start(THROUGH_SHELL);
  const pid = await call(client, 'pid');
  const waiting = client.invoke('hang');
  await call(client, 'ping');
  // The second field is the parent, here the shell. It dies by a signal and so has no exit code,
  // hence `Code null`, and the orphaned server must still be ended.
  process.kill(Number(processStatus(pid)[1]), 'SIGKILL');
  await expect(waiting).rejects.toThrow('Server beendet (Code null).');
  await expect.poll(() => isRunning(pid)).toBe(false);
});
