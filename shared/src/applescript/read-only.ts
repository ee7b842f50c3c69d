/** Recognises scripts that only query, and scripts that run stored code which no card can show. */

import { isTerminalApp } from '../computer-use/apps.ts';
import { Code, joinWords } from './code.ts';
import { checkAppleScript } from './guard.ts';
import { type AsToken, asInner, tokenizeAppleScript } from './lexer.ts';
import { appleScriptAppKey } from './targets.ts';

/**
 * Words that never occur in a read-only script. `set` is one of them, because a variable can't be distinguished from an
 * app's property.
 */
const APPLESCRIPT_WRITE_WORDS = wordSet(`
  delete move duplicate make set copy put add remove insert paste cut rename eject empty trash close quit
  open activate reopen launch reveal select save print restart shut sleep log logout mount unmount do
  execute run load store script keystroke key click perform display choose say beep send reply forward check
  download import export archive write read using on considering ignoring administrator privileges shell
  frontmost bring convert search play stop start toggle sync update new tell_process dialog alert
  notification macro shortcut attribute location osascript offset clipboard bounce redirect clean clear
  replace sort refresh reload delay show hide connect disconnect arrange synchronize
`);

/** The words with which a statement of a read-only script may begin. */
const APPLESCRIPT_READ_HEADS = wordSet(`
  get count return exists every first last some item name id kind size path version properties the number
  length tell end if else repeat try with result a my it its files folders documents
`);

const BEFORE_STATEMENT = wordSet('then else try');

/** Returns the distinct target apps if a script in normal form certainly only reads data, and null otherwise. */
export function readOnlyAppleScript(normalized: string): { targets: string[] } | null {
  const tokens = tokenizeAppleScript(normalized);
  if (!hasOnlyQueries(new Code(tokens)) || runsStoredMacro(tokens)) return null;
  const verdict = checkAppleScript(normalized, { background: true });
  if (verdict.reject !== undefined || verdict.javascriptURL) return null;
  if (verdict.opens.length + verdict.writes.length + verdict.reads.length > 0) return null;
  const targets = [...new Set(verdict.targets)];
  const controlsOthers = targets
    .map(appleScriptAppKey)
    .some((key) => key === 'system events' || isTerminalApp(key));
  return targets.length === 0 || controlsOthers ? null : { targets };
}

/** Whether a script runs an Office macro, a shortcut or a Keyboard Maestro macro. */
export function runsStoredMacroAppleScript(script: string): boolean {
  return runsStoredMacro(tokenizeAppleScript(script));
}

function runsStoredMacro(tokens: readonly AsToken[]): boolean {
  const words = joinWords(tokens).toLowerCase();
  if ([' run macro ', ' run shortcut ', ' run vb macro '].some((phrase) => words.includes(phrase)))
    return true;
  return (
    words.includes(' do script ') &&
    tokens.some(
      (token, at) => isTargetName(tokens, at) && asInner(token).toLowerCase().startsWith('keyboard maestro'),
    )
  );
}

function hasOnlyQueries(code: Code): boolean {
  let atHead = true;
  for (let at = 0; at < code.length; at++) {
    const word = code.word(at);
    if (word === '') {
      const term = code.term(at);
      if (term !== '(' && term !== '{') atHead = term === '\n';
      continue;
    }
    if (APPLESCRIPT_WRITE_WORDS.has(word) || (atHead && !APPLESCRIPT_READ_HEADS.has(word))) return false;
    if (word === 'with' && code.word(at + 1) !== 'timeout') return false;
    atHead = BEFORE_STATEMENT.has(word) || (word === 'to' && isTargetName(code.tokens, at - 1));
  }
  return true;
}

/** Whether the token is a string directly after the word `application` or `app`. */
function isTargetName(tokens: readonly AsToken[], at: number): boolean {
  const before = tokens[at - 1];
  return tokens[at]?.k === 'string' && before?.k === 'word' && /^app(lication)?$/i.test(before.text);
}

function wordSet(words: string): ReadonlySet<string> {
  return new Set(words.trim().split(/\s+/));
}
