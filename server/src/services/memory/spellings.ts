/**
 * The other ways in which a text may write what a question names: amounts, dates, numbers with and without gaps, names
 * and inflected words. All rules change the question, so that the stored indexes stay as they are. The word index
 * ignores accents and the signs between words, so that "7.310,15" and "7 310 15" are the same phrase there.
 */

import { thousands } from '@norv/shared/format';
import { STOP_WORDS } from './stop-words.ts';

/** Something that a question names, in all its spellings. */
export type Spellings = readonly string[];

/** Limits for hostile questions, since each spelling is a phrase to search. */
const SPELLINGS_MAX = 128;
const NUMBERS_MAX = 16;
/** Longer words have no other forms. */
const WORD_LENGTH_MAX = 40;
/** An IBAN has up to 34 characters. */
const NUMBER_LENGTH_MAX = 34;

/** A year, such as "2026". */
export const YEAR = /^20[23]\d$/;

const MONTHS = 'januar februar märz april mai juni juli august september oktober november dezember'.split(
  ' ',
);
const MONTH =
  '(jan|feb|mär|mae|mar|apr|mai|jun|jul|aug|sep|okt|nov|dez)(?:uar|ruar|rz|z|il|i|ust|t|tember|ober|ember)?(?!\\p{L})';
const DAY = '(?<![\\p{L}\\d]|\\d[.,:])(0?[1-9]|[12]\\d|3[01])';
const YEAR_OF_DAY = '((?:\\d\\d){1,2})';
/** Days such as "3.9.", "03.09.2031", "3. Sept. 2031" and "2031-09-03". */
const DATE = new RegExp(
  `${DAY}\\. ?(0?[1-9]|1[0-2])(?:\\. ?${YEAR_OF_DAY})?(?![\\d,]|\\.\\d| ?(?:€|eur))`,
  'gu',
);
const DATE_IN_WORDS = new RegExp(`${DAY}\\.? ?${MONTH}\\.?(?: ${YEAR_OF_DAY}(?!\\d))?`, 'gu');
const ISO_DATE = /(?<![\p{L}\d-])(\d{4})-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])(?![\d-])/gu;

/** An amount with cents, a currency or marks between its thousands, such as "1.250,50", "1250.5 €" and "1 250". */
const AMOUNT = new RegExp(
  [
    '(?<![\\p{L}\\d]|\\d[-.,:/ ])((?:€|eur) ?)?',
    "([1-9]\\d{0,2}([.,'’ ])\\d{3}(?:\\3\\d{3})?|\\d{1,9})(?:[.,](\\d{1,2}|-))?",
    '(?![\\p{L}\\d]|[-.,:/ ]\\d)( ?(?:€|euro?(?!\\p{L})))?',
  ].join(''),
  'gu',
);

/** A part of a number: digits, or up to three letters as in "RE 2031 0417" and "M-KX 4821". */
const NUMBER_PART = /^(?:\p{L}{1,3}|[\p{L}\d]*\d[\p{L}\d]*)$/u;
const GAP = /^(?:[-_./ ]|\/ ?| ?\(| - |\) ?)$/;

interface Numbers {
  /** The amounts, days and other numbers, each with its spellings. */
  numbers: Spellings[];
  /** The years and the longer parts of the numbers, since a text may name only these. */
  parts: string[];
  /** Numbers that a text may have as part of a longer one, and days without their year, such as "-11-30". */
  substrings: string[];
  /** The question without its numbers. */
  rest: string;
}

/** Separates the amounts, days and other numbers of a question from its words. */
export function readNumbers(question: string): Numbers {
  const amounts: Spellings[] = [];
  const numbers: Spellings[] = [];
  const years: string[] = [];
  const isoEnds: string[] = [];
  const takeDay = (day: string, month: number, year = '') => {
    numbers.push(daySpellings(Number(day), month, year));
    isoEnds.push(`-${padded(month)}-${padded(Number(day))}`);
    if (year.length === 4) years.push(year);
    return ' ; ';
  };
  const rest = question
    .toLowerCase()
    .replace(ISO_DATE, (_, year, month, day) => takeDay(day, Number(month), year))
    .replace(DATE, (_, day, month, year) => takeDay(day, Number(month), year))
    .replace(DATE_IN_WORDS, (_, day, name, year) => takeDay(day, monthOf(name), year))
    .replace(AMOUNT, (amount, currencyBefore, whole: string, mark, cents = '', currency) => {
      if (!(mark || cents || currency || currencyBefore)) return amount;
      const euros = whole.replace(/\D/g, '');
      // A whole amount comes before other numbers: "22" alone also finds each 22nd of a month.
      if (/\d/.test(cents)) {
        const written = [cents, cents.padEnd(2, '0')].map((digits) => `${euros},${digits}`);
        amounts.push(unique([...written, ...written.map(withThousands)]));
      }
      // The year "2031" stands in many texts, and "2.031" in few.
      if (YEAR.test(euros)) years.push(euros);
      if (euros.length > 1) numbers.push(integerSpellings(euros));
      return ' ; ';
    });
  const codes = codesIn(rest);
  return {
    numbers: [...amounts, ...numbers, ...codes.numbers].slice(0, NUMBERS_MAX),
    parts: [...years, ...codes.parts].slice(0, NUMBERS_MAX),
    substrings: [...isoEnds, ...codes.substrings].slice(0, NUMBERS_MAX),
    rest: codes.rest,
  };
}

/** Numbers of at least four characters, such as those of phones, accounts, invoices, articles and cars. */
function codesIn(text: string): Numbers {
  const numbers: Spellings[] = [];
  const parts: string[] = [];
  const substrings: string[] = [];
  let rest = '';
  let run: string[] = [];
  let [start, end] = [0, 0];
  const endRun = () => {
    if (run.length === 0) return;
    const code = run.join('');
    const digits = code.replace(/\D/g, '').length;
    const isLong = code.length >= 4 && code.length <= NUMBER_LENGTH_MAX && digits >= 2;
    if (isLong && numbers.length < NUMBERS_MAX && (run.length > 1 || digits >= 6 || digits < code.length)) {
      numbers.push(codeSpellings(code));
      substrings.push(code);
      // "Tel 0341 99887" has a word before its number.
      const bare = run.slice(run.findIndex((part) => /^\d/.test(part))).join('');
      if (bare !== code && /^\d{6,}$/.test(bare)) numbers.push(codeSpellings(bare));
      // The "12" and the "RE" of a long number also stand in many other texts, unlike the "Q3" of "Q3 2031".
      const shortest = digits > 6 ? 3 : 2;
      if (run.length > 1) parts.push(...run.filter((part) => part.length >= shortest));
    } else {
      rest += text.slice(start, end);
    }
    run = [];
  };
  for (const { 0: part, index } of text.matchAll(/[\p{L}\p{N}]+/gu)) {
    const gap = text.slice(end, index);
    const isPart = NUMBER_PART.test(part) && !STOP_WORDS.has(part);
    if (run.length > 0 && !(isPart && GAP.test(gap))) endRun();
    if (run.length === 0) {
      rest += gap;
      start = index;
    }
    end = index + part.length;
    if (isPart) run.push(part);
    else rest += part;
  }
  endRun();
  return { numbers, parts, substrings, rest };
}

/** The number with all gaps that people leave in it. */
function codeSpellings(code: string): Spellings {
  // People write the groups of an IBAN apart.
  if (code.length > 14) return [code, code.replace(/.{4}(?=.)/g, '$& ')];
  // Signatures say "+49 89" or "+49 (0)89" for 089.
  const [, abroad, area] = /^(?:00)?(4[139])?0?([1-9]\d{5,10})$/.exec(code) ?? [];
  if (area && (abroad || code.startsWith('0'))) {
    // Vienna has the area code 1.
    const withGaps = area.startsWith('1')
      ? [...grouped(area), ...grouped(area.slice(1)).map((one) => `1 ${one}`)]
      : grouped(area);
    return [code, `${abroad ?? 49}${area}`, ...withGaps, ...withGaps.map((number) => `0${number}`)];
  }
  const parts = code.match(/\d+|\D+/g) ?? [];
  let spellings = [''];
  for (const part of parts) {
    // Cars have the letters of their town before others.
    const written = /\d/.test(part) ? grouped(part) : [part, ...cutsOf(part)];
    spellings = spellings.flatMap((start) =>
      written.flatMap((end) => (start ? [`${start} ${end}`, `${start}${end}`] : [end])),
    );
    spellings = spellings.slice(0, SPELLINGS_MAX);
  }
  return unique([code, ...(parts.length === 1 ? [withThousands(code)] : []), ...spellings]);
}

/** The letters in two groups, such as "m kx" and "mk x". */
function cutsOf(letters: string): string[] {
  if (letters.length > 5) return [];
  return Array.from(
    { length: letters.length - 1 },
    (_, at) => `${letters.slice(0, at + 1)} ${letters.slice(at + 1)}`,
  );
}

/**
 * The digits in one piece, in two, in all groups of two to five, and in pairs from the end, as in "02541 / 8 15 33" and
 * "(0 25 41) 8 15 33". The 0 of a switchboard can stand by itself.
 */
function grouped(digits: string): string[] {
  if (digits.length < 5) return [digits];
  const groups = (rest: string): string[] => {
    if (rest.length <= 1) return rest === '' || rest === '0' ? [rest] : [];
    return [2, 3, 4, 5]
      .filter((length) => length <= rest.length)
      .flatMap((length) =>
        groups(rest.slice(length)).map((more) => `${rest.slice(0, length)} ${more}`.trim()),
      );
  };
  const inTwo = [2, 3, 4, 5].map((length) => `${digits.slice(0, length)} ${digits.slice(length)}`.trim());
  const pairs = (part: string) => part.replace(/\B(?=(?:\d\d)+$)/g, ' ');
  const inPairs = [0, 2, 3, 4, 5].flatMap((length) =>
    [digits.slice(0, length), pairs(digits.slice(0, length))].map((area) =>
      `${area} ${pairs(digits.slice(length))}`.trim(),
    ),
  );
  return unique([digits, ...inTwo, ...inPairs, ...groups(digits)]);
}

/** A day as in "3.9.", "03.09.", "3. September" and "3. Sep.", and with its year also as in "2031-09-03". */
function daySpellings(day: number, month: number, year: string): Spellings {
  const name = MONTHS[month - 1] ?? '';
  const inWords = [day, padded(day)].flatMap((one) => [`${one}. ${name}`, `${one}. ${name.slice(0, 3)}`]);
  const iso = year.length === 4 ? [`${year}-${padded(month)}-${padded(day)}`] : [];
  return unique([`${day}.${month}`, `${padded(day)}.${padded(month)}`, ...inWords, ...iso]);
}

export function padded(value: number): string {
  return String(value).padStart(2, '0');
}

function monthOf(name: string): number {
  const start = name.replace(/^ma[er]$/, 'mär');
  return MONTHS.findIndex((month) => month.startsWith(start)) + 1;
}

/** A whole number as texts write it. A plain year would find all texts that have one. */
export function integerSpellings(digits: string): Spellings {
  return unique(YEAR.test(digits) ? [withThousands(digits)] : [digits, withThousands(digits)]);
}

/** The number with dots between its thousands, as in "1.250.000" or "1.250,50". */
function withThousands(number: string): string {
  const [whole = '', cents] = number.split(',');
  return cents === undefined ? thousands(whole) : `${thousands(whole)},${cents}`;
}

const WRITTEN_OUT: Partial<Record<string, string>> = { ä: 'ae', ö: 'oe', ü: 'ue' };
export const UMLAUTS: Partial<Record<string, string>> = { a: 'ä', o: 'ö', u: 'ü' };
/** An umlaut in two letters. After a vowel or a "q" it is none: "Feuer" must not find each "für". */
const TWO_LETTERS = /(?<![aeiouäöüq])([aou])e/g;

/**
 * A word as others may write it. Bank statements say "MUELLER" and "WEISS" for Müller and Weiß. The index keeps the ı
 * and ł of Turkish and Polish names apart from i and l, unlike letters with accents, and stores a first "I" as an i.
 */
export function wordSpellings(word: string): Spellings {
  const found = new Set([word, word.replace(/[äöü]/g, (letter) => WRITTEN_OUT[letter] ?? letter)]);
  found.add(word.replace(TWO_LETTERS, '$1'));
  for (const one of [...found]) found.add(one.replaceAll('ß', 'ss')).add(one.replaceAll('ss', 'ß'));
  for (const one of [...found]) {
    const plain = one.replaceAll('ı', 'i').replaceAll('ł', 'l');
    found
      .add(plain)
      .add(plain.replace(/(?<=\p{L})i/gu, 'ı'))
      .add(plain.replaceAll('l', 'ł'));
  }
  return unique([...found, ...[...found].flatMap(otherForms)]);
}

/** The word, and with the umlauts that somebody may have typed as two letters. */
export function withUmlauts(word: string): string[] {
  return [...new Set([word, word.replace(TWO_LETTERS, (_, vowel) => UMLAUTS[vowel] ?? vowel)])];
}

const SEPARABLE = '(ab|an|auf|aus|bei|ein|mit|nach|vor|weg|zu)?';
const INFINITIVE = new RegExp(`^${SEPARABLE}(\\p{L}{3,})en$`, 'u');
const PARTICIPLE = new RegExp(`^${SEPARABLE}ge(\\p{L}{3,})t$`, 'u');
/** The ending behind a short stem, as in "Hunde", "Bücher" and "Türen". "Posten" is no plural of "Post". */
const SHORT_STEM = /^(?:(\p{L}{4,}?)(?:e[rs]?|ern|s)|(\p{L}*[äöü]\p{L}+?)(?:e[nrs]?|ern|[ns]))$/u;

/** The singular of a plural, and the participle of an infinitive or the other way round, as whole words. */
function otherForms(word: string): string[] {
  if (word.length > WORD_LENGTH_MAX) return [];
  const stem = word.replace(SHORT_STEM, '$1$2');
  const participle = word.replace(INFINITIVE, '$1ge$2t');
  const infinitive = word.replace(PARTICIPLE, '$1$2en');
  return [stem, participle, infinitive].filter((form) => form.length >= 3 && !STOP_WORDS.has(folded(form)));
}

/** A word without its ending if the rest is long enough to stand for it, also as a part of other words. */
export function stemOf(word: string): string {
  return word.replace(/(?<=.{6})(?:ung|ungen|e[mrt]|ern|te|ten|t)$|(?<=.{5})(?:e[ns]?|[ns])$/u, '');
}

/**
 * The two words that a long one may consist of: a text can say "der Schlüssel zum Keller" for "Kellerschlüssel". Most
 * of these parts are no words, and find nothing.
 */
export function compoundParts(word: string): [string, string][] {
  const parts: [string, string][] = [];
  if (!/^\p{L}{9,}$/u.test(word) || word.length > WORD_LENGTH_MAX) return parts;
  for (let at = 4; at <= word.length - 4; at++) {
    const [first, second] = [word.slice(0, at), word.slice(at)];
    // The first "s" of "Versicherungsvertrag" only joins its parts.
    for (const start of new Set([first, first.replace(/(?<=.{4})s$/, '')])) {
      for (const end of new Set([second, stemOf(second)])) {
        if (!STOP_WORDS.has(start) && !STOP_WORDS.has(end)) parts.push([start, end]);
      }
    }
  }
  return parts;
}

/** The spellings that differ in the word index. */
function unique(spellings: readonly string[]): string[] {
  const byForm = new Map(spellings.map((spelling) => [indexed(spelling), spelling]));
  return [...byForm.values()];
}

/** The text as the word index compares it: in lower case, without accents and with a blank between words. */
export function indexed(text: string): string {
  return folded(text).replace(/[^\p{L}\p{N}]+/gu, ' ');
}

/** The text in lower case and without accents. Each character keeps its place. */
export function folded(text: string): string {
  return text.replace(/[\u00C0-\u024F]/g, (letter) => letter.normalize('NFD').charAt(0)).toLowerCase();
}
