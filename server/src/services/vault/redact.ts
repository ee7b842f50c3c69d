import { createHash } from 'node:crypto';
import { MASK } from '@norv/shared/mask';
import { escapeHtml } from '@norv/shared/text';
import type { Vault } from './index.ts';

export { MASK };

/** Shorter values are never masked, because they also occur in ordinary text. */
export const MIN_SECRET = 8;
/** Pass this in place of a person's id to mask only the values of the workspace. */
export const NORV_ONLY = '';

/** Texts from this length on are remembered once they were checked and contained no value. */
const MEMO_MIN = 1024;
const MEMO_MAX = 2000;

/** Masks a text that arrives in pieces. Joined, the returned texts equal the whole text masked at once. */
export interface StreamMask {
  /** Returns the text that is safe to show now, which may be empty. A possible beginning of a value is held back. */
  push(piece: string): string;
  /** Returns the text that is still held back. Call when the stream has ended. */
  end(): string;
}

/**
 * Replaces vault values, in every usual encoding, in what agents and tools say. A run masks the workspace's values
 * and those of its person, never another one's: with these it could test whether a guess is somebody's password.
 *
 * Pass only whole texts to `text`. Use `stream` for pieces, in which a value may be cut in two.
 */
export class Redactor {
  /**
   * Returns further values to mask, of one person or (null) of all people. The engine adds those of web logins here.
   */
  extras: (userId: string | null) => string[] = () => [];

  readonly #vault: Pick<Vault, 'generation' | 'plainValues'>;
  /** All encodings of the values to mask, by person. */
  readonly #forms = new Map<string, ValueMatcher>();
  /** Long texts that contain no value, by person and digest. The least recently used come first. */
  readonly #clean = new Set<string>();
  /** The vault's generation when the two caches were filled. */
  #generation = -1;

  constructor(vault: Pick<Vault, 'generation' | 'plainValues'>) {
    this.#vault = vault;
  }

  /**
   * Masks a whole text for a run of this person. `NORV_ONLY` masks only the workspace's values, and null those of all
   * people, which the daemon's own logs need.
   */
  text(text: string, userId: string | null): string {
    if (!text) return text;
    const person = userId ?? '*';
    const forms = this.#formsFor(person, userId);
    if (forms.size === 0) return text;

    const memo = text.length < MEMO_MIN ? null : `${person}:${text.length}:${digest(text)}`;
    if (memo && this.#clean.delete(memo)) {
      this.#clean.add(memo);
      return text;
    }

    const found = forms.in(text);
    if (memo && found.length === 0) this.#remember(memo);
    return found.reduce((masked, form) => masked.replaceAll(form, MASK), text);
  }

  /** The values that are masked for a run of this person, or with null those of all people. */
  values(userId: string | null): string[] {
    const values = [...this.#vault.plainValues(userId), ...this.extras(userId)];
    return values.filter((value) => value.length >= MIN_SECRET);
  }

  stream(userId: string): StreamMask {
    let held = '';
    return {
      push: (piece) => {
        // Look this up for each piece, because the vault may change while an answer is streamed.
        const forms = this.#formsFor(userId, userId);
        const text = held + piece;
        const safeLength = forms.size === 0 ? text.length : forms.safeLength(text);
        held = text.slice(safeLength);
        return this.text(text.slice(0, safeLength), userId);
      },
      end: () => {
        const text = held;
        held = '';
        return this.text(text, userId);
      },
    };
  }

  #formsFor(person: string, userId: string | null): ValueMatcher {
    const { generation } = this.#vault;
    if (generation !== this.#generation) {
      this.#forms.clear();
      this.#clean.clear();
      this.#generation = generation;
    }
    let forms = this.#forms.get(person);
    if (!forms) {
      forms = new ValueMatcher(this.values(userId).flatMap(secretForms));
      this.#forms.set(person, forms);
    }
    return forms;
  }

  #remember(memo: string): void {
    this.#clean.add(memo);
    if (this.#clean.size <= MEMO_MAX) return;
    for (const oldest of this.#clean) {
      this.#clean.delete(oldest);
      return;
    }
  }
}

/**
 * Finds hundreds of encoded values in one pass over a text. Searching for each one separately takes ten times as long,
 * and every message, step and tool result is checked.
 */
class ValueMatcher {
  /**
   * Sorted by length, longest first. A value may contain another one, and masking only the inner one would leave the
   * rest readable.
   */
  readonly #all: readonly string[];
  /** The values by their last four characters, because the keys of one service often begin alike. */
  readonly #byEnd = new Map<number, string[]>();
  /** Sorted by code units, for a binary search by prefix. */
  readonly #sorted: readonly string[];

  constructor(forms: readonly string[]) {
    this.#all = [...new Set(forms)].sort((one, other) => other.length - one.length);
    this.#sorted = this.#all.toSorted();
    for (const form of this.#all) {
      let end = 0;
      for (let i = form.length - 4; i < form.length; i++) end = withNext(end, form, i);
      const alike = this.#byEnd.get(end);
      if (alike) alike.push(form);
      else this.#byEnd.set(end, [form]);
    }
  }

  get size(): number {
    return this.#all.length;
  }

  in(text: string): string[] {
    const found = new Set<string>();
    this.#scan(text, (form) => found.add(form));
    return found.size === 0 ? [] : this.#all.filter((form) => found.has(form));
  }

  /** The length of the longest beginning of `text` that cuts no form in two, however the text continues. */
  safeLength(text: string): number {
    let length = Math.max(0, text.length - (this.#all[0]?.length ?? 0));
    while (length < text.length && !this.#isUnfinishedForm(text.slice(length))) length++;
    if (length === text.length) return length;

    // The unfinished form may begin inside a finished one, which then has to wait too.
    const matches: { start: number; end: number }[] = [];
    this.#scan(text, (form, end) => matches.push({ start: end - form.length, end }));
    for (const { start, end } of matches.reverse()) if (start < length && length < end) length = start;
    return length;
  }

  /** Reports every occurrence of a form, in the order of their ends. */
  #scan(text: string, onMatch: (form: string, end: number) => void): void {
    let end = 0;
    for (let i = 0; i < text.length; i++) {
      end = withNext(end, text, i);
      const candidates = this.#byEnd.get(end);
      if (!candidates) continue;
      for (const form of candidates) if (text.endsWith(form, i + 1)) onMatch(form, i + 1);
    }
  }

  /** Whether a longer form begins with `tail`. If one does, so does the first form that sorts after `tail`. */
  #isUnfinishedForm(tail: string): boolean {
    let low = 0;
    let high = this.#sorted.length;
    while (low < high) {
      const middle = (low + high) >>> 1;
      if ((this.#sorted[middle] ?? '') <= tail) low = middle + 1;
      else high = middle;
    }
    return this.#sorted[low]?.startsWith(tail) ?? false;
  }
}

/** Returns a number for the last four characters of a text. Each step shifts older characters out of its 32 bits. */
function withNext(end: number, text: string, i: number): number {
  return (end << 8) ^ text.charCodeAt(i);
}

/** Returns the encodings in which a value may appear in texts, addresses, headers and pages. */
export function secretForms(value: string): string[] {
  const inJson = jsonContent(value);
  const inUrl = encodeURIComponent(value.toWellFormed());
  const bytes = Buffer.from(value, 'utf8');
  const forms = [
    value,
    inJson,
    // Some JSON encoders also escape slashes.
    inJson.replaceAll('/', '\\/'),
    jsonContent(inJson),
    inUrl,
    inUrl.replaceAll('%20', '+'),
    new URLSearchParams([['', value]]).toString().slice(1),
    inHtml(value),
    bytes.toString('base64'),
    bytes.toString('base64url'),
  ];
  return [...new Set(forms)].filter((form) => form.length >= MIN_SECRET);
}

function jsonContent(text: string): string {
  return JSON.stringify(text).slice(1, -1);
}

function inHtml(text: string): string {
  return escapeHtml(text).replaceAll("'", '&#39;');
}

function digest(text: string): string {
  return createHash('sha1').update(text, 'utf8').digest('base64');
}
