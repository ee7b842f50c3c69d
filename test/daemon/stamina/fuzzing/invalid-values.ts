/** Generates invalid and unusual values, and valid bodies with one such value inside. */
import type { Random } from '../run-options.ts';
import { DECOY, MAX_PARENT_LEVELS } from './setup.ts';

const TEXTS = [
  ...['', ' ', '\n', '0', '-1', '1.5', '1e30', '1e999', 'NaN', '9007199254740993', 'null', 'true', '[]'],
  ...['\0', 'a\0b', '\ud800', 'a\udc00b', '\u202eabc', '\u2028', '\ufeff', 'İﷺß', '👩‍👩‍👧', '\x1b[2J'],
  ...['__proto__', 'constructor', 'toString', 'hasOwnProperty'],
  ...['.', '..', '.git', '~', 'a/b', 'a\\b', '-rf', '--help', ':(top)', '*', 'HEAD', 'a'.repeat(40)],
  ...["' OR 1=1 --", '"', '%', '%s%d', '_', '$&', '(', '[', '\\', '<script>', '`id`', '$(id)'],
  ...[
    'a\r\nx-b: c',
    '---\nname: x\n---',
    'a: [',
    '&a [*a]',
    '# x\n## y',
    'http://[',
    'http://a:99999',
    'file:///',
  ],
  ...['0000-00-00', '+275760-09-13T00:00:00.001Z', 'alle 0min', 'täglich 99:99'],
  ...['x'.repeat(300), '文'.repeat(100), '😀'.repeat(41)],
];

/** The values are written as JSON, because `JSON.stringify` cannot produce some of them. */
const VALUES = [
  ...['null', 'true', 'false', '0', '-0', '-1', '0.5', '1e30', '1e999', '-1e999', '9007199254740993'],
  ...[
    '[]',
    '[null]',
    '[[]]',
    '[{}]',
    '[1,"a"]',
    '{}',
    '{"length":1e9}',
    '{"toString":null}',
    '[{"toString":0}]',
  ],
  ...['{"toJSON":1,"valueOf":1}', '{"__proto__":{"polluted":true}}', '{"constructor":{"prototype":{"a":1}}}'],
];

const LARGE = [
  JSON.stringify('x'.repeat(100_000)),
  JSON.stringify(`a${' '.repeat(50_000)}b`),
  JSON.stringify('a.'.repeat(25_000)),
  JSON.stringify('\n'.repeat(25_000)),
  JSON.stringify(Array.from({ length: 10_000 }, (_, i) => `${i}`)),
  nested('[', ']', 50),
  nested('[', ']', 20_000),
  nested('{"a":', '}', 20_000),
];

/** Larger than any limit for JSON bodies. */
const TOO_LARGE = JSON.stringify('x'.repeat(5_000_001));

const BROKEN_ESCAPES = [
  '%',
  '%zz',
  '%c0%af',
  '%ed%a0%80',
  '%ff',
  '%00',
  '%2e%2e',
  '%252e%252e%252f',
  ';a',
  '#',
];

/** Generates random invalid values. Some of them contain real ids, of the sender or of other people. */
export class InvalidValues {
  readonly #random: Random;
  readonly #ids: readonly string[];
  readonly #decoys: readonly string[];

  constructor(random: Random, ids: readonly string[], decoys: readonly string[]) {
    this.#random = random;
    this.#ids = ids;
    this.#decoys = decoys;
  }

  text(): string {
    const { pick, fraction } = this.#random;
    const chance = fraction();
    return chance < 0.15 ? pick(this.#ids) : chance < 0.25 ? this.path() : pick(TEXTS);
  }

  /** Returns a path that would lead to a decoy file if the daemon followed it. */
  path(): string {
    const { pick, between } = this.#random;
    const escapingPath =
      pick(['../', '../', './../', '..//', '..\\']).repeat(between(1, MAX_PARENT_LEVELS)) + DECOY;
    return pick([escapingPath, escapingPath, escapingPath, pick(this.#decoys)]);
  }

  /** Returns a text that is encoded for an address or a header. Some have broken escapes. */
  escaped(): string {
    const { pick, fraction } = this.#random;
    return fraction() < 0.2 ? pick(BROKEN_ESCAPES) : encodeURIComponent(this.text().toWellFormed());
  }

  /** A short value, as JSON. */
  shortValue(): string {
    const { pick, fraction } = this.#random;
    const chance = fraction();
    if (chance < 0.4) return pick(VALUES);
    return JSON.stringify(chance < 0.9 ? this.text() : [this.text()]);
  }

  /** Any value, as JSON. */
  value(): string {
    return this.#random.fraction() < 0.1 ? this.#random.pick(LARGE) : this.shortValue();
  }

  /** Returns a valid value as JSON, in which one part is replaced by an invalid value or removed. */
  withInvalidPart(valid: unknown): string {
    const { pick, fraction } = this.#random;
    if (typeof valid === 'string' && fraction() < 0.25) {
      const at = Math.floor(fraction() * (valid.length + 1));
      return JSON.stringify(valid.slice(0, at) + this.text() + valid.slice(at));
    }
    const members = typeof valid === 'object' && valid !== null ? Object.entries(valid) : [];
    // Like `JSON.stringify`, leave out undefined members, because the text would not be JSON otherwise.
    const entries = members.filter(([, value]) => value !== undefined);
    if (entries.length === 0 || fraction() < 0.1) return this.value();
    const [replaced] = pick(entries);
    const parts = entries.flatMap(([name, value]) => {
      if (name === replaced && fraction() < 0.05) return [];
      const json = name === replaced ? this.withInvalidPart(value) : JSON.stringify(value);
      return Array.isArray(valid) ? json : `${JSON.stringify(name)}:${json}`;
    });
    return Array.isArray(valid) ? `[${parts}]` : `{${parts}}`;
  }

  /** Returns an object with all of these fields as JSON, for handlers whose fields are not described. */
  fields(names: readonly string[]): string {
    const { pick, fraction } = this.#random;
    const [common, special] = [this.shortValue(), pick(names)];
    const value = (name: string) =>
      name === special ? this.value() : fraction() < 0.5 ? common : this.shortValue();
    return `{${names.map((name) => `"${name}":${value(name)}`)}}`;
  }

  /** Returns bytes that are not valid JSON, or more JSON than is allowed. */
  unreadableJson(json: string): Buffer {
    const { pick, fraction, between } = this.#random;
    if (fraction() < 0.01) return Buffer.from(TOO_LARGE);
    return pick([
      () => Buffer.from(json.slice(0, between(0, json.length - 1))),
      () => Buffer.from(`\ufeff${json}`),
      () => Buffer.from(json, 'utf16le'),
      () => this.corrupted(Buffer.from(json)),
      () => this.bytes(between(1, 200)),
    ])();
  }

  bytes(length: number): Buffer {
    return Buffer.from(Array.from({ length }, () => this.#random.between(0, 255)));
  }

  /** Returns a copy with a few random bytes changed. */
  corrupted(valid: Buffer): Buffer {
    const { between, fraction } = this.#random;
    const copy = Buffer.from(valid);
    for (let left = between(1, 3); left > 0; left--)
      copy[Math.floor(fraction() * copy.length)] = between(0, 255);
    return copy;
  }
}

function nested(open: string, close: string, depth: number): string {
  return `${open.repeat(depth)}0${close.repeat(depth)}`;
}
