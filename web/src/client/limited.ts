/**
 * Returns a function that runs jobs, at most `most` at a time. The one that has waited longest is next.
 *
 * Browsers keep only six connections to a server. Let transfers that may take minutes on a slow line wait for each other
 * here. On all six connections, they would hold up stops, decisions and messages.
 */
export function limited(most: number): <T>(job: () => Promise<T>) => Promise<T> {
  let running = 0;
  const waiting: (() => void)[] = [];
  return async (job) => {
    if (running < most) running += 1;
    else await new Promise<void>((next) => waiting.push(next));
    try {
      return await job();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running -= 1;
    }
  };
}
