/*
 * Checks which problem is reported when several names fail, which spellings are refused even if
 * the list allows every app, and how a refusal is worded.
 */
import { expect, test } from 'vitest';
import { appleScriptTargetProblem, appleScriptTargetText } from './targets.ts';

test.each([
  [['Notes', 'Größe & Maß-2'], ['NOTES', '*'], null],
  [['Finder'], ['*'], 'not-allowed Finder'],
  [['Mail'], ['Mail'], 'not-allowed Notes'],
  [['Ghostty'], ['*', 'Ghostty'], 'terminal Ghostty'],
  [['Calendar', 'Passwords'], ['Notes', 'Passwords'], 'blocked Passwords'],
  [['Passwords', 'Mail.app'], ['*'], 'not-name Mail.app'],
])('the targets %j of a call for Notes with the list %j: %s', (targets, allowed, expected) => {
  const problem = appleScriptTargetProblem(targets, 'Notes', allowed);
  expect(problem && `${problem.code} ${problem.name}`).toBe(expected);
});

test.each(['', 'Ｍail', 'Mail\t', 'Mail\u0085', 'a  b', 'Cafe\u0301'])('the name %j is unstable', (name) => {
  expect(appleScriptTargetProblem([name], 'Mail', ['*'])).toEqual({ code: 'unstable', name });
});

test('the text contains the name unchanged', () => {
  expect(appleScriptTargetText({ code: 'blocked', name: '$&' })).toBe(
    'Das Skript spricht „$&“ an — die App ist für Agenten gesperrt.',
  );
});
