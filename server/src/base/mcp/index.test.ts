/*
 * Drives `McpEndpoint` over real HTTP, so that status codes, headers, streaming and lost
 * connections are tested together with the JSON-RPC replies. Each test passes its tool handlers to
 * `start`, which registers them as one run, serves them on a free local port and returns helpers
 * for sending requests. Handlers also act as probes: they record the arguments or abort signals
 * they receive, or block until the test releases them. Tests about waiting calls must first learn
 * that the handler has started, because otherwise a cancellation or disconnect could come before
 * the call exists.
 */
import { once } from 'node:events';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { McpEndpoint, type RegisterInfo } from './index.ts';
import type { McpToolDef } from './tool.ts';

const SECRET = 'geheim-4711';

/** An endpoint behind a real server, with the tools of one run. */
async function start(handlers: Record<string, McpToolDef['handler']>, info: RegisterInfo = {}) {
  // The fake redactor masks for `usr_1` only. A mask in a reply therefore also proves that the
  // user of the registration reached the redactor, and not just that masking took place.
  const endpoint = new McpEndpoint();
  endpoint.redact = (value, userId) => (userId === 'usr_1' ? value.replaceAll(SECRET, '•••') : value);
  const tools = Object.entries(handlers).map(([name, handler]) => ({
    name,
    description: `Tut ${name}`,
    inputSchema: { type: 'object' },
    handler,
  }));
  const run = endpoint.register(tools, { userId: 'usr_1', ...info });
  // The server adds the run's token itself, so the URL contains none. After `run.signOut()` the
  // same URL still reaches the endpoint, but with a token that is no longer registered.
  const server = createServer((req, res) => {
    void endpoint.handle(req, res, run.token);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  // `close` alone waits for open connections, and some tests leave a call that is never answered.
  // Those connections have to be cut.
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  // A string is sent as it is, which allows bodies that are not valid JSON. Everything else is
  // serialised: both `null` and `'null'` arrive as the JSON value null.
  const post = (body: unknown, headers = {}) =>
    fetch(url, { method: 'POST', headers, body: typeof body === 'string' ? body : JSON.stringify(body) });
  const call = async (name: string, args: object = {}) =>
    (await (await post(toolCall(1, name, args))).json()).result;
  return { endpoint, url, run, post, call };
}

function toolCall(id: number, name: string, args: object = {}, meta = {}) {
  return { jsonrpc: '2.0', id, method: 'tools/call', params: { name, arguments: args, _meta: meta } };
}

test('reports its name, instructions and tools', async () => {
  const { post } = await start({ eins: async () => '', zwei: async () => '' });
  const ask = async (method: string, params = {}) =>
    (await post({ jsonrpc: '2.0', id: 'a', method, params })).json();

  expect(await ask('initialize')).toEqual({
    jsonrpc: '2.0',
    id: 'a',
    result: {
      protocolVersion: '2025-06-18',
      capabilities: { tools: { listChanged: false } },
      serverInfo: { name: 'norv', version: '0.6.0' },
      instructions: 'Werkzeuge von Norvd: Aufträge, Plan, Fortschritt, Ergebnisse, Rückfragen.',
    },
  });
  // A version that the client names is returned to it; without one, the reply above names the
  // endpoint's default.
  const older = await ask('initialize', { protocolVersion: '2024-11-05' });
  expect(older.result.protocolVersion).toBe('2024-11-05');
  expect((await ask('tools/list')).result.tools).toEqual([
    { name: 'eins', description: 'Tut eins', inputSchema: { type: 'object' } },
    { name: 'zwei', description: 'Tut zwei', inputSchema: { type: 'object' } },
  ]);
  expect((await ask('ping')).result).toEqual({});
  expect((await ask('resources/list')).error).toEqual({
    code: -32601,
    message: 'Methode nicht unterstützt: resources/list',
  });
  // An unknown tool is a protocol error, unlike a tool that throws, which gives a normal result
  // with `isError`.
  expect((await ask('tools/call', { name: 'drei' })).error).toEqual({
    code: -32602,
    message: 'Unbekanntes Werkzeug: drei',
  });
});

test('answers a batch in order, and sends no answer to notifications', async () => {
  let finish = (_text: string) => {};
  // `langsam` finishes only when `schnell` runs. If the batch were handled one message after the
  // other, this test would hang. The first call also finishes no earlier than the second starts,
  // yet the replies must keep the order of the messages.
  const { post } = await start({
    langsam: () => new Promise((resolve) => (finish = resolve)),
    schnell: async () => {
      finish('langsam');
      return 'schnell';
    },
  });
  const notification = { jsonrpc: '2.0', method: 'notifications/initialized' };
  const batch = await post([toolCall(1, 'langsam'), notification, toolCall(2, 'schnell')]);
  expect(batch.status).toBe(200);
  expect((await batch.json()).map(({ id }: { id: number }) => id)).toEqual([1, 2]);

  // With nothing to answer, the status is 202 and the body is empty. That includes an empty batch
  // and JSON values that are no message objects.
  for (const body of [notification, [notification], [], null, 7, 'null', '"text"']) {
    const response = await post(body);
    expect([response.status, await response.text()]).toEqual([202, '']);
  }
});

test('refuses invalid messages and those without a valid token', async () => {
  const { url, run, post } = await start({});
  const get = await fetch(url);
  expect([get.status, get.headers.get('allow'), await get.text()]).toEqual([405, 'POST', '']);
  expect((await fetch(url, { method: 'DELETE' })).status).toBe(200);
  expect((await fetch(url, { method: 'PUT', body: '{}' })).status).toBe(405);

  // The third body is valid JSON but has 5,000,002 characters with its quotes, two more than the
  // limit. The last has only 18,007 characters and correct syntax, and is refused for its 9,000
  // nested lists.
  for (const body of [
    '',
    '{',
    JSON.stringify('x'.repeat(5_000_000)),
    `{"id":${'['.repeat(9000)}${']'.repeat(9000)}}`,
  ]) {
    const response = await post(body);
    expect([response.status, (await response.json()).error]).toEqual([
      400,
      { code: -32700, message: 'Parse error' },
    ]);
  }

  // The token is checked before the method, so GET and DELETE now get 404 too, instead of the 405
  // and 200 from above.
  run.signOut();
  for (const method of ['GET', 'POST', 'DELETE']) {
    const response = await fetch(url, { method });
    expect([response.status, await response.json()]).toEqual([
      404,
      { jsonrpc: '2.0', id: null, error: { code: -32001, message: 'Lauf unbekannt oder beendet' } },
    ]);
  }
});

test('masks the input and the output of tools', async () => {
  const seen: unknown[] = [];
  const { call } = await start({
    zeigt: async (args) => {
      seen.push(args);
      return {
        content: [
          { type: 'text', text: `Es ist ${SECRET} \ud83d` },
          { type: 'image', data: SECRET, mimeType: 'image/png' },
        ],
        structuredContent: { wert: [SECRET, 7] },
      };
    },
    scheitert: async () => {
      throw new Error(`${SECRET} ist falsch`);
    },
  });
  expect(await call('zeigt', { tief: [{ wert: SECRET }], zahl: 1 })).toEqual({
    content: [
      { type: 'text', text: 'Es ist ••• \ufffd' },
      { type: 'image', data: SECRET, mimeType: 'image/png' },
    ],
    structuredContent: { wert: ['•••', 7] },
  });
  // The handler itself gets the masked input, at any depth.
  expect(seen).toEqual([{ tief: [{ wert: '•••' }], zahl: 1 }]);
  expect(await call('scheitert')).toEqual({
    content: [{ type: 'text', text: 'Fehler: ••• ist falsch' }],
    isError: true,
  });
});

// The same object is used as tool input, as content block and as structured content. Only `data`
// in the content block is spared: looking like an image elsewhere is not enough, and `alt` is
// masked everywhere.
test('masks a whole result, except for the data of image blocks', async () => {
  const picture = { type: 'image', data: SECRET, alt: SECRET };
  const seen: unknown[] = [];
  const { call } = await start({
    zeigt: async (args) => {
      seen.push(args);
      return { content: [picture], structuredContent: picture };
    },
  });
  const masked = { type: 'image', data: '•••', alt: '•••' };
  expect(await call('zeigt', picture)).toEqual({
    content: [{ ...masked, data: SECRET }],
    structuredContent: masked,
  });
  expect(seen).toEqual([masked]);
});

// File tools keep the secret, since a mask would change their path or text; other tools get the
// masked input. The handler returns the input it judged, so the two expectations together show
// that nothing changes between the decision and the run.
test.each([
  ['Edit', SECRET],
  ['Read', SECRET],
  ['Bash', '•••'],
  [`mcp__${SECRET}__query`, '•••'],
])('the gate checks exactly the input of %s that then runs', async (tool_name, value) => {
  const judged: unknown[] = [];
  const { call } = await start({
    request_approval: async (args) => {
      judged.push(args);
      return JSON.stringify({ behavior: 'allow', updatedInput: args.input });
    },
  });
  const question = { tool_name, tool_use_id: SECRET, input: { path: SECRET } };
  const { content } = await call('request_approval', question);
  // Only `input` may differ from the question. The tool's name and `tool_use_id` arrive unmasked,
  // even where they contain the secret.
  expect(judged).toEqual([{ ...question, input: { path: value } }]);
  expect(JSON.parse(content[0].text)).toEqual({ behavior: 'allow', updatedInput: { path: value } });
});

test("the gate's refusal is masked", async () => {
  const { call } = await start({
    request_approval: async () => JSON.stringify({ behavior: 'deny', message: `Nicht ${SECRET}` }),
  });
  // `Edit` is chosen because its input would stay unmasked. A refusal is text for the agent and is
  // masked all the same.
  const { content } = await call('request_approval', { tool_name: 'Edit', input: {} });
  expect(JSON.parse(content[0].text)).toEqual({ behavior: 'deny', message: 'Nicht •••' });
});

test('a batch of more than 50 messages is refused before any of them runs', async () => {
  let calls = 0;
  const { post } = await start({ zaehlt: async () => String(++calls) });
  const batch = (length: number) => post(Array.from({ length }, (_, id) => toolCall(id, 'zaehlt')));
  expect((await batch(51)).status).toBe(400);
  // The counter proves that the batch is refused as a whole, and not cut after the first 50
  // messages.
  expect(calls).toBe(0);
  expect(await (await batch(50)).json()).toHaveLength(50);
});

test('a cancellation ends the call that it names, except while the daemon stops', async () => {
  const signals: AbortSignal[] = [];
  const { post, endpoint } = await start({
    wartet: async (_args, { signal }) => {
      signals.push(signal);
      await once(signal, 'abort');
      return 'abgebrochen';
    },
  });
  const cancel = (requestId: unknown) =>
    post({ jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId } });
  const first = post(toolCall(1, 'wartet'));
  // Waiting here fixes the order: `signals[0]` belongs to call 1 and `signals[1]` to call 2.
  await expect.poll(() => signals.length).toBe(1);
  // Call 2 never gets an answer, so its request fails when the server is closed after the test.
  // The empty `catch` prevents an unhandled rejection.
  post(toolCall(2, 'wartet')).catch(() => {});
  await expect.poll(() => signals.length).toBe(2);

  // Ids are compared with their type: the text `'2'` does not cancel call 2, and a missing id
  // cancels nothing. Only the number 1 matches, and the cancelled call is then answered with an
  // empty 202.
  for (const requestId of [undefined, '2', 1]) expect((await cancel(requestId)).status).toBe(202);
  expect((await first).status).toBe(202);
  endpoint.stop();
  await cancel(2);
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, false]);
});

test('a long call sends progress notifications if the harness supports them', async () => {
  let finish = (_text: string) => {};
  const { post } = await start(
    {
      wartet: () => new Promise((resolve) => (finish = resolve)),
      dauert: () => setTimeout(30, 'gedauert'),
      antwortet: async () => 'sofort',
    },
    { progress: { afterMs: 5, everyMs: 5, message: 'wartet' } },
  );
  const streams = { accept: 'application/json, text/event-stream' };
  const meta = { progressToken: 'p1' };

  const response = await post(toolCall(1, 'wartet', {}, meta), streams);
  expect(response.headers.get('content-type')).toBe('text/event-stream');
  const decoder = new TextDecoder();
  let received = '';
  // The call ends only once the second notification has arrived, so the test does not depend on
  // exact timing. Later calls of `finish` have no effect, because a promise resolves only once.
  for await (const chunk of response.body ?? []) {
    received += decoder.decode(chunk, { stream: true });
    if (received.includes('"progress":2')) finish('Fertig, Grüße');
  }
  const events = received.trimEnd().split('\n\n');
  const data = events.map((event) => JSON.parse(event.replace(/^event: message\ndata: /, '')));
  expect(data[1]).toEqual({
    jsonrpc: '2.0',
    method: 'notifications/progress',
    params: { progressToken: 'p1', progress: 2, message: 'wartet' },
  });
  expect(data.at(-1).result.content[0].text).toBe('Fertig, Grüße');

  // Each case lacks one condition for a stream. `antwortet` replies before the 5 ms are over;
  // `dauert` takes 30 ms, but first lacks the `accept` header and then the progress token.
  for (const [name, headers, given] of [
    ['antwortet', streams, meta],
    ['dauert', {}, meta],
    ['dauert', streams, {}],
  ] as const) {
    const plain = await post(toolCall(1, name, {}, given), headers);
    expect(plain.headers.get('content-type')).toBe('application/json');
  }
});

test('waiting calls are aborted when the harness disconnects or the run ends', async () => {
  const waiting: AbortSignal[] = [];
  let arrived = () => {};
  const { url, run, post } = await start({
    wartet: (_args, { signal }) =>
      new Promise((resolve) => {
        waiting.push(signal);
        signal.addEventListener('abort', () => resolve('abgebrochen'));
        arrived();
      }),
  });
  // Create the promise before sending the request. It replaces `arrived`, and a handler that
  // started earlier would call the old function, leaving the test waiting forever.
  const arrival = () => new Promise<void>((resolve) => (arrived = resolve));

  const first = arrival();
  const harness = request(url, { method: 'POST' });
  // Destroying a request that has no response yet emits an error, which would be thrown without a
  // listener.
  harness.on('error', () => {});
  harness.end(JSON.stringify(toolCall(1, 'wartet')));
  await first;
  expect(waiting[0]?.aborted).toBe(false);
  const aborted = once(waiting[0] as AbortSignal, 'abort');
  harness.destroy();
  await aborted;

  const second = arrival();
  const answer = post(toolCall(2, 'wartet'));
  await second;
  run.signOut();
  // `signOut` aborts the signal but leaves the connection open, so the handler's last text still
  // reaches the harness.
  expect((await (await answer).json()).result.content[0].text).toBe('abgebrochen');
});

test('waiting calls are not aborted when the daemon stops', async () => {
  let signal: AbortSignal | undefined;
  const { endpoint, url, run } = await start({
    wartet: (_args, meta) => {
      signal = meta.signal;
      harness.destroy();
      return new Promise(() => {});
    },
  });
  const harness = request(url, { method: 'POST' });
  const closed = new Promise((resolve) => harness.on('close', resolve));
  harness.on('error', () => {});
  // `stop` has to come first. It is what keeps both the lost connection and the later `signOut`
  // from aborting the call.
  endpoint.stop();
  harness.end(JSON.stringify(toolCall(1, 'wartet')));
  await closed;
  run.signOut();
  // Send another request, to be sure that the server has handled the lost connection.
  expect((await fetch(url)).status).toBe(404);
  // The signal would be undefined if the handler had never run, so this also proves that the call
  // was really waiting.
  expect(signal?.aborted).toBe(false);
});

test('decodes characters that are split between two chunks of the body', async () => {
  const { url } = await start({ echo: async ({ wort }) => String(wort) });
  const body = Buffer.from(JSON.stringify(toolCall(1, 'echo', { wort: 'Grüße' })));
  // `ü` takes two bytes in UTF-8. `indexOf` gives the position of the first, so the cut at one
  // more falls between them.
  const middle = body.indexOf('ü') + 1;
  const sent = request(url, { method: 'POST' });
  sent.write(body.subarray(0, middle));
  await new Promise((resolve) => setImmediate(resolve));
  sent.end(body.subarray(middle));
  const [response] = await once(sent, 'response');
  expect(JSON.parse(await text(response)).result.content[0].text).toBe('Grüße');
});
