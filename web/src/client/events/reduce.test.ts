/*
 * Applies events to prepared states and compares the parts of the state that should or shouldn't
 * change. `stateWith` lays a small snapshot and the given fields over the store's initial state,
 * and `after` merges the patch into a new state, so that steps can be chained without touching the
 * store. Checks with `toBe` matter as much as those with `toEqual`: they prove that an event
 * without effect keeps the same object.
 */
import { expect, test } from 'vitest';
import type { ServerEvent } from '../../../../shared/src/events.ts';
import type { CeoApprovalsState } from '../../../../shared/src/records/approval.ts';
import type { Message } from '../../../../shared/src/records/message.ts';
import {
  aChat,
  aMessage,
  anAgent,
  anAppState,
  aProject,
  aRound,
  aStep,
  aTask,
} from '../../../../test/fakes/records.ts';
import { type ClientState, getAppState } from '../store.ts';
import { applyServerEvent, TYPING_TTL_MS } from './reduce.ts';

const agent = anAgent({ id: 'agt_1' });
const direct = aChat({ id: 'cht_1', agentId: 'agt_1' });
/**
 * Its date is later than that of the other chats, so it can only come last because of its type.
 */
const main = aChat({ id: 'cht_main', type: 'norv', updated: '2027-01-01T00:00:00.000Z' });
/**
 * Each call builds a message with the same id, so an answered question replaces the open one
 * instead of standing beside it.
 */
const question = (fields: Partial<Message> = {}, status: 'open' | 'answered' = 'open') =>
  aMessage({
    id: 'msg_q',
    chatId: 'cht_1',
    card: { type: 'question', taskId: 'tsk_1', question: 'Wann?', options: [], freeText: true, status },
    ...fields,
  });

/**
 * The snapshot holds two agents, two chats and one task, which belongs to `agt_1` and `cht_1`. The
 * given fields come last and can replace even `app`.
 */
function stateWith(fields: Partial<ClientState> = {}): ClientState {
  const app = anAppState({
    agents: [agent, anAgent()],
    chats: [direct, main],
    tasks: [aTask({ id: 'tsk_1', agentId: 'agt_1', chatId: 'cht_1' })],
  });
  return { ...getAppState(), app, ...fields };
}

/** Returns the state after an event. Also checks that an unrelated part of the state is still the same object. */
function after(state: ClientState, event: ServerEvent): ClientState {
  // The fixed time of 1000 makes the end of typing predictable.
  const next = { ...state, ...applyServerEvent(state, event, 1000) };
  if (state.app && next.app) expect(next.app.costs).toBe(state.app.costs);
  return next;
}

test('the inbox holds the open cards for this person, the latest first', () => {
  const other = aMessage({ chatId: 'cht_1' });
  let state = stateWith({ needsYou: [other] });
  // A message without an open card keeps the very same list.
  expect(after(state, { type: 'message.new', message: aMessage() }).needsYou).toBe(state.needsYou);
  // This question is addressed to another person, so the inbox stays as it was.
  expect(after(state, { type: 'message.new', message: question({ to: ['usr_2'] }) }).needsYou).toEqual([
    other,
  ]);

  const open = question();
  state = after(state, { type: 'message.new', message: open });
  expect(state.needsYou).toEqual([open, other]);
  // The same message arrives as answered, which takes it out of the inbox.
  state = after(state, { type: 'message.updated', message: question({}, 'answered') });
  expect(state.needsYou).toEqual([other]);
});

test('the messages and steps of an open task follow the events', () => {
  // The empty lists mark the task as loaded. Without them, its messages and steps would be
  // ignored.
  const state = stateWith({ taskMessages: { tsk_1: [] }, steps: { tsk_1: [] } });
  const step = aStep({ taskId: 'tsk_1' });
  // The question has its task only in the card, which is enough to place it in the task's list.
  expect(after(state, { type: 'message.new', message: question() }).taskMessages.tsk_1).toHaveLength(1);
  // A step may arrive twice: in the loaded task and as an event.
  const twice = after(after(state, { type: 'step.new', step }), { type: 'step.new', step });
  expect(twice.steps.tsk_1).toEqual([step]);
  // No steps are loaded for `tsk_2`, so the patch is empty and `steps` remains the same object.
  expect(after(state, { type: 'step.new', step: aStep({ taskId: 'tsk_2' }) }).steps).toBe(state.steps);
});

test('a streamed answer shows its activity until text comes, and only while it runs', () => {
  const message = aMessage({ id: 'msg_1', chatId: 'cht_1', text: 'Hal', status: 'streaming' });
  const activity = { type: 'message.activity', chatId: 'cht_1', messageId: 'msg_1', label: 'denkt' } as const;
  let state = after(stateWith({ messages: { cht_1: [message] } }), activity);
  expect(state.messages.cht_1?.[0]).toMatchObject({ activity: 'denkt' });
  // The piece has no position, so it is appended as it is: "Hal" and "lo" give "Hallo". The
  // comparison below also proves that the activity is gone.
  state = after(state, { type: 'message.delta', chatId: 'cht_1', messageId: 'msg_1', delta: 'lo' });
  expect(state.messages.cht_1).toEqual([{ ...message, text: 'Hallo' }]);
  state = after(state, { type: 'message.updated', message: { ...message, text: 'Hallo', status: 'done' } });
  // The answer is done by now, so an activity that arrives late changes nothing.
  expect(after(state, activity).messages).toBe(state.messages);
});

test('an answer that comes late moves below what was said meanwhile', () => {
  // The answer starts at 22:00, before the other message at 22:01. Its update carries 07:00 of the
  // next day, so it leaves the first place and goes to the end.
  const answer = aMessage({ chatId: 'cht_1', created: '2026-01-01T22:00:00.000Z' });
  const wait = aMessage({ chatId: 'cht_1', created: '2026-01-01T22:01:00.000Z' });
  const late = { ...answer, created: '2026-01-02T07:00:00.000Z' };
  const state = stateWith({ messages: { cht_1: [answer, wait] } });
  expect(after(state, { type: 'message.updated', message: late }).messages.cht_1).toEqual([wait, late]);
});

test('chats are sorted by their latest activity, with the main chat last', () => {
  const late = aChat({ updated: '2026-12-01T00:00:00.000Z' });
  const { app } = after(stateWith(), { type: 'chat.updated', chat: late });
  expect(app?.chats.map(({ id }) => id)).toEqual([late.id, 'cht_1', 'cht_main']);
});

test('the current speaker of a running round comes only from `group.state`', () => {
  // Builds the same chat with different fields of the round, as `chat.updated` would bring it.
  const round = (fields = {}) => aChat({ id: 'cht_r', type: 'group', group: aRound(fields) });
  let state = after(stateWith(), { type: 'chat.updated', chat: round() });
  const group = aRound({ status: 'running', speaker: 'agt_1', next: ['agt_2'] });
  state = after(state, { type: 'group.state', chatId: 'cht_r', group });
  // This update brings the number of posts but not the speaker from the step before, which has to
  // survive.
  state = after(state, { type: 'chat.updated', chat: round({ status: 'running', posts: 3 }) });
  const now = () => state.app?.chats.find(({ id }) => id === 'cht_r')?.group;
  expect(now()).toMatchObject({ speaker: 'agt_1', next: ['agt_2'], posts: 3 });
  // The round no longer runs, so the incoming group is taken whole and the stored speaker
  // disappears.
  state = after(state, { type: 'chat.updated', chat: round({ status: 'idle' }) });
  expect(now()).toEqual(aRound({ status: 'idle' }));
});

test('removing an agent removes its chats, tasks and inbox items', () => {
  // The first item goes because of its chat, the second because of its agent. The third has
  // neither and stays, which is why `slice(2)` is expected below.
  const state = stateWith({
    messages: { cht_1: [], cht_2: [] },
    needsYou: [question(), aMessage({ chatId: 'cht_2', agentId: 'agt_1' }), aMessage({ chatId: 'cht_2' })],
  });
  const next = after(state, { type: 'agent.removed', agentId: 'agt_1', chatId: 'cht_1' });
  expect(next.app?.agents).toHaveLength(1);
  expect(next.app?.chats).toEqual([main]);
  expect(next.app?.tasks).toEqual([]);
  // Only the messages of the chat named in the event are removed.
  expect(Object.keys(next.messages)).toEqual(['cht_2']);
  expect(next.needsYou).toEqual(state.needsYou.slice(2));
});

test('typing ends after its time, with its event and with the sent message', () => {
  const on = { type: 'chat.typing', chatId: 'cht_1', userId: 'usr_2', on: true } as const;
  // Typing is kept outside the snapshot, so it has to work while `app` is null. The end is 1000 +
  // 6000 = 7000.
  const state = after({ ...stateWith(), app: null }, on);
  expect(state.typing).toEqual({ cht_1: { usr_2: 1000 + TYPING_TTL_MS } });
  // When the last person stops, the key of the chat goes as well, so no empty map remains.
  expect(after(state, { ...on, on: false }).typing).toEqual({});
  const message = aMessage({ chatId: 'cht_1', author: 'human', userId: 'usr_2' });
  expect(after(state, { type: 'message.new', message }).typing).toEqual({});
});

test('events update the lists and settings of the snapshot', () => {
  const state = stateWith();
  const first = aProject({ path: 'a' });
  const second = aProject({ path: 'b' });
  // The projects arrive in the wrong order on purpose, to show that they are sorted by path.
  let next = after(state, { type: 'project.updated', project: second });
  next = after(next, { type: 'project.updated', project: first });
  expect(next.app?.projects).toEqual([first, second]);
  next = after(next, { type: 'project.removed', projectIds: [first.id] });
  expect(next.app?.projects).toEqual([second]);

  const ceoApprovals: CeoApprovalsState = { effects: ['publish'], grants: [] };
  // Comparing the whole `app` shows that no other setting has changed.
  expect(after(state, { type: 'ceoApprovals.updated', ceoApprovals }).app).toEqual({
    ...state.app,
    ceoApprovals,
  });
  // Without a snapshot, a known event gives an empty patch. An event that no case handles gives
  // `undefined`, as the last check shows.
  expect(applyServerEvent({ ...state, app: null }, { type: 'ceoApprovals.updated', ceoApprovals })).toEqual(
    {},
  );
  expect(applyServerEvent(state, { type: 'hello', version: '1' })).toBeUndefined();
});

test('new screenshots are added only to loaded lists, which have a maximum length', () => {
  const screen = (id: number) => ({ id: String(id), taskId: 'tsk_1', agentId: 'agt_1', title: '', time: '' });
  const full = Array.from({ length: 300 }, (_, id) => screen(id));
  // Only the agent's list is loaded, and it is full with 300 entries. The screenshot also names a
  // task, but no list may appear for it, and the agent's list loses its first entry.
  const state = stateWith({ screens: { 'agent:agt_1': full } });
  const next = after(state, { type: 'screen.new', screen: screen(300) });
  expect(next.screens).toEqual({ 'agent:agt_1': [...full.slice(1), screen(300)] });
});
