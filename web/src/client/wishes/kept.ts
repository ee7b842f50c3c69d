/**
 * Kept entries: the messages, decisions, stops and files that the daemon doesn't have yet. They lie in the browser's
 * local storage, so that they survive the page, and another window goes on with them if this one is closed. One window
 * at a time takes care of each entry, and regularly notes that it is still open.
 */

import { fields } from '@norv/shared/json';
import { selectMyUserId } from '../selectors.ts';
import { readStoredJson, writeStorage } from '../storage.ts';
import { getAppState, subscribeAppState } from '../store.ts';

const ENTRY = 'norv.kept.';
const WINDOW = 'norv.window.';
const SIGN_MS = 5000;
/** Browsers slow down the timers of hidden pages, which then may lose their entries to a visible one. */
const GONE_MS = 15_000;

/** The id of this window, until the page is loaded again. */
const OWN = randomId();
const own = new Set<string>();
const lists = new Map<string, (id: string, value: unknown) => void>();
let signs: ReturnType<typeof setInterval> | undefined;

export function randomId(): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) =>
    byte.toString(16).padStart(2, '0'),
  ).join('');
}

export interface KeptList<T> {
  /** Stores an entry, or its new value. Returns false if the browser can't: then it lasts as long as the page. */
  keep(id: string, value: T): boolean;
  drop(id: string): void;
  /**
   * Drops all entries that match, except the one with this id. Other windows learn through `isOurs` that their entries
   * are gone.
   */
  dropOthers(id: string, matches: (value: T) => boolean): void;
  /** Whether this window still takes care of the entry. Ask before each step that only one window may take. */
  isOurs(id: string): boolean;
}

/** A kind of entries. `resume` gets those of earlier pages and closed windows. Call it once for each kind. */
export function keptList<T>(kind: string, resume: (id: string, value: T) => void): KeptList<T> {
  const keyOf = (id: string) => `${ENTRY}${kind}.${id}`;
  lists.set(kind, (id, value) => resume(id, value as T));
  takeOver();
  const isOurs = (id: string) => !own.has(keyOf(id)) || fields(readStoredJson(keyOf(id))).window === OWN;
  return {
    keep: (id, value) => write(keyOf(id), value),
    drop(id) {
      const isHere = own.has(keyOf(id)) && isOurs(id);
      own.delete(keyOf(id));
      if (isHere) localStorage.removeItem(keyOf(id));
      if (own.size === 0) leave();
    },
    dropOthers(id, matches) {
      for (const key of storedKeys()) {
        const entry = fields(readStoredJson(key));
        const isMeant = key.startsWith(keyOf('')) && key !== keyOf(id) && entry.place === personAndServer();
        if (isMeant && matches(entry.value as T)) localStorage.removeItem(key);
      }
    },
    isOurs,
  };
}

function write(key: string, value: unknown, since: unknown = Date.now()): boolean {
  try {
    // The sign comes first, or another window could take the entry over at once.
    localStorage.setItem(WINDOW + OWN, String(Date.now()));
    localStorage.setItem(key, JSON.stringify({ window: OWN, place: personAndServer(), since, value }));
  } catch {
    return false;
  }
  own.add(key);
  signs ??= setInterval(giveSign, SIGN_MS);
  return true;
}

function giveSign(): void {
  if (own.size > 0) writeStorage(WINDOW + OWN, String(Date.now()));
}

/** Lets other windows take over the entries. */
function leave(): void {
  clearInterval(signs);
  signs = undefined;
  try {
    localStorage.removeItem(WINDOW + OWN);
  } catch {
    // Nothing was stored either.
  }
}

/** The person and the server, because both can change at one address. Null until the snapshot is there. */
export function personAndServer(): string | null {
  const state = getAppState();
  return state.app && `${state.app.workspaces[0]?.id} ${selectMyUserId(state)}`;
}

/** Takes over the entries of windows that are gone, the oldest first. */
function takeOver(): void {
  const here = personAndServer();
  if (!here) return;
  const entries = storedKeys().flatMap((key) => {
    const { window, place, since, value } = fields(readStoredJson(key));
    return place === here && window !== OWN ? [{ key, window, since, value }] : [];
  });
  entries.sort((a, b) => Number(a.since) - Number(b.since));
  for (const { key, window, since, value } of entries) {
    const [kind = '', id = ''] = key.slice(ENTRY.length).split('.');
    const resume = lists.get(kind);
    const sign = Number(readStoredJson(WINDOW + String(window)));
    if (resume && Date.now() - sign > GONE_MS && write(key, value, since)) resume(id, value);
  }
}

function storedKeys(): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(ENTRY));
  } catch {
    return [];
  }
}

if (typeof window !== 'undefined') {
  const unsubscribe = subscribeAppState(() => {
    if (!personAndServer()) return;
    unsubscribe();
    takeOver();
    // A page that ended without a word, as on a phone, seems to be there for a while.
    setTimeout(takeOver, GONE_MS);
  });
  window.addEventListener('pagehide', leave);
  // The browser may show the same page again.
  window.addEventListener('pageshow', () => {
    if (own.size > 0) signs ??= setInterval(giveSign, SIGN_MS);
    giveSign();
  });
  window.addEventListener('focus', takeOver);
  window.addEventListener('storage', ({ key, newValue }) => {
    if (key?.startsWith(WINDOW) && newValue === null) takeOver();
  });
}
