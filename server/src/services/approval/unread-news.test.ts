/*
 * Plays both sides of `UnreadNews`: the harness, which reports events, and the tools, whose
 * handlers run inside `watch`. The first two tests check which calls are held back, by the message
 * of the call or, without reports, by the time since the last answer. The others begin an approved
 * action in a handler, feed in events and compare what `onEnd` receives: the outcome, and whether
 * the agent knows it.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { APPROVAL_TOOL } from '#base/mcp/redact.ts';
import { abortedEnd, type RunEvent } from '#runtime/adapter.ts';
import { estimatedUsage } from '#services/budget/estimates.ts';
import { UnreadNews } from './unread-news.ts';

/** Calls a tool that tells the agent `text`, if there is one, and returns the news that hold back the call. */
function caller(news: UnreadNews) {
  const signal = new AbortController().signal;
  // The handler reads this only when it runs, which can be after `watch` has waited for a report,
  // so overlapping calls would share the latest value.
  let text = '';
  const tool = news.watch({
    ...{ name: 'send', description: '', inputSchema: {} },
    handler: async () => {
      if (text) news.told(text, (tool) => tool === 'send');
      return news.unread('send') ?? 'sent';
    },
  });
  return (toolUseId?: string, told = '') => {
    text = told;
    return tool.handler({}, { signal, ...(toolUseId && { toolUseId }) });
  };
}

const report = (news: UnreadNews, id: string, messageId: string) =>
  news.event({ type: 'toolStart', name: 'send', id, messageId });

test('news hold back the other calls of the same message, and none of the next', async () => {
  const news = new UnreadNews();
  const call = caller(news);
  for (const id of ['a', 'b']) report(news, id, 'first');
  expect([await call('a', 'Halt!'), await call('b')]).toEqual(['Halt!', 'Halt!']);
  expect(news.unread('search')).toBeNull();

  // The next message's call arrives before the report of it.
  const early = call('c');
  // `c` has not been reported yet, so its call waits in `#reported`. The report then names
  // `second` while the news belong to `first`, so they are dropped. By time alone the call would
  // be held back, as it came right after the last answer.
  await wait(10);
  report(news, 'c', 'second');
  expect(await early).toBe('sent');
});

test('without reports, a call that follows at once counts as one of the same message', async () => {
  const call = caller(new UnreadNews());
  expect([await call('', 'Halt!'), await call()]).toEqual(['Halt!', 'Halt!']);
  // Longer than the 400 ms of `FASTEST_REPLY_MS`, so the news count as read.
  await wait(450);
  expect(await call()).toBe('sent');
});

const CALL: RunEvent = { type: 'tool', name: 'send', input: {}, id: 'a' };
const NEXT: RunEvent = { type: 'tool', name: 'click', input: {}, id: 'b' };
const TEXT: RunEvent = { type: 'text', delta: 'Gesendet' };
const STOP = abortedEnd();
const LOST: RunEvent = { type: 'error', message: 'Mac-Verbindung getrennt' };
const DONE: RunEvent = { type: 'done', text: '', usage: estimatedUsage(0, 'sonnet'), sessionRef: null };
const answer = (id: string, isError = false): RunEvent => ({ type: 'toolEnd', id, isError });

// Without `end`, `onEnd` must not have been called. The third and fourth rows differ only in
// `TEXT`: text after the answer shows that the agent has read it, which turns `unknown` into
// `failed`. For an announced action, the answer of the click `b` counts and not that of `a`.
test.each<{ name: string; events: RunEvent[]; end?: [string | null, boolean]; isAnnounced?: boolean }>([
  { name: 'is told by the agent', events: [CALL, answer('a'), TEXT, DONE], end: [null, true] },
  { name: 'was carried out before a stop', events: [CALL, answer('a'), TEXT, STOP], end: ['done', true] },
  { name: 'failed before a stop', events: [CALL, answer('a', true), TEXT, STOP], end: ['failed', true] },
  { name: 'is unknown after a stop', events: [CALL, answer('a', true), STOP], end: ['unknown', false] },
  { name: 'is open while it runs', events: [CALL, TEXT, answer('b')] },
  { name: 'is open until it was clicked', events: [CALL, answer('a'), TEXT, NEXT], isAnnounced: true },
  {
    name: 'is on the page',
    events: [CALL, answer('a'), NEXT, answer('b')],
    isAnnounced: true,
    end: [null, true],
  },
  {
    name: 'of a click is unknown after a stop',
    events: [CALL, answer('a'), NEXT, STOP],
    isAnnounced: true,
    end: ['unknown', false],
  },
])('the outcome of an approved action $name', async ({ events, end, isAnnounced = false }) => {
  const news = new UnreadNews();
  const onEnd = vi.fn();
  const approval = news.watch({
    ...{ name: APPROVAL_TOOL, description: '', inputSchema: {} },
    handler: async () => {
      const others = { stop: undefined, onAnswer: () => {}, onRunEnd: () => {}, onGivenBack: () => {} };
      news.begun({ isAnnounced, ...others, onEnd });
      return 'allowed';
    },
  });
  // Without a `toolUseId`, `watch` takes the call's id from the arguments. `begun` passes it on,
  // so the later events of `a` decide the outcome.
  await approval.handler({ tool_use_id: 'a' }, { signal: new AbortController().signal });
  for (const event of events) news.event(event);
  expect(onEnd.mock.calls).toEqual(end ? [end] : []);
});

test.each([
  { name: 'does not know it if the laptop was lost before the answer arrived', events: [], isTold: false },
  { name: 'knows it if the laptop was lost after that', events: [answer('a')], isTold: true },
])('an agent whose action the daemon has carried out $name', async ({ events, isTold }) => {
  const news = new UnreadNews();
  const onEnd = vi.fn();
  const send = news.watch({
    ...{ name: 'send', description: '', inputSchema: {} },
    handler: async () => {
      const others = { stop: undefined, onAnswer: () => {}, onRunEnd: () => {}, onGivenBack: () => {} };
      news.begun({ isAnnounced: false, ...others, onEnd });
      news.outcome('done');
      return 'Gesendet';
    },
  });
  news.event(CALL);
  await send.handler({}, { toolUseId: 'a', signal: new AbortController().signal });
  for (const event of [...events, LOST]) news.event(event);
  // The handler has set the outcome itself, so it is `done` either way. Only the answer event
  // before the lost connection shows that the agent got to know it.
  expect(onEnd.mock.calls).toEqual([['done', isTold]]);
});
