import { LIVE_LIMITS } from '@norv/shared/live/limits';

/** No viewer makes a longer one. */
const NONCE_MAX_CHARS = 64;

/**
 * How the latest pages went out to viewers, by the nonce of each load. A viewer gives a page its app data only after
 * asking here. Lost with a restart, after which an open page gets none until it is loaded again.
 */
export class Deliveries {
  /** In the order of the last delivery. */
  readonly #byNonce = new Map<string, { artifactId: string; sealed: boolean }>();

  /** A nonce that once went out in another way never counts as sealed again. */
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
