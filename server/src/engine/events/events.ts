/**
 * Events: the bus (this file), numbering and replay (`buffer.ts`), and who may see what (`filter.ts`).
 *
 * `emit` drops updates about archived agents and deleted chats, publishes the event on `event`, numbers it and
 * publishes it on `numbered`. Listeners run synchronously in subscription order, and one that throws affects neither
 * the others nor the caller. The bus is unfiltered: pass each event through `eventFor` before sending it to a person.
 */

import type { Numbered, ServerEvent } from '@norv/shared/events';
import type { Engine } from '../index.ts';

/** `event` brings each event as it happens, `numbered` the same one with its number. */
export interface Channels {
  event: ServerEvent;
  numbered: Numbered;
}

type Listener<C extends keyof Channels> = (message: Channels[C]) => void;

const MANY = 100;

/** Carries the events to whoever listens in this process, in the order in which they subscribed. */
export class Bus {
  /** Replaced and never changed, so that a listener may come or go while one of them is being called. */
  readonly #listeners: { [C in keyof Channels]: readonly Listener<C>[] } = { event: [], numbered: [] };

  /** Returns what takes the listener off again. */
  on<C extends keyof Channels>(channel: C, listener: Listener<C>): () => void {
    const listeners: { [K in C]: readonly Listener<K>[] } = this.#listeners;
    listeners[channel] = [...listeners[channel], listener];
    if (listeners[channel].length === MANY + 1) {
      console.warn(`[norvd] Mehr als ${MANY} Zuhörer auf „${channel}“ — meldet sich jemand nicht ab?`);
    }
    return () => {
      listeners[channel] = listeners[channel].filter((other) => other !== listener);
    };
  }

  /** One listener that fails keeps neither the others nor the publisher from going on. */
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

/** Runs for every streamed word: nothing here reads or serialises unless the event's type asks for it. */
export function emit(
  engine: Pick<Engine, 'store' | 'bus' | 'events' | 'externalBudget' | 'hostFolders'>,
  event: ServerEvent,
): void {
  if (isAboutRemoved(engine, event)) return;
  engine.bus.publish('event', event);
  engine.bus.publish('numbered', engine.events.record(event));
  if (event.type === 'budgets.updated') engine.externalBudget.changed();
  if (event.type === 'nodes.updated') engine.hostFolders.nodeChanged();
}

/** A run that ends late still reports its agent and chat. Clients would add an archived or deleted one again. */
function isAboutRemoved({ store }: Pick<Engine, 'store'>, event: ServerEvent): boolean {
  if (event.type === 'agent.updated') return store.archived(event.agent.id) !== null;
  if (event.type !== 'chat.updated') return false;
  const { id, agentId } = event.chat;
  return store.chatDeleted(id) || (agentId !== null && store.archived(agentId) !== null);
}
