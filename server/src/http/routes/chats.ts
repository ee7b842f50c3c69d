import { MESSAGE_MAX } from '@norv/shared/limits';
import type { Message } from '@norv/shared/records/message';
import type { Engine } from '#engine/index.ts';
import { roundOwnerOnly } from '../access.ts';
import { field, isTrue, picked, text } from '../body.ts';
import { LargeJson } from '../large-json.ts';
import { queryOf } from '../request.ts';
import type { Route } from '../router.ts';

/** The maximum number of messages in one answer. */
const PAGE_MAX = 500;

/** The choices of a person when a round is paused. Any other value simply continues the round. */
const RESUME_ACTIONS = ['lead', 'stop'] as const;

const ROUND_FIELDS = ['title', 'leadId', 'mode', 'goal', 'deadline'] as const;

/** Chats, rounds, and direct messages between two people. */
export function register(route: Route, engine: Engine): void {
  const { groups } = engine;

  route('GET', '/api/chats/:id/messages', ({ params, req }) => {
    const query = queryOf(req);
    // Fifty long messages can have a hundred million characters, so serialise the answer in slices.
    return LargeJson.from(messagePage(engine, params.id, Number(query.get('last')), query.get('before')));
  });

  route('POST', '/api/groups', ({ body, user }) =>
    groups.create(picked(body, ...ROUND_FIELDS, 'memberIds', 'peopleIds', 'projectId'), user),
  );

  route('POST', '/api/dms', ({ body, user }) => groups.openDm(user, field(body, 'userId')));

  // Settings of the round, which only its creator can change.

  route('PATCH', '/api/groups/:id', ({ params, body, user }) => {
    roundOwnerOnly(engine, params.id, user);
    return groups.update(params.id, picked(body, ...ROUND_FIELDS, 'limits'));
  });

  route('POST', '/api/groups/:id/members', ({ params, body, user }) => {
    roundOwnerOnly(engine, params.id, user);
    return groups.addMember(params.id, text(body, 'agentId'));
  });

  route('PATCH', '/api/groups/:id/members/:agentId', ({ params, body, user }) => {
    roundOwnerOnly(engine, params.id, user);
    return groups.setMuted(params.id, params.agentId, isTrue(body, 'muted'));
  });

  route('DELETE', '/api/groups/:id/members/:agentId', ({ params, user }) => {
    roundOwnerOnly(engine, params.id, user);
    return groups.removeMember(params.id, params.agentId);
  });

  route('POST', '/api/groups/:id/people', ({ params, body, user }) => {
    roundOwnerOnly(engine, params.id, user);
    return groups.addPerson(params.id, text(body, 'userId'));
  });

  route('DELETE', '/api/groups/:id/people/:userId', ({ params, user }) => {
    const leaves = params.userId === user;
    if (!leaves) roundOwnerOnly(engine, params.id, user);
    const round = groups.removePerson(params.id, params.userId);
    // A person who has left can't see the round any more.
    return leaves ? { ok: true } : round;
  });

  // Actions that all people in the round can take.

  route('POST', '/api/groups/:id/resume', ({ params, body, user }) => {
    const action = RESUME_ACTIONS.find((known) => known === field(body, 'action')) ?? 'continue';
    return groups.resume(params.id, action, user);
  });

  route('POST', '/api/groups/:id/continue-without-me', ({ params, user }) =>
    groups.continueWithoutMe(params.id, user),
  );

  route('POST', '/api/groups/:id/dismiss', ({ params, user }) => groups.dismiss(params.id, user));

  route('POST', '/api/groups/:id/stop', ({ params }) => ({ stopped: groups.stop(params.id) }));

  route('POST', '/api/groups/:id/pause', ({ params, user }) => groups.pause(params.id, user));

  route('POST', '/api/chats/:id/messages', ({ params, body, user }) =>
    engine.sendMessage(params.id, text(body, 'text', MESSAGE_MAX), field(body, 'attachments'), {
      threadId: field(body, 'threadId'),
      userId: user,
    }),
  );

  route('POST', '/api/chats/:id/typing', ({ params, body, user }) =>
    groups.typing(params.id, user, field(body, 'on') !== false),
  );

  route('POST', '/api/chats/:id/round', ({ params, body, user }) =>
    groups.fromDirect(params.id, field(body, 'agentId'), user),
  );

  route('POST', '/api/chats/:id/stop', ({ params }) => {
    if (engine.store.isRound(params.id)) return { stopped: groups.stop(params.id) };
    const turn = engine.stop(params.id);
    const tasks = engine.tasks.stopChat(params.id);
    return { stopped: turn || tasks > 0 };
  });
}

/**
 * The newest messages, or those before one of them; without a valid number the beginning of the chat. The store has
 * the text of an answer that is being written only up to some moment ago. It is read together with its live text, so
 * that the pieces sent from now on follow exactly.
 */
function messagePage(engine: Engine, chatId: string, last: number, before: string | null): Message[] {
  const { store } = engine;
  const page =
    Number.isInteger(last) && last > 0
      ? store.messages(chatId, Math.min(last, PAGE_MAX), true, before)
      : store.messages(chatId, PAGE_MAX);
  return page.map((message) => {
    const live = message.status === 'streaming' ? engine.liveText(message.id) : null;
    return live === null ? message : { ...message, text: live };
  });
}
