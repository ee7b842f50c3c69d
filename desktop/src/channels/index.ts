/**
 * The channels between pages and the main process. `table.ts` defines who may use each one, and the guards check that
 * before a handler runs. All channels exist from the start. Before its handler is added, and for senders that the
 * guard refuses, a channel answers with the default value from the table.
 */
import type { ChannelHost, Page, Sender } from '../platform/index.ts';
import { type GuardState, isAllowed, localRefusal } from './guards.ts';
import {
  MESSAGES,
  type MessageChannel,
  type PushValues,
  REQUESTS,
  type RequestAnswers,
  SYNCHRONOUS,
  type SynchronousAnswers,
} from './table.ts';

/** Arguments come from a page, so a handler checks them before it uses them. */
type Handler<Answer> = (sender: Sender, ...args: unknown[]) => Answer;
type RequestHandler<Answer> = Handler<
  [Answer] extends [undefined] ? Promise<void> | void : Promise<Answer> | Answer
>;

export class Channels {
  readonly #handlers = new Map<string, Handler<unknown>>();
  readonly #state: () => GuardState;

  /** Call this before the first window exists. */
  constructor(host: ChannelHost, state: () => GuardState) {
    this.#state = state;
    for (const [name, row] of Object.entries(REQUESTS))
      host.onRequest(name, async (sender, args) => {
        if (row.guard === 'local') {
          const available = sender && this.#handlers.has(name);
          const refusal = available ? localRefusal(sender, state()) : 'Nicht verfügbar';
          if (refusal) throw new Error(refusal);
        }
        return this.#answer(name, row, sender, args);
      });
    for (const [name, row] of Object.entries(SYNCHRONOUS))
      host.onSynchronous(name, (sender, args) => this.#answer(name, row, sender, args));
    for (const [name, guard] of Object.entries(MESSAGES))
      host.onMessage(name, (sender, args) => void this.#answer(name, { guard, refused: null }, sender, args));
  }

  /**
   * Adds the handler of a request. Its errors are shown on the page, so their messages are German sentences for the
   * person.
   */
  handle<Name extends keyof RequestAnswers>(name: Name, handler: RequestHandler<RequestAnswers[Name]>): void {
    this.#handlers.set(name, handler);
  }

  handleSynchronous<Name extends keyof SynchronousAnswers>(
    name: Name,
    handler: Handler<SynchronousAnswers[Name]>,
  ): void {
    this.#handlers.set(name, handler);
  }

  handleMessage(name: MessageChannel, handler: Handler<void>): void {
    this.#handlers.set(name, handler);
  }

  #answer(
    name: string,
    row: { guard: Parameters<typeof isAllowed>[0]; refused: unknown },
    sender: Sender | null,
    args: unknown[],
  ): unknown {
    const handler = this.#handlers.get(name);
    if (!handler || !sender || !isAllowed(row.guard, sender, this.#state())) return row.refused;
    return handler(sender, ...args);
  }
}

/** Sends to a page, if it still exists. */
export function push<Name extends keyof PushValues>(
  page: Page | null,
  name: Name,
  value: PushValues[Name],
): void {
  if (page && !page.isDestroyed()) page.send(name, value);
}
