import type { Routine } from '@norv/shared/records/routine';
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
  return lines('<routines>', 'Deine eingerichteten Routinen:', ...routines.map(lineOf), '</routines>');
}

function lineOf(routine: Routine): string {
  const { id, title, kind, trigger, text, alsoAtNight, status } = routine;
  const schedule = `${inertLine(readableSchedule(routine))}${alsoAtNight ? ' (auch nachts)' : ''}`;
  const when = trigger === 'webhook' ? WEBHOOK_SCHEDULE_TEXT : schedule;
  // The text is whole and keeps its lines, because an agent that only changes the time has to write it again.
  const whole = indented(inertText(text), TEXT_MAX);
  const what = kind === 'message' ? `Nachricht: „${whole}“` : `Aufgabe: ${whole}`;
  const paused = status === 'paused' ? ' · pausiert' : '';
  return `- ${id} „${inertLine(title)}“ · ${when} · ${what}${paused}`;
}
