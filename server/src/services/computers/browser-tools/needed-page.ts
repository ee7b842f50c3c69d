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

/** The last use of a browser tab by a job, which is a task or a chat. If several have used a tab, the latest has it. */
export interface BrowserUse {
  /** The computer key. */
  key: string;
  /** Null if a person has opened the page without being asked to. */
  job: string | null;
  /** Null if a person has returned the page to the job, which has not used it since. */
  runId: string | null;
  at: number;
  /** The tab's id; undefined until the next call shows which one is in front. */
  tab?: string;
  /** Whether a person has had the screen since, and may have gone on in the tab. */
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
 * Returns a function that tells who needs the open tab of a use, so that others leave it alone: the job that has it, or only
 * a person who may have filled in something there. An agent may go on in a person's tab. No computer stays awake for one, or
 * for the tab of a chat whose turn has ended.
 */
export function whoNeedsTab(
  engine: Pick<Engine, 'browserUses' | 'now' | 'store' | 'workKey'>,
  key: string,
): (use: BrowserUse) => 'job' | 'person' | null {
  const since = engine.now().getTime() - AWAKE_MS;
  const jobs = jobsWithPage(engine, key);
  return ({ job, at, wasWithPerson }) => {
    if (jobs.includes(job)) return 'job';
    if (at <= since) return null;
    // A chat has no end: the next message may send the form that the agent has shown.
    if (job !== null && engine.store.chat(job)) return 'job';
    return wasWithPerson ? 'person' : null;
  };
}

/** Whether a job works or waits, has not looked at a page since its return, or has yet to read a person's decision. */
function goesOn({ store }: Pick<Engine, 'store'>, { job, runId }: BrowserUse): boolean {
  const task = job === null ? null : store.task(job);
  if (task && task.status !== 'blocked') return isUnfinished(task);
  if (runId === null) return job !== null;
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

/** Browser tools that only read the open page. */
const LOOKS: readonly string[] = [
  'browser_snapshot',
  'browser_take_screenshot',
  'browser_wait_for',
  'browser_console_messages',
  'browser_network_requests',
];

/** Whether a call of the browser's tool server only reads the open page. */
export function isLook(tool: string): boolean {
  return LOOKS.includes(tool.slice(BROWSER_PREFIX.length));
}
