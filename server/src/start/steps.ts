/** A step of start-up or shutdown, with the German name under which a failure is logged. */
export type Step = [name: string, run: () => unknown];

/** Runs all steps in order. A step that fails is logged, and the others still run. */
export function runSteps(steps: Step[]): void {
  for (const [name, run] of steps) {
    const failed = (error: unknown) => console.error(`[norvd] ${name}`, error);
    try {
      const result = run();
      if (result instanceof Promise) result.catch(failed);
    } catch (error) {
      failed(error);
    }
  }
}
