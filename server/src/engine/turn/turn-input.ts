/**
 * What an agent reads at the beginning of a turn: everything that has changed since it last answered, then what the
 * turn is about. None of it stands in the system prompt, so that a resumed session keeps its cache.
 */

import { isCeo } from '@norv/shared/people';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';
import { nowText } from '#base/time/berlin-time.ts';
import { tasksSnapshot, withUpdate } from '#prompts/index.ts';
import { sections } from '#prompts/text.ts';
import { recallInCall } from '../call/call-turn.ts';
import type { Engine } from '../index.ts';
import type { ChatInputOptions, Recall, WakeReason } from '../types.ts';
import { lastDoneText, newsText } from './context-texts.ts';

const RECENTLY_DONE = 3;

/**
 * Starts the search at once, so that it runs while computer and harness start. What the session has read before is
 * left out.
 */
export function recall(
  { store, memory }: Pick<Engine, 'store' | 'memory'>,
  agent: Agent,
  chat: Chat,
  searchText: string,
  wakeCall: WakeReason | null,
): Promise<Recall | null> {
  if (wakeCall || agent.incognito) return Promise.resolve(null);
  const session =
    chat.type === 'group' ? store.groupSession(chat.id, agent.id).sessionRef : store.sessionRef(chat.id);
  const known = session ? memory.applied(chat.id, session) : undefined;
  const search = memory.block(searchText, memory.scopeFor(agent.id, chat), known);
  // Nobody waits for it when the turn fails to start.
  search.catch(() => {});
  return search;
}

export async function chatInput(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  options: ChatInputOptions,
): Promise<{ input: string; recalled: Recall | null }> {
  const { searchText, runId, sessionRef, continues = true } = options;
  const search = options.recall ?? engine.recall(agent, chat, searchText, options.wakeCall);
  const principal = engine.store.principalOf(chat.id);
  const blocks = [
    `<now>${nowText(engine.now())}</now>`,
    ...taskBlocks(engine, agent, chat, principal, options),
    engine.routines.promptText(agent.id, principal),
    engine.live.promptText(agent.id, principal),
    !agent.incognito &&
      engine.learning.chatBlock(agent, chat, continues ? sessionRef : null, searchText, runId),
  ];
  const text = withNewInstructions(engine, agent, chat, options);
  // Last of all: the search has had the most time by now.
  const recalled = await (options.call ? recallInCall(search) : search);
  return { input: sections(...blocks, recalled?.text, text), recalled };
}

/** A resumed session knows the instructions with which it began. */
function withNewInstructions(
  { store }: Engine,
  agent: Agent,
  chat: Chat,
  { text, sessionRef, continues = true, group, hash, system }: ChatInputOptions,
): string {
  if (!sessionRef || !continues) return text;
  const known = group ? store.groupSession(chat.id, agent.id).systemHash : store.systemHash('chat', chat.id);
  return known === hash ? text : withUpdate(text, system);
}

/** Only of tasks that everybody behind the principal may know of. */
function taskBlocks(
  { store, tasks }: Engine,
  agent: Agent,
  chat: Chat,
  principal: string,
  { withTools }: ChatInputOptions,
): string[] {
  const since = store.lastShortRun(chat.id, agent.id);
  const ended = store.tasksEndedSince(agent.id, principal, since);
  const own = store.latestTasks(agent.id).filter(({ chatId }) => store.inContext(chatId, principal));
  // Most of them are long done, and nothing is told of those.
  const whole = (some: { id: string }[]) => store.tasksById(some.map(({ id }) => id));
  const done = whole(
    own
      .filter(({ id, status }) => status === 'done' && !ended.some((task) => task.id === id))
      .slice(0, RECENTLY_DONE),
  );
  const delegated = isCeo(agent.id)
    ? tasks.delegatedIn(agent.id, chat.id).map((task) => ({
        task,
        agentName: (task.agentId && store.agent(task.agentId)?.name) || '',
      }))
    : [];

  const results = store.resultCards([...ended, ...done].map(({ id }) => id));
  const resultOf = ({ id }: Task) => results.get(id) ?? null;
  return [
    newsText(ended, resultOf, (taskId) => withTools === true && tasks.foreignOrigin(taskId)),
    tasksSnapshot(
      whole(own.filter(isUnfinished)),
      {
        chatId: chat.id,
        waitingOn: (taskId) => tasks.waitingOn(taskId),
        takesSupplement: (taskId) => tasks.takesSupplement(taskId),
      },
      delegated,
    ),
    lastDoneText(done, resultOf),
  ];
}
