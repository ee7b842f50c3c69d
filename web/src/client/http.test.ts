/*
 * Checks how requests end when the answer is refused, empty, broken off or from something other
 * than the daemon. The tests share one mocked `fetch`, whose queued answers are used up in order.
 * A test therefore has to queue one for each request, including the version question that follows
 * an answer of doubtful origin.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { type FakePage, openFakePage } from '../../../test/fakes/daemon/page.ts';
import { api } from './api/index.ts';
import { askDaemon, RequestError } from './http.ts';
import { isMissingAnswer } from './wishes/repeat.ts';

// The answers are made by hand, because no daemon gives most of them: they come from proxies and broken connections.

let page: FakePage;
const answer = vi.fn<typeof fetch>();

beforeAll(() => {
  page = openFakePage();
  // The client looks up `fetch` at each call, so replacing it after the imports is early enough.
  vi.stubGlobal('fetch', answer);
});

test('a refused request rejects, and reloads the page only when the browser is no longer paired', async () => {
  answer.mockResolvedValueOnce(Response.json({ error: 'Nein.' }, { status: 401 }));
  // Both expectations look at this one promise, so a single queued answer is enough.
  const refused = api.people();
  await expect(refused).rejects.toThrow(RequestError);
  await expect(refused).rejects.toMatchObject({ message: 'Nein.', status: 401 });
  expect(page.reloads).toBe(0);
  answer.mockResolvedValueOnce(Response.json({ error: 'Nicht gekoppelt.', pair: true }, { status: 401 }));
  await expect(api.people()).rejects.toThrow('Nicht gekoppelt.');
  expect(page.reloads).toBe(1);
});

test('an answer without JSON counts as empty, but an interrupted one is an error', async () => {
  answer.mockResolvedValueOnce(new Response(null, { status: 204 }));
  await expect(api.forgetFact('mem_1')).resolves.toEqual({});
  // Without a reason, a status from 500 on is reported as it is, except 511. No version question
  // follows, so one answer is enough.
  answer.mockResolvedValueOnce(new Response('<h1>Bad Gateway</h1>', { status: 502 }));
  await expect(api.state()).rejects.toMatchObject({ message: 'HTTP 502', status: 502 });
  // The status is 200, and only reading the body fails. If that did not reject, the cut-off JSON
  // would pass as an empty object.
  const interrupted = new ReadableStream({
    start(controller) {
      controller.enqueue(new TextEncoder().encode('{"agents":['));
      controller.error(new TypeError('network error'));
    },
  });
  answer.mockResolvedValueOnce(new Response(interrupted));
  await expect(api.state()).rejects.toThrow('Keine Antwort von norvd');
});

test('a sign-in page between browser and daemon does not count as the daemon', async () => {
  answer.mockResolvedValueOnce(new Response('<?xml version="1.0"?><html><h1>WLAN im Hotel</h1></html>'));
  await expect(askDaemon(AbortSignal.timeout(1000))).rejects.toThrow('Keine Antwort von norvd');
  answer.mockResolvedValueOnce(Response.json({ version: '1.0.0' }));
  await expect(askDaemon(AbortSignal.timeout(1000))).resolves.toBeUndefined();
  for (const status of [403, 404, 511]) {
    const signInPage = async () => new Response('<h1>WLAN im Hotel</h1>', { status });
    // The first page answers the request and the second the version question. Each needs its own
    // `Response`, because a body can be read only once.
    answer.mockImplementationOnce(signInPage).mockImplementationOnce(signInPage);
    await expect(api.people().catch(isMissingAnswer)).resolves.toBe(true);
  }
  answer.mockResolvedValueOnce(Response.json({ error: 'Diesen Chat gibt es nicht mehr.' }, { status: 404 }));
  await expect(api.people().catch(isMissingAnswer)).resolves.toBe(false);
});

test.each([200, 404, 406])(
  'a page with status %i that a firewall puts in place of one answer is a refusal',
  async (status) => {
    // A successful upload without data and a refusal without a reason both lead to the version
    // question. The daemon answers it here, so only the upload itself was blocked.
    answer.mockResolvedValueOnce(new Response('<h1>Gesperrt</h1>', { status }));
    answer.mockResolvedValueOnce(Response.json({ version: '1.0.0' }));
    const refused = api.uploadAttachment('chat_1', new Blob(), { name: 'Vertrag.pdf' });
    await expect(refused.catch(isMissingAnswer)).resolves.toBe(false);
    const reason = expect.stringContaining('Unterwegs abgelehnt');
    // A status of 404 would make the chat count as deleted.
    await expect(refused).rejects.toMatchObject({ message: reason, status: undefined });
  },
);

test('queries leave out values that are not set', async () => {
  for (const [wanted, query] of [
    [{ live: true, q: '' }, 'live=1'],
    [{ live: false }, ''],
  ] as const) {
    answer.mockResolvedValueOnce(Response.json([]));
    await api.artifacts(wanted);
    // The base only lets `URL` parse a relative address and plays no part in the comparison.
    expect(new URL(String(answer.mock.lastCall?.[0]), 'http://x').searchParams.toString()).toBe(query);
  }
});
