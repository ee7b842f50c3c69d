/*
 * Checks how the pool turns a stored connection into an MCP client, shares that client between
 * calls, and replaces or closes it. Most tests build a scene, create a connection in it and call a
 * tool through `apps.pool.invokeTool`; a few inspect the output of `buildTarget` or
 * `besideCommand` directly. Remote cases talk to a fake HTTP server that records its requests,
 * while local cases start a real Node process and steer it through files in a scratch folder.
 * Calls are often held open on purpose, so that a change hits them while they run.
 */
import { chmodSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { deferred } from '#base/async/deferred.ts';
import { startToolServer, type ToolServerSettings } from '../../../../../test/fakes/services/tool-server.ts';
import { scratchFolder } from '../../../../../test/scratch-folder.ts';
import { ConnectionLost } from '../client/index.ts';
import { changeEnv } from '../connections/local.ts';
import { removeConnection } from '../connections/removal.ts';
import { connectionScene, MIA } from '../connections/testing.ts';
import type { NewConnection } from '../index.ts';
import { checkConnection } from '../tools/check.ts';
import { IDLE_MS } from './index.ts';
import { besideCommand, buildTarget } from './target.ts';

const ACCESS = { consumerType: 'connection', consumerId: 'app_test' } as const;

/**
 * The server settings pass through, so a test can hold back a tool or intercept requests. Every
 * `call` acts as agent `agt_a`, which lets a test find its own entries in the vault's access log.
 */
async function remoteScene(settings: Partial<ToolServerSettings> = {}) {
  const scene = connectionScene();
  const server = await startToolServer(settings);
  onTestFinished(() => server.close());
  const call = (connectionId: string) =>
    scene.apps.pool.invokeTool({ connectionId, name: 'echo' }, {}, { agentId: 'agt_a' });
  return { ...scene, server, call };
}

// Each row lists only the target fields it cares about, but a listed field must match completely.
// In the first row the value is trimmed before the Base64 step, so `jürgen:abc` becomes
// `asO8cmdlbjphYmM=`, while `secrets` keeps the untrimmed value, the encoded one and the full
// header. In the last row the order of `secrets` shows the sources: `PIN` from the vault, then the
// token among the arguments, then `API_KEY`, whose plain value merely looks secret. `FARBE` is not
// masked.
test.each<[NewConnection, object]>([
  [
    { appId: 'atlassian', secrets: { ATLASSIAN_API_TOKEN: { value: ' jürgen:abc ' } } },
    {
      headers: { Authorization: 'Basic asO8cmdlbjphYmM=' },
      secrets: [' jürgen:abc ', 'asO8cmdlbjphYmM=', 'Basic asO8cmdlbjphYmM='],
    },
  ],
  [
    { appId: 'neon', secrets: { NEON_API_KEY: { value: 'k' } }, options: { project: ' a&b ' } },
    { url: 'https://mcp.neon.tech/mcp?readonly=true&projectId=a%26b' },
  ],
  [
    { appId: 'posthog', secrets: { POSTHOG_API_KEY: { value: 'k' } }, options: { read_only: false } },
    { headers: { Authorization: 'Bearer k' } },
  ],
  [{ appId: 'exa' }, { headers: {}, fetch: undefined, auth: undefined }],
  [
    { appId: 'mongodb', secrets: { MDB_MCP_CONNECTION_STRING: { value: 'mongodb://db' } } },
    { command: 'npx', env: { MDB_MCP_READ_ONLY: 'true', MDB_MCP_CONNECTION_STRING: 'mongodb://db' } },
  ],
  [
    {
      command: {
        ...{ command: 'npx', args: ['--token', 'im-argument'] },
        env: [
          { name: 'API_KEY', value: 'offen' },
          { name: 'FARBE', value: 'rot' },
          { name: 'PIN', value: 'tresor', secret: true },
        ],
      },
    },
    { env: { API_KEY: 'offen', FARBE: 'rot', PIN: 'tresor' }, secrets: ['tresor', 'im-argument', 'offen'] },
  ],
])('target %# puts options and secrets where they belong', (values, expected) => {
  const { apps } = connectionScene();
  const target = buildTarget(apps, apps.rows.get(apps.create(values).id), ACCESS);
  expect(target).toEqual(expect.objectContaining(expected));
});

test('a secret that was deleted from the vault fails the call only if it is required', async () => {
  const { apps, vault } = connectionScene();
  const required = apps.create({ appId: 'linear', secrets: { LINEAR_API_KEY: { value: 'k' } } }, MIA);
  const optional = apps.create({ appId: 'exa', secrets: { EXA_API_KEY: { value: 'k' } } }, MIA);
  // Removes the values behind both connections, while their rows go on referring to them.
  // `buildTarget` throws for the reference that is required and skips the optional one, so the
  // second target has nothing to send or mask.
  vault.removeOwner(MIA);
  await expect(apps.pool.listTools(required.id)).rejects.toThrow('Persönlicher API-Key fehlt im Tresor.');
  expect(buildTarget(apps, apps.rows.get(optional.id), ACCESS)).toMatchObject({ secrets: [] });
  expect(apps.connection(required.id).secrets).toMatchObject([{ secretId: null }]);
});

// Relies on a system with user ids, since `besideCommand` otherwise puts the folder last in the
// PATH. The temporary path is resolved first because it can lie behind a symlink, as on macOS, and
// the expected PATH must name the real folder.
test("a command's folder leads the PATH only if nobody else can write to it", () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'norv-bin-')));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const command = join(folder, 'npx');
  writeFileSync(command, '', { mode: 0o755 });
  expect(besideCommand(command)).toEqual({ PATH: `${folder}${delimiter}${process.env.PATH}` });
  chmodSync(folder, 0o777);
  // Both results are empty for different reasons: the folder is now writable for everyone, and a
  // bare `npx` is not an absolute path.
  expect([besideCommand(command), besideCommand('npx')]).toEqual([{}, {}]);
});

test('calls share one client until a secret changes or it is idle, and each use is logged', async () => {
  const { apps, vault, server, call } = await remoteScene();
  const { id, secrets } = apps.create({ url: server.url, secrets: { TOKEN: { value: 'eins' } } });
  const secretId = secrets[0]?.secretId ?? '';
  // Starting both calls before either has finished covers the moment when no client exists yet. A
  // pool that stored its client only after connecting would create two.
  const [first, second] = await Promise.all([call(id), call(id)]);
  expect(second.client).toBe(first.client);
  // The comparison includes the array length, so exactly three accesses must be logged for these
  // two calls, each with the agent that caused it.
  expect(vault.accesses(secretId)).toMatchObject(
    Array(3).fill({ path: 'header.Authorization', agentId: 'agt_a' }),
  );

  // Nothing tells the pool about the new value here. The next call alone must bring a client that
  // sends it, and the old client must be closed by then.
  vault.setValue(secretId, 'zwei');
  const { client } = await call(id);
  expect(server.requests.findLast(({ rpc }) => rpc)?.headers.authorization).toBe('Bearer zwei');
  expect(first.client.open).toBe(false);

  // The limit itself still counts as in use: at `last + IDLE_MS` the client stays open, and one
  // millisecond later it is closed. The time is an argument, so the test needs no fake clock.
  apps.pool.closeIdle(client.last + IDLE_MS);
  expect(client.open).toBe(true);
  apps.pool.closeIdle(client.last + IDLE_MS + 1);
  expect(client.open).toBe(false);
  await apps.close();
  await expect(call(id)).rejects.toThrow('beendet');
});

test('a call whose session the server has lost runs in a new one, and a failure closes only its own client', async () => {
  const { apps, server, call } = await remoteScene();
  const { id } = apps.create({ url: server.url });
  await call(id);
  // The client still holds a session that the server no longer knows. The next call must succeed
  // without the caller noticing.
  server.sessions.clear();
  const { client: old } = await call(id);

  // Keeps a call pending on the old client until a new one has taken over. The order matters: the
  // call starts, the client is replaced, and only then does the old call fail. A pool that closed
  // whatever client the connection has now, instead of the one that failed, would close the new
  // one.
  const lateAnswer = deferred<never>();
  vi.spyOn(old, 'invoke').mockReturnValue(lateAnswer.promise);
  const failing = call(id);
  apps.pool.replaceClient(id);
  const { client } = await call(id);
  lateAnswer.reject(new ConnectionLost('Server nicht erreichbar'));
  await expect(failing).rejects.toThrow('nicht erreichbar');
  expect(client.open).toBe(true);
});

/** A local server that notes each order, and delivers it when the file `ready` exists. */
const SHOP = String.raw`
const { appendFileSync, existsSync } = require('fs');
const [folder] = process.argv.slice(1);
const answer = (id, result) => console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method } = JSON.parse(line);
  if (method === 'initialize') answer(id, {});
  if (method === 'tools/list') answer(id, { tools: [{ name: 'order' }] });
  if (method !== 'tools/call') return;
  appendFileSync(folder + '/orders', process.env.KEY + '\n');
  const timer = setInterval(() => {
    if (!existsSync(folder + '/ready')) return;
    clearInterval(timer);
    answer(id, { content: [{ type: 'text', text: 'bestellt von ' + process.pid }] });
  }, 20);
});`;

/**
 * Starts `SHOP` with `node -e`, where `process.argv` has no script path, so the folder is at index
 * 1. Each order appends the process's `KEY` to `orders`, which shows which environment served it,
 * and stays unanswered until `deliver` creates `ready`.
 */
function shopScene() {
  const scene = connectionScene();
  const folder = scratchFolder('norv-shop-');
  const env = (value: string) => [{ name: 'KEY', value, secret: true }];
  const command = { command: process.execPath, args: ['-e', SHOP, folder], env: env('alt') };
  const { id } = scene.apps.create({ name: 'Laden', command });
  const order = () =>
    scene.apps.pool.invokeTool({ connectionId: id, name: 'order' }, {}, { agentId: 'agt_a' });
  const orders = () => readFileSync(join(folder, 'orders'), 'utf8').trim().split('\n');
  // Reading `orders` throws until the first order has created the file. `waitFor` retries on that
  // error as well as on a wrong count.
  const hasOrders = (count: number) => vi.waitFor(() => expect(orders()).toHaveLength(count), 30_000);
  const deliver = () => writeFileSync(join(folder, 'ready'), '');
  return { ...scene, id, env, order, orders, hasOrders, deliver };
}

test('a local server finishes its calls while the connection is renamed, checked and given a new key', async () => {
  const { apps, id, env, order, orders, hasOrders, deliver } = shopScene();
  const first = order();
  // Waiting for the order to arrive ensures that the call is really running in the process before
  // the connection changes. The same holds for the waits below.
  await hasOrders(1);
  apps.change(id, { name: 'Markt' });
  const second = order();
  await hasOrders(2);
  expect((await checkConnection(apps, id)).connection.health).toBe('ok');
  changeEnv(apps, id, env('neu'), OWNER_ID);
  const third = order();
  await hasOrders(3);
  deliver();

  const answers = await Promise.all([first, second, third]);
  // The answer carries the process id, so `bestellt von 4711` gives 4711. Equal ids mean that the
  // rename and the check kept the process; the new key must have started another one.
  const pids = answers.map(({ result }) => Number(/\d+/.exec(String(result.content[0]?.text))));
  expect([orders(), pids[0] === pids[1], pids[0] === pids[2]]).toEqual([['alt', 'alt', 'neu'], true, false]);
  // Signal 0 delivers nothing and only tests whether the process exists. The replaced process must
  // exit once its last calls are answered, while the new one keeps running.
  await vi.waitFor(() => expect(() => process.kill(pids[0] ?? 0, 0)).toThrow(), 30_000);
  expect(process.kill(pids[2] ?? 0, 0)).toBe(true);
});

// `deliver` is never called in these cases, so the calls can end only by being rejected. The
// changed key leaves one call on the replaced client and one on the current client, and `end` must
// reach both.
test.each<[string, (scene: ReturnType<typeof shopScene>) => unknown]>([
  ['switched off', ({ apps, id }) => apps.change(id, { status: 'disabled' })],
  ['removed', ({ apps, id }) => removeConnection(apps, id)],
  ['closed with the daemon', ({ apps }) => apps.close()],
])('a connection that is %s ends its calls at once, also those of a replaced client', async (_, end) => {
  const scene = shopScene();
  const first = scene.order();
  await scene.hasOrders(1);
  changeEnv(scene.apps, scene.id, scene.env('neu'), OWNER_ID);
  const second = scene.order();
  await scene.hasOrders(2);
  // Attached before `end` runs, so that the rejections already have a handler and do not surface
  // as unhandled.
  const both = Promise.allSettled([first, second]);
  await end(scene);
  expect((await both).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
});

test("a member's calls go through the guarded fetch, at most eight at once", async () => {
  const released = deferred<string>();
  const { apps, server, call } = await remoteScene({
    tools: [{ name: 'echo', run: () => released.promise }],
  });
  // The connection's address does not lead to the fake server; only this replacement does. The
  // calls can therefore succeed only if the pool uses `memberFetch` for a member's connection.
  apps.memberFetch = (_url, options) => fetch(server.url, options);
  const { id } = apps.create({ url: 'https://notiz.example/mcp' }, MIA);
  const running = Array.from({ length: 8 }, () => call(id));
  // The ninth call is refused with 429 rather than queued, and the count at the end shows that it
  // never reached the server.
  await expect(call(id)).rejects.toMatchObject({ status: 429 });
  released.resolve('fertig');
  await Promise.all(running);
  expect(server.calls).toHaveLength(8);
});

test("a token follows a redirect only within its server's origin", async () => {
  const { apps, server, call } = await remoteScene();
  const other = await startToolServer();
  onTestFinished(() => other.close());
  let location = '/mcp/';
  // Reads `location` anew for each request, so the test can change the destination later. Only
  // `/mcp` is redirected; `/mcp/` is not, which prevents a loop.
  server.intercept = ({ url }, response) => url === '/mcp' && !!response.writeHead(307, { location }).end();
  const secrets = { TOKEN: { value: 'geheim' } };
  // With `X-Key` the test depends on the pool's own redirect rule, because `fetch` itself would
  // already remove `Authorization`.
  const { id } = apps.create({ url: server.url, authHeader: { name: 'X-Key', prefix: '' }, secrets });
  await call(id);
  expect(server.requests.at(-1)?.headers['x-key']).toBe('geheim');

  // The second server has another port and thus another origin. The 307 comes back as the answer,
  // and the empty request list proves that nothing was sent there.
  location = other.url;
  await expect(call(id)).rejects.toThrow('HTTP 307');
  expect(other.requests).toEqual([]);
});

test('a token in the address or in place of the command is masked', async () => {
  // The server quotes the token in its error, although the vault holds no secret for this
  // connection. The mask must therefore come from the address itself.
  const { apps, server, call } = await remoteScene({
    intercept: (_request, response) => !!response.writeHead(400).end('Unbekannt: geheim'),
  });
  await expect(call(apps.create({ url: `${server.url}?token=geheim` }).id)).rejects.toThrow('Unbekannt: •••');
  const command = { command: 'TOKEN=geheim', args: ['npx', 'notiz'] };
  expect(apps.create({ name: 'Notiz', command }).target).toBe('TOKEN=••• npx notiz');
});
