/**
 * Settles like the promise, or resolves to null as soon as the signal is aborted. The work behind the promise continues
 * after an abort, and its result or error is then ignored.
 */
export function nullOnAbort<T>(promise: Promise<T>, stop?: AbortSignal): Promise<T | null> {
  return new Promise((resolve, reject) => {
    const abort = () => resolve(null);
    if (stop?.aborted) abort();
    stop?.addEventListener('abort', abort, { once: true });
    void promise.then(resolve, reject).finally(() => stop?.removeEventListener('abort', abort));
  });
}
