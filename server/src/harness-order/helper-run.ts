/*
 * Types without runtime code: the request for a helper run, and a result in which end, run id and
 * harness can each be null.
 */
import type { Harness } from '@norv/shared/records/agent';
import type { RunEnd } from '../runtime/adapter.ts';

export interface HelperRunInput {
  chatId: string | null;
  kind: 'short' | 'norv';
  prompt: string;
  system: string;
  tier: 'small' | 'default';
  jsonSchema?: Record<string, unknown>;
  maxBudgetUsd?: number;
}

export interface HelperRunResult {
  end: RunEnd | null;
  runId: string | null;
  harness: Harness | null;
  /** Why none could run. */
  skipped: string | null;
}
