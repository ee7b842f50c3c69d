/*
 * Runs cards through `store.addressees` in a round that Mia created and to which the owner and Tom
 * belong. Tom requested both the task and the mission, so creator, requester and owner are three
 * different people and each rule gives a distinguishable list. The table runs while all three are
 * in the round; after it, people are removed one by one to reach the fallbacks.
 */
import type { Card } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { testAgent, testMission, testRound, testStore, testTask } from './testing.ts';

test('a card in a round is for exactly the people who may decide it', () => {
  const store = testStore();
  const mia = store.addUser('Mia');
  const tom = store.addUser('Tom');
  const round = testRound(store, mia, [OWNER_ID, tom]);
  const { agent } = testAgent(store);
  const taskId = testTask(store, agent.id, round, { requestedBy: tom });
  const missionId = testMission(store, round, tom);

  const setting = (fields: object) => ({ type: 'setting', agentId: agent.id, ...fields });
  const change = (...names: string[]) =>
    setting({ kind: 'change', scope: 'agent', changes: names.map((field) => ({ field })) });
  // The order of the names counts: `peopleOf` puts the creator first, and the filters keep that
  // order, so a mission gives Mia before Tom.
  const cases: [card: object, people: string[]][] = [
    [{ type: 'approval', taskId }, [tom]],
    [{ type: 'approval', taskId: null }, [mia]],
    [{ type: 'question', taskId }, [tom]],
    [{ type: 'app-request', taskId: null }, [mia]],
    [{ type: 'result', taskId }, [tom]],
    [{ type: 'mission', missionId }, [mia, tom]],
    [{ type: 'mission-check', missionId }, [mia, tom]],
    [{ type: 'routine' }, [mia]],
    [{ type: 'team-proposal' }, [mia]],
    [{ type: 'skill-proposal' }, [mia]],
    [{ type: 'round-result' }, [mia]],
    [{ type: 'group-paused' }, [mia, OWNER_ID, tom]],
    // Although a task proposed it, the memory of the round belongs to everybody in it.
    [setting({ kind: 'remember', scope: 'person', taskId }), [mia, OWNER_ID, tom]],
    [setting({ kind: 'forget', scope: 'person' }), [mia, OWNER_ID, tom]],
    [setting({ kind: 'forget', scope: 'norv' }), [OWNER_ID]],
    [setting({ kind: 'forget', scope: 'agent' }), [OWNER_ID]],
    [change('memory', 'computerUse'), [OWNER_ID]],
    [change('name', 'computerUse'), [mia, OWNER_ID, tom]],
    [change('computerUse', 'computerUseApps'), [mia, OWNER_ID, tom]],
  ];
  // The message has no task itself, so Tom can only be found through the card's own `taskId`. The
  // mention of the owner must not add them to the list.
  const addressees = (card: object) =>
    store.addressees({
      chatId: round,
      author: 'agent',
      taskId: null,
      mentions: [OWNER_ID],
      card: { status: 'open', ...card } as Card,
    });
  for (const [card, people] of cases) expect([card, addressees(card)]).toEqual([card, people]);

  // The others may not accept this, but the creator can still reject it.
  store.setRoundPerson(round, OWNER_ID, false);
  expect(addressees(setting({ kind: 'forget', scope: 'norv' }))).toEqual([mia]);
  store.setRoundPerson(round, tom, false);
  // The task still names Tom as its requester, but `taskDecider` looks for him among the round's
  // people and falls back to Mia.
  expect(addressees({ type: 'question', taskId })).toEqual([mia]);
});
