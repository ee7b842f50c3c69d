/** The state of a form field that a person has edited. */
interface FieldEdit {
  value: unknown;
  /** The saved value on which the edit is based. */
  base: unknown;
  /** Whether the value still has to be saved. After the save it is only shown until the saved record arrives. */
  isOpen: boolean;
  /**
   * The record's value from before the last save. While the record still has this value, it is outdated and must be
   * ignored.
   */
  outdated?: { value: unknown };
}

export type Edits<T> = { readonly [K in keyof T]?: FieldEdit };

/** Returns the edits after the person has changed a field. */
export function editField<T extends object, K extends keyof T>(
  edits: Edits<T>,
  saved: T,
  key: K,
  value: T[K],
): Edits<T> {
  const before = edits[key];
  const base = before?.isOpen ? before.base : before ? before.value : saved[key];
  return settleEdits({ ...edits, [key]: { ...before, value, base, isOpen: true } }, saved);
}

/** Returns only the edits that are still needed. All other fields follow their saved value again. */
export function settleEdits<T extends object>(edits: Edits<T>, saved: T): Edits<T> {
  const next: { [K in keyof T]?: FieldEdit } = {};
  let isSame = true;
  for (const key of keysOf(edits)) {
    const edit = edits[key];
    if (!edit) continue;
    if (edit.outdated && edit.outdated.value === saved[key]) {
      next[key] = edit;
    } else if (edit.isOpen && edit.value !== saved[key]) {
      const { outdated, ...rest } = edit;
      next[key] = outdated ? rest : edit;
      if (outdated) isSame = false;
    } else {
      isSame = false;
    }
  }
  return isSame ? edits : next;
}

/**
 * Returns the edits after `sent` was saved. `stored` contains the values as the daemon stored them, `before` is the
 * record at the start of the save, and `now` is the current one. Changes typed during the save still have to be saved.
 */
export function applySaved<T extends object>(
  edits: Edits<T>,
  values: { sent: Partial<T>; stored: Partial<T>; before: T; now: T },
): Edits<T> {
  const { sent, stored, before, now } = values;
  const next: { [K in keyof T]?: FieldEdit } = { ...edits };
  for (const key of keysOf(sent)) {
    const edit = edits[key];
    if (!edit) continue;
    const value = key in stored ? stored[key] : sent[key];
    const hasArrived = now[key] !== before[key];
    const isTypedOn = edit.value !== sent[key];
    next[key] = {
      value: isTypedOn ? edit.value : value,
      base: value,
      isOpen: isTypedOn,
      ...(!hasArrived && { outdated: { value: before[key] } }),
    };
  }
  return settleEdits(next, now);
}

/** Returns the saved record with the edited values. */
export function withEdits<T extends object>(edits: Edits<T>, saved: T): T {
  const values = { ...saved };
  for (const key of keysOf(edits)) if (edits[key]) values[key] = edits[key].value as T[typeof key];
  return values;
}

/** Returns the values that have to be saved. */
export function changedFields<T extends object>(edits: Edits<T>): Partial<T> {
  const changed: Partial<T> = {};
  for (const key of keysOf(edits)) if (edits[key]?.isOpen) changed[key] = edits[key].value as T[typeof key];
  return changed;
}

/** Whether somebody else has saved a different value for a field since the person began to edit it. */
export function hasChangedElsewhere<T extends object>(edits: Edits<T>, saved: T): boolean {
  return keysOf(edits).some((key) => {
    const edit = edits[key];
    return edit?.isOpen && !edit.outdated && edit.base !== saved[key];
  });
}

function keysOf<T extends object>(record: T): (keyof T)[] {
  return Object.keys(record) as (keyof T)[];
}
