import type { RequestLimits } from './types.ts';

/**
 * Runs `work` with a signal that fires at the time-out, with the caller's signal, or when the work has ended.
 * Rejects at once with `errors.timeout()` or `errors.abort()`, even if the work ignores its signal. Without
 * `errors.abort` the caller's own abort reason is used. No timer or listener is left behind.
 */
export async function withDeadline<T>(
  { timeoutMs, signal }: RequestLimits,
  errors: { timeout(): Error; abort?(): Error },
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const abortReason = (): unknown => errors.abort?.() ?? signal?.reason;
  if (signal?.aborted) throw abortReason();

  // On Node 20 an `AbortSignal.timeout` inside `AbortSignal.any` can be collected before it fires.
  const controller = new AbortController();
  const onAbort = () => controller.abort(abortReason());
  const timer = setTimeout(() => controller.abort(errors.timeout()), timeoutMs);
  signal?.addEventListener('abort', onAbort);
  try {
    return await new Promise<T>((resolve, reject) => {
      controller.signal.addEventListener('abort', () => reject(controller.signal.reason));
      work(controller.signal).then(resolve, reject);
    });
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
    controller.abort();
  }
}
