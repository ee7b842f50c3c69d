/*
 * Checks the form logic without rendering anything: actions go through `connectReducer`, and the
 * results are read from the form, from `connectionRequest` or from `isIncomplete`. The tests for
 * command lines cover splitting alone and then quoting followed by splitting. The others fix when
 * a stored secret may be chosen automatically and which input blocks submitting.
 */
import type { AppTemplate, CatalogApp } from '@norv/shared/records/apps';
import type { SecretInfo, SecretUsage } from '@norv/shared/records/vault';
import { expect, test } from 'vitest';
import { quoteCommand, splitCommand } from './command-words.ts';
import { newVariable } from './env-variables.ts';
import { type ConnectForm, connectionRequest, connectReducer, initialForm, isIncomplete } from './form.ts';

/**
 * Needs exactly one secret and signs in with a token, so that secret alone decides whether the
 * form is complete.
 */
const LINEAR: CatalogApp = {
  id: 'linear',
  name: 'Linear',
  description: '',
  category: 'Produktivität',
  logo: null,
  source: 'official',
  docs: '',
  featured: false,
  available: true,
  reason: null,
  searchTerms: [],
  hint: null,
  transport: 'http',
  target: '',
  secrets: [{ key: 'LINEAR_API_KEY', label: 'Key', helpUrl: null, hint: null, optional: false }],
  options: [],
  auth: 'token',
  oauth: null,
  connectionCount: 0,
};
/**
 * Without usages both secrets count as free, which `preselect` requires. The casts allow leaving
 * out fields that these tests don't need.
 */
const [SECRET, OTHER] = ['LINEAR_API_KEY', 'WETTER_KEY'].map(
  (key) => ({ id: `sec_${key}`, key, usages: [] as SecretUsage[] }) as SecretInfo,
) as [SecretInfo, SecretInfo];

// An empty pair of marks still gives a word, marks in the middle of a word don't end it, and a
// mark that is never closed takes the rest of the line, including its last space.
test.each([
  [`npx -y "my pkg" ''`, ['npx', '-y', 'my pkg', '']],
  [`  a\t'b "c"'d  `, ['a', 'b "c"d']],
  [`uvx "offen bis zum Ende `, ['uvx', 'offen bis zum Ende ']],
  ['', []],
])('%j is split into words', (text, words) => {
  expect(splitCommand(text)).toEqual(words);
});

test('splitting a quoted command line returns the original words', () => {
  // Each word needs different treatment: `it's "so"` contains both kinds of marks, the line break
  // must be quoted like a space, and `$HOME` stays unquoted because variables have no meaning
  // here.
  const [command, ...args] = ['npx', '', 'a b', `it's "so"`, '$HOME', 'a\nb'] as const;
  expect(splitCommand(quoteCommand({ command, args }))).toEqual([command, ...args]);
});

test('secrets that load late do not replace typed values', () => {
  // `OTHER` is in the vault too but must not turn up in the result, because the app doesn't ask
  // for its key.
  const preselect = { type: 'preselect', app: LINEAR, secrets: [SECRET, OTHER] } as const;
  const form = initialForm(LINEAR, undefined);
  expect(isIncomplete(form, LINEAR, false)).toBe(true);
  const chosen = connectReducer(form, preselect);
  expect(connectionRequest(chosen, LINEAR).secrets).toEqual({ LINEAR_API_KEY: { secretId: SECRET.id } });

  // Starts from the untouched `form` and not from `chosen`, so that typing comes before the
  // vault's answer.
  const typed = connectReducer(form, { type: 'secret', key: 'LINEAR_API_KEY', entry: { value: 'neu' } });
  expect(connectReducer(typed, preselect).secrets).toEqual({ LINEAR_API_KEY: { value: 'neu' } });
});

test('a stored key is preselected only if nothing uses it yet', () => {
  const used = { ...SECRET, usages: [{ targetName: 'Privat' } as SecretUsage] };
  const chosen = (secrets: SecretInfo[]) =>
    connectReducer(initialForm(LINEAR, undefined), { type: 'preselect', app: LINEAR, secrets }).secrets;
  expect(chosen([used])).toEqual({});
  // The search goes on past a used secret with the same key and takes the next free one.
  expect(chosen([used, SECRET])).toEqual({ LINEAR_API_KEY: { secretId: SECRET.id } });
});

test('variables of a pasted command use no stored secret', () => {
  const variable = { secret: true, required: true, description: null };
  // Both names equal keys of stored secrets, the case in which an automatic choice would be
  // tempting.
  const env = [
    { ...variable, name: 'WETTER_KEY', value: null },
    { ...variable, name: 'LINEAR_API_KEY', value: 'aus-der-readme' },
  ];
  const template: AppTemplate = {
    name: 'Wetter',
    kind: 'command',
    command: { command: 'npx', args: ['wetter'], env },
  };
  const form = connectReducer(initialForm(undefined, undefined), {
    type: 'apply',
    template,
  });
  // The missing value becomes an empty string, since null is sent only together with a `secretId`.
  // `rowId` and `description` exist just for the editor and are not part of the request.
  expect(connectionRequest(form, undefined).command?.env).toEqual([
    { name: 'WETTER_KEY', value: '', secretId: null, secret: true, required: true },
    { name: 'LINEAR_API_KEY', value: 'aus-der-readme', secretId: null, secret: true, required: true },
  ]);
});

// The last column is the result for the owner. The row from `newVariable()` has no name and isn't
// required, so it doesn't block the command.
test.each<[string, Partial<ConnectForm>, boolean]>([
  ['a pasted text that was not read yet', { kind: 'paste', pasted: '{}' }, true],
  ['an address without a token', { kind: 'url', url: 'https://a.example/mcp' }, false],
  [
    'a sign-in with an own OAuth app without its id',
    { kind: 'url', url: 'https://a.example/mcp', access: 'oauth', usesOwnClient: true },
    true,
  ],
  ['a command', { kind: 'command', command: 'npx x', variables: [newVariable()] }, false],
  [
    'a variable that begins with a digit',
    { kind: 'command', command: 'npx x', variables: [newVariable({ name: '1A' })] },
    true,
  ],
  [
    'a required variable without a value',
    { kind: 'command', command: 'npx x', variables: [newVariable({ name: 'A', required: true })] },
    true,
  ],
])('whether the form is incomplete with %s', (_, values, isMissing) => {
  const form = { ...initialForm(undefined, undefined), ...values };
  expect(isIncomplete(form, undefined, true)).toBe(isMissing);
  // Commands are reserved for the owner, so even the complete one counts as incomplete for others.
  if (values.kind === 'command') expect(isIncomplete(form, undefined, false)).toBe(true);
});
