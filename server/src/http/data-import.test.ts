/*
 * Sends packages to the import route of a running server and checks who may send one, what a
 * refused or broken upload leaves behind, and when the server ends. `standIn` really writes the
 * upload and compares its checksum, but keeps codes and staged packages in memory, where tests
 * read and change them. `withMac` starts a server with it, adds a device and returns an `upload`
 * that lacks nothing but a code, so that each test changes just what it is about. Stubs and spies
 * are undone after each test.
 */
import { createHash } from 'node:crypto';
import { createWriteStream, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { testAgent } from '#db/store/testing.ts';
import { type InstallationServices, importDir, noInstallation } from '#neighbours/installation.ts';
import { startWithPeople } from '../../../test/fakes/people.ts';
import { raw } from './testing.ts';

const PACKAGE = 'ein Paket';
const CODE = 'ABCD-EFGH';
/**
 * An upper bound in milliseconds: `waitFor` returns as soon as its check passes, so only a failing
 * test takes this long.
 */
const WAIT = 20_000;

const checksum = (text: string) => createHash('sha256').update(text).digest('hex');

beforeEach(() => {
  vi.stubEnv('NORV_MODE', 'server');
  vi.spyOn(console, 'log').mockImplementation(() => {});
});

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/** Takes packages as the real one does, and has one code to give. */
function standIn(): InstallationServices & { codes: Set<string>; staged: unknown[]; version: string } {
  // The methods read this object at each call, so a test can change `version` or the codes while
  // the server runs.
  const installation = {
    ...noInstallation(),
    codes: new Set([CODE]),
    staged: [] as unknown[],
    version: '0.1.0',
    // One staged package is enough to make the server refuse further ones.
    importPending: () => installation.staged.length > 0,
    // Checking a code leaves it in the set; only `consumeImportCode` removes it. This lets the
    // tests see whether a refused package has used up its code.
    verifyImportCode: (_dataDir: string, code: string | null) => installation.codes.has(code ?? ''),
    consumeImportCode: (_dataDir: string, code: string) => installation.codes.delete(code),
    async receivePackage(...[upload, folder, , sha256]: Parameters<InstallationServices['receivePackage']>) {
      mkdirSync(folder, { recursive: true });
      const file = join(folder, 'upload.part');
      const hash = createHash('sha256');
      // Hashes the pieces while the pipeline writes them. Both are attached in the same tick,
      // before the first piece flows, so neither misses any.
      upload.on('data', (piece) => hash.update(piece));
      try {
        await pipeline(upload, createWriteStream(file));
        if (hash.digest('hex') !== sha256) throw new HttpError(400, 'Prüfsumme stimmt nicht.');
        return file;
      } catch (error) {
        // Also reached when the sender vanishes, since the pipeline then rejects. `force` covers a
        // failure before the file was created.
        rmSync(file, { force: true });
        throw error;
      }
    },
    inspectPackage: async () => ({
      version: installation.version,
      withKey: true,
      unpackedBytes: 10,
      skippedLinks: 0,
    }),
    stagePackage(_dataDir: string, file: string, facts: unknown) {
      // Staging takes the upload away, so after a success `leftFiles` is empty as well.
      rmSync(file);
      installation.staged.push(facts);
      return { token: 'norv_neu', id: 'imp_1' };
    },
  };
  return installation;
}

/** A server with the app of a Mac that wants to move to it. */
async function withMac(installation: InstallationServices = standIn()) {
  const end = vi.fn();
  const server = await startWithPeople({ server: { installation, onImportReady: end } });
  const { device, token } = server.devices.add({ name: 'Mac', platform: 'mac', userId: server.owner.id });
  const headers = {
    method: 'POST',
    authorization: `Bearer ${token}`,
    'x-forwarded-for': '203.0.113.7',
    'x-norv-sha256': checksum(PACKAGE),
  };
  const folder = importDir(server.engine.cfg.dataDir);
  return {
    ...server,
    device,
    headers,
    // The callback may run slightly after the client has its answer, so this waits instead of
    // checking at once.
    ended: () => vi.waitFor(() => expect(end).toHaveBeenCalledOnce(), WAIT),
    // `more` comes last, so a test can replace the body as well as any header.
    upload: (more: Record<string, string> = {}) =>
      raw(server, '/api/data/import', { ...headers, body: PACKAGE, ...more }),
    leftFiles: () => readdirSync(folder),
  };
}

/**
 * Also demands that a refusal closes the connection, on which unread bytes of the package may
 * still be on their way.
 */
const error = (status: number, text: string) => ({
  status,
  body: { error: expect.stringContaining(text) },
  headers: { connection: 'close' },
});

test('whoever may not move here is refused before a byte is read', async () => {
  // If the server began to read, the answer would carry this error instead of the expected
  // refusal.
  const installation = { ...standIn(), receivePackage: () => Promise.reject(new Error('Read')) };
  const { upload, owner } = await withMac(installation);
  expect(await upload({ authorization: 'Bearer norv_x' })).toMatchObject(error(403, 'gekoppelten'));
  expect(await upload({ authorization: `Bearer ${owner.token}` })).toMatchObject(error(403, 'Mac oder PC'));
  expect(await upload({ origin: 'https://fremd.example' })).toMatchObject(error(403, 'Fremder Ursprung'));
  expect(await upload({ 'x-norv-sha256': 'abc' })).toMatchObject(error(400, 'x-norv-sha256'));
  expect(await upload({ 'transfer-encoding': 'chunked' })).toMatchObject(error(411, 'Content-Length'));
  // One byte above the limit, but only in the header: the body still has nine bytes, so the
  // announced length alone must lead to the refusal.
  const tooLarge = { 'content-length': `${5 * 1024 ** 3 + 1}` };
  expect(await upload(tooLarge)).toMatchObject(error(413, 'höchstens 5 GB'));
  // Nothing is wrong with this request itself; it has no code, and the device is not freshly
  // paired.
  expect(await upload()).toMatchObject(error(403, 'nur direkt nach der Einrichtung'));
  // The stubs add up. With the key set, the same request gets 409 instead of 403, and with the
  // mode changed too it gets 403 again, so the mode is checked before the key and the key before
  // the pairing.
  vi.stubEnv('NORV_SECRETS_MASTER_KEY', 'x');
  expect(await upload()).toMatchObject(error(409, 'NORV_SECRETS_MASTER_KEY'));
  vi.stubEnv('NORV_MODE', 'local');
  expect(await upload()).toMatchObject(error(403, 'nur auf einem Server'));
});

test('a server with data takes a package for a one-time code, and ends once the answer is out', async () => {
  const installation = standIn();
  const { engine, device, upload, ended, leftFiles } = await withMac(installation);
  // The agent gives the store data, so the server no longer counts as empty.
  testAgent(engine.store);
  const audit = vi.spyOn(engine.store, 'audit');
  expect(await upload({ 'x-norv-import-code': 'falsch' })).toMatchObject(error(403, 'hat schon Daten'));
  expect(await upload({ 'x-norv-import-code': CODE })).toMatchObject({
    status: 200,
    body: { token: 'norv_neu', importId: 'imp_1', restart: true },
  });
  await ended();
  expect(installation.staged).toEqual([
    {
      sha256: checksum(PACKAGE),
      packageVersion: '0.1.0',
      withKey: true,
      by: device.id,
      device: { name: 'Mac', platform: 'mac', pubkey: null },
    },
  ]);
  // The first entry belongs to the wrong code, so `code: true` says that a code was sent, not that
  // it was right. The 9 bytes are the length of `ein Paket`; the 10 come from `inspectPackage`.
  expect(audit.mock.calls).toEqual([
    ['human', 'data.import_rejected', device.id, { empty: false, fresh: false, code: true }],
    [
      'human',
      'data.import',
      device.id,
      { importId: 'imp_1', route: 'code', version: '0.1.0', bytes: 9, unpacked: 10, withKey: true },
    ],
  ]);
  expect([installation.codes.size, leftFiles()]).toEqual([0, []]);
  // The code is used up by now, but the staged package is noticed first, hence 409 and not 403.
  expect(await upload({ 'x-norv-import-code': CODE })).toMatchObject(error(409, 'läuft schon'));
});

test('right after its setup an empty server needs no code', async () => {
  const { engine, upload, ended } = await withMac();
  // Stands for a device that was paired first and just now, which replaces the code.
  engine.devices.freshlyPairedAsFirst = () => true;
  expect((await upload()).status).toBe(200);
  await ended();
});

test('a package that is refused leaves neither a file nor a used code', async () => {
  const installation = standIn();
  const { upload, leftFiles } = await withMac(installation);
  const code = { 'x-norv-import-code': CODE };
  // Has the same length as the package, so only the checksum can tell them apart.
  expect(await upload({ ...code, body: 'ein Pakex' })).toMatchObject(error(400, 'Prüfsumme'));
  installation.version = '99.0.0';
  expect(await upload(code)).toMatchObject(error(409, 'ist von Norvd 99.0.0'));
  installation.inspectPackage = () => Promise.reject(new Error('Kaputt'));
  // Placed only before the last upload, whose plain `Error` is unexpected and must be logged once.
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await upload(code)).toMatchObject(error(500, 'Kaputt'));
  expect(log).toHaveBeenCalledOnce();
  expect([[...installation.codes], installation.staged, leftFiles()]).toEqual([[CODE], [], []]);
});

test('one package comes at a time, and one whose sender vanishes makes room for the next', async () => {
  const { url, headers, upload, leftFiles } = await withMac();
  const code = { 'x-norv-import-code': CODE };
  const first = request(`${url}/api/data/import`, {
    method: 'POST',
    headers: { ...headers, ...code, 'content-length': 9 },
  });
  // Three of nine bytes keep the upload open. Without the listener, the later `destroy` would
  // raise an unhandled error.
  first.on('error', () => {}).write('ein');
  // The folder may not exist yet; `waitFor` also tries again when `readdirSync` throws.
  await vi.waitFor(() => expect(leftFiles()).toEqual(['upload.part']), WAIT);
  expect(await upload(code)).toMatchObject(error(409, 'läuft schon'));

  vi.spyOn(console, 'error').mockImplementation(() => {});
  first.destroy();
  await vi.waitFor(() => expect(leftFiles()).toEqual([]), WAIT);
  // The same code still works, because the broken upload did not consume it.
  expect((await upload(code)).status).toBe(200);
});

test('a package whose sender left before its new token came is not laid down', async () => {
  const installation = standIn();
  const { inspectPackage } = installation;
  const { server, url, headers, upload, leftFiles } = await withMac(installation);
  const code = { 'x-norv-import-code': CODE };
  // Registered before the request is sent, so that it catches this connection and resolves when
  // the server's side of it has closed.
  const left = new Promise((resolve) => server.once('connection', (socket) => socket.on('close', resolve)));
  // Runs once the package has been received completely, so the sender leaves between the upload
  // and the staging. `sent` is declared further down but is set by the time this is called.
  installation.inspectPackage = async (file) => {
    sent.destroy();
    await left;
    return inspectPackage(file);
  };
  const sent = request(`${url}/api/data/import`, { method: 'POST', headers: { ...headers, ...code } });
  sent.on('error', () => {}).end(PACKAGE);
  await left;
  // The removed file shows that the server has dealt with the lost request; only then are the code
  // and the staged packages worth checking.
  await vi.waitFor(() => expect(leftFiles()).toEqual([]), WAIT);
  expect([[...installation.codes], installation.staged]).toEqual([[CODE], []]);
  installation.inspectPackage = inspectPackage;
  expect((await upload(code)).status).toBe(200);
});

test('a device that is removed during its upload replaces nothing', async () => {
  const installation = standIn();
  const { engine, device, upload, leftFiles } = await withMac(installation);
  const { inspectPackage } = installation;
  installation.inspectPackage = (file) => {
    // The device was still paired when its upload was admitted, so the server has to check it
    // again before staging.
    engine.devices.revoked(device.id);
    return inspectPackage(file);
  };
  expect(await upload({ 'x-norv-import-code': CODE })).toMatchObject(error(401, 'nicht mehr gekoppelt'));
  expect([[...installation.codes], installation.staged, leftFiles()]).toEqual([[CODE], [], []]);
});

test('a server whose start can’t apply a package doesn’t take one', async () => {
  const { engine, upload } = await withMac(noInstallation());
  // The sender would be admitted without a code, so the refusal comes from the installation alone.
  engine.devices.freshlyPairedAsFirst = () => true;
  expect(await upload()).toMatchObject(error(503, 'Datenimporte gibt es in diesem norvd noch nicht.'));
});
