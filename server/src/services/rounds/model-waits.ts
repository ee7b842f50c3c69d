/** Work rounds that rest because the model could not be reached. Their leads try again. */

import { retryPauseMs } from '#base/retry-pauses.ts';
import { revive } from './pass/controls.ts';
import type { RoundsEngine } from './types.ts';
import { driveReason, leadOf } from './work.ts';

/** Continues the rounds whose pause is over. Call it each minute. */
export function resumeWaitingForModel(engine: RoundsEngine): void {
  const { groups, now, store } = engine;
  const { live, withoutModel } = groups.passes;
  for (const [chatId, { cycleId, flags, failures, since }] of withoutModel) {
    if (live.has(chatId)) continue;
    const last = store.lastCycle(chatId);
    const isResting = last?.id === cycleId && last.status === 'idle' && last.waitsForTasks;
    const lead = isResting && groups.workMode(chatId) && !store.chatDeleted(chatId) && leadOf(engine, chatId);
    if (!lead) {
      withoutModel.delete(chatId);
    } else if (now().getTime() - since >= retryPauseMs(failures)) {
      const reason = `Das Modell war eine Weile nicht erreichbar. ${driveReason(engine, chatId)}`;
      const turn = { agentId: lead.agentId, reason, threadId: null, messageIds: [], drive: true, flags };
      revive(engine, chatId, cycleId, { flags, queue: [turn] }, false);
    }
  }
}
