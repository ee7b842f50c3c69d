/** Sends long, repetitive values in every field: patterns and parsers are slow on these. */
import { isRecord, parseJson } from '@norv/shared/json';
import { expect } from 'vitest';
import { LONG_RUN } from '../run-options.ts';
import type { Fuzzer } from './fuzzer.ts';
import type { Reply } from './raw-requests.ts';
import type { RequestBuilder } from './request-builder.ts';
import type { Person } from './setup.ts';
import { PARAMETER_VALUES, type Target } from './targets.ts';

/**
 * The lengths of the long texts, just below the usual limits. A field gets its texts in the first length that is not
 * refused as too long.
 */
const LENGTHS = [...(LONG_RUN ? [3_000_000] : []), 199_000, 99_000, 15_000];

type Text = (length: number) => string;

/** Repeats each unit in a run of its own. Other characters at their ends keep trimming and `$` from being quick. */
function runs(...units: string[]): Text {
  return (length) =>
    `x${units.map((unit) => `${unit.repeat(length / units.length / unit.length - 1)}x`).join('')}`;
}

/** Lines with different keys, as in the head of a file. */
const keys: Text = (length) =>
  Array.from({ length: length / 10 }, (_, i) => `k${i.toString(36)}: 1\n`).join('');

/**
 * Runs of one character, of a repeated word and of short lines. The short run joins some of them: a fifth of the length
 * also blocks for more than a second if the time grows with its square.
 */
const UNITS = [
  ['/', '.', ' ', 'a', 'nimm '],
  ['<now>', '<!--'],
  ['\n', '- a\n'],
];
const TEXTS = [
  ...(LONG_RUN ? UNITS.flat().map((unit) => runs(unit)) : UNITS.map((row) => runs(...row))),
  keys,
];

const LONG_LIST = Array.from({ length: 100_000 }, (_, i) => `e${i}`);

/**
 * How many samples are built per target. Each sample leaves out fields at random, so several are needed to find them
 * all.
 */
const SAMPLES_PER_TARGET = 60;

/** Each sample of this target clones a repository, and all have the same fields. */
const SAMPLED_ONCE = 'POST /api/skills/import/git';

/**
 * Statuses with which a request is refused before its text is read: the sender may not do it, the record does not
 * exist, or the service is not available.
 */
const UNREAD_STATUSES = [403, 404, 503];

/** The keys that lead to a value inside a body. */
type FieldPath = string[];

/**
 * Fails at the first fault. Returns how many requests were accepted. The builders take turns, since the records of each
 * have only a few open cards.
 */
export async function sendLongValues(
  fuzzer: Fuzzer,
  person: Person,
  nextBuilder: () => RequestBuilder,
  targets: Target[],
): Promise<number> {
  let accepted = 0;
  for (const target of targets.filter(({ method }) => method !== 'GET').flatMap(forEachFile)) {
    for (const [index, path] of (await fieldPaths(nextBuilder(), target)).entries()) {
      const send = async (value: (valid: unknown) => unknown): Promise<Reply> => {
        const fuzzRequest = await nextBuilder().build(target, 'none');
        const valid = target.sample ? parseJson(String(fuzzRequest.request.body)) : {};
        fuzzRequest.request.body = Buffer.from(JSON.stringify(withFieldReplaced(valid, path, value)));
        const reply = await fuzzer.send(person, fuzzRequest);
        if (reply.status === 200) accepted++;
        return reply;
      };
      await send(() => LONG_LIST);
      await sendTexts(textsFor(target, index), (text) => send((valid) => withTextInserted(valid, text)));
      expect(fuzzer.faults(), `${target.name}, field ${path.join('.')}`).toEqual({});
    }
  }
  return accepted;
}

/** In the short run, the fields of a slow target share the texts among them. */
function textsFor({ slow }: Target, fieldIndex: number): typeof TEXTS {
  return slow && !LONG_RUN ? TEXTS.filter((_, i) => (i + fieldIndex) % 2 === 0) : TEXTS;
}

async function sendTexts(texts: typeof TEXTS, send: (text: string) => Promise<Reply>): Promise<void> {
  for (const length of LENGTHS) {
    let isTooLong = false;
    for (const text of texts) {
      const reply = await send(text(length));
      if (UNREAD_STATUSES.includes(reply.status)) return;
      const isRefused = reply.status !== 200 || reply.text.includes('"isError":true');
      isTooLong = isRefused && /zu lang|zu groß/i.test(reply.text);
      if (isTooLong) break;
    }
    if (!isTooLong) return;
  }
}

/**
 * Puts the long text into a field's valid value. A value of several lines is a file, where the text goes behind the
 * first line, and so into the front matter.
 */
function withTextInserted(valid: unknown, text: string): string {
  return typeof valid === 'string' && valid.includes('\n') ? valid.replace('\n', () => `\n${text}`) : text;
}

function forEachFile(target: Target): Target[] {
  if (!target.path.includes(':file')) return [target];
  return (PARAMETER_VALUES.file ?? []).map((file) => ({
    ...target,
    path: target.path.replace(':file', file),
  }));
}

async function fieldPaths(builder: RequestBuilder, target: Target): Promise<FieldPath[]> {
  const paths = (target.fields ?? []).map((name) => [name]);
  const samples = target.name === SAMPLED_ONCE ? 1 : SAMPLES_PER_TARGET;
  for (let i = 0; target.sample && i < samples; i++) {
    const { request } = await builder.build(target, 'none');
    paths.push(...textAndListPaths(parseJson(String(request.body))));
  }
  // Every tool call has the same protocol around its arguments, and that has a target of its own.
  const own = target.envelope ? paths.filter(([, second]) => second === 'arguments') : paths;
  return [...new Map(own.map((path) => [path.join('.'), path])).values()];
}

function textAndListPaths(value: unknown, path: FieldPath = []): FieldPath[] {
  if (typeof value === 'string') return [path];
  if (typeof value !== 'object' || value === null) return [];
  if (Array.isArray(value)) return [path, ...textAndListPaths(value[0], [...path, '0'])];
  return Object.entries(value).flatMap(([key, entry]) => textAndListPaths(entry, [...path, key]));
}

function withFieldReplaced(
  valid: unknown,
  [key, ...rest]: FieldPath,
  value: (valid: unknown) => unknown,
): unknown {
  if (key === undefined) return value(valid);
  if (key === '0') return [withFieldReplaced(Array.isArray(valid) ? valid[0] : undefined, rest, value)];
  const fields = isRecord(valid) ? valid : {};
  return { ...fields, [key]: withFieldReplaced(fields[key], rest, value) };
}
