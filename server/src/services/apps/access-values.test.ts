/*
 * Pins down which texts count as access values and what their masked form looks like. Tables pair
 * an input with its exact output, so a missed value fails as surely as a mask that swallows too
 * much. Later cases pass known values to `scrubText` and `scrubHead`, check the edge of the
 * window, and bound the running time.
 */
import { expect, it } from 'vitest';
import {
  commandLine,
  isSecretEnv,
  maskArgs,
  maskText,
  SCRUB_WINDOW,
  scrubHead,
  scrubText,
  secretArgValues,
} from './access-values.ts';

// A password may itself contain `@`: in `mia:p@ss@db` the value runs to the last `@` before the
// slash. A lone user part needs 20 characters to count, and `npm_` needs 16 behind it.
it.each([
  ['postgres://mia:p@ss@db/x', 'postgres://mia:•••@db/x'],
  ['redis://:pw@host', 'redis://:•••@host'],
  [`https://${'u'.repeat(20)}@host`, 'https://•••@host'],
  ['/x?authToken=a&monkey=b#private_token=c', '/x?authToken=•••&monkey=b#private_token=•••'],
  ['Server=db; Pwd = geheim;User=mia', 'Server=db; Pwd = •••;User=mia'],
  ['{"Authorization": "Bearer abc"}', '{"Authorization": "Bearer •••"}'],
  [`{'x-api_key' : 'a b'}`, `{'x-api_key' : '•••'}`],
  ['https://a.example/sk-abc/mcp', 'https://a.example/sk-•••/mcp'],
  [`npm_${'a'.repeat(16)}`, 'npm_•••'],
  ['x="Bearer eyJhbGc.eyJzdWI.c2ln"', 'x="Bearer eyJ•••"'],
])('masks %s', (text, masked) => {
  expect(maskText(text)).toBe(masked);
});

// Near misses of the rules above: a port followed by a path, a user part one character too short,
// a scheme without a value, and `pwd` in the middle of a word.
it.each([
  'http://host:8080/a@b',
  `https://${'u'.repeat(19)}@host`,
  'Authorization: Bearer',
  'npm_tool',
  'oldpwd=1',
])('does not mask %s', (text) => {
  expect(maskText(text)).toBe(text);
});

// `|` separates the arguments, because values contain blanks. After `--key`, `-v` passes as the
// next flag, but `-abc` is taken as the value.
it.each([
  ['--GitHub-Token|abc|--api_key=def', '--GitHub-Token|•••|--api_key=•••'],
  [
    '--no-auth|x|--require-auth|--port|--key|-v|--key|-abc',
    '--no-auth|x|--require-auth|--port|--key|-v|--key|•••',
  ],
  [
    '-H|Authorization: Bearer a b|-H|Accept: text/plain',
    '-H|Authorization: Bearer •••|-H|Accept: text/plain',
  ],
  ['--header=X-Api-Key: abc', '--header=X-Api-Key: •••'],
  ['KEYBOARD_LAYOUT=de|DB_PASSWORD=a b|apikey=c', 'KEYBOARD_LAYOUT=de|DB_PASSWORD=•••|apikey=•••'],
  ['-e|LAGER_PASSWORT=abc|--kennwort|def', '-e|LAGER_PASSWORT=•••|--kennwort|•••'],
  ['-c|run  --password abc\tghp_def --token ', '-c|run  --password •••\tghp_••• --token '],
])('masks the arguments %s', (args, masked) => {
  expect(maskArgs(args.split('|'))).toEqual(masked.split('|'));
});

it('collects each plain value once', () => {
  // `drei` is matched twice, in the whole argument and again in its word, but the second match is
  // already the mask, which `hide` doesn't collect.
  const args = ['--token', 'eins', '--token=zwei', '--key', '•••', 'psql postgres://u:drei@db'];
  expect(secretArgValues(args)).toEqual(['eins', 'zwei', 'drei']);
});

it.each([
  ['GITHUB_PAT', '', true],
  ['MYSQL_PWD', '', true],
  ['SLACK_WEBHOOK_URL', '', true],
  ['LAGER_KENNWORT', '', true],
  ['DATABASE_URL', ' postgres://u:p@db ', true],
  ['DATA_PATH', 'postgres://db', false],
])('recognises whether the variable %s=%s is secret', (name, value, isSecret) => {
  // `DATABASE_URL` is secret through its value alone. `DATA_PATH` isn't, because `PAT` must end
  // the name.
  expect(isSecretEnv(name, value)).toBe(isSecret);
});

it('removes colours and known values from an error text, and treats values as literal text', () => {
  const text = 'Code 12: --token \u001b[31mabc\u001b[0m, a.c-lang und a.c, nicht axc';
  // `12` stays because it is shorter than three characters. `a.c-lang` must be replaced before
  // `a.c`, or `-lang` would remain.
  expect(scrubText(text, ['12', 'a.c', 'a.c-lang'])).toBe('Code 12: --token ••• ••• und •••, nicht axc');
});

it('shows no part of a value where the text is cut', () => {
  const phrase = 'korrektes pferd batterie';
  // The lead ends 20 characters before the window does, so the 24 characters of `phrase` straddle
  // the cut.
  const lead = 'x '.repeat((SCRUB_WINDOW - 20) / 2);
  const tail = ' y'.repeat(500_000);
  expect(scrubHead(lead + phrase + tail, [phrase])).toBe(lead);
  expect(scrubHead(`${lead}https://mia:ein-langes-passwort@db${tail}`)).toBe(lead);
  // Moving the cut in front of `phrase` puts it inside the other value, which overlaps it, so the
  // cut has to move again.
  expect(scrubHead(`${lead}eins zwei ${phrase}${tail}`, [phrase, 'eins zwei korrektes'])).toBe(lead);
  expect(scrubHead('x'.repeat(9000))).toBe('');
  // Masking comes before shortening. The other order would leave `Fehler korre`.
  expect(scrubHead(`Fehler ${phrase}`, [phrase], 12)).toBe('Fehler •••');
});

it('quotes and escapes a command line, and masks its access values', () => {
  // The line break is escaped before quoting, so that word needs no quotes. The empty argument
  // does, or it would vanish from the line.
  expect(commandLine('/A B/x', ["it's", '', 'a\nb', '--token', 'abc'])).toBe(
    `'/A B/x' 'it'"'"'s' '' a\\u000ab --token •••`,
  );
});

// With a quadratic pattern, one of these texts would take minutes and exceed the test's time limit.
it.each([' ', '"', '://', '://a:', '"a-', 'a-', '_', '=eyJ', '\u001b[1'])(
  'takes linear time for many repetitions of %j',
  (lead) => {
    // The run has about 500,000 characters, however long the repeated part is.
    const run = lead.repeat(500_000 / lead.length);
    expect(maskArgs([`--${run}!`, '-H', `${run}!`, `password${run}`])).toHaveLength(4);
  },
);
