/*
 * Checks how call arguments become a request: `buildPath` makes the address, and `readArgs`
 * decides which argument is the body.
 */
import { expect, test } from 'vitest';
import { buildPath, readArgs } from './path.ts';

test('values are encoded into the path, and all others into the query', () => {
  // Zero must survive as `k=0` although it is falsy. `encodeURIComponent` throws on a lone
  // surrogate, so that becomes U+FFFD first, encoded as `%EF%BF%BD`.
  const cases: [path: string, values: object | undefined, address: string][] = [
    ['/api/projects', undefined, '/api/projects'],
    ['/api/projects/:id/files/:file', { id: 'a/b?', file: 'ü.md' }, '/api/projects/a%2Fb%3F/files/%C3%BC.md'],
    ['/api/files', { path: 'a b&c', k: 0, old: true }, '/api/files?path=a%20b%26c&k=0&old=1'],
    ['/api/files', { a: '', b: null, c: undefined, d: false }, '/api/files'],
    // Half of an emoji, as a text that was cut may end.
    ['/api/files/:id', { id: '\ud83d', path: '\ud83d' }, '/api/files/%EF%BF%BD?path=%EF%BF%BD'],
  ];
  for (const [path, values, address] of cases) expect(buildPath(path, values)).toBe(address);
});

test('the body follows the values for the path, if the path has any', () => {
  const body = { name: 'a' };
  expect(readArgs('POST', '/api/projects', [body])).toEqual({ address: '/api/projects', body });
  expect(readArgs('PATCH', '/api/projects/:id', [{ id: 'p' }, body])).toEqual({
    address: '/api/projects/p',
    body,
  });
  // A GET takes its first argument as values even without a parameter in the path. `toEqual`
  // ignores the `body` key, which is undefined here.
  expect(readArgs('GET', '/api/files', [{ path: 'a' }])).toEqual({ address: '/api/files?path=a' });
});
