/**
 * Helpers for the answers and errors of the desktop bridge, and for other slow work in the page.
 *
 * Keep in mind:
 * - `shared/src/installation/desktop-bridge.ts` has the type of `window.norvDesktop`. Call its members with `?.`,
 *   because a plain browser and an older app lack them, and show their errors with `bridgeErrorText`.
 * - Tests play the app with `playDesktop` (`test/fakes/daemon/desktop-bridge.ts`).
 */

const WRAPPER = /^Error invoking remote method '[^']*': (?:Error: )?/;

/** Returns the message of a failed bridge call without the prefix that Electron adds. */
export function bridgeErrorText(error: unknown): string {
  return (error instanceof Error ? error.message : String(error)).replace(WRAPPER, '');
}

/** Returns a text for any thrown value, even one without a message. */
export function describeError(error: unknown): string {
  const text = error instanceof Error ? error.message : error ? String(error) : '';
  return text || 'unbekannter Fehler';
}

/**
 * Settles like `promise`, or rejects after `ms`. The underlying work is not cancelled, but its outcome is ignored.
 * `label` is the German name of the operation for the error message.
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

/**
 * Returns the bytes of a bridge answer, which may be a buffer, a view of one, or a buffer of another JavaScript
 * context. Returns null for anything else.
 */
export function toArrayBuffer(answer: unknown): ArrayBuffer | null {
  if (ArrayBuffer.isView(answer)) {
    const copy = new Uint8Array(answer.byteLength);
    copy.set(new Uint8Array(answer.buffer, answer.byteOffset, answer.byteLength));
    return copy.buffer;
  }
  return isArrayBuffer(answer) ? answer : null;
}

/** Recognises buffers of other JavaScript contexts too, for which `instanceof ArrayBuffer` is false. */
function isArrayBuffer(value: unknown): value is ArrayBuffer {
  return Object.prototype.toString.call(value) === '[object ArrayBuffer]';
}
