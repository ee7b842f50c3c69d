/** Helpers for one turn of a call: its utterance, its memory search and the end of its run. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { withTimeout } from '#base/async/with-timeout.ts';
import type { RunEnd } from '#runtime/adapter.ts';
import { emitCosts } from '#services/announce.ts';
import type { CallUtterance } from '#services/tasks/types.ts';
import type { Engine } from '../index.ts';
import { closeRun } from '../turn/turn-end.ts';
import type { CallTurn, Recall } from '../types.ts';

/** How long a turn of a call waits for the memory search. A pause in the call is worse than a missing memory. */
const CALL_RECALL_WAIT_MS = 300;

/** Describes the turn's utterance. A retry gets the same key, so that the words are passed on to a task only once. */
export function callUtterance(turn: CallTurn, runId: string): CallUtterance {
  const { utteranceId, searchText, startedAt, quickCall, typed } = turn;
  return {
    key: utteranceId ?? `run:${runId}`,
    runId,
    question: searchText,
    startedAt: startedAt ?? new Date().toISOString(),
    quickCall,
    typed,
  };
}

/** Closes the run of a call's turn without posting a message. The call posts one message at hang-up. */
export function finishCallTurn(
  engine: Pick<Engine, 'store' | 'daemonOptions' | 'emit' | 'budgetWarning' | 'emitMessage' | 'push'>,
  runId: string,
  agent: Agent,
  chat: Chat,
  end: RunEnd | null,
): void {
  const { store } = engine;
  closeRun(engine, runId, agent.id, end, () => {});
  if (end?.usage) emitCosts(engine, chat.projectId);
  const updated = store.chat(chat.id);
  if (updated) engine.emit({ type: 'chat.updated', chat: updated });
}

/** Waits briefly for the memory search. A slow search continues, so that the next turn finds its result at once. */
export async function recallInCall(search: Promise<Recall | null>): Promise<Recall | null> {
  const recall = await withTimeout(CALL_RECALL_WAIT_MS, search);
  if (recall !== undefined) return recall;
  console.log(`[norvd] Anruf: Erinnerung nach ${CALL_RECALL_WAIT_MS} ms noch nicht da — Turn startet ohne`);
  return null;
}
