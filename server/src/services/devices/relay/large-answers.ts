import { Slots } from '#base/child-run/slots.ts';

const AT_ONCE = 2;

/**
 * Limits how many large answers of a device are in memory. Each takes up to 45 MB until the relay has accepted its last
 * part, and the relay is far slower than the daemon.
 */
export class LargeAnswers {
  /** By the device's public key. */
  readonly #slots = new Map<string, Slots>();

  /** Waits for the device's earlier large answers. Call the returned function when this one was sent. */
  async begin(pubkey: string): Promise<() => void> {
    const slots = this.#slots.get(pubkey) ?? new Slots(AT_ONCE);
    this.#slots.set(pubkey, slots);
    if (!slots.tryTake()) await slots.wait();
    return () => {
      slots.release();
      if (slots.active === 0) this.#slots.delete(pubkey);
    };
  }
}
