import { describe, expect, it } from 'vitest';
import type { RunError, RunEvent } from '../adapter.ts';
import { readCliLine } from '../output.ts';
import { PriceList } from '../prices.ts';
import { ClaudeTurn, LiveCost, parseCliLine, strongerLimit } from './stream.ts';

const parse = (line: object, sawDelta = false) => parseCliLine(readCliLine(JSON.stringify(line)), sawDelta);

const delta = (text: string) => ({
  type: 'stream_event',
  event: { type: 'content_block_delta', delta: { type: 'text_delta', text } },
});
const callBegins = (usage: object) => ({
  type: 'stream_event',
  event: { type: 'message_start', message: { model: 'claude-opus-5', usage } },
});
const callGoesOn = (output_tokens: number) => ({
  type: 'stream_event',
  event: { type: 'message_delta', usage: { output_tokens } },
});

it('uses whole messages only if no pieces were streamed', () => {
  const content = [
    { type: 'text', text: 'Ich ' },
    { type: 'tool_use', id: 't1', name: 'Read', input: { file_path: 'a' } },
    { type: 'text', text: 'lese.' },
  ];
  const call = { type: 'tool', id: 't1', name: 'Read', input: { file_path: 'a' } };
  const line = { type: 'assistant', message: { content } };
  expect(parse(line)).toEqual([{ type: 'text', delta: 'Ich lese.', fromDelta: false }, call]);
  expect(parse(line, true)).toEqual([call]);
  expect(parse({ ...line, error: 'overloaded' })).toEqual([call]);
});

it('shows a model call that was repeated without streaming, and returns only completed messages', () => {
  const message = (id: string) => ({ id, model: 'claude-opus-5' });
  const begin = (id: string) => ({
    type: 'stream_event',
    event: { type: 'message_start', message: message(id) },
  });
  const whole = (id: string, text: string) => ({
    type: 'assistant',
    message: { ...message(id), content: [{ type: 'text', text }] },
  });
  let shown = '';
  const turn = new ClaudeTurn((event) => {
    if (event.type === 'text') shown += event.delta;
  });
  const lines = [
    ...[begin('m1'), delta('Ich '), whole('m1', 'Ich '), delta('sehe nach.'), whole('m1', 'sehe nach.')],
    ...[begin('m2'), delta('Es sind 50'), whole('m3', 'Es sind 500.')],
  ];
  for (const line of lines) turn.read(JSON.stringify(line));
  const result = turn.read(
    JSON.stringify({ type: 'result', modelUsage: { earlier: {}, 'claude-opus-5': {} } }),
  );
  expect(shown).toBe('Ich sehe nach.\n\nEs sind 50\n\nEs sind 500.');
  expect(turn.end(result!, 's1')).toMatchObject({
    text: 'Ich sehe nach.\n\nEs sind 500.',
    usage: { model: 'claude-opus-5' },
  });
});

describe('an exhausted quota', () => {
  const info = (resetsAt: unknown) => ({ status: 'rejected', resetsAt, rateLimitType: 'five_hour' });

  it.each([
    [{ type: 'rate_limit_event', rate_limit_info: info(1_900_000_000) }, 1_900_000_000_000, 'five_hour'],
    [{ type: 'rate_limit_event', rate_limit_info: info(1_900_000_000_001) }, 1_900_000_000_001, 'five_hour'],
    [{ type: 'rate_limit_event', rate_limit_info: info(5) }, null, 'five_hour'],
    [
      { type: 'rate_limit_event', rate_limit_info: { status: 'rejected', resetsAt: 'bald' } },
      null,
      'rejected',
    ],
    [{ type: 'assistant', error: 'billing_error' }, null, 'billing_error'],
    [
      { type: 'assistant', error: 'rate_limit', api_error: 'usage_limit_reached' },
      null,
      'usage_limit_reached',
    ],
  ])('is read from %j', (line, resetAt, kind) => {
    expect(parse(line)).toEqual([{ type: 'limit', resetAt, kind }]);
  });

  it.each([
    { type: 'rate_limit_event', rate_limit_info: { ...info(1_900_000_000), status: 'allowed_warning' } },
    { type: 'rate_limit_event', rate_limit_info: { status: 'rejected', isUsingOverage: false } },
    { type: 'assistant', error: 'rate_limit' },
    { type: 'assistant', error: 'overloaded' },
  ])('is not read from %j', (line) => {
    expect(parse(line)).toEqual([]);
  });

  it('ends at the latest reported time', () => {
    const [none, early, late] = [null, 1, 2].map((resetAt) => ({ resetAt, kind: String(resetAt) }));
    expect(strongerLimit(strongerLimit(strongerLimit(null, none!), late!), early!)).toEqual(late);
    expect(strongerLimit(none!, { resetAt: null, kind: 'zweites' })).toEqual(none);
  });
});

it.each([
  [{ subtype: 'success', errors: ['egal'] }, false, undefined],
  [{ subtype: 'error_max_turns', errors: [] }, true, 'error_max_turns'],
  [{ is_error: true, subtype: 'success', result: 'Kaputt' }, true, 'Kaputt'],
  [{ is_error: true, errors: ['eins', 'zwei'], result: 'Kaputt' }, true, 'eins · zwei'],
  [{ is_error: true }, true, 'Fehler'],
])('reads the result %j', (line, isError, error) => {
  expect(parse({ type: 'result', ...line })).toMatchObject([
    { result: { isError, ...(error && { error }) } },
  ]);
});

it.each([
  ['authentication_failed', 'Not logged in · Please run /login', 'Not logged in', 'login'],
  [null, 'API Error: 401 OAuth token has expired', 'API Error: 401 OAuth token has expired', 'login'],
  [null, 'Reached maximum budget ($401.95)', 'Reached maximum budget ($401.95)', undefined],
])('tells a refused login from other errors: %s, %s', (code, error, message, fault) => {
  const turn = new ClaudeTurn(() => {});
  turn.read(JSON.stringify({ type: 'assistant', error: code }));
  const result = turn.read(JSON.stringify({ type: 'result', is_error: true, result: error }))!;
  const end = turn.end(result, 's1');
  expect(end).toMatchObject({ message });
  expect(end.type === 'error' && end.fault).toBe(fault);
});

it('accepts no session id that looks like an option, and no negative costs', () => {
  const usage = { input_tokens: -5, output_tokens: 'viele' };
  const line = { type: 'result', session_id: '--dangerously-skip-permissions', total_cost_usd: -9, usage };
  expect(parse(line)).toMatchObject([
    { result: { sessionRef: null, usage: { tokensIn: 0, tokensOut: 0, usd: 0 } } },
  ]);
});

it.each([
  ['overloaded', 39_700, 'Claude ist überlastet, neuer Versuch in 40 s'],
  ['rate_limit', 12, 'Claude nimmt gerade nichts an, neuer Versuch in 1 s'],
  ['server_error', 2000, 'Claude ist nicht erreichbar, neuer Versuch in 2 s'],
  ['authentication_failed', 1000, null],
])('says why it waits for the model after %s', (error, retry_delay_ms, label) => {
  const line = { type: 'system', subtype: 'api_retry', error, retry_delay_ms };
  expect(parse(line)).toEqual(label === null ? [] : [{ type: 'waiting', label }]);
});

it('skips unknown lines', () => {
  for (const line of [
    '',
    ' ',
    'Warnung',
    'null',
    '[]',
    '7',
    '{"type":"stream_event"}',
    '{"type":"assistant"}',
  ]) {
    expect(parseCliLine(readCliLine(line), false)).toEqual([]);
  }
});

it('joins the texts of several model calls and adds up their costs', () => {
  const events: RunEvent[] = [];
  const turn = new ClaudeTurn((event) => events.push(event), new LiveCost(new PriceList(), 'sonnet'));
  const usage = { input_tokens: 1_000_000, cache_read_input_tokens: 1_000_000, output_tokens: 0 };
  for (const line of [
    callBegins(usage),
    delta('Eins.'),
    callGoesOn(1_000_000),
    callGoesOn(10),
    callBegins({ input_tokens: 200_000 }),
    delta('Zwei.\n'),
    callBegins({}),
    delta('Drei.'),
  ]) {
    expect(turn.read(JSON.stringify(line))).toBeNull();
  }
  const texts = events.map((event) => (event.type === 'text' ? event.delta : ''));
  expect(texts.join('')).toBe('Eins.\n\nZwei.\nDrei.');
  expect(events.flatMap((event) => (event.type === 'cost' ? [event.usd] : []))).toEqual([
    5.5, 30.5, 31.5, 31.5,
  ]);

  const result = turn.read('{"type":"result","subtype":"success","result":"Drei.","total_cost_usd":31}')!;
  expect(turn.end(result, 's1')).toMatchObject({
    ...{ text: 'Eins.\n\nZwei.\nDrei.', sessionRef: 's1' },
    usage: { usd: 31, firstCall: { input: 1_000_000, cacheRead: 1_000_000, cacheWrite: 0 } },
  });
});

it('takes the spending limit of an API key for a quota, and not for a refused request', () => {
  const reason = 'You have reached your specified API usage limits. You will regain access on 2027-01-01.';
  const turn = new ClaudeTurn(() => {});
  const refused = { type: 'assistant', error: 'unknown', api_error_params: { server_message: reason } };
  turn.read(JSON.stringify(refused));
  const line = { type: 'result', is_error: true, result: `API Error: 400 ${reason}` };
  const end = turn.end(turn.read(JSON.stringify(line))!, 's1');
  expect(end).toMatchObject({ limit: { resetAt: null, kind: 'spending_limit' } });
  expect(end).not.toHaveProperty('isRefused');
});

// The texts are those of the real command line.
it.each([
  ['API Error: 529 Overloaded. This is a server-side issue, usually temporary.', { isUnreachable: true }],
  [
    'API Error: Repeated 529 Overloaded errors. The API is at capacity — this is usually temporary.',
    { isUnreachable: true },
  ],
  ['API Error: Request rejected (429) · Rate limited', { isUnreachable: true }],
  ['API Error: Connection dropped (ECONNRESET)', { isUnreachable: true }],
  [
    'API Error: Server is temporarily limiting requests (not your usage limit) · Rate limited',
    { isUnreachable: true },
  ],
  ["API Error: Can't reach the API server — check your internet or DNS (EAI_AGAIN)", { isUnreachable: true }],
  [
    'Request timed out. If the API is slow to answer, set API_TIMEOUT_MS above 3000.',
    { isUnreachable: true },
  ],
  ['Unable to connect to API. Check your internet connection', { isUnreachable: true }],
  ['API Error: Unable to connect to API: SSL certificate hostname mismatch', { isUnreachable: true }],
  ['API Error: 400 Invalid request', { isRefused: true }],
  ['API Error: 400 Norvd: Rest der Kostengrenze erreicht (max_budget).', {}],
  ['Prompt is too long', { isRefused: true, fault: 'length' }],
  [
    "API Error: Opus 4.5 can't help with this. Start a new session to continue.\n\nLearn more: https://www.anthropic.com/legal/aup",
    { isRefused: true, fault: 'flagged' },
  ],
])('tells a refused request from an unreachable model: %s', (error, fields) => {
  const turn = new ClaudeTurn(() => {});
  const result = turn.read(JSON.stringify({ type: 'result', is_error: true, result: error }))!;
  const { fault, isRefused, isUnreachable } = { ...turn.end(result, 's1') } as RunError;
  expect({ fault, isRefused, isUnreachable }).toEqual(fields);
});
