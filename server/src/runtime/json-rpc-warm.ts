import { errorText } from '@norv/shared/errors';
import type { Fields } from '@norv/shared/json';
import {
  abortedEnd,
  failedRun,
  type History,
  INTERRUPT_MS,
  type RunEnd,
  type RunEvent,
  type RunHandle,
  type RuntimeProcess,
  type WarmSession,
} from './adapter.ts';
import { EventQueue } from './event-queue.ts';
import { jsonRpcChild, type RpcChild, type RpcReply } from './json-rpc-child.ts';
import { endedSessionRef, sessionRefWith, withContext } from './session-ref.ts';

/** The CLI-specific part of the protocol: how sessions and turns are started. */
export interface RpcDialect {
  harness: 'codex' | 'grok';
  label: 'Codex' | 'Grok';
  /** The error message if there is no session and the CLI gives no reason. */
  noSession: string;
  /** Resumes the session or starts a new one. Rejects with the reason if neither is possible. */
  connect(rpc: RpcChild): Promise<RpcSession>;
  turn(rpc: RpcChild, session: string, run: RpcRun): RpcTurn;
  reply(method: string, params: Fields): RpcReply;
  /** Adds advice to an error text that indicates a refused login, and returns any other text unchanged. */
  loginHint(text: string): string;
}

export interface RpcSession {
  id: string;
  /** Whether the session to resume was lost, so that this new one doesn't know the conversation. */
  lost: boolean;
}

/** Receives the events of a turn. */
export interface RpcRun {
  readonly cancelled: boolean;
  push(event: RunEvent): void;
  /** Ends the turn. Only the first call counts. */
  end(event: RunEnd): void;
}

export interface RpcTurn {
  /** Sends the prompt. Completes when the CLI has answered the request, which may be before the turn ends. */
  ask(text: string): Promise<void>;
  note(method: string, params: Fields): void;
  /** Asks the CLI to stop the turn. */
  interrupt(): void;
}

interface Current {
  events: EventQueue;
  /** Null until the session is ready. */
  turn: RpcTurn | null;
  cancelled: boolean;
}

interface Origin {
  /** Whether a new session was started because there was none to resume. */
  fresh: boolean;
  contextWithoutSession: History | undefined;
}

/** A process of Codex or Grok that answers several messages in one session. */
export class RpcWarm implements WarmSession {
  readonly fresh: boolean;

  readonly #process: RuntimeProcess;
  readonly #dialect: RpcDialect;
  readonly #rpc: RpcChild;
  /** Connects while the first prompt is being prepared. A text is the reason why there is no session. */
  readonly #session: Promise<RpcSession | string>;
  /** The conversation so far. The first prompt to the replacement of a lost session includes it. */
  #pendingContext: History | undefined;
  /** The reference of the session, once it was reported. */
  #sessionRef: string | null = null;
  #current: Current | null = null;
  /** Set if `close` was called while a cancelled turn had not reported its costs yet. Called when that turn ends. */
  #onTurnEnd: (() => void) | null = null;
  #closing: Promise<void> | null = null;

  constructor(process: RuntimeProcess, dialect: RpcDialect, { fresh, contextWithoutSession }: Origin) {
    this.#process = process;
    this.#dialect = dialect;
    this.fresh = fresh;
    this.#pendingContext = contextWithoutSession;
    this.#rpc = jsonRpcChild(process, {
      label: dialect.label,
      onNote: (method, params) => this.#current?.turn?.note(method, params),
      onRequest: dialect.reply,
      onGone: (reason) => {
        if (this.#current) this.#fail(this.#current, reason);
      },
    });
    this.#session = dialect.connect(this.#rpc).catch(errorText);
  }

  get open(): boolean {
    return this.#rpc.open && this.#closing === null;
  }

  turn(prompt: string): RunHandle {
    if (!this.open) return failedRun('Die Sitzung ist beendet');
    if (this.#current) return failedRun('Es läuft schon ein Turn');
    const current: Current = { events: new EventQueue(), turn: null, cancelled: false };
    this.#current = current;
    void this.#runTurn(current, prompt);
    return { events: current.events, cancel: () => this.#cancel(current) };
  }

  close(): Promise<void> {
    this.#closing ??= this.#closeAfterCancelledTurn();
    return this.#closing;
  }

  async #closeAfterCancelledTurn(): Promise<void> {
    if (this.#current?.cancelled) {
      await new Promise<void>((resolve) => {
        this.#onTurnEnd = resolve;
      });
    }
    await this.#rpc.close();
  }

  async #runTurn(current: Current, prompt: string): Promise<void> {
    const session = await this.#session;
    if (this.#current !== current) return;
    const { harness, noSession } = this.#dialect;
    if (typeof session === 'string') return this.#fail(current, session || noSession);

    if (this.#sessionRef === null) {
      this.#sessionRef = sessionRefWith(harness, session.id);
      current.events.push({ type: 'session', sessionRef: this.#sessionRef });
      current.events.push({ type: 'ready' });
    }
    if (current.cancelled) return this.#end(current, abortedEnd());

    const text = session.lost ? withContext(prompt, this.#pendingContext) : prompt;
    this.#pendingContext = undefined;
    current.turn = this.#dialect.turn(this.#rpc, session.id, {
      get cancelled() {
        return current.cancelled;
      },
      push: (event) => current.events.push(event),
      end: (event) => this.#end(current, event),
    });
    await current.turn.ask(text.toWellFormed());
  }

  /** Cancels a turn and keeps the process, unless the process ignores the interrupt. */
  #cancel(current: Current): void {
    if (this.#current !== current || current.cancelled) return;
    current.cancelled = true;
    current.turn?.interrupt();
    setTimeout(() => {
      if (this.#current === current) this.#process.cancel();
    }, INTERRUPT_MS).unref();
  }

  #fail(current: Current, reason: string): void {
    this.#end(current, { type: 'error', message: this.#dialect.loginHint(reason) });
  }

  #end(current: Current, end: RunEnd): void {
    if (this.#current !== current) return;
    this.#current = null;
    const { usage } = end;
    const isSpoilt = end.type === 'error' && end.isRefused === true;
    if (isSpoilt && this.#sessionRef !== null) {
      // The session keeps what the vendor has refused, so every later turn would fail too.
      current.events.push({ type: 'session', sessionRef: endedSessionRef(this.#sessionRef) });
    }
    current.events.push(current.cancelled ? abortedEnd(usage && { usage }) : end);
    current.events.close();
    this.#onTurnEnd?.();
    // The process keeps the login that it was started with, so every later turn would be refused too.
    const isLoginRefused = end.type === 'error' && this.#dialect.loginHint(end.message) !== end.message;
    if (isLoginRefused || isSpoilt) void this.close();
  }
}
