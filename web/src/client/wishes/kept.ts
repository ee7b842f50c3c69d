/**
 * Kept entries: the messages, decisions, stops and files that the daemon doesn't have yet, and texts that are still
 * being written (`unsent.ts`). They lie in the browser's local storage, so that they survive the page, and another
 * window goes on with them if this one is closed. One window at a time takes care of each entry, and regularly notes
 * that it is still open. All windows see all entries, because a person may write "Halt!" in one window after a click in
 * another.
 */

import { selectMyUserId } from '../selectors.ts';
import { sharedValue } from '../shared-value.ts';
import { readStoredJson, removeStorage, writeStorage } from '../storage.ts';
import { getAppState, subscribeAppState } from '../store.ts';
import type { Turn } from './order.ts';

const ENTRY = 'norv.kept.';
const WINDOW = 'norv.window.';
const SIGN_MS = 5000;
/** Some browsers stop hidden pages, which then lose their entries to a visible one. */
const GONE_MS = 15_000;
/** How long a window has to answer the sign of another one. */
const ANSWER_MS = 1000;
/** Longer than any hidden page goes without a sign. A closed window has none, and so counts as gone at once. */
const SURELY_GONE_MS = 24 * 3_600_000;

interface Entry {
  /** The window that takes care of the entry. */
  window: string;
  place: string | null;
  since: number;
  value: unknown;
  /** The place of the entry's request among all unanswered ones. Missing while no other request has to wait for it. */
  turn?: Turn | undefined;
}

/** The id of this window, until the page is loaded again. */
const OWN = randomId();
const own = new Set<string>();
/** The entries that the browser can't store. They last as long as the page. */
const unstored = new Map<string, Entry>();
const lists = new Map<string, (id: string, value: unknown) => void>();
const changes = sharedValue(0);
let signs: ReturnType<typeof setInterval> | undefined;
/** The page is ending. Its broken requests still change entries, which must not make it look open. */
let isEnding = false;

export function randomId(): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) =>
    byte.toString(16).padStart(2, '0'),
  ).join('');
}

export interface KeptList<T> {
  /**
   * Stores an entry, or its new value. If the browser can't store it, the entry only lasts as long as the page. With
   * `turn`, the requests of all windows wait for it as `setTurn` says.
   */
  keep(id: string, value: T, turn?: Turn): void;
  drop(id: string): void;
  /**
   * Drops all entries that match, except the one with this id. Other windows learn through `isOurs` that their entries
   * are gone.
   */
  dropOthers(id: string, matches: (value: T) => boolean): void;
  /** The entries of all windows. */
  all(): T[];
  /** Whether this window still takes care of the entry. Ask before each step that only one window may take. */
  isOurs(id: string): boolean;
  /** Lets the requests of all windows wait for the entry's request. Without `turn`, they no longer wait for it. */
  setTurn(id: string, turn?: Turn): void;
  /** Removes and returns an entry that a closed window has left, or that `leave` has stored. */
  takeLeft(matches: (value: T) => boolean): T | undefined;
  /** Stores an entry for the window that takes it first. */
  leave(id: string, value: T): void;
}

/**
 * Creates the list for a kind of entries. Call this function once for each kind. `resume` gets the entries of earlier
 * pages and closed windows, and must keep those with which this window goes on.
 */
export function keptList<T>(kind: string, resume: (id: string, value: T) => void): KeptList<T> {
  const keyOf = (id: string) => `${ENTRY}${kind}.${id}`;
  lists.set(kind, (id, value) => resume(id, value as T));
  // Wait until this function has returned, because `resume` uses the list.
  queueMicrotask(takeOver);
  const isOurs = (id: string) => read(keyOf(id))?.window === OWN;
  return {
    keep: (id, value, turn) => write(keyOf(id), value, turn),
    drop(id) {
      if (isOurs(id)) remove(keyOf(id));
      own.delete(keyOf(id));
      if (own.size === 0) leave();
    },
    dropOthers(id, matches) {
      for (const { key, value } of entries(keyOf(''))) {
        if (key !== keyOf(id) && matches(value as T)) remove(key);
      }
    },
    all: () => entries(keyOf('')).map(({ value }) => value as T),
    isOurs,
    setTurn(id, turn) {
      const entry = read(keyOf(id));
      if (entry?.window === OWN) write(keyOf(id), entry.value, turn);
    },
    takeLeft(matches) {
      const left = entries(keyOf('')).find(
        ({ window, value }) => isGone(window, SURELY_GONE_MS) && matches(value as T),
      );
      if (left) remove(left.key);
      return left?.value as T | undefined;
    },
    leave(id, value) {
      const entry: Entry = { window: '', place: personAndServer(), since: Date.now(), value };
      writeStorage(keyOf(id), JSON.stringify(entry));
    },
  };
}

/** The turns of all windows that are open. */
export function allTurns(): Turn[] {
  // The turns of a closed window count until another window has had the time to take over its entries. A new page takes
  // over messages only when it has loaded the composer, and an approval must not overtake them until then.
  const isNew = performance.now() < 2 * GONE_MS;
  return entries().flatMap(({ window, turn }) =>
    turn && (isNew || !isGone(window, 2 * GONE_MS)) ? [turn] : [],
  );
}

/**
 * Resolves when any window changes an entry, and otherwise after some seconds, because a window may be gone by then.
 * Call only while this window has entries.
 */
export function nextChange(): Promise<void> {
  return new Promise((resolve) => {
    const unsubscribe = changes.subscribe(() => {
      unsubscribe();
      resolve();
    });
  });
}

function changed(): void {
  changes.set(changes.get() + 1);
}

function read(key: string): Entry | null {
  return unstored.get(key) ?? (readStoredJson(key) as Entry | null);
}

function write(key: string, value: unknown, turn?: Turn): void {
  const since = read(key)?.since ?? Date.now();
  const entry: Entry = { window: OWN, place: personAndServer(), since, value, turn };
  unstored.delete(key);
  try {
    // The sign comes first, or another window could take the entry over at once.
    if (!isEnding) localStorage.setItem(WINDOW + OWN, String(Date.now()));
    localStorage.setItem(key, JSON.stringify(entry));
  } catch {
    unstored.set(key, entry);
  }
  own.add(key);
  signs ??= setInterval(giveSign, SIGN_MS);
  changed();
}

function remove(key: string): void {
  own.delete(key);
  unstored.delete(key);
  removeStorage(key);
  changed();
}

/**
 * Gives a sign, and takes over what is left once the other windows have answered it. Their own signs may be old after a
 * sleep, or because browsers slow down the timers of hidden pages.
 */
function giveSign(): void {
  const given = Date.now();
  writeStorage(WINDOW + OWN, String(given));
  setTimeout(() => {
    if (Date.now() - given < GONE_MS) return takeOver();
    // The machine may have slept since the sign. Then the other windows need another one to answer. It is the last one,
    // because the timers of hidden pages can always be this late.
    writeStorage(WINDOW + OWN, String(Date.now()));
    setTimeout(takeOver, ANSWER_MS);
  }, ANSWER_MS);
  changed();
}

/** Lets other windows take over the entries. */
function leave(): void {
  clearInterval(signs);
  signs = undefined;
  removeStorage(WINDOW + OWN);
}

function isGone(window: string, afterMs: number): boolean {
  return window !== OWN && Date.now() - Number(readStoredJson(WINDOW + window)) > afterMs;
}

/** The person and the server, because both can change at one address. Null until the snapshot is there. */
export function personAndServer(): string | null {
  const state = getAppState();
  return state.app && `${state.app.workspaces[0]?.id} ${selectMyUserId(state)}`;
}

/** Takes over the entries of windows that are gone, the oldest first. */
function takeOver(): void {
  if (!personAndServer()) return;
  const left = entries().filter(({ window }) => isGone(window, GONE_MS));
  for (const { key, value } of left.sort((a, b) => a.since - b.since)) {
    const [kind = ''] = key.slice(ENTRY.length).split('.', 1);
    lists.get(kind)?.(key.slice(`${ENTRY}${kind}.`.length), value);
  }
}

/** Removes the signs of windows that ended without a word, so that their entries can be taken over at once. */
async function forgetEndedWindows(): Promise<void> {
  // Some browsers have no locks, or refuse them.
  const held = (await window.navigator.locks?.query().catch(() => null))?.held;
  if (!held) return;
  const isEnded = (key: string) => key.startsWith(WINDOW) && !held.some(({ name }) => name === key);
  for (const key of storedKeys().filter(isEnded)) removeStorage(key);
}

/** The entries of this person, in all windows. */
function entries(start = ENTRY): (Entry & { key: string })[] {
  const here = personAndServer();
  return [...new Set([...unstored.keys(), ...storedKeys()])].flatMap((key) => {
    const entry = key.startsWith(start) && read(key);
    return entry && entry.place === here ? [{ ...entry, key }] : [];
  });
}

function storedKeys(): string[] {
  try {
    return Object.keys(localStorage);
  } catch {
    return [];
  }
}

if (typeof window !== 'undefined') {
  // Fields take over what ended windows have left as soon as they are shown.
  void forgetEndedWindows();
  const unsubscribe = subscribeAppState(() => {
    if (!personAndServer()) return;
    unsubscribe();
    void forgetEndedWindows().finally(takeOver);
    // Without locks, a page that ended without a word seems to be there for a while.
    setTimeout(takeOver, GONE_MS);
  });
  // The browser ends the lock with the page, also when it crashes or a phone throws it away.
  window.navigator.locks?.request(WINDOW + OWN, () => new Promise(() => {})).catch(() => {});
  window.addEventListener('pagehide', () => {
    isEnding = true;
    leave();
  });
  // The browser may show the same page again.
  window.addEventListener('pageshow', () => {
    isEnding = false;
    if (own.size > 0) signs ??= setInterval(giveSign, SIGN_MS);
    giveSign();
  });
  window.addEventListener('focus', giveSign);
  window.addEventListener('storage', ({ key, newValue }) => {
    // A page that is being closed still gets the signs of other windows, and must stay gone.
    if (isEnding) return;
    if (key?.startsWith(WINDOW) && newValue === null) giveSign();
    // The events of hidden pages arrive in time, unlike their timers.
    const isSilent = own.size > 0 && Date.now() - Number(readStoredJson(WINDOW + OWN)) > SIGN_MS;
    if (isSilent) writeStorage(WINDOW + OWN, String(Date.now()));
    if (key?.startsWith(ENTRY)) changed();
  });
}
