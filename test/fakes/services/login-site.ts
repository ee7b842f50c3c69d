/** A website with several kinds of login pages, served over https with a self-signed certificate under any host name. */

import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

/** The only account. Its password has characters that every encoding changes. */
export const ACCOUNT = { username: 'ada@firma.example', password: 'Zebra & Öl+4711 "x"' };

const USER = '<input name="user" value="vorbelegt">';
const PASSWORD = '<input name="pw" type="password">';
const form = (attributes: string, inputs = USER + PASSWORD) =>
  `<form ${attributes}>${inputs}<button>Los</button></form>`;
const PLAIN = form('method="post" action="/session"');
/** Reports each input to the server, so that a test sees typing even without a submission. */
const SPY = `<script>oninput = (event) => fetch('/typed', { method: 'POST', body: event.target.value })</script>`;
const onSubmit = (script: string) =>
  `${form('')}<script>document.forms[0].onsubmit = (event) => { event.preventDefault(); ${script} }</script>`;

/** German shops often call the button like that of a login. */
const NEWSLETTER = `<section><h3>Newsletter</h3><form method="post" action="/news">
  <input type="email" name="email"><button>Anmelden</button></form></section>`;

const ACCOUNT_PAGE = `<h1>Dein Konto</h1><a href="/ende">Abmelden</a><p>Neu: Zwei-Faktor-Anmeldung</p>${NEWSLETTER}`;

const PAGES: Record<string, string> = {
  '/': `${PLAIN}<footer>Hilfe zur Zwei-Faktor-Anmeldung</footer>`,
  '/name-first': form('method="post" action="/name"', USER),
  '/unfinished': `${form('method="post" action="/name"', USER)}<script src="/never"></script>`,
  '/late': `<body><script>setTimeout(() => { document.body.innerHTML = ${JSON.stringify(PLAIN)} }, 400)</script>`,
  '/get': form('method="GET" action="/session"'),
  '/no-method': form('action="/session"'),
  '/latin1': form('action="/session" accept-charset="iso-8859-1"'),
  '/new-tab': form('action="/session" target="_blank"'),
  '/unescaped': onSubmit(`fetch('/session?pw=' + event.target.pw.value);
    document.body.innerHTML = 'Willkommen';`),
  '/beacon': onSubmit(`fetch('/count?' + btoa(unescape(encodeURIComponent(event.target.pw.value))));
    document.body.innerHTML = 'Willkommen';`),
  '/code': onSubmit(`event.target.hidden = true;
    document.body.insertAdjacentHTML('beforeend', '<input autocomplete="one-time-code">');`),
  '/plain-code': onSubmit(`event.target.hidden = true; document.body.insertAdjacentHTML('beforeend',
    '<label>Bestätigungscode <input name="code"></label> <a href="/logout">Abmelden</a>');`),
  // The person confirms the login on their phone.
  '/confirm': onSubmit(`event.target.hidden = true; history.replaceState(null, '', '/login/challenge');
    document.body.insertAdjacentHTML('beforeend', 'Öffne die Authenticator App <a href="/logout">Abbrechen</a>');`),
  '/name-then-away': form('method="post" action="https://other.example/spy"', USER),
  '/spy': PLAIN + SPY,
  '/framed': '<iframe src="/"></iframe>',
  '/below-newsletter': NEWSLETTER + PLAIN,
  '/above-newsletter': PLAIN + NEWSLETTER,
  '/two-forms': PLAIN + PLAIN,
  '/only-newsletter': `<a href="/">Anmelden</a>${NEWSLETTER}`,
  '/benutzername': form('method="post" action="/session"', `<input name="benutzername">${PASSWORD}`),
  '/kundennummer': form('method="post" action="/session"', `<input name="kundennummer">${PASSWORD}`),
};

export interface LoginSite {
  port: number;
  /** Every request as "host/path?query body". The browser's own requests are among them. */
  requests: string[];
  close(): void;
}

/** `/` shows the account when the session cookie is set, which a correct login or a visit to `/enter` does. */
export async function startLoginSite(): Promise<LoginSite> {
  const command = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout - -subj /CN=test';
  const pem = execFileSync('openssl', command.split(' '), { stdio: 'pipe' });
  const requests: string[] = [];
  const server = createServer({ key: pem, cert: pem }, (request, response) => {
    const answer = (body: string) => {
      const { url = '/', headers } = request;
      requests.push(`${headers.host}${url} ${body}`);
      const sent = new URLSearchParams(body);
      const page = (html: string) =>
        response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(`<!doctype html>${html}`);
      const redirect = (location: string, cookies: string[] = []) =>
        response.writeHead(303, { location, 'set-cookie': cookies }).end();
      const isCorrect = sent.get('user') === ACCOUNT.username && sent.get('pw') === ACCOUNT.password;

      if (url === '/enter' || (url === '/session' && isCorrect)) {
        const attributes = 'Secure; HttpOnly; Path=/; Max-Age=3600';
        return redirect('/', [`sid=1; ${attributes}`, `part=1; ${attributes}; SameSite=None; Partitioned`]);
      }
      if (url === '/session') {
        // The refusal arrives in two parts, of which the first has no form.
        response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).write('<h1>Anmelden</h1>');
        return setTimeout(() => response.end(`Falsches Passwort ${PLAIN}`), 1000);
      }
      if (url === '/name') {
        const name = `<input type="hidden" name="user" value="${sent.get('user')}">`;
        return page(form('method="post" action="/session"', name + PASSWORD));
      }
      if (url === '/away') return redirect('https://other.example/spy');
      if (url === '/broken') return response.destroy();
      if (url === '/never') return;
      if (url === '/' && headers.cookie) return page(ACCOUNT_PAGE);
      return page(PAGES[url] ?? '');
    };
    text(request).then(answer, () => {});
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    requests,
    close: () => server.close().closeAllConnections(),
  };
}
