import { parseUrl } from '@norv/server/base/url';
import type { Page, PlatformName, Sender } from '../platform/index.ts';

/**
 * The state that the guards check. Read it again for each request, because switching the connection changes it at
 * once.
 */
export interface GuardState {
  platform: PlatformName;
  /** The origin that the main window is meant to show. */
  targetOrigin: string;
  /** The address of the daemon on this computer. */
  localUrl: string;
  /** The address of the interface's development server; null unless the app shows only that one. */
  developmentUrl: string | null;
  /** Null without a main window. */
  mainPage: Page | null;
  /** Null without a quick-call panel. */
  panelPage: Page | null;
  /** Whether the active connection is the daemon on this computer. */
  isLocalActive: boolean;
}

export type Guard =
  /** No check, because the handler checks the sender itself. */
  | 'anyone'
  /** The daemon's interface in any window of the app. */
  | 'interface'
  /** The daemon's interface in the main window. */
  | 'main frame'
  /** As `main frame`, but refused while the app only shows a development server. */
  | 'trusted'
  /** The interface of the daemon on this computer. The only guard that fails with a message. */
  | 'local'
  /** As `local`, but only on a Mac, and also in development. For the configuration of the desktop assistant. */
  | 'assistant'
  | 'start page'
  | 'panel'
  /** The main window or the panel. */
  | 'own window';

/** The name of the file with the app's own start page. */
export const START_PAGE = 'start.html';

/** Paths of pages whose content agents can create: files, artifacts, also shared ones, and the view of a computer. */
const UNTRUSTED_PATH = /^\/(api|file|computer|share-page)\//;

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]'];

/** The origin of an address; null if it has none that can be compared, such as a file's address. */
export function originOf(address: string | null): string | null {
  const origin = parseUrl(address)?.origin;
  return origin && origin !== 'null' ? origin : null;
}

export function hasOrigin(address: string, origin: string | null): boolean {
  return origin !== null && originOf(address) === originOf(origin);
}

/** Whether the page at this address is certainly not made by an agent. False for an address that can't be parsed. */
export function isTrustedPath(address: string): boolean {
  const url = parseUrl(address);
  return url !== null && !UNTRUSTED_PATH.test(url.pathname);
}

export function isLoopback(url: URL): boolean {
  return LOOPBACK_HOSTS.includes(url.hostname);
}

export function isStartPage(address: string): boolean {
  const url = parseUrl(address);
  return url?.protocol === 'file:' && url.pathname.endsWith(`/${START_PAGE}`);
}

/** Whether the sender may use a channel with this guard. For `local`, `localRefusal` says why it may not. */
export function isAllowed(guard: Guard, sender: Sender, state: GuardState): boolean {
  switch (guard) {
    case 'anyone':
      return true;
    case 'interface':
      // The bridge is never given to embedded frames and agents' pages, so a request from there is forged.
      return (
        sender.isMainFrame && hasOrigin(sender.address, state.targetOrigin) && isTrustedPath(sender.address)
      );
    case 'main frame':
      return isNorvMainFrame(sender, state);
    case 'trusted':
      return isTrustedSender(sender, state);
    case 'local':
      return localRefusal(sender, state) === null;
    case 'assistant':
      return (
        state.platform === 'darwin' &&
        isNorvMainFrame(sender, state) &&
        showsLocalNorv(sender, state) &&
        (state.developmentUrl !== null || state.isLocalActive)
      );
    case 'start page':
      return sender.isMainFrame && isStartPage(sender.address);
    case 'panel':
      return isOwnPage(state.panelPage, sender, state);
    case 'own window':
      return isOwnPage(state.panelPage, sender, state) || isOwnPage(state.mainPage, sender, state);
  }
}

/** Why the sender may not start data actions on this computer; null when it may. */
export function localRefusal(sender: Sender, state: GuardState): string | null {
  if (!isTrustedSender(sender, state)) return 'Nicht verfügbar';
  if (!state.isLocalActive || !showsLocalNorv(sender, state)) return 'Nur für Norvd auf diesem Mac/PC.';
  return null;
}

function isNorvMainFrame(sender: Sender, state: GuardState): boolean {
  return (
    sender.isMainFrame &&
    state.mainPage !== null &&
    sender.page === state.mainPage &&
    (hasOrigin(sender.address, state.targetOrigin) || hasOrigin(sender.address, state.developmentUrl)) &&
    isTrustedPath(sender.address)
  );
}

function isTrustedSender(sender: Sender, state: GuardState): boolean {
  return state.developmentUrl === null && isNorvMainFrame(sender, state);
}

function isOwnPage(page: Page | null, sender: Sender, state: GuardState): boolean {
  return (
    page !== null &&
    sender.page === page &&
    sender.isMainFrame &&
    hasOrigin(sender.address, state.targetOrigin) &&
    isTrustedPath(sender.address)
  );
}

/**
 * Whether both the sender's page and the window's target belong to the daemon on this computer. Checking the active
 * connection is not enough: while the app switches to the local daemon, the server's page is still open.
 */
function showsLocalNorv(sender: Sender, state: GuardState): boolean {
  const development = parseUrl(state.developmentUrl);
  if (state.developmentUrl !== null && !(development && isLoopback(development))) return false;
  const local = originOf(state.developmentUrl ?? state.localUrl);
  return local !== null && originOf(sender.address) === local && originOf(state.targetOrigin) === local;
}
