import type { Engine } from '../../engine/index.ts';
import type { Route } from '../router.ts';

/** What agents lay before people, and what people decide. */
export function register(route: Route, engine: Engine): void {
  const { store } = engine;

  // In a round not every card waits for everybody.
  route('GET', '/api/needs-you', ({ user }) =>
    store.openCards(user).filter((message) => store.addressees(message).includes(user)),
  );
}
