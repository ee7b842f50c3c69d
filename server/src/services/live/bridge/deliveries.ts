import { LIVE_LIMITS } from '@norv/shared/live/limits';

/** Longer nonces are not from a viewer. */
const NONCE_MAX_CHARS = 64;

/**
 * Records whether pages were delivered sealed, by the nonce of each load. Before a viewer gives a page its app data, it
 * checks this record. The record is lost at a restart, and an open page then gets no app data until it is reloaded.
 */
export class Deliveries {
  /** The deliveries, ordered by their last use. */
  readonly #byNonce = new Map<string, { artifactId: string; sealed: boolean }>();

  /**
   * Records a delivery. A nonce that was once delivered unsealed or for another artifact never counts as sealed again.
   */
  note(nonce: string, artifactId: string, sealed: boolean): void {
    if (nonce.length > NONCE_MAX_CHARS) return;
    const earlier = this.#byNonce.get(nonce);
    this.#byNonce.delete(nonce);
    const stayedSealed = !earlier || (earlier.sealed && earlier.artifactId === artifactId);
    this.#byNonce.set(nonce, { artifactId, sealed: sealed && stayedSealed });
    const [oldest] = this.#byNonce.keys();
    if (this.#byNonce.size > LIVE_LIMITS.bridgeNonces && oldest !== undefined) this.#byNonce.delete(oldest);
  }

  wasSealed(artifactId: string, nonce: string): boolean {
    const delivery = this.#byNonce.get(nonce);
    return delivery?.artifactId === artifactId && delivery.sealed;
  }
}
