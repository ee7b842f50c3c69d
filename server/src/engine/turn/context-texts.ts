/** What an agent reads about its tasks before a chat turn, and how a promise sounds. */

import type { CardOf } from '@norv/shared/records/cards';
import type { Task } from '@norv/shared/records/task';
import { truncate } from '@norv/shared/text';
import { inertLine, inertText } from '#prompts/result-block.ts';
import { lines } from '#prompts/text.ts';
import { oneLine } from '#services/text.ts';

const RESULT_MAX = 1500;

/** The task's newest result card. */
type ResultOf = (task: Task) => Pick<CardOf<'result'>, 'content' | 'files'> | null;

/**
 * The block `<news>`: tasks that ended since the agent last answered. Of a withheld one only the state is told,
 * since its result may hold what others wrote. Empty without tasks.
 */
export function newsText(
  tasks: readonly Task[],
  result: ResultOf,
  withheld: (taskId: string) => boolean = () => false,
): string {
  if (!tasks.length) return '';
  const entries = tasks.map((task) =>
    withheld(task.id) ? withheldEntry(task) : newsEntry(task, result(task)),
  );
  return lines('<news>', 'Seit deiner letzten Antwort im Chat:', ...entries, '</news>');
}

function withheldEntry(task: Task): string {
  return `- Ein Auftrag von außen, aus einem Anruf oder ein Teilauftrag (${task.id}) ist ${statusWord(task)}. Sein Ergebnis steht in der Ergebniskarte im Chat — hier nicht, weil es Fremdes enthalten kann.`;
}

function newsEntry(task: Task, result: ReturnType<ResultOf>): string {
  const hint = task.hint ? ` Hinweis: ${inertLine(task.hint)}` : '';
  return lines(
    `- Auftrag „${inertLine(task.title)}“ (${task.id}) ist ${statusWord(task)}.${hint}`,
    result && `  Ergebnis: ${truncate(inertText(result.content).replace(/[\s\u0085]+/g, ' '), RESULT_MAX)}`,
    result && result.files.length > 0 && `  Dateien: ${paths(task, result)}`,
  );
}

function statusWord({ status }: Task): string {
  if (status === 'done') return 'fertig';
  return status === 'blocked' ? 'blockiert' : 'abgebrochen';
}

/** The block `<recently_done>`: results that the agent can show again. Empty without tasks. */
export function lastDoneText(tasks: readonly Task[], result: ResultOf): string {
  if (!tasks.length) return '';
  const entries = tasks.map((task) => {
    const card = result(task);
    const files = card?.files.length ? ` · Dateien: ${paths(task, card)}` : '';
    return `- „${inertLine(task.title)}“ (${task.id})${files}`;
  });
  return lines('<recently_done>', ...entries, '</recently_done>');
}

/** As the agent's tools take them. */
function paths({ id }: Task, { files }: Pick<CardOf<'result'>, 'files'>): string {
  return files.map(({ path }) => `${id}/${oneLine(path)}`).join(', ');
}

/** A text that sounds like a promise for later. Both words of a form stand in one sentence. */
export const PROMISE_RE = new RegExp(
  [
    '\\b(?:stelle?|packe?|lege?)\\b[^.!?]{0,60}\\b(?:rein|hin|ab)\\b',
    '\\bschicke?\\b[^.!?]{0,60}\\b(?:sobald|wenn|nachher|später)\\b',
    '\\berinner(?:e|n)?\\b[^.!?]{0,20}\\b(?:dich|dran)\\b',
  ].join('|'),
  'i',
);
