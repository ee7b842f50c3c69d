/** The page's client core, which runs here without a browser, against a running daemon. */

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openDb } from '../../server/src/db/open.ts';
import { Store } from '../../server/src/db/store/index.ts';
import type { ClientState } from '../../web/src/client/store.ts';
import { openFakePage } from '../fakes/daemon/page.ts';
import { hire } from './requests.ts';
import { FROM_OUTSIDE, startDaemon, type TestDaemon } from './start.ts';

/**
 * The daemon keeps its data here across its restart in the third test, and importMessages opens
 * the database in the same folder directly.
 */
const dataDir = mkdtempSync(join(tmpdir(), 'norv-page-client-'));
afterAll(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 10 }));

/**
 * The restart test assigns a new daemon to this variable, so the tests after it talk to the second
 * one.
 */
let daemon: TestDaemon;
let page: ReturnType<typeof openFakePage>;
let client: typeof import('../../web/src/client/store.ts') &
  typeof import('../../web/src/client/loading/loaders.ts') &
  Pick<typeof import('../../web/src/client/api/index.ts'), 'api'>;
let ada: { agent: Agent; chat: Chat };
let ben: { agent: Agent; chat: Chat };

beforeAll(async () => {
  daemon = await startDaemon({ dataDir });
  ada = await hire(daemon, 'Ada');
  ben = await hire(daemon, 'Ben');
  page = openFakePage(daemon.url);
  // The client modules are loaded with dynamic imports, because static ones would run before the
  // daemon has an address and before the fake page is open.
  client = {
    ...(await import('../../web/src/client/store.ts')),
    ...(await import('../../web/src/client/loading/loaders.ts')),
    api: (await import('../../web/src/client/api/index.ts')).api,
  };
  (await import('../../web/src/client/start.ts')).startClient();
  // Tests may read the store at once, because this waits for both the connection and the first app
  // state.
  await until(({ connected, app }) => connected && app !== null);
});

/** Resolves as soon as the store's state matches. */
function until(fits: (state: ClientState) => boolean): Promise<void> {
  // There is no time limit in here: if the state never fits, the promise stays open until the
  // limit of the test or hook ends it.
  return new Promise((resolve) => {
    const look = () => {
      if (!fits(client.getAppState())) return;
      stop();
      resolve();
    };
    const stop = client.subscribeAppState(look);
    // The direct call covers a state that already fits, for which no further change may come. It
    // has to follow the subscription, because look() uses `stop`.
    look();
  });
}

/** Writes many messages at once, all with the same time, as an import does. */
function importMessages(chatId: string, texts: string[]): void {
  // This opens its own connection to the database file and goes around the daemon's API, so it
  // also works while the daemon is down.
  const store = new Store(openDb(join(dataDir, 'norv.db')));
  store.transaction(() => {
    for (const text of texts) store.addMessage({ chatId, author: 'human', text });
    // The update covers the whole chat, not just the new messages. With equal times, the order of
    // the messages can't come from `created`.
    store.db
      .prepare('UPDATE messages SET created = ? WHERE chat_id = ?')
      .run('2026-03-01T08:00:00.000Z', chatId);
  });
  store.db.close();
}

test('a refused request rejects with the message of the daemon', async () => {
  const refused = client.api.task('tsk_missing');
  await expect(refused).rejects.toMatchObject({ message: 'Auftrag nicht gefunden', status: 404 });
});

test('a voice memo is uploaded as raw bytes, with its name and length', async () => {
  // The name has umlauts, a space and an ampersand, so it arrives intact only if it is encoded on
  // the way. The length of 812.4 ms comes back as 812, and the size 3 is the bytes of "abc".
  const options = { name: 'Größe & Maß.webm', voice: true, durationMs: 812.4 };
  const memo = await client.api.uploadAttachment(ada.chat.id, new Blob(['abc']), options);
  expect(memo).toMatchObject({ name: options.name, kind: 'voice', size: 3, durationMs: 812 });
});

test('a long chat loads its newest messages, then older ones, and keeps all after a restart of the daemon', async () => {
  const chatId = ada.chat.id;
  // 620 messages are more than the 500 that are read at once, so 120 remain for a second page.
  importMessages(
    chatId,
    Array.from({ length: 620 }, (_, index) => String(index)),
  );
  // Reads the chat from the daemon in two pages, the newest 500 and those before the first of
  // them, and joins them with the oldest first.
  const stored = async () => {
    const read = async (query: string) =>
      (await daemon.api<{ id: string }[]>('GET', `/api/chats/${chatId}/messages?last=500${query}`)).body;
    const newest = await read('');
    return [...(await read(`&before=${newest[0]?.id}`)), ...newest];
  };
  const all = await stored();
  expect(all).toHaveLength(620);
  await client.loadMessages(chatId);
  // The first load brings the newest 500 of 620, which are the entries from index 120 on.
  expect(client.getAppState().messages[chatId]).toEqual(all.slice(120));
  expect(client.getAppState().hasOlder[chatId]).toBe(true);

  // A changed message that isn't loaded must not be appended to the list.
  const reaction = await daemon.api('POST', `/api/messages/${all[0]?.id}/reactions`, { emoji: '👍' });
  expect(reaction.status).toBe(200);
  // Two calls at the same time must add the older page once; a second copy would make the list
  // longer than 620. The expected list is read again, because the reaction has changed its first
  // message.
  await Promise.all([client.loadOlderMessages(chatId), client.loadOlderMessages(chatId)]);
  expect(client.getAppState().messages[chatId]).toEqual(await stored());
  expect(client.getAppState().hasOlder[chatId]).toBe(false);

  const before = client.getAppState();
  await daemon.kill();
  // The client has to notice the loss before the message is written. The message then has no live
  // event, and the client must fetch it after it connects again.
  await until(({ connected }) => !connected);
  importMessages(chatId, ['während der Pause']);
  // The new daemon takes the old port, because the page keeps the address it was opened with.
  daemon = await startDaemon({ dataDir, env: { NORV_PORT: new URL(daemon.url).port } });
  await until(({ messages }) => messages[chatId]?.at(-1)?.text === 'während der Pause');
  const after = client.getAppState();
  expect(after.messages[chatId]).toHaveLength(621);
  // Unchanged records stay the same objects, so they aren't rendered again.
  expect(after.messages[chatId]?.slice(0, 620).every((m, i) => m === before.messages[chatId]?.[i])).toBe(
    true,
  );
  const chatOf = (state: ClientState, { chat }: typeof ben) =>
    state.app?.chats.find(({ id }) => id === chat.id);
  // Ben's chat got no message during the break, so its record must be the same object too,
  // although the app state was loaded again.
  expect(chatOf(after, ben)).toBe(chatOf(before, ben));
});

test('a requested message is found behind pages that add nothing to the list', async () => {
  const { registerMessageList, showMessage } = await import('../../web/src/widgets/show-message.ts');
  const chatId = ben.chat.id;
  // loadMessages brings the newest 500 of these, so the oldest message lies behind 700 others and
  // can't be on the list yet.
  importMessages(chatId, Array<string>(1200).fill('Antwort im Thread'));
  const [oldest] = (await daemon.api<Message[]>('GET', `/api/chats/${chatId}/messages`)).body;
  await client.loadMessages(chatId);
  await new Promise<void>((resolve) => {
    // The list of a round shows no replies in threads, so it doesn't report them as new messages.
    registerMessageList((id) => {
      // The callback answers whether the message is in the store by now. The test ends on the
      // first yes, so showMessage has to go on loading after each no.
      const isLoaded = client.getAppState().messages[chatId]?.some((message) => message.id === id) ?? false;
      if (isLoaded) resolve();
      return isLoaded;
    });
    showMessage({ id: oldest?.id ?? '', chatId });
  });
});

test('a browser that is no longer paired reloads the page', async () => {
  const { fetch } = globalThis;
  // A proxy adds this header. Without it, every request from this machine counts as the owner's.
  globalThis.fetch = (path, options) => fetch(path, { ...options, headers: FROM_OUTSIDE });
  try {
    await expect(client.api.people()).rejects.toThrow('Nicht gekoppelt.');
  } finally {
    // The original is put back even if the expectation fails, or later requests would still carry
    // the outside header.
    globalThis.fetch = fetch;
  }
  // The page was opened once for all tests here, so a count of 1 also means that the daemon's
  // restart caused no reload.
  expect(page.reloads).toBe(1);
});
