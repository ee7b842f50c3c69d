import { StorageError } from './outage.ts';

/**
 * Runs one of several independent steps. An error is logged under the step's German name `step` and not thrown, so that
 * the remaining steps still run.
 */
export function attempt(step: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    if (error instanceof StorageError) console.error(`[norvd] ${step}: ${error.message}`);
    else console.error(`[norvd] ${step}`, error);
  }
}
