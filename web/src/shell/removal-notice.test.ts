/*
 * Checks `removalText` directly, with a state, an open chat and an event as arguments, so neither
 * the store nor the route is involved. The person is `usr_mia`, a member.
 */
import type { ServerEvent } from '@norv/shared/events';
import { expect, test } from 'vitest';
import { aChat, anAgent, anAppState, aRound } from '../../../test/fakes/records.ts';
import { removalText } from './removal-notice.ts';

const ben = anAgent({ name: 'Ben' });
const app = anAppState({ agents: [ben], me: { userId: 'usr_mia', role: 'member' } });
const direct = aChat({ agentId: ben.id });
/**
 * The owner decides the outcome when a round is deleted: `usr_mia` gets no text about her own
 * round, but does about one of `usr_owner`.
 */
const round = (owner: string) =>
  aChat({
    type: 'group',
    title: 'Umzug',
    group: aRound({ people: [{ userId: owner, name: null, role: 'owner' }] }),
  });
const gone: ServerEvent = { type: 'agent.removed', agentId: ben.id, chatId: null };

test('whoever loses the open chat reads why, except who has just deleted it', () => {
  const [olgas, own] = [round('usr_owner'), round('usr_mia')];
  const removed = (chatId: string, userId?: string): ServerEvent => {
    // `userId` is added only when given, because its presence alone distinguishes losing one's
    // place in a round from the deletion of the round.
    return { type: 'chat.removed', chatId, replacement: null, ...(userId && { userId }) };
  };
  // Calls and expected texts pair up by position. The sixth call removes a different chat from the
  // open one.
  expect([
    removalText(app, direct, gone),
    removalText(app, direct, { ...gone, hidden: true }),
    removalText(app, olgas, removed(olgas.id, 'usr_mia')),
    removalText(app, olgas, removed(olgas.id)),
    removalText(app, own, removed(own.id)),
    removalText(app, olgas, removed(own.id)),
    removalText(app, direct, removed(direct.id)),
  ]).toEqual([
    'Ben wurde gelöscht.',
    'Ben ist jetzt privat.',
    'Du bist nicht mehr in der Runde „Umzug“.',
    'Die Runde „Umzug“ wurde gelöscht.',
    null,
    null,
    null,
  ]);
});
