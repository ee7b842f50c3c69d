/*
 * Checks that memoryStatus names the right memory and adds where a forgotten sentence can still be
 * found.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { expect, test } from 'vitest';
import { memoryStatus, type SettingPlace } from './setting-texts.ts';

test('a card to forget a fact says who still finds it', () => {
  const place: SettingPlace = { agentName: 'Ada', inRound: false, isOwner: true, wording: (text) => text };
  const card: CardOf<'setting'> = {
    type: 'setting',
    kind: 'forget',
    scope: 'person',
    agentId: 'agt_ada',
    taskId: null,
    status: 'open',
    title: '',
    rationale: '',
  };
  expect(memoryStatus(card, place)).toMatch(/^Dein Gedächtnis .* In Chats und Aufträgen/);
  // An agent's memory adds the sentence about the file history, which has to come before the one
  // about chats.
  expect(memoryStatus({ ...card, scope: 'agent' }, place)).toMatch(
    /^Gedächtnis von Ada\..* Verlauf.* lesen alle, die mit ihm arbeiten\. In Chats/,
  );
  // A fact to remember must not carry the warning about chats.
  expect(memoryStatus({ ...card, kind: 'remember' }, place)).not.toContain('In Chats');
});
