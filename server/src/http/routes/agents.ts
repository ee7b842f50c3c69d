/*
 * Registers the routes that create, read, change and archive agents, and checks what the engine
 * functions behind them need. The router has already refused agents that the person can't see, so
 * the handlers add only the finer rules. Deleting and previewing the losses share one permission
 * check, so a preview is shown only to those who could also delete.
 */
import { fields } from '@norv/shared/json';
import { MESSAGE_MAX } from '@norv/shared/limits';
import { deletionLock } from '@norv/shared/team/agent-rights';
import { HttpError } from '#base/http-error.ts';
import { createAgent, updateAgent } from '#engine/agents/agents.ts';
import { archiveAgent } from '#engine/agents/archive-agent.ts';
import { endingWithAgent, lossesFor, pausingWithAgent } from '#engine/chats/losses.ts';
import type { Engine } from '#engine/index.ts';
import { onboarding } from '#engine/reception/onboarding.ts';
import { ownerOnly } from '../access/index.ts';
import { failureText } from '../answers.ts';
import { text } from '../body.ts';
import type { Route } from '../router.ts';

/** Creating, changing and archiving agents. The other routes of an agent are in the files of their domains. */
export function register(route: Route, engine: Engine): void {
  const { store } = engine;

  route('POST', '/api/agents', ({ body, user }) => {
    const [name, role] = [text(body, 'name'), text(body, 'role')];
    if (!name || !role) throw new HttpError(400, 'name und role sind Pflicht');
    // The checked texts come after the spread, so they replace the raw `name` and `role` of the
    // body.
    return createAgent(engine, { ...fields(body), name, role }, user);
  });

  route('POST', '/api/onboarding', ({ body, user }) => {
    ownerOnly(user);
    return onboarding(engine, text(body, 'text', MESSAGE_MAX));
  });

  route('GET', '/api/agents/:id', ({ params, user }) => {
    const agent = store.agent(params.id);
    if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
    return store.agentFor(agent, user);
  });

  // Throws a 403 with the lock's text if there is one. A missing agent has no lock and passes, so
  // the functions called afterwards have to deal with it.
  const mayDelete = (agentId: string, user: string) => {
    const agent = store.agent(agentId);
    const lock = agent && deletionLock(agent, user);
    if (lock) throw new HttpError(403, lock);
  };

  route('DELETE', '/api/agents/:id', ({ params, user }) => {
    mayDelete(params.id, user);
    return archiveAgent(engine, params.id, user);
  });

  route('GET', '/api/agents/:id/losses', ({ params, user }) => {
    mayDelete(params.id, user);
    // Collects what would end and what would only pause, without archiving anything.
    const ends = endingWithAgent(engine, params.id);
    return lossesFor(engine, { ends, pauses: pausingWithAgent(engine, params.id) }, user);
  });

  route('DELETE', '/api/agents/:id/computer-use', ({ params, user }) =>
    engine.setComputerUse(params.id, user, { computerUse: 'off' }),
  );

  route('PATCH', '/api/agents/:id', ({ params, body, user }) => {
    try {
      // Returned without `await`, so the catch below covers only what is thrown synchronously. An
      // `HttpError` keeps its status there, and any other error becomes a 400 with its text.
      return updateAgent(engine, params.id, fields(body), user);
    } catch (error) {
      // The configuration service may throw other errors for invalid values.
      throw error instanceof HttpError ? error : new HttpError(400, failureText(error));
    }
  });
}
