/** Tells an agent what a person has changed in a call before approving it. */

import { isRows } from '@norv/shared/approvals/arguments';
import { withoutEqual } from '#base/without-equal.ts';
import type { ApprovalRow } from '#db/store/approvals.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine, shortInertLine } from '#prompts/result-block.ts';
import { titleForAgent } from '#services/web-logins/tool.ts';
import { displayText, fieldsOf, stable } from './policy/text.ts';

/** A paragraph of a mail is one line, and what the person has changed may stand at its end. */
const LINE_MAX = 4000;
/** The most changed lines of one field that the note quotes. */
const LINES_MAX = 40;

/**
 * Names the changed fields with their new values; null if none differs. Of a long text only the changed lines are
 * quoted. Pass both versions as the store keeps them, without secrets.
 */
export function changedInput(before: unknown, after: unknown): string | null {
  const [old, now] = [fieldsOf(before), fieldsOf(after)];
  const names = [...new Set([...Object.keys(old), ...Object.keys(now)])];
  const lines = names
    .filter((name) => stable(old[name] ?? null) !== stable(now[name] ?? null))
    .flatMap((name) => change(inertLine(name), valueText(old[name]), valueText(now[name])));
  return lines.length > 0 ? ['Der Nutzer hat vor der Freigabe geändert:', ...lines].join('\n') : null;
}

/** Returns the changes that a person has made on the card of an approval for its agent. Null if there are none. */
export function changesOf(engine: Pick<Engine, 'store'>, approval: ApprovalRow): string | null {
  return changedInput(approval.input, approvedVersion(engine, approval));
}

/** The approved arguments as agents may read them. */
export function approvedVersion({ store }: Pick<Engine, 'store'>, approval: ApprovalRow): unknown {
  const { taskId, input, inputChanged, messageId } = approval;
  if (inputChanged === null) return input;
  const chatId = messageId ? store.message(messageId)?.chatId : undefined;
  return store.maskedValue(inputChanged, store.maskUser({ taskId, ...(chatId && { chatId }) }));
}

/** The note as the agent reads it apart from the answer of the call. It names the action, because several may wait. */
export function changeOfCard({ store }: Pick<Engine, 'store'>, messageId: string, note: string): string {
  const card = store.message(messageId)?.card;
  return card?.type === 'approval' ? `Zur Aktion „${inertLine(titleForAgent(card))}“: ${note}` : note;
}

/** A list of texts reads like one text, and an empty list like a missing value. Each object has its own line. */
function valueText(value: unknown): string {
  if (isRows(value)) return value.map((row) => JSON.stringify(row)).join('\n');
  const isList = Array.isArray(value) && value.every((part) => typeof part === 'string');
  return isList ? value.join(', ') : displayText(value ?? '');
}

function change(name: string, old: string, now: string): string[] {
  if (!old.includes('\n') && !now.includes('\n')) {
    const was = old ? `statt „${quoted(old)}“` : 'neu';
    return [now ? `- ${name}: „${quoted(now)}“ (${was})` : `- ${name}: entfernt (war „${quoted(old)}“)`];
  }
  const [oldLines, newLines] = [old.split('\n'), now.split('\n')];
  const changes = [
    ...without(oldLines, newLines).map((line) => `  entfernt: „${quoted(line)}“`),
    ...without(newLines, oldLines).map((line) => `  neu: „${quoted(line)}“`),
  ];
  if (changes.length === 0) return [`- ${name}: Zeilen umgestellt`];
  const more = changes.length - LINES_MAX;
  return [
    `- ${name}:`,
    ...changes.slice(0, LINES_MAX),
    ...(more > 0 ? [`  … und ${more} weitere Zeilen`] : []),
  ];
}

function quoted(text: string): string {
  return shortInertLine(text, LINE_MAX);
}

/** The lines that the other text lacks or has less often, without empty ones. */
function without(lines: readonly string[], others: readonly string[]): string[] {
  return withoutEqual(lines, others, String).filter((line) => line.trim() !== '');
}
