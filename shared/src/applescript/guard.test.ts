import { expect, test } from 'vitest';
import { checkAppleScript, rejectAppleScript } from './guard.ts';
import cases from './guard-cases.json' with { type: 'json' };

test.each(cases)('$script in the $mode', ({ script, mode, verdict }) => {
  expect(checkAppleScript(script, { background: mode === 'background' })).toEqual(verdict);
});

// A scan per word would take minutes on these lines, so the test's time limit is the only bound needed.
test.each([
  ['set', `${'set '.repeat(125_000)}URL to "${'a'.repeat(500_000)}"`, null],
  ['set {', 'set { '.repeat(170_000), null],
  ['copy', 'copy to '.repeat(125_000), null],
  ['open', 'open home '.repeat(100_000), 'open'],
  ['write', `${'write '.repeat(80_000)}to ${'item "a" of '.repeat(40_000)}home`, null],
  ['brackets', `open ${'('.repeat(100_000)}home${')'.repeat(100_000)}`, null],
  ['accents', `tell app "a${'\u0301\u0323'.repeat(250_000)}"`, null],
])('one very long line of %s is judged in time', { timeout: 30_000 }, (_name, script, reject) => {
  expect(rejectAppleScript(script, { background: true })).toBe(reject);
});
