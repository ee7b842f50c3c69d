/*
 * Checks which page `navigateAfterEvent` leads to, on a fake page with fake timers. The modules
 * are imported inside `beforeAll`, after `openFakePage`, and the state set there serves both
 * tests, because `follow` navigates without applying the event to the store. Each check sets
 * `location.hash` to the page that is open, follows an event, advances the timers and compares the
 * hash.
 */
import type { ServerEvent } from '@norv/shared/events';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openFakePage } from '../../../../test/fakes/daemon/page.ts';
import { aChat, aMessage, anAppState } from '../../../../test/fakes/records.ts';

/**
 * Chats a, b and c share a project, so b and c are the candidates when a is removed without a
 * replacement. Chat d stands for a chat without a project.
 */
const a = aChat({ id: 'cht_a', projectId: 'prj_1', agentId: 'agt_1' });
const b = aChat({ id: 'cht_b', projectId: 'prj_1' });
const c = aChat({ id: 'cht_c', projectId: 'prj_1' });
const d = aChat({ id: 'cht_d' });

let follow: (event: ServerEvent) => void;

beforeAll(async () => {
  vi.useFakeTimers();
  openFakePage();
  const { getAppState, setAppState } = await import('../store.ts');
  const { navigateAfterEvent } = await import('./navigation.ts');
  setAppState({ app: anAppState({ chats: [a, b, c, d] }) });
  follow = (event) => navigateAfterEvent(getAppState(), event);
});

afterAll(() => {
  vi.useRealTimers();
});

test('a handover moves the person to the new chat only if they still have the old one open', async () => {
  const card = {
    type: 'handoff',
    direction: 'outgoing',
    fromAgentId: null,
    toAgentId: 'agt_1',
    chatId: 'cht_b',
    reason: '',
  } as const;
  const handoff: ServerEvent = { type: 'message.new', message: aMessage({ chatId: 'cht_a', card }) };

  location.hash = '#/chats/cht_a';
  follow(handoff);
  // The person leaves the old chat while the timer is running, so the second `isOpen` check has to
  // stop the move.
  location.hash = '#/files';
  vi.advanceTimersByTime(1000);
  expect(location.hash).toBe('#/files');

  location.hash = '#/chats/cht_a';
  const { setDraft } = await import('../draft.ts');
  const { recording } = await import('../recording.ts');
  for (const setBusy of [recording.set, (isBusy: boolean) => setDraft('cht_a', isBusy ? 'Und bis' : '')]) {
    setBusy(true);
    // The person is busy until the timer has fired, because recording and draft are read at that
    // moment and not when the event arrives.
    follow(handoff);
    vi.advanceTimersByTime(1000);
    setBusy(false);
    expect(location.hash).toBe('#/chats/cht_a');
  }

  follow(handoff);
  // The wait is 900 ms: at 899 the old chat is still open, and one more millisecond opens the new
  // one.
  vi.advanceTimersByTime(899);
  expect(location.hash).toBe('#/chats/cht_a');
  vi.advanceTimersByTime(1);
  expect(location.hash).toBe('#/chats/cht_b');
});

test('removing an open chat, agent or project leads to another page', () => {
  const gone = (chatId: string, replacement: string | null = null) =>
    ({ type: 'chat.removed', chatId, replacement }) as const;
  // The event contains only the id of the owner's chat with the agent.
  const agent: ServerEvent = { type: 'agent.removed', agentId: 'agt_1', chatId: 'cht_owner' };
  const cases: [string, ServerEvent, string][] = [
    ['#/chats/cht_a', gone('cht_a', 'cht_d'), '#/chats/cht_d'],
    ['#/chats/cht_a', gone('cht_a'), '#/chats/cht_c'],
    ['#/chats/cht_d', gone('cht_d'), '#/chats'],
    ['#/chats/cht_d', gone('cht_a'), '#/chats/cht_d'],
    ['#/agents/agt_1', agent, '#/agents'],
    ['#/chats/cht_a', agent, '#/chats'],
    ['#/chats/cht_d', agent, '#/chats/cht_d'],
    ['#/projects/prj_1', { type: 'project.removed', projectIds: ['prj_0', 'prj_1'] }, '#/projects'],
  ];
  for (const [from, event, to] of cases) {
    location.hash = from;
    follow(event);
    // A removed chat navigates in a timeout without a delay, so the timers have to run before the
    // hash is compared.
    vi.advanceTimersByTime(1);
    expect(location.hash, `${from} after ${event.type}`).toBe(to);
  }
});
