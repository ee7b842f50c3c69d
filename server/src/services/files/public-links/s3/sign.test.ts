import { expect, test } from 'vitest';
import { amzDate, presignQuery, s3Url, signHeaders, stringToSign, uriEncode, uriEncodePath } from './sign.ts';

// The examples of the AWS documentation.
const CREDENTIALS = {
  accessKeyId: 'AKIAIOSFODNN7EXAMPLE',
  secret: 'wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY',
  region: 'us-east-1',
};
const REQUEST = { method: 'GET', host: 'examplebucket.s3.amazonaws.com', path: '/test.txt' };
const TIME = Date.parse('2013-05-24T00:00:00.900Z');

test('signs the documented examples', () => {
  const query = presignQuery(REQUEST, CREDENTIALS, 86_400, TIME);
  expect(query['X-Amz-Signature']).toBe('aeeed9bbccd4d02ee5c0109b86d86835f995330da4c265957d157751f604d404');

  const empty = 'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855';
  const headers = signHeaders({ ...REQUEST, headers: { Range: ' bytes=0-9 ' } }, CREDENTIALS, empty, TIME);
  expect(headers.authorization).toBe(
    'AWS4-HMAC-SHA256 Credential=AKIAIOSFODNN7EXAMPLE/20130524/us-east-1/s3/aws4_request, SignedHeaders=host;range;x-amz-content-sha256;x-amz-date, Signature=f0e8bdb87c964420e857bd35b5d6ed310bd44f0170aba48dd91039c6036bdb41',
  );
});

test('encodes texts, paths and times', () => {
  expect(['a b*(c)~', 'ü', '/', "!'"].map(uriEncode)).toEqual([
    'a%20b%2A%28c%29~',
    '%C3%BC',
    '%2F',
    '%21%27',
  ]);
  expect(uriEncodePath('/bucket//dir/file name.png')).toBe('/bucket//dir/file%20name.png');
  expect(amzDate(0)).toBe('19700101T000000Z');
});

test('signs headers with single blanks, and orders the query by name', () => {
  const headers = { 'X-B': ' a   b ', 'x-a': '' };
  const { canonicalRequest } = stringToSign({ ...REQUEST, headers }, 'hash', amzDate(TIME), 'us-east-1');
  expect(canonicalRequest).toBe('GET\n/test.txt\n\nx-a:\nx-b:a b\n\nx-a;x-b\nhash');

  const query = { 'response-content-type': 'image/png', 'a-b': '', a: '=', 'X-Amz-Date': 'x' };
  expect(s3Url('https:', 'h', '/ü', query)).toBe(
    'https://h/%C3%BC?X-Amz-Date=x&a=%3D&a-b=&response-content-type=image%2Fpng',
  );
});
