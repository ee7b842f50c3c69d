import type { EventBatch } from '@norv/nostr/messages';
import type { Numbered, ServerEvent } from '@norv/shared/events';
import type { Device } from '@norv/shared/records/devices';
import { OWNER_ID } from '@norv/shared/team/people';
import type { Engine } from '#engine/index.ts';

/** The event as a person may see it, or null. */
export type EventFilter = (event: ServerEvent, person: string) => ServerEvent | null;

interface OnlineDevice {
  pubkey: string;
  person: string;
  heardAt: number;
  /** Events for the next batch. */
  waiting: Numbered[];
  sending: boolean;
}

/** A device counts as online this long after its last hello or request. */
const ONLINE_MS = 90_000;
const BATCH_MS = 100;
/** A device that falls further behind reloads instead. */
const WAITING_MAX = 2_000;

/**
 * Live events for the devices that are online. Events are collected for 100 ms, and a device has one batch on its way
 * at a time, so that a small batch can't overtake a large one.
 */
export class LiveEvents {
  readonly #engine: Pick<Engine, 'devices' | 'events'>;
  readonly #eventFor: EventFilter;
  readonly #send: (pubkey: string, batch: EventBatch) => Promise<void>;
  /** By device id. */
  readonly #online = new Map<string, OnlineDevice>();
  #queue: Numbered[] = [];
  #timer: NodeJS.Timeout | undefined;

  constructor(
    engine: Pick<Engine, 'devices' | 'events'>,
    eventFor: EventFilter,
    send: (pubkey: string, batch: EventBatch) => Promise<void>,
  ) {
    this.#engine = engine;
    this.#eventFor = eventFor;
    this.#send = send;
  }

  /** Marks a device as online, for `ONLINE_MS` from now. */
  markOnline({ id, userId = OWNER_ID }: Device, pubkey: string): void {
    const now = { pubkey, person: userId, heardAt: Date.now() };
    const known = this.#online.get(id);
    if (known) Object.assign(known, now);
    else this.#online.set(id, { ...now, waiting: [], sending: false });
  }

  dropRevoked(): void {
    for (const id of this.#online.keys()) {
      if (this.#engine.devices.device(id)?.revoked) this.#online.delete(id);
    }
  }

  devicesOnline(): number {
    this.#dropSilent();
    return this.#online.size;
  }

  /** Adds an event to the next batch. Called for every streamed word, so it has to be fast. */
  add(numbered: Numbered): void {
    if (this.#online.size === 0) return;
    this.#queue.push(withoutData(numbered));
    this.#timer ??= setTimeout(() => this.#deliver(), BATCH_MS);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#online.clear();
  }

  #dropSilent(): void {
    const since = Date.now() - ONLINE_MS;
    for (const [id, { heardAt }] of this.#online) if (heardAt < since) this.#online.delete(id);
  }

  #deliver(): void {
    const events = mergeEvents(this.#queue);
    this.#queue = [];
    this.#timer = undefined;
    this.#dropSilent();
    const perPerson = new Map<string, Numbered[]>();
    for (const [id, device] of this.#online) {
      const visible = perPerson.get(device.person) ?? this.#visibleTo(events, device.person);
      perPerson.set(device.person, visible);
      device.waiting = limited(mergeEvents([...device.waiting, ...visible]));
      if (!device.sending) void this.#sendWaiting(id, device);
    }
  }

  #visibleTo(events: Numbered[], person: string): Numbered[] {
    return events.flatMap(({ seq, event }) => {
      const own = this.#eventFor(event, person);
      return own ? [{ seq, event: own }] : [];
    });
  }

  async #sendWaiting(id: string, device: OnlineDevice): Promise<void> {
    device.sending = true;
    while (device.waiting.length > 0 && this.#online.get(id) === device) {
      const events = device.waiting;
      device.waiting = [];
      // A device that misses events notices by their numbers and fetches them.
      await this.#send(device.pubkey, { boot: this.#engine.events.boot, events }).catch(() => {});
    }
    device.sending = false;
  }
}

/**
 * The event without live data, which can be large and changes often, so pages fetch it. The original event is shared
 * and must not be changed.
 */
function withoutData(numbered: Numbered): Numbered {
  const { seq, event } = numbered;
  if (event.type !== 'artifact.data' || !event.dataset || event.dataset.value === null) return numbered;
  return { seq, event: { ...event, dataset: { ...event.dataset, value: null, large: true } } };
}

/** Joins neighbouring pieces of one streamed text, and keeps the last of neighbouring activities of one message. */
export function mergeEvents(events: readonly Numbered[]): Numbered[] {
  const merged: Numbered[] = [];
  for (const numbered of events) {
    const joined = join(merged.at(-1), numbered);
    if (joined) merged[merged.length - 1] = joined;
    else merged.push(numbered);
  }
  return merged;
}

function join(before: Numbered | undefined, { seq, event }: Numbered): Numbered | null {
  const last = before?.event;
  if (event.type === 'message.delta') {
    if (last?.type !== 'message.delta' || last.messageId !== event.messageId) return null;
    return { seq, event: { ...last, delta: last.delta + event.delta } };
  }
  if (event.type === 'message.activity') {
    return last?.type === 'message.activity' && last.messageId === event.messageId ? { seq, event } : null;
  }
  return null;
}

function limited(waiting: Numbered[]): Numbered[] {
  const last = waiting.at(-1);
  return last && waiting.length > WAITING_MAX ? [{ seq: last.seq, event: { type: 'reload' } }] : waiting;
}
