import { type Fields, fields, isRecord, listOf } from '@norv/shared/json';
import { lazily } from '@norv/shared/lazily';
import { cutWithEllipsis } from '@norv/shared/text';
import { grouped } from '#base/grouped.ts';
import { withoutEqual } from '#base/without-equal.ts';
import { listedIn, missingEntries } from './datasets/lists.ts';
import { ownEntry } from './schema.ts';
import { jsonText } from './text.ts';

const VALUE_MAX_CHARS = 80;
const MAX_LINES = 40;
/** The longest description of the changes inside one field, so that a rearranged board fits into an agent's answer. */
const PART_MAX_CHARS = 2000;

type Entry = Record<string, unknown> & { id: string | number };
/** Returns where entries were before. It is slow for large values, and needed only when entries come or go. */
type FormerStates = () => ReadonlyMap<unknown, unknown>;

/**
 * Describes in a few lines how a value has changed, so that a woken agent does not need the old value. Returns null if
 * the value is the same, and an empty text if only the order of entries with ids has changed.
 */
export function describeChange(before: unknown, after: unknown, maxLines = MAX_LINES): string | null {
  return describePart(
    before,
    after,
    lazily(() => formerStates(before, after)),
    maxLines,
  );
}

function describePart(
  before: unknown,
  after: unknown,
  former: FormerStates,
  maxLines: number,
): string | null {
  if (jsonText(before) === jsonText(after)) return null;
  const lines = changeLines(before, after, former);
  const more = lines.length - maxLines;
  return (more > 0 ? [...lines.slice(0, maxLines), `… und ${more} weitere`] : lines).join('\n');
}

/**
 * Returns the entries and long texts that a change has removed or replaced, also inside entries. Its description shortens
 * them, and an agent needs them whole to bring them back. A card that is now in another column is not lost.
 */
export function lostParts(before: unknown, after: unknown): unknown[] {
  const missing = missingParts(before, after);
  const left = new Map<unknown, unknown>();
  if (missing.some(isEntry)) {
    for (const [entry, old] of formerStates(before, after)) left.set(old, entry);
  }
  return missing.flatMap((part) => (left.has(part) ? missingParts(part, left.get(part)) : [part]));
}

/**
 * Returns for entries of `after` the same ones in `before`, so that a card is found again which somebody has dragged to
 * another column. Where several entries have an id, such as those of a person on a rota, only those with equal fields are
 * the same, and only if none of them is missing.
 */
function formerStates(before: unknown, after: unknown): Map<unknown, unknown> {
  const [old, next] = [before, after].map((value) => grouped(entriesInside(value), ([key]) => key));
  const states = new Map<unknown, unknown>();
  for (const [key, entries] of next ?? []) {
    const former = old?.get(key) ?? [];
    const isOnly = former.length === 1 && entries.length === 1;
    const textOf = ([, entry]: [string, Entry]) => (isOnly ? null : textAround(entry));
    const left = grouped(former, textOf);
    for (const [text, same] of grouped(entries, textOf)) {
      const earlier = left.get(text) ?? [];
      if (earlier.length > same.length) continue;
      for (const [place, [, entry]] of earlier.entries()) states.set(same[place]?.[1], entry);
    }
  }
  return states;
}

/**
 * Returns the entries with ids at all depths, each with its depth and id as a key: a column is never the same as a card.
 */
function entriesInside(value: unknown, level = 0): [string, Entry][] {
  if (!Array.isArray(value))
    return Object.values(fields(value)).flatMap((part) => entriesInside(part, level));
  return value.flatMap((part) => {
    const inside = entriesInside(part, level + 1);
    return isEntry(part) ? [[`${level} ${part.id}`, part], ...inside] : inside;
  });
}

function missingParts(before: unknown, after: unknown): unknown[] {
  if (typeof before === 'string') {
    const isLeft = typeof after === 'string' && after.includes(before);
    return before.length <= VALUE_MAX_CHARS || isLeft ? [] : [before];
  }
  const inFields = Object.entries(fields(before)).flatMap(([name, part]) => {
    const next = ownEntry(fields(after), name);
    if (Array.isArray(part)) return missingFromList(part, listOf(next));
    return typeof part === 'string' || (isRecord(part) && isRecord(next)) ? missingParts(part, next) : [];
  });
  const unnamed = new Map(listedIn(after).map((entry) => [textAround(entry), entry]));
  const inUnnamed = missingEntries(before, after).flatMap((entry) => {
    if (isEntry(entry)) return [];
    const text = textAround(entry);
    return text !== null && unnamed.has(text) ? missingParts(entry, unnamed.get(text)) : [entry];
  });
  return [...inUnnamed, ...missingFromList(listOf(before), listOf(after)), ...inFields];
}

/** Returns the entries with ids that a list lacks, and the missing parts of those that have changed. */
function missingFromList(before: readonly unknown[], after: readonly unknown[]): unknown[] {
  const [entries, left] = [before.filter(isEntry), after.filter(isEntry)];
  // Of an order that came twice, a changed state is compared with the changed one.
  const states = new Map(
    [...left, ...withoutEqual(left, entries, jsonText)].map((entry) => [String(entry.id), entry]),
  );
  return withoutEqual(entries, left, jsonText).flatMap((entry) => {
    const same = states.get(String(entry.id));
    return same ? missingParts(entry, same) : [entry];
  });
}

/**
 * Returns an entry as text without its lists of entries that have ids: a column without an id is the same one if only
 * its cards have changed. Null if there is nothing else in it.
 */
function textAround(entry: unknown): string | null {
  const isList = (value: unknown) => Array.isArray(value) && value.every(isEntry);
  const others = Object.entries(fields(entry)).filter(([, value]) => !isList(value));
  return others.length > 0 ? jsonText(others) : null;
}

function changeLines(before: unknown, after: unknown, former: FormerStates): string[] {
  if (isRecord(before) && isRecord(after)) return fieldLines(before, after, former);
  const [oldList, newList] = [before ?? [], after ?? []];
  if (!Array.isArray(oldList) || !Array.isArray(newList)) return [`${short(before)} → ${short(after)}`];
  const entries = [...oldList, ...newList];
  const isShort = [before, after].every((value) => jsonText(value).length <= VALUE_MAX_CHARS);
  if (entries.length > 0 && isShort && !entries.some(isEntry)) return [`${short(before)} → ${short(after)}`];
  // A shop's list can also have entries without an id, such as the test of its webhook.
  return [
    ...entryLines(oldList.filter(isEntry), newList.filter(isEntry), former),
    ...placeLines(oldList, newList, former),
  ];
}

const isEntry = (value: unknown): value is Entry =>
  isRecord(value) && (typeof value.id === 'string' || typeof value.id === 'number');

/**
 * Describes the changes of entries with ids. Shops send an order again when it changes, so several entries can have the
 * same id. Pages show them as one, in which a later entry keeps the fields that only an earlier one has, such as the
 * people's own notes. A new one of them is therefore compared with this state.
 */
function entryLines(before: readonly Entry[], after: readonly Entry[], former: FormerStates): string[] {
  const shown = new Map<string, Entry>();
  const show = (entry: Entry) => {
    const state = { ...shown.get(String(entry.id)), ...entry };
    shown.set(String(entry.id), state);
    return state;
  };
  before.forEach(show);
  const changed = grouped(withoutEqual(before, after, jsonText), ({ id }) => String(id));
  const kept = new Set(after.map(({ id }) => String(id)));
  const lines = withoutEqual(after, before, jsonText).flatMap((entry) => {
    const id = String(entry.id);
    const [edited, previous] = [changed.get(id)?.shift(), shown.get(id)];
    const state = show(entry);
    if (!previous) {
      const old = former().get(entry);
      if (!isRecord(old)) return [`+ ${label(entry)} neu: ${short(entry)}`];
      return [`~ ${[`${label(entry)} hierher verschoben`, ...fieldLines(old, entry, former)].join(', ')}`];
    }
    const changes = edited ? fieldLines(edited, entry, former) : fieldLines(previous, state, former);
    return changes.length > 0 ? [`~ ${label(entry)}: ${changes.join(', ')}`] : [];
  });
  const removed = before.filter(({ id }) => !kept.has(String(id)));
  const left = new Set<unknown>(removed.length > 0 ? former().values() : []);
  return [
    ...lines,
    ...removed.map((entry) => `- ${label(entry)} ${left.has(entry) ? 'verschoben' : 'entfernt'}`),
  ];
}

/**
 * Describes the changes of entries without ids, such as the messages of a contact form. Names them by their places,
 * because the beginning of the list would look the same after each new message.
 */
function placeLines(before: readonly unknown[], after: readonly unknown[], former: FormerStates): string[] {
  // The places of equal entries, the last one first, so that `pop` returns the first one.
  const unnamed = [...before.entries()].filter(([, entry]) => !isEntry(entry)).reverse();
  const places = grouped(unnamed, ([, entry]) => jsonText(entry));
  const added = [...after.entries()].filter(
    ([, entry]) => !isEntry(entry) && places.get(jsonText(entry))?.pop() === undefined,
  );
  const removed = new Set(
    [...places.values()].flatMap((left) => left.map(([place]) => place)).sort((a, b) => a - b),
  );
  const lines = added.map(([place, entry]) => {
    // Entries move up when others are deleted. In a list that was replaced, comparing all of them would take too long.
    const candidates = removed.size > MAX_LINES ? [place] : [place, ...removed];
    const from = candidates.find((one) => removed.has(one) && isEdited(before[one], entry));
    if (from === undefined) return `+ Eintrag ${place + 1} neu: ${short(entry)}`;
    removed.delete(from);
    return `~ Eintrag ${place + 1}: ${fieldLines(fields(before[from]), fields(entry), former).join(', ')}`;
  });
  return [...lines, ...[...removed].map((place) => `- ${short(before[place])} entfernt`)];
}

/**
 * Whether `after` is the same entry without an id, in which people have changed something. Another customer's message
 * that has taken its place has another name, and few fields in common with it. What is in a column or a day says nothing
 * about that.
 */
function isEdited(before: unknown, after: unknown): boolean {
  if (!isRecord(before) || !isRecord(after)) return false;
  // A title names nobody: two customers can both want a "Haarschnitt".
  if (typeof before.name === 'string' && before.name === after.name) return true;
  const own = Object.entries(before).filter(([, value]) => !isRecord(value) && !Array.isArray(value));
  const kept = own.filter(([name, value]) => jsonText(value) === jsonText(ownEntry(after, name)));
  return kept.length * 2 >= own.length;
}

function fieldLines(before: Fields, after: Fields, former: FormerStates): string[] {
  const names = new Set([...Object.keys(before), ...Object.keys(after)]);
  return [...names].flatMap((name) => {
    const from = Object.hasOwn(before, name) ? before[name] : undefined;
    const to = Object.hasOwn(after, name) ? after[name] : undefined;
    return jsonText(from) === jsonText(to) ? [] : [`${name} ${partChange(from, to, former)}`];
  });
}

/** Describes the change of a field. Boards and plans have their entries in lists, whose beginning would look the same. */
function partChange(from: unknown, to: unknown, former: FormerStates): string {
  const isLong = [from, to].some((part) => jsonText(part).length > VALUE_MAX_CHARS);
  const isList = Array.isArray(from) && Array.isArray(to) && [...from, ...to].some(isRecord);
  const inside =
    isLong && (isList || (isRecord(from) && isRecord(to))) && describePart(from, to, former, MAX_LINES);
  return inside
    ? `(${cutWithEllipsis(inside.replaceAll('\n', '; '), PART_MAX_CHARS)})`
    : `${short(from)} → ${short(to)}`;
}

/** Names an entry with its id, because two customers can order the same title. */
function label({ id, title, name }: Entry): string {
  const named = typeof title === 'string' ? title : name;
  const idText = cutWithEllipsis(`id ${id}`, VALUE_MAX_CHARS);
  return typeof named === 'string' ? `„${cutWithEllipsis(named, VALUE_MAX_CHARS)}“ (${idText})` : idText;
}

/** Returns the beginning of a value as JSON. */
export const short = (value: unknown): string => cutWithEllipsis(jsonText(value), VALUE_MAX_CHARS);
