/*
 * Pins down which settings for public links are accepted, how an endpoint is normalized and how
 * the target is shown. One valid configuration serves as the base, and the tests for errors and
 * for the target override single fields of it. An error can thus be traced to the field that was
 * changed.
 */
import { expect, test } from 'vitest';
import {
  normalizeEndpoint,
  PUBLIC_LINKS_DEFAULTS,
  type PublicLinksConfig,
  publicLinksErrors,
  publicLinksTarget,
  validBucket,
  validPrefix,
} from './public-links.ts';

const VALID: PublicLinksConfig = {
  ...PUBLIC_LINKS_DEFAULTS,
  endpoint: 'https://s3.example.org',
  bucket: 'mein-bucket.1',
  prefix: 'norvd/tmp/',
  accessKeyId: 'AKIA+1=',
};

test.each([
  [' HTTPS://S3.Example.org:443/ ', 'https://s3.example.org'],
  ['https://s3.example.org:9000', 'https://s3.example.org:9000'],
  ['http://localhost:9000', 'http://localhost:9000'],
  ['http://127.0.0.1:9000', 'http://127.0.0.1:9000'],
  ['http://192.168.0.5:9000', null],
  ['http://[::1]:9000', null],
  ['https://s3.example.org/bucket', null],
  ['https://s3.example.org?a=1', null],
  ['https://ich@s3.example.org', null],
  ['s3.example.org', null],
  [`https://${'ü'.repeat(100_000)}`, null],
])('normalizes the endpoint %.40s', (raw, endpoint) => {
  expect(normalizeEndpoint(raw)).toBe(endpoint);
});

test('checks bucket and prefix', () => {
  const buckets = ['ab', 'a..b', 'a-.b', 'Abc', '10.0.0.1', 'abc-', 'a.b-1'];
  expect(buckets.filter(validBucket)).toEqual(['a.b-1']);
  // A segment may begin with dots, as in "..a/", but must not be "." or ".." as a whole.
  const prefixes = ['', '/', 'a', '/a/', 'a//b/', 'a/../', './', `${'a'.repeat(200)}/`, 'ü/', 'a/b/', '..a/'];
  expect(prefixes.filter(validPrefix)).toEqual(['a/b/', '..a/']);
});

test('reports each invalid field, in a fixed order', () => {
  // By default a secret counts as stored, so the empty one causes no error of its own.
  const errors = (change: object, secret = '', secretSet = true) =>
    Object.keys(publicLinksErrors({ ...VALID, ...change }, secret, { secretSet }));
  expect(errors({})).toEqual([]);
  // The changes start with the minutes but the errors with the endpoint: the order doesn't follow
  // the input.
  expect(errors({ minutes: 61, pathStyle: 'true', endpoint: '', region: 'EU', accessKeyId: 'a/b' })).toEqual([
    'endpoint',
    'region',
    'accessKeyId',
    'minutes',
    'pathStyle',
  ]);
  expect([0, 61, 1.5, '5', Number.NaN].flatMap((minutes) => errors({ minutes }))).toHaveLength(5);
  expect([1, 60].flatMap((minutes) => errors({ minutes }))).toEqual([]);

  const secretError = (secret: string, secretSet: boolean) =>
    publicLinksErrors(VALID, secret, { secretSet }).secret;
  // A stored secret doesn't excuse a newly typed one: "kurz!" has only 5 characters.
  expect(secretError('kurz!', true)).toBe('Secret: 8–256 Zeichen ohne Leerzeichen.');
  expect(secretError('mit einem Leerzeichen', true)).toBe('Secret: 8–256 Zeichen ohne Leerzeichen.');
  expect([secretError('', false), secretError('', true)]).toEqual(['Secret fehlt.', undefined]);
});

test('describes the target in one line', () => {
  expect(publicLinksTarget(VALID)).toBe('mein-bucket.1/norvd/tmp/ · s3.example.org');
  // An endpoint that is no URL appears as it was typed instead of causing an exception.
  expect(publicLinksTarget({ ...VALID, endpoint: 'kaputt' })).toBe('mein-bucket.1/norvd/tmp/ · kaputt');
  expect(publicLinksTarget(PUBLIC_LINKS_DEFAULTS)).toBe('');
});
