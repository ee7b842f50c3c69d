/** The one answer to who still needs a page that is open in a computer's browser. */

import type { Card } from '@norv/shared/records/cards';
import { isUnfinished } from '@norv/shared/tasks';
import { attempt } from '#db/attempt.ts';
import type { Engine } from '#engine/index.ts';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { ANNOUNCE_TOOL } from '#services/tasks/browser-answers.ts';
import { promptsForRun } from '#services/tasks/prompts.ts';

/** How long a computer stays awake for its open pages, so that one from the afternoon is still there in the morning. */
const AWAKE_MS = 24 * 3_600_000;

/** The last use of a computer's browser by a job, which is a task or a chat. */
export interface BrowserUse {
  /** The computer key. */
  key: string;
  job: string | null;
  /** Null if a person has returned the page to the job, which has not used it since. */
  runId: string | null;
  at: number;
  /** The id of the job's tab; undefined until the next call shows which one is in front. */
  tab?: string;
  /** Whether a person has had the screen since, and may have gone on in the tab. Then nobody closes it. */
  wasWithPerson?: boolean;
}

/**
 * The jobs that go on with their page or have not looked at it since a person has returned it, and those with a card of
 * the last day that asks a person to a page or to approve the agent's next action there.
 */
export function jobsWithPage(
  engine: Pick<Engine, 'browserUses' | 'now' | 'store' | 'workKey'>,
  key: string,
): (string | null)[] {
  const { browserUses, store } = engine;
  const since = engine.now().getTime() - AWAKE_MS;
  const jobs: (string | null)[] = [];
  attempt('Offene Seiten', () => {
    for (const use of browserUses) {
      if (use.key === key && use.at > since && goesOn(engine, use)) jobs.push(use.job);
    }
    for (const { agentId, chatId, taskId, card, created } of store.openCards(null)) {
      if (!agentId || !isForPage(card) || Date.parse(created) <= since) continue;
      if (engine.workKey(agentId, chatId, taskId) === key) jobs.push(taskId ?? chatId);
    }
  });
  return jobs;
}

/**
 * The jobs whose open tabs others have to leave alone. A chat has no end: the next message may send the form that the
 * agent has shown. No computer stays awake for that alone.
 */
export function jobsWithTab(
  engine: Pick<Engine, 'browserUses' | 'now' | 'store' | 'workKey'>,
  key: string,
): (string | null)[] {
  const since = engine.now().getTime() - AWAKE_MS;
  const chats = engine.browserUses.filter(
    (use) => use.key === key && use.at > since && use.job !== null && engine.store.chat(use.job),
  );
  return [...jobsWithPage(engine, key), ...chats.map(({ job }) => job)];
}

/** Whether a job works or waits, has not looked at a page since its return, or has yet to read a person's decision. */
function goesOn({ store }: Pick<Engine, 'store'>, { job, runId }: BrowserUse): boolean {
  const task = job === null ? null : store.task(job);
  if (task && task.status !== 'blocked') return isUnfinished(task);
  if (runId === null) return true;
  // Many blocked tasks are never continued, so their computers may sleep.
  if (task) return promptsForRun(store, task.id, { from: 'norv', text: '' }).length > 0;
  if (store.runStatus(runId) === 'running') return true;
  return job !== null && store.waitingTurns({ cause: 'card', chatId: job }).length > 0;
}

/** Whether the card asks a person to the open page, or to approve a step there. */
export function isForPage(card: Card | null | undefined): boolean {
  return card?.type === 'takeover' || isActionOnPage(card);
}

/** Whether the card asks for the approval of a step on the open page, such as an order with its full cart. */
export function isActionOnPage(card: Card | null | undefined): boolean {
  return card?.type === 'approval' && (card.tool === ANNOUNCE_TOOL || needsPage(card.tool));
}

/** Whether a call acts on the page that is open. */
export function needsPage(tool: string): boolean {
  return tool.startsWith(BROWSER_PREFIX) && !tool.endsWith('browser_navigate');
}
