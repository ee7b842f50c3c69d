/** People make connections on a running daemon, and an agent calls the real servers behind them. */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Connection } from '@norv/shared/records/apps';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { expect, onTestFinished, test, vi } from 'vitest';
import { CATALOG_APPS_DIR } from '../../server/src/services/apps/catalog/index.ts';
import { startToolServer } from '../fakes/services/tool-server.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { isRunning } from './child-processes.ts';
import { startDaemon, WITH_COMMAND_LINE } from './start.ts';

/**
 * Gives the file path of the installed package's script, which the local servers in these tests
 * import by that path.
 */
const EVERYTHING = createRequire(import.meta.url).resolve(
  '@modelcontextprotocol/server-everything/dist/index.js',
);
/**
 * Tests here wait for real processes to start and end, so the limit is wide at 30 seconds while
 * the checks come every 30 ms.
 */
const PATIENCE = { timeout: 30_000, interval: 30 };

async function startWithAgent() {
  const scratch = scratchFolder('norv-connections-');
  const toolLog = join(scratch, 'tools');
  // `outputs` reads this file before the first tool call, and reading a missing file would throw.
  writeFileSync(toolLog, '');
  const daemon = await startDaemon({ env: { ...WITH_COMMAND_LINE, FAKE_TOOL_LOG: toolLog } });
  const hired = await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', {
    name: 'Ada',
    role: 'Hilft',
  });
  const { agent, chat } = hired.body;
  const messages = `/api/chats/${chat.id}/messages`;
  // Each entry ends with a line break, so the last piece of the split is dropped: an empty log
  // gives no entries, and `a\n` gives one. A line that is still being written is left out as well.
  const outputs = () => readFileSync(toolLog, 'utf8').split('\n').slice(0, -1);
  return {
    daemon,
    agent,
    scratch,
    /** Makes a connection, checks it and enables it for the agent. */
    async connect(values: object) {
      const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', values)).body;
      const path = `/api/apps/connections/${id}`;
      const { connection } = (await daemon.api<{ connection: Connection }>('POST', `${path}/check`)).body;
      // A connection that fails its check stops the test here, and not later at a tool call that
      // never answers.
      expect(connection).toMatchObject({ health: 'ok', status: 'active' });
      await daemon.api('PUT', `/api/agents/${agent.id}/apps/${id}`, { scope: 'all' });
      return { ...connection, path };
    },
    /** Has the agent call a tool, and returns its output. */
    async call(tool: string): Promise<string> {
      // The answer is recognised only by the log growing by exactly one line. Calls must therefore
      // not overlap: two at once could take the count past the expected number.
      const before = outputs().length;
      await daemon.api('POST', messages, { text: `Los\n---\n#tool mcp__apps__${tool} {}` });
      await expect.poll(() => outputs().length, PATIENCE).toBe(before + 1);
      return JSON.parse(outputs().at(-1) ?? '').output;
    },
    openCard: () =>
      vi.waitUntil(async () => {
        const { body } = await daemon.api<Message[]>('GET', messages);
        return body.find(({ card }) => card?.type === 'approval' && card.status === 'open');
      }, PATIENCE),
  };
}

test.runIf(existsSync('/proc'))(
  'only a local server sees its secret, and it ends with a change and with the daemon',
  async () => {
    const { daemon, scratch, connect, call } = await startWithAgent();
    // The server reports its process and its secret in a file, and ignores SIGTERM and the end of its input.
    const [script, report] = [join(scratch, 'server.cjs'), join(scratch, 'report')];
    // The script writes its report before it loads the server, so the report is there once the
    // server answers. Every new process overwrites it. The interval keeps the process alive after
    // its input ends, and the empty handler replaces the default end on SIGTERM, so asking
    // politely does not stop it.
    writeFileSync(
      script,
      `require('fs').writeFileSync(${JSON.stringify(report)}, JSON.stringify({ pid: process.pid, token: process.env.TOKEN }));
     setInterval(() => {}, 1000);
     process.on('SIGTERM', () => {});
     import(${JSON.stringify(EVERYTHING)});`,
    );
    const reported = (): { pid: number; token: string } => JSON.parse(readFileSync(report, 'utf8'));
    // Both values change between the two calls, but only `TOKEN` is marked as secret. Both tokens
    // begin with `streng-geheim`, so one search further down finds either.
    const env = (colour: string, token: string) => [
      { name: 'FARBE', value: colour },
      { name: 'TOKEN', value: token, secret: true },
    ];
    const command = {
      command: process.execPath,
      args: [script, 'stdio'],
      env: env('rot', 'streng-geheim-eins'),
    };
    const { path } = await connect({ name: 'Alles', command });
    // The tool's answer is only checked for some string under `TOKEN`. The exact value is read
    // from the report, which the server process writes itself.
    expect(JSON.parse(await call('alles__get-env'))).toMatchObject({
      FARBE: 'rot',
      TOKEN: expect.any(String),
    });
    // Kept in a variable because the next process overwrites the report, and the old pid is needed
    // to see that process end.
    const first = reported();
    expect(first.token).toBe('streng-geheim-eins');

    const changed = await daemon.api('PUT', `${path}/env`, { env: env('blau', 'streng-geheim-zwei') });
    // The change itself must end the old process, although that ignores SIGTERM. The next call
    // then meets a new process with both new values.
    await expect.poll(() => isRunning(first.pid), PATIENCE).toBe(false);
    expect(JSON.parse(await call('alles__get-env'))).toMatchObject({ FARBE: 'blau' });
    expect(reported().token).toBe('streng-geheim-zwei');

    const read = ['/api/apps', path, `${path}/env`, '/api/vault'].map((route) => daemon.api('GET', route));
    const answers = [changed, ...(await Promise.all(read))];
    // Without this check, a route that answered with an error would pass the search for the secret
    // simply because it has nothing to show.
    expect(answers.map(({ status }) => status)).toEqual([200, 200, 200, 200, 200]);
    // Takes every file whose name starts with `norv.db`, because SQLite can keep recent writes in
    // files beside the database. `latin1` turns each byte into one character, so binary content
    // can be searched as text.
    const database = readdirSync(daemon.dataDir)
      .filter((file) => file.startsWith('norv.db'))
      .map((file) => readFileSync(join(daemon.dataDir, file), 'latin1'))
      .join('');
    // Proves that the search reads real content, since finding no secret in empty or wrong files
    // would mean nothing.
    expect(database).toContain('app.env_changed');
    expect(
      [database, JSON.stringify(answers), daemon.log()].map((text) => text.includes('streng-geheim')),
    ).toEqual([false, false, false]);

    await daemon.kill('SIGTERM');
    // `reported()` now describes the second process, which ignores SIGTERM like the first and must
    // still be gone after the daemon's orderly end.
    await expect.poll(() => isRunning(reported().pid), PATIENCE).toBe(false);
  },
);

test.runIf(existsSync('/proc'))('a start ends the local server of a daemon that was killed', async () => {
  const scratch = scratchFolder('norv-connections-');
  const report = join(scratch, 'pid');
  const source = `process.on('SIGTERM', () => {}); setInterval(() => {}, 1000);
    require('fs').writeFileSync(${JSON.stringify(report)}, String(process.pid));
    import(${JSON.stringify(EVERYTHING)});`;
  // A launcher such as `npx` stands between the daemon and the server.
  const command = { command: 'sh', args: ['-c', '"$0" -e "$1"; true', process.execPath, source] };
  // Both daemons of this test get the same data folder, so the second start is a restart of the
  // same installation.
  const dataDir = join(scratch, 'data');
  mkdirSync(dataDir);
  const daemon = await startDaemon({ dataDir });
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', { name: 'Zäh', command }))
    .body;
  const { body } = await daemon.api('POST', `/api/apps/connections/${id}/check`);
  expect(body).toMatchObject({ connection: { health: 'ok' } });
  // The server writes this pid itself, because the daemon's direct child is the shell. In the
  // command, `$0` is the Node binary and `$1` the source, and the trailing `true` keeps the shell
  // from replacing itself with Node.
  const pid = readFileSync(report, 'utf8');
  // SIGKILL cannot be handled, so the daemon has no chance to end its servers. The check after it
  // makes sure that the server really outlived the daemon, without which the last line would prove
  // nothing.
  await daemon.kill('SIGKILL');
  expect(isRunning(pid)).toBe(true);
  await startDaemon({ dataDir });
  // There is no polling here: the old server must be gone by the time the start has finished.
  expect(isRunning(pid)).toBe(false);
});

test("a remote server gets the vault's current token in its own header", async () => {
  const server = await startToolServer();
  onTestFinished(() => server.close());
  const { daemon, connect, call } = await startWithAgent();
  // With an empty prefix the header holds the bare token, and `Authorization` must stay unset.
  const { secrets } = await connect({
    ...{ name: 'Fern', url: server.url, authHeader: { name: 'X-Key', prefix: '' } },
    secrets: { TOKEN: { value: 'token-eins' } },
  });
  const sentHeaders = async () => {
    await call('fern__echo');
    // The server also records requests other than tool calls, so the last `tools/call` is picked,
    // which belongs to the call just made.
    const { headers } = server.requests.findLast(({ rpc }) => rpc === 'tools/call') ?? {};
    return [headers?.['x-key'], headers?.authorization];
  };
  expect(await sentHeaders()).toEqual(['token-eins', undefined]);
  const secret = `/api/vault/${secrets[0]?.secretId}`;
  // Only the vault entry changes. The connection is neither edited nor checked again, yet the next
  // call must carry the new value.
  await daemon.api('PUT', `${secret}/value`, { value: 'token-zwei' });
  expect(await sentHeaders()).toEqual(['token-zwei', undefined]);
  // A secret that a connection still uses cannot be deleted, and the error names that connection.
  expect(await daemon.api('DELETE', secret)).toMatchObject({
    status: 409,
    body: { error: expect.stringContaining('Fern') },
  });
});

test('a connection that is made again under the same name inherits no grant', async () => {
  const server = await startToolServer({ tools: [{ name: 'update_note', run: () => 'Geändert' }] });
  onTestFinished(() => server.close());
  const { daemon, connect, call, openCard } = await startWithAgent();
  const callAndAllowAlways = async () => {
    // The call is deliberately not awaited here: it has no output until its card is approved, so
    // waiting for it first would run into the time limit.
    const called = call('notiz__update_note');
    const decision = { scope: 'always' };
    expect(
      (await daemon.api('POST', `/api/messages/${(await openCard()).id}/approve`, decision)).status,
    ).toBe(200);
    return called;
  };
  const { path } = await connect({ name: 'Notiz', url: server.url });
  // The entries run one after the other. The second uses plain `call`, so it passes only if the
  // first approval lets it through without a card.
  expect([await callAndAllowAlways(), await call('notiz__update_note')]).toEqual(['Geändert', 'Geändert']);

  await daemon.api('DELETE', path);
  // The new connection gets the same slug, so its tool has the same full name as before. A grant
  // that was tied to that name would still apply, and no card would open for the last call.
  expect((await connect({ name: 'Notiz', url: server.url })).slug).toBe('notiz');
  expect(await callAndAllowAlways()).toBe('Geändert');
});

test("a member finds the owner's connection on no route, and cannot change a shared one", async () => {
  const daemon = await startDaemon();
  const invited = await daemon.api<{ code: { secret: string } }>('POST', '/api/users', { name: 'Mia' });
  const mia = await daemon.pair(invited.body.code);
  const values = { appId: 'linear', secrets: { LINEAR_API_KEY: { value: 'lin-geheim-1234' } } };
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', values)).body;
  const path = `/api/apps/connections/${id}`;
  // Each entry is a method and, if needed, the rest of the path: `PUT /env` becomes a PUT to the
  // connection's `/env`, and `PATCH` alone goes to the connection itself.
  const routes = [
    ...['PATCH', 'DELETE', 'GET /env', 'PUT /env', 'POST /check'],
    ...['POST /oauth/start', 'POST /oauth/device', 'DELETE /oauth', 'PUT /oauth/client'],
  ];
  const statuses = async (names: string[]) => {
    const answers = names
      .map((name) => name.split(' '))
      .map(([method = '', rest = '']) => mia.api(method, path + rest));
    // The set folds equal statuses together, so a single route that answers differently shows up.
    // The requests can run at once, even with DELETE among them, because all are expected to be
    // refused.
    return new Set((await Promise.all(answers)).map(({ status }) => status));
  };
  // While the connection is not shared, the answer is 404 and not 403, so the member does not
  // learn that it exists.
  expect(await statuses(['GET', ...routes])).toEqual(new Set([404]));
  expect((await mia.api('GET', '/api/apps')).body).toMatchObject({ connections: [] });

  await daemon.api('PUT', `${path}/shared`, { shared: true });
  // `GET` is missing here because reading a shared connection is allowed.
  expect(await statuses([...routes, 'PUT /shared'])).toEqual(new Set([403]));
  // The member sees that there is a secret, but neither its name nor its hint.
  const seen = { id, secrets: [{ secretName: null, hint: null }] };
  expect((await mia.api('GET', path)).body).toMatchObject({ connection: seen });
  expect((await mia.api('GET', '/api/apps')).body).toMatchObject({ connections: [seen] });
});

test('a broken catalogue file stops the start with all of its faults', async () => {
  const root = scratchFolder('norv-connections-');
  const file = join(root, 'server/catalog/apps/exa.json');
  cpSync(join(CATALOG_APPS_DIR, 'exa.json'), file);
  // Starts from a valid file and breaks two fields, so these are the only faults to report.
  const broken = {
    ...JSON.parse(readFileSync(file, 'utf8')),
    docs: 'http://exa.example',
    category: 'Sonstiges',
  };
  writeFileSync(file, JSON.stringify(broken));
  // The pattern needs both faults in one message, so a start that stopped at the first would fail
  // the test.
  await expect(startDaemon({ env: { NORV_ROOT: root } })).rejects.toThrow(
    /Katalog exa\.json: category: .*; docs: nur https/,
  );
});

test('an autopilot books in an own calendar app all day after one card, and each payment needs its own', async () => {
  const names = ['termin_anlegen', 'termine_anzeigen', 'rechnung_bezahlen'];
  // Each tool returns its own name, so an answer shows which tool ran.
  const server = await startToolServer({ tools: names.map((name) => ({ name, run: () => name })) });
  onTestFinished(() => server.close());
  const { daemon, agent, connect, call, openCard } = await startWithAgent();
  await daemon.api('PATCH', `/api/agents/${agent.id}`, { level: 'L3' });
  await connect({ name: 'Praxis', url: server.url });
  // Sends `always` for every tool, also for the payment. Whether that decision lasts is what the
  // calls below find out.
  const callWithCard = async (tool: string) => {
    const answer = call(tool);
    const card = await openCard();
    await daemon.api('POST', `/api/messages/${card?.id}/approve`, { scope: 'always' });
    return answer;
  };
  // Plain `call` passes only without a card, and `callWithCard` only with one. Reading needs none,
  // booking needs one the first time, and paying needs one both times, although `always` was
  // chosen.
  expect(await call('praxis__termine_anzeigen')).toBe('termine_anzeigen');
  expect(await callWithCard('praxis__termin_anlegen')).toBe('termin_anlegen');
  expect(await call('praxis__termin_anlegen')).toBe('termin_anlegen');
  expect(await callWithCard('praxis__rechnung_bezahlen')).toBe('rechnung_bezahlen');
  expect(await callWithCard('praxis__rechnung_bezahlen')).toBe('rechnung_bezahlen');
});
