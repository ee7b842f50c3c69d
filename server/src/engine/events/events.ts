/**
 * Events: the bus (this file), numbering and replay (`buffer.ts`), and who may see what (`filter.ts`).
 *
 * `emit` drops updates about archived agents and deleted chats, publishes the event on `event`, numbers it and
 * publishes it on `numbered`. Listeners run synchronously in subscription order, and one that throws affects neither
 * the others nor the caller. The bus is unfiltered: pass each event through `eventFor` before sending it to a person.
 */

import type { Numbered, ServerEvent } from '@norv/shared/events';
import type { Engine } from '../index.ts';

/** The bus's channels: `event` has each event as it is emitted, `numbered` the same event with its number. */
export interface Channels {
  event: ServerEvent;
  numbered: Numbered;
}

type Listener<C extends keyof Channels> = (message: Channels[C]) => void;

const LISTENERS_MAX = 100;

/** Delivers events synchronously to the listeners in this process, in the order of their subscription. */
export class Bus {
  /** The arrays are replaced and never modified, so listeners can subscribe and unsubscribe during a delivery. */
  readonly #listeners: { [C in keyof Channels]: readonly Listener<C>[] } = { event: [], numbered: [] };

  /** Adds a listener. Returns the function that removes it. */
  on<C extends keyof Channels>(channel: C, listener: Listener<C>): () => void {
    const listeners: { [K in C]: readonly Listener<K>[] } = this.#listeners;
    listeners[channel] = [...listeners[channel], listener];
    if (listeners[channel].length === LISTENERS_MAX + 1) {
      console.warn(
        `[norvd] Mehr als ${LISTENERS_MAX} Zuhörer auf „${channel}“ — meldet sich jemand nicht ab?`,
      );
    }
    return () => {
      listeners[channel] = listeners[channel].filter((other) => other !== listener);
    };
  }

  /** Calls each listener. An error of one listener is logged and does not affect the others or the caller. */
  publish<C extends keyof Channels>(channel: C, message: Channels[C]): void {
    const listeners: { [K in C]: readonly Listener<K>[] } = this.#listeners;
    for (const listener of listeners[channel]) {
      try {
        listener(message);
      } catch (error) {
        console.error(`[norvd] Zuhörer auf „${channel}“ gescheitert`, error);
      }
    }
  }
}

/** Runs for every streamed word, so check the event's type before any query or serialisation. */
export function emit(
  engine: Pick<Engine, 'store' | 'bus' | 'events' | 'externalBudget' | 'hostFolders'>,
  event: ServerEvent,
): void {
  if (isAboutRemoved(engine, event)) return;
  engine.bus.publish('event', event);
  engine.bus.publish('numbered', engine.events.record(event));
  if (event.type === 'budgets.updated') engine.externalBudget.changed();
  if (event.type === 'nodes.updated') engine.hostFolders.macNodeChanged();
}

/** Whether the event would bring an archived agent or a deleted chat back to the clients. Late runs still emit them. */
function isAboutRemoved({ store }: Pick<Engine, 'store'>, event: ServerEvent): boolean {
  if (event.type === 'agent.updated') return store.archived(event.agent.id) !== null;
  if (event.type !== 'chat.updated') return false;
  const { id, agentId } = event.chat;
  return store.chatDeleted(id) || (agentId !== null && store.archived(agentId) !== null);
}
