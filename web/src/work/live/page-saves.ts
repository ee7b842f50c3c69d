/**
 * Saves what a live page sends, without overwriting what others have written meanwhile.
 *
 * The page tells on which revision its value is based. If the dataset has a newer one, entries that the page has added to
 * its list are added to the newest list. Entries or fields that nobody else has changed are changed or removed there, too.
 * Any other change is refused. To find the page's changes, this keeps the values that the page was given: the page may
 * have changed its own copies.
 */

import { isRecord, listOf } from '@norv/shared/json';
import type { LiveDataset } from '@norv/shared/records/live';
import { PAGE_REQUEST_MS } from '../../client/api/live-artifacts.ts';
import { NeverSent, NO_ANSWER, RequestError } from '../../client/http.ts';
import { isMissingAnswer } from '../../client/wishes/repeat.ts';

/** How the host reaches the daemon and the page. */
export interface SaveCalls {
  write: (value: unknown, rev: number, signal: AbortSignal) => Promise<LiveDataset>;
  load: (signal: AbortSignal) => Promise<LiveDataset>;
  /** Gives the page a value that it may not have yet. */
  show: (dataset: LiveDataset) => void;
}

/** The page's last save. */
interface Saved {
  value: unknown;
  rev: number;
  /** The revision that the page had when it sent the value. */
  pageRev: number;
  /** Whether the revision holds exactly this value. Otherwise it also has entries of others. */
  isExact: boolean;
  /** Since this revision, only this page has written. After a merge, the revision that the page had. */
  since: number;
}

const VALUES_MAX = 30;
const MERGES_MAX = 20;
/** The number of attempts to find a save without an answer, and the pause between them. Phones reconnect in seconds. */
const LOOKS_MAX = 10;
const PAUSE_MS = 500;

/** The saves of one loaded page. */
export class PageSaves {
  /** The values that the page was given, by dataset and revision. */
  readonly #given = new Map<string, Map<number, unknown>>();
  readonly #saved = new Map<string, Saved>();
  /** The page's revisions when the person began to enter what is not saved yet, by dataset. */
  #typedOn = new Map<string, number>();
  /** Values and added entries whose save got no answer, as JSON texts by dataset. They may be stored or not. */
  readonly #unsure = new Map<string, Set<string>>();
  readonly #queues = new Map<string, Promise<unknown>>();
  readonly #saveMs: number;

  /**
   * `saveMs` is the time for one save, including the wait for earlier ones. It also keeps a request on a dead line from
   * blocking all later saves.
   */
  constructor(saveMs = PAGE_REQUEST_MS) {
    this.#saveMs = saveMs;
  }

  /** Call it with each value that the page is given. */
  give(name: string, rev: number, value: unknown): void {
    const values = this.#given.get(name) ?? new Map<number, unknown>();
    this.#given.set(name, values);
    values.delete(rev);
    values.set(rev, value);
    for (const old of values.keys()) {
      if (values.size <= VALUES_MAX) break;
      values.delete(old);
    }
  }

  /** Call it when the person begins to enter something, and has saved everything before it. */
  beginInput(): void {
    this.#typedOn = new Map([...this.#given].map(([name, values]) => [name, [...values.keys()].at(-1) ?? 0]));
  }

  /**
   * Saves a value after all earlier ones of the same dataset. `isTyped` says whether the person has entered something
   * that is not saved yet.
   */
  save(
    name: string,
    value: unknown,
    pageRev: number,
    calls: SaveCalls,
    isTyped = false,
  ): Promise<LiveDataset> {
    const signal = AbortSignal.timeout(this.#saveMs);
    const saveNow = () => {
      if (signal.aborted) throw new Error(NO_ANSWER);
      if (isTyped && this.#hasLostItsEntry(name, value, pageRev)) {
        const text = `Nichts gespeichert: Aus „${name}“ hat jemand inzwischen etwas gelöscht oder verschoben.`;
        throw new RequestError(text, 409);
      }
      return this.#save(name, value, pageRev, calls, signal);
    };
    const saved = (this.#queues.get(name) ?? Promise.resolve()).then(saveNow);
    this.#queues.set(
      name,
      saved.catch(() => {}),
    );
    return saved;
  }

  /**
   * Whether the value changes nothing, and others have removed or moved an entry while the person was typing. A form that
   * was open for that entry finds it no longer in the page's newest list, and would call its text saved. Entries that were
   * removed before don't count: many forms save a whole list with what was typed for another one.
   */
  #hasLostItsEntry(name: string, value: unknown, pageRev: number): boolean {
    const given = this.#given.get(name) ?? new Map<number, unknown>();
    const since = Math.max(this.#saved.get(name)?.rev ?? 0, this.#typedOn.get(name) ?? 0);
    // A page that hasn't heard of its own last save may be taking that back.
    if (pageRev < since || textOf(value) !== textOf(given.get(pageRev))) return false;
    const present = new Set(placesIn(value));
    return [...given].some(
      ([rev, earlier]) => rev >= since && placesIn(earlier).some((place) => !present.has(place)),
    );
  }

  async #save(
    name: string,
    value: unknown,
    pageRev: number,
    calls: SaveCalls,
    signal: AbortSignal,
  ): Promise<LiveDataset> {
    const given = this.#given.get(name);
    // At revision 0 the page had no value, and may not have been given one.
    let base = pageRev === 0 ? null : given?.get(pageRev);
    let rev: number | null = pageRev;
    const saved = this.#saved.get(name);
    // The page sends further changes before it hears of its own last save.
    const isBehind = saved !== undefined && saved.since <= pageRev && pageRev < saved.rev;
    if (isBehind && continues(base, saved.value, value, saved.pageRev !== pageRev)) {
      base = saved.value;
      rev = saved.isExact ? saved.rev : null;
    }
    const added = additions(base, value);
    const unsure = this.#unsure.get(name) ?? new Set();
    this.#unsure.set(name, unsure);
    const merge = (newest: unknown) =>
      added
        ? withAdditions(newest, added, unsure)
        : withChanges(newest, base, value, unsure.has(textOf(value)));
    try {
      const { dataset, isExact } = await this.#write(name, value, rev, merge, calls, signal);
      const isNext = saved?.isExact && saved.rev === rev;
      const since = isExact && rev !== null ? (isNext ? saved.since : rev) : pageRev;
      this.#saved.set(name, { value, rev: dataset.rev, pageRev, isExact, since });
      unsure.delete(textOf(value));
      return dataset;
    } catch (error) {
      const isRefused = error instanceof RequestError && !isMissingAnswer(error);
      // A change that never left the page is not stored, even if somebody else has made the same one meanwhile.
      if (!isRefused && !(error instanceof NeverSent)) {
        for (const part of [value, ...(added?.first ?? []), ...(added?.last ?? [])]) unsure.add(textOf(part));
        // Often only the answer is lost. The person would enter the value again, and the page would give it a new id.
        const newest = await loadOnceBack(calls.load, signal);
        const isStored = ({ rev, value: stored }: LiveDataset) =>
          rev > pageRev && [value, merge(stored) ?? value].map(textOf).includes(textOf(stored));
        if (newest && isStored(newest)) {
          calls.show(newest);
          return newest;
        }
      }
      throw signal.aborted ? new Error(NO_ANSWER) : error;
    }
  }

  async #write(
    name: string,
    value: unknown,
    rev: number | null,
    merge: (newest: unknown) => unknown,
    { write, load, show }: SaveCalls,
    signal: AbortSignal,
  ): Promise<{ dataset: LiveDataset; isExact: boolean }> {
    const store = async (next: unknown, onRev: number) => {
      const dataset = await write(next, onRev, signal);
      // A sign-in page between browser and daemon answers successfully, too, but has stored nothing.
      if (!dataset.rev) throw new Error(NO_ANSWER);
      return dataset;
    };
    let refusal: unknown;
    try {
      if (rev !== null) return { dataset: await store(value, rev), isExact: true };
    } catch (error) {
      if (!isConflict(error)) throw error;
      refusal = error;
    }
    let triedRev = rev;
    for (let merges = 0; merges < MERGES_MAX; merges++) {
      const newest = await load(signal);
      // The page was up to date, so the daemon has refused the value for another reason.
      if (newest.rev === triedRev) throw refusal;
      const merged = merge(newest.value);
      if (!merged) {
        show(newest);
        break;
      }
      triedRev = newest.rev;
      try {
        const dataset = await store(merged, newest.rev);
        show(dataset);
        return { dataset, isExact: false };
      } catch (error) {
        if (!isConflict(error)) throw error;
        refusal = error;
      }
    }
    throw new RequestError(
      `„${name}“ hat gerade jemand geändert. Die Seite zeigt den neuen Stand, versuch es noch einmal.`,
      409,
    );
  }
}

/** Loads a dataset, also if the line is down for a moment. Returns null if it stays down, or the daemon refuses. */
async function loadOnceBack(load: SaveCalls['load'], signal: AbortSignal): Promise<LiveDataset | null> {
  for (let looks = 0; looks < LOOKS_MAX && !signal.aborted; looks++) {
    try {
      return await load(signal);
    } catch (error) {
      if (!isMissingAnswer(error)) return null;
    }
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
  return null;
}

const isConflict = (error: unknown): boolean => error instanceof RequestError && error.status === 409;

const textOf = (value: unknown): string => JSON.stringify(value) ?? 'null';

/** Entries that were added at the beginning and at the end of a list. */
interface Additions {
  /** The list without the added entries. */
  old: readonly unknown[];
  first: readonly unknown[];
  last: readonly unknown[];
}

/** Returns the entries that `next` has in addition to `base`. Null if anything else is different. */
function additions(base: unknown, next: unknown): Additions | null {
  const old = base === null ? [] : base;
  if (!Array.isArray(old) || !Array.isArray(next)) return null;
  const [oldTexts, texts] = [old.map(textOf), next.map(textOf)];
  for (let from = 0; from <= next.length - old.length; from++) {
    if (!oldTexts.every((text, index) => text === texts[from + index])) continue;
    return { old, first: next.slice(0, from), last: next.slice(from + old.length) };
  }
  return null;
}

/**
 * Adds entries to a newer list. An entry that is already there is not added again if it has an id, or if its first save
 * may have succeeded. Entries without ids can be equal, so each one that the page doesn't know yet stands for only one
 * of the added ones. Returns null if the value is no list, or contains another state of an entry.
 */
function withAdditions(
  newest: unknown,
  { old, first, last }: Additions,
  unsure: ReadonlySet<string>,
): unknown[] | null {
  const list = newest === null ? [] : newest;
  if (!Array.isArray(list)) return null;
  const texts = new Set(list.map(textOf));
  const arrived = countOf(list.map(textOf));
  for (const [text, count] of countOf(old.map(textOf))) arrived.set(text, (arrived.get(text) ?? 0) - count);
  const taken = new Set(list.map(idOf));
  let isRefused = false;
  const free = (entries: readonly unknown[]) =>
    entries.flatMap((entry) => {
      const id = idOf(entry);
      const text = textOf(entry);
      if (id === null) {
        const count = arrived.get(text) ?? 0;
        if (!unsure.has(text) || count <= 0) return [entry];
        arrived.set(text, count - 1);
        return [];
      }
      if (texts.has(text)) return [];
      // The id may be the number of an order. With another one, a mark such as "paid" would belong to another order.
      if (taken.has(id)) isRefused = true;
      return [entry];
    });
  const merged = [...free(first), ...list, ...free(last)];
  return isRefused ? null : merged;
}

/**
 * Makes the page's changes of single entries or fields in a newer value, adds its new fields, and leaves out the entries
 * that it has removed. Returns null if somebody else has changed one of them, or if the page has also moved something or
 * added an entry to a list. Two people who each take one piece from a stock write the same number, so equal changes count
 * as the page's own only if an earlier save of them got no answer (`isUnsure`).
 */
function withChanges(newest: unknown, base: unknown, next: unknown, isUnsure: boolean): unknown {
  const [old, own, now] = [partsOf(base), partsOf(next), partsOf(newest)];
  if (!old || !own || !now) return null;
  // A new field of an object has no place that could be wrong.
  const known = isRecord(next) ? [...own.keys()].filter((key) => old.has(key)) : [...own.keys()];
  const left = isRecord(next) ? [...old.keys()] : [...old.keys()].filter((key) => own.has(key));
  if (textOf(left) !== textOf(known)) return null;
  const changed = [...new Set([...old.keys(), ...own.keys()])].filter((key) => old.get(key) !== own.get(key));
  const isStored = isUnsure && changed.every((key) => now.get(key) === own.get(key));
  if (!isStored && changed.some((key) => now.get(key) !== old.get(key))) return null;
  if (isRecord(newest) && isRecord(next)) {
    return { ...newest, ...Object.fromEntries(changed.map((key) => [key, next[key]])) };
  }
  // Entries with the same id can't be told apart.
  const isUnique = Array.isArray(next) && own.size === next.length && old.size === listOf(base).length;
  if (!Array.isArray(newest) || !isUnique) return null;
  const entries = new Map(next.map((entry) => [keyOf(entry), entry]));
  const replaced = new Set(changed);
  return newest
    .filter((entry) => !replaced.has(keyOf(entry)) || entries.has(keyOf(entry)))
    .map((entry) => (replaced.has(keyOf(entry)) ? entries.get(keyOf(entry)) : entry));
}

function countOf(texts: readonly string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const text of texts) counts.set(text, (counts.get(text) ?? 0) + 1);
  return counts;
}

function idOf(entry: unknown): string | number | null {
  if (!isRecord(entry)) return null;
  return typeof entry.id === 'string' || typeof entry.id === 'number' ? entry.id : null;
}

/**
 * Returns where a form finds the entries of a value, at any depth: by their ids, or in an object by their names, such as
 * the days of a plan. A card on a board also has another place once it is in another column.
 */
function placesIn(value: unknown, around = ''): string[] {
  const parts: [string | number, unknown][] = Array.isArray(value)
    ? value.map((entry, index) => [idOf(entry) ?? index, entry])
    : Object.entries(isRecord(value) ? value : {}).filter(
        ([, part]) => Array.isArray(part) || isRecord(part),
      );
  return parts.flatMap(([name, part]) => {
    const place = `${around} ${name}`;
    return [place, ...placesIn(part, place)];
  });
}

const keyOf = (entry: unknown): string => String(idOf(entry) ?? textOf(entry));

/**
 * Whether the page has made `next` from its own `earlier` value. Otherwise it has started from `base` again, and `next`
 * would undo the changes between them. The value from which it differs less counts. If both are equally near, the page
 * has started from `base` if it got that after it had sent `earlier`.
 */
function continues(base: unknown, earlier: unknown, next: unknown, isBaseNewer: boolean): boolean {
  const [old, own, now] = [partsOf(base), partsOf(earlier), partsOf(next)];
  if (!old || !own || !now || textOf(base) === textOf(next)) return true;
  const [fromOwn, fromBase] = [countChanges(own, now), countChanges(old, now)];
  return fromOwn < fromBase || (fromOwn === fromBase && !isBaseNewer);
}

function countChanges(before: ReadonlyMap<string, string>, after: ReadonlyMap<string, string>): number {
  const keys = new Set([...before.keys(), ...after.keys()]);
  return [...keys].filter((key) => before.get(key) !== after.get(key)).length;
}

/** Returns the entries of a list by id or text, or the fields of an object. Null for other values. */
function partsOf(value: unknown): Map<string, string> | null {
  if (isRecord(value)) return new Map(Object.entries(value).map(([name, field]) => [name, textOf(field)]));
  const list = value ?? [];
  if (!Array.isArray(list)) return null;
  const parts = new Map<string, string>();
  for (const entry of list) {
    const text = textOf(entry);
    const key = keyOf(entry);
    parts.set(key, (parts.get(key) ?? '') + text);
  }
  return parts;
}
