import { createHash, randomBytes } from 'node:crypto';
import { createWriteStream, mkdirSync, renameSync, rmSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { join, resolve } from 'node:path';
import { compareVersions } from '@norv/shared/version';
import { tokenHash } from '#base/encryption.ts';
import { flushFile } from '#base/files/durable-file.ts';
import { freeBytes } from '#base/files/free-space.ts';
import { HttpError } from '#base/http-error.ts';
import { newToken } from '#services/devices/codes.ts';
import type { PackageInfo } from '../package/index.ts';
import { type ImportingDevice, type ImportMarker, importDir, writeMarker } from './marker.ts';

/** The largest upload, 5 GiB. */
export const IMPORT_MAX_BYTES = 5 * 1024 ** 3;

/** How long after its pairing a server's first device may import without a code. */
export const FRESH_DEVICE_MS = 30 * 60_000;

const UNPACK_SPACE_FACTOR = 1.2;

export interface StagedPackage {
  sha256: string;
  packageVersion: string | null;
  withKey: boolean;
  /** The id of the device that sent the package. */
  by: string;
  device: Omit<ImportingDevice, 'tokenHash'>;
}

/** Throws `HttpError` 507 when a package whose files take this space does not fit. */
export function assertSpaceForUnpack(
  folder: string,
  neededBytes: number,
  free: number = freeBytes(folder),
): void {
  const needed = UNPACK_SPACE_FACTOR * neededBytes;
  if (needed < free) return;
  const gb = (bytes: number) => (bytes / 1e9).toFixed(1);
  throw new HttpError(507, `Zu wenig Platz zum Entpacken: ${gb(free)} GB frei, gebraucht ${gb(needed)} GB.`);
}

/**
 * Whether this server can read a package of that version: newer ones are refused, and packages without a version are
 * old.
 */
export function versionAllowed(packageVersion: string | null, serverVersion: string): boolean {
  return !packageVersion || compareVersions(packageVersion, serverVersion) <= 0;
}

/**
 * Streams the body of an upload into a new file in `folder`, and returns its path. A failed upload leaves no file behind.
 * The request itself is never destroyed, because the caller still answers it.
 */
export function receivePackage(
  request: IncomingMessage,
  folder: string,
  length: number,
  expectedSha: string,
): Promise<string> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, `upload-${randomBytes(6).toString('hex')}.part`);
  const file = createWriteStream(path, { flags: 'wx', mode: 0o600 });
  const hash = createHash('sha256');
  let received = 0;

  return new Promise((resolve, reject) => {
    const stopListening = () => {
      request.off('data', take).off('end', complete).off('error', fail).off('close', abort);
      file.off('drain', resume);
    };
    const fail = (error: Error) => {
      stopListening();
      // Without listeners, an error of the socket or the file would end the daemon.
      request.on('error', () => {});
      file.on('error', () => {});
      file.destroy();
      const discard = () => {
        rmSync(path, { force: true });
        // Discards the rest of the body, so that the connection can still carry the answer.
        request.resume();
        reject(error);
      };
      if (file.closed) discard();
      else file.once('close', discard);
    };
    const abort = () => fail(new HttpError(400, 'Upload abgebrochen.'));
    const resume = () => request.resume();
    const take = (chunk: Buffer) => {
      received += chunk.length;
      if (received > length || received > IMPORT_MAX_BYTES) {
        return fail(new HttpError(413, 'Paket größer als angekündigt.'));
      }
      hash.update(chunk);
      if (!file.write(chunk)) request.pause();
    };
    const complete = () => {
      request.off('close', abort);
      file.end(() => {
        const problem = uploadProblem(received, length, hash.digest('hex') === expectedSha);
        if (problem) return fail(new HttpError(400, problem));
        stopListening();
        resolve(path);
      });
    };
    file.on('error', fail).on('drain', resume);
    if (request.destroyed) return abort();
    request.on('data', take).on('end', complete).on('error', abort).on('close', abort);
  });
}

function uploadProblem(received: number, length: number, isChecksumRight: boolean): string | null {
  if (received !== length) return `Upload unvollständig (${received} von ${length} Bytes).`;
  return isChecksumRight ? null : 'Prüfsumme stimmt nicht (x-norv-sha256).';
}

/**
 * Stages a received package for the next start. The device's new token is valid once that start has applied the
 * package.
 */
export function stagePackage(
  dataDir: string,
  upload: string,
  { device, ...fields }: StagedPackage,
): { token: string; id: string } {
  const token = newToken();
  flushFile(upload);
  renameSync(upload, stagedPackageFile(dataDir));
  const id = stage(dataDir, { ...fields, device: { ...device, tokenHash: tokenHash(token) } });
  return { token, id };
}

/** Stages a local file without moving or deleting it. Returns the id of the import. */
export function stageLocalPackage(
  dataDir: string,
  file: string,
  { version, stamp, withKey }: Pick<PackageInfo, 'version' | 'stamp' | 'withKey'>,
): string {
  return stage(dataDir, {
    sha256: '',
    packageVersion: version,
    dataFrom: stamp,
    withKey,
    device: null,
    by: 'cli',
    packageFile: resolve(file),
  });
}

/** The path of an uploaded package that waits for the next start. */
export function stagedPackageFile(dataDir: string): string {
  return join(importDir(dataDir), 'package.tar.gz');
}

function stage(dataDir: string, fields: Omit<ImportMarker, 'id' | 'at' | 'state'>): string {
  const id = `imp_${randomBytes(6).toString('hex')}`;
  writeMarker(dataDir, { id, at: new Date().toISOString(), ...fields, state: 'staged' });
  return id;
}
