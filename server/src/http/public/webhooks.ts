import type { IncomingMessage } from 'node:http';
import { promisify } from 'node:util';
import { brotliDecompress, gunzip, inflate } from 'node:zlib';
import type { RoutineWebhook } from '@norv/shared/api/routines';
import type { ArtifactHookInfo } from '@norv/shared/records/artifact';
import { HttpError } from '#base/http-error.ts';
import { bodyText } from '#base/webhook-intake.ts';
import { attempt } from '#db/attempt.ts';
import { StorageError } from '#db/outage.ts';
import {
  hookPath,
  hookStatus,
  receiveHookCall,
  tellRefusedCall,
  tokenMatches,
} from '#services/live/share/hook.ts';
import { ARTIFACT_HOOK_LIMITS } from '#services/live/share/types.ts';
import { type RoutineCall, WEBHOOK_BODY_MAX } from '#services/routines/types.ts';
import {
  receiveRoutineCall,
  tellRefusedRoutineCall,
  webhookTokenMatches,
  webhookUrl,
} from '#services/routines/webhook.ts';
import { failureText, json } from '../answers.ts';
import { readRaw, tooLarge } from '../body.ts';
import type { Exchange, HttpContext, IsAnswered } from '../context.ts';
import { stackOf } from '../failures.ts';
import { header } from '../request.ts';
import { refuseUnread } from '../unread.ts';

const UNKNOWN = 'Unbekannter Webhook';

/** Answers a webhook call that triggers a routine. The token in the address is the only login. */
export function receiveWebhook(
  exchange: Exchange,
  { engine }: HttpContext,
  routineId: string,
  token: string,
): IsAnswered {
  const { store, routines } = engine;
  const refused = (reason: string) =>
    attempt('Abgewiesener Webhook', () => tellRefusedRoutineCall(engine, routineId, token, reason));
  const refuse = (error: HttpError): never => {
    refused(error.message);
    throw error;
  };
  return answer(exchange, {
    name: 'webhook',
    action: 'auslösen',
    isOpen() {
      const routine = store.routine(routineId);
      return (
        routine?.trigger === 'webhook' &&
        routine.status !== 'ended' &&
        webhookTokenMatches(engine, routineId, token)
      );
    },
    refuses: () => false,
    async read() {
      const { request } = exchange;
      const body = await readRaw(request, WEBHOOK_BODY_MAX).catch((error: HttpError) => {
        // Senders repeat a call whose connection has broken.
        if (error.status === 413) refuse(error);
        throw error;
      });
      return unpack(request, body, WEBHOOK_BODY_MAX).catch(refuse);
    },
    failed: () => refused('Fehler in Norvd'),
    receive: (call) => receiveRoutineCall(routines, routineId, token, call),
  });
}

/** Answers a webhook call that writes to a live artifact. The token is checked before the body is read. */
export function receiveArtifactWebhook(
  exchange: Exchange,
  { engine }: HttpContext,
  artifactId: string,
  token: string,
): IsAnswered {
  const { share } = engine;
  const max = ARTIFACT_HOOK_LIMITS.bodyBytes;
  const isOpen = () => tokenMatches(share, artifactId, token);
  const refused = (kind: string, reason: string) =>
    attempt('Abgewiesener Webhook', () => tellRefusedCall(share, artifactId, token, { kind, reason }));
  return answer(exchange, {
    name: 'Artefakt-Webhook',
    action: 'schreiben',
    isOpen,
    refuses() {
      if (!isOpen()) refuseUnread(exchange, 404, UNKNOWN);
      else if (Number(header(exchange.request, 'content-length')) > max) {
        refused('size', tooLarge(max));
        refuseUnread(exchange, 413, tooLarge(max));
      } else return false;
      return true;
    },
    async read() {
      const body = await readOrCut(exchange.request, max);
      if (!body) {
        refused('size', tooLarge(max));
        return null;
      }
      return unpack(exchange.request, body, max).catch((error: HttpError) => {
        refused(error.status === 413 ? 'size' : error.message, error.message);
        throw error;
      });
    },
    failed: () => refused('error', 'Fehler in Norvd'),
    receive: ({ headers, body, size }) => receiveHookCall(share, artifactId, token, { headers, body, size }),
  });
}

interface Webhook {
  /** The webhook's name in the log. */
  name: string;
  /** The effect of a call, as a German verb. */
  action: string;
  /** Whether the address is valid. */
  isOpen(): boolean;
  /** Refuses the call before its body is read, if possible. Returns whether it did. */
  refuses(): boolean;
  /** Reads and unpacks the body. Null if the connection has ended. */
  read(): Promise<Buffer | null>;
  receive(call: RoutineCall): { status: number; body: object };
  /** Is called when an error in the daemon has lost a call. */
  failed(): void;
}

async function answer(exchange: Exchange, hook: Webhook): Promise<true> {
  const { request, response } = exchange;
  const { method = 'GET', headers } = request;
  try {
    if (method === 'GET' || method === 'HEAD') {
      // Opening the address must not trigger anything. Link previews do that, and people who test it.
      if (hook.isOpen()) json(response, 200, { ok: true, hint: `Webhook bereit — ${hook.action} mit POST.` });
      else json(response, 404, { error: UNKNOWN });
    } else if (method !== 'POST' && method !== 'PUT' && method !== 'PATCH') {
      json(response, 405, { error: 'Nur POST' });
    } else if (!hook.refuses()) {
      const body = await hook.read().catch((error: unknown) => {
        json(response, error instanceof HttpError ? error.status : 400, { error: failureText(error) });
        return null;
      });
      if (!body) return true;
      // Strangers get no answer that depends on the body, so they can't make the daemon decode one for them.
      const text = hook.isOpen() ? bodyText(body, headers['content-type']) : '';
      const reply = hook.receive({ method, headers, body: text, size: body.length });
      json(response, reply.status, reply.body);
    }
  } catch (error) {
    if (error instanceof StorageError) {
      // The storage has already logged the outage. Most senders repeat a call after this status.
      json(response, 503, {
        error: 'Der Aufruf ließ sich nicht speichern. Bitte später noch einmal senden.',
      });
      return true;
    }
    // Log the error, but do not show it to the caller.
    console.error(`[norvd] ${hook.name}`, stackOf(error));
    hook.failed();
    json(response, 500, { error: 'Fehler' });
  }
  return true;
}

/** Reads the body. If it is longer than `max` bytes, ends the connection and returns null. */
async function readOrCut(request: IncomingMessage, max: number): Promise<Buffer | null> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request) {
    size += piece.length;
    if (size > max) {
      request.destroy();
      return null;
    }
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

const ENCODINGS = new Map([
  ['gzip', promisify(gunzip)],
  ['deflate', promisify(inflate)],
  ['br', promisify(brotliDecompress)],
]);

/** The bytes with which every gzip file begins, and no text. */
const GZIP_START = Buffer.from([0x1f, 0x8b]);

/**
 * Unpacks a compressed body, also if its sender does not say that it is compressed with gzip. Throws an `HttpError` if
 * that is impossible or gives more than `max` bytes.
 */
async function unpack(request: IncomingMessage, body: Buffer, max: number): Promise<Buffer> {
  const given = header(request, 'content-encoding')?.trim().toLowerCase() || 'identity';
  const isGzip = body.subarray(0, GZIP_START.length).equals(GZIP_START);
  const encoding = given === 'identity' && isGzip ? 'gzip' : given;
  if (encoding === 'identity' || body.length === 0) return body;
  const unpackBody = ENCODINGS.get(encoding);
  if (!unpackBody) throw new HttpError(415, 'Unbekannte Komprimierung (möglich: gzip, deflate, br)');
  return unpackBody(body, { maxOutputLength: max }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ERR_BUFFER_TOO_LARGE') throw new HttpError(413, tooLarge(max));
    throw new HttpError(400, 'Der Inhalt lässt sich nicht entpacken');
  });
}

/** A routine's webhook, as shown to people who may know its address. */
export function webhookInfo(
  { engine, addresses }: HttpContext,
  routineId: string,
  request: IncomingMessage,
): RoutineWebhook {
  const { base, local, problem } = addresses.webhookAddress(request, routineId);
  const { url } = webhookUrl(engine, routineId, base);
  return { url, local, hint: problem };
}

/** The address of an artifact's webhook; null if it has none. */
export function artifactHookInfo(
  { engine, addresses }: HttpContext,
  artifactId: string,
  request: IncomingMessage,
): ArtifactHookInfo | null {
  // This throws if the artifact is not live.
  engine.live.artifact(artifactId);
  const path = hookPath(engine.share, artifactId);
  const status = hookStatus(engine.share, artifactId);
  if (!path || !status) return null;
  const { base, local, problem } = addresses.webhookAddress(request, artifactId);
  const publicHint = `Diese Adresse ist von außen erreichbar — wer die URL kennt, schreibt in „${status.dataset}“. Gerät sie in falsche Hände: neu erzeugen.`;
  return { url: base + path, ...status, local, hint: problem ?? publicHint };
}
