/**
 * The people who may decide a card in a round, where everybody sees everything. The access rules of the JSON interface,
 * the inbox, notifications and the cards' buttons all follow from here.
 */

import type { Agent, SettingField } from '@norv/shared/records/agent';
import type { CardOf, CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { agentOwner } from '@norv/shared/team/agent-owner';
import { proposalLock } from '@norv/shared/team/agent-rights';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { valueStatement } from '../statements.ts';
import type { Store } from './index.ts';

type DecidedBy =
  /** The person who requested the task, or the round's creator if there is no task or that person has left. */
  | 'requester'
  /** Proposals that cause repeated costs or change the workforce, and results that only the creator can mark as seen. */
  | 'creator'
  /** The person who requested the mission, and the round's creator. */
  | 'mission'
  | 'everybody'
  /** Depends on whose settings or memory would change. */
  | 'setting';

/** Cards that are missing here need no decision. */
const DECIDED_BY: { readonly [T in CardType]?: DecidedBy } = {
  approval: 'requester',
  question: 'requester',
  takeover: 'requester',
  'app-request': 'requester',
  'sign-in': 'requester',
  result: 'requester',
  mission: 'mission',
  'mission-check': 'mission',
  routine: 'creator',
  'agent-proposal': 'creator',
  'team-proposal': 'creator',
  'project-proposal': 'creator',
  'round-proposal': 'creator',
  'skill-proposal': 'creator',
  'voices-proposal': 'creator',
  'trust-suggestion': 'creator',
  'round-result': 'creator',
  'group-paused': 'everybody',
  lesson: 'everybody',
  setting: 'setting',
};

/** The people who may decide the card of a message in a round. Null if the message has no card that needs a decision. */
export function cardDeciders(
  store: Store,
  { chatId, card, taskId }: Pick<Message, 'chatId' | 'card' | 'taskId'>,
): string[] | null {
  const decidedBy = card && Object.hasOwn(DECIDED_BY, card.type) && DECIDED_BY[card.type];
  if (!decidedBy) return null;
  const creator = store.chatOwner(chatId) ?? OWNER_ID;
  switch (decidedBy) {
    case 'requester':
      return [taskDecider(store, chatId, taskOfCard({ card, taskId }))];
    case 'creator':
      return [creator];
    case 'mission':
      return missionDeciders(store, chatId, 'missionId' in card ? card.missionId : null);
    case 'everybody':
      return peopleOf(store, chatId);
    case 'setting': {
      if (card.type !== 'setting') return null;
      const agent = card.agentId ? store.agent(card.agentId) : null;
      const people = peopleOf(store, chatId).filter((person) => mayAcceptSetting(card, agent, person));
      // The creator can at least reject a proposal that nobody in the round may accept.
      return people.length > 0 ? people : [creator];
    }
  }
}

/** The task that a card is about, which may differ from the task in which it was posted. */
export function taskOfCard({ card, taskId }: Pick<Message, 'card' | 'taskId'>): string | null {
  if (!card) return null;
  return 'taskId' in card && typeof card.taskId === 'string' ? card.taskId : taskId;
}

/** The person of a round who requested a task. The round's creator if that person has left or there is no task. */
export function taskDecider(store: Store, round: string, task: string | null): string {
  const requester =
    task && valueStatement<string | null>(store.db, 'SELECT requested_by FROM tasks WHERE id = ?').get(task);
  return requester && peopleOf(store, round).includes(requester)
    ? requester
    : (store.chatOwner(round) ?? OWNER_ID);
}

/** The round's creator, and the person who requested the mission. */
export function missionDeciders(store: Store, round: string, mission: string | null): string[] {
  const requester =
    mission &&
    valueStatement<string | null>(store.db, 'SELECT requested_by FROM missions WHERE id = ?').get(mission);
  const creator = store.chatOwner(round) ?? OWNER_ID;
  return peopleOf(store, round).filter((person) => person === creator || person === requester);
}

/** Whether the person may accept a proposal about a setting, a rule or something to remember or forget. */
export function mayAcceptSetting(
  { kind, scope, changes = [] }: Pick<CardOf<'setting'>, 'kind' | 'scope' | 'changes'>,
  agent: Agent | null,
  person: string,
): boolean {
  if (scope === 'project') return true;
  if (kind === 'forget') return mayWriteMemory(scope, agent, person);
  if (kind !== 'change' || !agent) return true;
  return proposalLock(agent, changes, person) === null;
}

/**
 * Whether the person may write a memory with this scope directly. Shared memory needs the owner, and an agent's memory
 * the person who manages the agent.
 */
export function mayWriteMemory(
  scope: 'agent' | 'norv' | 'person',
  agent: Agent | null,
  person: string,
): boolean {
  if (scope === 'agent' && agent) return agentOwner(agent) === person;
  return scope === 'person' || isOwner(person);
}

export function isComputerUse(field: SettingField): boolean {
  return field.startsWith('computerUse');
}

/** All people of a chat. In a round, its creator comes first. */
export function peopleOf(store: Store, chat: string): string[] {
  return [store.chatOwner(chat) ?? OWNER_ID, ...store.roundPeople(chat)];
}
