import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { UnreadNews } from './unread-news.ts';

/** Calls a tool that tells the agent `text`, if there is one, and returns the news that hold back the call. */
function caller(news: UnreadNews) {
  const signal = new AbortController().signal;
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
  await wait(10);
  report(news, 'c', 'second');
  expect(await early).toBe('sent');
});

test('without reports, a call that follows at once counts as one of the same message', async () => {
  const call = caller(new UnreadNews());
  expect([await call('', 'Halt!'), await call()]).toEqual(['Halt!', 'Halt!']);
  await wait(450);
  expect(await call()).toBe('sent');
});
