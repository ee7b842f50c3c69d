/** Something that start or end do, with the German name under which a failure is logged. */
export type Step = [name: string, run: () => unknown];

/** Runs all of them in this order. One that fails is logged and keeps none of the others from running. */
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
