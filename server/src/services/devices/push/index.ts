/**
 * Push notifications for phones about events that happened while their people were away.
 * An event or a call becomes an entry (`triggers.ts`, `entries.ts`). Entries wait briefly in a queue per device,
 * become notifications together (`build.ts`) and go out through Expo (`delivery.ts`, `expo.ts`). A message is
 * announced once. While Expo is out of reach, its notification is repeated a few times. All state is lost at a restart,
 * except for tokens and settings, which belong to the devices.
 *
 * Keep in mind:
 * - Call `engine.push?.notice(message)` only for an agent's message that would stay silent, and for reminders. Lines of
 *   the system that people have to read go through `tellPeople` in `services/announce.ts`.
 * - The inbox and the phones share the rules of `shared/src/messages/needs-you.ts`.
 * - Tests use `pushScene()` (`testing.ts`), or a daemon with `NORV_PUSH` empty and `NORV_PUSH_URL` set to
 *   `test/fakes/services/expo.ts`.
 */

import type { PushOutcome } from '@norv/shared/api/devices';
import { errorText } from '@norv/shared/errors';
import type { ServerEvent } from '@norv/shared/events';
import { isOpenCard } from '@norv/shared/messages/needs-you';
import type { Device, PushTestResult } from '@norv/shared/records/devices';
import type { Attachment, Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { retryPauseMs } from '#base/retry-pauses.ts';
import type { Store } from '#db/store/index.ts';
import type { Engine } from '#engine/index.ts';
import { badgeNumber } from './badges.ts';
import { build } from './build.ts';
import { Delivery } from './delivery.ts';
import {
  addedEntry,
  addFiles,
  artifactEntry,
  type Entry,
  filesEntry,
  filesOf,
  isAllowed,
  messageEntry,
  peopleFor,
} from './entries.ts';
import { ExpoClient, type PushMessage } from './expo.ts';
import { entryForNew, entryForReply } from './triggers.ts';

export interface PushConfig {
  /** The address that takes messages, which ends in `/send`. */
  url?: string | null;
  /** Required by Expo projects that restrict who may send. */
  accessToken?: string | null;
  /** How long entries are collected for one device. */
  batchMs?: number;
  /** How long no further card may close before badges are updated. */
  badgeMs?: number;
  /** The age at which a receipt is fetched; 0 fetches none. */
  receiptsAfterMs?: number;
  /** The clock for quiet hours. */
  now?: () => Date;
}

type PushEngine = Pick<Engine, 'store' | 'bus' | 'devices' | 'openPages'>;

/** The pages that people have open. */
export interface OpenPages {
  /**
   * Asks the pages of a person's device whether they have got everything that was sent to them so far. Returns a
   * function that tells whether one of them has answered. A page that has connected since counts as well.
   */
  ask(source: string, userId: string): () => boolean;
}

/** Where a person has last done something. */
interface Action {
  /** The id of a device, or "local" for this machine. */
  source: string;
  /** Whether the device reaches the daemon only through a relay, and so has no socket that could be asked. */
  viaRelay: boolean;
  /** On the clock of `performance.now()`. */
  at: number;
}

interface WaitingEntry {
  entry: Entry;
  /** Whether the person has got it on an open page meanwhile. */
  isRead?: () => boolean;
  /** When that can be decided, on the clock of `performance.now()`. */
  due: number;
}

/** The notifications that wait for one device. */
interface Batch {
  waiting: WaitingEntry[];
  timer: NodeJS.Timeout;
}

const MINUTE = 60_000;
/** How long a person counts as present at a device after an action there. */
const PRESENT_MS = MINUTE;
const MAX_REMEMBERED = 2000;
/** How often notifications are repeated while Expo is out of reach. The last time is some twenty minutes later. */
const MAX_REPEATS = 3;

export class PushService {
  readonly #engine: PushEngine;
  readonly #delivery: Delivery;
  readonly #batchMs: number;
  readonly #badgeMs: number;
  readonly #now: () => Date;
  readonly #unsubscribe: () => void;
  readonly #receiptsTimer: NodeJS.Timeout | undefined;
  #badgeTimer: NodeJS.Timeout | undefined;

  /** By device id. */
  readonly #batches = new Map<string, Batch>();
  /** Ids of messages that were announced. The prefix "files:" marks those whose later files were announced. */
  readonly #announced = new Set<string>();
  /** Ids of messages that are still being written. */
  readonly #streaming = new Set<string>();
  /** Each person's last action, by person. */
  readonly #actions = new Map<string, Action>();
  readonly #running = new Set<Promise<void>>();
  /** The timers of notifications that will be repeated. */
  readonly #repeats = new Set<NodeJS.Timeout>();
  #isStopped = false;

  constructor(engine: PushEngine, config: PushConfig = {}) {
    const { url = null, accessToken = null, receiptsAfterMs = 15 * MINUTE } = config;
    this.#engine = engine;
    this.#delivery = new Delivery(engine, new ExpoClient(url, accessToken), receiptsAfterMs);
    this.#batchMs = config.batchMs ?? 2500;
    this.#badgeMs = config.badgeMs ?? 5000;
    this.#now = config.now ?? (() => new Date());
    this.#unsubscribe = engine.bus.on('event', (event) => this.#onEvent(event));
    if (receiptsAfterMs > 0) {
      const check = () => this.#inBackground(() => this.checkReceipts());
      this.#receiptsTimer = setInterval(check, Math.min(receiptsAfterMs, 5 * MINUTE)).unref();
    }
  }

  /** Drops waiting notifications. Running requests finish. */
  stop(): void {
    this.#isStopped = true;
    this.#unsubscribe();
    clearInterval(this.#receiptsTimer);
    clearTimeout(this.#badgeTimer);
    this.#badgeTimer = undefined;
    for (const { timer } of this.#batches.values()) clearTimeout(timer);
    this.#batches.clear();
    for (const timer of this.#repeats) clearTimeout(timer);
    this.#repeats.clear();
  }

  /**
   * Sends all waiting notifications at once, and resolves when no request is running any more. Repeats keep their
   * pauses.
   */
  async idle(): Promise<void> {
    while (this.#batches.size > 0 || this.#badgeTimer || this.#running.size > 0) {
      for (const deviceId of this.#batches.keys()) this.#flush(deviceId, Number.POSITIVE_INFINITY);
      if (this.#badgeTimer) this.#updateBadges();
      await Promise.all(this.#running);
    }
  }

  /** How the last request to Expo went; null before the first. */
  last(): PushOutcome | null {
    return this.#delivery.last;
  }

  // Events to notify about

  /**
   * Notifies the addressees of a message that would not be announced by itself. With `isAnswer`, a phone stays silent
   * if its person reads the message elsewhere, as with replies. A reminder of an open card counts as a decision, so
   * phones that ring only for these get it, too.
   */
  notice(message: Message, { isAnswer = false, isReminder = false } = {}): void {
    if (!message.text.trim()) return;
    const makeEntry = (): Entry => ({
      ...messageEntry(this.#engine.store, message, 'message'),
      ...(isReminder && { kind: 'decide' }),
      isNotice: true,
    });
    if (isAnswer) this.#announceReply(message, makeEntry);
    else this.#enqueue(message.id, makeEntry);
  }

  /** Notifies people who were added to a round. */
  added(chatId: string, people: readonly string[]): void {
    this.#enqueue(null, () => addedEntry(this.#engine.store, chatId, people));
  }

  /** Notifies one person because a push rule of a live artifact fired. */
  artifact(
    userId: string,
    { artifactId, title, text }: { artifactId: string; title: string; text: string },
  ): void {
    this.#enqueue(null, () => artifactEntry(this.#engine.store, userId, artifactId, title, text));
  }

  /**
   * Call when files were added to a message after it was announced. Waiting notifications are extended, and the other
   * devices get a new one.
   */
  files(message: Message, attachments: readonly Attachment[]): void {
    const files = filesOf(attachments);
    if (files.length === 0) return;
    const { devices, store } = this.#engine;
    const people = peopleFor(store, message);
    // Several devices may share one entry.
    const waiting = new Set<Entry>();
    const missing = new Set<string>();
    for (const { device } of devices.withPush()) {
      if (!people.includes(ownerOf(device))) continue;
      const batch = this.#batches.get(device.id);
      const entry = batch?.waiting.find(({ entry: { data } }) => data.messageId === message.id)?.entry;
      if (entry) waiting.add(entry);
      else missing.add(device.id);
    }
    for (const entry of waiting) addFiles(store, entry, { ...message, attachments: files });
    if (missing.size === 0) return;
    const makeEntry = () => filesEntry(store, message, files);
    this.#enqueue(`files:${message.id}`, makeEntry, { accepts: ({ id }) => missing.has(id) });
  }

  /** Notes that the person has just done something. */
  action(userId: string, { source, viaRelay }: Omit<Action, 'at'>): void {
    this.#actions.set(userId, { source, viaRelay, at: performance.now() });
  }

  // Single notifications

  /** An urgent notification to all devices of a person, also in quiet hours. Resolves when it was sent. */
  async hint(
    title: string,
    body: string,
    data: { kind: string; [field: string]: unknown },
    userId: string,
  ): Promise<void> {
    const messages = this.#engine.devices
      .withPush()
      .filter(({ device, settings }) => ownerOf(device) === userId && settings.level !== 'off')
      .map(
        ({ token }): PushMessage => ({
          to: token,
          title,
          body,
          sound: 'default',
          interruptionLevel: 'time-sensitive',
          channelId: 'urgent',
          priority: 'high',
          data: { ...data, norv: 1 },
        }),
      );
    await this.#delivery.send(messages);
  }

  /** Sends a test notification, whatever the device's settings are. Throws if there is no such device. */
  async test(deviceId: string): Promise<PushTestResult> {
    const { devices, store } = this.#engine;
    const target = devices.withPush().find(({ device }) => device.id === deviceId);
    if (!target) {
      const device = devices.device(deviceId);
      if (!device || device.revoked) throw new HttpError(404, 'Gerät nicht gefunden');
      const hint = 'Dieses Gerät hat noch kein Push-Token. Öffne die App und erlaube Mitteilungen.';
      return { ok: false, hint };
    }
    const [outcome] = await this.#delivery.send([
      {
        to: target.token,
        title: 'Norvd',
        body: 'Test: Mitteilungen kommen an.',
        sound: 'default',
        badge: badgeNumber(store, ownerOf(target.device)),
        interruptionLevel: 'active',
        channelId: 'default',
        data: { norv: 1, kind: 'test' },
      },
    ]);
    return outcome ? { ok: outcome.ok, hint: outcome.hint } : { ok: false, hint: 'Keine Antwort von Expo' };
  }

  /** Fetches the receipts of older notifications, and removes the tokens that they report as dead. */
  checkReceipts(all = false): Promise<void> {
    return this.#delivery.checkReceipts(all);
  }

  /** Called for every event, also during turns, so it only adds entries to the queues. */
  #onEvent(event: ServerEvent): void {
    if (event.type === 'message.new') this.#onNewMessage(event.message);
    else if (event.type === 'message.updated') this.#onUpdatedMessage(event.message);
  }

  #onNewMessage(message: Message): void {
    if (message.status === 'streaming') {
      remember(this.#streaming, message.id);
      return;
    }
    const makeEntry = entryForNew(this.#engine.store, message);
    if (makeEntry) this.#enqueue(message.id, makeEntry);
  }

  #onUpdatedMessage(message: Message): void {
    if (message.status !== 'streaming' && this.#streaming.delete(message.id)) {
      const makeEntry = entryForReply(this.#engine.store, message);
      if (makeEntry) this.#announceReply(message, makeEntry);
    } else if (message.card && !isOpenCard(message)) {
      this.#updateBadgesSoon();
    }
  }

  /**
   * Announces a reply, which no phone needs if its person reads it elsewhere: they have just acted at another device,
   * and a page there has the reply.
   */
  #announceReply({ id, chatId }: Message, makeEntry: () => Entry): void {
    const person = this.#engine.store.chatOwner(chatId) ?? OWNER_ID;
    const action = this.#actions.get(person);
    if (!action || performance.now() - action.at >= PRESENT_MS) {
      this.#enqueue(id, makeEntry);
      return;
    }
    const { source, viaRelay } = action;
    const isRead = viaRelay ? () => true : this.#engine.openPages?.ask(source, person);
    this.#enqueue(id, makeEntry, { isRead: (device) => (device.id === source ? undefined : isRead) });
  }

  /**
   * An entry with a key is announced only once. `accepts` can leave out devices, and `isRead` returns for a device what
   * decides in the end whether it still needs the entry.
   */
  #enqueue(
    key: string | null,
    makeEntry: () => Entry,
    {
      accepts = () => true,
      isRead = () => undefined,
    }: {
      accepts?: (device: Device) => boolean;
      isRead?: (device: Device) => WaitingEntry['isRead'];
    } = {},
  ): void {
    if (key !== null && this.#announced.has(key)) return;
    const devices = this.#engine.devices.withPush();
    if (key !== null) remember(this.#announced, key);
    if (devices.length === 0) return;
    const entry = makeEntry();
    for (const { device } of devices) {
      if (!entry.to.includes(ownerOf(device)) || !accepts(device)) continue;
      const due = performance.now() + this.#batchMs;
      const waiting: WaitingEntry = { entry, isRead: isRead(device), due };
      const batch = this.#batches.get(device.id);
      if (batch) batch.waiting.push(waiting);
      else this.#startBatch(device.id, [waiting], this.#batchMs);
    }
  }

  #startBatch(deviceId: string, waiting: WaitingEntry[], delayMs: number): void {
    // A busy daemon runs its timers late, and before it reads what pages have answered meanwhile.
    const timer = setTimeout(() => setImmediate(() => this.#flush(deviceId)), delayMs).unref();
    this.#batches.set(deviceId, { waiting, timer });
  }

  /** Sends what waits for a device, except for replies whose pages still have time to answer. */
  #flush(deviceId: string, now = performance.now()): void {
    const batch = this.#batches.get(deviceId);
    if (!batch) return;
    clearTimeout(batch.timer);
    this.#batches.delete(deviceId);
    // Timers may fire a little early.
    const isUndecided = ({ isRead, due }: WaitingEntry) => isRead !== undefined && due > now + 5;
    const [later] = batch.waiting.filter(isUndecided);
    if (later) this.#startBatch(deviceId, batch.waiting.filter(isUndecided), later.due - now);
    const decided = batch.waiting.filter((one) => !isUndecided(one));
    this.#inBackground(() => this.#send(deviceId, decided));
  }

  /** Sends a device the entries that its person still needs, and again later if Expo is out of reach. */
  async #send(deviceId: string, waiting: readonly WaitingEntry[], repeats = 0): Promise<void> {
    const { devices, store } = this.#engine;
    const unread = waiting.filter(({ isRead }) => !isRead?.());
    if (unread.length === 0) return;
    // The device may have been revoked, or have lost its token.
    const target = devices.withPush().find(({ device }) => device.id === deviceId);
    if (!target) return;
    const { token, settings, device } = target;
    const person = ownerOf(device);
    const entries = unread
      .map(({ entry }) => entry)
      .filter((entry) => isAllowed(settings.level, entry.kind) && !isOver(store, person, entry));
    const badge = badgeNumber(store, person);
    const outcomes = await this.#delivery.send(build(entries, token, settings, badge, this.#now()));
    // If some of them have arrived, a repetition would ring for these again.
    const hasFailed = outcomes.length > 0 && outcomes.every(({ isTemporary }) => isTemporary);
    if (!hasFailed || repeats === MAX_REPEATS || this.#isStopped) return;
    const timer = setTimeout(
      () => {
        this.#repeats.delete(timer);
        this.#inBackground(() => this.#send(deviceId, unread, repeats + 1));
      },
      retryPauseMs(repeats + 1),
    ).unref();
    this.#repeats.add(timer);
  }

  #updateBadgesSoon(): void {
    clearTimeout(this.#badgeTimer);
    this.#badgeTimer = setTimeout(() => this.#updateBadges(), this.#badgeMs).unref();
  }

  /** Sends each phone its current badge without a sound, unless it shows that number already. */
  #updateBadges(): void {
    clearTimeout(this.#badgeTimer);
    this.#badgeTimer = undefined;
    this.#inBackground(async () => {
      const numbers = new Map<string, number>();
      const messages: PushMessage[] = [];
      for (const { device, token, settings } of this.#engine.devices.withPush()) {
        if (settings.level === 'off') continue;
        const person = ownerOf(device);
        const badge = numbers.get(person) ?? badgeNumber(this.#engine.store, person);
        numbers.set(person, badge);
        if (this.#delivery.badgeOf(token) === badge) continue;
        messages.push({ to: token, badge, _contentAvailable: true, data: { norv: 1, kind: 'badge' } });
      }
      await this.#delivery.send(messages);
    });
  }

  /** Runs a job whose failure is only logged. */
  #inBackground(job: () => Promise<void>): void {
    const running = job()
      .catch((error: unknown) => console.warn(`[norvd] Push: ${errorText(error)}`))
      .finally(() => this.#running.delete(running));
    this.#running.add(running);
  }
}

/**
 * Whether the chat was deleted, the card closed or the message seen on a page meanwhile. Notices and open cards ring
 * even if they were seen: a reminder must not depend on a window that somebody has just left.
 */
function isOver(store: Store, person: string, { isNotice, data }: Entry): boolean {
  if (data.chatId && store.chatDeleted(data.chatId)) return true;
  const message = data.messageId ? store.message(data.messageId) : null;
  if (!message || isNotice || data.kind === 'files') return false;
  return data.cardType ? !isOpenCard(message) : store.hasSeen(person, message);
}

function ownerOf({ userId }: Device): string {
  return userId ?? OWNER_ID;
}

/** Drops the oldest key of a full set. */
function remember(keys: Set<string>, key: string): void {
  keys.add(key);
  const [oldest] = keys;
  if (keys.size > MAX_REMEMBERED && oldest !== undefined) keys.delete(oldest);
}
