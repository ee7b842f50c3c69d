/** The small announcements that nearly everything in the daemon makes. */

import type { AgentStatus } from '@norv/shared/records/agent';
import type { Card } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Engine } from '#engine/index.ts';

type Announcer = Pick<Engine, 'store' | 'emit'>;

/** With `chatAlso` the chat follows with its new preview, which moves it up in the lists. */
export function emitMessage(engine: Announcer, message: Message, chatAlso: boolean): void {
  engine.emit({ type: 'message.new', message });
  const chat = chatAlso ? engine.store.chat(message.chatId) : null;
  if (chat) engine.emit({ type: 'chat.updated', chat });
}

/** Gives a message that is known to exist its card's new state. */
export function changeCard(engine: Announcer, messageId: string, card: Card): Message {
  const message = engine.store.updateMessage(messageId, { card });
  if (!message) throw new Error('The message of the card is missing');
  engine.emit({ type: 'message.updated', message });
  return message;
}

/** Archived projects are gone from all pages. */
export function emitProject(engine: Announcer, projectId: string): void {
  const project = engine.store.projectArchived(projectId) ? null : engine.store.project(projectId);
  if (project) engine.emit({ type: 'project.updated', project });
}

/** Announces the new costs after a run of a chat. The record of the chat's project holds that project's costs. */
export function emitCosts(engine: Announcer, projectId: string | null | undefined): void {
  engine.emit({ type: 'costs.updated', costs: engine.store.costs(null) });
  if (projectId) emitProject(engine, projectId);
}

/** `force`: what single people see of the status has changed, although it is the same. */
export function setAgentStatus(
  engine: Announcer,
  agentId: string,
  status: AgentStatus,
  force: boolean,
): void {
  const before = engine.store.agent(agentId);
  if (!before) return;
  engine.store.setAgentStatus(agentId, status);
  if (force || before.status !== status) {
    engine.emit({ type: 'agent.updated', agent: { ...before, status } });
  }
}
