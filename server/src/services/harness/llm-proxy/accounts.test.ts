/*
 * Runs the proxy between two local HTTP servers and checks what it books and when it refuses. A
 * request goes from `ask` through the daemon server to the proxy, which forwards it to a vendor
 * whose answer each test can replace. The returned scene object is shared state: the books read
 * its `remaining`, `booked` and `hasEnded` at every call, so a test changes the outcome by
 * assigning to them between steps. Costs are booked after the process and its requests have ended,
 * or when the proxy stops.
 */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { deferred } from '#base/async/deferred.ts';
import { hostPlace } from '#runtime/host-place.ts';
import { PriceList } from '#runtime/prices.ts';
import type { LlmBooks } from './accounts.ts';
import { LlmProxy } from './index.ts';

/** One million tokens, which cost 5 dollars as input and 25 as output. */
const MILLION = 1_000_000;
const MODEL = 'claude-opus-4-1';
const START = { model: MODEL, usage: { input_tokens: MILLION, output_tokens: 1 } };

/**
 * 5 dollars for a million input tokens plus 5 for 200,000 output tokens, so 10 in total.
 */
const whole = (response: ServerResponse) => {
  response.setHeader('content-type', 'application/json');
  response.end(JSON.stringify({ ...START, usage: { input_tokens: MILLION, output_tokens: MILLION / 5 } }));
};

/** A process that has a placeholder, and a vendor whose answers cost 10 dollars unless `answer` says otherwise. */
async function spending({ remaining = 100, args = [] as string[] } = {}) {
  const scene = { answer: whole, remaining, booked: 0, hasEnded: true, encodings: new Set<unknown>() };
  const listen = async (listener: Parameters<typeof createServer>[1]) => {
    const server = createServer(listener).listen(0, '127.0.0.1');
    await once(server, 'listening');
    // Open keep-alive connections would otherwise delay the closing of the server.
    onTestFinished(() => void server.close().closeAllConnections());
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  };
  const vendor = await listen(async (request, response) => {
    scene.encodings.add(request.headers['accept-encoding']);
    await buffer(request);
    scene.answer(response);
  });
  const book = vi.fn<LlmBooks['book']>((usd) => {
    scene.booked += usd;
  });
  const books: LlmBooks = {
    prices: new PriceList(),
    // Falls with each booking, so an amount moves from unbooked to booked without being counted
    // twice.
    remaining: () => scene.remaining - scene.booked,
    booked: () => scene.booked,
    pending: () => 0,
    haveEnded: () => scene.hasEnded,
    book,
  };
  const proxy = new LlmProxy({ upstream: () => vendor, books });
  const daemon = await listen((request, response) => void proxy.handle(request, response));
  const info = { agentId: 'agt_1', kind: 'api-key', baseUrl: daemon, credential: () => 'ECHT' } as const;
  const host = hostPlace();
  let key = '';
  /** Starts a process for the same run. Later requests come from it. */
  const start = () => {
    const place = proxy.wrap(
      {
        ...host,
        start: (_bin, _args, options) => {
          // The environment passed to the process is where the placeholder appears, so it is
          // picked up here for `ask`.
          key = options.env.ANTHROPIC_API_KEY ?? '';
          // `cat` runs until its input is closed, which lets `end` decide when the process ends.
          return host.start('cat', [], options);
        },
      },
      info,
    );
    place.serves?.('run_1');
    return place.start('claude', args, { cwd: '/', env: {} });
  };
  const processes = [start()];
  const ask = async () => {
    const headers = { 'x-api-key': key, 'accept-encoding': 'gzip' };
    const url = `${daemon}/llm/anthropic/v1/messages`;
    const response = await fetch(url, { method: 'POST', headers, body: '{}' });
    // A connection cut during the body rejects `text()`, although the status has already arrived.
    return { status: response.status, text: await response.text().catch(() => 'broken') };
  };
  const end = async () => {
    for (const process of processes) {
      process.stdin.end();
      await once(process as never, 'close');
    }
  };
  const repeat = () => void processes.push(start());
  return Object.assign(scene, { ask, end, repeat, book, proxy });
}

test("requests end at the month's limit, also counting what no run has reported yet", async () => {
  // After the first answer 10 of 15 dollars are used, so the second still passes. It brings the
  // sum to 20, and the third is refused.
  const { ask, encodings } = await spending({ remaining: 15 });
  expect([(await ask()).status, (await ask()).status]).toEqual([200, 200]);
  expect(await ask()).toMatchObject({ status: 400, text: expect.stringContaining('max_budget') });
  // The client asks for gzip, but the proxy must read the usage in the answer.
  expect([...encodings]).toEqual(['identity']);
});

test('a second process of the same run is booked, too', async () => {
  const { ask, repeat, proxy, book } = await spending();
  await ask();
  repeat();
  await ask();
  proxy.stop();
  // The first booking raises the run's booked costs to 10. Unless the accounts subtract their own
  // bookings, the second process would seem reported and be left out.
  expect(book.mock.calls.map(([usd]) => usd)).toEqual([10, 10]);
});

test("requests end at the run's own cap", async () => {
  const { ask } = await spending({ args: ['-p', '--max-budget-usd', '9'] });
  expect([(await ask()).status, (await ask()).status]).toEqual([200, 400]);
});

test('a stream costs what it reports, or what was sent before it broke off', async () => {
  // The cap lies between the 5 dollars for the input and the 7.50 with the text, so the refusal
  // below proves that the unfinished text counts.
  const scene = await spending({ args: ['--max-budget-usd', '5.5'] });
  const event = (data: object) => `event: x\ndata: ${JSON.stringify(data)}\n\n`;
  const delta = { type: 'text_delta', text: 'x'.repeat(400_000) };
  scene.answer = (response) => {
    response.setHeader('content-type', 'text/event-stream');
    response.write(event({ type: 'message_start', message: START }));
    // Cutting the connection in the write callback lets the text go out first.
    response.write(event({ type: 'content_block_delta', index: 0, delta }), () => response.destroy());
  };
  expect((await scene.ask()).text).toBe('broken');
  // 5 dollars for the input, and 2.50 for about 100,000 tokens.
  expect((await scene.ask()).status).toBe(400);
});

// With 4 of 10 dollars reported, the rest of 6 exceeds the tolerance of 0.02 + 4 × 0.5 = 2.02.
// With 8 reported, the rest of 2 stays below 4.02.
test.each([
  ['all of it', 0, 10],
  ['the rest', 4, 6],
  ['no small difference, because prices are estimates', 8, null],
])('when the process has ended, what its run did not report is booked: %s', async (_case, reported, rest) => {
  // Sockets and the child process still need the other timers to run normally.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const scene = await spending();
  await scene.ask();
  scene.hasEnded = false;
  await scene.end();
  vi.advanceTimersByTime(10_000);
  expect(scene.book).not.toHaveBeenCalled();

  scene.booked = reported;
  scene.hasEnded = true;
  vi.advanceTimersByTime(10_000);
  const of = { runId: 'run_1', agentId: 'agt_1', model: MODEL };
  expect(scene.book.mock.calls).toEqual(rest === null ? [] : [[rest, of]]);
  // A settled account is no longer open, so stopping must not book it again.
  scene.proxy.stop();
  expect(scene.book).toHaveBeenCalledTimes(rest === null ? 0 : 1);
});

test('an answer that outlives its process is booked when it has ended', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const scene = await spending();
  const arrived = deferred<ServerResponse>();
  // Hands the response to the test, which keeps the request open until `whole` answers it.
  scene.answer = arrived.resolve;
  const answer = scene.ask();
  const response = await arrived.promise;
  await scene.end();
  vi.advanceTimersByTime(10_000);
  whole(response);
  expect((await answer).status).toBe(200);
  // The proxy may note the end of the request after the client has its answer, so the clock is
  // advanced again on each attempt.
  await vi.waitFor(() => {
    vi.advanceTimersByTime(10_000);
    expect(scene.book.mock.calls).toMatchObject([[10, { runId: 'run_1' }]]);
  });
});
