import { JsonText } from '@norv/nostr/envelope';
import { METHODS, type Method, type NostrResponse, RAW_HEADERS, type RawBody } from '@norv/nostr/messages';
import { errorText } from '@norv/shared/errors';
import { type Fields, fields, isRecord, textOf } from '@norv/shared/json';
import type { Device } from '@norv/shared/records/devices';
import { HttpError } from '#base/http-error.ts';
import { type Daemon, internalCall } from './internal-call.ts';

/** The longest path. Node's HTTP server accepts only slightly longer headers. */
const PATH_MAX = 16_000;
/** Some proxies and servers decode these, and would then see another path than the one checked here. */
const HIDDEN_SEPARATOR = /\\|%(2e|2f|5c)/i;
/** Characters that Node's HTTP client refuses in a path. */
const UNSENDABLE = /[^\x21-\xff]/;
const ATTACHMENTS = /^\/api\/chats\/[^/?#]+\/attachments$/;
const HEADER_MAX = 500;

export const NOT_PAIRED = 'Gerät nicht gekoppelt oder widerrufen.';

export type Answer = Omit<NostrResponse, 'id'>;

/**
 * Forwards a device's request to the daemon's HTTP server, and returns the answer. Never throws. A large answer is
 * read only after `beforeLarge`.
 */
export async function answerRequest(
  engine: { internal: string },
  daemon: Pick<Daemon, 'host' | 'port'>,
  device: Device | null,
  { method, path, body, raw }: Fields,
  beforeLarge: () => Promise<unknown>,
): Promise<Answer> {
  if (!device) {
    return { status: 401, body: { error: NOT_PAIRED, pair: true } };
  }
  if (!isMethod(method) || typeof path !== 'string' || !isApiPath(path)) return refused('Ungültige Anfrage');
  const hasRaw = raw !== undefined && raw !== null;
  if (hasRaw && !(method === 'POST' && ATTACHMENTS.test(path))) return refused('Rohinhalt nur für Anhänge');
  try {
    const { host, port } = daemon;
    const call = { method, path, body, ...(hasRaw && { raw: readRaw(raw) }) };
    return await internalCall({ host, port, secret: engine.internal }, device.id, call, beforeLarge);
  } catch (error) {
    const status = error instanceof HttpError ? error.status : 502;
    return { status, body: { error: errorText(error) || 'Fehler' } };
  }
}

/** Creates the relay message for an answer. */
export function payloadOf(id: string, answer: Answer): unknown {
  const { status, file } = answer;
  if (!file) return { id, ...answer };
  // The base64 text of a file needs no escaping, but JSON.stringify would look at each of its characters.
  const { b64, ...facts } = file;
  const text = JSON.stringify({ id, status, file: { ...facts, b64: '' } });
  const end = '"}}';
  return new JsonText(
    Buffer.concat([Buffer.from(text.slice(0, -end.length)), Buffer.from(b64, 'latin1'), Buffer.from(end)]),
  );
}

function refused(error: string): Answer {
  return { status: 400, body: { error } };
}

function isMethod(value: unknown): value is Method {
  return METHODS.some((method) => method === value);
}

/** Whether a path leads into the JSON interface, both as it is written and as the HTTP server resolves it. */
export function isApiPath(path: string): boolean {
  if (path.length > PATH_MAX || UNSENDABLE.test(path)) return false;
  const [written = ''] = path.split('?', 1);
  if (!written.startsWith('/api/') || HIDDEN_SEPARATOR.test(written)) return false;
  return URL.parse(path, 'http://norvd')?.pathname.startsWith('/api/') ?? false;
}

function readRaw(raw: unknown): RawBody {
  const { contentType, b64, headers } = fields(raw);
  if (!isRecord(raw) || typeof b64 !== 'string') throw new HttpError(400, 'Ungültige Anfrage');
  const given = fields(headers);
  const passed = RAW_HEADERS.flatMap((name) => {
    const value = given[name];
    return typeof value === 'string' && value.length < HEADER_MAX ? [[name, value]] : [];
  });
  return {
    contentType: textOf(contentType),
    b64,
    headers: Object.fromEntries(passed),
  };
}
