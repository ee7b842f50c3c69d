import { expect, test } from 'vitest';
import { testStore } from './testing.ts';

test('a set-up database stays as it is', () => {
  const store = testStore();
  const first = store.bootstrap();
  expect(store.bootstrap()).toEqual(first);
  expect(first.workspace.name).toBe('Privat');
  expect(first.norvChat).toMatchObject({ type: 'norv', title: 'Norvd', agentId: null, lastMessage: null });
});
