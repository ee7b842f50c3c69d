/** A tab that is opened for one login or wipe, with a separate connection. */

import { setTimeout as sleep } from 'node:timers/promises';
import { type Fields, fields, parseJson } from '@norv/shared/json';
import type { CdpEndpoint } from '#base/cdp-client.ts';
import { Cdp, cdpError } from './connection.ts';

const CLOSE_MS = 4000;
const POLL_MS = 20;

export class Tab {
  readonly id: string;
  readonly #cdp: Cdp;
  readonly #sessionId: string;

  /** Opens a blank tab. If this rejects, neither the tab nor the connection stays open. */
  static async open(endpoint: CdpEndpoint): Promise<Tab> {
    const cdp = await Cdp.connect(endpoint);
    let targetId: string | undefined;
    try {
      targetId = expectText((await cdp.send('Target.createTarget', { url: 'about:blank' })).targetId);
      const { sessionId } = await cdp.send('Target.attachToTarget', { targetId, flatten: true });
      return new Tab(cdp, targetId, expectText(sessionId));
    } catch (error) {
      await closeTarget(cdp, targetId);
      throw error;
    }
  }

  private constructor(cdp: Cdp, id: string, sessionId: string) {
    this.#cdp = cdp;
    this.id = id;
    this.#sessionId = sessionId;
  }

  send(method: string, params: object = {}, timeoutMs?: number): Promise<Fields> {
    return this.#cdp.send(method, params, this.#sessionId, timeoutMs);
  }

  /** Sends a command and ignores errors. */
  async trySend(method: string, params: object = {}): Promise<void> {
    await this.send(method, params).catch(() => {});
  }

  on(method: string, listener: (params: Fields) => void): void {
    this.#cdp.on((event) => {
      if (event.method === method && event.sessionId === this.#sessionId) listener(fields(event.params));
    });
  }

  /** The tab's address as the browser reports it, which the page cannot forge. */
  async url(): Promise<string> {
    const { targetInfo } = await this.#cdp.send('Target.getTargetInfo', { targetId: this.id });
    return expectText(fields(targetInfo).url);
  }

  /** Runs a page script and parses its JSON text. The page can tamper with the result, so check its shape. */
  async run(script: string): Promise<unknown> {
    const { result } = await this.send('Runtime.evaluate', { expression: script, returnByValue: true });
    return parseJson(expectText(fields(result).value));
  }

  /** Closes the tab and then the connection. In the other order, intercepted requests would be sent. Never rejects. */
  close(): Promise<void> {
    return closeTarget(this.#cdp, this.id);
  }

  /** Closes the connection and leaves the tab open. */
  disconnect(): void {
    this.#cdp.close();
  }
}

async function closeTarget(cdp: Cdp, targetId: string | undefined): Promise<void> {
  if (targetId) {
    await cdp.send('Target.closeTarget', { targetId }, undefined, CLOSE_MS).catch(() => {});
    // The browser answers before the tab is gone, and an agent's next action would take it for a page that somebody needs.
    const isThere = () =>
      cdp.send('Target.getTargetInfo', { targetId }, undefined, CLOSE_MS).then(
        () => true,
        () => false,
      );
    for (let waitedMs = 0; waitedMs < CLOSE_MS && (await isThere()); waitedMs += POLL_MS)
      await sleep(POLL_MS);
  }
  cdp.close();
}

function expectText(value: unknown): string {
  if (typeof value !== 'string') throw cdpError();
  return value;
}
