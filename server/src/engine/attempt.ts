/**
 * One step of clearing away what is gone for good. A step that fails must not keep the others from being taken, or
 * something would run on that nobody can stop any more. `step` is its German name in the log.
 */
export function attempt(step: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(`[norvd] ${step}`, error);
  }
}
