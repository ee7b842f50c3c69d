/** The daemon's MCP client against the protocol's official example servers. */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { type ClientTarget, McpClient } from '../../server/src/services/apps/client/index.ts';
import { isRunning } from '../daemon/child-processes.ts';
import { scratchFolder } from '../scratch-folder.ts';

/**
 * An ES module has no `require` of its own. `resolve` is needed for file paths that can be handed
 * to a child process as arguments.
 */
const require = createRequire(import.meta.url);
const EVERYTHING = require.resolve('@modelcontextprotocol/server-everything/dist/index.js');
const FILESYSTEM = require.resolve('@modelcontextprotocol/server-filesystem/dist/index.js');
/**
 * For tests that need a call still unanswered when they stop it or kill its server. `as const`
 * keeps the tuple, so that it can be spread into the arguments of `invoke`.
 */
const LONG_CALL = ['trigger-long-running-operation', { duration: 600, steps: 2 }] as const;

/**
 * The client is closed when the test ends, also after a failed expectation, so the tests need no
 * cleanup of their own.
 */
function connect(target: ClientTarget): McpClient {
  const client = new McpClient(target, 200_000);
  onTestFinished(() => client.close());
  return client;
}

/**
 * `process.execPath` is the Node binary that runs the tests, so the server does not depend on a
 * lookup in `PATH`.
 */
function nodeTarget(args: string[], env: Record<string, string> = {}): ClientTarget {
  return { transport: 'stdio', command: process.execPath, args, env };
}

/**
 * Port 0 lets the system choose. The number is read while the server listens, because `address()`
 * gives null before and after, and the port is released before it is returned so that another
 * server can bind it.
 */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await once(server.close(), 'close');
  return port;
}

/** This server listens on every interface and shows its environment, so it gets no other variables. */
async function startOverHttp(port: number) {
  const child = spawn(process.execPath, [EVERYTHING, 'streamableHttp'], {
    env: { PATH: process.env.PATH, PORT: String(port) },
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  // Listening starts before any kill, so the exit cannot be missed. `stop` may therefore run
  // twice, as in the restart test and again at its end: the second kill has no effect and the
  // promise is already settled.
  const exited = once(child, 'exit');
  const stop = async () => {
    child.kill('SIGKILL');
    await exited;
  };
  // Registered before the wait for the log, so the child is also ended when it never reports that
  // it listens.
  onTestFinished(stop);
  let log = '';
  child.stderr.on('data', (chunk) => {
    log += chunk;
  });
  // A request sent before this line appears in the log could be refused.
  await expect.poll(() => log).toContain('listening');
  const target: ClientTarget = { transport: 'http', url: `http://127.0.0.1:${port}/mcp`, headers: {} };
  return { target, stop };
}

/**
 * An answer without text becomes the string "undefined", so a comparison fails with a readable
 * difference.
 */
async function callText(client: McpClient, name: string, args?: Record<string, unknown>): Promise<string> {
  return String((await client.invoke(name, args)).content[0]?.text);
}

/** A script that runs the example server, notes its process id, and outlives the end of its input. */
function writeLingeringServer(folder: string) {
  // In `node_modules/.bin` of the folder, `npx --offline lingering` finds the script without a
  // download.
  const script = join(folder, 'node_modules/.bin/lingering');
  const pidFile = join(folder, 'pid');
  mkdirSync(join(script, '..'), { recursive: true });
  writeFileSync(join(folder, 'package.json'), '{}');
  // The process id is written before the server is imported, so an answer from the server proves
  // that the file exists. The interval keeps the process alive after its input ends, which means
  // that closing the input is not enough to stop it.
  const source = `#!/usr/bin/env node
    require('fs').writeFileSync(${JSON.stringify(pidFile)}, String(process.pid));
    setInterval(() => {}, 1000);
    import(${JSON.stringify(EVERYTHING)});`;
  // The executable bit and the first line of the script let it be started as a command by itself.
  writeFileSync(script, source, { mode: 0o755 });
  // `pid` reads the file at each call, because a restarted server overwrites it with a new id.
  return { script, pid: () => Number(readFileSync(pidFile, 'utf8')) };
}

describe.each(['stdio', 'http'])('server-everything over %s', (transport) => {
  const start = async () =>
    transport === 'stdio'
      ? nodeTarget([EVERYTHING, 'stdio'])
      : (await startOverHttp(await freePort())).target;

  it('lists its tools and gives each of twenty parallel calls its own answer', async () => {
    const client = connect(await start());
    // One message has about 40,000 UTF-16 units, or 70,000 bytes in UTF-8, so it can arrive in
    // several chunks that split a character. U+2028 is a line separator in Unicode but must not
    // end a message. The index in front tells the twenty texts apart.
    const messages = Array.from({ length: 20 }, (_, index) => `${index} ${'Grüße\u2028😀'.repeat(5000)}`);
    const [tools, picture, ...echoes] = await Promise.all([
      client.tools(),
      client.invoke('get-tiny-image'),
      ...messages.map((message) => callText(client, 'echo', { message })),
    ]);
    expect(tools.find(({ name }) => name === 'echo')?.inputSchema).toMatchObject({ required: ['message'] });
    // `Promise.all` keeps the order of the calls, so an answer given to the wrong call shows up
    // here.
    expect(echoes).toEqual(messages.map((message) => `Echo: ${message}`));
    // Read as latin1, each byte becomes one character, so the pattern can check the bytes: the PNG
    // signature in front, and `IEND` with its four-byte checksum at the end. The `s` flag lets the
    // dot match line breaks too.
    const png = Buffer.from(String(picture.content.find(({ type }) => type === 'image')?.data), 'base64');
    expect(png.toString('latin1')).toMatch(/^.PNG.{1000,}IEND.{4}$/s);
  });

  it('ends a stopped call at once and leaves nothing that keeps the process alive', async () => {
    // Only a process of its own can show that nothing is left open: `execFile` resolves when the
    // child exits, and a leftover timer or socket would hold it until the timeout ends it with an
    // error. The echo is answered while the long call is still open. The relative import resolves
    // against the working directory, which must be the root of the repository.
    const script = `
      import { McpClient } from './server/src/services/apps/client/index.ts';
      const client = new McpClient(${JSON.stringify(await start())}, 600_000);
      const stop = new AbortController();
      const call = client.invoke(...${JSON.stringify(LONG_CALL)}, stop.signal);
      await client.invoke('echo', { message: 'a' });
      stop.abort();
      await call.catch((error) => console.log(error.message));
      await client.close();`;
    const args = ['--conditions=norv-source', '--import', 'tsx', '--input-type=module', '-e', script];
    const { stdout } = await promisify(execFile)(process.execPath, args, { timeout: 120_000 });
    expect(stdout).toBe('abgebrochen\n');
  });
});

it('lists and calls server-filesystem', async () => {
  const folder = scratchFolder('norv-mcp-');
  const client = connect(nodeTarget([FILESYSTEM, folder]));
  const path = join(folder, 'Grüße.txt');
  const write = (await client.tools()).find(({ name }) => name === 'write_file');
  expect(write?.annotations).toMatchObject({ destructiveHint: true });
  await client.invoke('write_file', { path, content: 'Schöne Grüße' });
  expect(await callText(client, 'read_text_file', { path })).toBe('Schöne Grüße');
  // The path lies outside the folder given to the server. Its refusal comes back as a result with
  // `isError`, not as a rejected promise.
  expect((await client.invoke('read_text_file', { path: EVERYTHING })).isError).toBe(true);
});

it("gives a local server its own variables and only a few of the daemon's", async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  // Clears the real environment first, so that the exact comparison below does not depend on the
  // machine.
  for (const name of Object.keys(process.env)) vi.stubEnv(name, undefined);
  const daemon = { NORV_SECRETS_MASTER_KEY: 'geheim', OTHER: 'x', HOME: '/a', LANG: 'C', USER: '' };
  for (const [name, value] of Object.entries(daemon)) vi.stubEnv(name, value);
  const client = connect(nodeTarget([EVERYTHING, 'stdio'], { OWN: 'eigen', HOME: '/b' }));
  // `HOME` is set on both sides and the server's own `/b` wins over `/a`. `LANG` is passed on,
  // while the master key, `OTHER` and the empty `USER` do not appear.
  expect(JSON.parse(await callText(client, 'get-env'))).toEqual({ OWN: 'eigen', HOME: '/b', LANG: 'C' });
});

it('fails the call of a local server that is killed, and starts it again for the next', async () => {
  const server = writeLingeringServer(scratchFolder('norv-mcp-'));
  const client = connect(nodeTarget([server.script]));
  const call = client.invoke(...LONG_CALL);
  // This answer shows that the server runs and has noted its process id, so the kill below hits it
  // in the middle of the long call.
  await callText(client, 'echo', { message: 'a' });
  process.kill(server.pid(), 'SIGKILL');
  // A process ended by a signal has no exit code, hence the null in the message.
  await expect(call).rejects.toThrow('Server beendet (Code null).');
  expect(await callText(client, 'echo', { message: 'b' })).toBe('Echo: b');
});

it('leaves no process of a server that was started through npx', async () => {
  const folder = scratchFolder('norv-mcp-');
  const server = writeLingeringServer(folder);
  // Home and cache inside the scratch folder keep npx away from the user's own npm files.
  const env = { HOME: folder, npm_config_cache: join(folder, 'cache'), npm_config_update_notifier: 'false' };
  const client = connect({
    transport: 'stdio',
    command: 'npx',
    args: ['--offline', 'lingering'],
    env,
    cwd: folder,
  });
  await client.connect();
  // The noted id belongs to the server itself, not to `npx`, so ending only the command that was
  // started would leave it running.
  expect(isRunning(server.pid())).toBe(true);
  await client.close();
  await expect.poll(() => isRunning(server.pid())).toBe(false);
});

it('reports the expired session after a restart of the server, and a new client works', async () => {
  const port = await freePort();
  const { target, stop } = await startOverHttp(port);
  const client = connect(target);
  await callText(client, 'echo', { message: 'a' });
  // The new server takes the same port, so the client's address stays valid while its session is
  // unknown there.
  await stop();
  await startOverHttp(port);
  // The client reports the loss and does not open a new session unasked. Only a new client does
  // that.
  await expect(client.invoke('echo', { message: 'b' })).rejects.toThrow('Sitzung beim Server abgelaufen');
  expect(await callText(connect(target), 'echo', { message: 'c' })).toBe('Echo: c');
});
