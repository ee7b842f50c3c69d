import type { ServerEvent, ServerEventOf, ServerEventType } from '@norv/shared/events';
import type { Message } from '@norv/shared/records/message';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import type { Store } from '#db/store/index.ts';
import { costsFor } from '#services/budget/settings.ts';

/** Returns true if a person receives the event unchanged, false if not at all, or else the version for that person. */
type Rule<T extends ServerEventType> = (
  store: Store,
  event: ServerEventOf<T>,
  person: string,
) => boolean | ServerEventOf<T>;

const everybody = (): boolean => true;

const ownerOnly = (_store: Store, _event: unknown, person: string): boolean => isOwner(person);

/** Shows events about a person's settings only to that person. Events without a `userId` concern the owner. */
const itsPerson = (_store: Store, event: { userId?: string }, person: string): boolean =>
  (event.userId ?? OWNER_ID) === person;

const whoSeesChat = (store: Store, event: { chatId: string }, person: string): boolean =>
  store.canSee(event.chatId, person);

const whoSeesArtifact = (store: Store, event: { artifactId: string }, person: string): boolean =>
  store.seesArtifact(event.artifactId, person);

/** Adds the addressees to cards in rounds, so that each client knows whether the card waits for its person. */
const whoSeesMessage = <E extends { message: Message }>(
  store: Store,
  event: E,
  person: string,
): boolean | E => {
  const { message } = event;
  if (!store.canSee(message.chatId, person)) return false;
  const addressed = store.withAddressees(message);
  return addressed === message || { ...event, message: addressed };
};

const RULES: { [T in ServerEventType]: Rule<T> } = {
  hello: everybody,
  reload: everybody,

  'devices.updated': everybody,
  'devices.request': (_store, { request }, person) =>
    isOwner(person) || (request.userId ?? OWNER_ID) === person,
  'nodes.updated': (store, event, person) => ({
    ...event,
    nodes: event.nodes.filter((node) => store.deviceUser(node.deviceId) === person),
  }),
  'users.updated': everybody,
  'harness.updated': everybody,

  'message.new': whoSeesMessage,
  'message.updated': whoSeesMessage,
  'message.delta': whoSeesChat,
  'message.activity': whoSeesChat,
  'chat.typing': (store, event, person) => event.userId !== person && store.canSee(event.chatId, person),
  'chat.updated': (store, { chat }, person) => store.canSee(chat.id, person),
  // A person who was removed from a round can no longer see it, but still needs this event.
  'chat.removed': (store, event, person) =>
    event.userId ? event.userId === person : store.canSee(event.chatId, person),
  'group.state': whoSeesChat,

  'agent.updated': (store, event, person) =>
    store.seesAgent(event.agent.id, person) && { ...event, agent: store.agentFor(event.agent, person) },
  // With `hidden`, the agent became private: only people who can no longer see it receive the event.
  'agent.removed': (store, event, person) =>
    store.seesAgent(event.agentId, person) !== (event.hidden ?? false),

  'task.updated': (store, { task }, person) => store.canSee(task.chatId, person),
  'step.new': (store, { step }, person) =>
    store.canSee(step.taskId ? store.taskChat(step.taskId) : store.runChat(step.runId), person),
  'screen.new': (store, { screen }, person) => store.canSee(store.taskChat(screen.taskId), person),
  'computer.updated': (store, { computer }, person) => itsPerson(store, computer, person),
  'computer.availability': everybody,

  'project.updated': everybody,
  'project.removed': everybody,
  'project.mirror': everybody,
  'project.git': everybody,
  'departments.updated': everybody,

  'artifact.updated': (store, { artifact }, person) => store.canSee(artifact.chatId, person),
  'artifact.removed': whoSeesArtifact,
  'artifact.data': whoSeesArtifact,
  'artifact.activity': (store, { activity }, person) => whoSeesArtifact(store, activity, person),
  'artifact.summary': (store, { summary }, person) => whoSeesArtifact(store, summary, person),
  'artifact.trigger': whoSeesArtifact,
  'artifact.push': (store, event, person) =>
    event.userId === person && store.seesArtifact(event.artifactId, person),

  'routine.updated': (store, { routine }, person) => store.canSee(routine.chatId, person),
  'mission.updated': (store, { mission }, person) => store.canSee(mission.chatId, person),

  'costs.updated': (store, event, person) => ({ ...event, costs: costsFor(store, person) }),
  'budgets.updated': everybody,
  'memory.updated': everybody,

  'seen.updated': itsPerson,
  'owner.updated': itsPerson,
  'view.updated': itsPerson,
  'cardDisplay.updated': itsPerson,
  'ceoReads.updated': itsPerson,
  'ceoApprovals.updated': itsPerson,
  'macDownloads.updated': ownerOnly,
  'macFolders.updated': ownerOnly,
};

/**
 * Returns the event as this person may see it, or null. An event that needs no changes is returned as the same object,
 * so that all sockets can share its serialised text. Call this again for a replay, because access rights may have
 * changed.
 */
export function eventFor(store: Store, event: ServerEvent, person: string): ServerEvent | null {
  const rule = RULES[event.type] as (
    store: Store,
    event: ServerEvent,
    person: string,
  ) => boolean | ServerEvent;
  const form = rule(store, event, person);
  return form === true ? event : form || null;
}

export function visibleTo(store: Store, event: ServerEvent, person: string): boolean {
  return eventFor(store, event, person) !== null;
}
