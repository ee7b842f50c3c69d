/*
 * Checks token kinds, string values and the normal form on fixed scripts, then two invariants on
 * 10,000 generated ones that a fixed seed keeps the same in every run.
 */
import { expect, test } from 'vitest';
import { asValue, tokenizeAppleScript } from './lexer.ts';
import { normalizeAppleScript } from './normal-form.ts';

test.each([
  ["x's 3.1.4 2e8 ≠", 'word symbol word number number word symbol'],
  ['\n\r\r\n', 'newline newline newline'],
  ['(* " (**) *) *)', 'comment symbol symbol'],
  ['(*) x', 'comment'],
  ['|a\\|\nb| «"» "q\\"', 'identifier rawcode unclosed'],
  ['¬ \n\n😀»\u2028', 'continuation newline bad bad bad'],
])('the tokens of %j', (script, kinds) => {
  expect(tokenizeAppleScript(script).map(({ k }) => k)).toEqual(kinds.split(' '));
});

test('the value of a string has its escapes resolved', () => {
  expect(tokenizeAppleScript('"a\\tb" "a\\\\n\\""').map(asValue)).toEqual(['a\tb', 'a\\n"']);
});

// A block comment becomes one space and a `#` comment nothing, so `to (* … *) 2` keeps its two
// blanks and gains a third.
test.each([
  ['"😀" # twice\r\nreturn a\t', '"😀" \r\nreturn a\t'],
  ['to (* one (* 😀 *) three *) 2', 'to   2'],
  ['1 + ¬  \r\n 2 (* open', '1 +   2  '],
  ['"-- # (* ¬"', '"-- # (* ¬"'],
])('the normal form of %j', (script, normalized) => {
  expect(normalizeAppleScript(script)).toBe(normalized);
});

test('tokens and gaps add up to the original text, and normalising twice changes nothing', () => {
  // Spreading splits by code point, so 😀 stays one piece of two UTF-16 units, while the lone
  // surrogate is one code point of one unit.
  const pieces = [...'"|\\(*)-#¬«»\r\n \ta1😀', '(*', '*)', '--', '\ud83d'];
  let seed = 1;
  const random = (limit: number) => {
    // The product stays below 2^53, so it is exact. The first seed is 48271, and 48271 % 24 gives
    // the first script 7 pieces.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % limit;
  };
  const faulty = Array.from({ length: 10_000 }, () =>
    Array.from({ length: random(24) }, () => pieces[random(pieces.length)]).join(''),
  ).filter((script) => {
    const chars = Array.from(script);
    // Keeps only blanks, so any other character that the lexer skips makes the rebuilt text
    // differ.
    const gap = (from: number, end?: number) =>
      chars
        .slice(from, end)
        .join('')
        .replace(/[^ \t]/g, '');
    const tokens = tokenizeAppleScript(script);
    const rebuilt = tokens
      .map((token, at) => gap(tokens[at - 1]?.end ?? 0, token.start) + token.text)
      .join('');
    const normalized = normalizeAppleScript(script);
    return (
      rebuilt + gap(tokens.at(-1)?.end ?? 0) !== script || normalizeAppleScript(normalized) !== normalized
    );
  });
  expect(faulty).toEqual([]);
});
