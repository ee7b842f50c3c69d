import { afterAll, beforeAll, expect, test } from 'vitest';
import { type FakeDaemon, Refusal, startFakeDaemon, stopFakeDaemons } from '../../../test/fakes/daemon.ts';
import { type FakePage, openFakePage } from '../../../test/fakes/page.ts';
import { api } from './api/index.ts';
import { buildQuery, RequestError } from './http.ts';

let daemon: FakeDaemon;
let page: FakePage;

beforeAll(async () => {
  daemon = await startFakeDaemon();
  page = openFakePage(daemon.url);
});

afterAll(stopFakeDaemons);

test('a refused request rejects with the message of the daemon', async () => {
  daemon.on('POST /api/chats/:id/stop', () => {
    throw new Refusal(404, 'Chat nicht gefunden');
  });
  const refused = api.stop('cht_missing');
  await expect(refused).rejects.toThrow(RequestError);
  await expect(refused).rejects.toMatchObject({ message: 'Chat nicht gefunden', status: 404 });
});

test('a browser that is no longer paired reloads the page', async () => {
  daemon.on('GET /api/people', () => {
    throw new Refusal(401, 'Nicht gekoppelt.', { pair: true });
  });
  await expect(api.people()).rejects.toThrow('Nicht gekoppelt.');
  expect(page.reloads).toBe(1);
  daemon.on('GET /api/people', () => {
    throw new Refusal(401, 'Nein.');
  });
  await expect(api.people()).rejects.toThrow('Nein.');
  expect(page.reloads).toBe(1);
});

test('an answer without JSON counts as empty, but an interrupted one is an error', async () => {
  const { fetch } = globalThis;
  const answers = [
    new Response(null, { status: 204 }),
    new Response('<h1>Bad Gateway</h1>', { status: 502 }),
    new Response(
      new ReadableStream({
        start(controller) {
          controller.enqueue(new TextEncoder().encode('{"agents":['));
          controller.error(new TypeError('network error'));
        },
      }),
    ),
  ];
  globalThis.fetch = async () => answers.shift() ?? Response.error();
  try {
    await expect(api.forgetFact('mem_1')).resolves.toEqual({});
    await expect(api.state()).rejects.toMatchObject({ message: 'HTTP 502', status: 502 });
    await expect(api.state()).rejects.toThrow('Keine Antwort von norvd');
  } finally {
    globalThis.fetch = fetch;
  }
});

test('a voice memo is uploaded as raw bytes, with name and length in headers', async () => {
  daemon.on('POST /api/chats/:id/attachments', ({ headers, body }) => ({
    headers,
    size: (body as Buffer).length,
  }));
  const memo = new Blob(['abc']);
  const options = { name: 'Größe & Maß.webm', voice: true, durationMs: 812.4 };
  const answer = await api.uploadAttachment('cht_1', memo, options);
  expect(answer).toMatchObject({
    size: 3,
    headers: {
      'content-type': 'application/octet-stream',
      'x-filename': encodeURIComponent(options.name),
      'x-voice-memo': '1',
      'x-duration-ms': '812',
    },
  });
});

test('queries leave out values that are not set', async () => {
  expect(buildQuery({ a: '', b: null, c: undefined })).toBe('');
  expect(buildQuery({ a: false, b: 0, c: 'x y' }, 'csv')).toBe('?a=false&b=0&c=x+y&format=csv');
  daemon.on('GET /api/artifacts', ({ query }) => [...query]);
  expect(await api.artifacts({ live: true, q: '' })).toEqual([['live', '1']]);
  expect(await api.artifacts({ live: false })).toEqual([]);
});
