/** Servers and relays accept signatures whose time differs from their own by a minute or more. */
const TOLERANCE_MS = 30_000;

/** How much later it is on the clock of a server than here, by the server's origin. */
const clockOffsets = new Map<string, number>();

/**
 * Call this with the `Date` header of a refusal. Returns whether the clocks differ so much that this can be the reason.
 * Then sign and send the request once more: from now on, signatures for this server have its time.
 */
export function adoptServerTime(url: string, date: string | null | undefined): boolean {
  const time = Date.parse(date ?? '');
  if (Number.isNaN(time) || Math.abs(time - serverNow(url)) < TOLERANCE_MS) return false;
  clockOffsets.set(originOf(url), time - Date.now());
  return true;
}

/** The present time on the server's clock, as far as it is known. */
export function serverNow(url: string): number {
  return Date.now() + (clockOffsets.get(originOf(url)) ?? 0);
}

/** The same for requests and WebSockets to one server. */
function originOf(url: string): string {
  return new URL(url.replace(/^ws/, 'http')).origin;
}
