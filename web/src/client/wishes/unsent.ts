/**
 * Texts and files that a person has not sent yet. Each window has its own in its session storage, and finds them there
 * after a reload. That storage ends with the window, so a copy of each value is a kept entry. When a window is closed,
 * the next one that shows the same field takes the value over.
 */

import { UNSENT_MAX_AGE_MS } from '@norv/shared/wishes';
import { keptList, personAndServer, randomId } from './kept.ts';

const WINDOW = 'norv.unsent-window';
/** The id of this window, also after a reload. */
const OWN = readSession()[WINDOW] ?? randomId();
writeSession(WINDOW, OWN);

interface Copy {
  key: string;
  value: string;
  /** When the value was stored, in epoch milliseconds. */
  stored: number;
  /** Another window has handed the value over, which therefore joins what the field contains. */
  isHandedOver?: boolean;
}

export interface UnsentValues {
  /** The values that this window had before it was loaded again. */
  restored(): [key: string, value: string][];
  /** Stores a value, and removes it if it is empty. */
  keep(key: string, value: string): void;
  /**
   * Takes over a value that a closed window has left or another one has handed over. A field that `isFilled` only gets
   * the latter, so that no old text joins a new one. Returns undefined if there is none.
   */
  takeLeft(key: string, isFilled: boolean): string | undefined;
  /** Hands a value over to the window that shows its field next. */
  handOver(key: string, value: string): void;
}

/** Creates the values of a kind. Call this function once for each kind. */
export function unsentValues(kind: 'draft' | 'files'): UnsentValues {
  const prefix = `norv.${kind}.`;
  const idOf = (key: string) => `${OWN} ${key}`;
  const copies = keptList<Copy>(kind, (id, copy) => {
    const value = id === idOf(copy.key) && readSession()[prefix + copy.key];
    // After a reload, this window goes on with its value, which can be newer than the copy.
    if (value) copies.keep(id, { ...copy, value });
    else if (isOld(copy)) copies.takeLeft(isOld);
  });
  return {
    restored: () =>
      Object.entries(readSession()).flatMap(([name, value]) =>
        name.startsWith(prefix) ? [[name.slice(prefix.length), value]] : [],
      ),
    keep(key, value) {
      writeSession(prefix + key, value);
      // While a page starts, the copy of the page before stays as it is.
      if (!personAndServer()) return;
      copies.keep(idOf(key), { key, value, stored: Date.now() });
      // Right after a reload, the entry belongs to the page before, and only its owner can drop it.
      if (!value) copies.drop(idOf(key));
    },
    takeLeft: (key, isFilled) =>
      copies.takeLeft((copy) => copy.key === key && (!isFilled || copy.isHandedOver === true))?.value,
    handOver: (key, value) =>
      copies.leave(randomId(), { key, value, stored: Date.now(), isHandedOver: true }),
  };
}

/** Call `takeLeft` then, because another window may have been closed or has handed a value over. */
export function onFocus(listener: () => void): () => void {
  window.addEventListener('focus', listener);
  return () => window.removeEventListener('focus', listener);
}

/**
 * Empties this window's own storage. Call when the browser no longer belongs to a person, because the next one can be
 * somebody else. The texts come back to the person who wrote them, from their copies.
 */
export function forgetWindow(): void {
  for (const name of Object.keys(readSession())) writeSession(name, '');
}

/** Cards that were decided elsewhere leave their texts behind. */
function isOld({ stored }: Copy): boolean {
  return Date.now() - stored > UNSENT_MAX_AGE_MS;
}

function readSession(): Record<string, string> {
  try {
    return { ...sessionStorage };
  } catch {
    return {};
  }
}

function writeSession(name: string, value: string): void {
  try {
    if (value) sessionStorage.setItem(name, value);
    else sessionStorage.removeItem(name);
  } catch {
    // Without storage, the value only lasts until the page is closed.
  }
}
