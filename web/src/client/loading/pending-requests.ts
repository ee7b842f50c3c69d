import type { ServerEvent } from '@norv/shared/events';

/**
 * A running request. Its answer shows the daemon's state at one moment, and may lack the events that arrive before the
 * answer does. These are recorded in `eventsSince` and applied to the answer.
 */
interface PendingRequest {
  key: string;
  eventsSince: ServerEvent[];
}

const running = new Set<PendingRequest>();
/** By key: the number of the request whose answer was applied last. */
const applied = new Map<string, number>();
let begun = 0;
/** Callbacks of `allLoaded`. */
const idleCallbacks: (() => void)[] = [];

/** Records an event for all running requests. */
export function recordEvent(event: ServerEvent): void {
  for (const { eventsSince } of running) eventsSince.push(event);
}

/** Returns the keys of all running requests. */
export function pendingKeys(): string[] {
  return [...running].map(({ key }) => key);
}

/** Resolves as soon as no request is running. */
export function allLoaded(): Promise<void> {
  return running.size === 0 ? Promise.resolve() : new Promise((resolve) => idleCallbacks.push(resolve));
}

export interface Outcome<T> {
  /** Puts the answer into the store; `eventsSince` are the events since the request began. */
  apply(answer: T, eventsSince: readonly ServerEvent[]): void;
  fail?(error: unknown): void;
}

/**
 * Runs a request for the data named by `key` and applies its outcome. If a later request for the same key was answered
 * first, the outcome is still returned to the caller, but not applied.
 */
export async function runRequest<T>(key: string, request: () => Promise<T>, outcome: Outcome<T>): Promise<T> {
  begun += 1;
  const number = begun;
  const isOutdated = () => (applied.get(key) ?? 0) > number;
  const pending: PendingRequest = { key, eventsSince: [] };
  running.add(pending);
  try {
    const answer = await request();
    if (!isOutdated()) {
      outcome.apply(answer, pending.eventsSince);
      applied.set(key, number);
    }
    return answer;
  } catch (error) {
    if (!isOutdated()) outcome.fail?.(error);
    throw error;
  } finally {
    running.delete(pending);
    if (running.size === 0) for (const callback of idleCallbacks.splice(0)) callback();
  }
}
