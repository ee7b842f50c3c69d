/** Sends long, repetitive values in every field: patterns and parsers are slow on these. */
import { isRecord, parseJson } from '@norv/shared/json';
import { expect } from 'vitest';
import { LONG_RUN } from '../scale.ts';
import type { Attacker } from './attack.ts';
import type { Siege } from './siege.ts';
import { type Target, WORDS } from './targets.ts';
import type { Reply } from './wire.ts';
import type { Person } from './world.ts';

/**
 * The lengths of the long texts, just below the usual limits. A field gets its texts in the first length that is not
 * refused as too long.
 */
const LENGTHS = [...(LONG_RUN ? [3_000_000] : []), 199_000, 99_000, 15_000];

/** Runs of one character, of a repeated word and of short lines. */
const TEXTS: ((length: number) => string)[] = [
  ...['/', '.', ' ', 'a', '\n', 'nimm ', '<now>', '<!--', '- a\n'].map(
    // Put other characters at both ends. Otherwise trimming and patterns that end in `$` would be done at once.
    (unit) => (length: number) => `x${unit.repeat(length / unit.length)}x`,
  ),
  (length) => Array.from({ length: length / 10 }, (_, i) => `k${i.toString(36)}: 1\n`).join(''),
];

const LONG_LIST = Array.from({ length: 100_000 }, (_, i) => `e${i}`);

/**
 * How many samples are drawn per target. Each sample leaves out fields at random, so several are needed to find them
 * all.
 */
const DRAWS = 60;

/**
 * Statuses with which a request is refused before its text is read: the sender may not do it, the record does not
 * exist, or the service is not available.
 */
const UNREAD_STATUSES = [403, 404, 503];

/** The keys that lead to a value inside a body. */
type FieldPath = string[];

/**
 * Fails at the first fault. Returns how many requests were accepted. The attackers take turns, since each has only a
 * few open cards.
 */
export async function sendLongValues(
  siege: Siege,
  person: Person,
  nextAttacker: () => Attacker,
  targets: Target[],
): Promise<number> {
  let accepted = 0;
  for (const target of targets.filter(({ method }) => method !== 'GET').flatMap(forEachFile)) {
    for (const [index, path] of (await fieldPaths(nextAttacker(), target)).entries()) {
      const send = async (value: (sound: unknown) => unknown): Promise<Reply> => {
        const attack = await nextAttacker().attack(target, 'sound');
        const sound = target.sample ? parseJson(String(attack.request.body)) : {};
        attack.request.body = Buffer.from(JSON.stringify(replaced(sound, path, value)));
        const reply = await siege.ask(person, attack);
        if (reply.status === 200) accepted++;
        return reply;
      };
      await send(() => LONG_LIST);
      await sendTexts(textsFor(target, index), (text) => send((sound) => insertedInto(sound, text)));
      expect(siege.faults(), `${target.name}, field ${path.join('.')}`).toEqual({});
    }
  }
  return accepted;
}

/** In the short run, the fields of a slow target share the texts among them. */
function textsFor({ slow }: Target, fieldIndex: number): typeof TEXTS {
  return slow && !LONG_RUN ? TEXTS.filter((_, i) => (i + fieldIndex) % 3 === 0) : TEXTS;
}

async function sendTexts(texts: typeof TEXTS, send: (text: string) => Promise<Reply>): Promise<void> {
  for (const length of LENGTHS) {
    let isTooLong = false;
    for (const text of texts) {
      const reply = await send(text(length));
      if (UNREAD_STATUSES.includes(reply.status)) return;
      isTooLong = reply.status !== 200 && /zu lang|zu groß/i.test(reply.text);
      if (isTooLong) break;
    }
    if (!isTooLong) return;
  }
}

/**
 * Puts the long text into a field's valid value. A value of several lines is a file, where the text goes behind the
 * first line, and so into the front matter.
 */
function insertedInto(sound: unknown, text: string): string {
  return typeof sound === 'string' && sound.includes('\n') ? sound.replace('\n', () => `\n${text}`) : text;
}

function forEachFile(target: Target): Target[] {
  if (!target.path.includes(':file')) return [target];
  return (WORDS.file ?? []).map((file) => ({ ...target, path: target.path.replace(':file', file) }));
}

async function fieldPaths(attacker: Attacker, target: Target): Promise<FieldPath[]> {
  const paths = (target.fields ?? []).map((name) => [name]);
  for (let i = 0; target.sample && i < DRAWS; i++) {
    const { request } = await attacker.attack(target, 'sound');
    paths.push(...textAndListPaths(parseJson(String(request.body))));
  }
  return [...new Map(paths.map((path) => [path.join('.'), path])).values()];
}

function textAndListPaths(value: unknown, path: FieldPath = []): FieldPath[] {
  if (typeof value === 'string') return [path];
  if (typeof value !== 'object' || value === null) return [];
  if (Array.isArray(value)) return [path, ...textAndListPaths(value[0], [...path, '0'])];
  return Object.entries(value).flatMap(([key, entry]) => textAndListPaths(entry, [...path, key]));
}

function replaced(sound: unknown, [key, ...rest]: FieldPath, value: (sound: unknown) => unknown): unknown {
  if (key === undefined) return value(sound);
  if (key === '0') return [replaced(Array.isArray(sound) ? sound[0] : undefined, rest, value)];
  const fields = isRecord(sound) ? sound : {};
  return { ...fields, [key]: replaced(fields[key], rest, value) };
}
