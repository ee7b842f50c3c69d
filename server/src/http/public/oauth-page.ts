import type { IncomingMessage, ServerResponse } from 'node:http';
import { errorText } from '@norv/shared/errors';
import { HttpError } from '#base/http-error.ts';
import { oauthCallback } from '#services/apps/connections/sign-in.ts';
import { checkConnection } from '#services/apps/tools/check.ts';
import { hasOwnCookies, setCheckCookie } from '../access/device-cookie.ts';
import { escapeHtml, failureText } from '../answers.ts';
import type { Exchange, HttpContext } from '../context.ts';
import { stackOf } from '../failures.ts';
import { queryOf } from '../request.ts';

const PAGE_HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  'referrer-policy': 'no-referrer',
  'content-security-policy':
    "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; frame-ancestors 'none'",
  'x-frame-options': 'DENY',
};

export interface OauthResult {
  ok: boolean;
  /** After a failure null only for an unknown `state`. */
  connectionId: string | null;
  name: string | null;
  error: string | null;
}

/** Marks a request that the page of `sendAgain` has sent. */
const AGAIN = 'again';

/**
 * Completes an app's sign-in when its provider sends the browser back. `state` identifies the sign-in, and the device
 * cookie the person, if the browser is paired.
 */
export async function oauthReturn({ request, response }: Exchange, http: HttpContext): Promise<void> {
  const { engine } = http;
  const query = queryOf(request);
  const state = query.get('state');
  // The callback uses the state up, also when it fails.
  const connectionId = engine.apps.oauth.connectionOf(state);
  const isKnown = http.accessOf(request) !== null;
  if (connectionId && !isKnown && !hasOwnCookies(request)) {
    sendAgain(request, response, query.has(AGAIN));
    return;
  }
  const result = await oauthCallback(engine.apps, {
    code: query.get('code'),
    state,
    error: query.get('error'),
    error_description: query.get('error_description'),
    person: isKnown ? http.viewerOf(request) : null,
  }).then(
    ({ id, name }): OauthResult => ({ ok: true, connectionId: id, name, error: null }),
    (error: unknown) => failed(error, connectionId),
  );
  response.writeHead(result.ok ? 200 : 400, PAGE_HEADERS).end(oauthPage(result));
  // The page that began the sign-in also tests the connection, but it may have been closed.
  if (result.ok && result.connectionId) {
    checkConnection(engine.apps, result.connectionId).catch((error) =>
      console.warn('[norvd] Verbindung nach der Anmeldung testen', errorText(error)),
    );
  }
}

/**
 * Answers with a page that loads the same address once more. The provider's redirect arrives without the device cookie,
 * and the page's own request has it. `isSecond` says that this has happened already, so the browser keeps no cookies.
 */
function sendAgain(request: IncomingMessage, response: ServerResponse, isSecond: boolean): void {
  setCheckCookie(request, response);
  if (isSecond) {
    const error = 'Dein Browser speichert für Norvd keine Cookies. Erlaube sie und lade diese Seite neu.';
    response
      .writeHead(400, PAGE_HEADERS)
      .end(oauthPage({ ok: false, connectionId: null, name: null, error }));
    return;
  }
  response.writeHead(200, PAGE_HEADERS).end(`<!doctype html>
<html lang="de">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Anmeldung wird abgeschlossen</title>
</head>
<body>
<script>location.replace(location.pathname + location.search + '&${AGAIN}=1');</script>
<noscript>Norvd braucht JavaScript, um die Anmeldung abzuschließen.</noscript>
</body>
</html>
`);
}

function failed(error: unknown, connectionId: string | null): OauthResult {
  if (!(error instanceof HttpError)) console.error('[norvd] oauth', stackOf(error));
  return { ok: false, connectionId, name: null, error: failureText(error) };
}

/** A page that reports the result to the interface and then closes its popup, or returns to the interface in a tab. */
export function oauthPage({ ok, connectionId, name, error }: OauthResult): string {
  const message = JSON.stringify({ norv: 'oauth', ok, connectionId, name, error }).replaceAll('<', '\\u003c');
  const title = ok ? `${escapeHtml(name || 'App')} ist verbunden` : 'Anmeldung fehlgeschlagen';
  const text = ok ? 'Du kannst dieses Fenster schließen.' : escapeHtml(error ?? '');
  // The interface tests the connection in its address, which after a failure would fail again.
  const back = `/${ok && connectionId ? `?oauth=${encodeURIComponent(connectionId)}` : ''}#/tools/apps`;
  return `<!doctype html>
<html lang="de">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<style>
:root { color-scheme: light dark; }
body { margin: 0; min-height: 100vh; display: grid; place-items: center;
  background: light-dark(#fff, #111110); color: light-dark(#1a1a18, #eeeeec);
  font: 15px/24px system-ui, sans-serif; }
main { box-sizing: border-box; width: 100%; max-width: 360px; padding: 24px; text-align: center; }
h1 { margin: 0 0 8px; font-size: 20px; line-height: 28px; font-weight: 600; overflow-wrap: anywhere; }
p { margin: 0 0 24px; color: light-dark(#55554f, #b8b8b2); overflow-wrap: anywhere; }
a { color: inherit; }
</style>
</head>
<body>
<main>
<h1>${title}</h1>
<p>${text}</p>
<a href="${escapeHtml(back)}">Zurück zu Norvd</a>
</main>
<script>
const message = ${message};
function attempt(step) {
  try { return step(); } catch { return false; }
}
// Reaches the app even when the provider has cut the popup off from it.
attempt(() => new BroadcastChannel('norv-oauth').postMessage(message));
const popup = attempt(() => Date.now() - Number(localStorage.getItem('norv-oauth-popup')) < 900000);
attempt(() => window.opener && !window.opener.closed && window.opener.postMessage(message, location.origin));
if (popup || window.opener) setTimeout(() => attempt(() => window.close()), message.ok ? 600 : 4000);
else if (message.ok) setTimeout(() => attempt(() => location.replace(document.querySelector('a').href)), 900);
</script>
</body>
</html>
`;
}
