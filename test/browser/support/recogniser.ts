import type { Page } from 'playwright-core';

/**
 * Replaces the worker of the offline speech recogniser, whose German model can't be had in tests. `hears` are the words
 * of every recording. Call before the page is opened.
 */
export async function playRecogniser(page: Page, hears: string): Promise<void> {
  await page.addInitScript(installWorker, hears);
}

/** Runs in the page. Answers the messages that the recogniser's library sends to its worker. */
function installWorker(hears: string): void {
  class RecogniserWorker extends EventTarget {
    postMessage({ action, recognizerId }: { action: string; recognizerId?: string }): void {
      const words = hears.split(' ').map((word) => ({ word }));
      if (action === 'load') this.#answer({ event: 'load', result: true });
      if (action === 'retrieveFinalResult') {
        this.#answer({ event: 'result', recognizerId, result: { text: hears, result: words } });
      }
    }

    terminate(): void {}

    #answer(data: unknown): void {
      setTimeout(() => this.dispatchEvent(new MessageEvent('message', { data })), 50);
    }
  }
  Reflect.set(window, 'Worker', RecogniserWorker);
}
