/*
 * Sends data packages over HTTP to a started server and checks who may send one, what an accepted
 * package leaves on disk, and that a refusal leaves no files and keeps the one-time code valid.
 * `withMac` builds the setting for each test, and its `upload` sends a valid request in which a
 * test replaces single headers or the body. The package check is mocked so that `check.before`
 * runs after the package has been received and before it is staged. Tests use this gap to fail,
 * disconnect or revoke the sender.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { VERSION } from '@norv/shared/version';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { createImportCode, importDir, importPending } from '#services/installation/import/index.ts';
import { readMarker } from '#services/installation/import/marker.ts';
import { inspectPackage } from '#services/installation/package/index.ts';
import { metadataPart, writePackage } from '#services/installation/package/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { raw } from '../testing.ts';

const WAIT = 20_000;

/** `before` runs before a package is checked. The real check then runs in this process instead of a child. */
const { check } = vi.hoisted(() => ({ check: { before: async () => {} } }));

// Vitest moves this call above the imports, so `check` has to come from `vi.hoisted` to exist by
// then.
vi.mock('#services/installation/package/upload.ts', () => ({
  async inspectUpload(file: string) {
    // Looks up `before` at each call, so a test can replace it between two uploads.
    await check.before();
    return inspectPackage(file);
  },
}));

const checksum = (content: Buffer) => createHash('sha256').update(content).digest('hex');

// `check` is shared by all tests here, so a hook left by a failed test would otherwise run in the
// next one.
beforeEach(() => {
  check.before = async () => {};
  vi.stubEnv('NORV_MODE', 'server');
  vi.spyOn(console, 'log').mockImplementation(() => {});
});

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/**
 * Returns the bytes of a small package. Without a version it carries the running one, which the
 * server accepts.
 */
function packageOf(version?: string): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'norv-upload-'));
  try {
    const file = join(folder, 'package.tar.gz');
    writePackage(file, [{ name: 'norv.db', content: 'db' }, metadataPart(version)]);
    return readFileSync(file);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** Creates a server, a paired Mac that wants to move its data there, and a one-time code. */
async function withMac() {
  // Without this callback, `endDaemon` would send SIGTERM to its own process, which here is the
  // one running the tests.
  const end = vi.fn();
  const server = await startWithPeople({ server: { onImportReady: end } });
  const { dataDir } = server.engine.daemonOptions;
  const { device, token } = server.devices.add({ name: 'Mac', platform: 'mac', userId: server.owner.id });
  const content = packageOf();
  const headers = {
    method: 'POST',
    authorization: `Bearer ${token}`,
    'x-forwarded-for': '203.0.113.7',
    'x-norv-sha256': checksum(content),
  };
  // The code is created once per call, so repeated uploads with `code` show whether an earlier
  // attempt has used it up.
  return {
    ...server,
    dataDir,
    device,
    headers,
    content,
    code: { 'x-norv-import-code': createImportCode(dataDir).code },
    // The daemon is ended when the response has finished, which can be after the client already
    // has the answer.
    ended: () => vi.waitFor(() => expect(end).toHaveBeenCalledOnce(), WAIT),
    upload: (more: Record<string, string> = {}, body = content) =>
      raw(server, '/api/data/import', { ...headers, ...more }, body),
    leftFiles: () => readdirSync(importDir(dataDir)),
  };
}

/**
 * A refusal can come while the body is still unread, so its answer must also announce that the
 * connection closes.
 */
const error = (status: number, text: string) => ({
  status,
  body: { error: expect.stringContaining(text) },
  headers: { connection: 'close' },
});

test('a sender without permission is refused before the package is read', async () => {
  const { upload, owner, dataDir } = await withMac();
  expect(await upload({ authorization: 'Bearer norv_x' })).toMatchObject(error(403, 'gekoppelten'));
  expect(await upload({ authorization: `Bearer ${owner.token}` })).toMatchObject(error(403, 'Mac oder PC'));
  expect(await upload({ origin: 'https://fremd.example' })).toMatchObject(error(403, 'Fremder Ursprung'));
  expect(await upload({ 'x-norv-sha256': 'abc' })).toMatchObject(error(400, 'x-norv-sha256'));
  // A chunked request has no Content-Length. The missing value counts as 0, which is not above 0,
  // hence 411.
  expect(await upload({ 'transfer-encoding': 'chunked' })).toMatchObject(error(411, 'Content-Length'));
  // One byte above the limit: 5,368,709,121. The announced size alone leads to the refusal, as the
  // body sent is small.
  const tooLarge = { 'content-length': `${5 * 1024 ** 3 + 1}` };
  expect(await upload(tooLarge)).toMatchObject(error(413, 'höchstens 5 GB'));
  // The server is still empty, but this Mac is not its freshly paired first device, so it needs a
  // code.
  expect(await upload()).toMatchObject(error(403, 'nur direkt nach der Einrichtung'));
  vi.stubEnv('NORV_SECRETS_MASTER_KEY', 'x');
  expect(await upload()).toMatchObject(error(409, 'NORV_SECRETS_MASTER_KEY'));
  // The master key is still set. The mode is checked earlier, so the answer is 403 and not 409
  // again.
  vi.stubEnv('NORV_MODE', 'local');
  expect(await upload()).toMatchObject(error(403, 'nur auf einem Server'));
  expect(readdirSync(dataDir)).not.toContain('import-pending');
});

test('a server with data accepts a package with a one-time code, and ends after the answer', async () => {
  const { engine, dataDir, device, code, content, upload, ended, leftFiles } = await withMac();
  // An agent counts as user data, which changes the text of the refusal from the set-up hint to
  // "hat schon Daten".
  testAgent(engine.store);
  const audit = vi.spyOn(engine.store, 'audit');
  expect(await upload({ 'x-norv-import-code': 'falsch' })).toMatchObject(error(403, 'hat schon Daten'));
  const { status, body } = await upload(code);
  expect([status, body]).toEqual([
    200,
    { token: expect.stringMatching(/^norv_[\w-]{43}$/), importId: expect.any(String), restart: true },
  ]);
  await ended();
  const marker = readMarker(dataDir);
  expect(marker).toMatchObject({
    sha256: checksum(content),
    packageVersion: VERSION,
    withKey: false,
    by: device.id,
    device: { name: 'Mac', platform: 'mac', pubkey: null, tokenHash: expect.stringMatching(/^[\da-f]{64}$/) },
    state: 'staged',
  });
  // `code: true` in the first entry means that a code was sent, not that it was right.
  expect(audit.mock.calls).toEqual([
    ['human', 'data.import_rejected', device.id, { empty: false, fresh: false, code: true }],
    [
      'human',
      'data.import',
      device.id,
      {
        importId: marker?.id,
        route: 'code',
        version: VERSION,
        bytes: content.length,
        unpacked: expect.any(Number),
        withKey: false,
      },
    ],
  ]);
  expect(leftFiles().sort()).toEqual(['marker.json', 'package.tar.gz']);
  // The staged package blocks this upload before its code is even looked at.
  expect(await upload(code)).toMatchObject(error(409, 'läuft schon'));
});

test('an empty server needs no code right after its set-up', async () => {
  const { engine, upload, ended } = await withMac();
  // Together with the empty store this makes `importCode` return null, so the upload needs no code
  // header.
  engine.devices.freshlyPairedAsFirst = () => true;
  expect((await upload()).status).toBe(200);
  await ended();
});

test('a refused package leaves no file behind and does not use up the code', async () => {
  const { code, content, dataDir, upload, leftFiles } = await withMac();
  // Keeps the length and changes only the last byte, so the announced checksum is what fails.
  const changed = Buffer.concat([content.subarray(0, -1), Buffer.from([1])]);
  expect(await upload(code, changed)).toMatchObject(error(400, 'Prüfsumme'));
  const newer = packageOf('99.0.0');
  // With its own checksum the newer package passes the transfer, and only the version check
  // refuses it.
  const newerSum = { 'x-norv-sha256': checksum(newer) };
  expect(await upload({ ...code, ...newerSum }, newer)).toMatchObject(error(409, 'ist von Norvd 99.0.0'));
  // An error that is no `HttpError` gives 500 and one log entry. The refusals above are not
  // logged.
  check.before = () => Promise.reject(new Error('Kaputt'));
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await upload(code)).toMatchObject(error(500, 'Kaputt'));
  expect(log).toHaveBeenCalledOnce();
  expect([importPending(dataDir), leftFiles()]).toEqual([false, []]);
  check.before = async () => {};
  expect((await upload(code)).status).toBe(200);
});

test('only one package is accepted at a time, until its sender disconnects', async () => {
  const { url, headers, code, upload, leftFiles } = await withMac();
  // Announces 9 bytes but sends 3, so the server keeps waiting and the import stays running.
  const first = request(`${url}/api/data/import`, {
    method: 'POST',
    headers: { ...headers, ...code, 'content-length': 9 },
  });
  first.on('error', () => {}).write('ein');
  // The partial file shows that the first upload has passed the permission checks and holds the
  // place.
  await vi.waitFor(() => expect(leftFiles()).toEqual([expect.stringMatching(/^upload-.*\.part$/)]), WAIT);
  expect(await upload(code)).toMatchObject(error(409, 'läuft schon'));

  first.destroy();
  await vi.waitFor(() => expect(leftFiles()).toEqual([]), WAIT);
  expect((await upload(code)).status).toBe(200);
});

test('a package is not staged if its sender disconnects before getting the new token', async () => {
  const { server, url, headers, code, content, dataDir, upload, leftFiles } = await withMac();
  // Must be registered before the request is sent, because it catches the server's side of the
  // next connection.
  const left = new Promise((resolve) => server.once('connection', (socket) => socket.on('close', resolve)));
  // `sent` is declared further down, which works because the hook runs only after the package has
  // arrived. Waiting for `left` makes sure that the server has seen the disconnect before it goes
  // on to stage.
  check.before = async () => {
    sent.destroy();
    await left;
  };
  const sent = request(`${url}/api/data/import`, { method: 'POST', headers: { ...headers, ...code } });
  sent.on('error', () => {}).end(content);
  await left;
  await vi.waitFor(() => expect(leftFiles()).toEqual([]), WAIT);
  expect(importPending(dataDir)).toBe(false);
  check.before = async () => {};
  expect((await upload(code)).status).toBe(200);
});

test('a device that is revoked during its upload changes nothing', async () => {
  const { engine, device, code, dataDir, upload, leftFiles } = await withMac();
  // The device was still paired when the upload began, so only the second check, just before
  // staging, can notice this.
  check.before = async () => {
    engine.devices.revoked(device.id);
  };
  expect(await upload(code)).toMatchObject(error(401, 'nicht mehr gekoppelt'));
  expect([importPending(dataDir), leftFiles()]).toEqual([false, []]);
});
