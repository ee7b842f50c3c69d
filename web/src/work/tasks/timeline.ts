import type { Message } from '@norv/shared/records/message';
import type { Step } from '@norv/shared/records/task';

export type TimelineEntry = { message: Message; step?: never } | { step: Step; message?: never };

/** Merges the messages and steps of a task in order of time. With equal times, messages come first. */
export function taskTimeline(messages: readonly Message[], steps: readonly Step[]): TimelineEntry[] {
  const entries: TimelineEntry[] = [
    // The card that announced the task would only repeat the screen's header.
    ...messages.filter(({ card }) => card?.type !== 'task').map((message) => ({ message })),
    // Steps with a result are omitted, because the result is also a message.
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
