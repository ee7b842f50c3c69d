import { fields } from '@norv/shared/json';
import type { Connection, OAuthDeviceStart } from '@norv/shared/records/apps';
import { aborted } from '../../../client/aborted.ts';
import { api } from '../../../client/api/index.ts';
import { RequestError } from '../../../client/http.ts';
import { isHttpUrl } from '../../../widgets/links.ts';
import { clearOAuthPopupMark, closeOAuthPopup, markOAuthPopup, writePopupPage } from './popup.ts';

const CHANNEL = 'norv-oauth';
const POLL_MS = 1500;
/**
 * How long to wait after the popup seems to be closed. It also seems closed when the provider's page has isolated
 * itself from this page.
 */
const PATIENCE_AFTER_CLOSING_MS = 3 * 60_000;
const MOST_FAILED_CHECKS = 3;
const NO_ADDRESS = 'Der Anbieter nennt keine gültige Adresse für die Anmeldung.';

/**
 * Signs in to a connection. Resolves with the connection as it was before when the daemon has the new sign-in, and
 * rejects with a German message. The popup is closed in both cases. Without a popup this page itself goes to the
 * provider and returns to the apps tab, so the promise stays pending. Aborting `signal` ends the wait.
 */
export async function signInConnection(
  connectionId: string,
  popup: Window | null,
  signal?: AbortSignal,
): Promise<Connection> {
  try {
    const { connection } = await api.connection(connectionId);
    const before = connection.oauth?.since ?? null;
    const started = await api.oauthStart(connectionId);
    signal?.throwIfAborted();
    if ('device' in started) {
      await deviceSignIn(connectionId, started.device, popup, signal);
      return connection;
    }

    // Allow only web addresses: the address comes from the provider, and a `javascript:` address would run with this
    // page's rights.
    if (!isHttpUrl(started.url)) throw new Error(NO_ADDRESS);
    if (!popup || popup.closed) {
      clearOAuthPopupMark();
      location.assign(started.url);
      // The browser may restore this page from its cache. The person can then still cancel.
      return await aborted(signal);
    }
    markOAuthPopup();
    popup.location.href = started.url;
    await signedIn(connectionId, before, popup, signal);
    return connection;
  } finally {
    // Don't remove the popup's mark: a popup that the provider has isolated can only close itself, and its last page
    // may load after this page has already detected the sign-in.
    closeOAuthPopup(popup);
  }
}

/** Says that the sign-in now has another account than `before`. Null if it hasn't, or if either is unknown. */
export function accountChange(before: Connection, { name, oauth }: Connection): string | null {
  const [earlier, account] = [before.oauth?.account, oauth?.account];
  const isOther = earlier && account && earlier !== account;
  return isOther ? `${name} läuft jetzt über ${account} (vorher ${earlier}).` : null;
}

/** Waits for a message from the page after the sign-in, and polls in case that page can't reach this one. */
function signedIn(
  connectionId: string,
  before: string | null,
  popup: Window,
  signal: AbortSignal | undefined,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const channel = 'BroadcastChannel' in window ? new BroadcastChannel(CHANNEL) : null;
    const end = new AbortController();
    let closedSince: number | null = null;

    const finish = (settle: () => void) => {
      if (end.signal.aborted) return;
      end.abort();
      channel?.close();
      clearInterval(timer);
      settle();
    };
    // When the account was signed in before, only a newer sign-in counts.
    const confirm = async () => {
      const oauth = await api.connection(connectionId).then(
        ({ connection }) => connection.oauth,
        () => null,
      );
      if (oauth?.signedIn && oauth.since && oauth.since !== before) finish(resolve);
    };
    const hear = (data: unknown, isFromPopup: boolean) => {
      const message = fields(data);
      if (message.norv !== 'oauth') return;
      // Every page hears the failure of a sign-in that the daemon does not know, so only its own popup's page counts.
      const isOwn = message.connectionId ? message.connectionId === connectionId : isFromPopup;
      if (!isOwn) return;
      if (message.ok === true) void confirm();
      else if (message.ok === false) {
        const reason = typeof message.error === 'string' && message.error;
        finish(() => reject(new Error(reason || 'Anmeldung fehlgeschlagen')));
      }
    };

    window.addEventListener(
      'message',
      ({ origin, source, data }) => {
        if (origin === location.origin) hear(data, source === popup);
      },
      { signal: end.signal },
    );
    channel?.addEventListener('message', ({ data }) => hear(data, false));
    const timer = setInterval(async () => {
      if (!popup.closed) return;
      closedSince ??= Date.now();
      const isLate = Date.now() - closedSince > PATIENCE_AFTER_CLOSING_MS;
      await confirm();
      if (isLate) {
        finish(() => reject(new Error('Anmeldefenster geschlossen, bevor die Anmeldung fertig war.')));
      }
    }, POLL_MS);
    const abort = () => finish(() => reject(signal?.reason));
    if (signal?.aborted) abort();
    else signal?.addEventListener('abort', abort, { signal: end.signal });
  });
}

/**
 * Signs in with a code that the person types on the provider's page. The daemon asks the provider until that has
 * happened.
 */
async function deviceSignIn(
  connectionId: string,
  device: OAuthDeviceStart,
  popup: Window | null,
  signal?: AbortSignal,
): Promise<void> {
  if (!popup || popup.closed) {
    throw new Error(
      'Das Anmeldefenster wurde blockiert — bitte Popups für Norvd erlauben und erneut versuchen.',
    );
  }
  showCode(popup, device);
  const deadline = Date.now() + device.expiresIn * 1000;
  let wait = device.interval;
  let failures = 0;
  while (Date.now() <= deadline) {
    await sleep(Math.max(wait, 1) * 1000, signal);
    try {
      const { status, interval } = await api.oauthDeviceCheck(connectionId);
      if (status === 'ok') return;
      failures = 0;
      wait = interval;
    } catch (error) {
      failures += 1;
      const isRefused = error instanceof RequestError && error.status !== undefined && error.status < 500;
      if (isRefused || failures >= MOST_FAILED_CHECKS) throw error;
    }
  }
  throw new Error('Code abgelaufen — bitte erneut anmelden.');
}

function showCode(popup: Window, { userCode, verificationUri }: OAuthDeviceStart): void {
  if (!isHttpUrl(verificationUri)) throw new Error(NO_ADDRESS);
  const isWritten = writePopupPage(popup, 'Anmelden', (document) => {
    const element = (tag: 'p' | 'a', text: string, style: string) => {
      const made = document.createElement(tag);
      made.textContent = text;
      made.style.cssText = style;
      return made;
    };
    const link = element(
      'a',
      'Code kopieren und weiter',
      'padding: 10px 16px; border-radius: 8px; background: var(--strong); color: var(--on-strong); ' +
        'font-weight: 500; text-decoration: none',
    );
    link.setAttribute('href', verificationUri);
    link.addEventListener('click', (event) => {
      event.preventDefault();
      // Leave the page only after copying, also when the browser refuses to copy.
      void copyCode(popup, userCode).finally(() => {
        popup.location.href = verificationUri;
      });
    });
    return [
      element('p', 'Gib diesen Code auf der nächsten Seite ein:', 'margin: 0'),
      element(
        'p',
        userCode,
        'margin: 0; font: 600 30px/40px ui-monospace, monospace; letter-spacing: 0.15em; ' +
          'overflow-wrap: anywhere; user-select: all',
      ),
      link,
      element('p', 'Danach schließt sich dieses Fenster von selbst.', 'margin: 0; color: var(--text-3)'),
    ];
  });
  if (!isWritten) popup.location.href = verificationUri;
}

/** Copies with the popup's own clipboard, because only the focused window may write to it. */
async function copyCode(popup: Window, code: string): Promise<void> {
  await popup.navigator.clipboard?.writeText(code).catch(() => {});
}

function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const abort = () => {
      clearTimeout(timer);
      reject(signal?.reason);
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', abort);
      resolve();
    }, ms);
    if (signal?.aborted) abort();
    else signal?.addEventListener('abort', abort, { once: true });
  });
}
