/*
 * Turns an event and the current state into a patch, without changing the state in place.
 * `applyServerEvent` chooses the case: changes to the snapshot go through `patchApp`, which does
 * nothing until the snapshot is there, while messages, steps and typing lie beside it and change
 * on their own. Events without a case here go on to `applyOnDemandEvent`. Streamed text comes in
 * batches through `applyServerEvents`, and `isTextMissingBefore` then has to be asked with the
 * resulting state, since only that shows whether a piece found its place.
 */
import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { AppState } from '@norv/shared/records/state';
import { newestFirst } from '../lookup.ts';
import { updateNeedsYou } from '../rules/needs-you.ts';
import type { ById, ClientState, Patch } from '../store.ts';
import { changeItem, upsert, upsertBy, upsertLate, withoutKey } from './immutable.ts';
import { applyOnDemandEvent } from './on-demand-state.ts';

/** How long a person counts as typing after the last report. */
export const TYPING_TTL_MS = 6000;

/** Returns the changes of an event to the store, or undefined if there are none. */
export function applyServerEvent(
  state: ClientState,
  event: ServerEvent,
  now = Date.now(),
): Patch | undefined {
  switch (event.type) {
    case 'message.new':
    case 'message.updated':
      return applyMessage(state, event);
    case 'message.delta':
      return patchMessage(state, event, (message) => appendPiece(message, event));
    case 'message.activity':
      return patchMessage(state, event, (message) =>
        message.status === 'streaming' ? { ...message, activity: event.label } : message,
      );
    case 'chat.typing': {
      const { chatId, userId, on } = event;
      // The entry is the time at which typing ends, so a report at 1000 gives 7000. Each further
      // report overwrites it with a later end.
      return { typing: withTyping(state.typing, chatId, userId, on ? now + TYPING_TTL_MS : undefined) };
    }
    case 'chat.updated':
      return patchApp(state, ({ chats }) => ({ chats: withChat(chats, event.chat) }));
    case 'seen.updated':
      // Merges by key, so the event may bring just the entries that changed.
      return patchApp(state, ({ seen }) => ({ seen: { ...seen, ...event.seen } }));
    case 'group.state':
      // Replaces the whole group, speaker included. `withChat` relies on this, as it keeps the
      // speaker stored here while the round runs.
      return patchApp(state, ({ chats }) => ({
        chats: changeItem(chats, event.chatId, (chat) => ({ ...chat, group: event.group })),
      }));
    case 'chat.removed':
      return withoutChats(state, ({ id }) => id === event.chatId, event.chatId);
    case 'agent.updated':
      return patchApp(state, ({ agents }) => ({ agents: upsert(agents, event.agent) }));
    case 'agent.removed':
      return withoutAgent(state, event);
    case 'task.updated':
      // Sorting in place is allowed because `upsert` has returned a new list. The same goes for
      // projects and chats.
      return patchApp(state, ({ tasks }) => ({
        tasks: upsert(tasks, event.task).sort((a, b) => newestFirst(a.updated, b.updated)),
      }));
    case 'project.updated':
      // The arguments are swapped to turn the order around: paths are sorted ascending, so `a`
      // comes before `b`.
      return patchApp(state, ({ projects = [] }) => ({
        projects: upsert(projects, event.project).sort((a, b) => newestFirst(b.path, a.path)),
      }));
    case 'project.removed':
      return patchApp(state, ({ projects = [] }) => ({
        projects: projects.filter(({ id }) => !event.projectIds.includes(id)),
      }));
    // This case and the settings after it replace the whole value, so the event has to carry it
    // complete.
    case 'departments.updated':
      return patchApp(state, { departments: event.departments });
    case 'cardDisplay.updated':
      return patchApp(state, { cardDisplay: event.cardDisplay });
    case 'ceoReads.updated':
      return patchApp(state, { ceoReads: event.ceoReads });
    case 'ceoApprovals.updated':
      return patchApp(state, { ceoApprovals: event.ceoApprovals });
    case 'budgets.updated':
      return patchApp(state, { budgets: event.budgets });
    case 'macDownloads.updated':
      return patchApp(state, { macDownloads: event.macDownloads });
    case 'macFolders.updated':
      return patchApp(state, { macFolders: event.macFolders });
    case 'view.updated':
      return patchApp(state, { view: event.view });
    case 'owner.updated':
      return patchApp(state, { owner: event.owner });
    case 'costs.updated':
      return patchApp(state, { costs: event.costs });
    case 'step.new': {
      const { taskId } = event.step;
      // A step without a task, or of a task whose steps aren't loaded, gives an empty patch.
      const steps = taskId ? state.steps[taskId] : undefined;
      return taskId && steps ? { steps: { ...state.steps, [taskId]: upsert(steps, event.step) } } : {};
    }
    case 'computer.updated':
      // Computers are matched by their agent, so each agent has at most one entry added here. The
      // other fields of `computer` stay.
      return patchApp(state, ({ computer }) => ({
        computer: { ...computer, list: upsertBy(computer.list, event.computer, ({ agentId }) => agentId) },
      }));
    case 'computer.availability':
      return patchApp(state, ({ computer }) => ({
        computer: { ...computer, available: event.available, hint: event.hint },
      }));
    default:
      return applyOnDemandEvent(state, event);
  }
}

/** Returns the state after several events. */
export function applyServerEvents(state: ClientState, events: readonly ServerEvent[]): ClientState {
  // Each event has to see the result of the one before, because the position of a piece is
  // compared with the text so far. If no event changes the messages, `messages` stays the same
  // object, which callers can use to skip an update.
  let current = state;
  for (const event of events) {
    const patch = applyServerEvent(current, event);
    if (patch) current = { ...current, ...patch };
  }
  return current;
}

type Piece = Pick<ServerEventOf<'message.delta'>, 'delta' | 'at'>;

/**
 * Appends a piece of streamed text to a message. A page that was opened during an answer may already have a part of the
 * piece: only the rest is added. A piece that doesn't connect to the text is ignored (see `isTextMissingBefore`).
 */
function appendPiece(message: Message, { delta, at }: Piece): Message {
  // The activity is left out of the new message, since the text now takes its place.
  const { activity, ...rest } = message;
  if (at === undefined) return { ...rest, text: message.text + delta };
  // The number of characters of the piece that the message already has. With the text "Hallo", a
  // piece "lo Welt" at 3 gives 5 - 3 = 2, so only " Welt" is added.
  const known = message.text.length - at;
  // A negative number means a gap before the piece, and one of at least its length means that
  // nothing in it is new. Returning the same message tells `patchMessage` to leave the store
  // alone.
  if (message.status !== 'streaming' || known < 0 || known >= delta.length) return message;
  return { ...rest, text: message.text + delta.slice(known) };
}

/** Whether text is missing before a piece, so that the message has to be loaded again. */
export function isTextMissingBefore(
  state: ClientState,
  { chatId, messageId, at }: ServerEventOf<'message.delta'>,
): boolean {
  // A message that isn't loaded, or is no longer streaming, has no gap. Neither has a piece that
  // starts exactly at the end of the text.
  const message = state.messages[chatId]?.findLast(({ id }) => id === messageId);
  return message?.status === 'streaming' && at !== undefined && at > message.text.length;
}

function applyMessage(
  state: ClientState,
  { type, message }: ServerEventOf<'message.new'> | ServerEventOf<'message.updated'>,
): Patch {
  const patch: Patch = {
    needsYou: updateNeedsYou(state.needsYou, message, state.app?.me?.userId),
  };
  // A chat that isn't loaded gets no list, or this single message would pass for its whole
  // history.
  const list = state.messages[message.chatId];
  if (list && !(type === 'message.updated' && isBeforeLoaded(list, message))) {
    patch.messages = {
      ...state.messages,
      [message.chatId]: upsertLate(withoutMoved(list, message), message),
    };
  }
  // Sending a message ends the typing of its author at once, without waiting for the event or the
  // end time.
  if (type === 'message.new' && message.author === 'human' && message.userId && state.typing) {
    patch.typing = withTyping(state.typing, message.chatId, message.userId, undefined);
  }
  // Only loaded tasks have an entry here. A message that is already in a list is updated there
  // even if it no longer names the task.
  for (const [taskId, messages] of Object.entries(state.taskMessages)) {
    if (!isInTask(message, taskId) && !messages.some(({ id }) => id === message.id)) continue;
    // Continues from the patch if an earlier task has already changed it. Starting from the state
    // each time would lose that change.
    patch.taskMessages = {
      ...(patch.taskMessages ?? state.taskMessages),
      [taskId]: upsertLate(messages, message),
    };
  }
  return patch;
}

/** Removes a message from its old place if it has moved to the end of its chat. */
function withoutMoved(list: readonly Message[], { id, created }: Message): readonly Message[] {
  // Only a later creation time counts as a move. The times are compared as strings, which works
  // for ISO dates of the same format. Without a move, the message is replaced in its place.
  const before = list.findLast((message) => message.id === id);
  return before && before.created < created ? list.filter((message) => message !== before) : list;
}

function isInTask({ taskId, card }: Message, id: string): boolean {
  return taskId === id || (card !== null && 'taskId' in card && card.taskId === id);
}

/**
 * Whether a message belongs to an older part of the chat that isn't loaded. Appending it to the list would put it in
 * the wrong place.
 */
function isBeforeLoaded(list: readonly Message[], message: Message): boolean {
  const first = list[0];
  // In an empty list nothing counts as older, so the message is added. A message as old as the
  // first one counts as not loaded, unless its id is in the list.
  return first !== undefined && message.created <= first.created && !list.some(({ id }) => id === message.id);
}

function patchMessage(
  state: ClientState,
  { chatId, messageId }: { chatId: string; messageId: string },
  change: (message: Message) => Message,
): Patch {
  const list = state.messages[chatId];
  // Searches from the end, where a streaming message usually is. If there is none, the index -1
  // reads `undefined`, and the patch is empty.
  const index = list?.findLastIndex(({ id }) => id === messageId) ?? -1;
  const message = list?.[index];
  if (!list || !message) return {};
  const changed = change(message);
  // `change` signals "nothing to do" by returning the same object, so it must never alter the
  // message in place.
  return changed === message ? {} : { messages: { ...state.messages, [chatId]: list.with(index, changed) } };
}

function withTyping(
  typing: ClientState['typing'] = {},
  chatId: string,
  userId: string,
  until: number | undefined,
): ById<ById<number>> {
  // Takes the chat out of the map and the person out of the chat. The person is put back only with
  // a new end time, and the chat only if someone is left in it.
  const { [chatId]: inChat = {}, ...others } = typing;
  const { [userId]: _, ...rest } = inChat;
  const people = until === undefined ? rest : { ...rest, [userId]: until };
  return Object.keys(people).length > 0 ? { ...others, [chatId]: people } : others;
}

/** Updates a chat and sorts the list by the latest activity. The main chat and conversations with the CEO come last. */
function withChat(chats: Chat[], incoming: Chat): Chat[] {
  // Has to be read before `upsert` replaces the stored chat.
  const stored = chats.find(({ id }) => id === incoming.id)?.group;
  const { group } = incoming;
  // While a round is running, only `group.state` events contain the current speaker.
  const chat =
    stored && group?.status === 'running'
      ? { ...incoming, group: { ...group, speaker: stored.speaker, next: stored.next } }
      : incoming;
  // The type decides first: `Number(true)` is 1, so the main chat comes after the others whatever
  // its date. Only chats that are equal in this are compared by date.
  return upsert(chats, chat).sort(
    (a, b) => Number(a.type === 'norv') - Number(b.type === 'norv') || newestFirst(a.updated, b.updated),
  );
}

/**
 * Builds on the patch of `withoutChats` and narrows it further. The chat is matched by the id in
 * the event or by its agent, but loaded messages are removed only for the id in the event.
 */
function withoutAgent(state: ClientState, { agentId, chatId }: ServerEventOf<'agent.removed'>): Patch {
  const patch: Patch = {
    ...withoutChats(state, (chat) => chat.id === chatId || chat.agentId === agentId, chatId),
    ...(state.liveArtifacts && {
      liveArtifacts: Object.fromEntries(
        Object.entries(state.liveArtifacts).filter(([, summary]) => summary.agentId !== agentId),
      ),
    }),
  };
  // Without a snapshot the patch has no `app`, and only the live summaries of the agent are
  // removed.
  if (patch.app) {
    patch.app = {
      ...patch.app,
      agents: patch.app.agents.filter(({ id }) => id !== agentId),
      tasks: patch.app.tasks.filter((task) => task.agentId !== agentId),
    };
    // `withoutChats` has already removed the items of the agent's chat. This also removes its
    // items in other chats.
    patch.needsYou = patch.needsYou?.filter((item) => item.agentId !== agentId);
  }
  return patch;
}

/** Removes the matching chats, and the loaded messages and inbox items of the chat `chatId`. */
function withoutChats(state: ClientState, gone: (chat: Chat) => boolean, chatId: string | null): Patch {
  // Without a snapshot nothing is removed, not even loaded messages.
  if (!state.app) return {};
  const patch: Patch = {
    app: { ...state.app, chats: state.app.chats.filter((chat) => !gone(chat)) },
    needsYou: state.needsYou.filter((item) => item.chatId !== chatId),
  };
  // The id can be null when an agent is removed. Then there is no chat whose messages have to go.
  if (chatId) {
    patch.messages = withoutKey(state.messages, chatId);
    patch.hasOlder = withoutKey(state.hasOlder, chatId);
  }
  return patch;
}

/**
 * Changes only the top level of the snapshot: the given fields replace the old ones, and the
 * others stay the same objects. A function is used where the new value depends on the old one.
 */
function patchApp(
  { app }: ClientState,
  change: Partial<AppState> | ((app: AppState) => Partial<AppState>),
): Patch {
  if (!app) return {};
  return { app: { ...app, ...(typeof change === 'function' ? change(app) : change) } };
}
