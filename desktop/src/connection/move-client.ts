/**
 * Requests to the server to which a person moves the data of this computer: reads a summary of its data, uploads the
 * package and waits until it is applied. All errors have a German message for the person.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { type IncomingMessage, request as sendHttp } from 'node:http';
import { request as sendHttps } from 'node:https';
import { pipeline } from 'node:stream/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { nip98Header } from '@norv/nostr/http-auth';
import { adoptServerTime } from '@norv/nostr/server-time';
import { transportAllowed } from '@norv/nostr/transport';
import { listTarGz } from '@norv/server/services/installation/package/index';
import type { DataSummary, LastImport } from '@norv/shared/api/system';
import { errorText } from '@norv/shared/errors';
import { analyzePackage, type SkippedLink, summarizeEntries } from '@norv/shared/installation/package-check';
import { fields, isRecord, parseJson, textOf } from '@norv/shared/json';
import { trimTrailing } from '@norv/shared/text';
import { compareVersions } from '@norv/shared/version';

/** The address for requests about a server's data, and the headers that authenticate them. */
export interface ImportTarget {
  base: string;
  /** Call this for each request, because a signature is valid only once and for a minute. */
  headers(url: string, method: string): Record<string, string>;
}

/** The server's summary of its data. Older servers omit some fields. */
export type ServerSummary = Partial<DataSummary>;

/** Requests the summary with one particular login. After an import, only the new login is valid. */
export type SummarySource = () => Promise<ServerSummary>;

const SUMMARY_MS = 10_000;
/**
 * How long to wait for the answer after a broken connection. A server that refuses an upload answers and closes the
 * connection, and the client may notice that before the answer.
 */
const REFUSAL_MS = 1500;
/** How long an upload waits for a refusal before it sends the package. */
const HEADERS_MS = 1000;
const ANSWER_MAX_BYTES = 1024 * 1024;
const CHUNK_BYTES = 256 * 1024;
const POLL_MS = 2000;
const GIB = 1024 ** 3;

/**
 * The target for a connection; null if it does not support such requests. The data then have to be moved in a
 * terminal.
 */
export function importTarget(connection: {
  address: string;
  route: string;
  token: string | null;
  sk: string | null;
}): ImportTarget | null {
  const { route, token, sk } = connection;
  const address = trimTrailing(connection.address, '/');
  if (route === 'direct') {
    return token ? { base: address, headers: () => ({ authorization: `Bearer ${token}` }) } : null;
  }
  if (!sk || !address.startsWith('https://')) return null;
  return {
    base: `${address}/file`,
    headers: (url, method) => ({ authorization: nip98Header(sk, url, method) }),
  };
}

/** The reasons against an upload, as sentences for the person. If there are none, the upload may begin. */
export function preflight(
  summary: ServerSummary,
  packageVersion: string,
  { code, confirmReplace }: { code?: string | null; confirmReplace?: boolean },
): { blockers: string[]; needsUpdate: boolean; needsCode: boolean } {
  const { version = '', empty } = summary;
  const needsUpdate = compareVersions(version, packageVersion) < 0;
  const needsCode = !(empty && summary.freshDevice);
  const blockers: [applies: boolean, text: string][] = [
    [!summary.importAvailable, 'Das Ziel ist kein Norvd-Server (Datenimport nur im Servermodus).'],
    [
      needsUpdate,
      `Der Server hat Norvd ${version}, dieser Rechner ${packageVersion}. Erst auf dem Server aktualisieren: sudo norvd update`,
    ],
    [
      Boolean(summary.masterKeyFromEnv),
      'Auf dem Server ist NORV_SECRETS_MASTER_KEY gesetzt. Der mitgebrachte Tresor wäre dort nicht lesbar — Variable aus norv.env entfernen oder per CLI umziehen.',
    ],
    [Boolean(summary.pending), 'Auf dem Server wartet schon ein Datenimport.'],
    [
      needsCode && !code?.trim(),
      empty
        ? 'Einmal-Code nötig. Auf dem Server: sudo norvd import --allow'
        : 'Der Server hat schon Daten. Einmal-Code nötig: sudo norvd import --allow',
    ],
    [!empty && !confirmReplace, 'Bitte bestätigen, dass der Server-Stand archiviert und ersetzt wird.'],
  ];
  return { blockers: blockers.flatMap(([applies, text]) => (applies ? text : [])), needsUpdate, needsCode };
}

export async function fetchSummary(target: ImportTarget, timeoutMs = SUMMARY_MS): Promise<ServerSummary> {
  const url = `${target.base}/api/data/summary`;
  const ask = () =>
    fetch(url, { headers: target.headers(url, 'GET'), signal: AbortSignal.timeout(timeoutMs) });
  let response = await ask();
  if (!response.ok && adoptServerTime(url, response.headers.get('date'))) response = await ask();
  const body = parseJson(await response.text());
  if (response.ok && isRecord(body)) return body;
  const { error } = fields(body);
  if (typeof error === 'string' && error) throw new Error(error);
  throw new Error(
    response.status === 404
      ? 'Der Server kennt den Datenumzug noch nicht — erst aktualisieren: sudo norvd update'
      : `Server antwortet mit HTTP ${response.status}`,
  );
}

export async function sha256File(file: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file, { highWaterMark: CHUNK_BYTES }), hash);
  return hash.digest('hex');
}

export interface Upload {
  target: ImportTarget;
  file: string;
  sha256: string;
  /** The one-time code, which a server requires if it already has data. */
  code?: string | null;
  /** Called for each piece that was read. */
  onProgress?: (sent: number, total: number) => void;
}

/** Uploads the package. Resolves to the device's new token, which is valid once the server has applied the import. */
export async function uploadPackage(upload: Upload): Promise<{ token: string; importId: string }> {
  const { target, file, sha256, code, onProgress } = upload;
  const url = `${target.base}/api/data/import`;
  // A package contains the master key, so never send it unencrypted.
  if (!transportAllowed(url)) {
    throw new Error('Nur über HTTPS oder Tailscale — nie unverschlüsselt ins Internet.');
  }
  const { size } = await stat(file);
  const importCode = code?.trim();
  const headers = {
    ...target.headers(url, 'POST'),
    'content-type': 'application/gzip',
    'content-length': String(size),
    'x-norv-sha256': sha256,
    ...(importCode && { 'x-norv-import-code': importCode }),
  };
  const { status, body } = await post(url, headers, file, (sent) => onProgress?.(sent, size));
  const { token, importId } = fields(body);
  if (status !== 200 || typeof token !== 'string') throw new Error(uploadErrorMessage(status, body));
  return { token, importId: textOf(importId) };
}

function uploadErrorMessage(status: number, body: unknown): string {
  const { error } = fields(body);
  if (typeof error === 'string' && error) return error;
  if (status === 413) {
    return 'Ein Proxy vor dem Server hat das Paket als zu groß abgelehnt (HTTP 413). Auf dem Server einmal `sudo norvd visibility hidden` (bzw. die aktuelle Stufe) ausführen — das setzt das Limit für den Umzug auf 5 GB — oder per CLI umziehen.';
  }
  return `Upload abgelehnt (HTTP ${status}).`;
}

/** How long a server may take to apply a package. */
export function importTimeoutMs(unpackedBytes: number): number {
  return 600_000 + 60_000 * Math.ceil(unpackedBytes / GIB);
}

/**
 * Waits until the server has restarted and applied the import. The sources are tried in their order until one
 * answers. If there is an `extraCheck`, it has to succeed too.
 */
export async function waitForImport(options: {
  summaries: readonly SummarySource[];
  importId: string;
  timeoutMs?: number;
  extraCheck?: () => Promise<unknown>;
  intervalMs?: number;
}): Promise<LastImport> {
  const { summaries, importId, timeoutMs = importTimeoutMs(0), extraCheck, intervalMs = POLL_MS } = options;
  for (const deadline = Date.now() + timeoutMs; Date.now() <= deadline; await wait(intervalMs)) {
    const result = await resultOf(summaries, importId);
    if (!result) continue;
    if (result.error) {
      throw new Error(
        `Der Server konnte die Daten nicht einspielen: ${result.error}. Der Server-Stand ist unverändert.`,
      );
    }
    if (!extraCheck || (await extraCheck().catch(() => false))) return result;
  }
  throw new Error(
    'Der Server meldet sich nach dem Import nicht zurück. Auf dem Server nachsehen: norvd logs',
  );
}

/** The present state of an import, as the server reports it. */
export async function importStatus(
  summaries: readonly SummarySource[],
  importId: string,
): Promise<{ state: 'done' | 'unknown' } | { state: 'failed'; error: string }> {
  const result = await resultOf(summaries, importId);
  if (!result) return { state: 'unknown' };
  return result.error ? { state: 'failed', error: result.error } : { state: 'done' };
}

/** Checks a package with the server's rules before the upload. */
export async function checkLocalPackage(
  file: string,
): Promise<{ unpackedBytes: number; skippedLinks: SkippedLink[] }> {
  const { entries } = await listTarGz(file);
  const { error, skippedLinks } = analyzePackage(entries);
  if (error) throw new Error(`Das Paket lässt sich so nicht umziehen: ${error}`);
  const { withKey, unpackedBytes } = summarizeEntries(entries);
  if (!withKey) {
    throw new Error('Im Paket fehlt der Master-Key — der Tresor wäre auf dem Server nicht lesbar.');
  }
  return { unpackedBytes, skippedLinks };
}

/** The commands with which a person moves the data by hand. */
export function cliCommands(host: string, file = 'norv-migration.tar.gz'): string[] {
  const there = '/tmp/norv-migration.tar.gz';
  return [
    `norvd export ${file}`,
    `scp ${file} root@${host}:${there}`,
    `ssh root@${host} sudo norvd import ${there}`,
  ];
}

/** The result of this import; null while it isn't applied, or if the server can't be reached. */
async function resultOf(summaries: readonly SummarySource[], importId: string): Promise<LastImport | null> {
  for (const ask of summaries) {
    const summary = await ask().catch(() => null);
    if (summary) return summary.lastImport?.id === importId ? summary.lastImport : null;
  }
  return null;
}

/** Sends a file as the body. The server may answer before it has read all of it. */
async function post(
  url: string,
  headers: Record<string, string>,
  file: string,
  onRead: (bytes: number) => void,
): Promise<{ status: number; body: unknown }> {
  const send = url.startsWith('https:') ? sendHttps : sendHttp;
  const request = send(url, { method: 'POST', headers, agent: false });
  const content = createReadStream(file, { highWaterMark: CHUNK_BYTES });
  const answer = new Promise<{ status: number; body: unknown }>((resolve, reject) => {
    const breakOff = (error: unknown) => reject(new Error(`Upload abgebrochen: ${errorText(error)}`));
    content.on('error', reject);
    request.on('response', (response) => {
      readAnswer(response).then((body) => resolve({ status: response.statusCode ?? 0, body }), breakOff);
    });
    request.on('error', (error) => {
      content.destroy();
      setTimeout(() => breakOff(error), REFUSAL_MS);
    });
  });
  try {
    // Most refusals follow from the headers alone. A proxy may hang up right after one, and a client that is still
    // sending then never sees the answer.
    request.flushHeaders();
    const refusal = await Promise.race([answer, wait(HEADERS_MS)]);
    if (refusal) return refusal;
    let read = 0;
    content.on('data', (chunk) => {
      read += chunk.length;
      onRead(read);
    });
    content.pipe(request);
    return await answer;
  } finally {
    content.destroy();
    request.destroy();
  }
}

async function readAnswer(response: IncomingMessage): Promise<unknown> {
  let text = '';
  for await (const piece of response.setEncoding('utf8')) {
    text += piece;
    if (text.length > ANSWER_MAX_BYTES) break;
  }
  return parseJson(text);
}
