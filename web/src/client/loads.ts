import type { ServerEvent } from '@norv/shared/events';

/**
 * Loading while events go on. An answer shows the daemon at one moment of the request, and the events that
 * come before it arrives may be missing in it; so each load notes them, to be run again over its answer.
 */
interface Load {
  key: string;
  meanwhile: ServerEvent[];
}

const running = new Set<Load>();
/** By key: the number of the load whose answer was applied last. */
const applied = new Map<string, number>();
let begun = 0;
/** Those who wait until nothing is under way. */
const waiting: (() => void)[] = [];

/** Notes an event for all loads under way. */
export function noteEvent(event: ServerEvent): void {
  for (const { meanwhile } of running) meanwhile.push(event);
}

/** The keys of all loads under way. */
export function loadingKeys(): string[] {
  return [...running].map(({ key }) => key);
}

/** Resolves as soon as no load is under way. */
export function allLoaded(): Promise<void> {
  return running.size === 0 ? Promise.resolve() : new Promise((resolve) => waiting.push(resolve));
}

export interface Outcome<T> {
  /** Puts the answer into the store; `meanwhile` are the events since the request began. */
  apply(answer: T, meanwhile: readonly ServerEvent[]): void;
  fail?(error: unknown): void;
}

/**
 * Asks for what `key` names. An answer or failure that was overtaken by a later request is returned to the
 * caller, but no longer applied.
 */
export async function load<T>(key: string, request: () => Promise<T>, outcome: Outcome<T>): Promise<T> {
  begun += 1;
  const number = begun;
  const overtaken = () => (applied.get(key) ?? 0) > number;
  const load: Load = { key, meanwhile: [] };
  running.add(load);
  try {
    const answer = await request();
    if (!overtaken()) {
      outcome.apply(answer, load.meanwhile);
      applied.set(key, number);
    }
    return answer;
  } catch (error) {
    if (!overtaken()) outcome.fail?.(error);
    throw error;
  } finally {
    running.delete(load);
    if (running.size === 0) for (const goOn of waiting.splice(0)) goOn();
  }
}
