import type { PushOutcome } from '@norv/shared/api/devices';
import { errorText } from '@norv/shared/errors';
import type { Engine } from '#engine/index.ts';
import { type ExpoClient, type ExpoOutcome, ExpoUnavailable, type PushMessage, TOKEN_DEAD } from './expo.ts';

/** An accepted message whose receipt will tell whether the phone could be reached. */
interface Ticket {
  id: string;
  token: string;
  deviceId: string;
  /** On the clock of `performance.now()`, which does not change when the system time is set. */
  due: number;
}

/** The most that Expo takes in one request. */
const PART_MAX = 100;
const NO_ANSWER = 'Keine Antwort von Expo';

/**
 * Sends messages, and removes push tokens that answers and receipts report as dead. Remembers the badge that each
 * phone was last given. Does not repeat what failed.
 */
export class Delivery {
  last: PushOutcome | null = null;

  readonly #engine: Pick<Engine, 'store' | 'devices'>;
  readonly #expo: ExpoClient;
  readonly #receiptsAfterMs: number;
  /**
   * The last badge by push token, because a phone with a new token shows no badge. Each send creates its own object,
   * so that a failed send removes only its own entry.
   */
  readonly #badges = new Map<string, { badge: number }>();
  #tickets: Ticket[] = [];

  constructor(engine: Pick<Engine, 'store' | 'devices'>, expo: ExpoClient, receiptsAfterMs: number) {
    this.#engine = engine;
    this.#expo = expo;
    this.#receiptsAfterMs = receiptsAfterMs;
  }

  /** The badge that the phone with this token shows, if it is known. */
  badgeOf(token: string): number | undefined {
    return this.#badges.get(token)?.badge;
  }

  /** Returns one outcome per message, as far as Expo answered. Never fails. */
  async send(messages: readonly PushMessage[]): Promise<ExpoOutcome[]> {
    const forgetBadge = this.#rememberBadges(messages);
    const results: ExpoOutcome[] = [];
    let failure: string | null = null;
    for (let start = 0; start < messages.length; start += PART_MAX) {
      const part = messages.slice(start, start + PART_MAX);
      const outcomes = await this.#sendPart(part);
      this.#logFailure(() => this.#learnFrom(part, outcomes));
      for (const [index, { to }] of part.entries()) {
        const outcome = outcomes[index];
        if (outcome) results.push(outcome);
        if (outcome?.ok) continue;
        failure ??= outcome?.hint ?? NO_ANSWER;
        forgetBadge(to);
      }
      this.last = { time: new Date().toISOString(), ok: failure === null, hint: failure };
    }
    return results;
  }

  /** Asks for the receipts that are due, or for all. A receipt is asked for only once. */
  async checkReceipts(all: boolean): Promise<void> {
    const now = performance.now();
    const due = this.#tickets.filter((ticket) => all || ticket.due <= now);
    if (due.length === 0) return;
    this.#tickets = this.#tickets.filter((ticket) => !due.includes(ticket));
    const receipts = await this.#expo.receipts(due.map(({ id }) => id)).catch(() => null);
    for (const { id, token, deviceId } of due) {
      if (receipts?.get(id)?.isTokenDead) this.#logFailure(() => this.#removeToken(token, deviceId));
    }
  }

  async #sendPart(part: readonly PushMessage[]): Promise<ExpoOutcome[]> {
    try {
      return await this.#expo.send(part);
    } catch (error) {
      const hint = errorText(error);
      console.warn(`[norvd] Push: ${hint}`);
      const isTemporary = error instanceof ExpoUnavailable;
      return part.map(() => ({ ok: false, hint, ticketId: null, isTokenDead: false, isTemporary }));
    }
  }

  /** Keeps the tickets of accepted messages, each with the device that has its token now, and removes dead tokens. */
  #learnFrom(part: readonly PushMessage[], outcomes: readonly ExpoOutcome[]): void {
    const devices = new Map(this.#engine.devices.withPush().map(({ token, device }) => [token, device.id]));
    for (const [index, { ticketId, isTokenDead }] of outcomes.entries()) {
      const token = part[index]?.to ?? '';
      const deviceId = devices.get(token);
      if (!deviceId) continue;
      if (isTokenDead) this.#removeToken(token, deviceId);
      if (ticketId && this.#receiptsAfterMs > 0) {
        this.#tickets.push({ id: ticketId, token, deviceId, due: performance.now() + this.#receiptsAfterMs });
      }
    }
  }

  /** Does nothing if the device has reported another token since, or the token has moved to another device. */
  #removeToken(token: string, deviceId: string): void {
    const { devices, store } = this.#engine;
    if (devices.perPushToken(token)?.id !== deviceId) return;
    devices.update(deviceId, { pushToken: null });
    store.audit('norv', 'device.push.signed_out', deviceId, { reason: TOKEN_DEAD });
  }

  /**
   * Runs a write that follows a send, and only logs its failure: the messages count as sent even if the database is
   * locked.
   */
  #logFailure(write: () => void): void {
    try {
      write();
    } catch (error) {
      console.warn(`[norvd] Push: ${errorText(error)}`);
    }
  }

  /**
   * Stores the badges before they are sent. Returns a function that forgets the badge of a failed message, unless a
   * later send has replaced it.
   */
  #rememberBadges(messages: readonly PushMessage[]): (token: string) => void {
    const sent = new Map<string, { badge: number }>();
    for (const { to, badge } of messages) {
      if (badge !== undefined) sent.set(to, { badge });
    }
    for (const [token, entry] of sent) this.#badges.set(token, entry);
    return (token) => {
      if (this.#badges.get(token) === sent.get(token)) this.#badges.delete(token);
    };
  }
}
