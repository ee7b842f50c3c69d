/** Closes runs, finalises their messages and posts budget warnings. */

import { parseJson, textsOf } from '@norv/shared/json';
import { plainMentions } from '@norv/shared/messages/mentions';
import type { Chat } from '@norv/shared/records/chat';
import { OWNER_ID } from '@norv/shared/team/people';
import { singleLine, truncate } from '@norv/shared/text';
import { untilText } from '#base/time/berlin-time.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { CUT_OFF_KEY } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';
import { type NotPromise, tx } from '#db/tx.ts';
import { type HarnessLimitSignal, isAborted, type RunEnd, type RunError } from '#runtime/adapter.ts';
import { emitCosts, tellPeople } from '#services/announce.ts';
import { crossedWarning } from '#services/budget/settings.ts';
import { COSTLY_ANSWER_STOP, readableError, shownRunError, warningText } from '#services/budget/texts.ts';
import { bringBack } from '#services/news-place.ts';
import type { Engine } from '../index.ts';
import { noteCosts } from './costs.ts';

/** The error text for a run that ended without a final event. */
export const NO_RESULT = 'Lauf ohne Ergebnis beendet';

const QUOTE_MAX = 1000;
const CUT_OFF =
  'Antwort abgebrochen, weil norvd neu gestartet wurde. Wenn dir etwas fehlt, frag noch einmal.';

/**
 * Closes the run, books its costs and stores the answer's final text and status. `text` is the streamed text. If
 * the run succeeded, the text of its final event is preferred, and `finalText` replaces both, even when empty.
 * `alsoStore` is part of the same transaction.
 */
export function finishAnswer(
  engine: Pick<Engine, 'store' | 'daemonOptions' | 'emit' | 'budgetWarning' | 'emitMessage' | 'push'>,
  runId: string,
  agentId: string | null,
  messageId: string,
  text: string,
  end: RunEnd | null,
  finalText?: string,
  alsoStore?: () => void,
): void {
  const { store } = engine;
  const message = closeRun(engine, runId, agentId, end, (status) => {
    alsoStore?.();
    const answer = store.updateMessage(messageId, { text: shownText(store, text, end, finalText), status });
    // The lists hide archived conversations, where nobody would see the new answer.
    const chat = answer?.text && status !== 'cancelled' ? store.chat(answer.chatId) : null;
    if (chat) bringBack(store, chat);
    if (chat && answer) quoteIfHidden(engine, chat, answer.text);
    return answer;
  });

  if (message) engine.emit({ type: 'message.updated', message });
  const chat = message && store.chat(message.chatId);
  if (end?.usage) emitCosts(engine, chat?.projectId);
  if (chat) engine.emit({ type: 'chat.updated', chat });
}

/** Quotes an answer in the agent's main chat if its project was archived after the request, which hides this chat. */
function quoteIfHidden(
  engine: Pick<Engine, 'store' | 'emitMessage' | 'push'>,
  { id, type, agentId, projectId }: Chat,
  text: string,
): void {
  const { store } = engine;
  const [request] = store.humanMessages(id, 1, null);
  if (type !== 'direct' || !projectId || !store.projectArchived(projectId, request?.created)) return;
  const words = truncate(singleLine(plainMentions(text)), QUOTE_MAX);
  const name = store.agent(agentId ?? '')?.name;
  tellPeople(engine, id, `${name} hat noch geantwortet: „${words}“`, { isAnswer: true });
}

function shownText(store: Store, text: string, end: RunEnd | null, finalText?: string): string {
  if (end?.type === 'done') return finalText ?? (end.text || text);
  if (end && isAborted(end)) return text;
  return withError(store, text, end ?? { message: NO_RESULT });
}

/**
 * One transaction, so that a crash cannot leave a paid answer marked as incomplete. Failed and cancelled runs are
 * booked too; otherwise their costs would not count against the limit.
 */
export function closeRun<T extends NotPromise>(
  engine: Pick<Engine, 'store' | 'daemonOptions' | 'budgetWarning' | 'emitMessage' | 'push'>,
  runId: string,
  agentId: string | null,
  end: RunEnd | null,
  write: (status: 'done' | 'cancelled' | 'error') => T,
): T {
  const { store } = engine;
  const result = tx(store.db, () => {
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
  // The warning can be skipped during a storage outage: the next booking detects the same level again.
  if (end?.usage) skipDuringOutage(() => engine.budgetWarning());
  return result;
}

function withError(
  store: Store,
  text: string,
  { message, fault, limit, isUnreachable }: Pick<RunError, 'message' | 'fault' | 'limit' | 'isUnreachable'>,
): string {
  // Other errors keep the harness's words, because only these say what has to be changed.
  const errorText = isUnreachable ? readableError(store, message, true) : shownRunError(store, message);
  const shown = limit ? quotaText(limit) : errorText;
  const error = fault || shown === COSTLY_ANSWER_STOP ? shown : `Fehler: ${shown}`;
  return text ? `${text}\n\n_${error}_` : error;
}

/** The harness's own message is English, and doesn't say when the quota is back. */
function quotaText({ resetAt }: HarnessLimitSignal): string {
  return `Das Kontingent des Modells ist aufgebraucht${resetAt === null ? '' : ` bis ${untilText(resetAt, Date.now())}`}`;
}

/**
 * Notifies phones of the answers that the last restart has cut off: their people may wait for them elsewhere. Answers
 * in rounds are silent, and where something waits for an agent, another answer follows. Call at start-up, before
 * waiting work is resumed.
 */
export function ringForCutOff({ store, push }: Pick<Engine, 'store' | 'push'>): void {
  for (const id of textsOf(parseJson(store.readSetting(CUT_OFF_KEY)?.value))) {
    const answer = store.message(id);
    if (!answer?.cutByRestart || store.isRound(answer.chatId)) continue;
    if (store.waitingTurns({ chatId: answer.chatId }).length > 0) continue;
    push?.notice({ ...answer, text: CUT_OFF });
  }
}

/** Posts a warning if spending has crossed a new level. Only the owner gets it, since the total is private. */
export function budgetWarning(engine: Pick<Engine, 'store' | 'emitMessage' | 'push'>): void {
  const { store } = engine;
  // `crossedWarning` marks the level as reported, so the message must be stored in the same transaction.
  store.transaction(() => {
    const warning = crossedWarning(store);
    const chat = warning && store.norvChat(null, OWNER_ID);
    if (!chat) return;
    store.audit('norv', 'budget.warned', null, warning);
    tellPeople(engine, chat.id, warningText(warning));
  });
}
