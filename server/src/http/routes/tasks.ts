/*
 * Answers HTTP requests about tasks: reading them with their messages and steps, writing to them,
 * steering them, renaming them and listing screenshots. Reading goes straight to the engine's
 * store, while new messages and changes of status go through the task services. Requests that
 * continue a task first make sure that its agent and chat still exist. Resume, pause and cancel
 * also pass through mustBeLast before they act, so that a wish that arrives late cannot undo a
 * newer one.
 */
import { MESSAGE_MAX } from '@norv/shared/limits';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { mustBeRecent, readMessageId, repeatedMessage } from '#engine/chats/intake.ts';
import type { Engine } from '#engine/index.ts';
import { mustBeLast } from '#services/last-wish.ts';
import { AGENT_DELETED, requireOpenChat } from '#services/open-chat.ts';
import { byPerson } from '#services/people/profile.ts';
import { cancelTask, pauseTask, resumeTask } from '#services/tasks/control.ts';
import { addTaskMessage } from '#services/tasks/create.ts';
import { emitTask, withLiveCost } from '#services/tasks/status.ts';
import { field, SHORTENED, text } from '../body.ts';
import type { Route } from '../router.ts';
import { wishAge } from '../wishes.ts';

/**
 * Longer titles are cut, not refused: 200 characters become 120.
 */
const TITLE_MAX = 120;
const NO_TASK = 'Auftrag nicht gefunden';
const TOO_LATE = 'Nicht abgebrochen, denn die Arbeit war schon fertig.';

/** Tasks, and the screenshots that agents took during them. */
export function register(route: Route, engine: Engine): void {
  const { store } = engine;

  route('GET', '/api/tasks', ({ user }) => store.tasks(user).map((task) => withLiveCost(engine, task)));

  route('GET', '/api/tasks/:id', ({ params }) => {
    const task = store.task(params.id);
    if (!task) throw new HttpError(404, NO_TASK);
    return {
      task: withLiveCost(engine, task),
      messages: store.messagesForTask(task.id).map((message) => store.withAddressees(message)),
      steps: store.steps(task.id),
    };
  });

  /** Refuses to continue a task whose agent or chat was deleted, because nobody would answer. */
  function requireOpenTask(id: string): void {
    // An id without a task passes, because both conditions below need one.
    const task = store.task(id);
    // In a round, the agent can be gone although the chat is open.
    if (task?.agentId && store.archived(task.agentId)) throw new HttpError(410, AGENT_DELETED);
    if (task?.chatId) requireOpenChat(engine, task.chatId);
  }

  /** How the hint of a task names the person who paused or cancelled it. */
  const personFor = (taskId: string, user: string) => byPerson(store, store.taskChat(taskId), user);

  route('POST', '/api/tasks/:id/message', ({ params, body, user }) => {
    requireOpenTask(params.id);
    const messageId = readMessageId(field(body, 'messageId'));
    // This lookup comes before the check of the age. A page that repeats a message much later then
    // gets the stored one back, instead of a refusal for something that had already arrived.
    const earlier = repeatedMessage(engine, messageId, store.taskChat(params.id) ?? '', user);
    if (earlier) return earlier;
    mustBeRecent(wishAge(body));
    const written = text(body, 'text', MESSAGE_MAX);
    const deciding = field(body, 'deciding');
    return addTaskMessage(engine, params.id, written, user, { messageId, deciding });
  });

  route('POST', '/api/tasks/:id/resume', ({ params, body }) => {
    requireOpenTask(params.id);
    const task = store.task(params.id);
    // Only an explicit false stops here, from a page that did not know that the task was done. If
    // the field is missing, a finished task is continued.
    if (task?.status === 'done' && field(body, 'isDone') === false) return task;
    mustBeLast(store, params.id);
    return resumeTask(engine, params.id);
  });

  route('POST', '/api/tasks/:id/pause', ({ params, user }) => {
    mustBeLast(store, params.id);
    return pauseTask(engine, params.id, undefined, personFor(params.id, user));
  });

  route('POST', '/api/tasks/:id/cancel', ({ params, user }) => {
    // A request can arrive hours late, and a page may not know yet that the task is done.
    if (store.task(params.id)?.status === 'done') throw new HttpError(409, TOO_LATE);
    mustBeLast(store, params.id);
    // cancelTask gets the whole sentence, such as "Von Mia abgebrochen.", whereas pauseTask above
    // gets only the name.
    return cancelTask(engine, params.id, `Von ${personFor(params.id, user)} abgebrochen.`);
  });

  route('PATCH', '/api/tasks/:id', ({ params, body }) => {
    const title = cut(text(body, 'title', SHORTENED).trim(), TITLE_MAX);
    // A title of nothing but spaces is empty after the trim and leads to an update without fields.
    // The task is still looked up, returned and announced, so a page that showed the empty title
    // gets the old one back.
    const task = store.updateTask(params.id, title ? { title } : {});
    if (!task) throw new HttpError(404, NO_TASK);
    emitTask(engine, task.id);
    return withLiveCost(engine, task);
  });

  route('GET', '/api/tasks/:id/screens', ({ params }) => store.screens({ taskId: params.id }));

  // An agent can work for several people, so this list also depends on the person who asks.
  route('GET', '/api/agents/:id/screens', ({ params, user }) => store.agentScreens(params.id, user));
}
