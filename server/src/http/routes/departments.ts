import type { Engine } from '#engine/index.ts';
import { field, picked } from '../body.ts';
import type { UntypedRoute } from '../router.ts';

export function register(route: UntypedRoute, engine: Engine): void {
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
