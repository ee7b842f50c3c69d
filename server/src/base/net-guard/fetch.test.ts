/*
 * Exercises `guardedFetchWith` against a listener that each test supplies, under the name
 * tools.example and with DNS answers that the test chooses. The groups follow a request from the
 * choice of its target through the data sent to the answer, its limits and its end. Refusals by
 * the guard are told apart with `isBlocked`, while misuse appears as a TypeError. The number of
 * connections shows whether a refusal came before or after the server was contacted.
 */
import type { RequestListener } from 'node:http';
import { pipeline, Readable } from 'node:stream';
import { describe, expect, it, vi } from 'vitest';
import { deferred } from '../async/deferred.ts';
import { isBlocked } from './blocked.ts';
import { GUARD_MAX_BYTES, type GuardedFetch, guardedFetchWith } from './fetch.ts';
import { resolvesTo, testInternet } from './testing.ts';

/**
 * `isPrivateAddress` counts this address as public, since in 198.x it refuses only 198.18 and
 * 198.19.
 */
const PUBLIC = resolvesTo('198.51.100.7');

/** Fetches "tools.example" from a server with this listener. */
async function internet(listener: RequestListener, options: Parameters<typeof guardedFetchWith>[0] = {}) {
  const { port, connections } = await testInternet(listener);
  // The options come last, so a test can replace the default `resolve`.
  const fetch = guardedFetchWith({ resolve: PUBLIC, ...options });
  const get = (init?: Parameters<GuardedFetch>[1]) => fetch(`http://tools.example:${port}/mcp`, init);
  return { get, connections };
}

/**
 * Turns a rejection into a value, so that a test can check several of its properties. Both
 * callbacks go to one `then`: with a separate `catch`, the error of `expect.unreachable` would be
 * returned as if it were the expected failure.
 */
async function failure(promise: Promise<unknown>): Promise<Error & { code?: string }> {
  return promise.then(
    () => expect.unreachable(),
    (error) => error,
  );
}

/**
 * Yields its next 64 KiB only when the stream asks, so an endless body doesn't fill the memory.
 */
function* zeros(): Generator<Buffer> {
  for (;;) yield Buffer.alloc(64 * 1024);
}

describe('what is reached', () => {
  it('never connects to a name with a private address, and mentions the address only in the log', async () => {
    const log = vi.spyOn(console, 'warn').mockImplementation(() => {});
    // One private address among the answers is enough to refuse the name, even when a public one
    // comes first.
    const { get, connections } = await internet((_, response) => response.end('innen'), {
      resolve: resolvesTo('198.51.100.7', '127.0.0.1'),
    });
    const error = await failure(get());
    expect(isBlocked(error)).toBe(true);
    expect(error.message).toBe('tools.example zeigt auf eine lokale oder private Adresse');
    expect(log).toHaveBeenCalledWith(expect.stringContaining('127.0.0.1'));
    expect(connections()).toBe(0);
    log.mockRestore();
  });

  it('checks the addresses anew for each request', async () => {
    const log = vi.spyOn(console, 'warn').mockImplementation(() => {});
    let address = '198.51.100.7';
    const { get, connections } = await internet((_, response) => response.end('außen'), {
      // Reads `address` at each lookup, so the same fetch gets a new answer the second time. If it
      // reused the first one, the second request would succeed and the test would fail.
      resolve: (...question) => resolvesTo(address)(...question),
    });
    expect(await (await get()).text()).toBe('außen');
    address = '127.0.0.1';
    expect(isBlocked(await failure(get()))).toBe(true);
    expect(connections()).toBe(1);
    log.mockRestore();
  });

  it('refuses local targets and `Request` objects without a DNS lookup', async () => {
    const resolve = vi.fn();
    const fetch = guardedFetchWith({ resolve });
    expect((await failure(fetch('http://127.0.0.1:1/'))).message).toBe(
      'Ziel nicht erlaubt: 127.0.0.1 ist eine lokale bzw. private Adresse',
    );
    // The cast is needed to hand over a `Request` at all, because the type of the parameter
    // excludes it.
    const request = new Request('https://example.com/') as unknown as string;
    expect(await failure(fetch(request))).toBeInstanceOf(TypeError);
    expect(resolve).not.toHaveBeenCalled();
  });

  it('follows no redirect', async () => {
    const { get, connections } = await internet((_, response) => {
      response.writeHead(302, { location: 'http://169.254.169.254/' }).end();
    });
    const error = await failure(get());
    expect(isBlocked(error)).toBe(true);
    expect(error.message).toBe(
      'Weiterleitung nach http://169.254.169.254/ — der folgt Norvd bei dieser Verbindung nicht.',
    );
    // This is the connection that delivered the 302.
    expect(connections()).toBe(1);
  });
});

describe('what is sent', () => {
  // Returns the request as it arrived, which reveals the headers that the guard added and the
  // bytes that it sent.
  const echo: RequestListener = async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const { method, headers } = request;
    response.end(JSON.stringify({ method, headers, body: Buffer.concat(chunks).toString() }));
  };

  // The last body is a view of two bytes in a buffer of four. Sending the whole buffer would add a
  // zero on either side of 'AB'.
  it.each([
    ['text', 'grüße', 'text/plain;charset=UTF-8', 'grüße'],
    [
      'a form',
      new URLSearchParams({ a: 'ä b' }),
      'application/x-www-form-urlencoded;charset=UTF-8',
      'a=%C3%A4+b',
    ],
    ['bytes', new Uint8Array([0, 65, 66, 0]).subarray(1, 3), undefined, 'AB'],
  ])('%s', async (_case, body, type, sent) => {
    const { get } = await internet(echo);
    // The length counts bytes, not characters: 'grüße' has five characters but must announce 7.
    // The method is given in lower case and must arrive as POST.
    expect(await (await get({ method: 'post', body })).json()).toEqual({
      method: 'POST',
      body: sent,
      headers: expect.objectContaining({
        'accept-encoding': 'identity',
        'user-agent': 'norv',
        'content-length': String(Buffer.byteLength(sent)),
        ...(type && { 'content-type': type }),
      }),
    });
  });

  it("keeps the caller's headers, and refuses a body of unknown length", async () => {
    const { get } = await internet(echo);
    const headers = { 'Content-Type': 'application/json', Authorization: 'Bearer x', 'User-Agent': 'mcp' };
    const answer = (await (await get({ method: 'POST', headers, body: '{}' })).json()) as {
      headers: Record<string, string>;
    };
    // The caller's 'User-Agent' must replace the default 'norv'. The names are lower case here
    // because Node's server converts them.
    expect(answer.headers).toMatchObject({
      'content-type': 'application/json',
      authorization: 'Bearer x',
      'user-agent': 'mcp',
    });
    expect(await failure(get({ method: 'POST', body: new FormData() }))).toBeInstanceOf(TypeError);
  });
});

describe('what comes back', () => {
  it('keeps status and repeated headers', async () => {
    // The two cookies must stay separate values, because joined ones can't be split reliably at
    // commas.
    const { get } = await internet((_, response) => {
      response.writeHead(404, 'Nicht da', { 'set-cookie': ['a=1', 'b=2'] }).end('weg');
    });
    const answer = await get();
    expect([answer.status, answer.statusText, answer.headers.getSetCookie()]).toEqual([
      404,
      'Nicht da',
      ['a=1', 'b=2'],
    ]);
    expect(await answer.text()).toBe('weg');
  });

  // The `Response` constructor throws if one of these statuses comes with a body, even an empty
  // stream.
  it.each([204, 205, 304])('has no body for the status %i', async (status) => {
    const { get } = await internet((_, response) => response.writeHead(status).end());
    const answer = await get();
    expect([answer.status, answer.body]).toEqual([status, null]);
  });

  // `Response` accepts only 200 to 599, and its RangeError must reach the caller as a rejection.
  it('fails for an invalid status', async () => {
    const { get } = await internet((_, response) => response.writeHead(799).end());
    expect(await failure(get())).toBeInstanceOf(RangeError);
  });

  it('delivers the first event of an endless answer at once, and ends it at the limit', async () => {
    // Holds back the rest until the first event has been read. If the answer were collected before
    // delivery, the first read would wait forever.
    const more = deferred<void>();
    const { get } = await internet(async (_, response) => {
      response.write('data: eins\n\n');
      await more.promise;
      // The empty callback takes the error that `pipeline` reports when the connection is closed
      // early.
      pipeline(Readable.from(zeros()), response, () => {});
    });
    const answer = await get();
    const reader = answer.body!.getReader();
    expect(Buffer.from((await reader.read()).value!).toString()).toBe('data: eins\n\n');

    more.resolve();
    let size = 0;
    const error = await failure(
      (async () => {
        // Only a rejection counts as success here. If the stream ended normally, `value` would be
        // undefined and the resulting TypeError would fail the `isBlocked` check.
        for (;;) size += (await reader.read()).value!.length;
      })(),
    );
    expect(isBlocked(error)).toBe(true);
    expect(error.message).toBe('Antwort zu groß');
    expect(size).toBeLessThanOrEqual(GUARD_MAX_BYTES);
  });

  it('accepts a body of exactly the maximal size, and refuses a longer one by its announced length', async () => {
    let size = GUARD_MAX_BYTES;
    const { get } = await internet((_, response) => {
      response.writeHead(200, { 'content-length': size }).flushHeaders();
      // The listener reads `size` anew for each request. For the longer body it sends only the
      // headers, so nothing but the announced length can cause the refusal.
      if (size === GUARD_MAX_BYTES) response.end(Buffer.alloc(size));
    });
    expect((await (await get()).arrayBuffer()).byteLength).toBe(GUARD_MAX_BYTES);
    size++;
    expect((await failure(get())).message).toBe('Antwort zu groß');
  });

  it("is aborted by the caller's signal, before and during the answer", async () => {
    const { get } = await internet((request, response) => {
      if (request.method === 'POST') response.write('Anfang');
    });
    for (const method of ['GET', 'POST']) {
      const deadline = new AbortController();
      const answer = get({ method, signal: deadline.signal });
      // A GET gets no answer at all, so the abort hits the waiting request. For a POST the answer
      // has begun, so the abort hits the reading of its body.
      if (method === 'POST') await answer;
      deadline.abort(new Error('Frist vorbei'));
      expect((await failure(answer.then((begun) => begun.text()))).message).toBe('Frist vorbei');
    }
  });

  it('closes the connection when the caller stops reading', async () => {
    const closed = deferred<void>();
    const { get } = await internet((_, response) => {
      response.on('close', () => closed.resolve()).write('Anfang');
    });
    await (await get()).body?.cancel();
    // Resolves only if cancelling the body really closes the connection. Otherwise the test runs
    // into its time limit.
    await closed.promise;
  });

  it('times out when no data arrives, before and during the answer', async () => {
    const { get } = await internet(
      (request, response) => {
        if (request.method === 'POST') response.write('Anfang');
      },
      { idleMs: 50 },
    );
    for (const method of ['GET', 'POST']) {
      const error = await failure(get({ method }).then((answer) => answer.text()));
      expect(isBlocked(error)).toBe(true);
      // The message gives whole seconds, so the 50 ms of this test appear as 0.
      expect(error.message).toBe('Zeitlimit: 0 s ohne Antwort');
    }
  });
});
