import type { IncomingMessage } from 'node:http';
import { HttpError } from '#base/http-error.ts';
import { failureText, json } from './answers.ts';
import type { Exchange } from './context.ts';
import { loggedTarget } from './request.ts';

/** Answers what a handler threw: its refusals as they are, and anything else with its message. */
export function answerError({ request, response, path }: Exchange, error: unknown): void {
  const status = error instanceof HttpError ? error.status : 500;
  if (status === 500) logFailure(request, path, error);
  json(response, status, { error: failureText(error) });
}

/** Answers what a stage threw. Nothing that a request does ends the daemon. */
export function answerFailure({ request, response, path }: Exchange, error: unknown): void {
  if (!(error instanceof HttpError || error instanceof URIError)) logFailure(request, path, error);
  if (response.headersSent) {
    if (!response.writableEnded) response.destroy();
  } else if (error instanceof HttpError) {
    json(response, error.status, { error: error.message });
  } else if (error instanceof URIError) {
    json(response, 400, { error: 'Ungültige Adresse' });
  } else {
    json(response, 500, { error: 'Interner Fehler' });
  }
}

function logFailure(request: IncomingMessage, path: string, error: unknown): void {
  console.error(`[norvd] Anfrage fehlgeschlagen: ${request.method} ${loggedTarget(path)}`, stackOf(error));
}

/** What the log gets of an error: the fields of some repeat the address that they failed on, with its key. */
export function stackOf(error: unknown): string {
  return (error instanceof Error && error.stack) || String(error);
}
