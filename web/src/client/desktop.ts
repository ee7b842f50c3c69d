/** Helpers around answers and errors of the desktop bridge, and around other slow work in the page. */

const WRAPPER = /^Error invoking remote method '[^']*': (?:Error: )?/;

/** The message of a failed bridge call without the wrapper that the platform puts before it. */
export function bridgeErrorText(error: unknown): string {
  return (error instanceof Error ? error.message : String(error)).replace(WRAPPER, '');
}

/** A text for any thrown value, also for one that says nothing. */
export function describeError(error: unknown): string {
  const text = error instanceof Error ? error.message : error ? String(error) : '';
  return text || 'unbekannter Fehler';
}

/**
 * Settles like `promise`, or rejects when that takes longer than `ms`. The work itself goes on; its outcome is ignored
 * then. `label` says in German what was waited for.
 */
export function withTimeout<T>(promise: Promise<T>, ms: number, label: string): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(
      () => reject(new Error(`${label}: keine Antwort nach ${Math.round(ms / 1000)} s`)),
      ms,
    );
    promise.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** The bytes of an answer, which may come as a buffer, as a view of one, or from another context. Null without bytes. */
export function toArrayBuffer(answer: unknown): ArrayBuffer | null {
  if (ArrayBuffer.isView(answer)) {
    const copy = new Uint8Array(answer.byteLength);
    copy.set(new Uint8Array(answer.buffer, answer.byteOffset, answer.byteLength));
    return copy.buffer;
  }
  return isArrayBuffer(answer) ? answer : null;
}

/** Also for buffers of another context, whose constructor is not this page's. */
function isArrayBuffer(value: unknown): value is ArrayBuffer {
  return Object.prototype.toString.call(value) === '[object ArrayBuffer]';
}
