/** The chats between people and agents in a project. */

import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import { isCeo, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '../index.ts';
import { mustBeRecent, repeatedMessage } from './intake.ts';

type ProjectEngine = Pick<Engine, 'store' | 'emit' | 'projects'>;

/** Opens another chat with the agent in the project. Each chat has its own session. */
export function newProjectChat(
  engine: ProjectEngine,
  projectId: string,
  agentId: string,
  userId: string,
): Chat {
  mustReach(engine, projectId, agentId, userId);
  const chat = engine.store.newChat(agentId, projectId, userId);
  engine.store.audit('human', 'project.chat', chat.id, { project: projectId, agent: agentId, new: true });
  engine.store.afterCommit(() => engine.emit({ type: 'chat.updated', chat }));
  return chat;
}

export function projectChat(engine: ProjectEngine, projectId: string, agentId: string, userId: string): Chat {
  mustReach(engine, projectId, agentId, userId);
  const { chat, created } = engine.store.projectChat(agentId, projectId, userId);
  if (created) {
    engine.store.audit('human', 'project.chat', chat.id, { project: projectId, agent: agentId });
    engine.emit({ type: 'chat.updated', chat });
  }
  return chat;
}

/** The agent's chat with the same person as in `chat`. For a chat of a project, their chat in that project. */
export function chatWithSamePerson(
  engine: ProjectEngine,
  { id, projectId }: Chat,
  agentId: string,
): Chat | null {
  const { store } = engine;
  const person = store.chatOwner(id) ?? OWNER_ID;
  // The CEO has no chats in projects.
  return projectId && !isCeo(agentId) && !store.projectArchived(projectId)
    ? projectChat(engine, projectId, agentId, person)
    : store.chatForAgent(agentId, person);
}

/**
 * Opens a project chat with the chosen agent, or else with the project's lead, its first member or the only agent.
 * Sends the first message if there is one.
 */
export function startProject(
  engine: ProjectEngine & Pick<Engine, 'sendMessage'>,
  projectId: string,
  userId: string,
  start: {
    agentId?: string;
    text?: string;
    attachments?: unknown;
    new?: boolean;
    messageId?: string | undefined;
    /** How long ago the person has written the message. */
    ageMs?: number;
  },
): { chat: Chat; message: Message | null } {
  const { store } = engine;
  const project = mustSeeProject(engine, projectId, userId);
  const { messageId, ageMs = 0 } = start;
  const startedChat = messageId ? store.chat(store.message(messageId)?.chatId ?? '') : null;
  if (startedChat) {
    return { chat: startedChat, message: repeatedMessage(engine, messageId, startedChat.id, userId) };
  }
  mustBeRecent(ageMs);
  const agentId = start.agentId || project.lead || project.members[0] || onlyAgent(engine, userId);
  if (!agentId) {
    throw new HttpError(
      400,
      'Wer soll das übernehmen? Wähle einen Agenten oder leg im Projekt eine Leitung fest.',
    );
  }
  const open = start.new ? newProjectChat : projectChat;
  const chat = open(engine, projectId, agentId, userId);
  const { text = '', attachments } = start;
  const says = text.trim() !== '' || (Array.isArray(attachments) && attachments.length > 0);
  const message = says ? engine.sendMessage(chat.id, text, attachments, { messageId, userId, ageMs }) : null;
  return { chat: store.chat(chat.id) ?? chat, message };
}

/** The person's agent, if there is exactly one besides the CEO. The CEO never works in projects. */
function onlyAgent({ store }: ProjectEngine, userId: string): string | null {
  const [agent, ...others] = store.agentsFor(userId).filter(({ id }) => !isCeo(id));
  return agent && others.length === 0 ? agent.id : null;
}

function mustSeeProject({ store, projects }: ProjectEngine, projectId: string, userId: string): Project {
  const project = projects.mustProject(projectId);
  if (!store.seesProject(projectId, userId)) throw new HttpError(404, 'Projekt nicht gefunden');
  return project;
}

function mustReach(engine: ProjectEngine, projectId: string, agentId: string, userId: string): void {
  mustSeeProject(engine, projectId, userId);
  if (!engine.store.seesAgent(agentId, userId) || engine.store.archived(agentId)) {
    throw new HttpError(404, 'Agent nicht gefunden');
  }
}
