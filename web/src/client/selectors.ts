import { DEFAULT_CARD_DENSITY } from '@norv/shared/messages/card-display';
import { showInNeedsYou } from '@norv/shared/messages/needs-you';
import type { Agent, AgentStatus } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Computer } from '@norv/shared/records/computer';
import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import type { CardDensity } from '@norv/shared/records/settings';
import type { AppState } from '@norv/shared/records/state';
import type { Task } from '@norv/shared/records/task';
import { OWNER_ID } from '@norv/shared/team/people';
import { createContext, useContext } from 'react';
import { byId, indexBy, memoizePerList } from './lookup.ts';
import { activeProjectTask, agentActivities, type ChatActivity } from './rules/chats.ts';
import { taskDecisionMessage } from './rules/decisions.ts';
import { roundsWaitingFor } from './rules/needs-you.ts';
import { type ClientState, emptyList, useAppStore } from './store.ts';

type Id = string | null | undefined;

const computersByAgent = indexBy((computer: Computer) => computer.agentId);
const directChats = indexBy((chat: Chat) =>
  chat.type === 'direct' && !chat.projectId ? chat.agentId : undefined,
);

export function selectAgent({ app }: ClientState, agentId: Id): Agent | undefined {
  return byId(app?.agents, agentId);
}

export function selectChat({ app }: ClientState, chatId: Id): Chat | undefined {
  return byId(app?.chats, chatId);
}

/** Whether a chat's messages have loaded. Before that, its list may hold only what the person has just sent. */
export function selectHasLoaded({ hasOlder }: ClientState, chatId: string): boolean {
  return chatId in hasOlder;
}

export function selectTask({ app }: ClientState, taskId: Id): Task | undefined {
  return byId(app?.tasks, taskId);
}

export function selectProject({ app }: ClientState, projectId: Id): Project | undefined {
  return byId(app?.projects, projectId);
}

export function selectComputer({ app }: ClientState, agentId: Id): Computer | undefined {
  return app && agentId ? computersByAgent(app.computer.list).get(agentId) : undefined;
}

/** The person's own chat with an agent, outside projects. */
export function selectDirectChat({ app }: ClientState, agentId: Id): Chat | undefined {
  return app && agentId ? directChats(app.chats).get(agentId) : undefined;
}

const withoutResults = memoizePerList((items: readonly Message[]) =>
  items.filter((message) => showInNeedsYou(message, false)),
);

/** The inbox items that this person's interface shows. */
export function selectNeedsYou({ app, needsYou }: ClientState): readonly Message[] {
  return app?.view?.tasks ? needsYou : withoutResults(needsYou);
}

/** The number of inbox items and rounds that wait for the person. */
export function selectWaitingCount(state: ClientState): number {
  const rounds = roundsWaitingFor(state.app?.chats ?? emptyList, selectMyUserId(state));
  return selectNeedsYou(state).length + rounds.length;
}

interface KnownActivities {
  app: AppState;
  needsYou: readonly Message[];
  activities: ReadonlyMap<string, ChatActivity>;
}

let known: KnownActivities | undefined;

/** Cached for all agents together, because the store changes with every frame while an answer streams in. */
function activitiesIn(app: AppState, needsYou: readonly Message[]): KnownActivities['activities'] {
  const { chats, tasks } = app;
  if (known?.needsYou !== needsYou || known.app.chats !== chats || known.app.tasks !== tasks) {
    known = { app, needsYou, activities: agentActivities(chats, tasks, withoutResults(needsYou)) };
  }
  return known.activities;
}

/**
 * The state of an agent as all screens tell it. The daemon reports "working" also while an answer waits for a decision,
 * and "sleeping" once that answer has ended. Only the person who has to decide may see that the agent waits.
 */
export function selectAgentStatus(
  state: ClientState,
  { id, status }: Pick<Agent, 'id' | 'status'>,
): AgentStatus {
  const activity = state.app && activitiesIn(state.app, state.needsYou).get(id);
  if (activity === 'waiting' || status === 'waiting') return 'waiting';
  return activity ?? status;
}

export function useAgentStatus(agent: Pick<Agent, 'id' | 'status'>): AgentStatus {
  return useAppStore((state) => selectAgentStatus(state, agent));
}

/** Returns an agent's project task if it waits. */
export function selectWaitingProjectTask({ app }: ClientState, agentId: Id): Task | undefined {
  const task = app && agentId ? activeProjectTask(agentId, app.tasks, app.projects)?.task : undefined;
  return task?.status === 'waiting' ? task : undefined;
}

/** Returns the open card of an agent's project task that waits for the person. */
export function selectProjectCard(state: ClientState, agentId: Id): Message | undefined {
  const task = selectWaitingProjectTask(state, agentId);
  return task && taskDecisionMessage(state.needsYou, task.id);
}

/** Whether cost limits are switched on. */
export function useBudgetsEnabled(): boolean {
  return useAppStore(({ app }) => app?.budgets?.enabled !== false);
}

/** Whether tasks and the inbox have their own sections. */
export function useTasksView(): boolean {
  return useAppStore(({ app }) => app?.view?.tasks === true);
}

/** Whether costs are shown. */
export function useCostsVisible(): boolean {
  return useAppStore(({ app }) => app?.view?.costs !== false);
}

export function useIsOwner(): boolean {
  return useAppStore(signedInAsOwner);
}

/** Whether more than one person uses this installation. */
export function useIsMultiUser(): boolean {
  return useAppStore((state) => !signedInAsOwner(state) || (state.app?.users?.length ?? 0) > 1);
}

export function useMyUserId(): string {
  return useAppStore(selectMyUserId);
}

export function selectMyUserId({ app }: Pick<ClientState, 'app'>): string {
  return app?.me?.userId ?? OWNER_ID;
}

export function useOwnerName(): string | null {
  return useAppStore(({ app }) => app?.owner?.name ?? null);
}

/** Returns a greeting with the first name, such as "Hi Anna". */
export function useGreeting(): string {
  const first = useOwnerName()?.trim().split(' ')[0];
  return first ? `Hi ${first}` : 'Hi';
}

/**
 * The density of finished cards in this part of the page: `setting` follows the person's setting, and any other value
 * applies to all cards.
 */
export const CardDisplayContext = createContext<CardDensity | 'setting'>('detailed');

export function useCardDisplay(agentId?: Id): CardDensity {
  const display = useContext(CardDisplayContext);
  const setting = useAppStore(({ app }) => {
    const own = agentId ? app?.cardDisplay?.agents[agentId] : undefined;
    return own ?? app?.cardDisplay?.default ?? DEFAULT_CARD_DENSITY;
  });
  return display === 'setting' ? setting : display;
}

function signedInAsOwner({ app }: ClientState): boolean {
  return !app?.me || app.me.role === 'owner';
}
