/**
 * Counts what the requests with placeholders cost. An agent with a shell can read the placeholder of its run and send
 * requests of its own, which no run reports. They end at the run's cap and at the month's limit, and are booked when the
 * run's process has ended.
 */

import type { PriceList } from '#runtime/prices.ts';

/** The daemon's books, as far as the proxy needs them. Amounts are in US dollars. */
export interface LlmBooks {
  readonly prices: Pick<PriceList, 'estimate'>;
  /** The rest of this month's limit; infinite while it is off. */
  remaining(): number;
  /** The costs that these runs have booked. */
  booked(runIds: readonly string[]): number;
  /** The costs that the next start of the daemon will book for those of these runs that have not ended. */
  pending(runIds: readonly string[]): number;
  /** Whether these runs will report nothing more. */
  haveEnded(runIds: readonly string[]): boolean;
  /** Books costs that no run has reported. */
  book(usd: number, of: { runId: string; agentId: string | null; model: string }): void;
}

/** The processes that were started in one place, and the runs that they answered. */
export interface Account {
  agentId: string | null;
  runIds: string[];
  spentUsd: number;
  /** The part of it that was booked here, because no run had reported it. */
  restUsd: number;
  /** The model of the latest answer. */
  model: string;
  /** The number of processes and requests that have not ended. */
  unfinished: number;
}

/** Prices are estimates and rather too high. A smaller difference to the reported costs is no sign of other requests. */
const TOLERATED_SHARE = 0.5;
const TOLERATED_USD = 0.02;
const SETTLE_MS = 2000;

export class Accounts {
  readonly #books: LlmBooks;
  readonly #open = new Set<Account>();
  /** The amounts that were booked here, by run, as long as a run has open accounts. */
  readonly #rests = new Map<string, number>();
  #timer: NodeJS.Timeout | undefined;

  constructor(books: LlmBooks) {
    this.#books = books;
  }

  create(agentId: string | null): Account {
    return { agentId, runIds: [], spentUsd: 0, restUsd: 0, model: '', unfinished: 0 };
  }

  /** Call at the start of a process, and of each request, because an answer may outlive the process that asked. */
  begin(account: Account): void {
    account.unfinished += 1;
    this.#open.add(account);
  }

  /** Call at the end of each. The run may still have to report its costs, so the rest is booked later. */
  end(account: Account): void {
    account.unfinished -= 1;
    this.#timer ??= setInterval(() => this.#settleEnded(), SETTLE_MS).unref();
  }

  /** Whether the month's limit is used up, with everything that isn't booked yet. */
  isLimitReached(): boolean {
    const remaining = this.#books.remaining();
    if (!Number.isFinite(remaining)) return false;
    let unbooked = 0;
    for (const account of this.#open) unbooked += this.#unbooked(account);
    return unbooked >= remaining;
  }

  /** Books everything that no run has reported. Call when the daemon stops. */
  stop(): void {
    clearInterval(this.#timer);
    for (const account of this.#open) this.#settle(account, this.#books.pending(account.runIds));
  }

  #unbooked({ spentUsd, restUsd, runIds }: Account): number {
    if (spentUsd === 0) return 0;
    const reported = this.#books.booked(runIds) - this.#restOf(runIds);
    return Math.max(0, spentUsd - restUsd - reported);
  }

  /** The rests on these runs. A run has several accounts if a second process repeats it after the first has failed. */
  #restOf(runIds: readonly string[]): number {
    return runIds.reduce((usd, id) => usd + (this.#rests.get(id) ?? 0), 0);
  }

  #settleEnded(): void {
    let isWaiting = false;
    for (const account of this.#open) {
      if (account.unfinished > 0) continue;
      if (this.#books.haveEnded(account.runIds)) this.#settle(account);
      else isWaiting = true;
    }
    if (isWaiting) return;
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  #settle(account: Account, pending = 0): void {
    const { agentId, runIds, spentUsd, model } = account;
    const rest = this.#unbooked(account) - pending;
    const runId = runIds.at(-1);
    if (runId && rest > TOLERATED_USD + (spentUsd - rest) * TOLERATED_SHARE) {
      this.#books.book(rest, { runId, agentId, model });
      account.restUsd += rest;
      this.#rests.set(runId, (this.#rests.get(runId) ?? 0) + rest);
    }
    this.#open.delete(account);
    for (const id of runIds) {
      if (![...this.#open].some((other) => other.runIds.includes(id))) this.#rests.delete(id);
    }
  }
}
