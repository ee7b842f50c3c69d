/** The check of a task's first result, before the person gets it. */

import { listOf } from '@norv/shared/json';
import type { Task, TaskCheck } from '@norv/shared/records/task';
import { singleLine } from '@norv/shared/text';
import { fenced, WHOLE_RESULT_MAX } from '#prompts/result-block.ts';
import { lines, sections } from '#prompts/text.ts';
import { historyLines } from '#services/approval/later-words.ts';
import { toldInTask } from '#services/tasks/prompts.ts';
import { readOutside } from '#services/tasks/words.ts';
import { clean, modelJob } from '../model-job.ts';
import { shorten } from '../text.ts';
import type { LearningEngine } from '../types.ts';
import { CHECK_SCHEMA, CHECK_SYSTEM, LEARNING_BUDGET_USD } from './prompts.ts';

export type CheckOutcome =
  | { result: 'passed' | 'revised' | 'skipped' }
  /** `note` is for the timeline, `message` for the agent, which has to improve the result. */
  | { result: 'returned'; note: string; message: string };

export interface DeliveredResult {
  title: string;
  /** Markdown. */
  content: string;
  files: string[];
}

const ISSUES_MAX = 3;
const ISSUE_MAX = 240;
const FOLLOW_UPS =
  'Nachträge des Nutzers, und was er entschieden hat. Wo sie Titel oder Briefing ändern, gelten sie:';
const FILES_MAX = 20;
const FILE_NAME_MAX = 200;

export async function beforeResult(
  engine: LearningEngine,
  taskId: string,
  delivered: DeliveredResult,
  isShort: boolean,
): Promise<CheckOutcome | null> {
  const { store, missions, learning } = engine;
  const task = store.task(taskId);
  if (!task) return null;
  if (task.check) return afterCheck(engine, taskId, task.check);
  if (!learning.checkOn || isShort) return null;

  const result = missions.stepOfTask(taskId)
    ? null
    : await modelJob(engine, {
        chatId: task.chatId,
        system: CHECK_SYSTEM,
        prompt: store.mask(checkPrompt(engine, task, delivered), store.maskUser({ taskId })),
        schema: CHECK_SCHEMA,
        maxBudgetUsd: LEARNING_BUDGET_USD,
      });
  // Another result of this task may have been checked in the meantime. Only one is returned.
  const check = store.task(taskId)?.check;
  if (check) return afterCheck(engine, taskId, check);
  if (result?.status !== 'answered') {
    store.setTaskCheck(taskId, 'skipped', null);
    return { result: 'skipped' };
  }

  const { verdict } = result.answer;
  const issues = listOf(result.answer.issues)
    .map((issue) => clean(issue, ISSUE_MAX))
    .filter(Boolean)
    .slice(0, ISSUES_MAX);
  if (verdict !== 'fix' || issues.length === 0) {
    store.setTaskCheck(taskId, 'passed', null);
    return { result: 'passed' };
  }
  const note = issues.join(' ');
  store.transaction(() => {
    store.setTaskCheck(taskId, 'returned', note);
    store.audit('norv', 'task.check_returned', taskId, { issues });
  });
  return { result: 'returned', note, message: returnMessage(issues) };
}

/**
 * Decides about a later result of the same task. The one after a returned result is delivered with any content, and
 * further ones are not checked.
 */
function afterCheck(
  { store }: LearningEngine,
  taskId: string,
  { result, note }: TaskCheck,
): CheckOutcome | null {
  if (result !== 'returned') return null;
  store.setTaskCheck(taskId, 'revised', note ?? null);
  return { result: 'revised' };
}

function returnMessage(issues: readonly string[]): string {
  return sections(
    ['Noch nicht abgegeben. Vor der Abgabe ist aufgefallen:', ...issues.map((issue) => `- ${issue}`)].join(
      '\n',
    ),
    'Bessere das nach und ruf report_result dann noch einmal mit dem vollständigen Ergebnis auf. Was sich nicht machen lässt, sag im Ergebnis ehrlich.',
  );
}

function checkPrompt(
  engine: LearningEngine,
  task: Task,
  { title: resultTitle, content, files }: DeliveredResult,
): string {
  const safe = (text: string) => fenced(text, 'result');
  const { title, description } = task;
  // People also correct a task where they talk to others. Its agent has followed these words.
  const followUps = historyLines([
    ...toldInTask(engine, task),
    ...readOutside(engine, task.id, task.created),
  ]);
  const names = files.slice(0, FILES_MAX).map((name) => shorten(name, FILE_NAME_MAX));
  return sections(
    safe(`Auftrag: ${singleLine(title)}`),
    safe(
      description
        ? `Briefing:\n${shorten(description, WHOLE_RESULT_MAX)}`
        : 'Briefing: (keins — nur der Titel)',
    ),
    // The delegator may not know what the person has told the agent.
    task.delegatedBy && safe(engine.ownChatText(task.chatId)),
    followUps.length > 0 && safe(lines(FOLLOW_UPS, ...followUps)),
    `<result title="${safe(singleLine(resultTitle).replaceAll('"', "'"))}">\n${safe(shorten(content, WHOLE_RESULT_MAX)) || '(leer)'}\n</result>`,
    names.length > 0 && safe(`Dateien zum Ergebnis: ${names.join(', ')}`),
  );
}
