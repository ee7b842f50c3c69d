import type { Page } from '../platform/index.ts';

/** The reason for a hold: a call in a window, or recordings and tests in the settings. */
export type HoldKey = 'call' | 'settings';

/**
 * The pages that need the microphone exclusively, so that the wake word must not interrupt them. When a page is left,
 * crashes or closes, its holds are released, because it can no longer do that itself.
 */
export class ListeningHolds {
  readonly #onChange: () => void;
  readonly #pages = new Map<Page, { keys: Set<HoldKey>; stopWatching: () => void }>();

  constructor(onChange: () => void) {
    this.#onChange = onChange;
  }

  set(page: Page, key: HoldKey, isOn: boolean): void {
    const held = this.#pages.get(page);
    if (!isOn) {
      held?.keys.delete(key);
      if (held?.keys.size === 0) this.#forget(page);
    } else if (held) held.keys.add(key);
    else this.#pages.set(page, { keys: new Set([key]), stopWatching: this.#watch(page) });
    this.#onChange();
  }

  has(key: HoldKey): boolean {
    return [...this.#pages.values()].some(({ keys }) => keys.has(key));
  }

  #watch(page: Page): () => void {
    const drop = () => {
      this.#forget(page);
      this.#onChange();
    };
    const subscriptions = [page.onNewDocument(drop), page.onGone(drop)];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }

  #forget(page: Page): void {
    this.#pages.get(page)?.stopWatching();
    this.#pages.delete(page);
  }
}
