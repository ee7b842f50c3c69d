import { NotStored } from './outage.ts';

/**
 * One step of several that don't need each other: when it fails, the others are taken all the same. `step` is its
 * German name in the log.
 */
export function attempt(step: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    if (error instanceof NotStored) console.error(`[norvd] ${step}: ${error.message}`);
    else console.error(`[norvd] ${step}`, error);
  }
}
