/*
 * Connects the web addresses for rounds and direct messages to the services that do the work. A
 * handler takes ids from the path, values from the body and the caller from user, and what the
 * service returns becomes the answer. Changes to a round's settings or members first pass
 * roundOwnerOnly, except when a person removes themself. Resuming, continuing without a person,
 * dismissing a question and pausing first pass mustBeLastInRound instead. The checks stand before
 * the change, so a refusal leaves the round as it was.
 */
import { partingFrom, removePerson } from '#engine/agents/leave-round.ts';
import { mustBeRecent } from '#engine/chats/intake.ts';
import { lossesFor, partingWithMember } from '#engine/chats/losses.ts';
import type { Engine } from '#engine/index.ts';
import { addMember, addPerson, removeMember, setMuted } from '#services/rounds/members.ts';
import {
  continueWithoutMe,
  dismissRoundQuestion,
  mustBeLastInRound,
  pauseRound,
  resumeRound,
  stopRound,
} from '#services/rounds/pass/controls.ts';
import { createRound, openDm, readRoundId, repeatedRound, updateRound } from '#services/rounds/setup.ts';
import { roundOwnerOnly } from '../access/index.ts';
import { choice, field, isTrue, picked, text } from '../body.ts';
import type { Route } from '../router.ts';
import { wishAge } from '../wishes.ts';

/** The choices of a person when a round is paused. Any other value simply continues the round. */
const RESUME_ACTIONS = ['lead', 'stop'] as const;

/**
 * Shared by creating and changing a round. Creating adds the id, the project and the two member
 * lists, while changing adds limits, so a PATCH can't swap the members; they have their own routes
 * below.
 */
const ROUND_FIELDS = ['title', 'leadId', 'mode', 'goal', 'deadline'] as const;

const TOO_OLD =
  'Die Arbeitsrunde wurde nicht gestartet, weil die Verbindung zu lange weg war. Gilt es noch, leg sie neu an.';

/** Rounds, and direct messages between two people. */
export function register(route: Route, engine: Engine): void {
  route('POST', '/api/groups', ({ body, user }) => {
    // The search for a repeated request must come before the age check. If a slow client sends the
    // same id again after its round was created, it gets that round back, however old the wish is.
    // Only a request that would create a new round can be refused as too old.
    const earlier = repeatedRound(engine, readRoundId(field(body, 'id')), user);
    if (earlier) return earlier;
    mustBeRecent(wishAge(body), TOO_OLD);
    return createRound(
      engine,
      picked(body, ...ROUND_FIELDS, 'id', 'memberIds', 'peopleIds', 'projectId'),
      user,
    );
  });

  route('POST', '/api/dms', ({ body, user }) => openDm(engine, user, field(body, 'userId')));

  // Settings of the round, which only its creator can change.

  route('PATCH', '/api/groups/:id', ({ params, body, user }) => {
    roundOwnerOnly(engine, params.id, user);
    return updateRound(engine, params.id, picked(body, ...ROUND_FIELDS, 'limits'));
  });

  route('POST', '/api/groups/:id/members', ({ params, body, user }) => {
    roundOwnerOnly(engine, params.id, user);
    return addMember(engine, params.id, text(body, 'agentId'));
  });

  route('PATCH', '/api/groups/:id/members/:agentId', ({ params, body, user }) => {
    roundOwnerOnly(engine, params.id, user);
    return setMuted(engine, params.id, params.agentId, isTrue(body, 'muted'));
  });

  route('DELETE', '/api/groups/:id/members/:agentId', ({ params, user }) => {
    roundOwnerOnly(engine, params.id, user);
    return removeMember(engine, params.id, params.agentId);
  });

  route('GET', '/api/groups/:id/members/:agentId/losses', ({ params, user }) => {
    roundOwnerOnly(engine, params.id, user);
    // Takes the same round and agent as the DELETE above, so a page can show what would be lost
    // before the member is removed.
    return lossesFor(engine, partingWithMember(engine, params.id, params.agentId), user);
  });

  route('POST', '/api/groups/:id/people', ({ params, body, user }) => {
    roundOwnerOnly(engine, params.id, user);
    return addPerson(engine, params.id, text(body, 'userId'));
  });

  route('DELETE', '/api/groups/:id/people/:userId', ({ params, user }) => {
    // Compares the path with the caller: people may take themselves out, but removing somebody
    // else needs the rights of the round's creator.
    const leaves = params.userId === user;
    if (!leaves) roundOwnerOnly(engine, params.id, user);
    const round = removePerson(engine, params.id, params.userId, user);
    // A person who has left can't see the round any more.
    return leaves ? { ok: true } : round;
  });

  route('GET', '/api/groups/:id/people/:userId/losses', ({ params, user }) => {
    // Same rule as for the removal, so whoever may remove a person can also ask beforehand what
    // that would cost.
    if (params.userId !== user) roundOwnerOnly(engine, params.id, user);
    return lossesFor(engine, partingFrom(engine, params.id, params.userId), user);
  });

  // Actions that all people in the round can take.

  route('POST', '/api/groups/:id/resume', ({ params, body, user }) => {
    const action = choice(body, 'action', RESUME_ACTIONS) ?? 'continue';
    mustBeLastInRound(engine, params.id);
    return resumeRound(engine, params.id, action, user);
  });

  route('POST', '/api/groups/:id/continue-without-me', ({ params, user }) => {
    mustBeLastInRound(engine, params.id);
    return continueWithoutMe(engine, params.id, user);
  });

  route('POST', '/api/groups/:id/dismiss', ({ params, user }) => {
    mustBeLastInRound(engine, params.id);
    return dismissRoundQuestion(engine, params.id, user);
  });

  // Stopping has no mustBeLastInRound check, unlike its neighbours, so that rule can't refuse a
  // stop.
  route('POST', '/api/groups/:id/stop', ({ params }) => ({ stopped: stopRound(engine, params.id) }));

  route('POST', '/api/groups/:id/pause', ({ params, user }) => {
    mustBeLastInRound(engine, params.id);
    return pauseRound(engine, params.id, user);
  });
}
