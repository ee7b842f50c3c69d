/** How a turn with an answer in the chat ends, and the warnings that its costs can cause. */

import { OWNER_ID } from '@norv/shared/people';
import { crossedWarning } from '../budget-settings.ts';
import { shownRunError, warningText } from '../budget-texts.ts';
import { tx } from '../db/tx.ts';
import { isAborted, type RunEnd } from '../runtime/adapter.ts';
import type { Engine } from './index.ts';

/** What a run is told to have failed of when it ended without a word why. */
export const NO_RESULT = 'Lauf ohne Ergebnis beendet';

/**
 * Books the costs, closes the run and gives the answer its last text and state. `text` is what was streamed;
 * `finalText` replaces it in a run that succeeded, also when it is empty.
 */
export function finish(
  engine: Pick<Engine, 'store' | 'emit' | 'bookCosts' | 'bookFailed'>,
  runId: string,
  agentId: string | null,
  messageId: string,
  text: string,
  end: RunEnd | null,
  finalText?: string,
): void {
  const { store } = engine;
  const done = end?.type === 'done';
  if (done) engine.bookCosts(runId, agentId, end);
  else engine.bookFailed(runId, agentId, end);

  // Run and answer end together, or a restart would find one of them still at work.
  const message = tx(store.db, () => {
    if (done) {
      store.endRun(runId, 'done', { sessionRef: end.sessionRef });
      return store.updateMessage(messageId, { text: finalText ?? (text || end.text), status: 'done' });
    }
    const status = end && isAborted(end) ? 'cancelled' : 'error';
    const error = end?.message ?? NO_RESULT;
    store.endRun(runId, status, { error });
    return store.updateMessage(messageId, {
      text: status === 'cancelled' ? text : withError(text, shownRunError(error)),
      status,
    });
  });

  if (message) engine.emit({ type: 'message.updated', message });
  if (done) engine.emit({ type: 'costs.updated', costs: store.costs(null) });
  const chat = message && store.chat(message.chatId);
  if (chat) engine.emit({ type: 'chat.updated', chat });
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
