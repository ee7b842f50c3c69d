/**
 * The rules for windows, navigations, permissions and headers, as pure functions. Pages can show what agents and
 * strangers made, so each rule names what it allows, and everything else is refused.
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
 * Whether a page asks for a sign-in window. The old name counts only together with the interface as the referrer:
 * agents' pages have none.
 */
export function isSignInWindow(request: WindowOpenRequest, names: SignInNames): boolean {
  if (request.frameName === names.frameName) return true;
  return (
    request.frameName === OLD_SIGN_IN_NAME &&
    hasOrigin(request.referrer, names.targetOrigin) &&
    isTrustedPath(request.referrer)
  );
}

export type OpenDecision = 'sign-in' | 'app with bridge' | 'app without bridge' | 'outside' | 'refused';

/** What happens when the main window's page opens a window. */
export function decideWindowOpen(request: WindowOpenRequest, names: SignInNames): OpenDecision {
  if (isSignInWindow(request, names)) return 'sign-in';
  if (hasOrigin(request.address, names.targetOrigin))
    return isTrustedPath(request.address) ? 'app with bridge' : 'app without bridge';
  return opensOutside(request.address) ? 'outside' : 'refused';
}

/**
 * What happens when a page of a sign-in window opens one. Providers' own pop-ups have to stay in the app, because they
 * talk to the page that opened them.
 */
export function decideSignInPopup(address: string): OpenDecision {
  if (address === '' || address === 'about:blank' || /^https:/i.test(address)) return 'sign-in';
  return opensOutside(address) ? 'outside' : 'refused';
}

export type NavigationDecision = 'allowed' | 'outside' | 'refused';

/** Chromium shows a PDF in frames of its own viewer, which it puts into the frame of the file. */
const PDF_VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/';

/** Embedded frames stay with the app's origin, so that an agent's page can't carry data out in an address. */
export function decideFrameNavigation(address: string, targetOrigin: string): NavigationDecision {
  const isLocal = /^(blob|about):/i.test(address) || address.startsWith(PDF_VIEWER);
  return isLocal || hasOrigin(address, targetOrigin) ? 'allowed' : 'refused';
}

export function decideMainNavigation(address: string, targetOrigin: string): NavigationDecision {
  if (hasOrigin(address, targetOrigin) || /^data:/i.test(address)) return 'allowed';
  return opensOutside(address) ? 'outside' : 'refused';
}

/** For all windows but the main one. A page that agents can fill keeps its window; other pages go where they want. */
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
 * Some providers only return to a loopback address, although the daemon that waits for the sign-in may be a server.
 * Returns the same address at the window's target then, and null for every other address.
 */
export function signInReturnAddress(address: string, targetOrigin: string): string | null {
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
  // Only the live view of an agent's computer, and only for copying and pasting.
  const path = parseUrl(request.address)?.pathname ?? '';
  return path.startsWith('/computer/') && CLIPBOARD.includes(request.permission);
}

/**
 * Returns the test for requests that carry the interface secret: data requests and sockets that the main frame of an own
 * page sends to the local daemon. A picture or an embedded frame would let an agent draw the secret out. Every request
 * of every window is tested, so the addresses are prepared once.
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
