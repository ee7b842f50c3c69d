import { testDb } from '../testing.ts';
import { Store } from './index.ts';

/** A store in memory as start-up leaves it: with workspace, main chat and owner. */
export function testStore(): Store {
  const store = new Store(testDb());
  store.bootstrap();
  return store;
}
