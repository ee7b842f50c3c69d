import type { Routine } from '@norv/shared/records/routine';
import type { Store } from '#db/store/index.ts';
import { indented, inertLine, inertText } from '#prompts/result-block.ts';
import { lines } from '#prompts/text.ts';
import { readableSchedule } from './schedules.ts';
import type { RoutinesEngine } from './types.ts';
import { TEXT_MAX, WEBHOOK_SCHEDULE_TEXT } from './values.ts';

export function promptText({ store }: RoutinesEngine, agentId: string, principal: string): string {
  const routines = store
    .routines({ agentId })
    .filter(({ status, chatId }) => status !== 'ended' && store.inContext(chatId, principal));
  if (routines.length === 0) return '';
  const entries = routines.map((routine) =>
    lineOf(routine, routine.chatId === principal ? null : roundOf(store, routine)),
  );
  return lines('<routines>', 'Deine eingerichteten Routinen:', ...entries, '</routines>');
}

/** Names the round to which a routine, a reminder or a page belongs; null if it belongs to a chat with one person. */
export function roundOf(store: Store, { chatId }: Pick<Routine, 'chatId'>): string | null {
  return store.isRound(chatId) ? `Runde „${inertLine(store.chat(chatId)?.title ?? '')}“` : null;
}

/** Describes a routine. `otherRound` names the round that alone can change it. */
function lineOf(routine: Routine, otherRound: string | null): string {
  const { id, title, kind, trigger, text, alsoAtNight, status } = routine;
  const schedule = `${inertLine(readableSchedule(routine))}${alsoAtNight ? ' (auch nachts)' : ''}`;
  const when = trigger === 'webhook' ? WEBHOOK_SCHEDULE_TEXT : schedule;
  // The text is whole and keeps its lines, because an agent that only changes the time has to write it again.
  const whole = indented(inertText(text), TEXT_MAX);
  const what = kind === 'message' ? `Nachricht: „${whole}“` : `Aufgabe: ${whole}`;
  const paused = status === 'paused' ? ' · pausiert' : '';
  const place = otherRound === null ? '' : ` · aus der ${otherRound}, nur dort zu ändern`;
  return `- ${id} „${inertLine(title)}“${place} · ${when} · ${what}${paused}`;
}
