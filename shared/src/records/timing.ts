import type { Timestamp } from './timestamp.ts';

/** A chat answer, a task run, or a helper run of the daemon itself. */
const RUN_KINDS = ['short', 'work', 'norv'] as const;
export type RunKind = (typeof RUN_KINDS)[number];

/** The response time of one run in milliseconds; null where a moment wasn't recorded. */
export interface RunTiming {
  id: string;
  kind: RunKind;
  agentName: string | null;
  /** The title of the task or chat. */
  title: string | null;
  /** Whether the run used a warm process. */
  warm: boolean | null;
  start: Timestamp;
  /** The time from queueing to the end. */
  totalMs: number | null;
  /** The time from queueing until computer, memory and prompt were ready. */
  prepMs: number | null;
  /** The time from passing on the prompt until the harness was ready. */
  startMs: number | null;
  /** The time from queueing to the model's first event. `firstTextMs` is the time to its first text. */
  firstEventMs: number | null;
  firstTextMs: number | null;
}
