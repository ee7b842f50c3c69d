/** How a turn with an answer in the chat ends, and the warnings that its costs can cause. */

import { OWNER_ID } from '@norv/shared/people';
import { ifStorable } from '#db/outage.ts';
import { tx } from '#db/tx.ts';
import { isAborted, type RunEnd } from '#runtime/adapter.ts';
import { crossedWarning } from '#services/budget/settings.ts';
import { shownRunError, warningText } from '#services/budget/texts.ts';
import type { Engine } from '../index.ts';
import { noteCosts } from './costs.ts';

/** What a run is told to have failed of when it ended without a word why. */
export const NO_RESULT = 'Lauf ohne Ergebnis beendet';

/**
 * Closes the run with its costs and gives the answer its last text and state. `text` is what was streamed; `finalText`
 * replaces it in a run that succeeded, also when it is empty.
 */
export function finish(
  engine: Pick<Engine, 'store' | 'cfg' | 'emit' | 'budgetWarning'>,
  runId: string,
  agentId: string | null,
  messageId: string,
  text: string,
  end: RunEnd | null,
  finalText?: string,
): void {
  const { store } = engine;
  const message = closeRun(engine, runId, agentId, end, (status) => {
    if (end?.type === 'done') {
      return store.updateMessage(messageId, { text: finalText ?? (text || end.text), status });
    }
    const shown = status === 'cancelled' ? text : withError(text, shownRunError(end?.message ?? NO_RESULT));
    return store.updateMessage(messageId, { text: shown, status });
  });

  if (message) engine.emit({ type: 'message.updated', message });
  if (end?.usage) engine.emit({ type: 'costs.updated', costs: store.costs(null) });
  const chat = message && store.chat(message.chatId);
  if (chat) engine.emit({ type: 'chat.updated', chat });
}

/**
 * Ends a run. Its costs, its state and what `write` adds stand together or not at all: wherever the daemon is stopped,
 * no answer is paid for and then taken for a half one. A run that failed or was stopped counts as well, or the next one
 * would get the whole remainder again.
 */
export function closeRun<T>(
  engine: Pick<Engine, 'store' | 'cfg' | 'budgetWarning'>,
  runId: string,
  agentId: string | null,
  end: RunEnd | null,
  write: (status: 'done' | 'cancelled' | 'error') => T,
): T {
  const { store } = engine;
  const written = tx(store.db, () => {
    if (end?.usage)
      noteCosts(engine, runId, agentId, { usage: end.usage, sessionRef: end.sessionRef ?? null });
    if (end?.type === 'done') {
      store.endRun(runId, 'done', { sessionRef: end.sessionRef });
      return write('done');
    }
    const status = end && isAborted(end) ? 'cancelled' : 'error';
    store.endRun(runId, status, { error: end?.message ?? NO_RESULT });
    return write(status);
  });
  // The next booking finds the same level crossed.
  if (end?.usage) ifStorable(() => engine.budgetWarning());
  return written;
}

function withError(text: string, error: string): string {
  return text ? `${text}\n\n_Fehler: ${error}_` : `Fehler: ${error}`;
}

/** Only the owner is told: what everybody spent together is nobody else's business. */
export function budgetWarning(engine: Pick<Engine, 'store' | 'emitMessage' | 'push'>): void {
  const { store } = engine;
  // The level counts as reported from here on: the line must not get lost where the daemon is stopped.
  const message = tx(store.db, () => {
    const warning = crossedWarning(store);
    const chat = warning && store.norvChat(null, OWNER_ID);
    if (!chat) return null;
    store.audit('norv', 'budget.warned', null, warning);
    return store.addMessage({ chatId: chat.id, author: 'system', text: warningText(warning) });
  });
  if (!message) return;
  engine.emitMessage(message, true);
  engine.push?.notice(message);
}
