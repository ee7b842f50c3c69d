/** Creates tasks, adds people's messages to them, and determines which tasks an agent can reach from a chat. */

import { plainMentions } from '@norv/shared/messages/mentions';
import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { sections } from '#prompts/text.ts';
import { mustBeLast } from '#services/last-wish.ts';
import { limitedTitle, oneLineShort } from '#services/text.ts';
import { writeMarkers } from './markers.ts';
import { isMarkedStopped, queuePrompt, unqueuePrompts, type WaitingPrompt } from './prompts.ts';
import type { TasksEngine } from './state.ts';
import { emitTask, mustTask } from './status.ts';
import type { TaskDelegation, TaskFlags } from './types.ts';

const TITLE_MAX = 120;

export interface NewTaskRequest {
  agent: Agent;
  chatId: string;
  what: { title?: string; description?: string };
  fromMessage: string | null;
  contextText: string;
  delegation: TaskDelegation | null;
  flags: TaskFlags;
}

export function create(engine: TasksEngine, request: NewTaskRequest): Task {
  const { store, tasks, attachments } = engine;
  const { agent, chatId, fromMessage, delegation } = request;
  const firstPrompt: WaitingPrompt = {
    from: 'norv',
    text: `Leg los.\n\nKontext aus dem Chat mit dem Nutzer:\n${request.contextText}`,
  };
  const task = store.transaction(() => storeTask(engine, request, firstPrompt));

  let filesNote = '';
  attempt('Anhänge in den Auftrag kopieren', () => {
    const sourceMessage = delegation ? delegation.sourceMessage : fromMessage;
    // Without a message, a task from outside has nothing to do with the files that the person sent last. Strangers' text
    // must not get near them.
    if (request.flags.external && !sourceMessage) return;
    const runDir = tasks.folder(agent.id, task.id);
    const sourceChatId = delegation?.sourceChatId ?? chatId;
    const brief = request.flags.external ? '' : `${task.title}\n${task.description}`;
    filesNote = attachments.inTask(sourceChatId, sourceMessage, runDir, delegation?.planMessage, brief);
  });
  tasks.start(task.id, sections(firstPrompt.text, filesNote));
  // `start` has stored the prompt again, together with the note about the files. In the opposite order, a kill in
  // between would leave the task without its context.
  if (filesNote) skipDuringOutage(() => unqueuePrompts(store, task.id, [firstPrompt]));
  return task;
}

/**
 * Adds a person's message to the task. The message replaces the open cards that are older than its words, except those
 * in `deciding`. If there are none, it becomes the next run's prompt. Throws 409 if the task was stopped after the
 * person wrote this.
 */
export function addTaskMessage(
  engine: TasksEngine,
  taskId: string,
  text: string,
  userId: string,
  { messageId, deciding }: { messageId?: string | undefined; deciding?: unknown } = {},
): Message {
  const { store, tasks } = engine;
  const { chatId, status } = mustTask(engine, taskId);
  const trimmed = text.trim();
  if (!trimmed) throw new HttpError(400, 'Leere Nachricht');
  const isStopped = status === 'paused' || status === 'cancelled' || isMarkedStopped(store, taskId);
  if (isStopped) mustBeLast(store, taskId);
  // The words and the run that reads them are stored together, so that a kill between them leaves no unread words.
  return store.transaction(() => {
    if (isStopped) store.noteWish(taskId);
    const stored = store.addMessage({
      id: messageId,
      chatId,
      author: 'human',
      taskId,
      text: trimmed,
      userId,
    });
    store.afterCommit(() => engine.emitMessage(stored, true));
    const isRequester = userId === store.taskOwner(taskId);
    const from = { user: userId, source: 'task', messageId: stored.id } as const;
    const hasReplacedCards = isRequester && tasks.replaceOpenCards(taskId, trimmed, from, { deciding });
    if (!hasReplacedCards) tasks.start(taskId, trimmed, { from: isRequester ? 'requester' : 'human' });
    return stored;
  });
}

/** Whether the agent may pass a person's words from this chat to the task. */
export function taskReachable(engine: TasksEngine, task: Task, agentId: string, chatId: string): boolean {
  return (task.chatId === chatId && task.agentId === agentId) || delegatedHere(engine, task, agentId, chatId);
}

/** The unfinished tasks that the agent gave to colleagues for the person of this chat, newest change first. */
export function delegatedIn(engine: TasksEngine, agentId: string, chatId: string): Task[] {
  return engine.store.delegatedTasks(agentId).filter((task) => delegatedHere(engine, task, agentId, chatId));
}

/**
 * Whether the agent gave the task to another one for the person of this chat. Its own card for the task can be in another
 * conversation: each message from the start screen begins a new one with the CEO.
 */
function delegatedHere(
  { store, missions }: TasksEngine,
  task: Task,
  agentId: string,
  chatId: string,
): boolean {
  if (task.delegatedBy !== agentId || task.agentId === agentId) return false;
  const givenIn = store.taskGivenIn(task.id);
  return givenIn !== undefined && store.sameContext(givenIn, chatId) && missions.stepOfTask(task.id) === null;
}

/**
 * Stores the task with its markers and first prompt. Call in a transaction, because a task without its markers would
 * run with the owner's rights.
 */
function storeTask(engine: TasksEngine, request: NewTaskRequest, firstPrompt: WaitingPrompt): Task {
  const { store } = engine;
  const { agent, chatId, what, delegation } = request;
  const chat = store.chat(chatId);
  const chatProject = chat?.projectId;
  const projectId = chatProject && !store.projectArchived(chatProject) ? chatProject : null;
  // Agents in rounds write mentions with ids. Title and description are shown as plain text, so convert them.
  const title = plainMentions(what.title?.trim() ?? '');
  const task = store.createTask({
    workspaceId: agent.workspaceId,
    title: limitedTitle(store, title, TITLE_MAX, store.maskUser({ chatId })) || 'Auftrag',
    description: plainMentions(what.description?.trim() ?? ''),
    agentId: agent.id,
    chatId,
    createdFromMessage: request.fromMessage ?? delegation?.sourceMessage,
    projectId,
    delegatedBy: delegation?.by,
    requestedBy: request.flags.requestedBy,
  });
  const taskId = task.id;
  if (projectId) store.projectUsed(projectId);
  // Name the chat after the task if nobody has written there yet. A person's words later lead to a better name.
  if (chatProject && chat.type === 'direct') {
    store.setTopic(chatId, oneLineShort(store.mask(task.title, store.maskUser({ taskId }))));
  }
  writeMarkers(store, taskId, request.flags, delegation?.origin);
  queuePrompt(store, taskId, firstPrompt);
  const card = store.addMessage({
    chatId,
    author: 'agent',
    agentId: agent.id,
    taskId,
    card: { type: 'task', taskId },
  });
  store.afterCommit(() => engine.emitMessage(card, true));
  emitTask(engine, taskId);
  return task;
}
