import type { Routine } from '@norv/shared/records/routine';
import { cut } from '@norv/shared/text';
import { inertLine } from '#prompts/result-block.ts';
import { lines } from '#prompts/text.ts';
import { readableSchedule } from './schedules.ts';
import type { RoutinesEngine } from './types.ts';
import { WEBHOOK_SCHEDULE_TEXT } from './values.ts';

const MESSAGE_MAX = 120;
const TASK_MAX = 200;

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
  const line = inertLine(text);
  const what =
    kind === 'message' ? `Nachricht: „${cut(line, MESSAGE_MAX)}“` : `Aufgabe: ${cut(line, TASK_MAX)}`;
  const paused = status === 'paused' ? ' · pausiert' : '';
  return `- ${id} „${inertLine(title)}“ · ${when} · ${what}${paused}`;
}
