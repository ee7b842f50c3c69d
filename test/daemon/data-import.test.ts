/*
 * Moves a daemon's data to another one through an exported package, and checks how a package that
 * is being applied holds back a start. The first test exports from one daemon, pairs a device with
 * an empty server and uploads the package. The server then exits, and a new daemon on the same
 * folder applies the data, so the checks after the move go to that third daemon. The second test
 * needs only a marker file and its age.
 */
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Chat } from '@norv/shared/records/chat';
import type { Attachment, Message } from '@norv/shared/records/message';
import { afterAll, expect, test } from 'vitest';
import { isolatedEnv } from './environment.ts';
import { COMMAND_LINE_TOOL, FROM_OUTSIDE, startDaemon, type TestDaemon } from './start.ts';

const SERVER = { NORV_MODE: 'server', NORV_SETUP_CODE: 'K7Q0-ZM4A-9XSB' };
/**
 * Shared by both tests for the package, the export's environment and the second test's data
 * folder, and removed when all have ended.
 */
const folder = mkdtempSync(join(tmpdir(), 'norv-move-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** Exports the data as the desktop app does before a move. */
async function exportOf({ dataDir }: TestDaemon): Promise<Buffer> {
  const file = join(folder, 'export.tar.gz');
  const env = { ...isolatedEnv(folder), NORV_DEV: '1', NORV_DATA_DIR: dataDir };
  await promisify(execFile)(process.execPath, [COMMAND_LINE_TOOL, 'export', file], { env });
  return readFileSync(file);
}

test('a Mac that is paired with an empty server moves its data there', async () => {
  const mac = await startDaemon();
  const { body: created } = await mac.api<{ chat: Chat }>('POST', '/api/agents', {
    name: 'Ada',
    role: 'Rechnet',
  });
  const chat = `/api/chats/${created.chat.id}`;
  const file = await fetch(`${mac.url}${chat}/attachments`, {
    method: 'POST',
    headers: { 'x-filename': 'plan.txt' },
    body: Buffer.from('Der Plan'),
  });
  const attachment = (await file.json()) as Attachment;
  await mac.api('POST', `${chat}/messages`, { text: 'Kommt mit', attachments: [attachment.id] });
  // The export runs as a process of its own on the data folder while the daemon is still up, and
  // the daemon is killed only afterwards.
  const content = await exportOf(mac);
  await mac.kill();

  const server = await startDaemon({ env: SERVER });
  const values = { code: SERVER.NORV_SETUP_CODE, platform: 'mac', deviceName: 'Mac' };
  const { body: paired } = await server.api<{ token: string }>(
    'POST',
    '/api/devices/pair',
    values,
    FROM_OUTSIDE,
  );
  // Listening begins before the upload, because the server exits by itself afterwards, and an exit
  // before the listener was there would never be seen.
  const exited = once(server.process, 'exit');
  const response = await fetch(`${server.url}/api/data/import`, {
    method: 'POST',
    headers: {
      ...FROM_OUTSIDE,
      authorization: `Bearer ${paired.token}`,
      'x-norv-sha256': createHash('sha256').update(content).digest('hex'),
    },
    body: new Uint8Array(content),
  });
  const staged = (await response.json()) as { token: string; importId: string };
  // The expected object is spread from the answer itself, so this fixes the status and the restart
  // flag, and leaves the token and the import's id open.
  expect([response.status, staged]).toEqual([200, { ...staged, restart: true }]);
  // The exit event gives a code and a signal: 0 and null mean that the server ended by itself and
  // wasn't killed.
  expect(await exited).toEqual([0, null]);

  const next = await startDaemon({ dataDir: server.dataDir, env: SERVER });
  expect(next.log()).toContain(`Datenimport ${staged.importId}: eingespielt. Vorheriger Stand: `);
  const asDevice = (token: string) => ({ ...FROM_OUTSIDE, authorization: `Bearer ${token}` });
  const get = <T>(path: string, token: string) => next.api<T>('GET', path, undefined, asDevice(token));
  // The import replaces the data that the pairing belonged to, so the first token is refused. The
  // device has to go on with the token from the import's answer.
  expect((await get('/api/state', paired.token)).status).toBe(401);
  expect((await get('/api/data/summary', staged.token)).body).toMatchObject({
    empty: false,
    pending: false,
    lastImport: { id: staged.importId, error: null, warnings: [] },
  });
  const { body: messages } = await get<Message[]>(`${chat}/messages`, staged.token);
  expect(messages.map(({ text }) => text)).toContain('Kommt mit');
  // Stored paths were changed to the new data folder.
  const headers = asDevice(staged.token);
  const moved = await fetch(`${next.url}/api/attachments/${attachment.id}`, { headers });
  expect(await moved.text()).toBe('Der Plan');
});

test('no daemon starts while the command line applies a package', async () => {
  const dataDir = join(folder, 'data');
  mkdirSync(join(dataDir, 'import-pending'), { recursive: true });
  const running = join(dataDir, 'import-pending/running');
  // The marker's content doesn't matter. What counts is that it exists and when it was last
  // changed.
  writeFileSync(running, '');
  // The s flag lets the dot match line breaks, since the exit code and the daemon's message may be
  // on different lines.
  await expect(startDaemon({ dataDir })).rejects.toThrow(/\(exit code 75\).*gerade ein Paket eingespielt/s);
  // Sets the marker back by 31 seconds. A fresh one stops the start with exit code 75, while one
  // of this age counts as left behind, and the same folder starts.
  const before = new Date(Date.now() - 31_000);
  utimesSync(running, before, before);
  await (await startDaemon({ dataDir })).kill();
});
