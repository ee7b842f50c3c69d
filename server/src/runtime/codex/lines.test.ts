/*
 * Checks how parsed lines of the CLI's output become events and change the run's state, and how
 * error texts and codes are sorted into quota, login, unreachable model and refused request.
 * Parsing writes into the `CodexState` it is given, so each case starts with a fresh one. The
 * adapter bases its decisions on these results: whether to repeat a turn, give up a thread or
 * report a limit.
 */
import { expect, it } from 'vitest';
import {
  CodexState,
  codexFailure,
  codexLimitFromInfo,
  codexLimitFromText,
  loginHint,
  parseCodexLine,
} from './lines.ts';

const tool = (name: string, input: object) => ({ type: 'tool', name, input });

// Commands, MCP calls and searches are reported when they start, file changes when they are
// completed, so that no action appears twice. In a file change the null entry is skipped, the
// first path becomes `file_path` and `files` holds both.
it.each<[string, object, object[]]>([
  ['item.started', { type: 'command_execution', command: 'ls' }, [tool('Bash', { command: 'ls' })]],
  ['item.started', { type: 'mcp_tool_call', server: 'apps', tool: 'send' }, [tool('mcp__apps__send', {})]],
  [
    'item.started',
    { type: 'web_search', action: { query: 'Wetter' } },
    [tool('WebSearch', { query: 'Wetter' })],
  ],
  ['item.started', { type: 'reasoning' }, [{ type: 'thinking' }]],
  ['item.started', { type: 'file_change', changes: [{ path: 'a' }] }, []],
  ['item.completed', { type: 'reasoning' }, [{ type: 'thinking' }]],
  [
    'item.completed',
    { type: 'file_change', changes: [{ path: 'a' }, null, { path: 'b' }] },
    [tool('Edit', { file_path: 'a', files: ['a', 'b'] })],
  ],
  ['item.completed', { type: 'file_change', changes: [] }, []],
  ['item.completed', { type: 'command_execution', command: 'ls' }, []],
  ['item.completed', { type: 'agent_message', text: '' }, []],
])('turns the event %s %j into %j', (type, item, events) => {
  const state = new CodexState(null);
  expect(parseCodexLine({ type, item }, state)).toEqual(events);
  // This holds even where no event comes out, since activity is what keeps the adapter from
  // repeating a failed turn in a new thread.
  expect(state.activity).toBe(true);
});

it('accepts no thread id that looks like an option', () => {
  const state = new CodexState(null);
  // The id later stands as an argument after `resume`, where a leading dash could be read as an
  // option.
  expect(parseCodexLine({ type: 'thread.started', thread_id: '--config=x' }, state)).toEqual([]);
  expect(state.thread).toBeNull();
});

it('counts cached tokens once', () => {
  const state = new CodexState(null);
  const usage = { input_tokens: 1000, cached_input_tokens: 400, output_tokens: 7 };
  parseCodexLine({ type: 'turn.completed', usage }, state);
  // The 400 cached tokens are part of the 1000, so 600 remain as input and the two add up to 1000
  // again.
  expect(state.totals).toEqual({ input: 600, cache: 400, output: 7 });
});

// The phrase must begin a line and end as a whole: quoted speech, a longer word or a full disk is
// no exhausted quota. Both kinds of apostrophe count.
it.each([
  ["Turn failed\nYou've hit your usage limit. Try again at 3:14 PM.", 'usage_limit_reached'],
  ['You’ve hit your usage limit', 'usage_limit_reached'],
  ['Quota exceeded. Check your plan and billing details.', 'quota_exceeded'],
  ["He wrote: You've hit your usage limit", undefined],
  ["You've hit your usage limits", undefined],
  ['Disk quota exceeded', undefined],
])('finds an exhausted quota in a text: %s', (text, kind) => {
  expect(codexLimitFromText(text)?.kind).toBe(kind);
});

// The code comes as a plain string or as the key of an object. Status 429 alone means too many
// requests, not a used-up quota.
it.each<[unknown, boolean]>([
  ['usageLimitExceeded', true],
  [{ usageLimitExceeded: {} }, true],
  ['unauthorized', false],
  [{ httpConnectionFailed: { httpStatusCode: 429 } }, false],
  [null, false],
])('finds an exhausted quota in a code: %j', (info, found) => {
  expect(codexLimitFromInfo(info) !== null).toBe(found);
});

it('adds advice for signing in only to errors about the login', () => {
  expect(loginHint('Unauthorised')).toBe(
    'Codex ist nicht angemeldet: Unauthorised — im Profil unter KI-Programm anmelden.',
  );
  expect(loginHint('kaputt')).toBe('kaputt');
});

// The texts are those of the real command line.
it.each([
  'stream disconnected before completion: Transport error: network error: error decoding response body',
  'stream disconnected before completion: stream closed before response.completed',
  'unexpected status 529 <unknown status code>: Overloaded, url: http://127.0.0.1:42397/v1/responses',
  'exceeded retry limit, last status: 429 Too Many Requests',
  'Selected model is at capacity. Please try a different model.',
  'rate limit exceeded: Rate limit reached for gpt-5.5 on tokens per min (TPM): Limit 30000, Used 29000.',
  'We’re currently experiencing high demand, which may cause temporary errors.',
  'Connection failed: error sending request for url (http://127.0.0.1:9/v1/responses)',
  'request timed out',
])('knows that the model could not be reached: %s', (message) => {
  // The exact match also rules out `isRefused`, which would make the adapter give up a thread that
  // is still usable.
  expect(codexFailure(message)).toEqual({ message, isUnreachable: true });
});

it.each([
  'This request has been flagged for possible cybersecurity risk.',
  'This content was flagged for possible biological risk.',
  'This request was blocked due to a misalignment policy violation.',
])('gives up the thread of a flagged request: %s', (message) => {
  // `isRefused` makes the adapter report the thread as ended, and a resumed turn that has not
  // acted yet is repeated in a new one.
  expect(codexFailure(message)).toEqual({ message, fault: 'flagged', isRefused: true });
});
