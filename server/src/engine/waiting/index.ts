/**
 * The queue of everything that should make an agent work: messages, decisions on cards, promises, granted apps, calls
 * of webhooks, and what happens on live pages. `rules.ts` says for each cause what holds while it waits.
 *
 * An entry is stored in the transaction of its cause. It goes in the transaction that stores the answer, or in the one
 * that tells people why there is none. So nothing is lost or done twice, whenever the daemon is stopped.
 *
 * Keep in mind:
 * - A start takes its entries when the turn begins, and settles only those that still exist at its end: another turn
 *   may have told a decision meanwhile, and a person may have stopped the chat.
 * - The first word waits for what `onRead` writes, so it is part of another commit.
 * - The due times of routines, tasks and rounds have lists of their own.
 */

import { OWNER_ID } from '@norv/shared/team/people';
import { retryPauseMs } from '#base/retry-pauses.ts';
import { attempt } from '#db/attempt.ts';
import type { NewWaitingTurn, WaitingFilter, WaitingTurn } from '#db/store/waiting-turns.ts';
import { firstSentence } from '#prompts/text.ts';
import { type NoticeOptions, tellPeople } from '#services/announce.ts';
import { COSTLY_ANSWER_STOP, readableError, shownRunError } from '#services/budget/texts.ts';
import type { RunOutcome } from '#services/routines/types.ts';
import type { Engine } from '../index.ts';
import { type Over, RULES, type Rule } from './rules.ts';

const MINUTE = 60_000;
/** The daemon looks at the clock each minute. After a longer gap it was asleep. */
const ASLEEP_MS = 5 * MINUTE;
/** An entry whose turns never end may be what brings the daemon down. */
const MAX_STARTS = 3;
/** How long an approval stays valid after a turn that knew it and has not used it. */
const KNOWN_MS = 60 * MINUTE;
/** An entry may count as waiting if its agent has said nothing for this long after its turn was queued. */
const IN_QUEUE_MS = 2 * MINUTE;

interface Running {
  key: string;
  chatId: string;
  /** When the turn was queued, in epoch milliseconds. */
  queuedAt: number;
  takenAt: number;
  taken: readonly WaitingTurn[] | null;
  /** The turn has its run, which a stop ends. */
  hasBegun: boolean;
  /** The agent's first word or tool call has come. */
  isRead: boolean;
  isEnded: boolean;
}

export class WaitingTurns {
  readonly #engine: Engine;
  /** The queued and running turns, by the key that their entries share. */
  readonly #starts = new Map<string, Running>();
  /** By the same key: how often the start has failed in a row, and when to try again. */
  readonly #pauses = new Map<string, { failures: number; until: number; reason: string }>();
  /** The keys of turns that may start in a moment. */
  readonly #delayed = new Map<string, { timer: NodeJS.Timeout; time: number }>();
  /** Turns that were dropped before they began. They follow at the next tick. */
  readonly #dropped = new Set<string>();
  #lastLook: number;
  /** Since when the daemon has run without a gap, in epoch milliseconds. */
  #awakeSince: number;
  #hasStarted = false;
  /** Whether an agent can run depends on the computers, which need a moment after the daemon's start. */
  #knowsComputers = false;

  constructor(engine: Engine) {
    this.#engine = engine;
    this.#lastLook = engine.now().getTime();
    this.#awakeSince = this.#lastLook;
  }

  /**
   * Stores an entry, and starts its turn after the commit. Call in the transaction that stores the cause. Pass
   * `isNeeded` as false if it will probably be dropped in a moment: then its turn starts at the next tick.
   */
  add(entry: Omit<NewWaitingTurn, 'created'> & { created?: string }, { isNeeded = true } = {}): void {
    const { store, now } = this.#engine;
    const added = store.addWaitingTurn({ created: now().toISOString(), ...entry });
    if (!isNeeded) return;
    store.afterCommit(() => {
      const key = RULES[added.cause].turnKey(added);
      attempt('Wartende Arbeit', () => this.#offerGroup(key, [added], new Look(this.#engine)));
    });
  }

  /** Starts what can start, and ends what nobody expects any more. Call at the daemon's start and each minute. */
  offer(): void {
    this.#hasStarted = true;
    this.#look();
    this.#dropped.clear();
    this.#sweep();
    this.#startAll(this.#engine.store.waitingTurns());
  }

  /** Like `offer`, without waiting for the end of a pause. Call when something has changed that agents may have lacked. */
  retryNow(): void {
    this.#pauses.clear();
    if (this.#hasStarted && this.#engine.store.db.open) this.offer();
  }

  /** The matching entries that are still valid, oldest first. */
  of(match: WaitingFilter): WaitingTurn[] {
    const look = new Look(this.#engine);
    return this.#engine.store.waitingTurns(match).filter((entry) => this.#over(entry, look) === null);
  }

  /** The matching entries that a turn can take now, oldest first. */
  ready(match: WaitingFilter): WaitingTurn[] {
    return this.#ready(this.#engine.store.waitingTurns(match));
  }

  #ready(entries: readonly WaitingTurn[]): WaitingTurn[] {
    const look = new Look(this.#engine);
    return entries.filter(
      (entry) =>
        entry.begun === null &&
        entry.told === null &&
        this.#over(entry, look) === null &&
        look.obstacle(entry) === null,
    );
  }

  /** The matching entries that no turn has taken, oldest first. Their causes may still add to them. */
  open(match: WaitingFilter): WaitingTurn[] {
    const entries = this.#engine.store.waitingTurns(match);
    return entries.filter((entry) => entry.begun === null && !this.#isUnderWay(entry));
  }

  /** Replaces the text of an entry that no turn has taken. */
  rewrite(entry: WaitingTurn, text: string): void {
    const { store } = this.#engine;
    store.updateWaitingTurn(entry.nr, { text });
    // The turn may have to start earlier now.
    store.afterCommit(() => this.#collected(RULES[entry.cause].turnKey(entry), [{ ...entry, text }]));
  }

  /** Removes entries that nobody needs any more. */
  drop(entries: readonly WaitingTurn[]): void {
    for (const entry of entries) this.#remove(entry);
  }

  /** Moves entries to the chat in which their agent will answer from now on. */
  move(match: WaitingFilter, chatId: string): void {
    const { store } = this.#engine;
    for (const { nr } of store.waitingTurns(match)) store.updateWaitingTurn(nr, { chatId });
  }

  /**
   * Call before the turns of an agent are stopped because it leaves. Where others can take over, they get what the
   * agent has not begun. People read of the rest in their conversation with the CEO, because the lists no longer show
   * the agent's chats.
   */
  release(agentId: string): void {
    const { store } = this.#engine;
    for (const entry of store.waitingTurns({ agentId })) {
      const { heirs, turnKey } = RULES[entry.cause];
      if (!heirs) continue;
      // The line about the wait stands in the agent's chat, which people no longer see. So they get another one.
      if (entry.begun === null) store.updateWaitingTurn(entry.nr, { reason: null });
      const start = this.#starts.get(turnKey(entry));
      if (!start) continue;
      if (entry.begun === null) {
        start.taken = (start.taken ?? []).filter(({ nr }) => nr !== entry.nr);
        this.#dropped.add(start.key);
      } else if (!store.isRound(entry.chatId)) {
        const chatId = store.norvChat(null, store.chatOwner(entry.chatId) ?? OWNER_ID)?.id;
        store.updateWaitingTurn(entry.nr, { chatId });
      }
    }
  }

  #remove(entry: WaitingTurn): void {
    this.#engine.store.removeWaitingTurn(entry.nr);
    this.#waitEnded(entry);
  }

  /** If people have read that the entry waits, the notice disappears from their lists. */
  #waitEnded({ chatId, reason }: WaitingTurn): void {
    const { store } = this.#engine;
    if (reason === null) return;
    store.afterCommit(() => {
      const chat = store.chatDeleted(chatId) ? null : store.chat(chatId);
      if (chat) this.#engine.emit({ type: 'chat.updated', chat });
    });
  }

  /** Call in the transaction that stores the answer of a turn whose prompt contained these entries. */
  told(entries: readonly WaitingTurn[]): void {
    const { store, now } = this.#engine;
    // The agent can begin again, so later entries need not wait for the end of a pause.
    for (const entry of entries) this.#pauses.delete(RULES[entry.cause].turnKey(entry));
    const stored = this.#stored(entries);
    const calledOff = stored.filter((entry) => RULES[entry.cause].isCalledOff?.(this.#engine, entry));
    this.#end(calledOff, { kind: 'unused', reason: '' });
    for (const entry of this.#stored(stored)) {
      if (RULES[entry.cause].staysValid?.(this.#engine, entry)) {
        store.updateWaitingTurn(entry.nr, { told: now().toISOString(), starts: 0 });
      } else this.#remove(entry);
    }
  }

  /**
   * Ends at once what a stop in this chat ends, and returns it: the entries of the running turn, messages that wait for
   * the cost limit, an answer that waits for its machine, and all approved actions of the chat. A stop that comes late
   * spares what has begun or was decided after `before`, in epoch milliseconds.
   */
  stopped(chatId: string, before = Number.POSITIVE_INFINITY): WaitingTurn[] {
    const { store } = this.#engine;
    const running = [...this.#starts.values()].filter(
      (start) => start.chatId === chatId && this.#isRunning(start) && start.takenAt <= before,
    );
    const taken = new Set(running.flatMap((start) => start.taken?.map(({ nr }) => nr) ?? []));
    const ended = store.waitingTurns({ chatId }).filter(({ nr, cause, created, reason }) => {
      const { stop } = RULES[cause];
      const isMeant = stop === 'all' || (stop === 'known' && reason !== null);
      return isMeant ? Date.parse(created) <= before : taken.has(nr);
    });
    if (ended.length > 0) store.transaction(() => this.#end(ended, { kind: 'stopped', reason: '' }));
    return ended;
  }

  // Starting turns

  #startAll(entries: readonly WaitingTurn[]): void {
    const look = new Look(this.#engine);
    const groups = new Map<string, WaitingTurn[]>();
    for (const entry of entries) {
      if (entry.begun !== null || entry.told !== null || this.#over(entry, look) !== null) continue;
      const key = RULES[entry.cause].turnKey(entry);
      groups.set(key, [...(groups.get(key) ?? []), entry]);
    }
    for (const [key, group] of groups) {
      attempt('Wartende Arbeit', () => this.#passOn(group) || this.#offerGroup(key, group, look));
    }
  }

  /**
   * Gives entries to those who have taken over from their agent, and starts their turns. Returns whether it gave any.
   */
  #passOn(group: readonly WaitingTurn[]): boolean {
    const { store } = this.#engine;
    const [first, ...others] = group.filter((entry) => !this.#isUnderWay(entry));
    const heirs = (first && RULES[first.cause].heirs?.(this.#engine, [first, ...others])) ?? [];
    if (heirs.length === 0) return false;
    store.transaction(() => {
      for (const { nr, ...place } of heirs) {
        store.updateWaitingTurn(nr, { ...place, reason: null, answerId: null, starts: 0 });
      }
      for (const entry of group) this.#waitEnded(entry);
    });
    this.#startAll(this.#stored(heirs));
    return true;
  }

  #offerGroup(key: string, entries: readonly WaitingTurn[], look: Look): void {
    const group = this.#collected(key, entries);
    const [first] = group;
    const rule = first && RULES[first.cause];
    if (!rule || this.#dropped.has(key)) return;
    const now = this.#engine.now().getTime();
    const start = this.#starts.get(key);
    if (start) {
      if (!start.isRead) this.#waitInQueue(group, start.queuedAt, look);
      return;
    }
    const pause = this.#pauses.get(key);
    if (pause && pause.until > now) {
      this.#wait(group, pause.reason);
      return;
    }
    if (!this.#canAsk(rule)) return;
    const ready: WaitingTurn[] = [];
    const held = new Map<string, WaitingTurn[]>();
    for (const entry of group) {
      const obstacle = look.obstacle(entry);
      if (obstacle === null) ready.push(entry);
      else held.set(obstacle, [...(held.get(obstacle) ?? []), entry]);
    }
    for (const [obstacle, entries] of held) this.#wait(entries, obstacle);
    const delayMs = ready.length > 0 ? (rule.delayMs?.(this.#engine, ready) ?? 0) : 0;
    if (delayMs > 0) this.#offerLater(key, first.chatId, delayMs);
    else if (ready[0]) this.#start(key, ready[0], rule);
  }

  /** Returns the entries that no longer wait for others, and offers the others again when their time has come. */
  #collected(key: string, entries: readonly WaitingTurn[]): WaitingTurn[] {
    return entries.filter((entry) => {
      const leftMs = RULES[entry.cause].collectingMs?.(this.#engine, entry) ?? 0;
      if (leftMs > 0) this.#offerLater(key, entry.chatId, leftMs);
      return leftMs === 0;
    });
  }

  #offerLater(key: string, chatId: string, ms: number): void {
    const { now, store } = this.#engine;
    const time = now().getTime() + ms;
    const known = this.#delayed.get(key);
    if (known && known.time <= time) return;
    clearTimeout(known?.timer);
    const timer = setTimeout(() => {
      this.#delayed.delete(key);
      if (store.db.open) attempt('Wartende Arbeit', () => this.#startAll(store.waitingTurns({ chatId })));
    }, ms).unref();
    this.#delayed.set(key, { timer, time });
  }

  /** Whether the rule's obstacles are known yet. Otherwise offers everything again once they are. */
  #canAsk({ waiting }: Rule): boolean {
    const { computer, store } = this.#engine;
    if (!waiting || !computer || this.#knowsComputers) return true;
    void Promise.resolve(computer.ready).then(() => {
      if (this.#knowsComputers || !store.db.open) return;
      this.#knowsComputers = true;
      this.#startAll(store.waitingTurns());
    });
    return false;
  }

  #start(key: string, entry: WaitingTurn, rule: Rule): void {
    const { store, now } = this.#engine;
    const start: Running = {
      ...{ key, chatId: entry.chatId, queuedAt: now().getTime() },
      ...{ takenAt: 0, taken: null, hasBegun: false, isRead: false, isEnded: false },
    };
    this.#starts.set(key, start);
    const begin = () =>
      rule.start(this.#engine, entry, {
        take: () => this.#take(start, rule),
        onAnswerOpened: (messageId) => this.#opened(start, messageId),
        onStart: () => {},
        onRead: () => this.#read(start, rule),
        onEnd: (outcome) => this.#ended(start, rule, outcome),
      });
    if (rule.collectMs)
      setTimeout(() => store.db.open && attempt('Wartende Arbeit', begin), rule.collectMs).unref();
    else begin();
  }

  #take(start: Running, rule: Rule): WaitingTurn[] {
    if (start.isEnded) return [];
    // The machine may have slept while the turn stood in the chat's queue.
    if (this.#look()) this.#sweep();
    const own = this.#engine.store
      .waitingTurns({ chatId: start.chatId })
      .filter((entry) => RULES[entry.cause].turnKey(entry) === start.key);
    const entries = this.#ready(own).slice(0, rule.most);
    start.taken = entries;
    start.takenAt = this.#engine.now().getTime();
    return entries;
  }

  // The course of a turn

  /** Counts the start, in the transaction that stores the run. */
  #opened(start: Running, answerId: string | null): void {
    const { store } = this.#engine;
    for (const { nr, starts } of start.taken ?? []) {
      store.updateWaitingTurn(nr, { starts: starts + 1, ...(answerId && { answerId }) });
    }
    store.afterCommit(() => {
      start.hasBegun = true;
    });
  }

  #read(start: Running, { whenRead }: Rule): void {
    const { store, now } = this.#engine;
    const { taken } = start;
    start.hasBegun = true;
    start.isRead = true;
    for (const { nr } of taken ?? []) {
      if (whenRead === 'ends') store.removeWaitingTurn(nr);
      if (whenRead === 'interrupted') store.updateWaitingTurn(nr, { begun: now().toISOString() });
    }
  }

  /** Call in the transaction that stores the end of the turn, if there is one. Later calls do nothing. */
  #ended(start: Running, rule: Rule, outcome: RunOutcome): void {
    if (start.isEnded) return;
    const { store } = this.#engine;
    store.transaction(() => {
      const entries = this.#stored(start.taken ?? this.#take(start, rule));
      this.#settle(start.key, entries, rule, outcome);
      store.afterCommit(() => {
        start.isEnded = true;
        if (this.#starts.get(start.key) === start) this.#starts.delete(start.key);
        this.#startAll(store.waitingTurns({ chatId: start.chatId }));
      });
    });
  }

  #settle(key: string, entries: WaitingTurn[], rule: Rule, outcome: RunOutcome): void {
    const { store } = this.#engine;
    switch (outcome.kind) {
      case 'ok':
      case 'silent':
      case 'none':
        this.#pauses.delete(key);
        this.told(entries);
        return;
      case 'blocked':
        if (!rule.waiting && !this.#metObstacle(entries, rule)) this.drop(entries);
        else if (outcome.again) this.#comeAgain(key, entries, outcome.again);
        else this.#postpone(key, entries, rule, outcome.reason);
        return;
      case 'error':
        if (outcome.stopped) this.#end(entries, { kind: 'stopped', reason: '' });
        // The answer says that it goes on only with the person's next word.
        else if (
          rule.whenRead === 'told-again' &&
          shownRunError(store, outcome.reason) === COSTLY_ANSWER_STOP
        )
          this.told(entries);
        else if (rule.whenRead === 'told-again' || this.#metObstacle(entries, rule))
          this.#postpone(key, entries, rule, outcome.reason);
        else this.#end(entries, { kind: 'failed', reason: readableError(store, outcome.reason) });
    }
  }

  /** Whether the agent has not begun, for a reason that is known. */
  #metObstacle([entry]: readonly WaitingTurn[], rule: Rule): boolean {
    return entry?.begun === null && rule.obstacle(this.#engine, entry) !== null;
  }

  /** The turn was dropped before the agent heard of it, so nothing has failed. */
  #comeAgain(key: string, entries: readonly WaitingTurn[], again: 'now' | 'later'): void {
    const { store } = this.#engine;
    for (const { nr } of entries) store.updateWaitingTurn(nr, { begun: null, starts: 0 });
    if (again === 'now') return;
    this.#dropped.add(key);
    // In a lively round, each message drops the turn anew.
    const [first] = entries;
    if (first) this.#waitInQueue(this.#stored(entries), Date.parse(first.created), new Look(this.#engine));
  }

  /** Leaves entries that could not begin, and says why. An unknown reason gets a pause, which grows each time. */
  #postpone(key: string, entries: WaitingTurn[], rule: Rule, error: string): void {
    const { store, now } = this.#engine;
    const [first] = entries;
    if (!first) return;
    for (const { nr } of entries) store.updateWaitingTurn(nr, { begun: null, starts: 0 });
    // The run that meets the end of a quota reports the vendor's words, and from then on the obstacle is known.
    const obstacle = rule.obstacle(this.#engine, first);
    const reason = obstacle ?? firstSentence(readableError(store, error));
    if (obstacle === null) {
      const failures = (this.#pauses.get(key)?.failures ?? 0) + 1;
      const pauseMs = retryPauseMs(failures);
      this.#pauses.set(key, { failures, until: now().getTime() + pauseMs, reason });
    }
    this.#wait(this.#stored(entries), reason);
  }

  // What people read

  /**
   * Says why entries wait whose agent has said nothing for some minutes since `queuedAt`, in epoch milliseconds. The
   * turn may stand in its chat's queue, or wait for a computer, files or the model. A round may have been paused
   * meanwhile.
   */
  #waitInQueue(entries: readonly WaitingTurn[], queuedAt: number, look: Look): void {
    const [first] = entries;
    if (!first || this.#engine.now().getTime() - queuedAt < IN_QUEUE_MS) return;
    const reason = look.obstacle(first) ?? RULES[first.cause].queueReason?.(this.#engine, first);
    if (reason) this.#wait(entries, reason);
  }

  /** Stores why the entries wait. People get one line for each wait, and not for each reason. */
  #wait(entries: readonly WaitingTurn[], reason: string): void {
    const { store } = this.#engine;
    const [first] = entries;
    if (!first || entries.every((entry) => entry.reason === reason)) return;
    const rule = RULES[first.cause];
    // Entries that come later join a wait that people know of.
    const all = rule.hasOneLine
      ? store
          .waitingTurns({ chatId: first.chatId })
          .filter((entry) => entry.begun === null && rule.lineKey(entry) === rule.lineKey(first))
      : entries;
    const isKnown = all.some((entry) => entry.reason !== null) && rule.hasOneLine;
    const news = all.filter((entry) => entry.reason === null);
    store.transaction(() => {
      const text = rule.waiting?.(this.#engine, news.length > 0 ? news : all, reason);
      for (const entry of all) {
        if (entry.reason !== reason) store.updateWaitingTurn(entry.nr, { reason });
      }
      if (text && news.length > 0 && !isKnown) {
        this.#tell(first, text, { isWait: true });
      }
    });
  }

  /** Ends entries before their work is done, and tells people. */
  #end(entries: readonly WaitingTurn[], why: Over): void {
    const groups = new Map<string, WaitingTurn[]>();
    for (const entry of this.#stored(entries)) {
      const key = RULES[entry.cause].lineKey(entry);
      groups.set(key, [...(groups.get(key) ?? []), entry]);
    }
    for (const group of groups.values()) {
      const [first] = group;
      if (!first) continue;
      this.drop(group);
      const text = RULES[first.cause].over(this.#engine, group, why);
      if (text) this.#tell(first, text);
    }
  }

  #tell(entry: WaitingTurn, text: string, options?: NoticeOptions): void {
    const { tell } = RULES[entry.cause];
    if (tell) tell(this.#engine, entry, text, options);
    else tellPeople(this.#engine, entry.chatId, text, options);
  }

  /** Ends the entries whose time has passed, or whose turn was cut off by a restart. */
  #sweep(): void {
    const { store } = this.#engine;
    const look = new Look(this.#engine);
    const over = new Map<Over['kind'], WaitingTurn[]>();
    for (const entry of store.waitingTurns()) {
      const kind = this.#isUnderWay(entry) ? null : this.#over(entry, look);
      if (kind) over.set(kind, [...(over.get(kind) ?? []), entry]);
    }
    for (const [kind, entries] of over) {
      attempt('Wartende Arbeit', () => store.transaction(() => this.#end(entries, { kind, reason: '' })));
    }
  }

  /** Why no turn should take the entry any more; null if one should. */
  #over(entry: WaitingTurn, look: Look): Exclude<Over['kind'], 'stopped' | 'failed'> | null {
    const rule = RULES[entry.cause];
    const now = this.#engine.now().getTime();
    if (look.isGone(entry)) return 'gone';
    if (entry.told !== null) return Date.parse(entry.told) + KNOWN_MS < now ? 'unused' : null;
    const isUnderWay = this.#isUnderWay(entry);
    if (entry.begun !== null) return isUnderWay ? null : 'restarted';
    if (isUnderWay) return null;
    if (entry.starts >= MAX_STARTS) return 'crashed';
    const maxAge = rule.maxAgeMs(this.#engine, entry);
    if (maxAge === null) return null;
    const end = rule.agesOnlyAsleep && entry.reason === null ? this.#awakeSince : now;
    return Date.parse(entry.created) + maxAge < end ? 'old' : null;
  }

  #isUnderWay({ nr }: WaitingTurn): boolean {
    return [...this.#starts.values()].some(({ taken }) => taken?.some((one) => one.nr === nr));
  }

  /** Whether a stop ends the turn. In a round, it may still be planned. */
  #isRunning({ chatId, taken, hasBegun }: Running): boolean {
    return taken !== null && (hasBegun || !this.#engine.store.isRound(chatId));
  }

  /** Notices that the machine has slept. Returns whether it has since the last look. */
  #look(): boolean {
    const now = this.#engine.now().getTime();
    const hasSlept = now - this.#lastLook > ASLEEP_MS;
    this.#lastLook = now;
    // A clock that was set back must not make every new message look older than the daemon's start.
    if (hasSlept || now < this.#awakeSince) this.#awakeSince = now;
    return hasSlept;
  }

  #stored(entries: readonly Pick<WaitingTurn, 'nr'>[]): WaitingTurn[] {
    return entries.flatMap(({ nr }) => this.#engine.store.waitingTurn(nr) ?? []);
  }
}

/** Answers the same question about many entries once, for example about the orders of a shop. */
class Look {
  readonly #engine: Engine;
  readonly #gone = new Map<string, boolean>();
  readonly #obstacles = new Map<string, string | null>();

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  isGone(entry: WaitingTurn): boolean {
    const key = recordKey(entry);
    const isGone = this.#gone.get(key) ?? RULES[entry.cause].isGone(this.#engine, entry);
    this.#gone.set(key, isGone);
    return isGone;
  }

  obstacle(entry: WaitingTurn): string | null {
    // Without a `waiting` text, only a first turn can say in the chat why the agent can't begin.
    if (!RULES[entry.cause].waiting && entry.reason === null) return null;
    const key = recordKey(entry);
    const known = this.#obstacles.get(key);
    const obstacle = known === undefined ? RULES[entry.cause].obstacle(this.#engine, entry) : known;
    this.#obstacles.set(key, obstacle);
    return obstacle;
  }
}

function recordKey({ cause, ref, agentId, chatId }: WaitingTurn): string {
  return `${cause} ${ref} ${agentId} ${chatId}`;
}
