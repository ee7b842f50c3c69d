import type { IncomingMessage } from 'node:http';
import type { ArtifactHookInfo } from '@norv/shared/records/artifact';
import { HttpError } from '#base/http-error.ts';
import { NotStored } from '#db/outage.ts';
import { ARTIFACT_HOOK_LIMITS } from '#services/live/share/types.ts';
import { type RoutineCall, WEBHOOK_BODY_MAX } from '#services/routines/types.ts';
import { failureText, json } from './answers.ts';
import { readRaw, tooLarge } from './body.ts';
import type { Exchange, HttpContext, Taken } from './context.ts';
import { stackOf } from './failures.ts';
import { header } from './request.ts';
import { refuseUnread } from './unread.ts';

const UNKNOWN = 'Unbekannter Webhook';

/** A call from outside that sets off a routine. Its token is the key. */
export function receiveWebhook(
  exchange: Exchange,
  { engine }: HttpContext,
  routineId: string,
  token: string,
): Taken {
  const { store, routines } = engine;
  return answer(exchange, {
    name: 'webhook',
    action: 'auslösen',
    isOpen() {
      const routine = store.routine(routineId);
      return (
        routine?.trigger === 'webhook' &&
        routine.status !== 'ended' &&
        routines.tokenMatches(routineId, token)
      );
    },
    refuses: () => false,
    read: () => readRaw(exchange.request, WEBHOOK_BODY_MAX),
    receive: (call) => routines.receive(routineId, token, call),
  });
}

/** A call from outside that writes into a live artifact. Its token is the key, and is tried before the body comes. */
export function receiveArtifactWebhook(
  exchange: Exchange,
  { engine }: HttpContext,
  artifactId: string,
  token: string,
): Taken {
  const { share } = engine;
  const max = ARTIFACT_HOOK_LIMITS.body;
  const isOpen = () => share.tokenMatches(artifactId, token);
  return answer(exchange, {
    name: 'Artefakt-Webhook',
    action: 'schreiben',
    isOpen,
    refuses() {
      if (!isOpen()) refuseUnread(exchange, 404, UNKNOWN);
      else if (Number(header(exchange.request, 'content-length')) > max) {
        refuseUnread(exchange, 413, tooLarge(max));
      } else return false;
      return true;
    },
    read: () => readOrCut(exchange.request, max),
    receive: ({ headers, body, size }) => share.receive(artifactId, token, { headers, body, size }),
  });
}

interface Webhook {
  /** In the log. */
  name: string;
  /** What a call does, as a German verb. */
  action: string;
  /** Whether the address works. */
  isOpen(): boolean;
  /** Answers by itself what isn't worth its body. */
  refuses(): boolean;
  /** Null when the connection is gone. */
  read(): Promise<Buffer | null>;
  receive(call: RoutineCall): { status: number; body: object };
}

async function answer(exchange: Exchange, hook: Webhook): Promise<true> {
  const { request, response } = exchange;
  const { method = 'GET', headers } = request;
  try {
    if (method === 'GET' || method === 'HEAD') {
      // Link previews and people who look whether the address works set nothing off.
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
      const reply = hook.receive({ method, headers, body: body.toString('utf8'), size: body.length });
      json(response, reply.status, reply.body);
    }
  } catch (error) {
    if (error instanceof NotStored) {
      // The storage has logged the outage. A sender repeats a call that is answered like this.
      json(response, 503, {
        error: 'Der Aufruf ließ sich nicht speichern. Bitte später noch einmal senden.',
      });
      return true;
    }
    // What went wrong is none of the caller's business.
    console.error(`[norvd] ${hook.name}`, stackOf(error));
    json(response, 500, { error: 'Fehler' });
  }
  return true;
}

/** The body; null when more than `max` bytes came, and with them the end of the connection. */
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

/** How the address of a webhook is shown to whoever may know it. */
export interface WebhookInfo {
  /** With its token. */
  url: string;
  /** Only the own network reaches it. */
  local: boolean;
  hint: string | null;
}

export function webhookInfo(
  { engine, addresses }: HttpContext,
  routineId: string,
  request: IncomingMessage,
): WebhookInfo {
  const { base, local, localHint } = addresses.webhookAddress(request);
  const { url } = engine.routines.webhookUrl(routineId, base);
  return { url, local, hint: local ? localHint : null };
}

/** Null when the artifact has no webhook. */
export function artifactHookInfo(
  { engine, addresses }: HttpContext,
  artifactId: string,
  request: IncomingMessage,
): ArtifactHookInfo | null {
  // Refuses what isn't live.
  engine.live.artifact(artifactId);
  const path = engine.share.path(artifactId);
  const status = engine.share.status(artifactId);
  if (!path || !status) return null;
  const { base, local, localHint } = addresses.webhookAddress(request);
  const publicHint = `Diese Adresse ist von außen erreichbar — wer die URL kennt, schreibt in „${status.dataset}“. Gerät sie in falsche Hände: neu erzeugen.`;
  return { url: base + path, ...status, local, hint: local ? localHint : publicHint };
}
