/** What a person has made of one field of a saved record. */
export interface FieldEdit {
  value: unknown;
  /** The saved value that the person began with. */
  base: unknown;
  /** False once the value is saved: then it only stands in for the saved one until that arrives. */
  isOpen: boolean;
  /** The saved value from before the last save. Until the record has a newer one, it says nothing. */
  outdated?: { value: unknown };
}

export type Edits<T> = { readonly [K in keyof T]?: FieldEdit };

/** The edits after the person has changed a field. */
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

/** The edits without those that are no longer needed, because the field follows its saved value again. */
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
 * The edits after `sent` was saved while the record was `before`. `stored` are the values as the daemon keeps them. What
 * was typed during the save stays open.
 */
export function noteSaved<T extends object>(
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

/** The record with the edits put in. */
export function withEdits<T extends object>(edits: Edits<T>, saved: T): T {
  const values = { ...saved };
  for (const key of keysOf(edits)) if (edits[key]) values[key] = edits[key].value as T[typeof key];
  return values;
}

/** The fields that are to be saved. */
export function changedFields<T extends object>(edits: Edits<T>): Partial<T> {
  const changed: Partial<T> = {};
  for (const key of keysOf(edits)) if (edits[key]?.isOpen) changed[key] = edits[key].value as T[typeof key];
  return changed;
}

/** Whether somebody else has saved another value since the person began to edit one. */
export function isOvertaken<T extends object>(edits: Edits<T>, saved: T): boolean {
  return keysOf(edits).some((key) => {
    const edit = edits[key];
    return edit?.isOpen && !edit.outdated && edit.base !== saved[key];
  });
}

function keysOf<T extends object>(record: T): (keyof T)[] {
  return Object.keys(record) as (keyof T)[];
}
