import { rm } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { finished } from 'node:stream';
import type { ReceivedPackage } from '@norv/shared/api/system';
import type { Device } from '@norv/shared/records/devices';
import { VERSION } from '@norv/shared/version';
import { freeBytes } from '#base/files/free-space.ts';
import { HttpError } from '#base/http-error.ts';
import { isServer } from '#base/mode.ts';
import { MASTER_KEY_VARIABLE } from '#base/processes/child-env.ts';
import {
  assertOnOneDisk,
  assertSpaceForUnpack,
  consumeImportCode,
  FRESH_DEVICE_MS,
  hasUserData,
  IMPORT_MAX_BYTES,
  importDir,
  importPending,
  receivePackage,
  stagePackage,
  usageCounts,
  verifyImportCode,
  versionAllowed,
} from '#services/installation/import/index.ts';
import { inspectUpload } from '#services/installation/package/upload.ts';
import { mustBePaired } from '../access/index.ts';
import { failureText, json } from '../answers.ts';
import type { Exchange, HttpContext } from '../context.ts';
import { stackOf } from '../failures.ts';
import { foreignOrigin, header } from '../request.ts';
import { refuseUnread } from '../unread.ts';

/** How long the daemon keeps running after the answer, if start-up has set no callback to end it. */
const EXIT_MS = 300;

/** The servers that are currently receiving a package. */
const importRunning = new WeakSet<HttpContext>();

interface Upload {
  device: Device;
  /** The announced size in bytes. */
  length: number;
  sha256: string;
  /** The one-time code that allows the import; null right after the server was set up. */
  code: string | null;
}

/**
 * Receives the data package of a person who moves to this server, and then ends the daemon. Its next start unpacks the
 * data. Checks the sender's permission itself, before reading anything.
 */
export async function importData(exchange: Exchange, http: HttpContext): Promise<true> {
  try {
    const upload = allowedUpload(exchange.request, http);
    importRunning.add(http);
    try {
      const staged = await receive(exchange, http, upload);
      // Restart even if the sender has disconnected, because the package is ready and blocks any other import.
      finished(exchange.response, () => endDaemon(http));
      const answer: ReceivedPackage = { ...staged, restart: true };
      json(exchange.response, 200, answer);
    } finally {
      importRunning.delete(http);
    }
  } catch (error) {
    const refused = error instanceof HttpError;
    if (!refused) console.error('[norvd] Datenimport', stackOf(error));
    refuseUnread(exchange, refused ? error.status : 500, failureText(error));
  }
  return true;
}

function allowedUpload(request: IncomingMessage, http: HttpContext): Upload {
  const { engine } = http;
  const access = http.accessOf(request);
  if (access?.kind !== 'device') {
    throw new HttpError(403, 'Datenimport nur aus der gekoppelten Norvd-App.');
  }
  if (!isServer()) throw new HttpError(403, 'Datenimport gibt es nur auf einem Server.');
  if (foreignOrigin(request)) throw new HttpError(403, 'Fremder Ursprung');
  const { device } = access;
  if (device.platform !== 'mac' && device.platform !== 'windows') {
    throw new HttpError(403, 'Datenimport nur aus der Norvd-App für Mac oder PC.');
  }
  if (importRunning.has(http) || importPending(engine.daemonOptions.dataDir)) {
    throw new HttpError(409, 'Es läuft schon ein Datenimport.');
  }
  if (process.env[MASTER_KEY_VARIABLE]?.trim()) {
    throw new HttpError(
      409,
      `Auf dem Server ist ${MASTER_KEY_VARIABLE} gesetzt — der mitgebrachte Tresor wäre dort nicht lesbar. Variable entfernen oder per CLI umziehen.`,
    );
  }
  const sha256 = header(request, 'x-norv-sha256').toLowerCase();
  if (!/^[\da-f]{64}$/.test(sha256)) throw new HttpError(400, 'x-norv-sha256 fehlt oder ist ungültig.');
  const length = Number(header(request, 'content-length'));
  if (!(length > 0)) throw new HttpError(411, 'Content-Length fehlt.');
  if (length > IMPORT_MAX_BYTES) {
    throw new HttpError(413, `Paket zu groß (höchstens ${IMPORT_MAX_BYTES / 1024 ** 3} GB).`);
  }
  return { device, length, sha256, code: importCode(request, http, device) };
}

/** Checks the import code. A device token alone is never enough, except right after the set-up of an empty server. */
function importCode(request: IncomingMessage, { engine }: HttpContext, device: Device) {
  const empty = !hasUserData(usageCounts(engine.store.db));
  const fresh = engine.devices.freshlyPairedAsFirst(device.id, FRESH_DEVICE_MS);
  if (empty && fresh) return null;
  const code = header(request, 'x-norv-import-code') || null;
  if (code && verifyImportCode(engine.daemonOptions.dataDir, code)) return code;

  engine.store.audit('human', 'data.import_rejected', device.id, { empty, fresh, code: code !== null });
  throw new HttpError(
    403,
    empty
      ? 'Import nur direkt nach der Einrichtung oder mit einem Einmal-Code. Auf dem Server: sudo norvd import --allow'
      : 'Der Server hat schon Daten. Einmal-Code auf dem Server erzeugen: sudo norvd import --allow',
  );
}

/** Receives, checks and stages the package. Leaves no files behind if it fails. */
async function receive(
  { request, response }: Exchange,
  http: HttpContext,
  { device, length, sha256, code }: Upload,
): Promise<Omit<ReceivedPackage, 'restart'>> {
  const { engine } = http;
  const { dataDir } = engine.daemonOptions;
  assertOnOneDisk(dataDir);
  const [free, needed] = [freeBytes(dataDir), 3 * length];
  if (free < needed) {
    const gb = (bytes: number) => (bytes / 1e9).toFixed(1);
    throw new HttpError(
      507,
      `Zu wenig Platz auf dem Server: ${gb(free)} GB frei, gebraucht ${gb(needed)} GB.`,
    );
  }

  const file = await receivePackage(request, importDir(dataDir), length, sha256);
  try {
    const { version, withKey, unpackedBytes, neededBytes } = await inspectUpload(file);
    assertSpaceForUnpack(dataDir, neededBytes);
    if (!versionAllowed(version, VERSION)) {
      throw new HttpError(
        409,
        `Das Paket ist von Norvd ${version}, der Server hat ${VERSION}. Erst den Server aktualisieren: sudo norvd update`,
      );
    }
    // The device would never receive its new token.
    if (response.destroyed) throw new HttpError(400, 'Upload abgebrochen.');
    mustBePaired(http, request);
    // Use up the code last, so that a refused package or an interrupted upload does not cost it.
    if (code && !consumeImportCode(dataDir, code)) {
      throw new HttpError(
        403,
        'Der Einmal-Code ist inzwischen verbraucht. Neuen erzeugen: sudo norvd import --allow',
      );
    }
    const { name, platform, pubkey } = device;
    const { token, id } = stagePackage(dataDir, file, {
      sha256,
      packageVersion: version,
      withKey,
      by: device.id,
      device: { name, platform, pubkey },
    });
    engine.store.audit('human', 'data.import', device.id, {
      importId: id,
      route: code ? 'code' : 'setup',
      version,
      bytes: length,
      unpacked: unpackedBytes,
      withKey,
    });
    const size = (length / 1e6).toFixed(1);
    console.log(`[norvd] Datenimport ${id} angenommen (${size} MB) — norvd startet neu und spielt ihn ein`);
    return { token, importId: id };
  } finally {
    // If the package was staged, it has already been moved away.
    await rm(file, { force: true });
  }
}

function endDaemon({ options }: HttpContext): void {
  if (options.onImportReady) options.onImportReady();
  else setTimeout(() => process.kill(process.pid, 'SIGTERM'), EXIT_MS).unref();
}
