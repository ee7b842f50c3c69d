import { valueStatement } from '../statements.ts';
import type { Store } from './index.ts';

/** Runs, calls and their timings. */
export const runs = {
  /** The chat of a run; null also for no run. */
  runChat(this: Store, run: string | null): string | null {
    return valueStatement<string | null>(this.db, 'SELECT chat_id FROM runs WHERE id = ?').get(run) ?? null;
  },
};
