/**
 * Types web logins into the browser of an agent's computer, using the Chrome DevTools Protocol.
 *
 * A login locks the browser for the agent's tools, opens a separate tab (`open.ts`), types and submits (`fill.ts`),
 * and closes the tab. If a second factor is needed, the tab stays open and the lock is kept for a limited time
 * (`hold.ts`). Only this file closes tabs and removes locks.
 *
 * The password is part of only one message, `Input.insertText`, which is sent only to an `https` page on the entry's
 * hosts. No script, error or result contains it, and `guard.ts` aborts requests that have it in their address. An
 * agent with a shell can still read the tab through the browser's port: this protects against accidents, not against
 * an attack by the agent.
 */

import { fields } from '@norv/shared/json';
import { type CdpEndpoint, cdpGet } from '#base/cdp-client.ts';
import { failed, fillForm } from './fill.ts';
import { BrowserLocks } from './hold.ts';
import { loadLoginPage, type Visit } from './open.ts';
import { originAllowed } from './origin.ts';
import { Tab } from './tab.ts';
import {
  type CdpComputer,
  DEFAULT_TIMINGS,
  type FillerTimings,
  type LoginFailure,
  type LoginPage,
  type WebLoginFiller,
} from './types.ts';
import { wipeHosts } from './wipe.ts';

const TAB_LIST_MS = 3000;

export class CdpWebLoginFiller implements WebLoginFiller {
  readonly #computer: () => CdpComputer | undefined;
  readonly #timings: FillerTimings;
  readonly #locks: BrowserLocks;

  /** `computer` is called for each operation, and returns undefined while computers are turned off. */
  constructor(computer: () => CdpComputer | undefined, timings: Partial<FillerTimings> = {}) {
    this.#computer = computer;
    this.#timings = { ...DEFAULT_TIMINGS, ...timings };
    this.#locks = new BrowserLocks(this.#timings);
  }

  available(key: string): boolean {
    return this.#endpoint(key) !== null;
  }

  busy(key: string): boolean {
    return this.#locks.isLocked(key);
  }

  handedBack(key: string): void {
    this.#locks.release(key);
  }

  async open(key: string, url: string, hosts: readonly string[], signal: AbortSignal): Promise<LoginPage> {
    const endpoint = this.#endpoint(key);
    if (!endpoint) return closedPage('failed', 'no-browser');
    if (!originAllowed(url, hosts)) return closedPage('foreign', 'foreign-domain');

    const unlock = this.#locks.lock(key);
    let tab: Tab | undefined;
    let page: LoginPage;
    try {
      tab = await Tab.open(endpoint);
      const visit = { tab, hosts, signal, timings: this.#timings };
      const found = await loadLoginPage(visit, url);
      if (found === 'form') return this.#formPage(key, visit, unlock);
      page = PAGE_WITHOUT_FORM[found];
    } catch {
      page = closedPage('failed', 'no-browser');
    }
    await tab?.close();
    unlock();
    return page;
  }

  async wipe(key: string, hosts: readonly string[]): Promise<boolean> {
    const endpoint = this.#endpoint(key);
    if (!endpoint) return false;
    let tab: Tab | undefined;
    try {
      tab = await Tab.open(endpoint);
      await wipeHosts(tab, hosts);
      return true;
    } catch {
      return false;
    } finally {
      await tab?.close();
    }
  }

  #formPage(key: string, visit: Visit, unlock: () => void): LoginPage {
    const { tab, signal } = visit;
    let released: Promise<void> | undefined;
    const close = () => {
      released ??= tab.close().then(unlock);
      return released;
    };
    const fill: LoginPage['fill'] = async (credentials) => {
      const result = await fillForm(visit, credentials).catch(() => failed('unsupported'));
      if (result.kind !== 'second-factor') {
        await close();
        return result;
      }
      released = Promise.resolve();
      tab.disconnect();
      // The run has been stopped and has already released its browser, so nothing would end a hold.
      if (signal.aborted) unlock();
      else this.#locks.hold(key, unlock, () => this.#isTabOpen(key, tab.id));
      return result;
    };
    return { state: 'form', fill, close };
  }

  async #isTabOpen(key: string, tabId: string): Promise<boolean> {
    const endpoint = this.#endpoint(key);
    const tabs = endpoint && (await cdpGet(endpoint, '/json/list', TAB_LIST_MS).catch(() => null));
    return Array.isArray(tabs) && tabs.some((tab) => fields(tab).id === tabId);
  }

  #endpoint(key: string): CdpEndpoint | null {
    const computer = this.#computer();
    if (!computer?.isLocal(key)) return null;
    const url = computer.cdpUrl(key);
    return url ? { url, headers: computer.cdpHeaders(key) } : null;
  }
}

const PAGE_WITHOUT_FORM = {
  session: closedPage('session'),
  foreign: closedPage('foreign', 'foreign-domain'),
  unreachable: closedPage('failed', 'unreachable'),
  'only-link': closedPage('failed', 'only-link'),
  unclear: closedPage('failed', 'unclear'),
};

function closedPage(state: Exclude<LoginPage['state'], 'form'>, failure?: LoginFailure): LoginPage {
  return { state, failure, fill: async () => failed(failure ?? 'no-form'), close: async () => {} };
}
