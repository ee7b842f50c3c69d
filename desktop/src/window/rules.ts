/**
 * The rules for windows, navigations, permissions and headers, as pure functions. Pages can show content from agents
 * and strangers, so each rule lists what it allows, and everything else is refused.
 */
import { parseUrl } from '@norv/server/base/url';
import { hasOrigin, isLoopback, isTrustedPath, originOf } from '../channels/guards.ts';
import type { OutgoingRequest, PermissionRequest, WindowOpenRequest } from '../platform/index.ts';

/** Whether the system may open the address in its browser or mail program. */
export function opensOutside(address: string): boolean {
  return /^(https?|mailto):/i.test(address) && parseUrl(address) !== null;
}

export interface SignInNames {
  /** The origin that the main window is meant to show. */
  targetOrigin: string;
  /** The secret name that only the interface in the main window knows. */
  frameName: string;
}

/** The name that interfaces of older daemons give their sign-in windows. */
const OLD_SIGN_IN_NAME = 'norv-oauth';

/**
 * Whether a page asks for a sign-in window. The old name is accepted only with the interface as the referrer, which
 * agents' pages can't send.
 */
function isLoginWindow(request: WindowOpenRequest, names: SignInNames): boolean {
  if (request.frameName === names.frameName) return true;
  return (
    request.frameName === OLD_SIGN_IN_NAME &&
    hasOrigin(request.referrer, names.targetOrigin) &&
    isTrustedPath(request.referrer)
  );
}

export type OpenDecision = 'sign-in' | 'app with bridge' | 'app without bridge' | 'outside' | 'refused';

/** Decides what happens when the main window's page opens a window. */
export function decideWindowOpen(request: WindowOpenRequest, names: SignInNames): OpenDecision {
  if (isLoginWindow(request, names)) return 'sign-in';
  if (hasOrigin(request.address, names.targetOrigin))
    return isTrustedPath(request.address) ? 'app with bridge' : 'app without bridge';
  return opensOutside(request.address) ? 'outside' : 'refused';
}

/**
 * Decides what happens when a page in a sign-in window opens a window. Providers' own pop-ups have to stay in the
 * app, because they communicate with the page that opened them.
 */
export function decideSignInPopup(address: string): OpenDecision {
  if (address === '' || address === 'about:blank' || /^https:/i.test(address)) return 'sign-in';
  return opensOutside(address) ? 'outside' : 'refused';
}

export type NavigationDecision = 'allowed' | 'outside' | 'refused';

/** The address of Chromium's PDF viewer, which loads as a frame inside the frame of the file. */
const PDF_VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/';

/**
 * Embedded frames may only load the app's origin, so that an agent's page can't send data to another server in an
 * address.
 */
export function decideFrameNavigation(address: string, targetOrigin: string): NavigationDecision {
  const isLocal = /^(blob|about):/i.test(address) || address.startsWith(PDF_VIEWER);
  return isLocal || hasOrigin(address, targetOrigin) ? 'allowed' : 'refused';
}

export function decideMainNavigation(address: string, targetOrigin: string): NavigationDecision {
  if (hasOrigin(address, targetOrigin) || /^data:/i.test(address)) return 'allowed';
  return opensOutside(address) ? 'outside' : 'refused';
}

/**
 * The rule for all windows except the main one. Pages with content from agents may not navigate elsewhere in their
 * window; other pages may.
 */
export function decideOtherNavigation(
  address: string,
  shownAddress: string,
  targetOrigin: string,
): NavigationDecision {
  if (hasOrigin(address, targetOrigin)) return 'allowed';
  if (!hasOrigin(shownAddress, targetOrigin) || isTrustedPath(shownAddress)) return 'allowed';
  return /^https?:/i.test(address) && opensOutside(address) ? 'outside' : 'refused';
}

/** The path to which providers send people back after a sign-in. */
export const SIGN_IN_RETURN = '/oauth/callback';

/**
 * Some providers only return to a loopback address after a sign-in, although the daemon that waits for it may run on
 * a server. For such an address, returns the same one at the window's target; for all others, null.
 */
export function oauthRedirectTarget(address: string, targetOrigin: string): string | null {
  const [url, target] = [parseUrl(address), parseUrl(targetOrigin)];
  if (!url || !target || url.protocol !== 'http:' || !isLoopback(url) || url.pathname !== SIGN_IN_RETURN)
    return null;
  return url.origin === target.origin ? null : `${target.origin}${SIGN_IN_RETURN}${url.search}`;
}

const CLIPBOARD = ['clipboard-read', 'clipboard-sanitized-write'];
const APP_PERMISSIONS = [...CLIPBOARD, 'notifications', 'fullscreen', 'media'];

/**
 * Whether a page may use a permission. `isOwnPage` says that the request comes from the main window or the quick-call
 * panel. On a Mac the system asks the person as well before a microphone or camera is used.
 */
export function mayUse(request: PermissionRequest, targetOrigin: string, isOwnPage: boolean): boolean {
  if (!isOwnPage || !hasOrigin(request.address, targetOrigin)) return false;
  if (request.isMainFrame) return APP_PERMISSIONS.includes(request.permission);
  // Of the embedded frames, only the live view of an agent's computer gets a permission: for the clipboard.
  const path = parseUrl(request.address)?.pathname ?? '';
  return path.startsWith('/computer/') && CLIPBOARD.includes(request.permission);
}

/**
 * Returns a function that decides which requests get the interface secret: data requests and sockets that the main
 * frame of an own page sends to the local daemon. Pictures and embedded frames don't, because agents could use them
 * to obtain the secret. The function is called for every request of every window, so the addresses are prepared once.
 */
export function secretRule(
  localAddresses: readonly (string | null)[],
): (request: OutgoingRequest) => boolean {
  const prefixes = localAddresses
    .map(originOf)
    .filter((origin) => origin?.startsWith('http:'))
    .flatMap((origin) => [`${origin}/`, `ws${origin?.slice('http'.length)}/`]);
  return ({ address, isMainFrame, kind }) =>
    isMainFrame && kind !== 'other' && prefixes.some((prefix) => address.startsWith(prefix));
}
