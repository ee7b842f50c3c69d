/*
 * Pins which scripts count as pure queries, with the app names they address, and which ones run a
 * stored macro.
 */
import { expect, test } from 'vitest';
import { readOnlyAppleScript, runsStoredMacroAppleScript } from './read-only.ts';

const FINDER = 'tell application "Finder"';

// Targets are distinct by exact spelling, so `Finder` and `finder` both stay. `zoom` is no listed
// write word: it fails because a statement starts after `to`, even inside a parenthesis.
test.each([
  [`${FINDER} to get name of every file of desktop`, ['Finder']],
  [`${FINDER}\nwith timeout of 10 seconds\ntry\ncount files\nend try\nend timeout\nend tell`, ['Finder']],
  [`${FINDER} to get 1\n${FINDER} to get 1\ntell app "finder" to get 1`, ['Finder', 'finder']],
  [`${FINDER} to get (delete file 1)`, null],
  ['tell app "Finder" to (zoom window 1)', null],
  [`${FINDER} to if true then zoom window 1`, null],
  [`${FINDER}\nrepeat with f in files\nend repeat\nend tell`, null],
  [`${FINDER} to get «class x»`, null],
  [`${FINDER} to get {URL:"javascript:1"}`, null],
  ['tell app "System Events" to get 1', null],
  ['tell app "iTerm" to get 1', null],
  ['get 1', null],
])('%j only queries %j', (script, targets) => {
  expect(readOnlyAppleScript(script)).toEqual(targets && { targets });
});

// The script is not normalised first, so in the `(**)` case the comment token separates `app` from
// the name, which then isn't a target.
test.each([
  ['run VB\nmacro "a"', true],
  ['run shortcut "a"', true],
  ['get "run macro"', false],
  ['tell app "Keyboard Maestro Engine" to do script "a"', true],
  ['tell app (**) "Keyboard Maestro Engine" to do script "a"', false],
  ['tell app "Terminal" to do script "a"', false],
])('%j runs a stored macro: %s', (script, expected) => {
  expect(runsStoredMacroAppleScript(script)).toBe(expected);
});
