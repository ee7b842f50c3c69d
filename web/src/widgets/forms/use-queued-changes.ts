import { useRef, useState } from 'react';
import { toastError } from '../toast-error.ts';

type Change<T> = (value: T) => T;

export interface QueuedChanges<T> {
  /** The value as it will be once all changes are saved. */
  value: T;
  isSaving: boolean;
  /** Shows a change at once and saves it after the ones before it. Resolves to whether it was saved. */
  change(change: Change<T>): Promise<boolean>;
}

/**
 * A value that is saved as a whole and may be changed again before the last change is saved, such as a list from which
 * entries are removed. Changes are sent one after another. `save` applies one to the newest value and resolves to the
 * value as it was stored. A change that fails is shown as a toast and taken back.
 */
export function useQueuedChanges<T>(
  stored: T,
  save: (change: Change<T>, newest: T) => Promise<T>,
): QueuedChanges<T> {
  const [waiting, setWaiting] = useState<readonly Change<T>[]>([]);
  // The answer of the last save is used until the stored value changes, because the event may arrive later than the
  // answer.
  const [answer, setAnswer] = useState<{ value: T; replaces: T } | null>(null);
  const queue = useRef({ end: Promise.resolve(), length: 0 });
  const shown = answer && answer.replaces === stored ? answer.value : stored;
  const newest = useRef(shown);
  if (queue.current.length === 0) newest.current = shown;

  const latestStored = useRef(stored);
  latestStored.current = stored;

  function change(next: Change<T>): Promise<boolean> {
    const { current } = queue;
    current.length += 1;
    setWaiting((changes) => [...changes, next]);
    const saved = current.end.then(async () => {
      const replaces = latestStored.current;
      try {
        const value = await save(next, newest.current);
        newest.current = value;
        if (latestStored.current === replaces) setAnswer({ value, replaces });
        return true;
      } catch (error) {
        toastError(error);
        return false;
      } finally {
        current.length -= 1;
        setWaiting((changes) => changes.filter((other) => other !== next));
      }
    });
    current.end = saved.then(() => {});
    return saved;
  }

  return {
    value: waiting.reduce((value, next) => next(value), shown),
    isSaving: waiting.length > 0,
    change,
  };
}
