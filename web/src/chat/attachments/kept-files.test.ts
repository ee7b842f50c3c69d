/*
 * Checks that `change` repeats a step on a new connection when the old one is dead. The fake
 * database takes the place of the global `indexedDB`, and its files outlive its connections, so
 * the test can cut a connection between two steps and then look at what was stored.
 */
import { expect, test, vi } from 'vitest';
import { change } from './kept-files.ts';

/** A browser's database with one store. `cut` ends its connections, as phones do in the background. */
function fakeDatabase() {
  const files = new Map<string, unknown>();
  let connections = 0;
  let alive = 0;
  const store = {
    openCursor: () => ({}),
    put: (value: unknown, key: string) => ({ result: files.set(key, value) && key }),
    delete: (key: string) => ({ result: void files.delete(key) }),
  };
  const connect = () => {
    const own = ++connections;
    // Only the newest connection works. Numbers start at 1, so a cut to 0 matches none.
    alive = own;
    return {
      transaction() {
        if (own !== alive) throw new Error('Connection to Indexed Database server lost');
        const transaction = { objectStore: () => store, commit: () => {}, oncomplete: () => {} };
        // Completes later, because `change` sets its handler only after the commit.
        setTimeout(() => transaction.oncomplete());
        return transaction;
      },
    };
  };
  const open = () => {
    const request = { result: connect(), onsuccess: () => {} };
    setTimeout(() => request.onsuccess());
    return request;
  };
  return { files, open, cut: () => (alive = 0) };
}

test('files are stored and deleted also after the phone has cut the connection to its database', async () => {
  const database = fakeDatabase();
  vi.stubGlobal('indexedDB', database);
  expect(await change((files) => files.put('piece', 'memo'))).toBe('memo');
  database.cut();
  expect(await change((files) => files.delete('memo'))).toBeUndefined();
  expect(database.files.size).toBe(0);
  database.cut();
  // Both steps find the same dead connection.
  await Promise.all([
    change((files) => files.put('one', 'first')),
    change((files) => files.put('two', 'second')),
  ]);
  // Both retries must share one new connection, since a second one would end the first.
  expect([...database.files.keys()]).toEqual(['first', 'second']);
});
