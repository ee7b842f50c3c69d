/**
 * Text functions of the memory: words of a question, full-text queries, pieces for the archive, and short forms for
 * display. All are pure, and run in time linear in the length of their input.
 */

import { cut, singleLine } from '@norv/shared/text';
import { decodeEntities, replaceBlocks, replaceHeadings, replaceTags } from '#base/html-scan.ts';
import { berlin } from '#base/time/berlin-time.ts';
import { cutInPieces } from '#services/text.ts';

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

const STOP_WORDS = new Set(
  `aber alle allem allen aller alles als also am an ander andere anderem anderen anderer anderes auch auf aus bei beim
  bin bis bist da damit dann das dass dein deine dem den denn der des dessen deshalb die dies diese diesem diesen dieser
  dieses doch dort du durch ein eine einem einen einer eines einfach er es etwas euch euer eure für gab gibt geht gehen
  gerade habe haben hast hat hatte hatten hier hin hinter ich ihm ihn ihnen ihr ihre im in ins ist ja jede jedem jeden
  jeder jedes jetzt kann kannst kein keine können könnte mach machen mal man mehr mein meine mich mir mit muss musst nach
  nicht nichts noch nun nur ob oder ohne schon sehr sein seine sich sie sind so soll sollen sollte sonst über um und uns
  unser unsere unter viel vom von vor war waren warst was weg weil weiter welche welchem welchen welcher welches wenn wer
  werde werden wie wieder wir wird wirst wo wollen wollte würde würden zu zum zur zwar zwischen
  wann warum weshalb wieso wieviel woher wohin wofür womit wem wen wessen müssen müsste müssten musste mussten darf
  dürfen durfte möchte möchten wurde wurden worden gewesen wäre wären hätte hätten konnte konnten könnten sollten
  wollten seit wegen während ganz
  hallo hi hey danke bitte okay ok gut super klar genau
  a an and are as at be but by for from has have i in is it its of on or that the this to was we were what when where
  which who why will with you`.split(/\s+/),
);

/** An amount with cents, such as "8,50" or "1.250,50". */
const AMOUNT = /(?<![\d.,])(\d[\d.]{0,11}),\d{1,2}(?!,?\d)/g;

/** A year, such as "2026", also with the dot that an amount would have. */
const YEAR = /^2\.?0[23]\d$/;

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
 * The quoted terms that the word index is asked for: each content word in its spellings, the parts of joined words, and
 * large numbers also with or without the dots of their thousands.
 */
export function ftsTerms(text: string): string[] {
  const terms = new Set<string>();
  const add = (word: string) => {
    if (/^[1-9]\d{3,8}$/.test(word)) terms.add(quoted(word.replace(/\B(?=(?:\d{3})+$)/g, '.')));
    for (const spelling of spellings(word)) terms.add(quoted(spelling));
  };
  // A whole amount comes before dates and times: "22" alone also finds each 22nd of a month.
  for (const amount of (text.match(AMOUNT) ?? []).slice(0, CONTENT_WORDS_MAX)) terms.add(quoted(amount));
  // The cents of "412,50" would also find every other amount that contains a 50.
  const withoutCents = text.replace(AMOUNT, '$1');
  for (const word of contentWords(withoutCents)) {
    const hasThousands = /^[1-9]\d{0,2}(?:\.\d{3}){1,2}$/.test(word);
    if (hasThousands) terms.add(quoted(word.replaceAll('.', '')));
    // The parts of "12.500" would also find each date with a 12 in it.
    const parts = hasThousands ? [word] : word.split(/[-_.&+]/);
    const isJoined = parts.length > 1;
    if (!isJoined || word.length <= JOINED_WORD_MAX) add(word);
    if (!isJoined) continue;
    // The "12" of a date and the "RE" of an invoice's number also stand in many other texts.
    const shortest = /\d\d/.test(word) ? 3 : 2;
    for (const part of parts) {
      if (terms.size >= FTS_TERMS_MAX) break;
      if (part.length >= shortest && !STOP_WORDS.has(part)) add(part);
    }
  }
  // Other spellings come last, so that they displace no word of a long question.
  return [...new Set([...terms, ...[...terms].flatMap(withOtherLetters)])].slice(0, FTS_TERMS_MAX);
}

/**
 * Other spellings of Turkish and Polish names, with and without ı and ł. The index keeps these letters apart from i and
 * l, unlike letters with accents. It stores a first "I" as an i.
 */
function withOtherLetters(term: string): string[] {
  const plain = term.replaceAll('ı', 'i').replaceAll('ł', 'l');
  return [plain, plain.replace(/(?<=\p{L})i/gu, 'ı'), plain.replaceAll('l', 'ł')];
}

const WRITTEN_OUT: Partial<Record<string, string>> = { ä: 'ae', ö: 'oe', ü: 'ue' };

/**
 * A word as others may write it. Bank statements say "MUELLER" and "WEISS" for Müller and Weiß, and people write the
 * groups of an IBAN apart. The index has no accents, so that "muller" stands for "Müller" there.
 */
function spellings(word: string): Iterable<string> {
  if (/^[a-z]{2}\d{2}[a-z\d]{11,30}$/.test(word)) return [word, word.replace(/.{4}(?=.)/g, '$& ')];
  // A phone shows the number of a caller without gaps. People write one after the area code, which has three to five
  // digits, and often more behind it, as in "555 2368" and "23 45 67". Signatures say "+49 89" or "+49 (0)89" for 089.
  const phone = word.replace(/^(?:00)?49(?=[1-9]\d{7,11}$)/, '0');
  if (/^0\d{8,12}$/.test(phone)) {
    const withGaps = [3, 4, 5].flatMap((length) => {
      const rest = phone.slice(length);
      const written = [rest, rest.replace(/^\d{3}/, '$& '), rest.replace(/\B(?=(?:\d\d)+$)/g, ' ')];
      return written.map((number) => `${phone.slice(0, length)} ${number}`);
    });
    return [word, phone, `49${phone.slice(1)}`, ...withGaps, ...withGaps.map((number) => number.slice(1))];
  }
  // Headings say "03.12.2026" for "3.12.", and a text may leave out the year.
  const date = /^0?([1-9]|[12]\d|3[01])\.0?([1-9]|1[0-2])(?:\.(?:\d\d){1,2})?$/.exec(word);
  if (date) {
    const [, day = '', month = ''] = date;
    return [word, `${day}.${month}`, `${day.padStart(2, '0')}.${month.padStart(2, '0')}`];
  }
  const found = new Set([word, word.replace(/[äöü]/g, (letter) => WRITTEN_OUT[letter] ?? letter)]);
  // An "ae", "oe" or "ue" after a vowel or a "q" is no umlaut: "Feuer" must not find each "für".
  found.add(word.replace(/(?<![aeiouäöüq])([aou])e/g, '$1'));
  for (const one of [...found]) found.add(one.replaceAll('ß', 'ss')).add(one.replaceAll('ss', 'ß'));
  return found;
}

/** Whether a quoted term is a year. Each heading has one, so that a year alone says little about a text. */
export function isYear(term: string): boolean {
  return YEAR.test(term.slice(1, -1));
}

/** The ending of a plural or another form, behind a stem that is long enough to stand for the word. */
const ENDING = /(?<=.{5})(?:en|e|n|s)$/u;

/** The vowel of a singular that becomes an umlaut in its plural, as in "Vertrag" and "Haus". */
const CHANGING_VOWEL = /(?<=[b-df-hj-np-tv-zß]|^)[aou](?=u?[b-df-hj-np-tv-zß]{1,4}$)/;
const UMLAUTS: Partial<Record<string, string>> = { a: 'ä', o: 'ö', u: 'ü' };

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
  const terms = contentWords(text)
    .flatMap((word) => {
      const stem = word.replace(ENDING, '');
      const singular = stem === word ? [word] : [stem, folded(stem)];
      // The "s" of "Kaufhaus" is no ending.
      return [...singular, ...[stem, word].flatMap(pluralWithUmlaut)];
    })
    // A "schönen" becomes a "schon" when it loses its ending and its umlaut.
    .filter((word) => !STOP_WORDS.has(word))
    .map((word) => cut(word, TRIGRAM_WORD_MAX))
    .filter((word) => [...word].length >= 3);
  return [...new Set(terms)].map(quoted);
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
  const plain = folded(whole);
  const terms = ftsTerms(question).map((term) => folded(term.slice(1, -1)));
  const count = (part: string) => terms.filter((term) => part.includes(term)).length;
  let [best, start] = [0, 0];
  for (let at = 0; at < whole.length; at += LEAD) {
    const passage = plain.slice(at, at + max - 2 * LEAD);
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

/** The text as the word index compares it, in lower case and without accents. Each character keeps its place. */
function folded(text: string): string {
  return text.replace(/[\u00C0-\u024F]/g, (letter) => letter.normalize('NFD').charAt(0)).toLowerCase();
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
  const padded = (value: number) => String(value).padStart(2, '0');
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
