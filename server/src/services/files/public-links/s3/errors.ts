/** The failures of the object store, and their texts for people, agents and the log. */

import { errorCode, errorText } from '@norv/shared/errors';
import { singleLine } from '@norv/shared/text';
import { headText } from '#base/http-client/response-body.ts';

/** A failed request. Status 0 means that there was no response. */
export class S3Error extends Error {
  override readonly name = 'S3Error';
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string, message: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

const ERROR_BODY_MAX = 65_536;
const UNREACHABLE = 'Speicher nicht erreichbar: ';

const REDIRECTED =
  'Der Speicher leitet auf eine andere Adresse um — Norvd folgt keinen Weiterleitungen. Endpoint und Region prüfen.';

const S3_TEXT = new Map([
  ['SignatureDoesNotMatch', 'Signatur passt nicht — Secret und Region prüfen.'],
  ['NoSuchBucket', 'Den Bucket gibt es nicht — Name und Endpoint prüfen.'],
  [
    'AccessDenied',
    'Zugriff verweigert — der Schlüssel braucht Lese-, Schreib- und Löschrechte für das Präfix.',
  ],
  ['InvalidAccessKeyId', 'Diese Access-Key-ID kennt der Speicher nicht.'],
  ['RequestTimeTooSkewed', 'Die Uhr dieses Rechners geht zu weit falsch — Systemzeit prüfen.'],
  ['AuthorizationHeaderMalformed', 'Anmeldedaten passen nicht zur Region — Region prüfen.'],
  ['PermanentRedirect', 'Der Bucket liegt in einer anderen Region oder braucht einen anderen Endpoint.'],
  ['TemporaryRedirect', REDIRECTED],
  ['Redirect', REDIRECTED],
  ['EntityTooLarge', 'Die Datei ist für diesen Speicher zu groß.'],
]);

export function isRedirect(status: number): boolean {
  return status >= 300 && status <= 399;
}

/** Creates the error for an unexpected response, with the code from its body. */
export async function s3Error(answer: Response): Promise<S3Error> {
  const body = await headText(answer, ERROR_BODY_MAX).catch(() => '');
  const code = codeIn(body) || (isRedirect(answer.status) ? 'Redirect' : '');
  return new S3Error(answer.status, code, code || `HTTP ${answer.status}`);
}

/** The content of the first `<Code>`, unless it is too long or holds further elements. */
function codeIn(body: string): string {
  const element = body.slice(body.indexOf('<Code>'));
  return singleLine(/^<Code>([^<]{1,100})<\/Code>/.exec(element)?.[1] ?? '');
}

/**
 * Returns the German text for any failed call. Never show or log the original message, because those of `fetch` may
 * contain a signed address.
 */
export function s3ErrorText(error: unknown): string {
  if (!(error instanceof S3Error)) return UNREACHABLE + failureText(error);
  if (error.status === 0) return UNREACHABLE + error.message;
  const text = S3_TEXT.get(error.code);
  return text
    ? `${text} (${error.code})`
    : `Der Speicher meldet ${error.code || 'einen Fehler'} (HTTP ${error.status}).`;
}

/** The reason why there was no response. */
export function failureText(error: unknown): string {
  if (error instanceof Error && /^(?:TimeoutError|AbortError)$/.test(error.name)) {
    return 'keine Antwort (Zeitüberschreitung).';
  }
  const cause = error instanceof Error ? error.cause : undefined;
  return errorCode(cause) || (cause ? errorText(cause) : errorText(error));
}
