/**
 * Text functions of the memory: words of a question, full-text queries, pieces for the archive, and short forms for
 * display. All are pure, and run in time linear in the length of their input.
 */

import { cut, singleLine } from '@norv/shared/text';
import { decodeEntities, replaceBlocks, replaceHeadings, replaceTags } from '#base/html-scan.ts';
import { berlin } from '#base/time/berlin-time.ts';
import { cutInPieces } from '#services/text.ts';
import {
  compoundParts,
  folded,
  indexed,
  integerSpellings,
  padded,
  readNumbers,
  stemOf,
  UMLAUTS,
  withUmlauts,
  wordSpellings,
  YEAR,
} from './spellings.ts';
import { STOP_WORDS } from './stop-words.ts';

/** The most content words that a question is searched by. */
const CONTENT_WORDS_MAX = 16;
/** Longer joined words are searched only by their parts, since a phrase of many tokens is slow to match. */
const JOINED_WORD_MAX = 80;
const FTS_TERMS_MAX = 48;
/** How much of a word the substring search compares. Each character more is a further list to intersect. */
const TRIGRAM_WORD_MAX = 40;

const CHUNK_MAX = 1800;
const OVERLAP_SHARE = 0.15;

/** Exchanges shorter than this get no vector, because there is too little in them to compare. */
export const EMBED_MIN = 25;

/** The words of a text in lower case, in order, with repetitions. `-`, `_`, `.`, `&` and `+` can join their parts. */
export function words(text: string): string[] {
  return [...eachWord(text)];
}

/** Returns the first 16 different words that carry meaning. Without any, there is nothing to search for. */
export function contentWords(text: string): string[] {
  const found = new Set<string>();
  for (const word of eachWord(text)) {
    if (word.length < 2 || STOP_WORDS.has(word)) continue;
    found.add(word);
    if (found.size === CONTENT_WORDS_MAX) break;
  }
  return [...found];
}

/**
 * The terms that the word index is asked for: the numbers and content words of a text and the parts of joined words,
 * each in all its spellings.
 */
export function ftsTerms(text: string): string[] {
  const { numbers, parts: numberParts, rest } = readNumbers(text);
  const terms = new Set([...numbers.map(anyOf), ...numberParts.map(quoted)]);
  for (const word of contentWords(rest)) {
    const parts = word.split(/[-_.&+]/);
    const isJoined = parts.length > 1;
    // "Haustür-Schlüssel" is also one word.
    if (isJoined && word.length <= JOINED_WORD_MAX) {
      terms.add(anyOf([word, parts.join('')].flatMap(wordSpellings)));
    }
    const telling = parts.filter((part) => !isJoined || (part.length >= 2 && !STOP_WORDS.has(part)));
    for (const part of telling.slice(0, FTS_TERMS_MAX)) terms.add(wordTerm(part));
  }
  return [...terms].slice(0, FTS_TERMS_MAX);
}

function wordTerm(word: string): string {
  if (/^\d+$/.test(word)) return YEAR.test(word) ? quoted(word) : anyOf(integerSpellings(word));
  const inTwoWords = compoundParts(word).map((parts) => `(${parts.map(quoted).join(' AND ')})`);
  return either([...wordSpellings(word).map(quoted), ...inTwoWords]);
}

/** A term of the full-text query language that finds each of the phrases. */
function anyOf(phrases: readonly string[]): string {
  return either(phrases.map(quoted));
}

function either(queries: readonly string[]): string {
  const different = [...new Set(queries)];
  return different.length > 1 ? `(${different.join(' OR ')})` : different.join();
}

/** Whether a quoted term is a year. Each heading has one, so that a year alone says little about a text. */
export function isYear(term: string): boolean {
  return YEAR.test(term.slice(1, -1));
}

/** The vowel of a singular that becomes an umlaut in its plural, as in "Vertrag" and "Haus". */
const CHANGING_VOWEL = /(?<=[b-df-hj-np-tv-zß]|^)[aou](?=u?[b-df-hj-np-tv-zß]{1,4}$)/;

/** The beginning of a plural that has an umlaut, with its "e". Without that, "Gefahr" would find each "ungefähr". */
function pluralWithUmlaut(word: string): string[] {
  if (word.length < 4 || !CHANGING_VOWEL.test(word)) return [];
  return [`${word.replace(CHANGING_VOWEL, (letter) => UMLAUTS[letter] ?? letter)}e`];
}

/**
 * The quoted terms that the trigram index is asked for: the beginnings of the content words, from 3 letters on, without
 * the ending of a plural. "Verträge" then finds a "Mietvertrag", and "Vertrag" finds "Mietverträge". Other words keep
 * their umlauts, or "Tür" would find each "Reparatur".
 */
export function trigramTerms(text: string): string[] {
  const { substrings, rest } = readNumbers(text);
  const terms = contentWords(rest)
    .flatMap(withUmlauts)
    .flatMap((word) => {
      const stem = stemOf(word);
      const singular = stem === word ? [word] : [stem, folded(stem)];
      // The "s" of "Kaufhaus" is no ending.
      return [...singular, ...[stem, word].flatMap(pluralWithUmlaut)];
    })
    // A "schönen" becomes a "schon" when it loses its ending and its umlaut.
    .filter((word) => !STOP_WORDS.has(word))
    .map((word) => cut(word, TRIGRAM_WORD_MAX))
    .filter((word) => [...word].length >= 3);
  return [...new Set([...substrings, ...terms])].map(quoted);
}

/** The query for `chunks_fts`, or null if the text has no content words. */
export function ftsQuery(text: string): string | null {
  return ftsTerms(text).join(' OR ') || null;
}

/** The query for `chunks_tri`, or null if no content word is long enough. */
export function trigramQuery(text: string): string | null {
  return trigramTerms(text).join(' OR ') || null;
}

/** A rough number of tokens, at four characters each. */
export function tokens(text: string): number {
  return Math.ceil(text.length / 4);
}

/** The text on one line, with at most `max` characters. */
export function shorten(text: string, max: number): string {
  const line = singleLine(text);
  return line.length > max ? `${cut(line, max - 1).trimEnd()}…` : line;
}

/** How much an excerpt shows before the words of the question. */
const LEAD = 60;

/**
 * The passage with the most words of the question, with at most `max` characters and without empty lines. In lists,
 * these words should stand in one row. If several passages have as many, the last one counts, because the question
 * itself often stands before its answer. A passage from a table begins with the names of its columns.
 */
export function excerpt(text: string, question: string, max: number): string {
  const whole = text.split('\n').map(singleLine).filter(Boolean).join('\n');
  if (whole.length <= max) return whole;
  const terms = ftsTerms(question).map((term) => term.split(' OR ').map(phrasesOf));
  const count = (part: string) => {
    const found = indexed(part);
    return terms.filter((spellings) => spellings.some((all) => all.every((one) => found.includes(one))))
      .length;
  };
  let [best, start] = [0, 0];
  for (let at = 0; at < whole.length; at += LEAD) {
    const passage = whole.slice(at, at + max - 2 * LEAD);
    const rows = passage.split('\n').filter((line) => /^(?:[|*-]|\d+\.)/.test(line));
    const found = count(passage) + Math.max(0, ...rows.map(count)) / (terms.length + 1);
    if (found > 0 && found >= best) [best, start] = [found, at];
  }
  if (start <= LEAD) return `${wholeWords(whole, max - 1)}…`;
  // Begin with a whole line if one begins there, or else with a whole word.
  const rest = whole.slice(start - LEAD).replace(/^(?:[^\n]{0,59}\n|\S{0,40}\s|[\uDC00-\uDFFF])/, '');
  const names = columnNames(whole.slice(0, -rest.length), max / 2);
  const left = max - names.length;
  return `…\n${names}${rest.length < left - 1 ? rest : `${wholeWords(rest, left - 3)}…`}`;
}

function phrasesOf(term: string): string[] {
  return Array.from(term.matchAll(/"(.+?)"/g), ([, phrase = '']) => indexed(phrase));
}

/** The names of the columns if a text ends within a table, as a line of at most `max` characters. */
function columnNames(text: string, max: number): string {
  const lines = text.split('\n');
  const rule = lines.findLastIndex(isTableRule);
  const names = rule > 0 && lines.slice(rule, -1).every((line) => line.includes('|')) ? lines[rule - 1] : '';
  return names && names.length < max ? `${names}\n` : '';
}

/** The beginning of a text without half a word at its end, because an agent could take "1.25" for the whole amount. */
function wholeWords(text: string, max: number): string {
  const start = cut(text, max);
  const end = /\s/.test(text.charAt(start.length)) ? start.length : start.search(/\s\S*$/);
  return (end > 0 ? start.slice(0, end) : start).trimEnd();
}

/**
 * Cuts a text into pieces for the archive, preferably before headings, then between paragraphs, then between
 * sentences. Each piece repeats the end of the one before it, and may exceed `max` by that much.
 */
export function chunk(text: string, max = CHUNK_MAX): string[] {
  const whole = text.replaceAll('\r\n', '\n').trim();
  if (!whole) return [];
  if (whole.length <= max) return [whole];

  const overlap = Math.floor(OVERLAP_SHARE * max);
  const chunks: string[] = [];
  let current = '';
  for (const part of partsOf(whole, max)) {
    if (current && current.length + part.length + 2 > max) {
      chunks.push(current);
      const end = current.slice(-overlap);
      const space = end.search(/\s/);
      current = space < 0 ? '' : end.slice(space + 1);
    }
    current = current ? `${current}\n\n${part}` : part;
  }
  if (current.trim()) chunks.push(current);
  return chunks;
}

/** The readable text of a page, with headings and lists as in Markdown. */
export function htmlToText(html: string): string {
  let text = replaceBlocks(html, ['script', 'style', 'svg', 'noscript', 'template'], ' ');
  text = replaceHeadings(text, (level, inner) => `\n\n${'#'.repeat(level)} ${inner}\n\n`);
  text = replaceTags(text, /<(?:br|\/(?:p|div|li|tr|section|article|table|ul|ol))/gi, '\n');
  text = replaceTags(text, /<li/gi, '- ');
  text = replaceTags(text, /<t[dh]/gi, ' | ');
  text = replaceTags(text, /</g, ' ', 1);
  return decodeEntities(text)
    .replace(/[ \t]{2,}|\t/g, ' ')
    .replace(/\n[ \t]+/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** The day in Berlin, as in 12.07.2026. */
export function formatDateDe(iso: string): string {
  const { day, month, year } = berlin(new Date(iso));
  return `${padded(day)}.${padded(month)}.${year}`;
}

/** Whether a text should get no vector, because it is very short or raw data such as Base64 or a long log. */
export function keywordOnly(text: string): boolean {
  const trimmed = text.trim();
  if (trimmed.length < EMBED_MIN) return true;
  if (trimmed.length >= 200 && /^[A-Za-z0-9+/=\s]+$/.test(trimmed)) return true;
  const lines = trimmed.split('\n');
  return lines.length > 200 && lines.filter((line) => line.includes('|')).length > 200;
}

function* eachWord(text: string): Generator<string> {
  for (const [word] of text.toLowerCase().matchAll(/[\p{L}\p{N}]+(?:[-_.&+][\p{L}\p{N}]+)*/gu)) yield word;
}

/** A word as a string of the full-text query language. Words hold no quotation marks. */
function quoted(word: string): string {
  return `"${word}"`;
}

/**
 * Splits a text into paragraphs. Those that are too long are split into sentences, and long sentences into slices. A
 * long table is split between its rows.
 */
function partsOf(text: string, max: number): string[] {
  const blocks = text.split(/\n(?=#{1,6}\s)|\n{2,}/).map((block) => block.trim());
  return blocks.filter(Boolean).flatMap((block) => {
    if (block.length <= max) return [block];
    return (
      tableParts(block, max) ?? block.split(/(?<=[.!?])\s+/).flatMap((sentence) => cutInPieces(sentence, max))
    );
  });
}

/**
 * The parts of a table, each with the names of its columns: an agent may find only one part, and would have to guess
 * what its numbers mean. Null if the block has no table.
 */
function tableParts(block: string, max: number): string[] | null {
  const lines = block.split('\n');
  const rule = lines.findIndex(isTableRule);
  const names = rule > 0 ? `${lines[rule - 1]}\n${lines[rule]}\n` : '';
  if (!names || names.length > max / 2) return null;
  const before = lines.slice(0, rule - 1).join('\n');
  const rows = cutInPieces(lines.slice(rule + 1).join('\n'), max - names.length);
  return [...partsOf(before, max), ...rows.map((part) => names + part)];
}

/** Whether this is the line between the names of a table's columns and its rows. */
function isTableRule(line: string): boolean {
  return /^[\s|:-]+$/.test(line) && line.includes('|') && line.includes('-');
}
