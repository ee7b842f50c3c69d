import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { aChat } from '../../../test/fakes/records.ts';

type Seen = typeof import('./seen.ts');

// The simulated browser: its storage, and its open tabs, which get storage events of each other.
let stored: Map<string, string>;
let tabs: { hear: (event: { key: string }) => void }[];
/** Set while storage events are delayed, as between two browser processes: one callback per undelivered event. */
let held: (() => void)[] | null;

beforeEach(() => {
  stored = new Map();
  tabs = [];
  held = null;
  vi.useFakeTimers({ now: Date.parse('2026-03-05T10:00:00.000Z') });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

async function openTab(): Promise<Seen & { writes: string[] }> {
  const writes: string[] = [];
  const tab = { hear: (_: { key: string }) => {} };
  tabs.push(tab);
  vi.stubGlobal('window', {
    addEventListener: (_: string, hear: typeof tab.hear) => {
      tab.hear = (event) => as(hear, event);
    },
  });
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem(key: string, value: string) {
      writes.push(key);
      stored.set(key, value);
      const tell = () => {
        for (const other of tabs) if (other !== tab) other.hear({ key });
      };
      if (held) held.push(tell);
      else tell();
    },
  };
  function as<A extends unknown[], R>(act: (...args: A) => R, ...args: A): R {
    vi.stubGlobal('localStorage', storage);
    return act(...args);
  }
  vi.stubGlobal('localStorage', storage);
  vi.resetModules();
  const seen = await import('./seen.ts');
  return { ...seen, writes, markChatSeen: (...args) => as(seen.markChatSeen, ...args) };
}

function chatWith(
  created: string,
  from: { author: 'agent' | 'human'; userId?: string } = { author: 'agent' },
) {
  return aChat({ id: 'cht_1', lastMessage: { text: 'Hallo', created, ...from } });
}

test('in a fresh browser only messages from now on are unread', async () => {
  const { hasUnread, seenMarker } = await openTab();
  expect(hasUnread(chatWith('2026-03-05T09:59:59.000Z'))).toBe(false);
  expect(hasUnread(chatWith('2026-03-05T10:00:01.000Z'))).toBe(true);
  expect(seenMarker('cht_1')).toBe('2026-03-05T10:00:00.000Z');
  vi.setSystemTime('2026-03-06T10:00:00.000Z');
  expect((await openTab()).seenMarker('cht_1')).toBe('2026-03-05T10:00:00.000Z');
});

test("another person's last message is unread, and one's own never is", async () => {
  const { hasUnread } = await openTab();
  const later = '2026-03-05T11:00:00.000Z';
  const byOwner = chatWith(later, { author: 'human' });
  const byAda = chatWith(later, { author: 'human', userId: 'usr_ada' });
  expect(hasUnread(byOwner, undefined, 'usr_ben')).toBe(false);
  expect(hasUnread(byAda, undefined, 'usr_ada')).toBe(false);
  expect(hasUnread(byAda, undefined, 'usr_ben')).toBe(true);
  expect(hasUnread(byAda)).toBe(false);
});

test('a seen marker only moves forward, and storage is written only when one has moved', async () => {
  const { markChatSeen, seenMarker, writes } = await openTab();
  writes.length = 0;
  markChatSeen('cht_1', '2026-03-05T12:00:00.000Z');
  markChatSeen('cht_1', '2026-03-05T12:00:00.000Z');
  markChatSeen('cht_1', '2026-03-05T11:00:00.000Z');
  markChatSeen('cht_1', undefined);
  expect(seenMarker('cht_1')).toBe('2026-03-05T12:00:00.000Z');
  expect(writes).toEqual(['norv.seen']);
});

test('a thread keeps its own marker when the chat is seen past an answer in it', async () => {
  const { markChatSeen, seenMarker } = await openTab();
  const at = (hour: number) => `2026-03-05T${hour}:00:00.000Z`;
  markChatSeen('cht_1', at(11));
  markChatSeen('cht_1', at(12), ['msg_1']);
  markChatSeen('cht_1', at(13), ['msg_1', 'msg_2']);
  const threads = () => ['msg_1', 'msg_2', 'msg_3'].map((id) => seenMarker('cht_1', id));
  expect(threads()).toEqual([at(11), at(12), at(13)]);
  markChatSeen('msg_1', at(12));
  expect(threads()).toEqual([at(12), at(12), at(13)]);
  expect((await openTab()).seenMarker('cht_1', 'msg_1')).toBe(at(12));
});

test('tabs that read different chats at the same moment keep both markers', async () => {
  const [one, two] = [await openTab(), await openTab()];
  held = [];
  const before = stored.get('norv.seen') ?? '{}';
  one.markChatSeen('cht_1', '2026-03-05T12:00:00.000Z');
  // The second tab still sees the storage as it was.
  stored.set('norv.seen', before);
  two.markChatSeen('cht_2', '2026-03-05T12:00:00.000Z');
  const told = held;
  held = null;
  for (const tell of told) tell();

  const both = { cht_1: '2026-03-05T12:00:00.000Z', cht_2: '2026-03-05T12:00:00.000Z' };
  expect(JSON.parse(stored.get('norv.seen') ?? '')).toEqual(both);
  for (const tab of [one, two, await openTab()]) {
    expect({ cht_1: tab.seenMarker('cht_1'), cht_2: tab.seenMarker('cht_2') }).toEqual(both);
  }
});

test('unreadable markers count as none', async () => {
  stored.set('norv.seen.since', '2026-03-01T00:00:00.000Z');
  stored.set('norv.seen', '{"cht_1":');
  const { hasUnread } = await openTab();
  expect(hasUnread(chatWith('2026-03-04T00:00:00.000Z'))).toBe(true);
});
