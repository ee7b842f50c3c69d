/** The one answer to whether a computer must keep the page that is open in its browser. */

import { isUnfinished } from '@norv/shared/tasks';
import { attempt } from '#db/attempt.ts';
import type { Engine } from '#engine/index.ts';
import { promptsForRun } from '#services/tasks/prompts.ts';
import { isForPage } from './obstacle.ts';

/** How long a computer stays awake for its open page, so that one from the afternoon is still there in the morning. */
const AWAKE_MS = 24 * 3_600_000;

/**
 * Whether the job that used the computer's browser last goes on with its page or has not looked at it since a person has
 * returned it, or a card of the last day asks a person to that page or to approve the agent's next action there.
 */
export function isPageNeeded(
  engine: Pick<Engine, 'browserUses' | 'now' | 'store' | 'workKey'>,
  key: string,
): boolean {
  const { browserUses, store } = engine;
  const since = engine.now().getTime() - AWAKE_MS;
  const last = browserUses.findLast((use) => use.key === key);
  let isNeeded = false;
  attempt('Offene Seite', () => {
    isNeeded =
      (last?.job && last.at > since && (last.runId === null || goesOn(engine, last.job))) ||
      store
        .openCards(null)
        .filter(({ card, created }) => isForPage(card) && Date.parse(created) > since)
        .some(({ agentId, chatId, taskId }) => agentId && engine.workKey(agentId, chatId, taskId) === key);
  });
  return isNeeded;
}

/** Whether a task works or waits, or the agent has yet to read what a person has decided on a card. */
function goesOn({ store }: Pick<Engine, 'store'>, job: string): boolean {
  const task = store.task(job);
  if (!task) return store.waitingTurns({ cause: 'card', chatId: job }).length > 0;
  if (task.status !== 'blocked') return isUnfinished(task);
  // Many blocked tasks are never continued, so their computers may sleep.
  return promptsForRun(store, job, { from: 'norv', text: '' }).length > 0;
}
