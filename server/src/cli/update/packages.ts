/**
 * Manages the release packages in the base folder. Each is in a folder `package-<version>`, and the link `package`
 * leads to the active one. Services and the command in the search path use that link.
 */
import { createHash } from 'node:crypto';
import { createWriteStream, existsSync, mkdirSync, readlinkSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { errorText } from '@norv/shared/errors';
import { RELEASE_KEY } from '@norv/shared/installation/publisher';
import { request } from '#base/http-client/requests.ts';
import { childEnv } from '#base/processes/child-env.ts';
import { run } from '#base/processes/run-program.ts';
import type { EnvEntries } from '#services/installation/env-file.ts';
import { askNewestVersion, isVersion, releaseServer } from '#services/installation/releases.ts';
import { CliError, safeLine } from '../output.ts';
import { replaceLink } from '../places.ts';
import { isSignedBy } from './signature.ts';

const QUESTION_MS = 10_000;
const LIST_MS = 15_000;
const PACKAGE_MS = 10 * 60_000;

/**
 * Returns the newest version of a channel. `env` can name another release server and signature key than the official
 * ones.
 */
export async function latestVersion(env: EnvEntries, channel: string): Promise<string> {
  const server = releaseServer(env);
  const answer = await askNewestVersion(server, channel, QUESTION_MS);
  if (answer === null) throw new CliError(`Konnte ${server} nicht erreichen (Kanal ${channel}).`, 'D209');
  if (isVersion(answer)) return answer;
  throw new CliError(`Unerwartete Versionsangabe von ${server}: ${safeLine(answer.slice(0, 40))}`);
}

/** Downloads and verifies a package unless it already exists, and returns its folder. */
export async function loadPackage(env: EnvEntries, base: string, version: string): Promise<string> {
  const folder = join(base, `package-${version}`);
  if (existsSync(join(folder, 'bin/norvd'))) return folder;
  const system = process.platform === 'darwin' ? 'darwin' : 'linux';
  const name = `norvd-${version}-${system}-${process.arch === 'arm64' ? 'arm64' : 'x64'}.tar.gz`;
  const release = `${releaseServer(env)}/${version}`;
  const expected = await publishedHash(env, release, version, name);

  const unfinished = join(base, `.laden-${version}`);
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(unfinished);
  try {
    const archive = join(unfinished, '.package.tar.gz');
    if ((await download(`${release}/${name}`, archive, name)) !== expected) {
      throw new CliError(`Prüfsumme von ${name} stimmt nicht — Abbruch.`, 'D210');
    }
    const options = ['--strip-components=1', '--no-same-owner'];
    const unpacked = await run('tar', ['-xzf', archive, '-C', unfinished, ...options], {
      timeout: PACKAGE_MS,
      env: childEnv(),
    });
    if (unpacked.code !== 0) throw new CliError(`Entpacken fehlgeschlagen: ${unpacked.err.trim()}`);
    rmSync(archive);
    // Flush all files before the rename. After a power cut, they could otherwise be empty in a folder that counts as
    // complete.
    await run('sync', []);
    rmSync(folder, { recursive: true, force: true });
    renameSync(unfinished, folder);
  } catch (error) {
    rmSync(unfinished, { recursive: true, force: true });
    throw error;
  }
  return folder;
}

/** The target of the link to the active package. Null if there is no link. */
export function activePackage(base: string): string | null {
  try {
    return readlinkSync(join(base, 'package'));
  } catch {
    return null;
  }
}

export function activatePackage(base: string, folderName: string): void {
  replaceLink(join(base, 'package'), folderName);
}

/**
 * Reads a package's hash from the release's list of checksums. If there is a signature key, the list must be signed.
 */
async function publishedHash(
  env: EnvEntries,
  release: string,
  version: string,
  name: string,
): Promise<string> {
  const list = await load(`${release}/SHA256SUMS`);
  if (!list) throw new CliError(`SHA256SUMS für ${version} nicht gefunden.`, 'D209');
  const key = env.NORV_MINISIGN_PUB || RELEASE_KEY;
  if (key) {
    const signature = await load(`${release}/SHA256SUMS.minisig`);
    if (!signature) throw new CliError('Signatur fehlt.', 'D210');
    if (!isSignedBy(key, list, signature.toString())) {
      throw new CliError('Signatur ungültig — Abbruch.', 'D210');
    }
  }
  const lines = list.toString().split('\n');
  const line = lines
    .map((text) => text.trim().split(/\s+/))
    .find(([, file]) => file?.replace(/^\*/, '') === name);
  if (!line?.[0]) throw new CliError(`Kein Paket ${name} in Version ${version}.`);
  return line[0].toLowerCase();
}

/** Downloads a small file. Null if the server doesn't have it or doesn't answer. */
async function load(url: string): Promise<Buffer | null> {
  try {
    const answer = await fetch(url, { signal: AbortSignal.timeout(LIST_MS) });
    const content = Buffer.from(await answer.arrayBuffer());
    return answer.ok ? content : null;
  } catch {
    return null;
  }
}

/** Downloads a file to the disk. Returns its SHA-256 as a hexadecimal number. */
async function download(url: string, file: string, name: string): Promise<string> {
  const hash = createHash('sha256');
  const failed = (reason: string) => new CliError(`Download ${name}: ${reason}`, 'D209');
  try {
    const answer = await request(url, { signal: AbortSignal.timeout(PACKAGE_MS) });
    if (!answer.ok || !answer.body) throw failed(`HTTP ${answer.status}`);
    const hashed = async function* (pieces: AsyncIterable<Uint8Array>) {
      for await (const piece of pieces) {
        hash.update(piece);
        yield piece;
      }
    };
    await pipeline(answer.body, hashed, createWriteStream(file));
  } catch (error) {
    throw error instanceof CliError ? error : failed(errorText(error));
  }
  return hash.digest('hex');
}
