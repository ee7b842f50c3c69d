import { useRef, useState } from 'react';
import {
  changedFields,
  type Edits,
  editField,
  isOvertaken,
  noteSaved,
  settleEdits,
  withEdits,
} from './edits.ts';
import { toastError } from './toast-error.ts';

export interface EditedRecord<T> {
  /** The saved record with what the person has changed. */
  values: T;
  /** There is something to save. */
  isChanged: boolean;
  /** Somebody else has changed a field since the person began to edit it. Saving replaces that change. */
  isOvertaken: boolean;
  isSaving: boolean;
  set<K extends keyof T>(key: K, value: T[K]): void;
  /** Shows the saved record again. */
  discard(): void;
  /**
   * Sends the changed fields alone, and resolves to whether they were saved. `send` resolves to the values as they were
   * stored, as far as it knows them. A failure is shown as a toast and leaves the edits as they are. A second call does nothing while one runs.
   */
  save(send: (changed: Partial<T>) => Promise<Partial<T>>): Promise<boolean>;
}

/**
 * A form over a saved record that may change at any time. Each field follows its saved value until the person edits it,
 * and again after a save, after `discard`, or when both are equal. Fields are compared by identity, so keep them simple.
 */
export function useEdits<T extends object>(saved: T): EditedRecord<T> {
  const [stored, setEdits] = useState<Edits<T>>({});
  const [isSaving, setIsSaving] = useState(false);
  const isRunning = useRef(false);
  const latest = useRef(saved);
  latest.current = saved;

  const edits = settleEdits(stored, saved);
  if (edits !== stored) setEdits(edits);
  const changed = changedFields(edits);

  return {
    values: withEdits(edits, saved),
    isChanged: Object.keys(changed).length > 0,
    isOvertaken: isOvertaken(edits, saved),
    isSaving,
    set: (key, value) => setEdits((now) => editField(now, latest.current, key, value)),
    discard: () => setEdits({}),
    async save(send) {
      if (isRunning.current) return false;
      isRunning.current = true;
      setIsSaving(true);
      const before = latest.current;
      try {
        const answer = await send(changed);
        setEdits((now) => noteSaved(now, { sent: changed, stored: answer, before, now: latest.current }));
        return true;
      } catch (error) {
        toastError(error);
        return false;
      } finally {
        isRunning.current = false;
        setIsSaving(false);
      }
    },
  };
}
