import { escapeRegExp } from '../text.ts';

/** A person or agent who can be mentioned. */
export interface MentionPerson {
  id: string;
  name: string;
}

/**
 * A mention as it is stored in a text: `@[Name](id)`. The name is only for display, and the id determines who is
 * mentioned.
 */
export interface MentionToken extends MentionPerson {
  /** The position of its "@" in the whole text. */
  index: number;
  length: number;
}

/** The id of a round's owner in old mentions, from before there could be several people. */
export const OWNER_MENTION_ID = 'human';

const NAME = '[^\\]\\n]{1,60}';
const NAME_ALONE = new RegExp(`^${NAME}$`);
const TOKEN = new RegExp(`@\\[(${NAME})\\]\\(([A-Za-z0-9_-]{1,40})\\)`, 'g');
/** Matches code. An unclosed fence extends to the end of the text. */
const CODE = /(```[\s\S]*?(?:```|$)|`[^`\n]*`)/;
const ALL = /(?<![\p{L}\p{N}_.])@(?:alle|all)(?![\p{L}\p{N}_])/giu;

/** Whether a name can be used in a token. */
export function fitsMention(name: string): boolean {
  return NAME_ALONE.test(name);
}

export function mentionOf({ id, name }: MentionPerson): string {
  return `@[${name}](${id})`;
}

/** Applies a change to the parts of a text outside code. Mentions inside code have no effect. */
export function mapOutsideCode(text: string, change: (piece: string) => string): string {
  return text
    .split(CODE)
    .map((piece, index) => (index % 2 === 0 ? change(piece) : piece))
    .join('');
}

/** Returns the mentions in a text, in order. */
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
 * Turns each typed "@Name" into a token if exactly one of the people has that name. The longest matching name is used,
 * so "@Anna Berg" doesn't mean Anna. Mail addresses such as "post@anna.example" are not changed.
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

/** Returns the ids of everybody whom a text mentions, in order and without duplicates. */
export function mentionedIds(text: string, people: readonly MentionPerson[]): string[] {
  return [...new Set(mentionTokens(normalizeMentions(text, people)).map(({ id }) => id))];
}

/** Returns the positions at which a text addresses everybody with "@alle" or "@all". */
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

/** Returns the first position at which a text addresses everybody, or -1. */
export function allIndex(text: string): number {
  return allMentions(text)[0]?.index ?? -1;
}

/** Returns the text for display, with "@Name" instead of each token, even inside code. */
export function plainMentions(text: string): string {
  return text.replace(TOKEN, '@$1');
}

interface Names {
  /** Matches "@" and a name. The name is the first group. */
  pattern: RegExp;
  /** The people by name in lower case. Several may share a name. */
  byName: ReadonlyMap<string, readonly MentionPerson[]>;
}

/** Prepares the search for names. Returns null if nobody can be mentioned. */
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
