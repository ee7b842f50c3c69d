import { expect, test } from 'vitest';
import { recordCalls } from '../../../../test/fakes/daemon/calls.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { registeredRoutes } from '../server.ts';

/** Calls that send or ask for files. They are answered before the router. */
const NOT_JSON = ['uploadAttachment', 'hasAttachment'];

test('no route is hidden by an earlier one', async () => {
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

test('every call of the web interface has a route', async () => {
  const { server } = await startWithPeople();
  const routes = registeredRoutes(server);
  const open = (await recordCalls())
    .map((call) => ({ ...call, path: call.path.replace(/\?.*/, '') }))
    .filter(({ name }) => !NOT_JSON.includes(name))
    .filter(({ method, path }) => !routes.some((route) => route.method === method && fits(route.path, path)));
  expect(open.map(({ method, path }) => `${method} ${path}`)).toEqual([]);
});

function fits(pattern: string, path: string): boolean {
  const [wanted, given] = [pattern.split('/'), path.split('/')];
  return (
    wanted.length === given.length && wanted.every((part, i) => part.startsWith(':') || part === given[i])
  );
}
