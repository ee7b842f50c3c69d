/**
 * Decides whether an AppleScript may run on a person's computer, and what it touches. Three stages run in order:
 * characters, the pass over the words with its file checks, and banned words. The first reason found is the verdict.
 * The native helper must reach the same verdict; `guard-cases.json` holds the cases for both sides.
 */

import { isTerminalApp } from '../computer-use/apps.ts';
import { Code, joinWords } from './code.ts';
import { type AsToken, asValue, tokenizeAppleScript } from './lexer.ts';
import { type AsPathReference, asPathCheckable } from './paths.ts';
import { Pass, runPass } from './rules.ts';
import { appleScriptAppKey } from './targets.ts';
import type { AppleScriptReject } from './texts.ts';

interface AppleScriptFindings {
  reject?: undefined;
  /** The addressed apps as written, in script order and with repeats. */
  targets: string[];
  /**
   * The files that are opened through the Finder, a terminal or without naming an app. Opening them may start a
   * program.
   */
  opens: AsPathReference[];
  /** Whether the script sets a literal URL that a browser runs as code. */
  javascriptURL: boolean;
  writes: AsPathReference[];
  /** The files that the script reads, followed by those that it opens in another app with `open`. */
  reads: AsPathReference[];
}

export type AppleScriptVerdict = { reject: AppleScriptReject } | AppleScriptFindings;

interface GuardOptions {
  /**
   * Whether the script runs in the background while the person keeps working. It then must not bring an app to the
   * front.
   */
  background: boolean;
}

const APPLESCRIPT_FOREGROUND_WORDS: ReadonlySet<string> = new Set(['activate', 'reopen', 'launch']);

/** Checks a script in normal form. Never throws, and its time grows linearly with the length of the script. */
export function checkAppleScript(normalized: string, { background }: GuardOptions): AppleScriptVerdict {
  const tokens = tokenizeAppleScript(normalized);
  const code = new Code(tokens);
  const pass = new Pass();
  const early = checkCharacters(tokens) ?? runPass(code, pass);
  if (early) return { reject: early };

  const targetKeys = [...new Set(pass.targets)].map(appleScriptAppKey);
  const strictOpen =
    targetKeys.length === 0 || targetKeys.some((key) => key === 'finder' || isTerminalApp(key));
  const reject =
    checkOpens(pass, strictOpen) ??
    checkWrites(pass) ??
    checkReads(pass, targetKeys.includes('mail')) ??
    checkBannedWords(code) ??
    (background ? checkForeground(code, pass) : null);
  if (reject) return { reject };

  const opened = pass.opens.flatMap((open) => open.references);
  return {
    targets: pass.targets,
    opens: strictOpen ? opened : [],
    javascriptURL: [...pass.urls].some((url) => isJavaScriptURL(asValue(url))),
    writes: pass.writes,
    reads: strictOpen ? pass.reads : pass.reads.concat(opened),
  };
}

export function rejectAppleScript(normalized: string, options: GuardOptions): AppleScriptReject | null {
  return checkAppleScript(normalized, options).reject ?? null;
}

/**
 * Whether a browser would run the URL as code. Like a browser, it ignores tabs, line breaks, and leading control
 * characters and spaces.
 */
function isJavaScriptURL(value: string): boolean {
  const url = value.replace(/[\t\r\n]/g, '');
  let start = 0;
  while (url.charCodeAt(start) <= 0x20) start++;
  return /^javascript:/i.test(url.slice(start));
}

/**
 * Invisible characters. The zero-width joiner and the variation selectors are missing on purpose, because emoji need
 * them.
 */
const INVISIBLE_RANGES: readonly (readonly [first: number, last: number])[] = [
  [0x061c, 0x061c],
  [0x200b, 0x200c],
  [0x200e, 0x200f],
  [0x2028, 0x202e],
  [0x2060, 0x2060],
  [0x2066, 0x2069],
  [0xfeff, 0xfeff],
  [0xe0000, 0xe007f],
];

/** Whether a code point changes the reading direction or has no width, and so could hide text on a card. */
function isInvisibleCodepoint(codePoint: number): boolean {
  return (
    codePoint > 0x7f && INVISIBLE_RANGES.some(([first, last]) => codePoint >= first && codePoint <= last)
  );
}

function checkCharacters(tokens: readonly AsToken[]): AppleScriptReject | null {
  for (const { k, text } of tokens) {
    if (k === 'bad') return 'char';
    if (k === 'unclosed' || k === 'rawcode') return k;
    if (k !== 'string' && k !== 'identifier') continue;
    for (const char of text) if (isInvisibleCodepoint(char.codePointAt(0) ?? 0)) return 'char';
  }
  return null;
}

function checkOpens({ opens }: Pass, strict: boolean): AppleScriptReject | null {
  const passes = opens.every(
    (open) => open.references.every(asPathCheckable) && (strict ? open.endsStatement : !open.joined),
  );
  return passes ? null : 'open';
}

function checkWrites({ writes, variableWrites, writableVars, reassigned }: Pass): AppleScriptReject | null {
  // Several `write` words can share one reference. The set makes sure that it is checked only once.
  if (![...new Set(writes)].every(asPathCheckable)) return 'write';
  return variableWrites.every((name) => writableVars.has(name) && !reassigned.has(name)) ? null : 'write';
}

function checkReads(pass: Pass, addressesMail: boolean): AppleScriptReject | null {
  const { accessVars, reassigned } = pass;
  if (!pass.reads.every(asPathCheckable)) return 'read';
  if (!pass.variableReads.every((name) => accessVars.has(name) && !reassigned.has(name))) return 'read';
  // `read status` is a property of Mail's messages, and `read only` an option of `open`.
  const termsPass = pass.termReads.every(
    ({ word, followsOpen }) =>
      !reassigned.has(word) && (accessVars.has(word) || (word === 'status' ? addressesMail : followsOpen)),
  );
  return termsPass ? null : 'read';
}

/** Searches only the words, so that a banned phrase is also found across line ends and symbols. */
function checkBannedWords(code: Code): AppleScriptReject | null {
  const written = joinWords(code.tokens);
  const words = written.toLowerCase();
  const has = (...phrases: string[]) => phrases.some((phrase) => words.includes(` ${phrase} `));
  if (has('do shell script')) return 'shell';
  if (has('run script', 'load script', 'store script')) return 'load-script';
  if (has('system attribute')) return 'system-attribute';
  if (has('use framework', 'current application') || / NS[A-Z]/.test(written)) return 'asobjc';
  if (has('administrator privileges')) return 'admin';
  if (has('open location')) return 'open-location';
  return has('osascript') ? 'osascript' : null;
}

function checkForeground(code: Code, pass: Pass): AppleScriptReject | null {
  const raises =
    pass.raisesApp || code.tokens.some((_token, at) => APPLESCRIPT_FOREGROUND_WORDS.has(code.term(at)));
  return raises ? 'foreground' : null;
}
