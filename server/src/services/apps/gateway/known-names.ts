import { argumentLabel, plainArgument, readArgument, unitsOf } from '@norv/shared/approvals/arguments';
import { type Fields, fields, isRecord, parseJson, parseTexts, textOf } from '@norv/shared/json';
import { cleanName, joinNames } from '@norv/shared/text';
import type { McpResult } from '#base/mcp/tool.ts';
import { inertLine } from '#prompts/result-block.ts';
import type { Viewer, VisibleTool } from './visibility.ts';

interface Known {
  /** The thing's name. Empty if the app has given the id to things with different names. */
  name: string;
  /** The thing's time. Empty if one answer had several, as for a series. Undefined if the app has told none. */
  start: string | undefined;
  readAt: number;
}

/** People also change things in the app itself, so its answers do not hold for long. */
const MAX_AGE_MS = 24 * 60 * 60_000;
const KNOWN_MAX = 5000;
/** Longer names are left out whole, because a part of a secret could not be masked any more. */
const NAME_MAX = 120;
/** The most names that are listed one by one. */
const LISTED_MAX = 3;
/** Short numbers count the contacts of an app as well as its orders, and an address can be that of anything. */
const UNIQUE_ID = /^(?:(?=.*\d)(?=.*[a-z])[^\s@]{6,300}|\d{12,40})$/i;
const NAME_MEMBERS = 'title summary subject titel betreff name displayname fullname filename'.split(' ');

/**
 * Remembers the names that apps have given with their ids. A call that moves or deletes something has only its id, by
 * which people can't tell what they approve.
 *
 * Each principal has its own names for each connection and account, so a card shows only what was read for its readers.
 */
export class KnownNames {
  readonly #known = new Map<string, Known>();

  /** Reads an answer as the agent gets it. */
  learn(tool: VisibleTool, viewer: Viewer, input: Fields, answer: McpResult, isChange: boolean): void {
    if (isChange) this.#forget(tool, input);
    if (answer.isError) return;
    const readAt = Date.now();
    const values = answer.content.map(({ text }) => parseJson(textOf(text)));
    for (const value of values) {
      if (typeof value !== 'object' || value === null) continue;
      if (isRecord(value)) this.#add(tool, viewer, value, readAt);
      for (const member of Object.values(value)) values.push(member);
    }
  }

  /** The names behind the ids in a call, as "„Anprobe Müller“ (Di., 04.01.28, 10:00)". Empty if none is known. */
  describe(tool: VisibleTool, viewer: Viewer, input: unknown): string {
    let hasUnknown = false;
    const described = Object.entries(fields(input)).flatMap(([argument, value]) => {
      const keys = [value].flat().map((id) => keyOf(tool, viewer, id));
      const names = keys.map((key) => this.#nameOf(key));
      // Some names of a list would look like all that the call concerns.
      if (names.length === 0 || names.includes('')) {
        hasUnknown ||= /ids?$/i.test(argument) && keys.some(Boolean);
        return [];
      }
      const more = names.length > LISTED_MAX ? [`${names.length - LISTED_MAX} weitere`] : [];
      return [{ argument, text: joinNames([...names.slice(0, LISTED_MAX), ...more]) }];
    });
    // The folder into which a file is moved must not look like what is moved.
    const isUnclear = hasUnknown || described.length > 1;
    return described.map(({ argument, text }) => (isUnclear ? `${argument} ${text}` : text)).join(' · ');
  }

  /**
   * Forgets the things that a call names, for everybody who uses the connection: they may have another name or time now.
   * A failed call counts, too, because only its answer may have been lost.
   */
  #forget({ connectionId }: VisibleTool, input: Fields): void {
    const changed = JSON.stringify(input);
    for (const key of this.#known.keys()) {
      const [, connection, , id] = parseTexts(key);
      if (connection === connectionId && id && changed.includes(id)) this.#known.delete(key);
    }
  }

  #add(tool: VisibleTool, viewer: Viewer, record: Fields, readAt: number): void {
    const members = new Map(Object.entries(record).map(([member, value]) => [plainArgument(member), value]));
    const textIn = (names: string[]) => names.map((name) => textOf(members.get(name))).find(Boolean) ?? '';
    const key = keyOf(tool, viewer, textIn(['id', 'uid', 'gid']));
    const name = inertLine(cleanName(textIn(NAME_MEMBERS)));
    if (!key || !name) return;
    const before = this.#current(key);
    const isOther = before !== undefined && before.name !== name;
    // The id of a whole series must not look like that of its first appointment.
    const repeats = String(members.get('recurrence') ?? members.get('rrule') ?? '') !== '';
    const start = repeats ? '' : (startOf(record) ?? before?.start);
    const isSeries = before?.readAt === readAt && before.start !== undefined && before.start !== start;
    // The map keeps the order in which entries were added.
    this.#known.delete(key);
    this.#known.set(key, {
      name: isOther || name.length > NAME_MAX ? '' : name,
      start: isSeries ? '' : start,
      // After a day, something that was renamed has a name again.
      readAt: isOther ? before.readAt : readAt,
    });
    const [oldest = ''] = this.#known.keys();
    if (this.#known.size > KNOWN_MAX) this.#known.delete(oldest);
  }

  #nameOf(key: string): string {
    const { name, start } = this.#current(key) ?? {};
    return name ? `„${name}“${start ? ` (${start})` : ''}` : '';
  }

  #current(key: string): Known | undefined {
    const known = this.#known.get(key);
    return known && known.readAt > Date.now() - MAX_AGE_MS ? known : undefined;
  }
}

/** Returns the key under which a name is kept. Empty for a value that could be the id of several things. */
function keyOf({ connectionId, account }: VisibleTool, { principal }: Viewer, id: unknown): string {
  return UNIQUE_ID.test(textOf(id)) ? JSON.stringify([principal, connectionId, account ?? '', id]) : '';
}

function startOf(record: Fields): string | undefined {
  const [name = '', value] =
    Object.entries(record).find(([member]) => argumentLabel(member) === 'Beginn') ?? [];
  const { kind, text, unit } = readArgument(name, value, unitsOf(record));
  return kind === 'time' || kind === 'day' ? inertLine([text, unit].filter(Boolean).join(' ')) : undefined;
}
