import type { Engine } from '../../engine/index.ts';
import { ownerOnly } from '../access.ts';
import { field, fields, text } from '../body.ts';
import type { HttpContext } from '../context.ts';
import type { Route } from '../router.ts';

export function register(route: Route, engine: Engine, _http: HttpContext): void {
  registerNewAgents(route, engine);
}

/** How agents come into being: the first one out of a sentence, others out of cards. */
function registerNewAgents(route: Route, engine: Engine): void {
  route('POST', '/api/onboarding', ({ body, user }) => {
    ownerOnly(user);
    return engine.onboarding(text(body, 'text'));
  });

  route('POST', '/api/messages/:id/accept', ({ params, body, user }) =>
    engine.acceptProposal(params.id, fields(field(body, 'changes')), user),
  );

  route('POST', '/api/messages/:id/accept-team', ({ params, body, user }) => {
    const { proposals, departments } = fields(body);
    return engine.acceptTeam(params.id, { proposals, departments }, user);
  });

  route('POST', '/api/messages/:id/dismiss', ({ params }) => engine.dismissProposal(params.id));
}
