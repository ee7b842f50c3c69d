/*
 * Checks how markers of what was seen move forward, survive a lost connection and are handed over
 * from browser storage. Each test opens a page with fresh modules, and the stubbed `fetch` records
 * the markers that arrive.
 */
import type { SeenMarkers } from '@norv/shared/messages/seen';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { aChat, anAppState } from '../../../test/fakes/records.ts';

/**
 * Markers are compared as strings, so `hour` needs two digits to sort correctly.
 */
const at = (hour: number) => `2026-03-05T${hour}:00:00.000Z`;

/** The requests that the page has sent. While `isOffline`, none arrives. */
let reports: SeenMarkers[];
let isOffline: boolean;
let stored: Map<string, string>;

beforeEach(() => {
  reports = [];
  isOffline = false;
  stored = new Map();
  // The store and the unconfirmed markers live in module variables. Without the reset, they would
  // leak into the next test, which is also why `openPage` imports dynamically.
  vi.resetModules();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    removeItem: (key: string) => stored.delete(key),
  });
  vi.stubGlobal('fetch', async (_: string, { body }: { body: string }) => {
    if (isOffline) throw new TypeError('offline');
    reports.push(JSON.parse(body).seen);
    return new Response('{}');
  });
  onTestFinished(() => void vi.unstubAllGlobals());
});

/** A page that has got these markers and chats from the daemon. */
async function openPage(seen: SeenMarkers, ...chats: string[]) {
  const { setAppState } = await import('./store.ts');
  setAppState({ app: anAppState({ seen, chats: chats.map((id) => aChat({ id })) }) });
  return import('./seen.ts');
}

test('a marker counts at once and only moves forward; one that was kept back goes with the next', async () => {
  const { markSeen, seenMarker } = await openPage({ cht_1: at(12) });
  // An equal, an older and a missing time change nothing, and with nothing unconfirmed no request
  // goes out.
  markSeen('cht_1', at(12));
  markSeen('cht_1', at(11));
  markSeen('cht_1', undefined);
  isOffline = true;
  markSeen('cht_1', at(13));
  expect(seenMarker('cht_1')).toBe(at(13));
  isOffline = false;
  markSeen('cht_2', at(14));
  await vi.waitFor(() => expect(reports).toEqual([{ cht_1: at(13), cht_2: at(14) }]));
});

test('a thread keeps its own marker when the chat is seen past an answer in it', async () => {
  const { markSeen, seenMarker } = await openPage({});
  markSeen('cht_1', at(11));
  markSeen('cht_1', at(12), ['msg_1']);
  markSeen('cht_1', at(13), ['msg_1', 'msg_2']);
  // `msg_1` keeps 11 from the first call that named it, `msg_2` gets the chat's previous 12, and
  // `msg_3` has no marker and follows the chat to 13.
  const threads = () => ['msg_1', 'msg_2', 'msg_3'].map((id) => seenMarker('cht_1', id));
  expect(threads()).toEqual([at(11), at(12), at(13)]);
  markSeen('msg_1', at(12));
  expect(threads()).toEqual([at(12), at(12), at(13)]);
});

test('a browser hands over the markers that it kept before the daemon did', async () => {
  stored.set('norv.seen', JSON.stringify({ cht_1: at(12), msg_1: at(11) }));
  stored.set('norv.seen.since', at(10));
  const { handOverMarkers } = await openPage({ '': at(15) }, 'cht_1', 'cht_2');
  isOffline = true;
  await handOverMarkers();
  // The failed request leaves both stored entries in place, so the next call can try again.
  expect(stored.size).toBe(2);
  isOffline = false;
  await handOverMarkers();
  // The first use is gone from storage by now, so this call sends nothing.
  await handOverMarkers();
  expect(reports).toEqual([{ cht_1: at(12), cht_2: at(10), msg_1: at(11) }]);
  expect(stored.size).toBe(0);
});
