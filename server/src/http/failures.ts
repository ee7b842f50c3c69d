import type { IncomingMessage } from 'node:http';
import { HttpError } from '#base/http-error.ts';
import { failureText, json } from './answers.ts';
import type { Exchange } from './context.ts';
import { loggedTarget } from './request.ts';

/** Answers an error of a handler: an `HttpError` with its status, any other error with 500 and its message. */
export function answerError({ request, response, path }: Exchange, error: unknown): void {
  const status = error instanceof HttpError ? error.status : 500;
  if (status === 500) logFailure(request, path, error);
  json(response, status, { error: failureText(error) });
}

/** Answers an error of a stage. No error of a request may end the daemon. */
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

/** The part of an error for the log. Other fields can contain the failed address, and with it a key. */
export function stackOf(error: unknown): string {
  return (error instanceof Error && error.stack) || String(error);
}
