/**
 * Helpers that store or emit the changes which many services announce: messages, cards, projects, costs, agent status.
 */

import { isDeepStrictEqual } from 'node:util';
import type { AgentStatus } from '@norv/shared/records/agent';
import type { Card } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Engine } from '#engine/index.ts';
import { bringBack, newsPlace } from './news-place.ts';

type Announcer = Pick<Engine, 'store' | 'emit'>;

/** Emits a new message. With `chatAlso`, also emits its chat with the new preview, which moves it up in the lists. */
export function emitMessage(engine: Announcer, message: Message, chatAlso: boolean): void {
  engine.emit({ type: 'message.new', message });
  const chat = chatAlso ? engine.store.chat(message.chatId) : null;
  if (chat) engine.emit({ type: 'chat.updated', chat });
}

export interface NoticeOptions {
  taskId?: string | null | undefined;
  /** The line may answer what a person has just written. Phones then stay silent if they read it elsewhere. */
  isAnswer?: boolean;
  /** The line says why a waiting turn can't begin, so it is over once nothing in the chat waits any more. */
  isWait?: boolean;
  /** The line reminds people of an open card, which the lists show by themselves. */
  isReminder?: boolean;
  /** The line says why its task is blocked. The lists show blocked tasks by themselves. */
  isBlocked?: boolean;
  /** Phones get a notification of their own about it. */
  isPushed?: boolean;
}

/** Tells one person, in their own conversation with the CEO. See `tellPeople`. */
export function tellPerson(
  engine: Pick<Engine, 'store' | 'emitMessage' | 'push'>,
  userId: string,
  text: string,
  options?: NoticeOptions,
): void {
  const chat = engine.store.norvChat(null, userId);
  if (chat) tellPeople(engine, chat.id, text, options);
}

/**
 * Tells the people of a chat something that no agent says: what failed, waits or was lost. The line counts as new in the
 * lists, and phones ring. In a round with several people, a line about a task is for one person, who finds it as new in
 * their own conversation with the CEO. Inside a transaction, call it where the reason is stored: the line is emitted
 * after the commit. Does nothing if the chat was deleted.
 */
export function tellPeople(
  engine: Pick<Engine, 'store' | 'emitMessage' | 'push'>,
  chatId: string,
  text: string,
  {
    taskId = null,
    isAnswer = false,
    isWait = false,
    isReminder = false,
    isBlocked = false,
    isPushed = false,
  }: NoticeOptions = {},
): void {
  const { store } = engine;
  store.transaction(() => {
    const place = newsPlace(store, chatId);
    if (!place) return;
    bringBack(store, place.chat);
    const isForOne = taskId !== null && store.sharedRound(place.chat.id);
    const wait = isWait && place.chat.id === chatId ? 'while-waiting' : 'until-read';
    const line = store.addMessage({
      chatId: place.chat.id,
      author: 'system',
      taskId,
      text: place.project === null ? text : `Projekt „${place.project}“: ${text}`,
      ...(!isReminder && !isForOne && { notice: isBlocked ? 'blocked-task' : wait }),
    });
    if (isForOne && !isReminder && !isBlocked) {
      const agent = store.agent(store.taskHead(taskId ?? '')?.agentId ?? '');
      // The CEO must not read what an incognito agent works on.
      const shown = agent?.incognito ? `Neues zum Auftrag an ${agent.name}.` : text;
      const news = `Runde „${place.chat.title}“: ${shown}`;
      for (const person of store.addressees(line)) tellPerson(engine, person, news, { isPushed: true });
    }
    store.afterCommit(() => {
      // Phones ring once for a message, so this call comes before the event.
      if (!isPushed) engine.push?.notice(line, { isAnswer, isReminder });
      engine.emitMessage(line, true);
    });
  });
}

/**
 * Stores a card's new state and emits its message. In a transaction, the message is emitted after the commit. Throws if
 * the message does not exist.
 */
export function changeCard(engine: Announcer, messageId: string, card: Card): Message {
  const message = engine.store.updateMessage(messageId, { card });
  if (!message) throw new Error('The message of the card is missing');
  engine.store.afterCommit(() => engine.emit({ type: 'message.updated', message }));
  return message;
}

/**
 * Makes a change to people's own apps or logins, and emits the agents that now have the logins of other people than
 * before. An agent's profile locks its settings depending on these logins (`settingLock`).
 */
export function withLoginChanges<T>(engine: Announcer, change: () => T): T {
  const { store } = engine;
  const before = store.ownLogins.get('');
  const result = change();
  const after = store.ownLogins.get('');
  for (const agentId of new Set([...before.keys(), ...after.keys()])) {
    const agent = isDeepStrictEqual(before.get(agentId), after.get(agentId)) ? null : store.agent(agentId);
    if (agent) engine.emit({ type: 'agent.updated', agent });
  }
  return result;
}

/** Emits a project's current record. Emits nothing for an archived project, which clients no longer show. */
export function emitProject(engine: Announcer, projectId: string): void {
  const project = engine.store.projectArchived(projectId) ? null : engine.store.project(projectId);
  if (project) engine.emit({ type: 'project.updated', project });
}

/** Announces the new costs after a run of a chat. The record of the chat's project holds that project's costs. */
export function emitCosts(engine: Announcer, projectId: string | null | undefined): void {
  engine.emit({ type: 'costs.updated', costs: engine.store.costs(null) });
  if (projectId) emitProject(engine, projectId);
}

/**
 * Stores an agent's status and emits the agent if the status changed. Pass `force` when the status is the same but what
 * some people see of it has changed.
 */
export function setAgentStatus(
  engine: Announcer,
  agentId: string,
  status: AgentStatus,
  force: boolean,
): void {
  const before = engine.store.agent(agentId);
  if (!before) return;
  if (before.status !== status) engine.store.setAgentStatus(agentId, status);
  if (force || before.status !== status) {
    engine.emit({ type: 'agent.updated', agent: { ...before, status } });
  }
}
