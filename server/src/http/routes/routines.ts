/*
 * Offers routines, their webhooks, the commitments and the heartbeat of agents over HTTP. Lists
 * are filtered by the chats that the caller can see, while changes are handed to the engine
 * together with the caller. A trial call takes the same way through receiveRoutineCall as a real
 * one, so pauses and daily limits apply to it and it appears in the log of calls.
 */
import type { AcceptedCall } from '@norv/shared/api/routines';
import { fields } from '@norv/shared/json';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { cancelCommitment } from '#engine/wake/wake.ts';
import { artifactSchedulesFor } from '#services/live/rules/schedules.ts';
import { PROBE, WEBHOOK_BODY_MAX } from '#services/routines/types.ts';
import { generateWebhook, receiveRoutineCall } from '#services/routines/webhook.ts';
import { routineWithInfo } from '#services/routines/with-info.ts';
import { textOrNull, tooLarge } from '../body.ts';
import type { HttpContext } from '../context.ts';
import { webhookInfo } from '../public/webhooks.ts';
import type { Route } from '../router.ts';

/**
 * Limits the content of a trial call to the size allowed for webhook bodies; longer content is
 * answered with 413.
 */
const TEST_CONTENT = { max: WEBHOOK_BODY_MAX, status: 413, message: tooLarge(WEBHOOK_BODY_MAX) };

/** Routines with their webhooks, commitments and check-ins of agents. */
export function register(route: Route, engine: Engine, http: HttpContext): void {
  const { store, routines, rules } = engine;

  // Used with and without an agent. What counts is whether the caller can see the routine's chat,
  // and the owner gets no exception here.
  const visible = (user: string, agentId?: string) =>
    routines.list(agentId).filter(({ chatId }) => store.canSee(chatId, user));

  route('GET', '/api/routines', ({ user }) => visible(user));

  route('GET', '/api/agents/:id/routines', ({ params, user }) => visible(user, params.id));

  route('GET', '/api/agents/:id/artifact-schedules', ({ params, user }) =>
    artifactSchedulesFor(rules, params.id, user),
  );

  route('PATCH', '/api/routines/:id', ({ params, body, user }) =>
    routines.change(params.id, fields(body), user),
  );

  route('DELETE', '/api/routines/:id', ({ params, user }) =>
    routineWithInfo(engine, routines.end(params.id, user)),
  );

  route('GET', '/api/routines/:id/events', ({ params }) => routines.events(params.id));

  route('GET', '/api/routines/:id/runs', ({ params }) => routines.runs(params.id));

  route('GET', '/api/routines/:id/webhook', ({ params, req }) => webhookInfo(http, params.id, req));

  route('POST', '/api/routines/:id/webhook', ({ params, req }) => {
    // Must run before webhookInfo, which would otherwise answer with the address that is being
    // replaced.
    generateWebhook(engine, params.id);
    store.audit('human', 'routine.webhook_new', params.id);
    return webhookInfo(http, params.id, req);
  });

  route('POST', '/api/routines/:id/test', ({ params, body }) =>
    tryWebhook(engine, params.id, textOrNull(body, 'content', TEST_CONTENT)),
  );

  route('POST', '/api/commitments/:id/cancel', ({ params, user }) =>
    cancelCommitment(engine, params.id, user),
  );

  route('GET', '/api/agents/:id/heartbeat', ({ params, user }) => {
    const agent = store.agent(params.id);
    if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
    // The store returns the agent's open commitments from all chats, so those from chats the
    // caller can't see are taken out below.
    const open = store.commitments({ agentId: agent.id, status: 'open' });
    return {
      ...engine.heartbeat.info(agent),
      commitments: open.filter(({ chatId }) => store.canSee(chatId, user)),
    };
  });
}

/** Calls a person's webhook as an outside service would. If no content is given, sends an example. */
function tryWebhook({ store, routines, now }: Engine, routineId: string, given: string | null): AcceptedCall {
  // The optional chaining gives a missing routine and one with another trigger, such as 'time',
  // the same 404.
  if (store.routine(routineId)?.trigger !== 'webhook') {
    throw new HttpError(404, 'Webhook-Routine nicht gefunden');
  }
  const content = given ?? JSON.stringify({ probe: true, from: 'Norvd', time: now().toISOString() });
  // The content type is guessed from the first character after spaces: '{"a":1}' goes out as JSON,
  // while '[1]' and 'Grüße' go out as plain text. Nothing is parsed, so broken JSON is sent as it
  // stands. The size is counted in bytes, not characters.
  const { status, body } = receiveRoutineCall(routines, routineId, PROBE, {
    method: 'POST',
    headers: {
      'content-type': content.trim().startsWith('{') ? 'application/json' : 'text/plain',
      'user-agent': 'Norv-Probe',
      'x-norv-probe': '1',
    },
    body: content,
    size: Buffer.byteLength(content),
  });
  // A refusal comes back as a value, not as an exception. Throwing it with its own status shows
  // the person the reason, for example 429 when the daily limit is reached.
  if ('error' in body) throw new HttpError(status, body.error);
  return body;
}
