/*
 * Checks over real connections in which order pipelined requests take effect, and that an offer of
 * HTTP/2 changes nothing. `pipeline` collects bytes until the socket closes, so its last request
 * must ask for `Connection: close` unless the server is expected to cut the connection.
 */
import { once } from 'node:events';
import { connect } from 'node:net';
import { expect, test } from 'vitest';
import { startWithPeople } from '../../../test/fakes/people.ts';
import { raw } from './testing.ts';

/** Sends the requests at once and returns everything received until the server closes the connection. */
async function pipeline(url: string, requests: string[]): Promise<string> {
  const connection = connect(Number(new URL(url).port), '127.0.0.1');
  let received = '';
  connection.on('data', (piece) => {
    received += piece;
  });
  connection.write(requests.join(''));
  // A connection that the server cuts may end with an error, which would make `once` reject.
  await once(connection, 'close').catch(() => {});
  return received;
}

const get = (path: string, more = '') => `GET ${path} HTTP/1.1\r\nHost: localhost\r\n${more}\r\n`;

test('a few pipelined requests are answered in order, and too many end the connection', async () => {
  const { url } = await startWithPeople();
  const body = '{"name":"Olga"}';
  const rename = `PUT /api/owner HTTP/1.1\r\nHost: localhost\r\nContent-Length: ${body.length}\r\n\r\n${body}`;
  const last = get('/api/owner', 'Connection: close\r\n');
  const answers = (await pipeline(url, [get('/api/state'), rename, last])).split('HTTP/1.1 200 OK');
  // The piece before the first status line is dropped. The first answer lacks the new name because
  // the renaming starts only after it.
  expect(answers.slice(1).map((answer) => answer.includes('Olga'))).toEqual([false, true, true]);

  // One request is being answered, and the ninth behind it exceeds the eight that may wait.
  expect(await pipeline(url, [...Array(20).fill(get('/api/state')), last])).toBe('');
});

test('an offer to upgrade to HTTP/2 is ignored, with and without a body', async () => {
  const server = await startWithPeople();
  const h2c = { connection: 'Upgrade, HTTP2-Settings', upgrade: 'h2c', 'http2-settings': 'AAMAAABk' };
  const renamed = { status: 200, body: { name: 'Olga' } };
  expect(await raw(server, '/api/owner', { ...h2c, method: 'PUT', body: '{"name":"Olga"}' })).toMatchObject(
    renamed,
  );
  expect(await raw(server, '/api/owner', h2c)).toMatchObject(renamed);
});
