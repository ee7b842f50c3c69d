/*
 * Runs `ensureCeo` against a test engine and checks what it leaves in the store and which events
 * it emits. The cases cover first creation, taken names, a failed creation, an archived CEO and
 * leftover direct chats. Main chats move between the CEO and the reception, which shows as
 * `agentId` null.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { afterEach, expect, test, vi } from 'vitest';
import { putMessage } from '#db/store/testing.ts';
import { inviteUser } from '#engine/agents/people.ts';
import { newCeoChat } from '#engine/chats/ceo-chats.ts';
import { testFolders } from '#services/config/testing.ts';
import { setUpCeo } from '#start/background-jobs.ts';
import { ensureCeo } from './index.ts';

afterEach(() => vi.restoreAllMocks());

test('the first call creates the CEO with a conversation for everybody, and the second changes nothing', () => {
  const { engine, store, events, eventsOf } = testFolders();
  const main = store.norvChat(null, OWNER_ID);
  const mia = store.addUser('Mia');
  expect(ensureCeo(engine)).toMatchObject({
    id: CEO_ID,
    name: 'CEO',
    level: 'L1',
    model: 'opus',
    heartbeat: 'montags 09:00',
    configError: null,
  });
  const chats = store.directChats(CEO_ID);
  expect(chats).toMatchObject([
    { id: main?.id, type: 'norv', title: 'CEO' },
    { userId: mia, type: 'norv', title: 'CEO' },
  ]);
  // After all events, an open page shows exactly these chats.
  const shown = new Set(eventsOf('chat.updated').map(({ chat }) => chat.id));
  for (const { chatId } of eventsOf('chat.removed')) shown.delete(chatId);
  expect([...shown].sort()).toEqual(chats.map(({ id }) => id).sort());

  // Emptied in place, so that only events of the second call count. That call finds the agent and
  // needs no binding.
  events.length = 0;
  ensureCeo(engine);
  expect(events).toEqual([]);
});

// Agents and people share one pool of taken names, compared by key, so full-width letters also
// block "CEO". In the last row the first two candidates are taken, which leaves the third.
test.each([
  [['ceo'], [], 'CEO (Norvd)'],
  [[], ['ＣＥＯ'], 'CEO (Norvd)'],
  [['CEO'], ['ceo (norvd)'], 'Norvd-CEO'],
])('beside the agents %j and the people %j the CEO is called %s', (agents, people, name) => {
  const { engine, store, agent } = testFolders();
  for (const taken of agents) agent(taken);
  for (const taken of people) store.addUser(taken);
  expect(ensureCeo(engine).name).toBe(name);
});

test('if the CEO cannot be created at start-up, that is logged, and the next conversation creates it', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { engine, store, config } = testFolders();
  // Only the first creation fails, so `newCeoChat` below reaches the real one.
  vi.spyOn(config, 'create').mockImplementationOnce(() => {
    throw new Error('Platte voll');
  });
  setUpCeo(engine);
  expect(warn.mock.calls).toEqual([[expect.stringContaining('Platte voll')]]);
  expect(store.norvChat(null, OWNER_ID)).toMatchObject({ agentId: null, title: 'Norvd' });
  expect(newCeoChat(engine, OWNER_ID)).toMatchObject({ agentId: CEO_ID });
});

test('the reception answers while the CEO is archived, and the CEO answers again when its folder is back', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { engine, store, config } = testFolders();
  ensureCeo(engine);
  store.archiveAgent(CEO_ID);
  expect(ensureCeo(engine).id).toBe(CEO_ID);
  expect(warn).toHaveBeenCalledOnce();
  expect(store.norvChat(null, OWNER_ID)).toMatchObject({ agentId: null, title: 'Norvd' });

  // Mia joins while the reception answers, so the later binding must cover her chat too. Without
  // the sync, `ensureCeo` would return early again for an archived CEO.
  const mia = inviteUser(engine, 'Mia');
  config.sync();
  ensureCeo(engine);
  for (const person of [OWNER_ID, mia]) expect(store.norvChat(CEO_ID, person)?.title).toBe('CEO');
});

test('direct chats with the CEO are removed unless they have messages', () => {
  const { engine, store } = testFolders();
  ensureCeo(engine);
  const [empty, used] = [store.newChat(CEO_ID, null, OWNER_ID), store.newChat(CEO_ID, null, OWNER_ID)];
  putMessage(store, used.id);
  ensureCeo(engine);
  expect([store.chatDeleted(empty.id), store.chatDeleted(used.id)]).toEqual([true, false]);
  // The kept chat with a message must not count as unbound, or each later call would bind and emit
  // events again.
  expect(store.needsNorvChatBinding(CEO_ID)).toBe(false);
});
