import type { Message } from '@norv/shared/records/message';
import type { Step } from '@norv/shared/records/task';

export type TimelineEntry = { message: Message; step?: never } | { step: Step; message?: never };

/** Messages and steps of a task by time. At the same moment messages come first. */
export function taskTimeline(messages: readonly Message[], steps: readonly Step[]): TimelineEntry[] {
  const entries: TimelineEntry[] = [
    // The card that announced the task would only repeat the screen's header.
    ...messages.filter(({ card }) => card?.type !== 'task').map((message) => ({ message })),
    // Results have a message of their own.
    ...steps.filter(({ tool }) => tool !== 'result').map((step) => ({ step })),
  ];
  return entries.sort((a, b) => compare(timeOf(a), timeOf(b)));
}

function timeOf({ message, step }: TimelineEntry): string {
  return message ? message.created : step.created;
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
