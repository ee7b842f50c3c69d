import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import { goesOnByItself } from '@norv/shared/tasks';
import { useIsSpeaking } from '../client/events/speaking.ts';
import { memoizePerList } from '../client/lookup.ts';
import { selectAgent } from '../client/selectors.ts';
import { type ById, type ClientState, emptyList, useAppStore } from '../client/store.ts';

/** The activity that a figure shows. */
export type Mood = 'idle' | 'thinking' | 'answering' | 'listening' | 'waiting' | 'working' | 'blocked';

/** The agent's current activity, derived from the records in the store. */
export function agentMood(state: ClientState, agentId: string): Mood {
  const agent = selectAgent(state, agentId);
  if (!agent) return 'idle';
  const inChat = moodsInChats(state.app?.chats ?? emptyList, state.messages).get(agentId);
  if (inChat) return inChat;
  const tasks = taskStates(state.app?.tasks ?? emptyList).get(agentId);
  if (agent.status === 'waiting' || tasks?.has('waiting')) return 'waiting';
  if (agent.status === 'working' || tasks?.has('running')) return 'working';
  return agent.status === 'blocked' ? 'blocked' : 'idle';
}

/** The agent's current activity as a hook. While the person is writing to the agent, it is "listening". */
export function useAgentMood(agentId: string | null | undefined): Mood {
  const mood = useAppStore((state) => (agentId ? agentMood(state, agentId) : 'idle'));
  return useIsSpeaking(agentId) ? 'listening' : mood;
}

type Moods = ReadonlyMap<string, Mood>;

let known: { chats: readonly Chat[]; messages: ById<readonly Message[]>; moods: Moods } | undefined;

/** Cached for all avatars together, because the store changes with every frame while an answer streams in. */
function moodsInChats(chats: readonly Chat[], messages: ById<readonly Message[]>): Moods {
  if (known?.chats !== chats || known.messages !== messages) {
    known = { chats, messages, moods: findMoods(chats, messages) };
  }
  return known.moods;
}

/**
 * Finds the activity of each agent. An agent that writes in several chats shows that of the first one. The next
 * speaker of a round is "listening" unless it is already writing.
 */
function findMoods(chats: readonly Chat[], messages: ById<readonly Message[]>): Moods {
  const moods = new Map<string, Mood>();
  const next: string[] = [];
  const note = (agentId: string | null | undefined, mood: Mood | undefined) => {
    if (agentId && mood && !moods.has(agentId)) moods.set(agentId, mood);
  };
  for (const chat of chats) {
    const writing = writers(messages[chat.id] ?? emptyList);
    if (chat.type !== 'group') {
      note(chat.agentId, writing.last);
      continue;
    }
    for (const { agentId } of chat.group?.members ?? emptyList) {
      note(agentId, writing.byAgent.get(agentId));
      if (chat.group?.status === 'running' && chat.group.next?.[0] === agentId) next.push(agentId);
    }
  }
  for (const agentId of next) note(agentId, 'listening');
  return moods;
}

/** The activities of a chat's streaming messages: that of the last one, and the last one of each agent. */
const writers = memoizePerList((messages: readonly Message[]) => {
  const byAgent = new Map<string, Mood>();
  let last: Mood | undefined;
  for (const { status, text, agentId } of messages) {
    if (status !== 'streaming') continue;
    last = text ? 'answering' : 'thinking';
    if (agentId) byAgent.set(agentId, last);
  }
  return { last, byAgent };
});

const taskStates = memoizePerList((tasks: readonly Task[]) => {
  const states = new Map<string, Set<TaskStatus>>();
  for (const task of tasks) {
    const { agentId, status } = task;
    if (!agentId || goesOnByItself(task)) continue;
    const own = states.get(agentId);
    if (own) own.add(status);
    else states.set(agentId, new Set([status]));
  }
  return states;
});
