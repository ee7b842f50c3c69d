import { randomBytes } from 'node:crypto';
import { hasOrigin } from '../channels/guards.ts';
import type { AppWindow, Page, WindowOpenRequest, WindowOptions } from '../platform/index.ts';
import type { Shell } from '../shell.ts';
import { mainPageOptions } from './main-window.ts';
import {
  decideFrameNavigation,
  decideMainNavigation,
  decideOtherNavigation,
  decideSignInPopup,
  decideWindowOpen,
  mayUse,
  type NavigationDecision,
  type OpenDecision,
  oauthRedirectTarget,
  opensOutside,
  SIGN_IN_RETURN,
  secretRule,
} from './rules.ts';

const SIGN_IN_WINDOW: WindowOptions = { width: 520, height: 720, hideMenuBar: true, title: 'Anmelden' };
const APP_WINDOW: WindowOptions = { width: 1100, height: 800 };
/** How long a provider's return page is shown before its window is closed, because it often can't close itself. */
const RETURN_PAGE_MS = 1200;

/** Applies the rules of `rules.ts` to the app's windows, and keeps track of open sign-in windows. */
export class PageRules {
  readonly #shell: Shell;
  readonly #signInWindows = new Set<AppWindow>();
  /** Only the interface in the main window learns this name, so no other page can open a sign-in window. */
  readonly #signInFrameName = `norv-oauth-${randomBytes(12).toString('hex')}`;

  /** Call this before the first window exists. */
  constructor(shell: Shell) {
    this.#shell = shell;
    shell.platform.windows.onPage((page) => this.#guardPage(page));
    // Only the Mac's main window has no title bar.
    shell.channels.handleSynchronous(
      'norv:title-bar-inset',
      ({ page }) => shell.platform.name === 'darwin' && page === shell.mainPage(),
    );
    shell.channels.handleSynchronous('norv:oauth-frame', () => this.#signInFrameName);
    shell.channels.handle('norv:oauth-close', () => {
      for (const window of [...this.#signInWindows]) window.close();
    });
  }

  /** Rules for permissions and the interface secret, for all windows. Call this once the platform is ready. */
  guardSession(uiSecret: () => string): void {
    const { platform, settings } = this.#shell;
    platform.windows.setPermissionRule((request) => {
      if (!mayUse(request, this.#shell.targetOrigin, this.#isOwnPage(request.page))) return false;
      if (request.kind === 'check' || request.media.length === 0) return true;
      return this.#askMediaAccess(request.media);
    });
    const needsSecret = secretRule([settings.localUrl, settings.developmentUrl]);
    platform.windows.setHeaderRule((request) => {
      if (!needsSecret(request) || !this.#isOwnPage(request.page)) return null;
      const secret = uiSecret();
      return secret ? { 'x-norv-ui': secret } : null;
    });
  }

  /** The main window's own rules, in addition to those for every page. */
  guardMainWindow(window: AppWindow): void {
    const { page } = window;
    page.neverHoldUp();
    page.setWindowOpenRule((request) => {
      const names = { targetOrigin: this.#shell.targetOrigin, frameName: this.#signInFrameName };
      return this.#open(decideWindowOpen(request, names), request);
    });
    page.onWindowOpened((opened, options) => {
      if (options === SIGN_IN_WINDOW) this.#setupLoginWindow(opened);
    });
  }

  #isOwnPage(page: Page | null): boolean {
    return page !== null && (page === this.#shell.mainPage() || page === this.#shell.quickCall?.page());
  }

  async #askMediaAccess(devices: readonly ('microphone' | 'camera')[]): Promise<boolean> {
    for (const device of devices) {
      const granted = await this.#shell.platform.system.askMediaAccess(device).catch(() => false);
      if (!granted) return false;
    }
    return true;
  }

  /** For the pages of all windows. The main window and sign-in windows replace the rule for new windows. */
  #guardPage(page: Page): void {
    page.setWindowOpenRule((request) =>
      this.#open(opensOutside(request.address) ? 'outside' : 'refused', request),
    );
    page.onNavigate(({ address, isMainFrame }) => {
      const { targetOrigin } = this.#shell;
      if (!isMainFrame) return this.#navigate(decideFrameNavigation(address, targetOrigin), address);
      const decision =
        page === this.#shell.mainPage()
          ? decideMainNavigation(address, targetOrigin)
          : decideOtherNavigation(address, page.address(), targetOrigin);
      return this.#navigate(decision, address);
    });
  }

  #setupLoginWindow(window: AppWindow): void {
    const { page } = window;
    this.#signInWindows.add(window);
    window.onClosed(() => this.#signInWindows.delete(window));
    page.onLoaded(() => {
      if (!hasOrigin(page.address(), this.#shell.targetOrigin)) return;
      if (new URL(page.address()).pathname !== SIGN_IN_RETURN) return;
      setTimeout(() => !window.isDestroyed() && window.close(), RETURN_PAGE_MS);
    });
    page.onNavigate(({ address, isMainFrame }) => {
      const target = isMainFrame ? oauthRedirectTarget(address, this.#shell.targetOrigin) : null;
      if (target) page.load(target).catch((error) => console.warn('[norv-app] Anmeldung:', error.message));
      return target === null;
    });
    page.setWindowOpenRule((request) => this.#open(decideSignInPopup(request.address), request));
    page.onWindowOpened((opened) => this.#setupLoginWindow(opened));
  }

  #open(decision: OpenDecision, { address }: WindowOpenRequest): WindowOptions | null {
    switch (decision) {
      case 'sign-in':
        return SIGN_IN_WINDOW;
      case 'app with bridge':
        return { ...APP_WINDOW, ...mainPageOptions(this.#shell), icon: this.#shell.file('icon.png') };
      case 'app without bridge':
        // These windows also show files, including PDFs.
        return { ...APP_WINDOW, pdfViewer: true, icon: this.#shell.file('icon.png') };
      case 'outside':
        this.#shell.platform.system.openOutside(address);
        return null;
      case 'refused':
        return null;
    }
  }

  /** Applies the decision, and returns whether the page may navigate to the address. */
  #navigate(decision: NavigationDecision, address: string): boolean {
    if (decision === 'outside') this.#shell.platform.system.openOutside(address);
    return decision === 'allowed';
  }
}
