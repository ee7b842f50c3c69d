// The tests choose what the browser has stored, so they need no real daemon.

import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type FakeDaemon, startFakeDaemon, stopFakeDaemons } from '../../../../test/fakes/daemon/daemon.ts';
import { openFakePage } from '../../../../test/fakes/daemon/page.ts';
import { aChat } from '../../../../test/fakes/records.ts';

const keptFile = vi.fn(async (): Promise<Blob | null> => null);
vi.mock('./kept-files.ts', () => ({ keepFile: async () => true, dropFile: () => {}, keptFile }));

let daemon: FakeDaemon;
let queues: typeof import('./queue.ts');

beforeAll(async () => {
  daemon = await startFakeDaemon({ app: { chats: [aChat({ id: 'a' })] } });
  openFakePage(daemon.url);
  queues = await import('./queue.ts');
});
afterAll(stopFakeDaemons);

test('a file that was saved again while it waited is sent as it was attached, and says if that is impossible', async () => {
  const { add, listRef } = queues.attachmentQueue('a');
  const changed = new Blob(['neu']);
  vi.spyOn(changed, 'slice').mockReturnValue({
    arrayBuffer: () => Promise.reject(new Error('NotReadableError')),
  } as unknown as Blob);
  keptFile.mockResolvedValue(new Blob(['vorher']));
  expect(await add(changed, { name: 'angebot.xlsx' })).toMatchObject({ size: 6 });
  keptFile.mockResolvedValue(null);
  expect(await add(changed, { name: 'rechnung.xlsx' })).toBeUndefined();
  expect(listRef.current).toMatchObject([{ status: 'done' }, { status: 'error', canRetry: false }]);
});
