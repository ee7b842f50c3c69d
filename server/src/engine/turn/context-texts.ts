/** The prompt blocks about an agent's finished tasks, and the patterns that detect promises in an answer. */

import type { CardOf } from '@norv/shared/records/cards';
import type { Task } from '@norv/shared/records/task';
import { endOf, ofAgent, theAgent } from '@norv/shared/text';
import type { Store } from '#db/store/index.ts';
import { indentedWhole, inertLine, inertText } from '#prompts/result-block.ts';
import { lines } from '#prompts/text.ts';
import { SEE_LAST_MESSAGE } from '#services/tasks/run/outcome.ts';
import { inertSingleLine } from '#services/text.ts';

/** The task's newest result card. */
type ResultOf = (task: Task) => Pick<CardOf<'result'>, 'content' | 'files'> | null;

/** Describes the work that a task had done before it was cancelled or got stuck. */
type WorkOf = (task: Task) => string;

/** The most characters of an agent's last words in a task. */
const LAST_WORDS_MAX = 1000;

/**
 * A task for a prompt. If its hint only refers people to the last message, such as a question, the hint is what the
 * agent wrote there.
 */
export function withLastWords(store: Store, task: Task): Task {
  const words = task.hint === SEE_LAST_MESSAGE && store.lastWords(task.id);
  return words ? { ...task, hint: endOf(words, LAST_WORDS_MAX) } : task;
}

/**
 * Builds the `<news>` block: the tasks that ended since the agent last answered. A withheld task shows only its
 * status, because its result may contain untrusted text. `changed` has the colleagues' tasks of whose result the agent
 * knows only an old version. A task without a result also shows what it has done, such as mails that went out, because
 * people ask for the rest. Empty if there are no tasks.
 */
export function newsText(
  tasks: readonly Task[],
  result: ResultOf,
  withheld: (taskId: string) => boolean = () => false,
  changed: ReturnType<Store['changedResults']> = [],
  work: WorkOf = () => '',
): string {
  if (tasks.length + changed.length === 0) return '';
  const entries = tasks.map((task) =>
    withheld(task.id) ? withheldEntry(task) : newsEntry(task, result(task), work),
  );
  return lines(
    '<news>',
    'Seit deiner letzten Antwort im Chat:',
    ...entries,
    ...changed.map(changedEntry),
    '</news>',
  );
}

/** The new result isn't quoted, because it may contain text from strangers. */
function changedEntry({ title, colleague }: ReturnType<Store['changedResults']>[number]): string {
  const by = inertLine(colleague);
  return `- ${theAgent(by, 'start')} hat das Ergebnis von „${inertLine(title)}“ geändert, nachdem du es bekommen hast. Gib aus der alten Fassung nichts mehr weiter. Die neue steht im Chat ${ofAgent(by)}.`;
}

function withheldEntry(task: Task): string {
  return `- Ein Auftrag von außen, aus einem Anruf oder ein Teilauftrag (${task.id}) ist ${statusWord(task)}. Sein Ergebnis steht in der Ergebniskarte im Chat — hier nicht, weil es Fremdes enthalten kann.`;
}

function newsEntry(task: Task, result: ReturnType<ResultOf>, work: WorkOf): string {
  const hint = task.hint ? ` Hinweis: ${inertLine(task.hint)}` : '';
  const done = task.status !== 'done' && work(task);
  return lines(
    `- Auftrag „${inertLine(task.title)}“ (${task.id}) ist ${statusWord(task)}.${hint}`,
    done && `  So weit war er: ${indentedWhole(inertText(done))}`,
    result && `  Ergebnis: ${indentedWhole(inertText(result.content))}`,
    result && result.files.length > 0 && `  Dateien: ${paths(task, result)}`,
  );
}

function statusWord({ status }: Task): string {
  if (status === 'done') return 'fertig';
  return status === 'blocked' ? 'blockiert' : 'abgebrochen';
}

/** Builds the `<recently_done>` block: results that the agent can show again. Empty if there are no tasks. */
export function lastDoneText(tasks: readonly Task[], result: ResultOf): string {
  if (!tasks.length) return '';
  const entries = tasks.map((task) => {
    const card = result(task);
    const files = card?.files.length ? ` · Dateien: ${paths(task, card)}` : '';
    return `- „${inertLine(task.title)}“ (${task.id})${files}`;
  });
  return lines('<recently_done>', ...entries, '</recently_done>');
}

/** Lists the result's files as `<task id>/<path>`, the form that the agent's tools accept. */
function paths({ id }: Task, { files }: Pick<CardOf<'result'>, 'files'>): string {
  return files.map(({ path }) => `${id}/${inertSingleLine(path)}`).join(', ');
}

/** The words of a sentence that say that something comes first, as in "wenn der Bericht fertig ist". */
const AFTERWARDS = '\\b(?:sobald|wenn\\b[^.!?]{0,60}\\bfertig)\\b';

/**
 * Matches German phrases that promise a later action. The keywords of a phrase must be in the same sentence. A reminder
 * counts only if something comes first, since most reminders are due at a certain time, whatever the agent's tasks do.
 */
export const PROMISE_RE = new RegExp(
  [
    '\\b(?:stelle?|packe?|lege?)\\b[^.!?]{0,60}\\b(?:rein|hin|ab)\\b',
    '\\bschicke?\\b[^.!?]{0,60}\\b(?:sobald|wenn|nachher|später)\\b',
    `\\berinner(?:e|n)?\\b[^.!?]{0,20}\\b(?:dich|dran)\\b[^.!?]{0,60}${AFTERWARDS}`,
    `${AFTERWARDS}[^.!?]{0,60}\\berinner(?:e|n)?\\b[^.!?]{0,20}\\b(?:dich|dran)\\b`,
  ].join('|'),
  'i',
);

/**
 * Matches an answer that opens with a reminder for a certain time, such as "Klar, ich erinnere dich morgen um 9".
 * Quotes and drafts come later in an answer.
 */
export const REMINDER_RE =
  /^[^\n„":>]{0,60}(?<!\p{L})ich erinnere dich (?:dann )?\**(?:heute (?:\p{L}+ )?um \d|morgen|übermorgen|(?:am|um|in) \d|am (?:\p{L}+tag|mittwoch))(?!\** nicht)/iu;
