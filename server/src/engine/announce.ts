/** The small announcements that nearly everything in the daemon makes. */

import type { AgentStatus } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { Engine } from './index.ts';

type Announcer = Pick<Engine, 'store' | 'emit'>;

/** With `chatAlso` the chat follows with its new preview, which moves it up in the lists. */
export function emitMessage(engine: Announcer, message: Message, chatAlso: boolean): void {
  engine.emit({ type: 'message.new', message });
  const chat = chatAlso ? engine.store.chat(message.chatId) : null;
  if (chat) engine.emit({ type: 'chat.updated', chat });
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
