/**
 * Small model jobs of the memory: one prompt, and an answer that follows a JSON schema.
 *
 * All of them go through `modelJob`, which keeps to the monthly cost limit and to a time limit. The answer is outside
 * input: read its fields with `clean` and `listOf`.
 *
 * Keep in mind:
 * - Pass every text in the prompts through `fenced` with all tags of the prompt, and read every field of an answer with
 *   `clean` or `listOf`.
 * - People's messages and the briefs of tasks are stored as typed. Mask them: what a model makes of them is kept.
 * - The mock runtime finds the blocks by their tags, each on a line of its own.
 * - After changing a system prompt, read its snapshot in `snapshots/`.
 */

import { errorText } from '@norv/shared/errors';
import { type Fields, isRecord, parseJson } from '@norv/shared/json';
import { cut, singleLine } from '@norv/shared/text';
import type { Engine } from '#engine/index.ts';
import type { RunEnd } from '#runtime/adapter.ts';
import type { HelperRunInput, HelperRunResult } from '#services/harness/order/helper-run.ts';

/** Harnesses have no time limit themselves, and a run that hangs would block everything that waits for its answer. */
const TIME_LIMIT_MS = 180_000;

export interface ModelJob extends Pick<HelperRunInput, 'chatId' | 'forUser' | 'forOwner' | 'system'> {
  prompt: string;
  schema: Record<string, unknown>;
  maxBudgetUsd: number;
}

export type ModelResult =
  | { status: 'answered'; answer: Fields }
  /** `no-harness`: repeat the job when a harness is available. `limit`: the monthly cost limit is reached. */
  | { status: 'no-harness' | 'limit' | 'failed'; reason: string };

/** Runs the job on the small background model. Never rejects. */
export async function modelJob(
  engine: Pick<Engine, 'harnessOrder' | 'norvRemaining'>,
  { prompt, schema, ...job }: ModelJob,
): Promise<ModelResult> {
  if (engine.norvRemaining() <= 0) return { status: 'limit', reason: 'Die Kostengrenze ist erreicht.' };

  let isOverdue = false;
  let cancel = () => {};
  let timer: NodeJS.Timeout | undefined;
  const overdue = new Promise<ModelResult>((resolve) => {
    timer = setTimeout(() => {
      isOverdue = true;
      cancel();
      resolve({ status: 'failed', reason: 'keine Antwort in drei Minuten' });
    }, TIME_LIMIT_MS);
  });
  const run = engine.harnessOrder.helperRun({
    ...job,
    kind: 'norv',
    tier: 'small',
    prompt,
    jsonSchema: schema,
    onRun: (started) => {
      cancel = started.cancel;
      // A run may start late, because it waited for the computers or fell back to another harness.
      if (isOverdue) cancel();
    },
  });
  try {
    return await Promise.race([run.then(resultOf, failure), overdue]);
  } finally {
    clearTimeout(timer);
  }
}

/** A text or number of a model's answer on one line of at most `max` characters; anything else is empty. */
export function clean(value: unknown, max: number): string {
  return cut(singleLine(answerText(value)), max).trimEnd();
}

/** The text or number as text; anything else is empty. */
export function answerText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

function resultOf({ end, skipped }: HelperRunResult): ModelResult {
  if (skipped) return { status: 'no-harness', reason: skipped };
  if (end?.type !== 'done') return { status: 'failed', reason: end?.message ?? 'kein Ergebnis' };
  const answer = answerIn(end);
  return answer ? { status: 'answered', answer } : { status: 'failed', reason: 'kein Ergebnis' };
}

function failure(error: unknown): ModelResult {
  return { status: 'failed', reason: errorText(error) };
}

/** The structured answer, or the JSON that stands somewhere in the text. */
function answerIn({ structured, text }: Extract<RunEnd, { type: 'done' }>): Fields | null {
  if (isRecord(structured)) return structured;
  const start = text.indexOf('{');
  const answer = start < 0 ? undefined : parseJson(text.slice(start, text.lastIndexOf('}') + 1));
  return isRecord(answer) ? answer : null;
}
