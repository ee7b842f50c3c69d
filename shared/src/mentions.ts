import { escapeRegExp } from './text.ts';

/** Somebody who can be mentioned. */
export interface MentionPerson {
  id: string;
  name: string;
}

/** A mention as it is stored in a text, `@[Name](id)`. The name is for display; the id alone says who is meant. */
export interface MentionToken extends MentionPerson {
  /** Where its "@" stands in the whole text. */
  index: number;
  length: number;
}

/** The owner of a round in mentions from the time when there was one person. */
export const OWNER_MENTION_ID = 'human';

const NAME = '[^\\]\\n]{1,60}';
const NAME_ALONE = new RegExp(`^${NAME}$`);
const TOKEN = new RegExp(`@\\[(${NAME})\\]\\(([A-Za-z0-9_-]{1,40})\\)`, 'g');
/** An unclosed fence hides the whole rest. */
const CODE = /(```[\s\S]*?(?:```|$)|`[^`\n]*`)/;
const ALL = /(?<![\p{L}\p{N}_.])@(?:alle|all)(?![\p{L}\p{N}_])/giu;

/** Whether a token can carry this name. */
export function fitsMention(name: string): boolean {
  return NAME_ALONE.test(name);
}

export function mentionOf({ id, name }: MentionPerson): string {
  return `@[${name}](${id})`;
}

/** The text with all that isn't code changed: what stands in code mentions nobody. */
export function mapOutsideCode(text: string, change: (piece: string) => string): string {
  return text
    .split(CODE)
    .map((piece, index) => (index % 2 === 0 ? change(piece) : piece))
    .join('');
}

/** The mentions in a text, in order. */
export function mentionTokens(text: string): MentionToken[] {
  return outsideCode(text).flatMap(({ piece, start }) =>
    Array.from(piece.matchAll(TOKEN), ({ 0: token, 1: name = '', 2: id = '', index }) => ({
      id,
      name,
      index: start + index,
      length: token.length,
    })),
  );
}

/**
 * Turns each typed "@Name" into a token when exactly one of the people has that name. The longest name counts, so that
 * "@Anna Berg" isn't Anna; an address such as "post@anna.example" is no mention.
 */
export function normalizeMentions(text: string, people: readonly MentionPerson[]): string {
  if (!text.includes('@')) return text;
  const names = namesOf(people);
  if (!names) return text;
  const replace = (piece: string) =>
    piece.replace(names.pattern, (typed, name: string) => {
      const [person, other] = names.byName.get(name.toLowerCase()) ?? [];
      return person && !other ? mentionOf(person) : typed;
    });
  return mapOutsideCode(text, (piece) => {
    let result = '';
    let end = 0;
    for (const { 0: token, index } of piece.matchAll(TOKEN)) {
      result += replace(piece.slice(end, index)) + token;
      end = index + token.length;
    }
    return result + replace(piece.slice(end));
  });
}

/** The ids of those whom a text mentions, each once, in order. */
export function mentionedIds(text: string, people: readonly MentionPerson[]): string[] {
  return [...new Set(mentionTokens(normalizeMentions(text, people)).map(({ id }) => id))];
}

/** Where a text addresses everybody: "@alle" or "@all". */
export function allMentions(text: string): { index: number; length: number }[] {
  return outsideCode(text).flatMap(({ piece, start }) =>
    Array.from(piece.matchAll(ALL), ({ 0: typed, index }) => ({
      index: start + index,
      length: typed.length,
    })),
  );
}

export function mentionsAll(text: string): boolean {
  return allMentions(text).length > 0;
}

/** Where that first happens, or -1. */
export function allIndex(text: string): number {
  return allMentions(text)[0]?.index ?? -1;
}

/** The text as people read it, with "@Name" for every token, also in code. */
export function plainMentions(text: string): string {
  return text.replace(TOKEN, '@$1');
}

interface Names {
  /** Finds "@" and a name, which is its first group. */
  pattern: RegExp;
  /** Several people may share a name. */
  byName: ReadonlyMap<string, readonly MentionPerson[]>;
}

/** Null when nobody can be mentioned. */
function namesOf(people: readonly MentionPerson[]): Names | null {
  const byName = new Map<string, MentionPerson[]>();
  for (const person of people) {
    if (!fitsMention(person.name)) continue;
    const name = person.name.toLowerCase();
    byName.set(name, [...(byName.get(name) ?? []), person]);
  }
  if (byName.size === 0) return null;
  const names = [...byName.values()].map(([first]) => first?.name ?? '');
  const longestFirst = names.sort((a, b) => b.length - a.length).map(escapeRegExp);
  const pattern = `(?<![\\p{L}\\p{N}_.[])@(${longestFirst.join('|')})(?![\\p{L}\\p{N}_\\]])`;
  return { pattern: new RegExp(pattern, 'giu'), byName };
}

function outsideCode(text: string): { piece: string; start: number }[] {
  const pieces: { piece: string; start: number }[] = [];
  let start = 0;
  for (const [index, piece] of text.split(CODE).entries()) {
    if (index % 2 === 0) pieces.push({ piece, start });
    start += piece.length;
  }
  return pieces;
}
