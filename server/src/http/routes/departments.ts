import type { Engine } from '#engine/index.ts';
import { field, picked } from '../body.ts';
import type { Route } from '../router.ts';

/** The list of departments. The agents and projects in them are changed with their own routes. */
export function register(route: Route, engine: Engine): void {
  const { departments } = engine;

  route('GET', '/api/departments', () => departments.all());

  route('POST', '/api/departments', ({ body }) =>
    departments.create(picked(body, 'name', 'symbol', 'parentId')),
  );

  route('POST', '/api/departments/order', ({ body }) => departments.reorder(field(body, 'ids')));

  route('PATCH', '/api/departments/:id', ({ params, body }) =>
    departments.update(params.id, picked(body, 'name', 'symbol', 'parentId', 'leadId')),
  );

  route('DELETE', '/api/departments/:id', ({ params, user }) => departments.remove(params.id, 'human', user));
}
