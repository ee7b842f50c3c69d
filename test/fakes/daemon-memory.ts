/*
 * Applies one server event at a time to the fake daemon's in-memory state, changing that state in
 * place. Records with an id go through one shared insert-or-replace helper, while settings arrive
 * whole and replace the old value. Messages are grouped by chat and steps by task, and each group
 * is created when its first entry arrives. A message event also recomputes whether that message
 * belongs in `needsYou`.
 */
import type { ServerEvent } from '../../shared/src/events.ts';
import type { Message } from '../../shared/src/records/message.ts';
import type { FakeState } from './daemon.ts';

/** Changes the fake's state as the event says, so that routes and events agree. */
export function remember(state: FakeState, event: ServerEvent): void {
  const { app } = state;
  switch (event.type) {
    case 'message.new':
      rememberMessage(state, event.message);
      // Only a new message moves the chat's preview. An update may concern an older message, which
      // must not become the last one.
      touchChat(state, event.message);
      return;
    case 'message.updated':
      rememberMessage(state, event.message);
      return;
    case 'message.delta': {
      const message = findMessage(state, event.messageId);
      // Appends to the stored message, so "Hel" followed by the delta "lo" reads "Hello". A delta
      // for an unknown message is dropped.
      if (message) message.text += event.delta;
      return;
    }
    case 'chat.updated':
      put(app.chats, event.chat);
      return;
    case 'group.state': {
      const chat = app.chats.find(({ id }) => id === event.chatId);
      if (chat) chat.group = event.group;
      return;
    }
    case 'chat.removed':
      app.chats = app.chats.filter(({ id }) => id !== event.chatId);
      state.needsYou = state.needsYou.filter(({ chatId }) => chatId !== event.chatId);
      delete state.messages[event.chatId];
      return;
    case 'agent.updated':
      put(app.agents, event.agent);
      return;
    case 'agent.removed':
      app.agents = app.agents.filter(({ id }) => id !== event.agentId);
      // Drops the chat the event names and also every other chat that belongs to the agent.
      app.chats = app.chats.filter(({ id, agentId }) => id !== event.chatId && agentId !== event.agentId);
      app.tasks = app.tasks.filter(({ agentId }) => agentId !== event.agentId);
      return;
    case 'task.updated':
      put(app.tasks, event.task);
      return;
    case 'project.updated':
      put(app.projects, event.project);
      return;
    case 'project.removed':
      app.projects = app.projects.filter(({ id }) => !event.projectIds.includes(id));
      return;
    case 'step.new': {
      const { taskId } = event.step;
      if (taskId) {
        state.steps[taskId] ??= [];
        // Steps are appended without comparing ids, so the same event applied twice stores the
        // step twice.
        state.steps[taskId].push(event.step);
      }
      return;
    }
    case 'departments.updated':
      app.departments = event.departments;
      return;
    case 'cardDisplay.updated':
      app.cardDisplay = event.cardDisplay;
      return;
    case 'ceoReads.updated':
      app.ceoReads = event.ceoReads;
      return;
    case 'ceoApprovals.updated':
      app.ceoApprovals = event.ceoApprovals;
      return;
    case 'budgets.updated':
      app.budgets = event.budgets;
      return;
    case 'view.updated':
      app.view = event.view;
      return;
    case 'owner.updated':
      app.owner = event.owner;
      return;
    case 'costs.updated':
      app.costs = event.costs;
      return;
    default:
  }
}

/**
 * Searches every chat, since a delta is looked up by message id alone. Returns the stored object
 * itself, so a caller's change to it changes the state.
 */
export function findMessage(state: FakeState, messageId: string): Message | undefined {
  return Object.values(state.messages)
    .flat()
    .find(({ id }) => id === messageId);
}

function rememberMessage(state: FakeState, message: Message): void {
  const { card, chatId } = message;
  state.messages[chatId] ??= [];
  put(state.messages[chatId], message);
  const status = card && card.type !== 'commitment' && 'status' in card ? card.status : undefined;
  const others = state.needsYou.filter(({ id }) => id !== message.id);
  // Removing the old entry first prevents duplicates: a card that goes from "open" to another
  // status such as "done" leaves the list, and one still open moves to the front. Commitment cards
  // never enter, whatever their status.
  state.needsYou = status === 'open' || status === 'new' ? [message, ...others] : others;
}

function touchChat({ app }: FakeState, { chatId, text, author, created, agentId, userId }: Message): void {
  const chat = app.chats.find(({ id }) => id === chatId);
  if (!chat) return;
  chat.lastMessage = { text, author, created, agentId, userId };
  chat.updated = created;
}

/**
 * Replaces an item with the same id at its old position, or else appends it, so updates keep the
 * list's order.
 */
function put<T extends { id: string }>(list: T[], item: T): void {
  const index = list.findIndex(({ id }) => id === item.id);
  // Store a copy, because later changes of the test's record must not change the daemon's state.
  if (index < 0) list.push({ ...item });
  else list[index] = { ...item };
}
