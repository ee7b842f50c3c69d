// A real daemon answers no upload with a sign-in page, and the tests choose what the browser has stored.

import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { type FakeDaemon, startFakeDaemon, stopFakeDaemons } from '../../../../test/fakes/daemon/daemon.ts';
import { openFakePage } from '../../../../test/fakes/daemon/page.ts';
import { aChat } from '../../../../test/fakes/records.ts';

/**
 * By default the browser has no stored copy; the first test changes the answer.
 */
const keptFile = vi.fn(async (): Promise<Blob | null> => null);
// Vitest moves this call to the top, but the factory runs only when `queue.ts` is imported, and by
// then `keptFile` exists.
vi.mock('./kept-files.ts', () => ({ keepFile: async () => true, dropFile: () => {}, keptFile }));

let daemon: FakeDaemon;
let queues: typeof import('./queue.ts');

beforeAll(async () => {
  daemon = await startFakeDaemon({ app: { chats: [aChat({ id: 'a' })] } });
  openFakePage(daemon.url);
  // Imported only now, because `queue.ts` restores stored files as soon as it loads and needs the
  // page for that.
  queues = await import('./queue.ts');
});
afterEach(() => vi.restoreAllMocks());
afterAll(stopFakeDaemons);

test('a file that was saved again while it waited is sent as it was attached, and says if that is impossible', async () => {
  const { add, listRef } = queues.attachmentQueue('a');
  const changed = new Blob(['neu']);
  // The queue reads the first byte to find out whether a file is readable, so a failing slice is
  // enough to play an unreadable one.
  vi.spyOn(changed, 'slice').mockReturnValue({
    arrayBuffer: () => Promise.reject(new Error('NotReadableError')),
  } as unknown as Blob);
  keptFile.mockResolvedValue(new Blob(['vorher']));
  // Six bytes are "vorher", the stored copy; the changed file "neu" would have three.
  expect(await add(changed, { name: 'angebot.xlsx' })).toMatchObject({ size: 6 });
  keptFile.mockResolvedValue(null);
  expect(await add(changed, { name: 'rechnung.xlsx' })).toBeUndefined();
  expect(listRef.current).toMatchObject([{ status: 'done' }, { status: 'error', error: '' }]);
});

test('a file that is too large is refused before its upload', async () => {
  const requests = vi.spyOn(globalThis, 'fetch');
  const { add, listRef } = queues.attachmentQueue('a');
  const video = new Blob([new Uint8Array(ATTACHMENT_MAX + 1)]);
  expect(await add(video, { name: 'glocke.mp4' })).toBeUndefined();
  // The tests share the queue of chat `a`, so the items of earlier tests come before this one.
  const refused = listRef.current.at(-1);
  expect(refused).toMatchObject({ status: 'error', error: 'Zu groß (max. 25,0 MB)' });
  expect(refused?.canRetry).toBeFalsy();
  expect(requests).not.toHaveBeenCalled();
});

test('a file that a sign-in page has swallowed is uploaded again', async () => {
  // The sign-in page answers the upload, and then the question whether the daemon is there.
  const signIn = () => new Response('<h1>WLAN im Hotel</h1>');
  const answers = vi.spyOn(globalThis, 'fetch');
  // Only the first two requests get the sign-in page. Later ones reach the daemon.
  answers.mockResolvedValueOnce(signIn()).mockResolvedValueOnce(signIn());
  const { add } = queues.attachmentQueue('a');
  expect(await add(new Blob(['Memo']), { name: 'memo' })).toMatchObject({ size: 4 });
  // The swallowed upload and its repetition; the question in between is no POST.
  expect(answers.mock.calls.filter(([, request]) => request?.method === 'POST')).toHaveLength(2);
});

test('many photos leave connections to the daemon free, and one that waits can be removed at once', async () => {
  const { fetch } = globalThis;
  const held: (() => void)[] = [];
  // Holds each request until the test releases it or the queue aborts it.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    await new Promise<void>((release) => {
      held.push(release);
      request[1]?.signal?.addEventListener('abort', () => release());
    });
    return fetch(...request);
  });
  const { add, remove } = queues.attachmentQueue('a');
  const photos = Array.from({ length: 8 }, (_, index) =>
    add(new Blob(['Foto']), { name: `${index}.jpg`, key: `photo-${index}` }),
  );
  await expect.poll(() => held.length).toBeGreaterThan(0);
  remove('photo-7');
  // Nothing has been released yet, so the removal ends the wait by itself.
  expect(await photos[7]).toBeUndefined();
  // Browsers keep six connections to a server.
  expect(held.length).toBeLessThan(6);
  // Repeats, because each finished upload lets another one start, which is then held as well.
  const releasing = setInterval(() => held.pop()?.());
  expect(await Promise.all(photos.slice(0, 7))).toMatchObject(Array(7).fill({ size: 4 }));
  clearInterval(releasing);
});
