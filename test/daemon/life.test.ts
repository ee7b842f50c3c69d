/*
 * Starts daemons as processes of their own and checks what a start, an end and a refused second
 * start leave behind. `startDaemon` gives a handle for calling the API, opening a socket, reading
 * the log and sending signals; when a start fails, its promise rejects with the exit code and the
 * printed lines. A restarted daemon learns of its predecessor through the data folder, so those
 * tests pass `dataDir` on, and kill the first process before, since two daemons cannot share a
 * folder.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { networkInterfaces } from 'node:os';
import { join } from 'node:path';
import type { ServerEvent } from '@norv/shared/events';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { expect, test } from 'vitest';
import { scratchFolder } from '../scratch-folder.ts';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

/** The settings of a server, on which requests from the same machine also need a token. */
const SERVER = { NORV_MODE: 'server' };

// Node reports the exit code null for a process that a signal ended, and a number for one that
// exited by itself. The cleanup is expected in both cases.
test.each([
  ['SIGTERM', 0],
  ['SIGHUP', null],
] as const)(
  'the daemon reports its version, and removes its token and lock when a %s ends it',
  async (signal, exitCode) => {
    const daemon = await startDaemon();
    const health = await daemon.api('GET', '/api/health');
    expect(health).toMatchObject({
      status: 200,
      body: { ok: true, version: expect.stringMatching(/^\d+\.\d+\.\d+/), runtime: { name: 'mock' } },
    });
    const token = join(daemon.dataDir, 'cli.token');
    expect(statSync(token).mode & 0o777).toBe(0o600);
    expect(readFileSync(token, 'utf8')).toMatch(/^[\w-]{32}$/);

    expect(await daemon.kill(signal)).toBe(exitCode);
    const left = readdirSync(daemon.dataDir);
    expect(left).toContain('norv.db');
    // SQLite deletes its `-wal` and `-shm` files when the last connection closes properly, so a
    // leftover means that the database was not closed.
    expect(left.filter((name) => /token|-wal|-shm|lock/.test(name))).toEqual([]);
  },
);

test('a daemon whose port is taken says so, and writes no token', async () => {
  const first = await startDaemon();
  const dataDir = scratchFolder('norv-test-');
  // Not awaited here, because the rejection itself is what the next line examines. Its `s` flag
  // lets the dot run across the line breaks of the printed output.
  const second = startDaemon({ dataDir, env: { NORV_PORT: new URL(first.url).port } });
  await expect(second).rejects.toThrow(/\(exit code 1\).*Port ist schon belegt/s);
  expect(readdirSync(dataDir)).not.toContain('cli.token');
  expect((await first.api('GET', '/api/health')).status).toBe(200);
});

test('a second daemon on the same data folder is refused, whatever its port', async () => {
  const first = await startDaemon({ env: SERVER });
  const refused = `Für diesen Datenordner läuft schon ein norvd (PID ${first.process.pid}) — erst ihn beenden.`;
  await expect(startDaemon({ dataDir: first.dataDir })).rejects.toThrow(
    `(exit code 1). It printed:\n[norvd] ${refused}\n`,
  );
  // Reads the token file from the shared folder, so it fails if the refused daemon had replaced or
  // deleted the token of the first one.
  expect(await admitsCommandLine(first)).toBe(true);
});

test('a reply survives the start of a second daemon; after a kill it is marked as cancelled, and the chat answers again', async () => {
  const first = await startDaemon({ env: WITH_COMMAND_LINE });
  const { body } = await first.api<{ chat: Chat }>('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' });
  const messages = `/api/chats/${body.chat.id}/messages`;
  const says = async (daemon: TestDaemon) => (await daemon.api<Message[]>('GET', messages)).body.at(-1);

  const events = await first.socket();
  await first.api('POST', messages, { text: `Zähl\n---\n${'#say weiter\n#wait 100\n'.repeat(300)}` });
  const saysMore = () => events.next<ServerEvent>(({ type }) => type === 'message.delta');
  // The second start has to fall into a running reply, so the test waits until text arrives.
  await saysMore();
  await expect(startDaemon({ dataDir: first.dataDir })).rejects.toThrow('läuft schon ein norvd');
  await saysMore();
  expect(await says(first)).toMatchObject({ author: 'agent', status: 'streaming' });

  // SIGKILL cannot be handled, so the first daemon has no chance to mark its reply. The next start
  // has to find and mark it.
  await first.kill('SIGKILL');
  const second = await startDaemon({ dataDir: first.dataDir, env: WITH_COMMAND_LINE });
  expect(second.log()).toContain('[norvd] 1 unterbrochene Läufe als abgebrochen markiert');
  expect(await says(second)).toMatchObject({ author: 'agent', status: 'cancelled' });

  const later = await second.socket();
  await second.api('POST', messages, { text: 'Noch da?' });
  const answered = await later.next<ServerEvent>(
    (event) => event.type === 'message.updated' && event.message.status === 'done',
  );
  expect(answered).toMatchObject({ message: { author: 'agent', text: expect.stringContaining('Noch da?') } });
});

/**
 * Worked out while the file loads, because `skipIf` needs the answer when the test is declared.
 */
const hasIPv6 = Object.values(networkInterfaces()).some((all) =>
  all?.some(({ address }) => address === '::1'),
);

test.skipIf(!hasIPv6)('people and agents reach a daemon on IPv6 at the address that it prints', async () => {
  const daemon = await startDaemon({ env: { NORV_HOST: '::1' } });
  expect(daemon.log()).toContain(`läuft auf ${daemon.url} `);
  const { body } = await daemon.api<{ chat: Chat }>('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' });
  const events = await daemon.socket();
  await daemon.api('POST', `/api/chats/${body.chat.id}/messages`, { text: 'Merke dir, dass ich Tee mag' });
  // The agent creates the card with one of the daemon's tools, which it reaches at the same address.
  const laid = await events.next<ServerEvent>(
    (event) => event.type === 'message.new' && event.message.card?.type === 'setting',
  );
  expect(JSON.stringify(laid)).toContain('Tee');
});

/** Returns whether the token in the data folder is accepted by this daemon. */
async function admitsCommandLine(daemon: TestDaemon): Promise<boolean> {
  // No route has this path, so 404 means that the token was let through, and 401 that it was
  // refused.
  const ask = (token: string) => daemon.api('GET', '/api/nirgends', undefined, { 'x-norv-cli': token });
  const known = await ask(readFileSync(join(daemon.dataDir, 'cli.token'), 'utf8'));
  // The guessed token is the counter-check: a daemon that asks for no token would answer 404
  // twice, and the result would be false.
  return known.status === 404 && (await ask('geraten')).status === 401;
}
