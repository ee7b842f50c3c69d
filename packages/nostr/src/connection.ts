import { errorText } from '@norv/shared/errors';
import type { NostrEvent } from 'nostr-tools/pure';
import { ALL_KINDS, Keyring, KIND, type KindName } from './envelope.ts';
import { RelayLink } from './link.ts';
import { ReceivedEvents } from './received-events.ts';
import { Unpacker } from './unpacker.ts';

export type RelayState = 'offline' | 'connecting' | 'connected';

export interface RelayConnectionOptions {
  url: string;
  /** The relay's address in authentication events, if it differs from `url`. */
  authUrl?: string;
  /** The secret key of this side. */
  sk: string;
  /** The kinds to receive; all by default. */
  kinds?: readonly KindName[];
  /** Receives only messages that were signed by these keys. */
  authors?: readonly string[];
  /** If false, a lost connection stays offline until the next `start()`. */
  reconnect?: boolean;
  onState?: (state: RelayState, reason?: string) => void;
  onMessage?: (kind: KindName, sender: string, payload: unknown) => void;
}

const CHALLENGE_MS = 5_000;
const SEND_WAIT_MS = 10_000;
const RETRY_MS = 500;
const RETRY_MAX_MS = 30_000;
const NOT_CONNECTED = 'Relay nicht verbunden';

/**
 * The connection of one key to one relay: authenticates, subscribes to the messages for this key, joins their parts and
 * reconnects with growing delays. Each message reaches `onMessage` once.
 */
export class RelayConnection {
  readonly #options: RelayConnectionOptions;
  readonly #keyring: Keyring;
  readonly #unpacker = new Unpacker();
  readonly #received = new ReceivedEvents();
  /** The link of the current start, also while it is still connecting. */
  #link: RelayLink | null = null;
  #start: Promise<void> | null = null;
  #state: RelayState = 'offline';
  #stopped = false;
  #retries = 0;
  #retry: NodeJS.Timeout | undefined;

  constructor(options: RelayConnectionOptions) {
    this.#options = options;
    this.#keyring = new Keyring(options.sk);
  }

  get pub(): string {
    return this.#keyring.pubkey;
  }

  get status(): RelayState {
    return this.#state;
  }

  /**
   * Connects, authenticates and subscribes. Rejects with the reason after a failure, but keeps trying in the
   * background. All callers share one start.
   */
  start(): Promise<void> {
    this.#stopped = false;
    this.#start ??= this.#connect();
    return this.#start;
  }

  /** Ends the connection until the next `start()`. */
  stop(): void {
    this.#stopped = true;
    this.#cancelRetry();
    this.#drop();
    this.#setState('offline');
  }

  /** Publishes a signed event and connects first if needed. Rejects if the relay refuses the event. */
  async publish(event: NostrEvent): Promise<void> {
    if (this.#state !== 'connected') await this.start();
    await this.#connectedLink().publish(event);
  }

  /**
   * Sends one message. Each part is sent after the relay has accepted the one before, and is encrypted and signed in
   * the meantime. `onAccepted` is called after each part.
   */
  async send(
    kind: KindName,
    to: string,
    payload: unknown,
    id?: string,
    onAccepted: () => void = () => {},
  ): Promise<void> {
    if (this.#state !== 'connected') await within(SEND_WAIT_MS, this.start());
    const link = this.#connectedLink();
    let accepted = Promise.resolve();
    for (const event of this.#keyring.pack(kind, to, payload, id)) {
      await accepted;
      accepted = link.publish(event).then(onAccepted);
    }
    await accepted;
  }

  #connectedLink(): RelayLink {
    if (!this.#link || this.#state !== 'connected') throw new Error(NOT_CONNECTED);
    return this.#link;
  }

  async #connect(): Promise<void> {
    const { url, authUrl = url } = this.#options;
    const link = new RelayLink(url);
    link.onLost = (reason) => this.#lose(link, reason);
    this.#link = link;
    this.#setState('connecting');
    try {
      await link.open();
      const challenge = await link.challenge(CHALLENGE_MS);
      await link.authenticate(challenge, authUrl, (template) => this.#keyring.sign(template));
      if (this.#link !== link) throw new Error(NOT_CONNECTED);
      this.#subscribe(link);
      this.#retries = 0;
      this.#setState('connected');
    } catch (error) {
      this.#lose(link, errorText(error));
      throw error;
    }
  }

  #subscribe(link: RelayLink): void {
    const { kinds, authors } = this.#options;
    const names = kinds?.length ? kinds : ALL_KINDS;
    // A `since` would exclude senders whose clock is slow. Relays keep none of these events, so there are no old ones.
    const filter = {
      kinds: names.map((name) => KIND[name]),
      '#p': [this.pub],
      ...(authors?.length && { authors: [...authors] }),
    };
    link.subscribe(filter, (event) => this.#receive(event));
  }

  #receive(event: NostrEvent): void {
    const { authors, onMessage } = this.#options;
    if (!this.#received.add(event)) return;
    if (authors?.length && !authors.includes(event.pubkey)) return;
    const unpacked = this.#keyring.unpack(event, { verified: true });
    if (!unpacked) return;
    const payload = this.#unpacker.add(unpacked.sender, unpacked.envelope);
    if (payload !== undefined) onMessage?.(unpacked.kind, unpacked.sender, payload);
  }

  /** Ends a lost link and schedules the next attempt. Does nothing if the link is no longer the current one. */
  #lose(link: RelayLink, reason: string): void {
    if (this.#link !== link) return;
    this.#drop();
    this.#setState('offline', reason);
    if (this.#stopped || this.#options.reconnect === false || this.#retry) return;
    const delay = Math.min(RETRY_MS * 2 ** this.#retries, RETRY_MAX_MS);
    this.#retries++;
    this.#retry = setTimeout(() => {
      this.#cancelRetry();
      // The failure is reported through `onState`.
      this.start().catch(() => {});
    }, delay);
  }

  #drop(): void {
    this.#link?.close();
    this.#link = null;
    this.#start = null;
  }

  #cancelRetry(): void {
    clearTimeout(this.#retry);
    this.#retry = undefined;
  }

  #setState(state: RelayState, reason?: string): void {
    if (state === this.#state) return;
    this.#state = state;
    this.#options.onState?.(state, reason);
  }
}

/** Waits for a start. After the time limit, the start continues in the background. */
async function within(ms: number, start: Promise<void>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error('Relay nicht erreichbar')), ms);
  });
  try {
    await Promise.race([start, late]);
  } finally {
    clearTimeout(timer);
  }
}
