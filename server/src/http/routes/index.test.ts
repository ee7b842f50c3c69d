import { expect, test } from 'vitest';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { registeredRoutes } from '../server.ts';

test('every route is reached: none hides behind an earlier one', async () => {
  const { server } = await startWithPeople();
  const routes = registeredRoutes(server);
  const hidden = routes.filter(({ method, path }, i) =>
    routes
      .slice(0, i)
      .some((earlier) => earlier.method === method && fits(earlier.path, path.replace(/:\w+/g, 'x'))),
  );
  expect(routes.length).toBeGreaterThan(1);
  expect(hidden).toEqual([]);
});

function fits(pattern: string, path: string): boolean {
  const [wanted, given] = [pattern.split('/'), path.split('/')];
  return (
    wanted.length === given.length && wanted.every((part, i) => part.startsWith(':') || part === given[i])
  );
}
