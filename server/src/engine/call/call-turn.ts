/** One utterance of a call: what it was, and how its run ends. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { RunEnd } from '#runtime/adapter.ts';
import { emitCosts } from '#services/announce.ts';
import type { CallUtterance } from '#services/tasks/types.ts';
import type { Engine } from '../index.ts';
import { closeRun } from '../turn/turn-end.ts';
import type { CallTurn, Recall } from '../types.ts';

/** How long a turn of a call waits for the memory: a silence on the line is worse than a missing memory. */
const CALL_RECALL_WAIT_MS = 300;

/** Under the same key when the turn is repeated, so that its words are passed on only once. */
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

/** The call itself writes one message with everything that was said, when somebody hangs up. */
export function finishCallTurn(
  engine: Pick<Engine, 'store' | 'cfg' | 'emit' | 'budgetWarning'>,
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

/** A late search goes on, so that the next turn finds its answer at once. */
export async function recallInCall(search: Promise<Recall | null>): Promise<Recall | null> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<null>((resolve) => {
    timer = setTimeout(() => {
      console.log(
        `[norvd] Anruf: Erinnerung nach ${CALL_RECALL_WAIT_MS} ms noch nicht da — Turn startet ohne`,
      );
      resolve(null);
    }, CALL_RECALL_WAIT_MS);
  });
  try {
    return await Promise.race([search, late]);
  } finally {
    clearTimeout(timer);
  }
}
