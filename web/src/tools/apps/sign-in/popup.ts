import { desktopBridge } from '../../../client/desktop-bridge.ts';

const WINDOW_NAME = 'norv-oauth';
/**
 * Storage key with the time at which a popup was opened. The page after the sign-in uses it to recognise that it runs
 * in a popup. Valid for 15 minutes.
 */
const POPUP_MARK = 'norv-oauth-popup';
/** The design tokens that the popup's own pages use. */
const TOKENS = ['--ground', '--text', '--text-3', '--strong', '--on-strong'];

/**
 * Opens the popup for a sign-in with a waiting message. Call this directly in the click handler, before any `await`:
 * later the browser blocks the popup and the result is null.
 */
export function openOAuthPopup(): Window | null {
  const desktopName = desktopBridge()?.oauthFrame;
  const popup = window.open('', desktopName || WINDOW_NAME, 'popup,width=520,height=720');
  writePopupPage(popup, 'Anmelden…', (document) => {
    const text = document.createElement('p');
    text.textContent = 'Anmeldung wird vorbereitet…';
    text.style.cssText = 'margin: 0; color: var(--text-3)';
    return [text];
  });
  if (popup && desktopName) {
    // Remove the window's name, by which the desktop app recognises its own windows. The provider's pages must not
    // see it.
    ignoringErrors(() => {
      popup.name = '';
    });
  }
  return popup;
}

export function closeOAuthPopup(popup: Window | null): void {
  ignoringErrors(() => popup?.close());
  void desktopBridge()
    ?.oauthClose?.()
    .catch(() => {});
}

export function markOAuthPopup(): void {
  ignoringErrors(() => localStorage.setItem(POPUP_MARK, String(Date.now())));
}

export function clearOAuthPopupMark(): void {
  ignoringErrors(() => localStorage.removeItem(POPUP_MARK));
}

/**
 * Replaces the content of the popup. The popup has the same origin as this page, so its content is built from
 * elements and never from markup. Returns false when the popup already shows a page of another origin.
 */
export function writePopupPage(
  popup: Window | null,
  title: string,
  content: (document: Document) => HTMLElement[],
): boolean {
  return ignoringErrors(() => {
    if (!popup) return false;
    const { document } = popup;
    // Firefox loads the empty page late, which would remove the new content. Opening the document prevents that.
    document.open();
    document.close();
    document.title = title;
    document.documentElement.lang = 'de';
    const viewport = document.createElement('meta');
    viewport.name = 'viewport';
    viewport.content = 'width=device-width, initial-scale=1';
    document.head.append(viewport);

    const own = getComputedStyle(window.document.documentElement);
    document.documentElement.style.colorScheme = own.colorScheme;
    for (const token of TOKENS)
      document.documentElement.style.setProperty(token, own.getPropertyValue(token));
    document.body.style.cssText =
      'box-sizing: border-box; min-height: 100vh; margin: 0; padding: 24px; display: grid; place-content: center; ' +
      'justify-items: center; gap: 16px; text-align: center; background: var(--ground); color: var(--text); ' +
      'font: 14px/20px system-ui, sans-serif';
    document.body.replaceChildren(...content(document));
    return true;
  });
}

function ignoringErrors<T>(step: () => T): T | false {
  try {
    return step();
  } catch {
    return false;
  }
}
