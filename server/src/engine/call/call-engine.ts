/**
 * The agent's side of a voice call.
 *
 * A call takes the chat's queue, runs its turns one after another and releases the queue after hang-up, so nothing
 * else uses the session meanwhile. One warm process serves the whole call. If there is none or it fails, each turn
 * starts its own process. The turn of the person's last order may go on after hang-up, and keeps process and queue.
 */

import { randomUUID } from 'node:crypto';
import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { deferred } from '#base/async/deferred.ts';
import { withTimeout } from '#base/async/with-timeout.ts';
import { HttpError } from '#base/http-error.ts';
import { now } from '#db/store/core.ts';
import type { Engine } from '../index.ts';
import type { CallEngine, CallTurn } from '../types.ts';
import { closeWarm } from '../warm/warm-close.ts';
import { type CallProcess, callTurnProcess, startCallProcess } from './call-process.ts';

/** How long the queue waits after hang-up, first for the running turn to end and then again after cancelling it. */
const LEAVE_MS = 5000;

export function callEngine(engine: Engine, chatId: string): CallEngine {
  const chat = engine.store.chat(chatId);
  if (!chat?.agentId || !engine.store.agent(chat.agentId)) throw new HttpError(404, 'Chat nicht gefunden');
  return new Call(engine, chat, chat.agentId);
}

class Call implements CallEngine {
  readonly ready: Promise<boolean>;
  readonly #engine: Engine;
  readonly #chat: Chat;
  readonly #agentId: string;
  /** Resolves with the call's process once the chat is free, or with null if each turn starts its own process. */
  readonly #process = deferred<CallProcess | null>();
  readonly #hungUp = deferred<void>();
  #inUse = false;
  #ended = false;
  #lastTurnGoesOn = false;
  /** Resolves when the turn that was queued last has ended. */
  #turns: Promise<void> = Promise.resolve();
  #cancelCurrent: (() => void) | null = null;

  constructor(engine: Engine, chat: Chat, agentId: string) {
    this.#engine = engine;
    this.#chat = chat;
    this.#agentId = agentId;
    this.ready = this.#process.promise.then((callProcess) => callProcess !== null);
    // The last words of the previous call come first. They are still being recognised.
    const lastWords = engine.lastWords.get(chat.id);
    const enqueue = () => engine.enqueue(chat.id, () => this.#hold());
    if (lastWords) void lastWords.then(enqueue);
    else enqueue();
  }

  inUse(): boolean {
    return this.#inUse;
  }

  end({ lastTurnGoesOn = false } = {}): void {
    this.#ended = true;
    this.#lastTurnGoesOn = lastTurnGoesOn;
    this.#hungUp.resolve();
  }

  /**
   * Queues a turn behind the call's earlier ones. A cancelled turn also has to end before the next one starts. `prompt`
   * is called when the turn starts.
   */
  turn(prompt: () => string, turn: CallTurn): { cancel(): void } {
    turn.startedAt ??= now();
    turn.utteranceId ??= randomUUID();
    const stop = new AbortController();
    const cancel = () => {
      turn.cancelled = true;
      stop.abort();
    };
    this.#turns = this.#turns.then(async () => {
      this.#cancelCurrent = cancel;
      try {
        await this.#run(prompt, turn, stop);
      } catch (error) {
        console.error('[norvd] Anruf-Turn', error);
        turn.onObstacle(`Fehler: ${errorText(error)}`);
      } finally {
        this.#cancelCurrent = null;
      }
    });
    // Keep the chain resolved, so that the next turn runs even if this one failed.
    this.#turns = this.#turns.catch((error) => console.error('[norvd] Anruf-Turn', error));
    return { cancel };
  }

  /** The job that occupies the chat's queue during the call. It must always end, or the chat never answers again. */
  async #hold(): Promise<void> {
    this.#inUse = true;
    let callProcess: CallProcess | null = null;
    try {
      callProcess = await this.#open();
    } catch (error) {
      console.error('[norvd] Anruf: warmer Start fehlgeschlagen', error);
    }
    this.#process.resolve(callProcess);
    await this.#hungUp.promise;
    try {
      if (this.#lastTurnGoesOn) await this.#turns;
      await withTimeout(LEAVE_MS, Promise.all([this.#turns, callProcess?.session.close()]));
      // A turn with a process of its own must not still be using the session when the chat's next turn starts.
      this.#cancelCurrent?.();
      await withTimeout(LEAVE_MS, this.#turns);
    } finally {
      // A turn may have renewed the process since its session was closed above.
      void callProcess?.session.close();
      callProcess?.release();
    }
  }

  async #open(): Promise<CallProcess | null> {
    // The call continues the session that the chat's warm process owns.
    await closeWarm(this.#engine, this.#chat.id);
    const agent = this.#agentNow();
    return this.#ended || !agent ? null : startCallProcess(this.#engine, agent, this.#chat);
  }

  async #run(prompt: () => string, turn: CallTurn, stop: AbortController): Promise<void> {
    const callProcess = await this.#process.promise;
    // After hang-up, the chat's queue serves other jobs, so no turn of the call may start.
    if (turn.cancelled || this.#ended) {
      turn.onEnd({ text: '', end: null });
      return;
    }
    await this.#engine.runAgent(this.#chat, prompt(), {
      call: turn,
      stop,
      ...(callProcess && { ownProcess: (begun) => callTurnProcess(this.#engine, callProcess, turn, begun) }),
    });
  }

  /** The agent with the harness that is in effect now; null if the agent was archived. */
  #agentNow(): Agent | null {
    const { store } = this.#engine;
    const agent = store.archived(this.#agentId) ? null : store.agent(this.#agentId);
    return agent && this.#engine.chatAgent(agent, this.#chat.id).agent;
  }
}
