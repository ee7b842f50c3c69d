import { errorText } from '@norv/shared/errors';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useAppStore } from '../store.ts';

/** The shortest time between two requests of one poll, also when many changes are reported at once. */
const MIN_PAUSE_MS = 1000;

interface Poll {
  /** Requests again as soon as the running request has ended and `MIN_PAUSE_MS` have passed. */
  requestSoon(): void;
  stop(): void;
}

export interface PollOptions {
  everyMs: number;
  /** Polling pauses while this is false. */
  isActive?: boolean;
  /** A changed value triggers a request at once, for example `memoryVersion` of the store. */
  version?: unknown;
}

/**
 * Calls `request` when the component mounts and then regularly. Two calls never overlap. Polling pauses while the page
 * is hidden. A call follows at once when the page is visible again and after each reconnect. Errors are ignored, so
 * `request` has to handle them itself.
 */
export function usePoll(request: () => Promise<unknown>, options: PollOptions): { requestSoon: () => void } {
  const { everyMs, isActive = true, version } = options;
  const reconnects = useAppStore((state) => state.reconnects);
  const poll = useRef<Poll>(null);
  const run = useEffectEvent(request);

  useEffect(() => {
    if (!isActive) return;
    const started = startPoll(() => run(), everyMs);
    poll.current = started;
    return () => {
      started.stop();
      poll.current = null;
    };
  }, [isActive, everyMs]);

  const first = useRef(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version or connection is the reason to request again
  useEffect(() => {
    if (!first.current) poll.current?.requestSoon();
    first.current = false;
  }, [version, reconnects]);
  return { requestSoon: () => poll.current?.requestSoon() };
}

function startPoll(request: () => Promise<unknown>, everyMs: number): Poll {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let begunAt = Number.NEGATIVE_INFINITY;
  let isRunning = false;
  let isWanted = false;
  let hasEnded = false;

  function plan(delayMs: number): void {
    clearTimeout(timer);
    if (!hasEnded && !isRunning && !document.hidden) timer = setTimeout(run, delayMs);
  }

  function requestSoon(): void {
    isWanted = true;
    plan(Math.max(0, begunAt + MIN_PAUSE_MS - Date.now()));
  }

  async function run(): Promise<void> {
    isRunning = true;
    isWanted = false;
    begunAt = Date.now();
    await request().catch(() => {});
    isRunning = false;
    if (isWanted) requestSoon();
    else plan(everyMs);
  }

  document.addEventListener('visibilitychange', requestSoon);
  plan(0);
  return {
    requestSoon,
    stop() {
      hasEnded = true;
      clearTimeout(timer);
      document.removeEventListener('visibilitychange', requestSoon);
    },
  };
}

export interface Polled<T> {
  /** The last answer. It stays when a later request fails. */
  data: T | undefined;
  /** The error of the last request, or null if it succeeded. */
  error: string | null;
  /**
   * Sets the data to the answer of a change. Running requests are then ignored, because they may return the old state.
   */
  replace(data: T): void;
  /** Ignores running requests in the same way and requests again, for use after a failed change. */
  refresh(): void;
}

/** Keeps data up to date by polling, for data whose changes cause no event. */
export function usePolled<T>(request: () => Promise<T>, options: PollOptions): Polled<T> {
  const [answer, setAnswer] = useState<{ data: T | undefined; error: string | null }>({
    data: undefined,
    error: null,
  });
  const changes = useRef(0);

  async function load(): Promise<void> {
    const before = changes.current;
    const isOutdated = () => changes.current !== before;
    try {
      const data = await request();
      if (!isOutdated()) setAnswer({ data, error: null });
    } catch (error) {
      if (!isOutdated()) setAnswer(({ data }) => ({ data, error: errorText(error) }));
    }
  }

  const { requestSoon } = usePoll(load, options);
  return {
    ...answer,
    replace(data) {
      changes.current += 1;
      setAnswer({ data, error: null });
    },
    refresh() {
      changes.current += 1;
      requestSoon();
    },
  };
}
