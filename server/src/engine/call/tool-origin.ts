/**
 * Assigns each tool call of a call's warm process to the turn that it stems from. Some turns answer the person, others
 * are reports that the daemon starts during the call. Only a call from the person's turn may act in their name, and
 * `continue_task` passes on the words of exactly that turn, even if the next one has begun.
 *
 * Claude announces the id of each tool use in its output and sends the same id with the call (`strict`). The other
 * harnesses have no such ids: there a call belongs to the turn that runs when it arrives, and tools that pass on the
 * person's words need an announcement in that turn.
 */

import { AsyncLocalStorage } from 'node:async_hooks';
import { fields } from '@norv/shared/json';
import type { McpCallMeta, McpToolDef } from '#base/mcp/tool.ts';
import type { RunEvent } from '#runtime/adapter.ts';

/** How long a call waits for its announcement, or for the model's first output in the turn. */
const ANNOUNCE_WAIT_MS = 250;
const UNASSIGNED_TEXT =
  'Dieser Aufruf ließ sich keiner Äußerung des Nutzers zuordnen — versuch es noch einmal, wenn der Nutzer es gesagt hat.';
/** The prefix that harnesses put before the names of the daemon's own tools. */
const NORV_PREFIX = 'mcp__norv__';

type Origin<Utterance> =
  | { kind: 'user'; utterance: Utterance | null }
  /** `consulted` is true once the tool has asked whether it may act in the person's name. */
  | { kind: 'norvd'; reason: string; consulted: boolean }
  | { kind: 'unassigned'; reason: string };

/** Aborts a tool that asks who requested it when its call belongs to no turn. */
class Unassigned extends Error {}

export interface WrapOptions {
  /** Tools whose calls must be announced if calls have no ids, with the argument that identifies the call. */
  announced?: Record<string, string>;
}

export class CallToolOrigin<Utterance> {
  /** Set this before the first call if the process announces the id of every tool use. */
  strict = false;

  #turn: 'none' | 'user' | 'norvd' = 'none';
  /** True once the model has produced output in the person's current turn. */
  #hasOpened = false;
  #utterance: Utterance | null = null;
  readonly #daemonIds = new Set<string>();
  readonly #userIds = new Map<string, Utterance | null>();
  /** Announced calls of the current turn that have not arrived yet, by announcement key. */
  readonly #announcements = new Map<string, number>();
  readonly #bindingArguments = new Map<string, string>();
  /** Rechecks of the calls that wait for their origin. Each runs whenever the state changes. */
  readonly #waiting = new Set<() => void>();
  readonly #current = new AsyncLocalStorage<Origin<Utterance>>();
  #runningCalls = 0;
  readonly #log: (line: string) => void;

  constructor(log: (line: string) => void = (line) => console.warn(line)) {
    this.#log = log;
  }

  /** Call when a turn starts. `utterance` has the person's words and is missing if the daemon started the turn. */
  turnStarted(byDaemon: boolean, utterance?: Utterance): void {
    this.#begin(byDaemon ? 'norvd' : 'user', utterance ?? null);
  }

  /** Call after every turn, including failed ones. */
  turnEnded(): void {
    this.#begin('none', null);
  }

  /** Call with every event of the process, before anything else handles it. */
  event(event: RunEvent): void {
    if (this.#turn === 'none') return;
    if ((event.type === 'tool' || event.type === 'toolStart') && event.id) {
      if (this.#turn === 'norvd') this.#daemonIds.add(event.id);
      else if (!this.#userIds.has(event.id)) this.#userIds.set(event.id, this.#utterance);
    }
    if (this.#turn === 'user') {
      if (event.type === 'tool' && !this.strict) this.#announce(event.name, event.input);
      if (isOutput(event)) this.#hasOpened = true;
    }
    this.#recheck();
  }

  /** Wraps the tools, so that `locked` and `utteranceOfCall` know during each call which turn it belongs to. */
  wrap(tools: McpToolDef[], { announced = {} }: WrapOptions = {}): McpToolDef[] {
    for (const [tool, argument] of Object.entries(announced)) this.#bindingArguments.set(tool, argument);
    return tools.map((tool) => ({ ...tool, handler: (args, meta) => this.#call(tool, args, meta) }));
  }

  /**
   * Whether the running tool call is restricted to what a wake-up may do. A tool must ask before its first `await` and
   * before any effect. Throws if the call belongs to no turn; the tool must not catch that error.
   */
  locked(): boolean {
    const origin = this.#current.getStore();
    if (!origin) return this.#turn !== 'user' || !this.#hasOpened;
    if (origin.kind === 'unassigned') throw new Unassigned(origin.reason);
    if (origin.kind === 'norvd') origin.consulted = true;
    return origin.kind === 'norvd';
  }

  /** The person's words in the turn that the running tool call belongs to; null if the daemon started that turn. */
  utteranceOfCall(): Utterance | null {
    const origin = this.#current.getStore();
    return origin?.kind === 'user' ? origin.utterance : null;
  }

  #begin(turn: 'none' | 'user' | 'norvd', utterance: Utterance | null): void {
    this.#turn = turn;
    this.#utterance = utterance;
    this.#hasOpened = false;
    this.#announcements.clear();
    this.#recheck();
  }

  async #call(tool: McpToolDef, args: Record<string, unknown>, meta: McpCallMeta) {
    const started = performance.now();
    const origin = await (this.strict
      ? this.#originById(meta.toolUseId)
      : this.#originByTiming(tool.name, args));
    const waited = `${Math.round(performance.now() - started)} ms gewartet`;
    try {
      const result = await this.#runAs(origin, () => tool.handler(args, meta));
      if (origin.kind === 'norvd' && origin.consulted) {
        this.#log(
          `[norvd] Anruf: ${tool.name} wie bei einer Meldung von Norvd behandelt — ${origin.reason}, ${waited}`,
        );
      }
      return result;
    } catch (error) {
      if (!(error instanceof Unassigned)) throw error;
      this.#log(`[norvd] Anruf: ${tool.name} gesperrt, nicht zuzuordnen — ${error.message}, ${waited}`);
      return UNASSIGNED_TEXT;
    }
  }

  /**
   * Runs a tool with its origin in the `AsyncLocalStorage`. On Node 20 an enabled storage makes every `await` of the
   * daemon take more than twice as long, so it is disabled while no call runs.
   */
  async #runAs<T>(origin: Origin<Utterance>, work: () => Promise<T>): Promise<T> {
    this.#runningCalls++;
    try {
      return await this.#current.run(origin, work);
    } finally {
      this.#runningCalls--;
      if (this.#runningCalls === 0) this.#current.disable();
    }
  }

  async #originById(id: string | undefined): Promise<Origin<Utterance>> {
    if (!id) return { kind: 'unassigned', reason: 'keine toolUseId' };
    const origin = await this.#until((): Origin<Utterance> | null => {
      const utterance = this.#userIds.get(id);
      if (utterance !== undefined) return { kind: 'user', utterance };
      if (!this.#daemonIds.has(id)) return null;
      return { kind: 'norvd', reason: 'toolUseId aus einer Meldung von Norvd', consulted: false };
    });
    return origin ?? { kind: 'unassigned', reason: 'toolUseId nie angekündigt' };
  }

  async #originByTiming(tool: string, args: Record<string, unknown>): Promise<Origin<Utterance>> {
    if (this.#turn === 'norvd') {
      return { kind: 'norvd', reason: 'Meldung von Norvd läuft', consulted: false };
    }
    if (this.#turn === 'none') return { kind: 'unassigned', reason: 'zwischen den Turns' };

    const needsAnnouncement = this.#bindingArguments.has(tool);
    const key = this.#announcementKey(tool, args);
    let hasOpened = false;
    const origin = await this.#until((): Origin<Utterance> | 'ended' | null => {
      if (this.#turn !== 'user') return 'ended';
      hasOpened = this.#hasOpened;
      if (!hasOpened || (needsAnnouncement && !this.#consume(key))) return null;
      return { kind: 'user', utterance: this.#utterance };
    });
    if (origin && origin !== 'ended') return origin;
    const isUnannounced = needsAnnouncement && hasOpened;
    return {
      kind: 'unassigned',
      reason: isUnannounced
        ? 'in diesem Turn des Nutzers nicht angekündigt'
        : 'vor der ersten Ausgabe des Modells',
    };
  }

  /** Resolves with the first non-null result of `decide`, which runs at every change; with null after a timeout. */
  #until<T>(decide: () => T | null): Promise<T | null> {
    const decided = decide();
    if (decided !== null) return Promise.resolve(decided);
    return new Promise((resolve) => {
      const settle = (result: T | null) => {
        clearTimeout(timer);
        this.#waiting.delete(recheck);
        resolve(result);
      };
      const recheck = () => {
        const result = decide();
        if (result !== null) settle(result);
      };
      const timer = setTimeout(() => settle(null), ANNOUNCE_WAIT_MS);
      this.#waiting.add(recheck);
    });
  }

  #recheck(): void {
    for (const recheck of [...this.#waiting]) recheck();
  }

  /** Counts an announced call, if its tool requires an announcement. */
  #announce(reportedName: string, input: unknown): void {
    if (!reportedName.startsWith(NORV_PREFIX)) return;
    const key = this.#announcementKey(reportedName.slice(NORV_PREFIX.length), input);
    if (key) this.#announcements.set(key, (this.#announcements.get(key) ?? 0) + 1);
  }

  #consume(key: string | null): boolean {
    const count = key ? (this.#announcements.get(key) ?? 0) : 0;
    if (!key || count === 0) return false;
    this.#announcements.set(key, count - 1);
    return true;
  }

  #announcementKey(tool: string, input: unknown): string | null {
    const argument = this.#bindingArguments.get(tool);
    const value = argument && fields(input)[argument];
    return typeof value === 'string' && value.trim() ? `${tool}|${value.trim()}` : null;
  }
}

/** Whether the event shows that the model has begun to answer. Codex reports even the start of a turn as thinking. */
function isOutput(event: RunEvent): boolean {
  if (event.type === 'thinking') return !event.turnStart;
  return event.type === 'text' || event.type === 'toolStart' || event.type === 'tool';
}
