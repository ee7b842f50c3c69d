import { compareHlc } from './clock.ts';

/** The machine that may start scheduled work. `epoch` rises with every change of the holder. */
export interface LeaseState {
  holder: string;
  epoch: number;
  /** The expiry in milliseconds since 1970; infinite while the hub holds the lease. */
  until: number;
}

/** How often a device renews its lease. */
export const RENEW_MS = 10_000;
/** How long a lease lasts without being renewed. */
const EXPIRY_MS = 30_000;

/**
 * Grants one machine at a time the right to start scheduled work. A device that stops renewing its lease loses it to
 * the hub.
 */
export class Lease {
  readonly #hub: string;
  readonly #now: () => number;
  #state: LeaseState;

  constructor(hub: string, now: () => number = Date.now, epoch = 0) {
    this.#hub = hub;
    this.#now = now;
    this.#state = { holder: hub, epoch, until: Number.POSITIVE_INFINITY };
  }

  get current(): LeaseState {
    if (this.#now() > this.#state.until) this.#handTo(this.#hub);
    return { ...this.#state };
  }

  /** Gives the lease to the device, even if another device holds it, or extends the device's own. */
  acquire(device: string): LeaseState {
    if (this.current.holder === device) this.#extend();
    else this.#handTo(device);
    return { ...this.#state };
  }

  /** Extends the device's lease. False when the device has lost it. */
  renew(device: string, epoch: number): boolean {
    if (!this.mayStart(device, epoch)) return false;
    this.#extend();
    return true;
  }

  /**
   * Whether the device may start a run. With an outdated epoch the answer is no: the device has lost the lease in the
   * meantime.
   */
  mayStart(device: string, epoch: number): boolean {
    const { current } = this;
    return current.holder === device && current.epoch === epoch;
  }

  /** Gives the lease back to the hub. */
  release(device: string): void {
    if (this.#state.holder === device && device !== this.#hub) this.#handTo(this.#hub);
  }

  #handTo(holder: string): void {
    this.#state = { holder, epoch: this.#state.epoch + 1, until: Number.POSITIVE_INFINITY };
    this.#extend();
  }

  #extend(): void {
    if (this.#state.holder !== this.#hub) this.#state.until = this.#now() + EXPIRY_MS;
  }
}

/**
 * The key of a routine's run. It consists of the routine and the planned time, so two machines give the same run the
 * same key.
 */
export function runKey(routineId: string, scheduled: Date): string {
  return `${routineId}@${scheduled.toISOString()}`;
}

/** Returns the runs that repeat an earlier one because two machines started the same. */
export function duplicateRuns<T extends { key: string; hlc: string }>(runs: readonly T[]): Set<T> {
  const started = new Set<string>();
  const duplicates = new Set<T>();
  for (const run of [...runs].sort((a, b) => compareHlc(a.hlc, b.hlc))) {
    if (started.has(run.key)) duplicates.add(run);
    started.add(run.key);
  }
  return duplicates;
}
