/*
 * Checks that personal settings are kept apart per person, that a rejected update stores nothing,
 * and that damaged values fall back to defaults. Updates go through the public functions, while
 * damaged values are written straight into the store.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { testAgent, testStore } from '#db/store/testing.ts';
import { readCardDisplay, updateCardDisplay } from './card-display.ts';
import { readViewSettings, updateViewSettings } from './view-settings.ts';

test('each person has their own card density', () => {
  const store = testStore();
  const mia = store.addUser('Mia');
  const { id } = testAgent(store).agent;
  const hidden = testAgent(store, { name: 'Max', visibility: 'private' }, OWNER_ID).agent.id;
  const nothing = { default: 'compact', agents: {} };
  expect(readCardDisplay(store, OWNER_ID)).toEqual(nothing);

  // A missing agent and one that Mia can't see give the same error, so the answer doesn't reveal
  // that the private agent exists. The valid `default` in the same request must not be stored
  // either.
  for (const agentId of ['agt_none', hidden]) {
    const change = { default: 'minimal', agentId, density: null };
    expect(() => updateCardDisplay(store, mia, change)).toThrow('Agent nicht gefunden');
  }
  expect(() => updateCardDisplay(store, mia, { default: 'huge' })).toThrow(
    'default muss minimal, compact, detailed sein',
  );
  // A missing density is an error. Only an explicit null removes the agent's entry.
  expect(() => updateCardDisplay(store, mia, { agentId: id })).toThrow(
    'density muss minimal, compact, detailed oder null sein',
  );
  expect(readCardDisplay(store, mia)).toEqual(nothing);

  updateCardDisplay(store, mia, { default: 'minimal', agentId: id, density: 'detailed' });
  expect(readCardDisplay(store, mia)).toEqual({ default: 'minimal', agents: { [id]: 'detailed' } });
  expect(readCardDisplay(store, OWNER_ID)).toEqual(nothing);
  expect(updateCardDisplay(store, mia, { agentId: id, density: null })).toEqual({
    default: 'minimal',
    agents: {},
  });

  // The key without a suffix belongs to the owner. Each bad value is dropped by itself: "huge"
  // becomes compact and `b` disappears, but `a` stays, because reading doesn't check whether the
  // agent exists.
  store.writeSetting('ui:card-display', '{"default":"huge","agents":{"a":"minimal","b":1}}');
  expect(readCardDisplay(store, OWNER_ID)).toEqual({ default: 'compact', agents: { a: 'minimal' } });
  store.writeSetting('ui:card-display', '{');
  expect(readCardDisplay(store, OWNER_ID)).toEqual(nothing);
});

test('each person decides whether they see the tasks area and costs', () => {
  const store = testStore();
  const mia = store.addUser('Mia');
  expect(readViewSettings(store, mia)).toEqual({ tasks: false, costs: true });
  expect(() => updateViewSettings(store, mia, { costs: false, tasks: 'true' })).toThrow(
    'tasks muss true oder false sein',
  );
  expect(updateViewSettings(store, mia, { costs: false })).toEqual({ tasks: false, costs: false });
  // `costs` stays false because an update starts from the stored values.
  expect(updateViewSettings(store, mia, { tasks: true })).toEqual({ tasks: true, costs: false });
  expect(readViewSettings(store, OWNER_ID)).toEqual({ tasks: false, costs: true });
});
