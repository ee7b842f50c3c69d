/** The desktop app's side of a data move, with a real server. */
import { once } from 'node:events';
import { truncateSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pair } from '@norv/nostr/invitation';
import { VERSION } from '@norv/shared/version';
import { expect, onTestFinished, test } from 'vitest';
import {
  checkLocalPackage,
  fetchSummary,
  type ImportTarget,
  importStatus,
  importTarget,
  importTimeoutMs,
  preflight,
  sha256File,
  uploadPackage,
  waitForImport,
} from '../../desktop/src/connection/move-client.ts';
import {
  newDatabase,
  newMasterKey,
  packageWith,
} from '../../server/src/services/installation/import/testing.ts';
import { startDaemon } from '../daemon/start.ts';
import { scratchFolder } from '../scratch-folder.ts';

/**
 * Used for both starts of the server. The code also serves as the invitation with which the
 * desktop pairs.
 */
const SERVER = { NORV_MODE: 'server', NORV_SETUP_CODE: 'K7Q0-ZM4A-9XSB' };

/**
 * Each call gets a folder of its own, so several packages of one test can share the file name.
 */
function newFile(): string {
  const folder = scratchFolder('norv-move-');
  return join(folder, 'package.tar.gz');
}

/**
 * Builds the target for a direct connection without a key. The error turns a missing route into a
 * clear failure and spares the callers a check.
 */
function target(connection: { address: string; token: string }): ImportTarget {
  const found = importTarget({ ...connection, route: 'direct', sk: null });
  if (!found) throw new Error('No way to the server');
  return found;
}

test('a package moves to an empty server, and a server with data refuses the next one at once', async () => {
  const file = newFile();
  packageWith(file, { 'norv.db': newDatabase(), 'master.key': newMasterKey(), 'a.txt': 'Hallo' });
  expect(await checkLocalPackage(file)).toMatchObject({ skippedLinks: [] });

  const first = await startDaemon({ env: SERVER });
  const invitation = { host: new URL(first.url).host, code: SERVER.NORV_SETUP_CODE };
  // Nothing but host and code is given, so the pairing has to take the direct way.
  const none = { secret: null, directUrl: null, relay: null, pub: null };
  const paired = await pair({ ...none, ...invitation }, { name: 'Mac', platform: 'mac' }, () => {});
  expect(paired).toMatchObject({ route: 'direct', serverVersion: VERSION });

  const summary = await fetchSummary(target(paired));
  expect(preflight(summary, VERSION, {})).toEqual({ blockers: [], needsUpdate: false, needsCode: false });
  // The server exits by itself once it has the package. Listening starts before the upload,
  // because an exit during it would otherwise be missed.
  const exited = once(first.process, 'exit');
  const progress: number[] = [];
  const { token, importId } = await uploadPackage({
    target: target(paired),
    file,
    sha256: await sha256File(file),
    onProgress: (sent, total) => progress.push(sent / total),
  });
  expect(progress.at(-1)).toBe(1);
  await exited;

  const moved = target({ address: first.url, token });
  // Not awaited, because the server is down at this moment. The wait has to outlast failing
  // requests and asks with both tokens, the one from the pairing and the one that the upload
  // returned.
  const waiting = waitForImport({
    summaries: [() => fetchSummary(target(paired)), () => fetchSummary(moved)],
    importId,
    intervalMs: 100,
  });
  // The restarted server needs the same port and the same data folder: the waiting side knows only
  // the old address, and the received package lies in that folder.
  const port = new URL(first.url).port;
  const next = await startDaemon({ dataDir: first.dataDir, env: { ...SERVER, NORV_PORT: port } });
  expect(await waiting).toMatchObject({ id: importId, error: null });
  expect(await importStatus([() => fetchSummary(moved)], 'imp_other')).toEqual({ state: 'unknown' });

  const device = { authorization: `Bearer ${token}` };
  // A single agent is enough for the server to count as one with data.
  await next.api('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' }, device);
  // Three independent reasons are reported together: the differing version, the existing data, and
  // the missing confirmation.
  const { blockers } = preflight(await fetchSummary(moved), '99.0.0', {});
  expect(blockers).toEqual([
    expect.stringContaining('dieser Rechner 99.0.0'),
    'Der Server hat schon Daten. Einmal-Code nötig: sudo norvd import --allow',
    'Bitte bestätigen, dass der Server-Stand archiviert und ersetzt wird.',
  ]);
  const large = newFile();
  writeFileSync(large, '');
  // The file grows to 1 GiB without its content being written, so the test stays quick while the
  // upload is a large one.
  truncateSync(large, 1024 ** 3);
  // The checksum is made up. It does not matter, because the refusal comes before the package
  // could be checked.
  await expect(uploadPackage({ target: moved, file: large, sha256: 'a'.repeat(64) })).rejects.toThrow(
    'Der Server hat schon Daten. Einmal-Code auf dem Server erzeugen: sudo norvd import --allow',
  );
});

test('a proxy that refuses a package as too large and hangs up is named as the reason', async () => {
  const proxy = createServer((_request, response) => {
    response.writeHead(413, { 'content-type': 'text/html', connection: 'close' }).end('<h1>413</h1>');
    // The connection is cut while the client is still sending. The upload must report the answer
    // it received and not the broken connection.
    response.on('finish', () => response.socket?.destroy());
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void proxy.close());
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const file = newFile();
  writeFileSync(file, '');
  truncateSync(file, 1024 ** 3);
  const upload = { target: target({ address, token: 't' }), file, sha256: 'a'.repeat(64) };
  await expect(uploadPackage(upload)).rejects.toThrow('Ein Proxy vor dem Server hat das Paket als zu groß');
  // Now the connection ends without any answer, so only the general message is left.
  proxy.removeAllListeners('request').on('request', (request) => request.socket.destroy());
  await expect(uploadPackage(upload)).rejects.toThrow('Upload abgebrochen: ');
  // Plain HTTP was accepted for the loopback address above, but not for a public host name.
  const open = { ...upload, target: target({ address: 'http://a.example', token: 't' }) };
  await expect(uploadPackage(open)).rejects.toThrow('Nur über HTTPS oder Tailscale');
});

// Ten minutes are the base, and each GiB begun adds one. A single byte already gives 600,000 +
// 60,000 = 660,000 ms, a full GiB gives the same, one byte more gives 720,000, and 20 GiB give
// 600,000 + 20 × 60,000 = 1,800,000.
test('a large package gives the server more time', () => {
  const gib = 1024 ** 3;
  expect([0, 1, gib, gib + 1, 20 * gib].map(importTimeoutMs)).toEqual([
    600_000, 660_000, 660_000, 720_000, 1_800_000,
  ]);
});
