/**
 * The daemon's end of the relay: devices that can't connect to the daemon reach it through a Nostr relay.
 *
 * A request is repeated on the daemon's own HTTP server in the name of its device (`requests.ts`, `internal-call.ts`),
 * so it has exactly that device's rights. Devices that were heard from lately get the live events of their person
 * (`live-events.ts`). A new device pairs with the one-time key of its invitation (`pairing.ts`). The relay admits only
 * the daemon, its devices and open invitations. The daemon writes that list into the relay's settings
 * (`settings-file.ts`), or sends it to a guard beside a relay elsewhere (`guard.ts`).
 *
 * The relay is never trusted: it can hold messages back, but neither read, forge nor repeat them.
 *
 * Keep in mind:
 * - A new route works over the relay without further code, as long as body and answer stay below 12 MB.
 * - Only two of a device's answers above 1 MB are read at a time, because they stay in memory until the relay has taken
 *   them.
 * - Live events go out in batches, without the values of live data.
 * - The relay counts as hostile: anything that it could read, change or send twice needs a check in the bridge or in
 *   `RelayConnection`.
 * - The relay admits only the keys in its `settings.yaml`, so call `engine.nostr?.updateRelayList()` after opening an
 *   invitation.
 * - Tests use the relay of `test/fakes/services/relay.ts`, which can refuse, delay, drop and repeat events;
 *   `test/daemon/relay.test.ts` starts a hidden server with it.
 */

import { setImmediate as nextTurn } from 'node:timers/promises';
import { RelayConnection, type RelayState } from '@norv/nostr/connection';
import type { KindName } from '@norv/nostr/envelope';
import { codeKey, pairingKey } from '@norv/nostr/keys';
import { relayListEvent } from '@norv/nostr/relay-list';
import { errorText } from '@norv/shared/errors';
import { type Fields, fields } from '@norv/shared/json';
import type { Device } from '@norv/shared/records/devices';
import type { NostrStatus } from '@norv/shared/records/pairing';
import { HttpError } from '#base/http-error.ts';
import { MemberSlots } from '#base/net-guard/member-slots.ts';
import type { Engine } from '#engine/index.ts';
import { LargeAnswers } from './large-answers.ts';
import { type EventFilter, LiveEvents } from './live-events.ts';
import { answerPairing, PairingAnswers } from './pairing.ts';
import { relayKey } from './relay-key.ts';
import { type Answer, answerRequest, NOT_PAIRED, payloadOf } from './requests.ts';
import { SeenRequests } from './seen-requests.ts';
import { readSettings, relaySettings, replaceSettings } from './settings-file.ts';

export interface NostrOptions {
  /** The WebSocket address to which the daemon connects. */
  relayLocal: string;
  /** The relay's address for devices. */
  relayPublic: string | null;
  /** The folder of the relay's settings file. */
  relayDir: string;
  /** The path of the settings file's template. */
  template: string;
  /** The port on which the daemon's HTTP server listens now. */
  port: () => number;
  /** The address to which the HTTP server is bound. */
  host: string;
  version: string;
  /** The public key of the guard, if the relay runs on another server. */
  guard: string | null;
  eventFor: EventFilter;
}

export type BridgeEngine = Pick<Engine, 'bus' | 'devices' | 'events' | 'internal' | 'store' | 'vault'>;

/** Delays the first use of the key, which takes 40 ms, until the first requests after a start are answered. */
const BEGIN_AFTER_MS = 300;
const LIST_EVERY_MS = 60_000;
const GUARD_EVERY_MS = 30 * 60_000;
const KEY_RETRY_MS = 60_000;
/** Requests of one device that are carried out at the same time. Their answers wait in memory for the relay. */
const REQUESTS_MAX = 300;
const ID_MAX = 100;
const NOT_SENDABLE: Answer = {
  status: 502,
  body: { error: 'Die Antwort lässt sich nicht über die Unterwegs-Verbindung senden.' },
};
const HEADING = '# Von norvd erzeugt aus relay/settings.yaml — Änderungen hier werden überschrieben.';

/** The relay bridge. There is one per process, and it is started once. */
export class NostrBridge {
  readonly #engine: BridgeEngine;
  readonly #options: NostrOptions;
  readonly #live: LiveEvents;
  readonly #requests = new MemberSlots(REQUESTS_MAX);
  readonly #largeAnswers = new LargeAnswers();
  readonly #pairingAnswers: PairingAnswers;
  readonly #seen: SeenRequests;
  /** Null until the daemon's key could be read. */
  #connection: RelayConnection | null = null;
  #secretKey = '';
  /** Why the relay is not connected. */
  #reason: string | null = null;
  #wasConnected = false;
  #stop: (() => void)[] = [];
  #writtenSettings: string | null = null;
  #sentList: { keys: string; at: number } | null = null;
  /** Unix seconds. */
  #lastListCreated = 0;

  constructor(engine: BridgeEngine, options: NostrOptions) {
    this.#engine = engine;
    this.#options = options;
    this.#pairingAnswers = new PairingAnswers(engine);
    this.#seen = new SeenRequests(engine.store.db);
    this.#live = new LiveEvents(engine, options.eventFor, async (pubkey, batch) => {
      // Sending while disconnected would start a connection outside the retry schedule. The device fetches missed
      // events itself.
      if (this.#state === 'connected') await this.#connection?.send('event', pubkey, batch);
    });
  }

  /** The daemon's public key; null until its secret key could be read. */
  get pub(): string | null {
    return this.#connection?.pub ?? null;
  }

  /** Returns at once. The connection is made in the background and renewed whenever it is lost. */
  start(): void {
    const { bus } = this.#engine;
    const list = setInterval(() => this.updateRelayList(), LIST_EVERY_MS).unref();
    this.#stop = [
      () => clearInterval(list),
      bus.on('numbered', (numbered) => this.#live.add(numbered)),
      bus.on('event', ({ type }) => {
        if (type !== 'devices.updated') return;
        this.#live.dropRevoked();
        this.updateRelayList();
      }),
      () => this.#live.stop(),
    ];
    this.#signInAfter(BEGIN_AFTER_MS);
  }

  stop(): void {
    for (const stop of this.#stop) stop();
    // Resetting this prevents the warning about a lost connection.
    this.#wasConnected = false;
    this.#connection?.stop();
  }

  status(): NostrStatus {
    const { relayLocal, relayPublic } = this.#options;
    return {
      active: true,
      pubkey: this.pub,
      relayLocal,
      relayPublic,
      state: this.#state,
      hint: this.#hint(),
      devicesOnline: this.#live.devicesOnline(),
    };
  }

  /**
   * Updates the list of keys that may use the relay. Call this after a change of invitations; changes of devices are
   * noticed automatically.
   */
  updateRelayList(): void {
    if (!this.pub) return;
    try {
      const keys = this.#allowedKeys(this.pub);
      const { template, relayPublic, relayLocal, relayDir } = this.#options;
      const url = relayPublic ?? relayLocal;
      const text = relaySettings({ template, heading: HEADING, url, pubkey: this.pub, keys });
      this.#publishList(keys);
      if (text === this.#writtenSettings) return;
      if (text !== readSettings(relayDir)) replaceSettings(relayDir, text, 'settings.yaml.new');
      this.#writtenSettings = text;
    } catch (error) {
      console.warn('[norvd] Nostr: Relay-Liste nicht geschrieben', error);
    }
  }

  get #state(): RelayState {
    return this.#connection?.status ?? 'offline';
  }

  #hint(): string | null {
    if (this.#state !== 'connected') {
      const reason = this.#reason ? ` (${this.#reason})` : '';
      return `Relay nicht erreichbar${reason}. Prüfen: norvd relay · Logs: norvd logs --all (auf dem Server mit sudo)`;
    }
    if (this.#options.relayPublic) return null;
    return 'Der Relay hat keine öffentliche Adresse, also ist Norvd unterwegs nicht erreichbar (Hilfe: D503).';
  }

  #signInAfter(ms: number): void {
    const timer = setTimeout(() => this.#signIn(), ms).unref();
    this.#stop.push(() => clearTimeout(timer));
  }

  /** Connects as soon as the daemon's key can be read. With another key, no device would find the daemon again. */
  #signIn(): void {
    try {
      this.#secretKey = relayKey(this.#engine);
    } catch (error) {
      this.#reason = errorText(error);
      console.warn(`[norvd] Nostr: Schlüssel nicht lesbar — neuer Versuch in einer Minute: ${this.#reason}`);
      this.#signInAfter(KEY_RETRY_MS);
      return;
    }
    const { relayLocal, relayPublic } = this.#options;
    const connection = new RelayConnection({
      url: relayLocal,
      authUrl: relayPublic ?? relayLocal,
      sk: this.#secretKey,
      kinds: ['request', 'hello', 'pair'],
      onState: (state, reason) => this.#stateChanged(state, reason),
      onMessage: (kind, sender, payload) => this.#receive(kind, sender, payload),
    });
    this.#connection = connection;
    this.#reason = null;
    this.updateRelayList();
    // `onState` reports a failed attempt, and the connection retries by itself.
    connection.start().catch(() => {});
  }

  #stateChanged(state: RelayState, reason: string | undefined): void {
    if (state === 'connected') {
      this.#reason = null;
      const { relayLocal, guard } = this.#options;
      console.log(`[norvd] Nostr: mit Relay ${relayLocal} verbunden (${this.pub?.slice(0, 12)}…)`);
      if (guard) setImmediate(() => this.updateRelayList());
    } else {
      this.#reason = reason ?? this.#reason;
      if (this.#wasConnected) console.warn(`[norvd] Nostr: Relay getrennt${reason ? ` — ${reason}` : ''}`);
    }
    this.#wasConnected = state === 'connected';
  }

  #receive(kind: KindName, sender: string, payload: unknown): void {
    if (kind === 'hello') this.#greet(sender);
    else if (kind === 'request') void this.#answer(sender, payload);
    else if (kind === 'pair') void this.#pair(sender, payload);
  }

  #greet(sender: string): void {
    const { devices, events } = this.#engine;
    const device = devices.perPubkey(sender);
    if (!device) return;
    this.#heard(device, sender);
    devices.seen(device.id, 'nostr');
    const hello = { version: this.#options.version, boot: events.boot, seq: events.current };
    // Ignore a failure, because the device sends another greeting in 30 s.
    this.#connection?.send('hello', sender, hello).catch(() => {});
  }

  async #answer(sender: string, payload: unknown): Promise<void> {
    const { id, ...request } = fields(payload);
    if (typeof id !== 'string' || id.length > ID_MAX) return;
    const send = async (answer: Answer) => {
      await this.#connection?.send('response', sender, payloadOf(id, answer));
    };
    try {
      await this.#requests
        .run(sender, () => this.#handleRequest(sender, id, request, send))
        .catch((error: unknown) => {
          if (!(error instanceof HttpError)) throw error;
          return send({ status: error.status, body: { error: error.message } });
        });
    } catch (error) {
      console.warn(`[norvd] Nostr: Antwort nicht gesendet: ${errorText(error)}`);
      // The answer may be too large or too deeply nested, so the device gets this short one instead of none.
      if (this.#state === 'connected') await send(NOT_SENDABLE).catch(() => {});
    }
  }

  async #handleRequest(
    sender: string,
    id: string,
    request: Fields,
    send: (answer: Answer) => Promise<void>,
  ): Promise<void> {
    const device = this.#engine.devices.perPubkey(sender);
    if (device) {
      this.#heard(device, sender);
      // The relay may deliver old requests again when the daemon has restarted.
      if (request.method !== 'GET' && !this.#seen.add(device.id, id)) return;
    }
    let large: Promise<() => void> | undefined;
    try {
      // Joining, decoding and packing a large file each block the event loop for a while, so let other work run in
      // between.
      if (request.raw) await nextTurn();
      const answer = await answerRequest(this.#engine, this.#options, device, request, () => {
        large = this.#largeAnswers.begin(sender);
        return large.then(() => this.#assertPaired(sender));
      });
      if (answer.file) await nextTurn();
      await send(answer);
    } finally {
      // A request that failed may still be waiting for its slot. Release it as soon as it is granted.
      void large?.then((end) => end());
    }
  }

  #heard(device: Device, sender: string): void {
    this.#live.markOnline(device, sender);
    if (this.#pairingAnswers.forget(sender)) this.updateRelayList();
  }

  /** Refuses a device that was revoked while its large answers were waiting. */
  #assertPaired(sender: string): void {
    if (!this.#engine.devices.perPubkey(sender)) throw new HttpError(401, NOT_PAIRED);
  }

  async #pair(sender: string, payload: unknown): Promise<void> {
    const message = fields(payload);
    let answer = this.#pairingAnswers.repeated(sender, message);
    if (!answer) {
      const onStored = () => this.#pairingAnswers.store(sender, message);
      answer = answerPairing(this.#engine.devices, sender, message, onStored);
      if (!answer) return;
      this.#pairingAnswers.remember(sender, message, answer);
      this.updateRelayList();
    }
    // Ignore a failure, because the device repeats its message when it gets no answer.
    await this.#connection?.send('response', sender, answer).catch(() => {});
  }

  #allowedKeys(own: string): string[] {
    const { devices } = this.#engine;
    const keys = new Set([
      own,
      ...devices.pubkeys(),
      ...devices.openSecrets().map((secret) => pairingKey(secret).pubkey),
      ...devices.openCodes().map((code) => codeKey(code).pubkey),
      ...this.#pairingAnswers.keys(),
    ]);
    return [...keys].sort();
  }

  #publishList(allowed: string[]): void {
    const { guard } = this.#options;
    if (!guard || !this.#connection || this.#state !== 'connected') return;
    const keys = allowed.join();
    const now = Date.now();
    if (this.#sentList?.keys === keys && now - this.#sentList.at <= GUARD_EVERY_MS) return;
    const sent = { keys, at: now };
    this.#sentList = sent;
    // A relay keeps only the newest list, and may drop one with the same second. So each list gets a later one.
    this.#lastListCreated = Math.max(Math.floor(now / 1000), this.#lastListCreated + 1);
    const event = relayListEvent(this.#secretKey, guard, allowed, this.#lastListCreated);
    this.#connection.publish(event).catch((error: unknown) => {
      // Forget the list, so that the next update sends it again.
      if (this.#sentList === sent) this.#sentList = null;
      console.warn(`[norvd] Nostr: Relay-Liste nicht veröffentlicht: ${errorText(error)}`);
    });
  }
}
