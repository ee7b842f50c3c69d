/*
 * Checks how an agent's mood is derived from its status, its tasks and the messages streaming in
 * its chats. Each table row describes one situation; the test body turns it into a store state,
 * with the tasks and status belonging to ME, and asks for ME's mood. OTHER is there to show that
 * somebody else's writing doesn't count. Rows that set several sources at once pin their
 * precedence: chats before tasks and status, waiting before working.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { expect, test } from 'vitest';
import { aChat, aMessage, anAgent, anAppState, aRound, aTask } from '../../../test/fakes/records.ts';
import { getAppState } from '../client/store.ts';
import { agentMood, type Mood } from './mood.ts';

const ME = 'agt_me';
const OTHER = 'agt_other';
const member = (agentId: string) => ({ agentId, role: 'member' as const, muted: false });

const direct = aChat({ agentId: ME });
const round = aChat({ type: 'group', group: aRound({ members: [member(ME), member(OTHER)] }) });
/**
 * The spread copies the id of `round`, so this chat needs its own: messages are stored by chat id.
 */
const nextUp: Chat = {
  ...round,
  id: 'cht_next',
  group: aRound({ members: [member(ME)], status: 'running', next: [ME, OTHER] }),
};
/**
 * Empty text counts as thinking, any text as answering.
 */
const writing = (text: string, agentId = ME) => aMessage({ agentId, text, status: 'streaming' });

interface Case {
  mood: Mood;
  status?: 'working' | 'waiting' | 'sleeping' | 'blocked';
  tasks?: ('running' | 'waiting' | 'done')[];
  /**
   * Each entry is a chat followed by its messages, oldest first. Chat order matters, because the
   * first chat with a mood wins.
   */
  chats?: [Chat, ...Message[]][];
}

// "Speaks next here and answers there" lists the round first and still expects "thinking": turns
// in a round are noted after the streaming messages of all chats.
test.each<[string, Case]>([
  ['rests', { mood: 'idle' }],
  ['is blocked', { mood: 'blocked', status: 'blocked' }],
  ['sleeps, but its task runs', { mood: 'working', tasks: ['done', 'running'] }],
  [
    'works, but a task waits for the person',
    { mood: 'waiting', status: 'working', tasks: ['running', 'waiting'] },
  ],
  [
    'has begun an answer without a word',
    { mood: 'thinking', status: 'waiting', chats: [[direct, writing('')]] },
  ],
  ['answers', { mood: 'answering', chats: [[direct, writing('Ja'), aMessage()]] }],
  [
    'answers in a round',
    { mood: 'answering', status: 'waiting', chats: [[round, writing('Ja'), writing('', OTHER)]] },
  ],
  ['only hears another one answer', { mood: 'idle', chats: [[round, writing('Ja', OTHER)]] }],
  ['speaks next', { mood: 'listening', status: 'working', chats: [[nextUp]] }],
  ['speaks next here and answers there', { mood: 'thinking', chats: [[nextUp], [direct, writing('')]] }],
  [
    'writes in two chats',
    {
      mood: 'thinking',
      chats: [
        [direct, writing('')],
        [round, writing('Ja')],
      ],
    },
  ],
])('an agent that %s', (_, { mood, status = 'sleeping', tasks = [], chats = [] }) => {
  const app = anAppState({
    agents: [anAgent({ id: ME, status }), anAgent({ id: OTHER })],
    chats: chats.map(([chat]) => chat),
    tasks: tasks.map((state) => aTask({ agentId: ME, status: state })),
  });
  const messages = Object.fromEntries(chats.map(([chat, ...list]) => [chat.id, list]));
  // The chat list and the messages are new objects in each case, so the moods cached by identity
  // are computed afresh.
  const state = { ...getAppState(), app, messages };
  expect(agentMood(state, ME)).toBe(mood);
  // An agent missing from the list is idle, even though its chats and tasks are still in the
  // state.
  expect(agentMood({ ...state, app: { ...app, agents: [] } }, ME)).toBe('idle');
});
