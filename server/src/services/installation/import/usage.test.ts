import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { putMessage, testAgent, testStore, testTask } from '#db/store/testing.ts';
import { versionAllowed } from './receive.ts';
import { hasUserData, usageCounts } from './usage.ts';

test('a fresh workforce counts as empty until a person has made something', () => {
  const store = testStore();
  testAgent(store, { id: CEO_ID, name: 'Carla' });
  store.bindNorvChat(CEO_ID, 'Carla');
  const chat = store.norvChat(CEO_ID, OWNER_ID)?.id ?? '';
  putMessage(store, chat, { author: 'agent', text: 'Willkommen' });
  expect(usageCounts(store.db)).toEqual({ agents: 0, chats: 0, projects: 0, tasks: 0, messages: 0 });
  expect(hasUserData(usageCounts(store.db))).toBe(false);

  const { agent, chat: direct } = testAgent(store);
  testTask(store, agent.id, direct.id);
  putMessage(store, chat, { text: 'Hallo' });
  expect(usageCounts(store.db)).toEqual({ agents: 1, chats: 1, projects: 0, tasks: 1, messages: 1 });
  expect(hasUserData(usageCounts(store.db))).toBe(true);
});

test('a package may be older than the server, but not newer', () => {
  const allowed = ['0.39.0', '0.38.9', null].map((version) => versionAllowed(version, '0.39.0'));
  expect([...allowed, versionAllowed('0.40.0', '0.39.0')]).toEqual([true, true, true, false]);
});
