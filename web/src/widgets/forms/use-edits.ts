/**
 * Forms over records that may change while a person edits them.
 *
 * Keep in mind:
 * - Build such a form on `useEdits`: each field follows its saved value until the person edits it, and a save sends
 *   only what they changed.
 * - Use `useQueuedChanges` for a value that is saved as a whole and may be changed again before the answer, such as a
 *   list.
 * - A memory file also changes through cards and other windows, so change it with `changeMemory`
 *   (`web/src/client/memory-files.ts`): the daemon answers 412 if the file is no longer the one that was read,
 *   and the change is then made again on the new text.
 */

import { fields, parseJson } from '@norv/shared/json';
import { useEffect, useRef, useState } from 'react';
import { draftOf, setDraft } from '../../client/draft.ts';
import { personAndServer } from '../../client/wishes/kept.ts';
import { toastError } from '../toast-error.ts';
import {
  applySaved,
  changedFields,
  type Edits,
  editField,
  hasChangedElsewhere,
  settleEdits,
  withEdits,
} from './edits.ts';

export interface EditedRecord<T> {
  /** The saved record with the person's changes. */
  values: T;
  /** Whether there are unsaved changes. */
  isChanged: boolean;
  /** Whether somebody else has changed a field since the person began to edit it. Saving overwrites that change. */
  isChangedElsewhere: boolean;
  isSaving: boolean;
  set<K extends keyof T>(key: K, value: T[K]): void;
  /** Discards all edits. */
  discard(): void;
  /**
   * Saves only the changed fields, and resolves to whether that worked. `send` resolves to the stored values, as far as
   * they are known. An error is shown as a toast and keeps the edits. A call during a running save does nothing.
   */
  save(send: (changed: Partial<T>) => Promise<Partial<T>>): Promise<boolean>;
}

/**
 * Unsaved edits that outlive their form and the page, for long texts: people leave the screen to look something up, and
 * tablets throw away pages that nobody has looked at for hours.
 */
interface KeptEdits<T> {
  edits: Edits<T>;
}

/** Creates the store of kept edits for forms of one kind. It returns those of a record by its key. */
export function keptEdits<T>(): (key: string) => KeptEdits<T> {
  const all = new Map<string, KeptEdits<T>>();
  return (key) => {
    const draft = `edits:${personAndServer()} ${key}`;
    const kept = all.get(draft) ?? {
      get edits(): Edits<T> {
        return fields(parseJson(draftOf(draft))) as Edits<T>;
      },
      set edits(edits) {
        setDraft(draft, Object.keys(edits).length > 0 ? JSON.stringify(edits) : '');
      },
    };
    all.set(draft, kept);
    return kept;
  };
}

/**
 * The state of a form for a saved record that may change at any time. Each field follows its saved value until the
 * person edits it. It does so again after a save, after `discard`, and when both values are equal. Fields are compared
 * by identity, so use only primitive values.
 */
export function useEdits<T extends object>(saved: T, kept?: KeptEdits<T>): EditedRecord<T> {
  const [stored, setEdits] = useState<Edits<T>>(() => kept?.edits ?? {});
  const [isSaving, setIsSaving] = useState(false);
  const isRunning = useRef(false);
  const latest = useRef(saved);
  latest.current = saved;

  const edits = settleEdits(stored, saved);
  if (edits !== stored) setEdits(edits);
  const changed = changedFields(edits);
  useEffect(() => {
    if (kept) kept.edits = edits;
  }, [kept, edits]);

  return {
    values: withEdits(edits, saved),
    isChanged: Object.keys(changed).length > 0,
    isChangedElsewhere: hasChangedElsewhere(edits, saved),
    isSaving,
    set: (key, value) => setEdits((now) => editField(now, latest.current, key, value)),
    discard() {
      // The form may close at once.
      if (kept) kept.edits = {};
      setEdits({});
    },
    async save(send) {
      if (isRunning.current) return false;
      isRunning.current = true;
      setIsSaving(true);
      const before = latest.current;
      try {
        const answer = await send(changed);
        const values = { sent: changed, stored: answer, before, now: latest.current };
        // The form may be gone by now.
        if (kept) kept.edits = applySaved(kept.edits, values);
        setEdits((now) => applySaved(now, values));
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
