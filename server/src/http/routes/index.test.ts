import { expect, test } from 'vitest';
import { recordCalls } from '../../../../test/fakes/calls.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { registeredRoutes } from '../server.ts';

/**
 * What the interface calls already and no route answers yet, by what it is about. Whoever builds the last route of a
 * line takes the line out.
 */
const NOT_YET = {
  computers: /^computer\//,
};

/** What sends bytes is answered before the router. */
const NOT_JSON = ['uploadAttachment'];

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

test('every call of the interface has a route, or is known to wait for one', async () => {
  const { server } = await startWithPeople();
  const routes = registeredRoutes(server);
  const open = (await recordCalls())
    .map((call) => ({ ...call, path: call.path.replace(/\?.*/, '') }))
    .filter(({ name }) => !NOT_JSON.includes(name))
    .filter(({ method, path }) => !routes.some((route) => route.method === method && fits(route.path, path)));
  const known = Object.entries(NOT_YET);
  const waits = (line: RegExp) => open.filter(({ path }) => line.test(path.replace('/api/', '')));

  const waiting = new Set(known.flatMap(([, line]) => waits(line)));
  expect(open.filter((call) => !waiting.has(call)).map(({ method, path }) => `${method} ${path}`)).toEqual(
    [],
  );
  expect(known.filter(([, line]) => waits(line).length === 0).map(([about]) => about)).toEqual([]);
});

function fits(pattern: string, path: string): boolean {
  const [wanted, given] = [pattern.split('/'), path.split('/')];
  return (
    wanted.length === given.length && wanted.every((part, i) => part.startsWith(':') || part === given[i])
  );
}
