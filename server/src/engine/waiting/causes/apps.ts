/*
 * Turns queued entries about an app request into turns and words the German notices for them. An
 * entry's `text` picks the path: null wakes the agent with an `app` reason, while any other value
 * continues in the chat as that text and must also get past `toolsObstacle`.
 */
import { ofAgent } from '@norv/shared/text';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import type { Engine } from '../../index.ts';
import { agentObstacle, isPlaceGone, toolsObstacle } from '../obstacles.ts';
import type { CauseActions } from '../rules.ts';
import { continueInChat } from '../start.ts';
import { cutOffText } from '../texts.ts';

export const app: CauseActions = {
  obstacle: (engine, entry) =>
    agentObstacle(engine, entry) ?? (entry.text === null ? null : toolsObstacle(engine, entry)),

  isGone: isPlaceGone,

  start(engine, { agentId, chatId, ref: messageId, text }, start) {
    if (text === null) {
      const reason = { kind: 'app', messageId } as const;
      engine.wake(agentId ?? '', reason, {
        ...start,
        // Runs when the turn begins. If `start.take()` yields no entries by then, null tells the
        // engine that there is nothing left to do.
        take: () => (start.take().length > 0 ? reason : null),
      });
      return;
    }
    // An agent with tools in its chat goes on there, and not in a task.
    continueInChat(engine, chatId, start, () => ({ text }));
  },

  waiting(engine, [entry], reason) {
    const agent = engine.store.agent(entry?.agentId ?? '');
    return `„${serviceOf(engine, entry)}“ ist freigeschaltet. Die Antwort ${ofAgent(agent?.name ?? '')} wartet — ${reason}`;
  },

  over(engine, [entry], why) {
    const service = serviceOf(engine, entry);
    switch (why.kind) {
      case 'old':
        return `Die Arbeit mit „${service}“ hat eine Woche lang nicht begonnen. Soll sie noch weitergehen, schreib es noch einmal.`;
      case 'stopped':
        return null;
      default:
        return cutOffText(`Die Arbeit mit „${service}“ wurde`, why);
    }
  },
};

/**
 * Falls back to „App“ if the entry, its message or the card is absent, or if the card is of
 * another type, so the notices always have a name to show.
 */
function serviceOf({ store }: Engine, entry: WaitingTurn | undefined): string {
  const card = store.message(entry?.ref ?? '')?.card;
  return card?.type === 'app-request' ? card.service : 'App';
}
